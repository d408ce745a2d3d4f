// This converts and scales for callers that don't know libav.
#include "engine/api/images.h"
#include "engine/libav_frame.h"

namespace orva {

FrameConverter::FrameConverter() : scaler(std::make_unique<FrameScaler>()) {}
FrameConverter::~FrameConverter() = default;

bool FrameConverter::Convert(const FrameView& from, const FrameView& to) {
  return scaler->Convert(DescribePlanes(from), DescribePlanes(to));
}

bool RESIZE_MMX(const FrameView& from, const FrameView& to) {
  return FrameScaler().Convert(WithAlpha(DescribePlanes(from)), WithAlpha(DescribePlanes(to)));
}

} // namespace orva
