// Draws whole frames into an X11 window of the host, over a connection of its own. They are in a child window without a
// background, so that nothing flashes while the user resizes the host's. Only one thread at a time may use a painter.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

struct xcb_connection_t;

namespace orva::platform {

// A canvas has the pixels to draw in, the top row first, with the bytes B, G, R, A.
struct Canvas {
  static constexpr uint32_t PixelBytes = 4;
  // Scalers write whole vectors, so every row has padding after its last pixel.
  static constexpr size_t StrideFor(uint32_t width) { return (size_t(width) + 47) / 16 * 16 * PixelBytes; }

  uint8_t* pixels = nullptr;
  uint32_t width = 0, height = 0;
  size_t Stride() const { return StrideFor(width); }
  uint8_t* At(uint32_t x, uint32_t y) const { return pixels + y * Stride() + size_t(x) * PixelBytes; }
};

class PictureWindow;

class WindowPainter {
 public:
  // Returns null without a display, for a number that is no window of it, and where it can't show 8 bits a color.
  static std::unique_ptr<WindowPainter> Open(uint32_t window);
  WindowPainter(xcb_connection_t* connection, uint32_t window); // takes the connection
  WindowPainter(const WindowPainter&) = delete;
  WindowPainter& operator=(const WindowPainter&) = delete;
  ~WindowPainter();

  const Canvas* Begin(); // as large as the window is now; null while it is hidden and when it has gone
  void Put();            // shows the canvas and waits until the display server has read it
  bool TakeLostFrame();  // returns whether the window was uncovered or resized since the last call

 private:
  class Pixels;
  bool Prepare();
  void PutInBands();

  xcb_connection_t* const connection;
  const uint32_t window; // the host's
  std::shared_ptr<const PictureWindow> picture;
  uint32_t context = 0;
  uint8_t depth = 0;
  std::unique_ptr<Pixels> pixels;
  Canvas canvas;
};

} // namespace orva::platform
