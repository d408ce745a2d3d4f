// Hosts give volumes from 0 to 100; the engine's audio output takes a level.
#pragma once

#include <cstdint>

namespace orva {

inline constexpr uint32_t MaxVolume = 100;

// 0 is silence, all other volumes lie in the top quarter of the engine's scale.
constexpr uint32_t EngineVolumeLevel(uint32_t volume) { return volume ? volume / 4 + 75 : 0; }

} // namespace orva
