// A FrameFitter brings a frame to another color space and size, in one pass wherever that is possible. It keeps the
// tables of its scaler from frame to frame, so only one thread at a time may use it.
#pragma once

#include "core/feed/fed_frame.h"
#include "engine/api/images.h"

namespace orva {

class FrameFitter {
 public:
  // Writes all of `target`. The frame is scaled by the source's mode, upright, and mirrored when that is asked for.
  bool Fit(const CheckedFrame& source, const FrameView& target);
  bool Stretch(const FrameView& from, const FrameView& to);
  // Keeps a shape, which is a width divided by a height, between black edges.
  bool FitWithBorders(const FrameView& from, double shape, const FrameView& to);
  // Puts two eyes into one frame, as a preview shows them.
  bool JoinEyes(const FrameView& left, const FrameView& right, StereoLayout layout, const FrameView& target);

 private:
  FrameConverter converter;
};

} // namespace orva
