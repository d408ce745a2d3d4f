// These read what a component shows, as a window of any size would show it. They are for tests and tools: components
// without a window, or on a machine without a display, show their frames here.
#pragma once

#include "engine/api/frame_view.h"
#include "engine/api/handles.h"

#include <vector>

namespace orva {

struct SurfaceFrame {
  uint32_t width = 0, height = 0;
  std::vector<uint8_t> pixels; // top row first, bytes B, G, R and one unused
  uint64_t number = 0;         // counts the frames that were kept, from 1
  const uint8_t* At(uint32_t x, uint32_t y) const { return &pixels[(size_t(y) * width + x) * 4]; }
};

// A size of 0 means as large as the shown part of the frame. Returns false while nothing has been shown. A component
// without a window starts to keep its frames with the first call.
bool ReadSurface(EngineHandle handle, uint32_t width, uint32_t height, SurfaceFrame* out, uint32_t stream = 0);
// Does the same by the window number that the component was given; it need not be a real window.
bool ReadWindowSurface(WindowHandle window, uint32_t width, uint32_t height, SurfaceFrame* out);

} // namespace orva
