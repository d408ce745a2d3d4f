// VideoPreview: what becomes of a record's pictures beside the file: the decoder callback, snapshots, the overlays of
// the last stage, the display callback and the window. It never writes into a picture that may be encoded again.
#pragma once

#include "core/media/picture_fitter.h"
#include "core/media/picture_shelf.h"
#include "core/media/preview_output.h"
#include "recording/recorder_parts.h"

namespace orva {

// The colour space in which a record keeps its pictures: overlays, snapshots and displays take no other RGB order.
uint32_t WorkColourSpace(uint32_t recordColourSpace);

// The stages of overlays that go into the file.
bool HasRecordedOverlays(const CAVAlphaBlender& overlay);
void BlendRecordedOverlays(CAVAlphaBlender& overlay, const PackedPicture& picture, double time);

// Raw and compressed pictures may come on two threads at once, each kind from one at a time.
class VideoPreview {
 public:
  VideoPreview(const RecorderParts& parts, PreviewOutput& output, uint32_t recordColourSpace)
      : parts(parts), output(output), recordColourSpace(recordColourSpace) {}

  void ShowRaw(const StampedPicture& picture);
  void ShowCompressed(std::span<const uint8_t> sample, bool isKeyFrame, double time);

 private:
  struct Workplace {
    PictureFitter fitter;
    PictureBuffer forHost, forDisplay, forWindow;
  };

  bool Offer(const RecorderCallbacks::BufferCallback& callback, const PackedPicture& picture, double time,
             Workplace& work);
  void Snap(const PackedPicture& picture);
  PackedPicture JoinEyes(const StampedPicture& pair);
  void Display(PackedPicture picture, bool isWritable, double time, Workplace& work);

  const RecorderParts parts;
  PreviewOutput& output;
  const uint32_t recordColourSpace;
  Workplace raw, compressed;
  bool hasSeenKeyFrame = false;
};

} // namespace orva
