// These are the video encoders: H.264, H.265, MPEG-2 and AV1, and those that hand a frame on in a raw layout.
#include "companions/log.h"
#include "engine/codecs/packet_queue.h"
#include "engine/codecs/scene_cuts.h"
#include "engine/codecs/stream_codec.h"
#include "engine/codecs/video_setup.h"
#include "engine/libav_frame.h"
#include "engine/libav_versions.h"

extern "C" {
#include <libavutil/hwcontext.h>
}

#include <utility>

namespace orva {
namespace {

// Encoders reject timestamps that repeat or jump, so they are given frame numbers. This maps those back to the caller's
// times.
class FrameTimes {
 public:
  // With `isContinued`, another codec has encoded what came before.
  void Restart(bool isContinued) {
    frames = packets = 0;
    hasPast = isContinued;
  }
  int64_t Add(uint64_t time) {
    At(frames) = int64_t(time);
    return frames++;
  }
  int64_t Count() const { return frames; }
  bool IsAnyHeld() const { return packets < frames; }

  // Replaces frame numbers by times.
  void Stamp(AVPacket& packet, bool reorders) {
    if (packets == 0) lead = reorders ? std::max<int64_t>(-packet.dts, 0) : 0;
    packet.pts = At(packet.pts);
    packet.dts = reorders ? std::min(Dts(), packet.pts) : packet.pts;
    // The codec before may have had fewer frames than this one has to run ahead.
    if (packets < lead && hasPast && latestDts <= packet.pts) packet.dts = std::max(packet.dts, latestDts);
    latestDts = packet.dts;
    ++packets;
  }

 private:
  int64_t& At(int64_t number) { return times[size_t(number) % times.size()]; }

  // With B-frames decoding runs `lead` frames ahead of presentation. No DTS may precede the first frame of a
  // stream, whose first packets are spread over the interval up to the second frame.
  int64_t Dts() {
    if (packets > lead) return At(packets - lead);
    const int64_t step = frames > 1 ? At(1) - At(0) : 0;
    return At(0) + (hasPast ? step * (packets - lead) : step * packets / (lead + 1));
  }

  std::array<int64_t, 512> times = {}; // more than B-frames, look-ahead and threads hold together
  int64_t frames = 0, packets = 0, lead = 0;
  int64_t latestDts = 0; // also of the codec before
  bool hasPast = false;
};

class VideoEncoder : public CodecComponent, public EncodesVideo {
 public:
  VideoEncoder(AVCodecID codec, Vendor vendor, bool isSideBySide)
      : setup{.codec = codec, .vendor = vendor, .isSideBySide = isSideBySide} {}

  bool SetEncoderSettings(const VideoEncoderSettings& settings) override {
    const std::lock_guard guard(lock);
    if (!settings.width) return Change(settings);
    Forget();
    setup.Take(settings);
    converted.reset();
    context.reset();
    hasFormat = FrameBytes(color::Yv12, setup.settings.width, setup.settings.height) && OpenCodec();
    return hasFormat;
  }

  void Stop() override {
    const std::lock_guard guard(lock);
    Forget();
  }

  bool EncodeVideo(const FrameView& frame, bool makeKeyFrame, uint64_t time, Packet* out) override {
    const std::lock_guard guard(lock);
    const LibavFrame view = DescribeChecked(frame);
    if (!hasFormat || view.format == AV_PIX_FMT_NONE) return false;
    FollowPace(int64_t(time), makeKeyFrame);
    if (!context || !times.Count()) LearnColor(frame);
    if (!context && !OpenCodec()) return false;
    AVFrame* input = Prepare(view);
    if (!input) return false;
    Label(*input, makeKeyFrame, time);
    if (!Send(input)) {
      context.reset(); // the next frame gets a new codec
      return false;
    }
    HandOut(out);
    return true;
  }

  bool CodesFields() override {
    const std::lock_guard guard(lock);
    return setup.CodesFields();
  }

  bool Drain(Packet* out) override {
    const std::lock_guard guard(lock);
    if (context && times.IsAnyHeld()) FinishCodec();
    keyFrames.Restart();
    return HandOut(out);
  }

 private:
  bool OpenCodec() {
    context = OpenVideoEncoder(setup);
    times.Restart(std::exchange(hasFinishedCodec, false));
    mustRestart = false;
    keyFrames.Restart();
    return context != nullptr;
  }

  // Puts everything that the codec holds into the queue; the next frame opens a new one.
  void FinishCodec() {
    Send(nullptr);
    context.reset();
    hasFinishedCodec = true;
  }

  void Forget() {
    if (times.IsAnyHeld()) context.reset();
    queue.Clear();
    keyFrames.Restart();
    hasFinishedCodec = false;
  }

  bool Change(const VideoEncoderSettings& wanted) {
    if (!hasFormat) return false;
    VideoEncoderSettings& settings = setup.settings;
    const bool isSameMode = settings.mode == wanted.mode && !settings.bitRate == !wanted.bitRate;
    const bool isSameRate = isSameMode && settings.bitRate == wanted.bitRate && settings.quality == wanted.quality;
    setup.TakeRate(wanted);
    keyFrames.Change(setup);
    if (context && !isSameRate && !(isSameMode && ChangeRate(*context, setup))) FinishCodec();
    return true;
  }

  // The headers of other codecs tell the level for a bit rate. Where they change, fewer players take an MP4.
  void FollowPace(int64_t time, bool makeKeyFrame) {
    if (!setup.IsForX264()) return;
    if (paceMeter.Follow(setup, time) && context && context->rc_max_rate) mustRestart = !ChangeRate(*context, setup);
    if (context && mustRestart && (makeKeyFrame || keyFrames.IsDue(setup, time))) FinishCodec();
  }

  // The first frame shows whether the stream comes from RGB, which its header has to say.
  void LearnColor(const FrameView& frame) {
    const bool isFromRgb = frame.isFromRgb || IsPackedRgb(frame.colorSpace);
    if (std::exchange(setup.isFromRgb, isFromRgb) != isFromRgb) context.reset();
  }

  // Returns the frame as the codec takes it, or null when it can't be converted.
  AVFrame* Prepare(LibavFrame view) {
    const uint32_t width = setup.settings.width, height = setup.settings.height;
    if (view.width / 2 == width / 2 && view.height / 2 == height / 2) {
      view.width = width;
      view.height = height;
    }
    const bool hasMatrix = setup.IsMatrixGiven() || view.matrix == setup.MatrixOfStream();
    const bool fits = view.format == setup.PixelFormat() && view.width == width && view.height == height && hasMatrix;
    if (fits && view.strides[0] > 0 && setup.CopiesFrames()) return Borrow(view);
    if (!converted || !av_frame_is_writable(converted.get())) converted = SpareFrame();
    if (!ConvertForCodec(setup, scaler, view, *converted)) return nullptr;
    return context->hw_frames_ctx ? Upload(*converted) : converted.get();
  }

  // libavcodec copies a frame that has no counted buffer, so this one carries a token.
  AVFrame* Borrow(const LibavFrame& view) {
    if (!borrowed->buf[0]) borrowed->buf[0] = Own(av_buffer_alloc(1)).release();
    borrowed->format = view.format;
    borrowed->width = int(view.width);
    borrowed->height = int(view.height);
    std::copy_n(view.planes, 4, borrowed->data);
    std::copy_n(view.strides, 4, borrowed->linesize);
    return borrowed.get();
  }

  // Some codecs keep frames. They get one that they have released, in exchange for the one that they hold now.
  FramePointer SpareFrame() {
    if (!converted) kept.clear();
    for (FramePointer& frame : kept)
      if (av_frame_is_writable(frame.get())) return std::exchange(frame, std::move(converted));
    if (converted) kept.push_back(std::move(converted));
    return AllocateFrame(setup.PixelFormat(), setup.settings.width, setup.settings.height);
  }

  AVFrame* Upload(const AVFrame& frame) {
    av_frame_unref(onCard.get());
    const bool isDone = av_hwframe_get_buffer(context->hw_frames_ctx, onCard.get(), 0) >= 0 &&
                        av_hwframe_transfer_data(onCard.get(), &frame, 0) >= 0;
    return isDone ? onCard.get() : nullptr;
  }

  void Label(AVFrame& input, bool makeKeyFrame, uint64_t time) {
    const bool isCut = setup.FindsSceneCuts() && sceneCuts.TakeFrame(input);
    const bool isKey = makeKeyFrame || isCut || keyFrames.IsDue(setup, int64_t(time));
    keyFrames.Count(setup, int64_t(time), isKey);
    input.pict_type = isKey ? AV_PICTURE_TYPE_I : AV_PICTURE_TYPE_NONE;
    input.pts = times.Add(time);
    input.quality = context->global_quality;
    libav::SetInterlaced(input, context->field_order == AV_FIELD_TT);
    input.sample_aspect_ratio = context->sample_aspect_ratio;
  }

  bool Send(const AVFrame* input) {
    int error = avcodec_send_frame(context.get(), input);
    while (AVPacket* packet = error ? nullptr : queue.Receive(*context, error))
      times.Stamp(*packet, context->max_b_frames > 0);
    if (error) CompanionLog("VideoEncoder( %s ) FAIL!! %s", context->codec->name, LibavErrorText(error).c_str());
    return !error;
  }

  bool HandOut(Packet* out) {
    const AVPacket* packet = queue.Fetch();
    *out = {};
    if (!packet) return false;
    *out = {packet->data, uint32_t(packet->size), (packet->flags & AV_PKT_FLAG_KEY) != 0, uint64_t(packet->pts),
            uint64_t(packet->dts)};
    return true;
  }

  VideoSetup setup;
  bool hasFormat = false, hasFinishedCodec = false;
  StreamCodecPointer context; // null between a finished codec and the next frame
  KeyFrames keyFrames;
  PaceMeter paceMeter;
  bool mustRestart = false; // the codec, at the next key frame, to keep its bit rate
  SceneCuts sceneCuts;
  FrameTimes times;
  PacketQueue queue;
  FrameScaler scaler;
  FramePointer borrowed = Own(av_frame_alloc()), onCard = Own(av_frame_alloc());
  FramePointer converted;
  std::vector<FramePointer> kept;
};

class RawEncoder : public CodecComponent, public EncodesVideo {
 public:
  explicit RawEncoder(uint32_t colorSpace) : colorSpace(colorSpace) {}

  bool SetEncoderSettings(const VideoEncoderSettings& settings) override {
    const std::lock_guard guard(lock);
    if (!settings.width) return width != 0; // there is no rate to change
    if (!IsFrameFormat(colorSpace, settings.width, settings.height)) return false;
    width = settings.width;
    height = settings.height;
    return true;
  }

  bool Drain(Packet*) override { return false; } // it holds nothing back

  // A frame that is already as it should be comes back itself, valid as long as its caller keeps it.
  bool EncodeVideo(const FrameView& frame, bool, uint64_t time, Packet* out) override {
    const std::lock_guard guard(lock);
    const LibavFrame view = DescribeChecked(frame);
    if (!width || view.format == AV_PIX_FMT_NONE) return false;
    const size_t bytes = FrameBytes(colorSpace, width, height);
    uint8_t* data = std::min(frame.planes[0], PlaneOf(frame, 0).Row(int(frame.height) - 1)); // where its memory begins
    if (view != DescribeFrame(colorSpace, width, height, data)) {
      packed.resize(bytes);
      data = packed.data();
      if (!scaler.Convert(view, DescribeFrame(colorSpace, width, height, data))) return false;
    }
    *out = {data, uint32_t(bytes), 1, time, time};
    return true;
  }

 private:
  const uint32_t colorSpace;
  uint32_t width = 0, height = 0;
  FrameScaler scaler;
  std::vector<uint8_t> packed;
};

} // namespace

std::shared_ptr<Component> MakeVideoEncoder(AVCodecID codec, Vendor vendor, bool isSideBySide) {
  return std::make_shared<VideoEncoder>(codec, vendor, isSideBySide);
}
std::shared_ptr<Component> MakeRawEncoder(uint32_t colorSpace) { return std::make_shared<RawEncoder>(colorSpace); }

} // namespace orva
