// Containers that list their tracks in front must name a track before it is known whether anything will come on it.
// These functions turn the entries of tracks that stayed empty into the container's own padding, so that no player
// waits for them. The row of a container names its function.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace orva::containers {

// `header` is what the muxer wrote before the first packet; `isEmpty` has the tracks in its order.
void EraseInMp4(std::span<uint8_t> header, const std::vector<bool>& isEmpty); // only where the header comes first
void EraseInAvi(std::span<uint8_t> header, const std::vector<bool>& isEmpty); // only the last tracks can go
void EraseInAsf(std::span<uint8_t> header, const std::vector<bool>& isEmpty);

} // namespace orva::containers
