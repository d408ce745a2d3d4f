/*
 * Brings decoded frames to one or two displays, and joins the eyes of a stereo pair into one
 * picture where there is a single window. A frame for both eyes goes straight to the first
 * display. The eyes of a pair are copied into `pair` instead, and the right one completes it and
 * leads to ShowPair. ShowPair reads the display and the mode under `lock`, then releases it before
 * a frame is drawn, so that a slow display doesn't hold up SetWindow or Displays.
 */
#include "engine/source/presenter.h"

#include <utility>

namespace orva::source {
namespace {

std::shared_ptr<Display> CreateDisplay(const SourceWindow& window, DisplaySettings settings = {}) {
  settings.keepsShape = window.keepsShape;
  settings.aspectRatio = window.aspectRatio;
  const std::shared_ptr<Display> display = Display::Create(window.window);
  display->ChangeSettings([&](DisplaySettings& own) { own = settings; });
  return display;
}

// Views half the rows of the same memory without a copy: doubled strides skip the other half, and
// the odd view starts one row lower in each plane. A height of 1080 gives 540 rows, and so does
// 1082, whose last two rows are in neither view.
LibavFrame EverySecondRow(LibavFrame frame, bool isOdd) {
  frame.height = frame.height / 4 * 2; // whole rows of chroma
  for (int plane = 0; plane < 3; ++plane) {
    if (isOdd) frame.planes[plane] += frame.strides[plane];
    frame.strides[plane] *= 2;
  }
  return frame;
}

} // namespace

Presenter::Presenter(const SourceWindow& firstOne, const SourceWindow& secondOne)
    : first(CreateDisplay(firstOne)),
      firstWindow(firstOne.window),
      second(secondOne.window ? CreateDisplay(secondOne) : nullptr) {}

void Presenter::Close() {
  Displays().first->Close();
  if (second) second->Close();
  audio->Close();
}

void Presenter::SetWindow(const SourceWindow& window) {
  std::unique_lock guard(lock);
  if (window.window == firstWindow) {
    return first->ChangeSettings([&](DisplaySettings& settings) {
      settings.keepsShape = window.keepsShape;
      settings.aspectRatio = window.aspectRatio;
    });
  }
  firstWindow = window.window;
  // The new display inherits settings such as the pixel aspect. Other threads may still hold the
  // old one from Displays, and their shared pointer keeps it alive after Close.
  const std::shared_ptr<Display> old = std::exchange(first, CreateDisplay(window, first->Settings()));
  guard.unlock();
  old->Close();
}

StreamDisplays Presenter::Displays() {
  const std::lock_guard guard(lock);
  return {first, second};
}

void Presenter::SetPixelAspect(double aspect) {
  const std::shared_ptr<Display> display = Displays().first;
  if (display->Settings().pixelAspect == aspect) return; // A change draws the window anew.
  display->ChangeSettings([&](DisplaySettings& settings) { settings.pixelAspect = aspect; });
}

void Presenter::SetStereoMode(const StereoMode& mode) {
  const std::lock_guard pairGuard(pairLock);
  {
    const std::lock_guard guard(lock);
    stereo = mode;
  }
  if (pair.isComplete) ShowPair();
}

void Presenter::Show(uint32_t width, uint32_t height, const uint8_t* frame, Eye eye) {
  if (eye == Eye::Both) return Displays().first->Show(color::Yv12, width, height, frame);
  const std::lock_guard guard(pairLock);
  pair.width = width;
  pair.height = height;
  pair.eyes[eye == Eye::Right].assign(frame, frame + FrameBytes(color::Yv12, width, height));
  // A new left eye makes the pair incomplete again. Otherwise SetStereoMode could show it beside
  // the right eye of the frame before.
  pair.isComplete = eye == Eye::Right;
  if (pair.isComplete) ShowPair();
}

void Presenter::ShowPair() {
  std::unique_lock guard(lock);
  const std::shared_ptr<Display> display = first;
  const StereoMode mode = stereo;
  guard.unlock();
  const uint8_t* const places[] = {pair.eyes[mode.swapsEyes].data(), pair.eyes[!mode.swapsEyes].data()};
  const auto show = [&](Display& on, const uint8_t* frame) { on.Show(color::Yv12, pair.width, pair.height, frame); };
  if (second) {
    show(*display, places[0]);
    show(*second, places[1]);
  } else if (mode.layout == StereoMode::LeftOnly || mode.layout == StereoMode::RightOnly) {
    show(*display, places[mode.layout == StereoMode::RightOnly]);
  } else {
    composed = pair.eyes[mode.swapsEyes]; // The halves may leave an edge uncovered.
    for (const bool isSecondPlace : {false, true})
      Compose(pair.width, pair.height, places[isSecondPlace], mode.layout, isSecondPlace);
    show(*display, composed.data());
  }
}

void Presenter::Compose(uint32_t width, uint32_t height, const uint8_t* frame, StereoMode::Layout layout,
                        bool isSecondPlace) {
  const LibavFrame from = DescribeFrame(color::Yv12, width, height, frame);
  const LibavFrame to = DescribeFrame(color::Yv12, width, height, composed.data());
  // A width of 1366 gives 682, so the halves cover 1364 columns. The last two keep what ShowPair
  // copied from the eye in the first place.
  const uint32_t x = width / 4 * 2, y = height / 4 * 2; // the middle, on the grid of the chroma
  // Below four pixels a half would be empty, and that copied eye is shown alone.
  if (!x || !y) return;
  if (layout == StereoMode::AlternateRows)
    scaler.Convert(EverySecondRow(from, isSecondPlace), EverySecondRow(to, isSecondPlace));
  else if (layout == StereoMode::SideBySide)
    scaler.Convert(from, CropFrame(to, isSecondPlace ? x : 0, 0, x, height));
  else
    scaler.Convert(from, CropFrame(to, 0, isSecondPlace ? y : 0, width, y));
}

} // namespace orva::source
