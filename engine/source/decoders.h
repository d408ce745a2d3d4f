// These decode whatever libavcodec reads, into frames and audio with timestamps. Only one thread at a time may use
// each. After each Send, and after Drain, call Receive until it returns false. A damaged packet costs its own frame and
// no more.
//
// What Yv12 and Pcm return may be written, and stays intact over the next such call (for the same eye) and over Close.
#pragma once

#include "engine/codecs/stream_codec.h"
#include "engine/component_names.h"
#include "engine/libav_frame.h"
#include "engine/sample_buffers.h"
#include "engine/source/stream_info.h"

#include <utility>

namespace orva::source {

class Decoder {
 public:
  bool IsOpen() const { return context != nullptr; }
  void Close() { context.reset(); }
  void Send(const SourcePacket& packet);
  void ShowDamagedFrames(); // also those that it would hide
  void SkipUnlessReferred(
      bool isSkipping); // skips frames to which no later one refers, so that a packet may yield nothing
  // The stream has ended: Receive returns what was held back. Flush before the next Send. Where decoding has begun with
  // an open GOP, libavcodec takes all frames for damaged until its key frame has come out. At the end of a file that
  // may not have happened yet, so `showsAll` returns such frames, too.
  void Drain(bool showsAll = false);
  void Flush(); // forgets all packets, as after a seek
  bool Receive();

  // This is the time of the frame that was received last. A frame without a timestamp follows the one before it, or
  // after a Flush the packets that were sent since.
  int64_t Time() const { return time; }
  int64_t Duration() const { return duration; } // 0: not known
  const AVFrame& Frame() const { return *frame; }
  const AVCodecContext& Context() const { return *context; }
  int TakeError() {
    return int(std::exchange(error, 0));
  } // of libav, for the last packet that was refused since; 0: none

 protected:
  bool Open(const StreamInfo& stream, CodecContextPointer allocated);
  // This is how the two eyes lie in a frame. Encoders mark only their key frames, so it is the latest mark.
  const std::optional<AVStereo3D>& Packing() const { return packing; }

 private:
  StreamCodecPointer context;
  const FramePointer frame = Own(av_frame_alloc());
  int64_t time = 0, duration = 0, sentUntil = 0;
  int error = 0;
  bool showsDamagedFrames = false;
  std::optional<AVStereo3D> packing;
};

enum class Eye { Both, Left, Right };

class VideoDecoder : public Decoder {
 public:
  // Threads for whole frames decode every stream on several cores, but each holds one frame back.
  enum class Threads { One, Slices, Frames };
  // A failure writes a log line, as it does in OpenStrictly.
  bool Open(const StreamInfo& stream, Vendor vendor, Threads threads);
  // Opens a decoder that reports damage. For H.265 it refuses the packet, and for AV1 also all that follow up to the
  // next key frame. For other codecs it marks the frames.
  bool OpenStrictly(const StreamInfo& stream);

  // The frames keep the colors of the stream. Call this where the output names them, too.
  void KeepColors() { keepsColors = true; }
  int BitsPerSample() const;  // of the received frame
  double PixelAspect() const; // likewise: width by height
  // The frames will be turned by a quarter, and get the matrix that they need then.
  void ExpectQuarterTurn() { isTurned = true; }

  // YV12 has even sizes only: an odd last row or column is cut off.
  static constexpr uint32_t EvenSize(uint32_t size) { return size == 1 ? 2 : size & ~1u; }
  // Returns the received frame as tightly packed YV12 with the matrix of its size, scaled if it has another size than
  // this even one, and nothing on failure. HDR becomes ordinary video. Where the picture has got another shape since
  // the beginning of the stream, it has black edges. An eye is its half of a stream that is marked as frame-packed
  // stereo, and the whole frame of any other.
  std::span<uint8_t> Yv12(uint32_t width, uint32_t height, Eye eye = Eye::Both) {
    return Yv12(Frame(), width, height, eye);
  }
  // The same of a frame that was kept.
  std::span<uint8_t> Yv12(const AVFrame& received, uint32_t width, uint32_t height, Eye eye) {
    return Pack(color::Yv12, received, width, height, eye);
  }
  // The same with ten bits, for which KeepColors is needed.
  std::span<uint8_t> P010(uint32_t width, uint32_t height) {
    return Pack(color::P010, Frame(), width, height, Eye::Both);
  }

 private:
  bool Open(const StreamInfo& stream, Threads threads, CodecContextPointer allocated);
  double Widening(const AVFrame& frame) const;
  std::span<uint8_t> Pack(uint32_t colorSpace, const AVFrame& received, uint32_t width, uint32_t height, Eye eye);

  FrameScaler scaler;
  const FramePointer fromCard = Own(av_frame_alloc());
  SampleBuffers buffers[2]; // the second for the right eye
  bool keepsColors = false, isTurned = false;
  // These are of the beginning of the stream.
  uint32_t firstWidth = 0, firstHeight = 0;
  AVRational firstPixelAspect = {0, 1};
};

class AudioDecoder : public Decoder {
 public:
  bool Open(const StreamInfo& stream); // false with a log line
  // Returns the received frame as interleaved PCM, converted if it has another format, and nothing on failure.
  std::span<uint8_t> Pcm(const PcmFormat& format);

 private:
  DecodedAudioConverter converter;
  SampleBuffers buffers;
};

} // namespace orva::source
