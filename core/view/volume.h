// A Volume is what hosts give: 0 to 100, or muted.
#pragma once

#include <algorithm>
#include <cstdint>

namespace orva {

class Volume {
 public:
  static constexpr int32_t Muted = -1, Loudest = 100;

  constexpr Volume() = default;
  // Any other value out of range is the loudest.
  constexpr explicit Volume(int32_t wanted)
      : value(wanted == Muted ? Muted : int32_t(std::min<uint32_t>(wanted, Loudest))) {}

  int32_t Value() const { return value; }
  bool IsMuted() const { return value == Muted; }
  // This is the same on the engine's scale. Level 0 is silence, and all other volumes map to the top quarter.
  uint32_t Level() const { return value > 0 ? uint32_t(value) / 4 + 75 : 0; }

 private:
  int32_t value = 50;
};

} // namespace orva
