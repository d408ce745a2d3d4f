// A Volume is what hosts give: 0 to 100, or muted.
#pragma once

#include "engine/api/display.h"

#include <algorithm>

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
  // Level 0 is silence. All other volumes map to the top quarter of the engine's scale.
  void Apply(EngineHandle component, uint32_t stream = 0) const {
    LUMSDK_SET_VOLUME(component, value > 0 ? value / 4 + 75 : 0, stream);
  }

 private:
  int32_t value = 50;
};

} // namespace orva
