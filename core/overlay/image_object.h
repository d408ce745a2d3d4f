// An image object shows an image file, an animated GIF, or a sequence of image files that an INI file lists.
#pragma once

#include "core/api/status.h"
#include "core/overlay/image.h"

#include <string>

namespace orva::overlay {

struct ImageRequest {
  std::string fileName;
  int width, height; // below 1: the size of the first frame
  uint8_t transparency;
  double pixelAspect = 1; // see CAVAlphaBlender::SetPixelAspect
};

bool IsKnownImageFile(const std::string& fileName);

struct LoadedImages {
  Status status;
  enum { Keep, Hide, Show } effect; // A sequence may be shown although some of its files have failed.
  Layer layer = {};
};

LoadedImages LoadImages(const ImageRequest& request); // The file must be of a known kind.

} // namespace orva::overlay
