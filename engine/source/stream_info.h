// The file source and the network source have these classes in common:
//
//   Demuxer -> SourcePacket -> VideoDecoder, AudioDecoder -> Presenter
//
// None of these classes has a thread or a clock: pacing is the source's own business. This header has the types that
// pass between them. All times are in ticks of 100 ns.
#pragma once

#include "engine/bitstream.h"
#include "engine/codecs/audio_format.h"
#include "engine/libav.h"
#include "engine/stream_times.h"

#include <optional>

extern "C" {
#include <libavutil/stereo3d.h>
}

struct AVStream;

namespace orva::source {

inline constexpr AVRational TickBase = {1, int(TicksPerSecond)};

enum class StreamKind { Video, Audio, Data, Other }; // Other: subtitles, cover images, what libav does not know

struct StreamInfo {
  StreamKind kind = StreamKind::Other;
  int id = 0;      // the container's own number, such as a PID; the stream's index where it has none
  int program = 0; // 0 where the container has no programs; or AllPrograms
  // A decoder needs these for this stream's packets as the demuxer returns them. They are never null.
  std::shared_ptr<const AVCodecParameters> parameters;
  // This is the FourCC of video, or the audio format number. A stream without one can be decoded, but not copied.
  std::optional<uint32_t> code;
  uint32_t width = 0, height = 0; // 0: not known yet, like the values below
  AVRational frameRate = {0, 1};
  AVRational pixelAspect = {0, 1};
  std::optional<AVStereo3D> packing; // how two eyes lie in a frame, if the container says so
  PcmFormat pcm;          // what the audio decodes to: 16 bits, unless the stream is itself PCM that has a code
  bool isExact = false;   // it is raw, and its announcement tells all this: no packet is needed for it
  bool isDecoded = false; // it is PCM that was made of a codec which loses detail

  // Returns the proportions of a whole frame with that many pixels, or zeros where nothing says them.
  std::pair<uint32_t, uint32_t> AspectOf(uint32_t frameWidth, uint32_t frameHeight) const;
  double FrameRate() const { return av_q2d(frameRate); }
  int64_t AudioDuration(int packetBytes) const; // 0: not known, or no audio
  // Returns whether the container only names the codec. All else is in the packets, which may be still to come.
  bool LacksFormat() const;
  bool IsRawVideo() const { return code && parameters->codec_id == AV_CODEC_ID_RAWVIDEO; } // the code is a color space
  const char* CodecName() const;
};

// `parameters` is the stream's own, or what they become through a PacketForm.
StreamInfo DescribeStream(const AVStream& stream, std::shared_ptr<const AVCodecParameters> parameters);
// These are for packets in the library's one form that come without a container. A frame rate of 0 is not known.
StreamInfo DescribeVideoStream(uint32_t fourCc, double frameRate);
StreamInfo DescribeAudioStream(uint32_t code, const PcmFormat& pcm);
std::shared_ptr<AVCodecParameters> CopyParameters(const AVCodecParameters& parameters);

// This is a packet in the library's one form. Its bytes are counted by reference: Share is cheap.
struct SourcePacket {
  // Its pts is NoTime where the container has none, so that a decoder can derive it.
  PacketPointer libav = Own(av_packet_alloc());

  int Stream() const { return libav->stream_index; }
  Bytes Data() const { return {libav->data, size_t(libav->size)}; }
  bool IsKeyFrame() const { return libav->flags & AV_PKT_FLAG_KEY; }
  int64_t Dts() const { return libav->dts; }
  int64_t Pts() const { return libav->pts == NoTime ? libav->dts : libav->pts; }
  int64_t Duration() const { return libav->duration; } // 0: not known

  void Shift(int64_t time) {
    libav->dts += time;
    if (libav->pts != NoTime) libav->pts += time;
  }
  SourcePacket Share() const { return {Own(av_packet_clone(libav.get()))}; }
  void SetData(Bytes bytes); // copies them, and keeps all else
};

} // namespace orva::source
