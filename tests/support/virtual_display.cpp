#include "tests/support/virtual_display.h"

#include "tests/support/child_process.h"

#include <array>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <stdexcept>

#include <fcntl.h>
#include <poll.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>
#include <xcb/xcb.h>

namespace orva::test {
namespace {

constexpr int NumberBits = 16;

[[noreturn]] void BecomeServer(const char* const* arguments, int readyPipe) {
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  fcntl(readyPipe, F_SETFD, 0);
  const int nowhere = open("/dev/null", O_RDWR);
  dup2(nowhere, STDOUT_FILENO);
  dup2(nowhere, STDERR_FILENO);
  execvp(arguments[0], const_cast<char* const*>(arguments));
  _exit(127);
}

// The server writes its number and then a newline once it is ready.
bool BecomesReady(int readyPipe) {
  constexpr int LongestWaitMilliseconds = 60'000;
  pollfd ready = {readyPipe, POLLIN, 0};
  for (char next; poll(&ready, 1, LongestWaitMilliseconds) == 1 && read(readyPipe, &next, 1) == 1;)
    if (next == '\n') return true;
  return false;
}

} // namespace

// The number goes by the process, so that a display that a test has ended is not taken by another test at once.
VirtualDisplay::VirtualDisplay(int width, int height, bool hasSharedMemory, int depth) {
  constexpr int FirstNumber = 1000, Numbers = 10000, Tries = 5;
  if (const char* display = std::getenv("DISPLAY")) formerDisplay = display;
  for (const char* name : {"WAYLAND_DISPLAY", "XDG_SESSION_TYPE"}) unsetenv(name); // they would come before it
  setenv("XAUTHORITY", "/dev/null", 0); // else XCB makes up the name in a buffer that all threads share
  const std::string screen = std::to_string(width) + "x" + std::to_string(height) + "x" + std::to_string(depth);
  for (int attempt = 0; attempt < Tries && !IsRunning(); ++attempt)
    Start(":" + std::to_string(FirstNumber + attempt * Numbers + getpid() % Numbers), screen, hasSharedMemory);
}

void VirtualDisplay::Start(const std::string& name, const std::string& screen, bool hasSharedMemory) {
  int readyPipe[2];
  if (pipe2(readyPipe, O_CLOEXEC) != 0) return;
  const std::string readyFile = std::to_string(readyPipe[1]);
  const char* sharing = hasSharedMemory ? "+extension" : "-extension";
  const char* const arguments[] = {"Xvfb",         name.c_str(), "-displayfd", readyFile.c_str(), "-screen",    "0",
                                   screen.c_str(), "-nolisten",  "tcp",        "-noreset",        "-extension", "GLX",
                                   sharing,        "MIT-SHM",    nullptr};
  server = fork();
  if (server == 0) BecomeServer(arguments, readyPipe[1]);
  close(readyPipe[1]);
  if (!BecomesReady(readyPipe[0])) End();
  close(readyPipe[0]);
  setenv("DISPLAY", name.c_str(), 1);
}

VirtualDisplay::~VirtualDisplay() {
  End();
  if (formerDisplay.empty())
    unsetenv("DISPLAY");
  else
    setenv("DISPLAY", formerDisplay.c_str(), 1);
}

void VirtualDisplay::Resize(int width, int height) {
  const std::string name = std::to_string(width) + "x" + std::to_string(height);
  const auto timings = [](int length) { // of a line or a picture; the gaps only have to be there
    std::string text;
    for (int gap = 0; gap < 4; ++gap) text += " " + std::to_string(length + gap);
    return text;
  };
  ChildProcess change("sh -ec 'xrandr --newmode " + name + " 25" + timings(width) + timings(height) +
                      "; xrandr --addmode screen " + name + "; xrandr --output screen --mode " + name + "'");
  if (change.Wait() != 0) throw std::runtime_error("the screen keeps its size: " + change.Output());
}

void VirtualDisplay::Freeze(bool isFrozen) {
  if (server > 0) kill(server, isFrozen ? SIGSTOP : SIGCONT);
}

void VirtualDisplay::End() {
  if (server <= 0) return;
  // It misses a signal that comes just before it waits for the next request, which may take ten minutes.
  while (waitpid(server, nullptr, WNOHANG) == 0) {
    kill(server, SIGTERM);
    Freeze(false);
    usleep(20'000);
  }
  server = 0;
}

TestWindow::TestWindow(int x, int y, int width, int height)
    : connection(xcb_connect(nullptr, nullptr)), width(width), height(height) {
  if (xcb_connection_has_error(connection)) throw std::runtime_error("no display");
  const xcb_screen_t* screen = xcb_setup_roots_iterator(xcb_get_setup(connection)).data;
  window = xcb_generate_id(connection);
  context = xcb_generate_id(connection);
  const uint32_t attributes[] = {screen->black_pixel, 1}; // background, no window manager
  xcb_create_window(connection, XCB_COPY_FROM_PARENT, window, screen->root, x, y, width, height, 0,
                    XCB_WINDOW_CLASS_INPUT_OUTPUT, screen->root_visual, XCB_CW_BACK_PIXEL | XCB_CW_OVERRIDE_REDIRECT,
                    attributes);
  const uint32_t noEvents = 0;
  xcb_create_gc(connection, context, window, XCB_GC_GRAPHICS_EXPOSURES, &noEvents);
  SetVisible(true);
}

TestWindow::~TestWindow() {
  xcb_destroy_window(connection, window);
  Sync();
  xcb_disconnect(connection);
}

void TestWindow::FillOn(uint32_t drawable, int x, int y, int areaWidth, int areaHeight, const Color& color) {
  const uint32_t pixel = uint32_t(color.red << 16 | color.green << 8 | color.blue);
  const xcb_rectangle_t area = {int16_t(x), int16_t(y), uint16_t(areaWidth), uint16_t(areaHeight)};
  xcb_change_gc(connection, context, XCB_GC_FOREGROUND, &pixel);
  xcb_poly_fill_rectangle(connection, drawable, context, 1, &area);
}

void TestWindow::Fill(int x, int y, int areaWidth, int areaHeight, const Color& color) {
  FillOn(window, x, y, areaWidth, areaHeight, color);
  Sync();
}

void TestWindow::ShowNumber(uint32_t number) {
  const uint32_t pixmap = xcb_generate_id(connection);
  xcb_create_pixmap(connection, 24, pixmap, window, width, height);
  for (int bar = 0; bar < 3; ++bar) FillOn(pixmap, bar * width / 3, 0, width, height, BarColors[bar]);
  for (int bit = 0; bit < NumberBits; ++bit) {
    const int level = number >> bit & 1 ? 255 : 0;
    FillOn(pixmap, bit * width / NumberBits, 0, width, height / 4, {level, level, level});
  }
  xcb_copy_area(connection, pixmap, window, context, 0, 0, 0, 0, width, height);
  xcb_free_pixmap(connection, pixmap);
  Sync();
}

void TestWindow::Resize(int newWidth, int newHeight) {
  width = newWidth, height = newHeight;
  const uint32_t size[] = {uint32_t(width), uint32_t(height)};
  xcb_configure_window(connection, window, XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT, size);
  Sync();
}

void TestWindow::SetVisible(bool isVisible) {
  if (isVisible)
    xcb_map_window(connection, window);
  else
    xcb_unmap_window(connection, window);
  Sync();
}

RgbFrame ScreenshotOf(xcb_connection_t* connection, uintptr_t window, int width, int height) {
  const auto asked = xcb_get_image(connection, XCB_IMAGE_FORMAT_Z_PIXMAP, uint32_t(window), 0, 0, width, height, ~0u);
  const std::unique_ptr<xcb_get_image_reply_t, void (*)(void*)> image(xcb_get_image_reply(connection, asked, nullptr),
                                                                      std::free);
  if (!image) throw std::runtime_error("the window can't be seen");
  RgbFrame shot = {width, height, std::vector<uint8_t>(size_t(width) * height * 3)};
  const std::array<uint32_t, 3> masks = image->depth == 16   ? std::array{0xF800u, 0x7E0u, 0x1Fu}
                                        : image->depth == 30 ? std::array{0x3FF00000u, 0xFFC00u, 0x3FFu}
                                                             : std::array{0xFF0000u, 0xFF00u, 0xFFu};
  const size_t pixelBytes = image->depth == 16 ? 2 : 4, stride = image->length * 4 / height;
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x) {
      uint32_t pixel = 0;
      std::memcpy(&pixel, xcb_get_image_data(image.get()) + y * stride + x * pixelBytes, pixelBytes);
      for (size_t color = 0; color < 3; ++color)
        shot.pixels[(size_t(y) * width + x) * 3 + color] = uint8_t(uint64_t(pixel & masks[color]) * 255 / masks[color]);
    }
  return shot;
}

void TestWindow::Sync() { std::free(xcb_get_input_focus_reply(connection, xcb_get_input_focus(connection), nullptr)); }

} // namespace orva::test
