// RTP has no room for the size of a JPEG image with a side of more than 2040 pixels. Cameras tell it in the description
// of the session.
#pragma once

#include "engine/network/source/sdp_reader.h"

#include <optional>

namespace orva::source {

struct JpegSize {
  uint16_t width = 0, height = 0;
};
std::optional<JpegSize> FindJpegSize(const SdpMedium& medium);
// Writes the size into an image that states none.
void WriteMissingSize(std::vector<uint8_t>& image, JpegSize size);

} // namespace orva::source
