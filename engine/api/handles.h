// Calls of the engine name components, windows and audio outputs by these types.
#pragma once

#include <cstdint>
#include <string>

namespace orva {

using EngineHandle = int32_t; // of a component
inline constexpr EngineHandle NoComponent = -1;
using WindowHandle = uint32_t; // the id of an X11 window

// Bit 0 of `flags` marks a key frame of compressed video; otherwise the flags are free. The result says whether the
// engine shows or plays the buffer and is ignored elsewhere. The buffer may be written and stays intact until the next
// call returns.
using SampleCallback = int (*)(double time, uint8_t* data, uint32_t length, uint32_t flags, void* context);

// A file or network source shows one of its outputs here.
struct SourceWindow {
  WindowHandle window = 0;
  bool keepsShape = false;
  uint32_t aspectRatio = 0; // as for LUMSDK_SET_ASPECT_RATIO
};

// An audio output is chosen by its place in the latest enumeration, from 1, or 0 for the machine's default. It goes on
// to mean the device that had this place then, also when a later enumeration numbers them anew.
struct SoundRenderer {
  SoundRenderer(uint32_t number = 0);
  bool operator==(const SoundRenderer&) const = default;

  uint32_t number;
  std::string id; // empty: there was none of this number
};

} // namespace orva
