// Reads the color description from the sequence parameter set of an H.264 or H.265 byte stream. The bytes are outside
// input: a set that is cut short or absurd counts as none.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

namespace orva {

struct StreamColor {
  bool isFullRange = false;
  uint32_t matrix = 2; // as H.273 counts: 1 BT.709, 2 unspecified, 5 and 6 BT.601, 9 BT.2020
};

// Returns what the first valid set in the stream says.
std::optional<StreamColor> ParseVideoParams(std::span<const uint8_t> stream);

} // namespace orva
