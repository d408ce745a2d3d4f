// These functions correct the list of tracks that a muxer has written. The row of a container names its own.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace orva::containers {

// Containers that list their tracks in front must name a track before it is known whether anything will come on it. The
// entries of tracks that stayed empty become the container's own padding, so that no player waits for them. `header` is
// what the muxer wrote before the first packet; `isEmpty` has the tracks in its order.
void EraseInMp4(std::span<uint8_t> header, const std::vector<bool>& isEmpty); // only where the header comes first
void EraseInAvi(std::span<uint8_t> header, const std::vector<bool>& isEmpty); // only the last tracks can go
void EraseInAsf(std::span<uint8_t> header, const std::vector<bool>& isEmpty);
void EraseInFlv(std::span<uint8_t> header, const std::vector<bool>& isEmpty);

// Marks metadata as hints, over which all players pass. In fragments VLC plays next to nothing beside a track of a kind
// that it doesn't know.
void HideMetadataInMp4(std::span<uint8_t> header);

// Marks H.264 and H.265 as bringing their parameter sets themselves. `header` begins with the movie box, or with boxes
// before it.
void AllowParameterSetsInMp4(std::span<uint8_t> header);

} // namespace orva::containers
