// A host that uses GTK opens its preview in "realize", where GTK hasn't sent the window to the display server yet.
#include "tests/device/source.h"
#include "tests/support/virtual_audio.h"
#include "tests/support/virtual_display.h"

#include <gtest/gtest.h>

#include <dlfcn.h>
#include <xcb/xcb.h>

namespace orva::test {
namespace {

// The scripted format has the same size, and both fit into the virtual display of 600x300.
constexpr int Width = 512, Height = 256;

// Calls a GTK function by name, so the test needs neither its headers nor linking. The function
// type is built from the result and arguments as given, so they must match the C declaration. A
// result left out counts as void.
template <class Result = void, class... Arguments>
Result Gtk(const char* function, Arguments... arguments) {
  // Each instantiation keeps its own handle, but dlopen loads the library once. It is not closed,
  // so the functions stay valid.
  static void* const library = dlopen("libgtk-3.so.0", RTLD_NOW | RTLD_LOCAL);
  void* const found = library ? dlsym(library, function) : nullptr;
  if (!found) throw std::runtime_error(std::string("GTK has no ") + function);
  return reinterpret_cast<Result (*)(Arguments...)>(found)(arguments...);
}

// GTK takes the display that DISPLAY names, once for a process.
class GtkWindow {
 public:
  GtkWindow() {
    // GTK reads these while it starts, so they come first. Handle needs the X11 backend for its
    // window id.
    for (const auto& [name, value] : {std::pair("GDK_BACKEND", "x11"), std::pair("NO_AT_BRIDGE", "1")})
      setenv(name, value, 1);
    Gtk("gtk_disable_setlocale");
    if (!Gtk<int>("gtk_init_check", nullptr, nullptr)) throw std::runtime_error("GTK doesn't start");
    window = Gtk<void*>("gtk_window_new", 0);
    area = Gtk<void*>("gtk_drawing_area_new");
    Gtk("gtk_window_set_default_size", window, Width, Height);
    Gtk("gtk_container_add", window, area);
    // Realizing needs the area to be inside the window already. It creates the windows without
    // showing them.
    Gtk("gtk_widget_realize", area);
  }
  // This destroys the area too, as the window contains it.
  ~GtkWindow() { Gtk("gtk_widget_destroy", window); }

  uintptr_t Handle() const { // as it is inside "realize"
    void* const surface = Gtk<void*>("gtk_widget_get_window", area);
    // A GTK 3 widget may share its parent's X window, so the area is given one of its own before
    // the id is read.
    Gtk<int>("gdk_window_ensure_native", surface);
    return Gtk<unsigned long>("gdk_x11_window_get_xid", surface);
  }
  void Show() const { Gtk("gtk_widget_show_all", window); }
  // Handles what is waiting and returns, since the 0 tells GTK not to block.
  static void HandleEvents() {
    while (Gtk<int>("gtk_events_pending")) Gtk<int>("gtk_main_iteration_do", 0);
  }

 private:
  void *window, *area;
};

TEST(GtkHost, OpensItsPreviewWhileTheWindowIsOnItsWay) {
  setenv("ORVA_SIMULATED_DEVICES", "GU3925 PCI=format 512x256 30", 1);
  const VirtualAudio soundCards;
  // The display comes before the window, which connects to it, and so also outlives it.
  const VirtualDisplay display(600, 300);
  const GtkWindow window;
  const Source card("GU3925 PCI", window.Handle());
  void* refused = nullptr;
  // An id that names no window is refused, so the host's own id wasn't accepted for lack of a
  // check.
  EXPECT_EQ(ORVA_CREATE("GU3925 PCI", 1, window.Handle() + 1000, &refused, 0, 0), ORVA_STATUS_INVALID_ARGUMENT);
  ORVA_RUN(card);
  // Frames must arrive before the window is shown.
  ASSERT_TRUE(GoesOn(card.frames, 1));
  window.Show();
  const std::unique_ptr<xcb_connection_t, void (*)(xcb_connection_t*)> connection(xcb_connect(nullptr, nullptr),
                                                                                  xcb_disconnect);
  // GTK shows the window while its events are handled, so each try does that before it looks at
  // the screen.
  EXPECT_TRUE(WaitUntil([&] {
    GtkWindow::HandleEvents();
    return HasBars(ScreenshotOf(connection.get(), window.Handle(), Width, Height));
  }));
}

} // namespace
} // namespace orva::test
