// PictureFitter: brings a picture to another colour space and size, in one pass wherever that is possible. It keeps the
// tables of its scaler from picture to picture; one thread at a time.
#pragma once

#include "core/media/fed_picture.h"

namespace orva {

class PictureFitter {
 public:
  // Writes all of `target`: scaled by the source's mode, upright, mirrored when that is asked for.
  bool Fit(const SourcePicture& source, const PicturePlanes& target);
  bool Stretch(const PicturePlanes& from, const PicturePlanes& to);
  // Two eyes in one picture, as a preview shows them.
  bool JoinEyes(const PicturePlanes& left, const PicturePlanes& right, StereoLayout layout,
                const PicturePlanes& target);

 private:
  bool FitWithBorders(const PicturePlanes& from, const PicturePlanes& to);

  PictureConverter converter;
};

} // namespace orva
