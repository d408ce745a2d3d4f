// The machine's devices to record from and to play on: those of the desktop's sound server, by the names that its
// settings show, or else the cards as ALSA has them.
#pragma once

#include "engine/api/media_types.h"

#include <algorithm>
#include <chrono>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace orva::sound {

enum class Direction { Capture, Playback };
inline constexpr char DefaultDevice[] = "default"; // ALSA's, which on a desktop is the one that its settings have

struct Device {
  std::string id;   // what opens it, also after it was away
  std::string name; // for people, and no other device of the list has it
  std::string card; // the number that the kernel has for its sound card; empty: it has none
};
std::vector<Device> ListDevices(Direction direction);
// Returns the id of a device to record from, whose name, or a part of it, or id is given.
std::optional<std::string> FindInput(std::string_view name);
// Desktops have a device to record from for each that plays, and it gives what is heard there.
inline constexpr std::string_view MonitorEnding = ".monitor";
inline bool IsMonitor(std::string_view id) { return id.ends_with(MonitorEnding); }
bool IsShared(const std::string& id);  // A sound server has it, for all programs at once.
bool IsPresent(const std::string& id); // a device to record from, also one that is in use

// Outputs are numbered from 1, in the order in which the host has last seen them listed.
std::vector<Device> ListOutputs(bool anew);
std::string OutputId(uint32_t number); // empty: there is none

// Only one thread at a time may use a device. One that has failed is closed, and stays so.
class Input {
 public:
  virtual ~Input() = default;
  virtual bool IsOpen() const = 0;
  virtual PcmFormat Format() const = 0; // as near as it can come to what was wanted; samples always have 32 bits
  // Returns what has come since the last call, or the first part of it, and is valid until the next. It never waits.
  virtual std::span<const int32_t> Read() = 0;
};
// Null: `failure` says why.
std::unique_ptr<Input> OpenInput(const std::string& id, const PcmFormat& wanted, std::string& failure);

inline constexpr double PlaybackDelay = 0.1; // seconds: what a device holds when it is full, and then it starts

class Output {
 public:
  virtual ~Output() = default;
  virtual bool IsOpen() const = 0;
  virtual size_t Write(const uint8_t* pcm, size_t bytes) = 0; // waits a moment for space, returns what was taken
  // Returns the samples that it has yet to play, without its fixed delay, and nothing unless it is playing.
  virtual std::optional<size_t> HeldSamples() = 0;
  // Returns that fixed delay: the seconds until a sample that the device has played is heard. Nothing: it still sleeps.
  virtual std::optional<double> Delay() = 0;
  virtual void PlayWhatIsThere() = 0; // for audio that ends before the device is full
  virtual void Discard() = 0;         // what has not been played yet
};
std::unique_ptr<Output> OpenOutput(const std::string& id, const PcmFormat& format, std::string& failure);

// Notices a device that should record or play but transfers no audio for a while, and a server that doesn't answer. It
// has been lost without an error. Whoever waits for it looks often.
class Stall {
 public:
  Stall(std::chrono::milliseconds limit = std::chrono::seconds(1)) : limit(limit) {}

  bool IsLost(bool hasMoved) {
    // After a longer time it was this process that stood still, as with SIGSTOP or in a debugger.
    constexpr Clock::duration LongestPause = std::chrono::milliseconds(100);
    const Clock::time_point now = Clock::now();
    quiet = hasMoved ? Clock::duration(0) : quiet + std::min(now - last, LongestPause);
    last = now;
    return quiet > limit;
  }

 private:
  using Clock = std::chrono::steady_clock;
  std::chrono::milliseconds limit;
  Clock::duration quiet{0};
  Clock::time_point last = Clock::now();
};

} // namespace orva::sound
