// The decoders of packets: frames come out as YV12 and audio as PCM, in the format that was set, whatever
// the stream's own is.
#include "companions/engine/bitstream.h"
#include "companions/engine/codecs/hardware.h"
#include "companions/engine/codecs/audio_format.h"
#include "companions/engine/libav_frame.h"

extern "C" {
#include <libavutil/hwcontext.h>
#include <libswresample/swresample.h>
}

#include <algorithm>

namespace orva {
namespace {

class Decoder : public CodecComponent {
 public:
  void Stop() override {
    const std::lock_guard guard(lock);
    if (context) avcodec_flush_buffers(context.get());
  }

  bool Decode(const uint8_t* data, uint32_t length, bool, uint8_t* out, uint32_t capacity,
              uint32_t* outLength) override {
    const std::lock_guard guard(lock);
    *outLength = 0;
    if (!context || !data || !length || length > INT32_MAX || !out) return false;
    const Bytes payload = context->codec_id == AV_CODEC_ID_AAC ? StripAdtsHeader({data, length}) : Bytes(data, length);
    packet->data = const_cast<uint8_t*>(payload.data()); // libavcodec pads a copy
    packet->size = int(payload.size());
    if (payload.empty()) return true;
    int error = avcodec_send_packet(context.get(), packet.get());
    bool isDelivered = true;
    while (!error && !(error = avcodec_receive_frame(context.get(), frame.get())))
      isDelivered &= Deliver(*frame, {out, capacity}, *outLength);
    return isDelivered && error == AVERROR(EAGAIN);
  }

 protected:
  // Called for each frame of a packet; `length` counts what `out` holds.
  virtual bool Deliver(const AVFrame& decoded, std::span<uint8_t> out, uint32_t& length) = 0;

  CodecContextPointer context;

 private:
  const PacketPointer packet = Own(av_packet_alloc());
  const FramePointer frame = Own(av_frame_alloc());
};

class VideoDecoder : public Decoder {
 public:
  VideoDecoder(AVCodecID codec, Vendor vendor) : codec(codec), vendor(vendor) {}

  // The codec is the one in the component's name, whatever the format call says.
  bool SetVideoFormat(uint32_t, uint32_t wantedWidth, uint32_t wantedHeight, uint32_t, double) override {
    const std::lock_guard guard(lock);
    if (!IsFrameFormat(color::Yv12, wantedWidth, wantedHeight)) return false;
    width = wantedWidth;
    height = wantedHeight;
    return context || OpenCodec();
  }

  // Announces a stream with color metadata, which libavcodec finds in the stream by itself.
  bool SetExtraParameters(uint32_t, uint32_t) override { return true; }

 private:
  bool OpenCodec() {
    constexpr int64_t mostPixels = 16384 * 8192; // a damaged header must not take all memory
    // The first AV1 decoder of libavcodec works in software only, the one called "av1" on cards only.
    const bool isAv1OnCard = codec == AV_CODEC_ID_AV1 && vendor != Vendor::Software;
    const AVCodec* decoder = isAv1OnCard ? avcodec_find_decoder_by_name("av1") : avcodec_find_decoder(codec);
    if (!decoder) return false;
    CodecContextPointer opened = Own(avcodec_alloc_context3(decoder));
    opened->thread_type = FF_THREAD_SLICE; // frame threads would hold frames back
    opened->thread_count = 0;
    opened->max_pixels = mostPixels;
    if (codec == AV_CODEC_ID_AV1) opened->flags |= AV_CODEC_FLAG_LOW_DELAY;
    if (vendor != Vendor::Software && !(opened->hw_device_ctx = OpenGraphicsCard(vendor, 0).release())) return false;
    if (CodecOptions().Open(*opened)) context = std::move(opened);
    return context != nullptr;
  }

  // Of several frames in one packet the last one stays.
  bool Deliver(const AVFrame& decoded, std::span<uint8_t> out, uint32_t& length) override {
    const size_t bytes = FrameBytes(color::Yv12, width, height);
    if (bytes > out.size()) return false;
    if (decoded.hw_frames_ctx) {
      av_frame_unref(fromCard.get());
      if (av_hwframe_transfer_data(fromCard.get(), &decoded, 0) < 0) return false;
    }
    const LibavFrame view = DescribeFrame(decoded.hw_frames_ctx ? *fromCard : decoded);
    if (!scaler.Convert(view, DescribeFrame(color::Yv12, width, height, out.data()))) return false;
    length = uint32_t(bytes);
    return true;
  }

  const AVCodecID codec;
  const Vendor vendor;
  uint32_t width = 0, height = 0;
  FrameScaler scaler;
  const FramePointer fromCard = Own(av_frame_alloc());
};

class AudioDecoder : public Decoder {
 public:
  explicit AudioDecoder(const AudioCodec& codec) : codec(codec) {}

  bool SetAudioFormat(uint32_t channels, uint32_t bits, uint32_t rate, uint32_t, uint32_t) override {
    const std::lock_guard guard(lock);
    context.reset();
    resampler.reset();
    pcm = {channels, bits, rate};
    const AVCodec* decoder = avcodec_find_decoder(codec.id);
    if (!decoder) return false;
    // Raw AAC has no header: without one libavcodec goes by the rate and channels that it is told.
    CodecContextPointer opened = Own(avcodec_alloc_context3(decoder));
    if (SetCodecFormat(*opened, codec, pcm) && CodecOptions().Open(*opened)) context = std::move(opened);
    return context != nullptr;
  }

 private:
  bool Deliver(const AVFrame& decoded, std::span<uint8_t> out, uint32_t& length) override {
    const SampleFormat found = {AVSampleFormat(decoded.format), decoded.ch_layout, decoded.sample_rate};
    if (!resampler || !(found == streamFormat)) resampler = OpenResampler(found, SampleFormat::Of(pcm));
    streamFormat = found;
    if (!resampler) return false;
    const int most = swr_get_out_samples(resampler.get(), decoded.nb_samples);
    samples.resize(size_t(std::max(most, 1)) * pcm.channels * sizeof(int32_t));
    uint8_t* planes = samples.data();
    const int made = swr_convert(resampler.get(), &planes, most, const_cast<const uint8_t**>(decoded.extended_data),
                                 decoded.nb_samples);
    const size_t bytes = size_t(made) * pcm.FrameBytes();
    if (made < 0 || bytes > out.size() - length) return false;
    if (pcm.bitsPerSample == 24)
      Narrow32To24(std::span(samples).first(bytes / 3 * 4), out.data() + length);
    else
      std::copy_n(samples.data(), bytes, out.data() + length);
    length += uint32_t(bytes);
    return true;
  }

  const AudioCodec& codec;
  HostPcm pcm;
  SampleFormat streamFormat;
  ResamplerPointer resampler;
  std::vector<uint8_t> samples;
};

} // namespace

std::shared_ptr<Component> MakeVideoDecoder(AVCodecID codec, Vendor vendor) {
  return std::make_shared<VideoDecoder>(codec, vendor);
}
std::shared_ptr<Component> MakeAudioDecoder(const AudioCodec& codec) { return std::make_shared<AudioDecoder>(codec); }

} // namespace orva
