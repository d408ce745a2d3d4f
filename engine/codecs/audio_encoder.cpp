// These are the audio encoders. Blocks of PCM are collected into the codec's frames.
//
// Packet n carries the time of PCM frame n. Its decoded content is earlier by the encoder's priming, which the writers
// remove.
#include "companions/log.h"
#include "engine/api/aac_core.h"
#include "engine/bitstream.h"
#include "engine/codecs/audio_format.h"
#include "engine/codecs/codec.h"
#include "engine/codecs/packet_queue.h"
#include "engine/libav_versions.h"

extern "C" {
#include <libavutil/audio_fifo.h>
#include <libswresample/swresample.h>
}

#include <ranges>

namespace orva {
namespace {

// Returns the nearest of the few bit rates that MPEG audio layer II has. From 32 kHz on, not each is for mono and
// stereo.
int64_t Mp2BitRate(int64_t wanted, const AVCodecContext& context) {
  constexpr int kilobits[] = {32, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320, 384};
  const auto isAllowed = [&](int rate) {
    if (context.sample_rate < 32000) return rate <= 160;
    return context.ch_layout.nb_channels == 1 ? rate <= 192 : rate == 64 || rate >= 96;
  };
  const auto distance = [&](int rate) { return std::abs(rate * 1000 - wanted); };
  return std::ranges::min(kilobits | std::views::filter(isAllowed), {}, distance) * 1000;
}

// Returns the host's bit rate, as near as the codec comes to it.
int64_t BitRate(const AudioCodec& codec, const AVCodecContext& context, uint32_t wanted) {
  const int64_t channels = context.ch_layout.nb_channels, usual = codec.bitRatePerChannel * channels;
  const int64_t rate = wanted ? wanted : usual;
  switch (codec.id) {
    case AV_CODEC_ID_AAC:
      return std::clamp(rate, 6000 * channels, 6 * context.sample_rate * channels);
    case AV_CODEC_ID_MP2:
      return Mp2BitRate(rate, context);
    case AV_CODEC_ID_MP3:
      return std::clamp<int64_t>(rate, 8000, 320000);
    case AV_CODEC_ID_OPUS:
      return std::clamp(rate, 6000 * channels, 256000 * channels);
    case AV_CODEC_ID_AC3:
      return std::clamp<int64_t>(rate, 32000 * channels, 640000);
    default:
      return usual;
  }
}

CodecContextPointer OpenAudioEncoder(const AudioCodec& codec, const PcmFormat& pcm, uint32_t bitRate) {
  const AVCodec* encoder = avcodec_find_encoder_by_name(codec.encoder);
  if (!encoder) return nullptr;
  CodecContextPointer context = Own(avcodec_alloc_context3(encoder));
  if (!SetCodecFormat(*context, codec, pcm)) return nullptr;
  if (codec.id == AV_CODEC_ID_AAC && !MakeAacHeader(pcm.sampleRate, pcm.channels)[0]) return nullptr;
  context->sample_fmt = libav::FirstSampleFormat(*encoder);
  context->bit_rate = BitRate(codec, *context, bitRate);
  CodecOptions options;
  if (codec.id == AV_CODEC_ID_AAC) options.Set("aac_coder", "fast");
  if (codec.id == AV_CODEC_ID_MP3) options.Set("reservoir", int64_t(0)); // any packet can be the first of a file
  // Opus travels only in RTP, where packets get lost, and can repeat speech in the next packet. In mono and at lower
  // rates that costs more quality than it saves. With a higher loss, libopus would code music as speech, too.
  constexpr int64_t ExpectedLoss = 5, LowestCorrectedRate = 64000;
  if (codec.id == AV_CODEC_ID_OPUS && pcm.channels == 2 && context->bit_rate >= LowestCorrectedRate) {
    options.Set("fec", int64_t(1));
    options.Set("packet_loss", ExpectedLoss);
  }
  if (!options.Open(*context)) return nullptr;
  constexpr int telephonePacketsPerSecond = 50; // these codecs have no frames of their own
  if (!context->frame_size || codec.id == AV_CODEC_ID_ADPCM_G726)
    context->frame_size = context->sample_rate / telephonePacketsPerSecond;
  return context;
}

FramePointer AllocateAudio(const AVCodecContext& context, int samples) {
  FramePointer frame = Own(av_frame_alloc());
  frame->format = context.sample_fmt;
  frame->ch_layout = context.ch_layout;
  frame->sample_rate = context.sample_rate;
  frame->nb_samples = samples;
  if (av_frame_get_buffer(frame.get(), 0) < 0) throw std::bad_alloc();
  return frame;
}

// An AudioStream is one run of a codec, from its first sample to its last.
class AudioStream {
 public:
  AudioStream(CodecContextPointer opened, ResamplerPointer resampler, uint32_t sourceRate)
      : context(std::move(opened)),
        resampler(std::move(resampler)),
        sourceRate(sourceRate),
        frameSamples(context->frame_size),
        frame(AllocateAudio(*context, frameSamples)),
        gathered(av_audio_fifo_alloc(context->sample_fmt, context->ch_layout.nb_channels, 3 * frameSamples)) {
    if (!gathered) throw std::bad_alloc();
  }

  uint32_t SourceFrameSamples() const { return uint32_t(SourcePosition(1)); }

  bool Add(const uint8_t* pcm, int samples, uint64_t time, PacketQueue& queue) {
    for (; SourcePosition(framesBegun) < samplesTaken + samples; ++framesBegun)
      FrameTime(framesBegun) =
          int64_t(time) + (SourcePosition(framesBegun) - samplesTaken) * TicksPerSecond / sourceRate;
    samplesTaken += samples;
    return Gather(pcm, samples) && EncodeGathered(queue);
  }

  // Silence pushes out every packet that has audio in it.
  void Finish(PacketQueue& queue) {
    if (!samplesTaken) return;
    Gather(nullptr, 0);
    const int64_t samples = av_rescale(samplesTaken, context->sample_rate, sourceRate) + context->initial_padding;
    while (packets * frameSamples < samples) {
      GatherSilence(frameSamples);
      if (!EncodeGathered(queue)) return;
    }
  }

 private:
  int64_t SourcePosition(int64_t frameNumber) const {
    return av_rescale_rnd(frameNumber * frameSamples, sourceRate, context->sample_rate, AV_ROUND_DOWN);
  }
  int64_t& FrameTime(int64_t frameNumber) { return frameTimes[size_t(frameNumber) % frameTimes.size()]; }
  int64_t PacketTime(int64_t packet) {
    const int64_t begun = std::min(packet, framesBegun - 1); // the packets of a drain lie behind the last frame
    return FrameTime(begun) + (packet - begun) * frameSamples * TicksPerSecond / context->sample_rate;
  }

  // Null takes what the resampler still holds.
  bool Gather(const uint8_t* pcm, int samples) {
    for (int made = frameSamples; made == frameSamples; samples = 0) {
      made = swr_convert(resampler.get(), frame->data, frameSamples, pcm ? &pcm : nullptr, samples);
      if (made < 0 || av_audio_fifo_write(gathered.get(), Planes(), made) < made) return false;
    }
    return true;
  }

  void GatherSilence(int samples) {
    av_samples_set_silence(frame->data, 0, samples, context->ch_layout.nb_channels, context->sample_fmt);
    if (av_audio_fifo_write(gathered.get(), Planes(), samples) < samples) throw std::bad_alloc();
  }

  bool EncodeGathered(PacketQueue& queue) {
    int error = 0;
    while (!error && av_audio_fifo_size(gathered.get()) >= frameSamples) {
      av_audio_fifo_read(gathered.get(), Planes(), frameSamples);
      frame->pts = framesSent++ * frameSamples;
      error = avcodec_send_frame(context.get(), frame.get());
      while (AVPacket* packet = error ? nullptr : queue.Receive(*context, error)) packet->pts = PacketTime(packets++);
    }
    if (error) CompanionLog("SoundEncoder( %s ) FAIL!! %s", context->codec->name, LibavErrorText(error).c_str());
    return !error;
  }

  void** Planes() { return reinterpret_cast<void**>(frame->data); }

  struct FifoFree {
    void operator()(AVAudioFifo* fifo) const { av_audio_fifo_free(fifo); }
  };

  const CodecContextPointer context;
  const ResamplerPointer resampler;
  const int64_t sourceRate;
  const int frameSamples;
  const FramePointer frame; // no codec here keeps it beyond the call
  const std::unique_ptr<AVAudioFifo, FifoFree> gathered;
  int64_t samplesTaken = 0; // at the source's rate
  int64_t framesBegun = 0, framesSent = 0, packets = 0;
  std::array<int64_t, 16> frameTimes = {}; // of the first samples of the last frames begun
};

class AudioEncoder : public CodecComponent, public TakesAudioFormat, public EncodesAudio {
 public:
  explicit AudioEncoder(const AudioCodec& codec) : codec(codec) {}

  bool SetAudioFormat(const PcmFormat& format) override { return SetEncoderFormat(format, 0); }

  bool SetEncoderFormat(const PcmFormat& format, uint32_t wantedBitRate) override {
    const std::lock_guard guard(lock);
    pcm = format;
    bitRate = wantedBitRate;
    queue.Clear();
    frameSamples = OpenStream() ? stream->SourceFrameSamples() : 0;
    if (!frameSamples)
      CompanionLog("SoundEncoder( %s, %u, %u, %u ) FAIL!!", codec.encoder, pcm.channels, pcm.bitsPerSample,
                   pcm.sampleRate);
    return frameSamples != 0;
  }

  bool GetFrameSize(uint32_t* samples) override {
    const std::lock_guard guard(lock);
    if (frameSamples) *samples = frameSamples;
    return frameSamples != 0;
  }

  // A stop leaves what is gathered where it is: audio goes on over a pause without a gap.
  bool EncodeAudio(const uint8_t* data, uint32_t length, uint64_t time, Packet* out) override {
    const std::lock_guard guard(lock);
    // Longer pieces would bring more packets than the calls take away.
    if (!frameSamples || !data || length / pcm.FrameBytes() > frameSamples) return false;
    if (!stream && !OpenStream()) return false;
    const int samples = int(length / pcm.FrameBytes());
    if (pcm.bitsPerSample == 24 && samples) {
      Widen24To32({data, length}, widened);
      data = widened.data();
    }
    if (!stream->Add(data, samples, time, queue)) {
      stream.reset();
      return false;
    }
    HandOut(out);
    return true;
  }

  bool Drain(Packet* out) override {
    const std::lock_guard guard(lock);
    if (stream) stream->Finish(queue);
    stream.reset();
    return HandOut(out);
  }

 private:
  bool OpenStream() {
    stream.reset();
    CodecContextPointer context = OpenAudioEncoder(codec, pcm, bitRate);
    if (!context) return false;
    ResamplerPointer resampler =
        OpenResampler(SampleFormat::Of(pcm), {context->sample_fmt, context->ch_layout, context->sample_rate});
    if (resampler) stream = std::make_unique<AudioStream>(std::move(context), std::move(resampler), pcm.sampleRate);
    return stream != nullptr;
  }

  bool HandOut(Packet* out) {
    const AVPacket* packet = queue.Fetch();
    *out = {};
    if (!packet) return false;
    *out = {packet->data, uint32_t(packet->size), 1, uint64_t(packet->pts), uint64_t(packet->pts)};
    if (!codec.hasAdtsHeader) return true;
    const std::optional<AacCore> core = AacCore::Make(AacCore::LowComplexity, pcm.sampleRate, pcm.channels);
    core->AddAdtsHeader({out->data, out->length}, withHeader); // which OpenAudioEncoder has checked
    out->data = withHeader.data();
    out->length = uint32_t(withHeader.size());
    return true;
  }

  const AudioCodec& codec;
  PcmFormat pcm;
  uint32_t bitRate = 0;
  uint32_t frameSamples = 0;           // at the host's rate; 0 without a format
  std::unique_ptr<AudioStream> stream; // null between a drain and the next audio
  PacketQueue queue;
  std::vector<uint8_t> widened, withHeader;
};

} // namespace

std::shared_ptr<Component> MakeAudioEncoder(const AudioCodec& codec) { return std::make_shared<AudioEncoder>(codec); }

} // namespace orva
