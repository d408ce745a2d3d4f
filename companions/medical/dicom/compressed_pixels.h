// Gets compressed pixel data ready for the decoders of DCMTK, which believe all that a file says.
#pragma once

#include "companions/medical/dicom/toolkit.h"

#include <optional>

class DcmPixelItem;

namespace orva::medical {

// Corrects what the dataset says about the colors of a JPEG, and where each frame begins. Returns false for damaged
// data on which a decoder would crash or hang.
bool PrepareToDecode(DcmDataset& dataset);

bool StartsFrame(DcmPixelItem& fragment); // of JPEG, JPEG-LS or JPEG 2000

struct JpegHeader {
  uint8_t process = 0;         // the marker of its frame header, such as 0xC0 for baseline
  std::string components = {}; // their identifiers
  bool isSubsampled = false, isJfif = false, hasTem = false;
  std::optional<uint8_t> adobeTransform = {}; // 0: the components are RGB, or CMYK
  size_t scanAt = 0;                          // where the compressed picture begins
};
using ReadAt = std::function<std::string(size_t position, size_t count)>; // returns less at the end
JpegHeader ReadJpegHeader(const ReadAt& read);

} // namespace orva::medical
