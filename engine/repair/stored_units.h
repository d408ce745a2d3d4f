// MP4 and QuickTime files store the units of H.264 and H.265 behind their lengths, without start codes.
#pragma once

#include "engine/bitstream.h"

namespace orva::repair {

constexpr size_t UnitLengthBytes = 4, UnitHeadBytes = UnitLengthBytes + 4; // the latter tell the kind of a unit

enum class UnitKind { None, Prefix, FirstSlice, LaterSlice }; // in its frame
UnitKind KindOfUnit(uint32_t codec, Bytes unit);              // which has its length in front

} // namespace orva::repair
