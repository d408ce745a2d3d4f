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

struct LoadedPictures {
  uint32_t status;
  enum { Keep, Hide, Show } effect; // on the object; a sequence may be shown although some of its files failed
  Layer layer = {};
};

LoadedPictures LoadPictures(const PictureRequest& request); // of a known kind of file

} // namespace orva::overlay
