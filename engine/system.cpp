// This file has the settings that hold for the whole process.
#include "engine/engine.h"

namespace orva {

// These values choose among display and driver paths that this engine does not have.
bool LUMSDK_SET_SYSTEM_CONFIGURATION(int32_t, int32_t, int32_t, int32_t, int32_t, int32_t, int32_t, int32_t, int32_t) {
  return true;
}

// The engine writes through the library's log, whose gate already follows the level.
bool LUMSDK_SET_SYSTEM_DEBUG_LEVEL(uint32_t) { return true; }

// No graphics card needs a path of its own here.
bool LUMSDK_OTHER_IS_AMD_GRAPHIC_CARD() { return false; }

} // namespace orva
