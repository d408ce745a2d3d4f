// Reads what concerns a whole stream from its parameter sets. The bytes are outside input: a set that is cut short or
// absurd counts as none.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

namespace orva {

struct StreamColor {
  bool isFullRange = false;
  uint32_t matrix = 2; // as H.273 counts: 1 BT.709, 2 unspecified, 5 and 6 BT.601, 9 BT.2020
};

// Returns what the first valid set in a byte stream of H.264 or H.265 says.
std::optional<StreamColor> ParseVideoParams(std::span<const uint8_t> stream);

// Returns how many frames may be decoded before one that is shown earlier, or 0 where the sets don't say it: always for
// other codecs than H.264 and H.265. They are named by their FourCCs.
int FindReorderDepth(uint32_t codec, std::span<const uint8_t> parameterSets);

bool IsH264BFrame(std::span<const uint8_t> frame); // of H.265, the sets always say whether there are any

struct MpegPlace {
  bool beginsGroup = false;
  uint32_t number = 0; // in its group, in the order in which the frames are shown
};
std::optional<MpegPlace> FindMpegPlace(std::span<const uint8_t> frame); // of MPEG-2

} // namespace orva
