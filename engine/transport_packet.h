// An MPEG transport stream is a row of packets of one size, each of which begins with the same byte.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace orva {

inline constexpr size_t TransportPacketBytes = 188, LargestTransportPacketBytes = 204;
inline constexpr uint8_t TransportSyncByte = 0x47;

// Some files have 4 or 16 bytes more for each packet. Returns how far it is from a packet to the next one, or 0 where
// none begins. The bytes must have room for three of the largest.
inline size_t TransportPacketDistance(std::span<const uint8_t> bytes) {
  if (bytes[0] != TransportSyncByte) return 0;
  for (const size_t distance : {TransportPacketBytes, TransportPacketBytes + 4, LargestTransportPacketBytes})
    if (bytes[distance] == TransportSyncByte && bytes[2 * distance] == TransportSyncByte) return distance;
  return 0;
}

} // namespace orva
