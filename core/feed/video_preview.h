// VideoPreview is the preview path of a feed's frames: decoder callback, snapshots, last-stage overlays, display
// callback, window. It never writes into a frame that may be encoded again.
#pragma once

#include "core/feed/feed_parts.h"
#include "core/feed/frame_fitter.h"
#include "core/feed/frame_queue.h"
#include "core/view/preview_output.h"

namespace orva {

// A feed keeps its frames in this color space, since overlays, snapshots and displays take no other RGB order.
uint32_t WorkColorSpace(uint32_t feedColorSpace);

// Only some stages of overlays go to the output; the others are for the preview.
bool HasOutputOverlays(const CAVAlphaBlender& overlay);
void BlendOutputOverlays(CAVAlphaBlender& overlay, const PackedFrame& frame, double time);

// Raw and compressed frames may come on two threads at once, each kind from one at a time.
class VideoPreview {
 public:
  VideoPreview(const FeedParts& parts, PreviewOutput& output, uint32_t feedColorSpace, bool isOfSession)
      : parts(parts), output(output), feedColorSpace(feedColorSpace), isOfSession(isOfSession) {}

  void ShowRaw(const StampedFrame& frame);
  void ShowCompressed(std::span<const uint8_t> packet, bool isKeyFrame, double time);

 private:
  struct Workplace {
    FrameFitter fitter;
    FrameBuffer forHost, forDisplay, forWindow;
  };

  bool Offer(FeedObserver::Tap tap, const PackedFrame& frame, double time, Workplace& work);
  PackedFrame JoinEyes(const StampedFrame& pair);
  void Display(PackedFrame frame, bool isWritable, double time, Workplace& work, bool hasLastStage = false);

  const FeedParts parts;
  PreviewOutput& output;
  const uint32_t feedColorSpace;
  const bool isOfSession; // else of a recorder
  Workplace raw, compressed;
  bool hasSeenKeyFrame = false;
};

} // namespace orva
