// These sound cards are the test's own, made of ALSA's file and null plugins. ALSA knows no others,
// and none once the object is gone.
#pragma once

#include "tests/support/temporary_directory.h"

#include <fcntl.h>
#include <span>
#include <sys/stat.h>
#include <utility>

namespace orva::test {

class VirtualAudio {
 public:
  VirtualAudio() {
    Publish();
    setenv("ALSA_CONFIG_PATH", directory.File("asound.conf").c_str(), 1);
  }
  ~VirtualAudio() {
    RemoveCards();
    setenv("ALSA_CONFIG_PATH", "/dev/null", 1);
  }

  // Adds a card that gives `heard` and then silence each time it is opened, and keeps what is played on it.
  void AddCard(const std::string& id, const std::string& description, std::span<const int16_t> heard = {}) {
    directory.Write(id + ".in", {reinterpret_cast<const char*>(heard.data()), heard.size_bytes()});
    cards += "pcm." + id + " { type file slave.pcm { type null } format raw infile \"" + directory.File(id + ".in") +
             "\" file \"" + directory.File(id + ".out") + "\" hint { show on description \"" + description + "\" } }\n";
    Publish();
  }
  // ALSA leaves out what a program plays on further channels.
  void AddStereoCard(const std::string& id) {
    AddCard(id + "-itself", "Itself");
    cards += "pcm." + id + " { type plug slave { pcm " + id + "-itself channels 2 } }\n";
    Publish();
  }
  // A program that opens this card waits until it is removed, as with a sound server that hangs.
  void AddHangingCard(const std::string& id) {
    pipes.push_back(directory.File(id + ".pipe"));
    mkfifo(pipes.back().c_str(), 0600);
    cards += "pcm." + id + " { type file slave.pcm { type null } format raw file \"" + pipes.back() + "\" infile \"" +
             pipes.back() + "\" }\n";
    Publish();
  }
  void RemoveCards() {
    cards.clear();
    Publish();
    // They stay open for those who go on there.
    for (const std::string& pipe : std::exchange(pipes, {})) open(pipe.c_str(), O_RDWR | O_CLOEXEC);
  }

  // The plugin holds the last tenth of a second back until the card is closed.
  std::vector<int16_t> Played(const std::string& id) const {
    const std::vector<uint8_t> bytes = ReadFile(directory.File(id + ".out"));
    std::vector<int16_t> samples(bytes.size() / 2);
    std::copy_n(bytes.begin(), samples.size() * 2, reinterpret_cast<uint8_t*>(samples.data()));
    return samples;
  }

 private:
  // ALSA reads its configuration again when the file is another one.
  void Publish() { std::filesystem::rename(directory.Write("next.conf", cards), directory.File("asound.conf")); }

  TemporaryDirectory directory;
  std::string cards;
  std::vector<std::string> pipes;
};

} // namespace orva::test
