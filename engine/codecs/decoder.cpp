// These are the decoders of packets. Frames come out as YV12 and audio as PCM, in the format that was set, whatever the
// stream's own is.
#include "engine/codecs/audio_format.h"
#include "engine/codecs/hardware.h"
#include "engine/codecs/stream_codec.h"
#include "engine/libav_frame.h"

#include <algorithm>

namespace orva {
namespace {

class DecoderComponent : public CodecComponent, public Decoding {
 public:
  void Stop() override {
    const std::lock_guard guard(lock);
    if (context) avcodec_flush_buffers(context.get());
  }

  bool Decode(const uint8_t* data, uint32_t length, uint8_t* out, uint32_t capacity, uint32_t* outLength) override {
    const std::lock_guard guard(lock);
    *outLength = 0;
    if (!context || !data || !length || length > INT32_MAX || !out) return false;
    packet->data = const_cast<uint8_t*>(data); // libavcodec pads a copy
    packet->size = int(length);
    int error = avcodec_send_packet(context.get(), packet.get());
    bool isDelivered = true;
    while (!error && !(error = avcodec_receive_frame(context.get(), frame.get())))
      isDelivered &= Deliver(*frame, {out, capacity}, *outLength);
    return isDelivered && error == AVERROR(EAGAIN);
  }

 protected:
  // This is called for each frame of a packet; `length` counts what `out` holds.
  virtual bool Deliver(const AVFrame& decoded, std::span<uint8_t> out, uint32_t& length) = 0;

  StreamCodecPointer context;

 private:
  const PacketPointer packet = Own(av_packet_alloc());
  const FramePointer frame = Own(av_frame_alloc());
};

class VideoDecoderComponent : public DecoderComponent, public TakesVideoFormat {
 public:
  VideoDecoderComponent(AVCodecID codec, Vendor vendor) : codec(codec), vendor(vendor) {}

  // The codec is the one in the component's name, whatever the format call says.
  bool SetVideoFormat(const FrameFormat& format) override {
    const std::lock_guard guard(lock);
    if (!IsFrameFormat(color::Yv12, format.width, format.height)) return false;
    width = format.width;
    height = format.height;
    return context || OpenCodec();
  }

 private:
  bool OpenCodec() {
    CodecContextPointer opened = AllocateVideoDecoder(codec, vendor);
    if (opened && CodecOptions().Open(*opened)) context = std::move(opened);
    return context != nullptr;
  }

  // Of several frames in one packet the last one stays.
  bool Deliver(const AVFrame& decoded, std::span<uint8_t> out, uint32_t& length) override {
    const size_t bytes = FrameBytes(color::Yv12, width, height);
    const AVFrame* source = bytes <= out.size() ? InMemory(decoded, *fromCard) : nullptr;
    if (!source || !scaler.Convert(DescribeFrame(*source), DescribeFrame(color::Yv12, width, height, out.data())))
      return false;
    length = uint32_t(bytes);
    return true;
  }

  const AVCodecID codec;
  const Vendor vendor;
  uint32_t width = 0, height = 0;
  FrameScaler scaler;
  const FramePointer fromCard = Own(av_frame_alloc());
};

class AudioDecoderComponent : public DecoderComponent, public TakesAudioFormat {
 public:
  explicit AudioDecoderComponent(const AudioCodec& codec) : codec(codec) {}

  bool SetAudioFormat(const PcmFormat& format) override {
    const std::lock_guard guard(lock);
    context.reset();
    converter = {};
    pcm = format;
    const AVCodec* decoder = avcodec_find_decoder(codec.id);
    if (!decoder) return false;
    // Raw AAC has no header: without one libavcodec goes by the rate and channels that it is told.
    CodecContextPointer opened = Own(avcodec_alloc_context3(decoder));
    if (SetCodecFormat(*opened, codec, pcm) && CodecOptions().Open(*opened)) context = std::move(opened);
    return context != nullptr;
  }

 private:
  bool Deliver(const AVFrame& decoded, std::span<uint8_t> out, uint32_t& length) override {
    const std::span<const uint8_t> samples = converter.Convert(decoded, pcm);
    if (!converter.IsOpen() || samples.size() > out.size() - length) return false;
    std::copy(samples.begin(), samples.end(), out.data() + length);
    length += uint32_t(samples.size());
    return true;
  }

  const AudioCodec& codec;
  PcmFormat pcm;
  DecodedAudioConverter converter;
};

} // namespace

std::shared_ptr<Component> MakeVideoDecoder(AVCodecID codec, Vendor vendor) {
  return std::make_shared<VideoDecoderComponent>(codec, vendor);
}
std::shared_ptr<Component> MakeAudioDecoder(const AudioCodec& codec) {
  return std::make_shared<AudioDecoderComponent>(codec);
}

} // namespace orva
