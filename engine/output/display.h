// Shows the video of a component in the host's window, or in memory when there is none.
#pragma once

#include "engine/component.h"
#include "engine/output/frame_drawing.h"
#include "engine/output/view_interfaces.h"
#include "platform/leavable_thread.h"

#include <chrono>
#include <condition_variable>
#include <mutex>

namespace orva {

struct SurfaceFrame;

// Frames may come from any thread and never wait for the window. A frame that will be visible is copied, and a thread
// of the display draws the newest one.
class Display : public std::enable_shared_from_this<Display> {
 public:
  static std::shared_ptr<Display> Create(WindowHandle window);
  static std::shared_ptr<Display> Find(WindowHandle window); // the latest that was made for it
  explicit Display(WindowHandle window) : window(window) {}

  void Close(); // ends the drawing, but leaves it behind when the display server doesn't respond

  void Show(uint32_t colorSpace, uint32_t width, uint32_t height, const uint8_t* frame); // tightly packed
  void Blank(); // shows black until the next frame, also in a window that is hidden
  bool Read(uint32_t width, uint32_t height, SurfaceFrame* out);

  DisplaySettings Settings();
  template <class Change>
  void ChangeSettings(Change change) {
    std::lock_guard guard(lock);
    change(settings);
    mustDraw = true;
    changed.notify_all();
  }

 private:
  using Clock = std::chrono::steady_clock;
  struct Frame {
    std::vector<uint8_t> bytes;
    uint32_t colorSpace = 0, width = 0, height = 0;
    uint64_t number = 0; // 0: empty
    LibavFrame Describe() const { return DescribeFrame(colorSpace, width, height, bytes.data()); }
  };
  bool WantsFrame();
  void Keep(uint32_t colorSpace, uint32_t width, uint32_t height, const uint8_t* frame);
  bool TakeNewest(DisplaySettings* now);
  void StartDrawing(); // The caller holds `lock`.
  void RunDrawing();
  bool WaitForWork(platform::WindowPainter& painter);
  void Draw(platform::WindowPainter& painter);

  const WindowHandle window;

  std::mutex takingIn; // one frame is taken in at a time; guards `incoming`
  Frame incoming;

  std::mutex drawing; // guards `shown` and `drawer`
  Frame shown;
  FrameDrawer drawer;

  std::mutex lock; // guards the rest; taken last and held only for moments
  std::condition_variable changed;
  Frame waiting;
  DisplaySettings settings;
  uint64_t framesKept = 0;
  Clock::time_point lastKept;
  bool isRead = false, isHidden = false, mustDraw = false, isClosed = false;
  bool hasNoThread = false;        // as the log says
  platform::LeavableThread thread; // starts with the first frame
};

// This is a component with one display.
class DisplayingComponent : public Component, public ShowsVideo {
 public:
  void Close() override { display->Close(); }
  StreamDisplays DisplaysOf(uint32_t stream) override { return {stream == 0 ? display : nullptr}; }

  const std::shared_ptr<Display> display; // shared with threads that end after the component

 protected:
  DisplayingComponent(WindowHandle window, uint32_t keepAspect, uint32_t aspectRatio);
};

} // namespace orva
