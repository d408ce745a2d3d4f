// The test gets a sound server of its own, PipeWire, and a microphone there that hears silence. While the object lives,
// it is all that ALSA knows.
#pragma once

#include "tests/support/child_process.h"
#include "tests/support/temporary_directory.h"
#include "tests/support/wait.h"

#include <filesystem>
#include <optional>

namespace orva::test {

class SoundServer {
 public:
  SoundServer() {
    std::filesystem::create_directories(directory.File("pipewire/pipewire.conf.d"));
    directory.Write("pipewire/pipewire.conf.d/microphone.conf",
                    "context.objects = [ { factory = adapter args = { factory.name = support.null-audio-sink node.name "
                    "= microphone media.class = Audio/Source/Virtual audio.position = [ FL FR ] } } ]");
    directory.Write("asound.conf", "pcm.default { type pipewire capture_node microphone }");
    setenv("XDG_RUNTIME_DIR", directory.Path().c_str(), 1);
    setenv("XDG_CONFIG_HOME", directory.Path().c_str(), 1);
    setenv("ALSA_CONFIG_PATH", directory.File("asound.conf").c_str(), 1);
    Start();
  }
  ~SoundServer() {
    for (const char* name : {"XDG_RUNTIME_DIR", "XDG_CONFIG_HOME"}) unsetenv(name);
    setenv("ALSA_CONFIG_PATH", "/dev/null", 1);
  }
  SoundServer(const SoundServer&) = delete;

  void Start() {
    server.emplace("pipewire");
    if (!WaitUntil([this] { return std::filesystem::exists(directory.File("pipewire-0")); }))
      throw std::runtime_error("no PipeWire: " + server->Output());
    manager.emplace("wireplumber $(wireplumber --help | grep -q profile && echo -p policy || echo -c policy.conf)");
  }
  void End() {
    manager.reset();
    server.reset();
    std::filesystem::remove(directory.File("pipewire-0"));
  }

 private:
  const TemporaryDirectory directory;
  std::optional<ChildProcess> server, manager;
};

} // namespace orva::test
