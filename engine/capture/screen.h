// A Screen is what the desktop device captures: that of an X11 display, or one that a Wayland desktop shares.
#pragma once

#include "engine/libav_frame.h"

#include <functional>
#include <memory>
#include <string>

namespace orva {

struct ScreenSize {
  uint32_t width = 0, height = 0;
  bool operator==(const ScreenSize&) const = default;
  bool IsSet() const { return width && height; }
};

// Reads the screen for one run. Only one thread uses it.
class ScreenReader {
 public:
  virtual ~ScreenReader() = default;
  using Use = std::function<bool(const LibavFrame& picture)>;
  // Passes on the whole screen as it is now, with the pointer. Returns what `use` does, and false when the screen can't
  // be read at present.
  virtual bool Read(const Use& use) = 0;
};

class Screen {
 public:
  virtual ~Screen() = default;
  virtual ScreenSize Size() = 0; // zeros while there is none
  virtual std::unique_ptr<ScreenReader> CreateReader() = 0;
};

std::shared_ptr<Screen> OpenX11Screen(const std::string& display); // null: its server doesn't respond

} // namespace orva
