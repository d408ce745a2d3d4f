// The side data that a host attaches to a video frame travels inside the frame's packet, where every protocol carries
// it and every standard decoder skips it: as unregistered user data (SEI) in H.264 and H.265, as a private metadata OBU
// in AV1, and as user data of the picture in MPEG-2. A UUID tells it from other programs' data.
#pragma once

#include "engine/bitstream.h"

namespace orva {

// Writes the packet with the side data in it to `out`. Returns false when the codec has no place for it, or the packet
// no frame.
bool InsertSideData(uint32_t codec, Bytes packet, Bytes sideData, std::vector<uint8_t>& out);

// Writes the packet's side data to `sideData` and returns the bytes of the packet that carried it; what remains without
// them is the packet as it was before. The result is empty when there is none.
Bytes ExtractSideData(uint32_t codec, Bytes packet, std::vector<uint8_t>& sideData);

} // namespace orva
