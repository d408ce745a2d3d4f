#include "engine/output/display.h"

#include "companions/log.h"
#include "engine/output/surface.h"
#include "platform/thread.h"

#include <cstring>
#include <system_error>
#include <utility>

namespace orva {
namespace {

using namespace std::chrono_literals;

constexpr auto WindowCheckPause = 40ms;  // for a still frame in a window that is resized or uncovered
constexpr auto HiddenFramePause = 500ms; // a hidden window keeps a frame now and then, to have one when it is shown
constexpr size_t ScalerPadding = 64;     // the scaler reads whole vectors

struct DisplayList {
  std::mutex lock;                              // guards the list
  std::vector<std::weak_ptr<Display>> displays; // the latest last
};
DisplayList& Displays() {
  static DisplayList& list = *new DisplayList; // hosts destroy devices during static destruction too
  return list;
}

} // namespace

std::shared_ptr<Display> Display::Create(WindowHandle window) {
  auto display = std::make_shared<Display>(window);
  DisplayList& list = Displays();
  std::lock_guard guard(list.lock);
  std::erase_if(list.displays, [](const auto& known) { return known.expired(); });
  if (window) list.displays.push_back(display);
  return display;
}

std::shared_ptr<Display> Display::Find(WindowHandle window) {
  DisplayList& list = Displays();
  std::lock_guard guard(list.lock);
  for (auto known = list.displays.rbegin(); known != list.displays.rend(); ++known)
    if (auto display = known->lock(); display && display->window == window) return display;
  return nullptr;
}

void Display::Close() {
  std::unique_lock guard(lock);
  isClosed = true;
  changed.notify_all();
  guard.unlock();
  thread.Join(); // it is the last one: nothing starts another for a closed display
}

bool Display::WantsFrame() {
  std::lock_guard guard(lock);
  if (isClosed) return false;
  return isRead || (window && (!isHidden || Clock::now() - lastKept >= HiddenFramePause));
}

void Display::Show(uint32_t colorSpace, uint32_t width, uint32_t height, const uint8_t* frame) {
  if (WantsFrame()) Keep(colorSpace, width, height, frame);
}

void Display::Blank() {
  constexpr uint32_t Side = 2;
  constexpr uint8_t Black[] = {16, 16, 16, 16, 128, 128};
  {
    std::lock_guard guard(lock);
    if (!framesKept) return; // The host may draw in the window itself.
  }
  Keep(color::Yv12, Side, Side, Black);
}

void Display::Keep(uint32_t colorSpace, uint32_t width, uint32_t height, const uint8_t* frame) {
  std::lock_guard one(takingIn);
  const size_t bytes = FrameBytes(colorSpace, width, height);
  incoming.bytes.resize(bytes + ScalerPadding);
  std::memcpy(incoming.bytes.data(), frame, bytes);
  incoming.colorSpace = colorSpace;
  incoming.width = width;
  incoming.height = height;

  std::lock_guard guard(lock);
  incoming.number = ++framesKept;
  lastKept = Clock::now();
  std::swap(incoming, waiting);
  mustDraw = true;
  if (window && !isClosed && !thread) StartDrawing();
  changed.notify_all();
}

// Without a thread the window stays as it is until a later frame finds one. The source of the frames goes on.
void Display::StartDrawing() {
  try {
    thread = platform::LeavableThread("orva-display", [self = shared_from_this()] { self->RunDrawing(); });
  } catch (const std::system_error& error) {
    if (!std::exchange(hasNoThread, true)) CompanionLog("Display( %08X ) FAIL!! %s", window, error.what());
  }
}

DisplaySettings Display::Settings() {
  std::lock_guard guard(lock);
  return settings;
}

// The caller holds `drawing`.
bool Display::TakeNewest(DisplaySettings* now) {
  std::lock_guard guard(lock);
  if (waiting.number > shown.number) std::swap(waiting, shown);
  *now = settings;
  return shown.number != 0;
}

void Display::RunDrawing() {
  platform::LowerThreadPriority();
  try {
    const auto painter = platform::WindowPainter::Open(window);
    if (!painter) CompanionLog("Display( %08X ) HAS NO WINDOW TO DRAW IN", window);
    while (painter && WaitForWork(*painter)) Draw(*painter);
  } catch (const std::exception& error) {
    CompanionLog("Display( %08X ) FAIL!! %s", window, error.what());
  }
}

bool Display::WaitForWork(platform::WindowPainter& painter) {
  for (;;) {
    const bool hasLostFrame = painter.TakeLostFrame();
    std::unique_lock guard(lock);
    mustDraw = mustDraw || hasLostFrame;
    if (!changed.wait_for(guard, WindowCheckPause, [this] { return mustDraw || isClosed; })) continue;
    mustDraw = false;
    return !isClosed;
  }
}

void Display::Draw(platform::WindowPainter& painter) {
  const platform::Canvas* canvas = painter.Begin();
  {
    std::lock_guard guard(lock);
    isHidden = !canvas;
    if (isHidden || isClosed) return;
  }
  std::unique_lock mine(drawing);
  DisplaySettings now;
  const bool isDrawn = TakeNewest(&now) && drawer.Draw(shown.Describe(), now, *canvas);
  mine.unlock();
  if (isDrawn) painter.Put();
}

bool Display::Read(uint32_t width, uint32_t height, SurfaceFrame* out) {
  {
    std::lock_guard guard(lock);
    isRead = true;
  }
  std::lock_guard mine(drawing);
  DisplaySettings now;
  if (!TakeNewest(&now)) return false;
  const LibavFrame frame = shown.Describe(), part = ShownPart(frame, now);
  platform::Canvas canvas = {nullptr, width ? width : part.width, height ? height : part.height};
  std::vector<uint8_t> pixels(canvas.Stride() * canvas.height);
  canvas.pixels = pixels.data();
  if (!drawer.Draw(frame, now, canvas)) return false;
  *out = {canvas.width, canvas.height, {}, shown.number};
  for (uint32_t y = 0; y < canvas.height; ++y)
    out->pixels.insert(out->pixels.end(), canvas.At(0, y), canvas.At(canvas.width, y));
  return true;
}

bool ReadWindowSurface(WindowHandle window, uint32_t width, uint32_t height, SurfaceFrame* out) {
  const auto display = Display::Find(window);
  return display && display->Read(width, height, out);
}

DisplayingComponent::DisplayingComponent(WindowHandle window, uint32_t keepAspect, uint32_t aspectRatio)
    : display(Display::Create(window)) {
  display->ChangeSettings([&](DisplaySettings& settings) {
    settings.keepsShape = keepAspect != 0;
    settings.aspectRatio = aspectRatio;
  });
}

} // namespace orva
