// Modules of the kernel that play devices, loaded for the length of a test.
#pragma once

#include "tests/support/child_process.h"
#include "tests/support/wait.h"

#include <filesystem>
#include <stdexcept>
#include <string>

namespace orva::test {

// Returns what the command prints.
inline std::string Output(const std::string& command) {
  ChildProcess process(command);
  if (const int status = process.Wait()) throw std::runtime_error(command + ": " + process.Output());
  return process.Output();
}

// Waits for a node of a device.
inline void Await(const std::string& node) {
  if (!WaitUntil([&] { return std::filesystem::exists(node); })) throw std::runtime_error("there is no " + node);
}

class Module {
 public:
  explicit Module(const std::string& name, const std::string& options = "") : name(name) {
    Output("modprobe " + name + " " + options);
  }
  ~Module() {
    (void)WaitUntil([&] { return ChildProcess("modprobe -r " + name).Wait() == 0; });
  } // others may still close it
  Module(const Module&) = delete;

 private:
  const std::string name;
};

// These video cards of the kernel's test driver show color bars. v4l2-ctl sets their inputs, signals and errors.
class VirtualCards : public Module {
 public:
  explicit VirtualCards(const std::string& options = "") : Module("vivid", "n_devs=1 node_types=1 " + options) {
    Await("/dev/video0");
  }
  // Sets controls, such as "brightness=10".
  void Set(const std::string& controls) const { Output("v4l2-ctl -c " + controls); }
};

} // namespace orva::test
