// The test gets a Wayland desktop of its own, without a screen, and pictures on it that the test chooses.
#pragma once

#include "tests/support/child_process.h"
#include "tests/support/temporary_directory.h"

#include <memory>
#include <string>
#include <vector>

namespace orva::test {

// Names the desktop in the environment for as long as it lives. Its screen begins with 1280 x 720 pixels.
class WaylandSession {
 public:
  enum Kind { Sway, Gnome };
  explicit WaylandSession(Kind kind = Sway);
  WaylandSession(const WaylandSession&) = delete;
  WaylandSession& operator=(const WaylandSession&) = delete;
  ~WaylandSession();

  // Sway takes its own commands, such as "output HEADLESS-1 transform 90". For GNOME they are those of gnome_user.py.
  void Command(const std::string& command);
  void End(); // Sway's compositor goes, and the rest stays
  // Fills the screen with the numbered frame of patterns.h, and returns when it is there. What is drawn only once while
  // the screen is captured does not always arrive on a busy machine.
  enum Manner { Still, Redrawn };
  void ShowNumber(uint32_t number, int width = 1280, int height = 720, Manner manner = Still);

 private:
  const Kind kind;
  ChildProcess desktop;
  const TemporaryDirectory directory;
  std::vector<std::string> names; // of environment variables
  std::unique_ptr<ChildProcess> picture;
};

} // namespace orva::test
