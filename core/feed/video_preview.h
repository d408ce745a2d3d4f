// VideoPreview: the preview path of a recording's frames: decoder callback, snapshots, last-stage overlays, display
// callback, window. It never writes into a frame that may be encoded again.
#pragma once

#include "core/feed/frame_fitter.h"
#include "core/feed/frame_queue.h"
#include "core/view/preview_output.h"
#include "recording/recorder_parts.h"

namespace orva {

// The color space in which a recording keeps its frames: overlays, snapshots and displays take no other RGB order.
uint32_t WorkColorSpace(uint32_t recordColorSpace);

// The stages of overlays that go into the file.
bool HasRecordedOverlays(const CAVAlphaBlender& overlay);
void BlendRecordedOverlays(CAVAlphaBlender& overlay, const PackedFrame& frame, double time);

// Raw and compressed frames may come on two threads at once, each kind from one at a time.
class VideoPreview {
 public:
  VideoPreview(const RecorderParts& parts, PreviewOutput& output, uint32_t recordColorSpace)
      : parts(parts), output(output), recordColorSpace(recordColorSpace) {}

  void ShowRaw(const StampedFrame& frame);
  void ShowCompressed(std::span<const uint8_t> packet, bool isKeyFrame, double time);

 private:
  struct Workplace {
    FrameFitter fitter;
    FrameBuffer forHost, forDisplay, forWindow;
  };

  bool Offer(const RecorderCallbacks::BufferCallback& callback, const PackedFrame& frame, double time, Workplace& work);
  void Snap(const PackedFrame& frame);
  PackedFrame JoinEyes(const StampedFrame& pair);
  void Display(PackedFrame frame, bool isWritable, double time, Workplace& work);

  const RecorderParts parts;
  PreviewOutput& output;
  const uint32_t recordColorSpace;
  Workplace raw, compressed;
  bool hasSeenKeyFrame = false;
};

} // namespace orva
