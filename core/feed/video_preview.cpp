/*
 * Shows a feed's frames to the host, the snapshots and the window, in that order for a recorder's
 * raw frames. ShowRaw takes frames that already have their output overlays, while ShowCompressed
 * decodes packets and blends these overlays itself. Both go through Offer for the host's callbacks
 * and end in Display, which adds the last stage of overlays. Each has its own Workplace, so that
 * the two can run at once without sharing buffers.
 */
#include "core/feed/video_preview.h"

namespace orva {
namespace {

using Tap = FeedObserver::Tap;

constexpr uint32_t OutputStages[] = {0, 1}, PreviewStage = 2;

} // namespace

uint32_t WorkColorSpace(uint32_t feedColorSpace) {
  constexpr std::pair<uint32_t, uint32_t> replacements[] = {
      {color::Rgb24, color::Bgr24}, {color::Rgba32, color::Bgra32}, {color::I420, color::Yv12}};
  for (const auto& [replaced, by] : replacements)
    if (replaced == feedColorSpace) return by;
  return feedColorSpace;
}

bool HasOutputOverlays(const CAVAlphaBlender& overlay) {
  return overlay.HasActiveObjects(OutputStages[0]) || overlay.HasActiveObjects(OutputStages[1]);
}

void BlendOutputOverlays(CAVAlphaBlender& overlay, const PackedFrame& frame, double time) {
  for (const uint32_t stage : OutputStages) overlay.Blend(frame, stage, time);
}

void VideoPreview::ShowRaw(const StampedFrame& frame) {
  const double time = frame.stamp.hostTime;
  const uint64_t run = parts.snapshots.Run();
  bool isHeldBack = Offer(Tap::Decoded, frame.left, time, raw);
  parts.snapshots.Serve(run, frame.left);
  const bool isPair = frame.right.data != nullptr;
  // For a pair, the answer for the right eye replaces that for the left, and so decides whether
  // the pair is displayed.
  if (isPair) isHeldBack = Offer(Tap::Decoded, frame.right, time, raw);
  if (isHeldBack || !(output.HasDisplay() || parts.observer.WantsFrames(Tap::Displayed))) return;
  // Joined eyes lie in a buffer of the preview and may be written to. A single frame may still be
  // used elsewhere, so Display copies it before it blends.
  Display(isPair ? JoinEyes(frame) : frame.left, isPair, time, raw);
}

void VideoPreview::ShowCompressed(std::span<const uint8_t> packet, bool isKeyFrame, double time) {
  // Until the first key frame, packets do not even go to the decoder.
  hasSeenKeyFrame |= isKeyFrame;
  const std::optional<PackedFrame> frame = hasSeenKeyFrame ? output.DecodeVideo(packet) : std::nullopt;
  if (!frame) return;
  const uint64_t run = parts.snapshots.Run();
  BlendOutputOverlays(parts.overlay, *frame, time);
  // A session's callback and snapshots get the last stage, too, and its snapshots what the host draws in the callback.
  if (isOfSession)
    parts.overlay.Blend(*frame, PreviewStage, time);
  else
    parts.snapshots.Serve(run, *frame);
  const bool isHeldBack = Offer(Tap::Decoded, *frame, time, compressed);
  if (isOfSession) parts.snapshots.Serve(run, *frame);
  if (!isHeldBack) Display(*frame, true, time, compressed, /*hasLastStage=*/isOfSession);
}

// The host gets RGB as it feeds it: top row first, in the feed's order of channels.
bool VideoPreview::Offer(Tap tap, const PackedFrame& frame, double time, Workplace& work) {
  // False also means that nothing is held back, so without a listener the frame goes on, and no
  // RGB is converted in vain.
  if (!parts.observer.WantsFrames(tap)) return false;
  const uint8_t* data = frame.data;
  if (IsPackedRgb(frame.colorSpace)) {
    data = work.forHost.Hold(feedColorSpace, frame.width, frame.height).data;
    work.fitter.Stretch(frame.Planes(), PlanesInMemory(feedColorSpace, frame.width, frame.height, data));
  }
  return parts.observer.OnFrame(tap, time, {data, frame.Length()});
}

PackedFrame VideoPreview::JoinEyes(const StampedFrame& pair) {
  // The joined picture has the size of one eye, so the two share the room of a single frame.
  const PackedFrame joined = raw.forDisplay.Hold(pair.left.colorSpace, pair.left.width, pair.left.height);
  FrameView left = pair.left.Planes(), right = pair.right.Planes();
  if (pair.swapsEyes) std::swap(left, right);
  raw.fitter.JoinEyes(left, right, pair.displayLayout, joined.Planes());
  return joined;
}

void VideoPreview::Display(PackedFrame frame, bool isWritable, double time, Workplace& work, bool hasLastStage) {
  const auto moveTo = [&](FrameBuffer& buffer, uint32_t colorSpace) {
    const PackedFrame moved = buffer.Hold(colorSpace, frame.width, frame.height);
    work.fitter.Stretch(frame.Planes(), moved.Planes());
    frame = moved;
  };
  if (!hasLastStage && parts.overlay.HasActiveObjects(PreviewStage)) {
    // Joined eyes are already in this buffer, but they count as writable and so are never copied
    // onto themselves.
    if (!isWritable) moveTo(work.forDisplay, frame.colorSpace);
    parts.overlay.Blend(frame, PreviewStage, time);
  }
  // The answer is not used: only the callback for decoded frames can keep a frame from the window.
  Offer(Tap::Displayed, frame, time, work);
  if (!output.HasDisplay()) return;
  if (const uint32_t shown = WorkColorSpace(feedColorSpace); shown != frame.colorSpace) moveTo(work.forWindow, shown);
  output.Show(frame);
}

} // namespace orva
