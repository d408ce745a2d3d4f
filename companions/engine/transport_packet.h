// An MPEG transport stream is a row of packets of one size, each of which begins with the same byte.
#pragma once

#include <cstddef>
#include <cstdint>

namespace orva {

inline constexpr size_t TransportPacketBytes = 188;
inline constexpr uint8_t TransportSyncByte = 0x47;

} // namespace orva
