// Deinterlacing has the host's switch and method for one stream, and the engine's deinterlacer of each eye. A
// deinterlacer is created with the first frame that needs it. All functions are safe from any thread.
#pragma once

#include "core/frame_planes.h"
#include "core/view/owned_component.h"

#include <atomic>
#include <mutex>

namespace orva {

class Deinterlacing {
 public:
  // The values are kept as the host gives them. Each change makes the deinterlacers forget the earlier frames.
  void SetEnabled(uint32_t value);
  uint32_t Enabled() const { return enabled; }
  void SetMethod(uint32_t value);
  uint32_t Method() const { return method; }

  // The frames were turned by a quarter, as a camera's file asks for, so the rows of their fields are columns.
  void ExpectQuarterTurn();

  void Apply(const PackedFrame& frame, Eye eye); // This works in place.

 private:
  struct Stage {
    OwnedComponent component;
    FrameFormat format;
  };
  void Reset();

  std::atomic<uint32_t> enabled = 0, method = 0;
  std::mutex lock; // It guards the members below.
  Stage stages[2];
  bool isTurned = false;
};

} // namespace orva
