// This header has the table of audio codecs, and converts between a host's PCM and the sample format of a codec.
#pragma once

#include "engine/api/media_types.h"
#include "engine/libav.h"

#include <span>
#include <vector>

struct SwrContext;

namespace orva {

struct AudioCodec {
  uint32_t code;       // one of audio::...
  const char* encoder; // in libavcodec
  AVCodecID id;
  uint32_t bitRatePerChannel; // when the host names none
  uint32_t mostChannels;
  // A codec with one format of its own names it here, and 0 is the host's. Audio is brought to that format, and back
  // when it is decoded.
  uint32_t ownRate = 0, ownChannels = 0;
  bool hasAdtsHeader = false;
};
const AudioCodec* FindAudioCodec(uint32_t code); // null for PCM, which needs none, and for unknown codes

// This is an audio format in libav's terms. 24-bit PCM is widened to 32 bits for it.
struct SampleFormat {
  AVSampleFormat samples = AV_SAMPLE_FMT_NONE;
  AVChannelLayout layout = {};
  int rate = 0;

  static SampleFormat Of(const PcmFormat& pcm);
  bool operator==(const SampleFormat& other) const;
  // The number stands for the same speaker in WAVE files and USB devices.
  AVChannel SpeakerOf(uint32_t channel) const { return av_channel_layout_channel_from_index(&layout, channel); }
};

// Sets rate and channels of a codec for this PCM. Returns false when it has too many channels.
bool SetCodecFormat(AVCodecContext& context, const AudioCodec& codec, const PcmFormat& pcm);

struct ResamplerFree {
  void operator()(SwrContext* resampler) const;
};
using ResamplerPointer = std::unique_ptr<SwrContext, ResamplerFree>;
// Null when libswresample refuses. With more taps the filter is steeper and later.
ResamplerPointer OpenResampler(SampleFormat from, SampleFormat to, int taps = 32);

// This converts decoded frames, whose format may change at any time, to a host's PCM.
class DecodedAudioConverter {
 public:
  // The result is valid until the next call. It is empty while the resampler fills, and when it has refused the
  // formats: see IsOpen.
  std::span<uint8_t> Convert(const AVFrame& decoded, const PcmFormat& pcm);
  bool IsOpen() const { return resampler != nullptr; }

 private:
  SampleFormat from;
  PcmFormat to;
  ResamplerPointer resampler;
  std::vector<uint8_t> samples;
};

void Widen24To32(std::span<const uint8_t> pcm, std::vector<uint8_t>& out);
void Narrow32To24(std::span<const uint8_t> pcm, uint8_t* out); // also in place

} // namespace orva
