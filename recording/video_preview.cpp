/*
 * Shows a record's pictures to the host and in the window. Raw pictures arrive with the recorded
 * overlays already in them, while compressed samples are decoded and get them here. Either kind is
 * offered to the decoder callback and to snapshots, and goes on to Display unless that callback
 * holds it back. Each kind has its own Workplace, so the two threads share no buffers or fitter.
 */
#include "recording/video_preview.h"

namespace orva {
namespace {

constexpr uint32_t RecordedStages[] = {0, 1}, PreviewStage = 2;

void Blend(CAVAlphaBlender& overlay, const PackedPicture& picture, uint32_t stage, double time) {
  overlay.BlendFrame({picture.colourSpace, picture.width, picture.height, picture.data, picture.Length()}, nullptr,
                     false, stage, time);
}

} // namespace

// A colour space outside the table stays as it is, and no replacement is itself replaced, so a
// second call changes nothing: Rgb24 gives Bgr24, and Bgr24 gives Bgr24.
uint32_t WorkColourSpace(uint32_t recordColourSpace) {
  constexpr std::pair<uint32_t, uint32_t> replacements[] = {
      {colour::Rgb24, colour::Bgr24}, {colour::Rgba32, colour::Bgra32}, {colour::I420, colour::Yv12}};
  for (const auto& [replaced, by] : replacements)
    if (replaced == recordColourSpace) return by;
  return recordColourSpace;
}

bool HasRecordedOverlays(const CAVAlphaBlender& overlay) {
  return overlay.HasActiveObjects(RecordedStages[0]) || overlay.HasActiveObjects(RecordedStages[1]);
}

void BlendRecordedOverlays(CAVAlphaBlender& overlay, const PackedPicture& picture, double time) {
  for (const uint32_t stage : RecordedStages) Blend(overlay, picture, stage, time);
}

void VideoPreview::ShowRaw(const StampedPicture& picture) {
  const double time = picture.stamp.hostTime;
  bool isHeldBack = Offer(parts.callbacks.videoDecoder, picture.left, time, raw);
  Snap(picture.left);
  const bool isPair = picture.right.data != nullptr;
  // For a pair the answer for the right eye decides; the one for the left is overwritten.
  // Snapshots see the left eye only.
  if (isPair) isHeldBack = Offer(parts.callbacks.videoDecoder, picture.right, time, raw);
  if (isHeldBack || !(output.HasDisplay() || parts.callbacks.videoDisplay.IsSet())) return;
  // Joined eyes lie in a buffer of this class and may be drawn on, while a single picture still
  // belongs to the caller.
  Display(isPair ? JoinEyes(picture) : picture.left, isPair, time, raw);
}

void VideoPreview::ShowCompressed(std::span<const uint8_t> sample, bool isKeyFrame, double time) {
  hasSeenKeyFrame |= isKeyFrame;
  // Samples before the first key frame are not decoded, since they refer to pictures that the
  // decoder never got.
  const std::optional<PackedPicture> picture = hasSeenKeyFrame ? output.DecodeVideo(sample, isKeyFrame) : std::nullopt;
  if (!picture) return;
  BlendRecordedOverlays(parts.overlay, *picture, time);
  Snap(*picture);
  if (!Offer(parts.callbacks.videoDecoder, *picture, time, compressed)) Display(*picture, true, time, compressed);
}

// The host gets RGB as it feeds it: top row first, in the record's order of channels.
bool VideoPreview::Offer(const RecorderCallbacks::BufferCallback& callback, const PackedPicture& picture, double time,
                         Workplace& work) {
  if (!callback.IsSet()) return false;
  const uint8_t* data = picture.data;
  if (IsPackedRgb(picture.colourSpace)) {
    data = work.forHost.Hold(recordColourSpace, picture.width, picture.height).data;
    // Source and target have the same size, so this only reorders channels and rows.
    work.fitter.Stretch(picture.Planes(), PlanesInMemory(recordColourSpace, picture.width, picture.height, data));
  }
  return parts.callbacks.Offer(callback, time, {data, picture.Length()});
}

void VideoPreview::Snap(const PackedPicture& picture) {
  parts.snapshots.Serve({picture.data, picture.colourSpace, picture.width, picture.height,
                         FindColourSpace(picture.colourSpace)->bitsPerPixel});
}

PackedPicture VideoPreview::JoinEyes(const StampedPicture& pair) {
  const PackedPicture joined = raw.forDisplay.Hold(pair.left.colourSpace, pair.left.width, pair.left.height);
  PicturePlanes left = pair.left.Planes(), right = pair.right.Planes();
  // Only the views are swapped, not the pixels, so the eyes that the caller keeps stay as they
  // were.
  if (pair.swapsEyes) std::swap(left, right);
  raw.fitter.JoinEyes(left, right, pair.displayLayout, joined.Planes());
  return joined;
}

void VideoPreview::Display(PackedPicture picture, bool isWritable, double time, Workplace& work) {
  // Replaces the local picture too, so that the steps after it work on the copy.
  const auto moveTo = [&](PictureBuffer& buffer, uint32_t colourSpace) {
    const PackedPicture moved = buffer.Hold(colourSpace, picture.width, picture.height);
    work.fitter.Stretch(picture.Planes(), moved.Planes());
    picture = moved;
  };
  if (parts.overlay.HasActiveObjects(PreviewStage)) {
    if (!isWritable) moveTo(work.forDisplay, picture.colourSpace);
    Blend(parts.overlay, picture, PreviewStage, time);
  }
  Offer(parts.callbacks.videoDisplay, picture, time, work);
  if (!output.HasDisplay()) return;
  // A Rgb24 record is shown as Bgr24: its raw pictures have that order already and need no copy,
  // but a picture decoded to another colour space is converted here.
  if (const uint32_t shown = WorkColourSpace(recordColourSpace); shown != picture.colourSpace)
    moveTo(work.forWindow, shown);
  output.Show(picture);
}

} // namespace orva
