/*
 * Runs a desktop in a child process and copies the variables its script prints into the test's own
 * environment, where later children such as swaymsg and the picture player find them. Each picture
 * is a player process of its own, replaced by the next one.
 */
#include "tests/support/wayland_session.h"

#include "tests/support/paths.h"
#include "tests/support/patterns.h"
#include "tests/support/wait.h"

#include <csignal>
#include <cstdlib>
#include <fstream>
#include <sstream>
#include <stdexcept>

namespace orva::test {

WaylandSession::WaylandSession(Kind kind)
    : kind(kind), desktop(SourcePath("tests/support/wayland_session.sh") + (kind == Gnome ? " gnome" : " sway")) {
  // The wait also ends when the script has died, so that is asked again.
  if (!WaitUntil([&] { return desktop.Output().ends_with("ready\n") || desktop.HasEnded(); }) || desktop.HasEnded())
    throw std::runtime_error("no Wayland session: " + desktop.Output());
  std::istringstream lines(desktop.Output());
  // Splits at the first "=", so a value may contain more of them. The last line, "ready", has
  // none: it is read as a name, no value follows, and the loop ends.
  for (std::string name, value; std::getline(lines, name, '=') && std::getline(lines, value);) {
    setenv(name.c_str(), value.c_str(), 1);
    names.push_back(name);
  }
}

WaylandSession::~WaylandSession() {
  for (const std::string& name : names) unsetenv(name.c_str());
  picture.reset();
  desktop.Signal(SIGTERM);
  desktop.Wait();
}

void WaylandSession::Command(const std::string& command) {
  ChildProcess call((kind == Gnome ? SourcePath("tests/support/gnome_user.py ") : "swaymsg ") + command);
  if (call.Wait() != 0) throw std::runtime_error(command + ": " + call.Output());
}

void WaylandSession::End() { ChildProcess("swaymsg exit").Wait(); } // which gets no answer

void WaylandSession::ShowNumber(uint32_t number, int width, int height, Manner manner) {
  constexpr uint32_t Bgra32 = 3;
  const std::string file = directory.File("picture"),
                    size = std::to_string(width) + " height=" + std::to_string(height);
  // One frame in 1000 seconds is in effect drawn once; 5/1 redraws it every 200 ms.
  const std::string rate = manner == Still ? "1/1000" : "5/1";
  const std::vector<uint8_t> frame = NumberedFrame(Bgra32, width, height, number, true);
  // The unnamed stream closes with this statement, so the file is complete before the player opens
  // it.
  std::ofstream(file).write(reinterpret_cast<const char*>(frame.data()), std::streamsize(frame.size()));
  picture.reset(); // else both would share the screen
  picture = std::make_unique<ChildProcess>(
      "gst-launch-1.0 filesrc location=" + file + " blocksize=" + std::to_string(frame.size()) +
      " ! rawvideoparse format=bgrx width=" + size + " ! imagefreeze ! video/x-raw,framerate=" + rate +
      " ! videoconvert ! waylandsink");
  if (kind == Gnome) return Command("enlarge " + std::to_string(picture->Id()));
  // The comma keeps process 12 from matching 123.
  const std::string window = "\"pid\": " + std::to_string(picture->Id()) + ",";
  if (!WaitUntil([&] {
        ChildProcess tree("swaymsg -t get_tree");
        tree.Wait();
        return tree.Output().find(window) != std::string::npos;
      }))
    throw std::runtime_error("no picture: " + picture->Output());
}

} // namespace orva::test
