// Picture objects: a picture file, an animated GIF, or a sequence of picture files that an INI file lists.
#pragma once

#include "core/overlay/picture.h"

#include <string>

namespace orva::overlay {

struct PictureRequest {
  std::string fileName;
  int width, height; // below 1: that of the first frame
  uint8_t transparency;
};

bool IsKnownPictureFile(const std::string& fileName);

// Answers a status. A sequence of which only some files fail has the status of the failure and frames all the same;
// with any other failure the layer stays without a frame.
uint32_t LoadPictures(const PictureRequest& request, Layer* layer);

} // namespace orva::overlay
