// Containers that list their tracks in front must name a track before it is known whether anything will come on it.
#pragma once

#include "companions/engine/containers/container.h"

namespace orva::containers {

// Turns the entries of tracks that stayed empty into the container's own padding, so that no player waits for them.
// `header` is what the muxer wrote before the first packet; `isEmpty` has the tracks in its order. For AVI, ASF and
// fragmented MP4; in AVI only the last tracks can go, since a track's number is its place.
void EraseEmptyTracks(const ContainerFormat& format, std::span<uint8_t> header, const std::vector<bool>& isEmpty);

} // namespace orva::containers
