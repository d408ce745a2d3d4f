// Conversion and scaling for callers that don't know libav.
#include "companions/engine/raw_picture.h"

namespace orva {

PictureConverter::PictureConverter() : scaler(std::make_unique<PictureScaler>()) {}
PictureConverter::~PictureConverter() = default;

bool PictureConverter::Convert(const PicturePlanes& from, const PicturePlanes& to) {
  return scaler->Convert(DescribePlanes(from), DescribePlanes(to));
}

int RESIZE_MMX(const PicturePlanes& from, const PicturePlanes& to) {
  return PictureScaler().Convert(WithAlpha(DescribePlanes(from)), WithAlpha(DescribePlanes(to)));
}

} // namespace orva
