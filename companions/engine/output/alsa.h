// These are the sound cards as ALSA has them: their full names, capture, and playback with a short and known delay.
#pragma once

#include "companions/engine/codecs/audio_format.h"

#include <chrono>
#include <cstdarg>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

struct _snd_pcm;

namespace orva::alsa {

inline constexpr char DefaultDevice[] = "default";
inline constexpr double PlaybackDelay = 0.1; // seconds: what a device holds when it is full

struct Device {
  std::string id;   // what ALSA opens
  std::string name; // for people: "USB Audio, Default Audio Device (sysdefault:CARD=C920)"
};
enum class Direction { Capture, Playback };
std::vector<Device> ListDevices(Direction direction);
bool IsPresent(const std::string& id); // a device to capture from, also one that is in use
bool IsForbidden();                    // There is a card that this user may not open.

// While it lives, ALSA's complaints on this thread stay off the host's standard error. Callers log the outcome.
class Quiet {
 public:
  Quiet();
  Quiet(const Quiet&) = delete;
  Quiet& operator=(const Quiet&) = delete;
  ~Quiet();

 private:
  void (*const previous)(const char*, int, const char*, int, const char*, va_list);
};

// A device that moves no sound for a second, while it should, has been lost without an error: so does one that belongs
// to a sound server which has ended.
class Stall {
 public:
  bool IsLost(bool hasMoved) {
    const auto now = std::chrono::steady_clock::now();
    if (hasMoved || !since) since = hasMoved ? std::nullopt : std::optional(now);
    return since && now > *since + std::chrono::seconds(1);
  }

 private:
  std::optional<std::chrono::steady_clock::time_point> since;
};

struct CloseDevice {
  void operator()(_snd_pcm* device) const;
};
using DevicePointer = std::unique_ptr<_snd_pcm, CloseDevice>;

// A card is taken in a format that it has by itself, unless that is an unusual one, such as floating point: then ALSA
// converts. Only one thread at a time may use it.
class Capture {
 public:
  // The card comes as near to the format as it can; its samples always have 32 bits. A refusal is logged.
  bool Open(const std::string& id, const PcmFormat& wanted);
  void Close() { device.reset(); }
  bool IsOpen() const { return device != nullptr; }
  const PcmFormat& Format() const { return format; }
  // Returns what has come since the last call, up to a hundredth of a second, and is valid until the next. It never
  // waits. A device that has failed closes itself.
  std::span<const int32_t> Read();

 private:
  int Configure(const std::string& id, const PcmFormat& wanted);
  int SetFormat(const PcmFormat& wanted);

  DevicePointer device;
  PcmFormat format;
  uint32_t ownChannels = 0, ownSampleBytes = 0; // of the card; of more channels than are wanted the first ones count
  bool hasEmptyTopByte = false;                 // 24 bits at the lower end of a word
  Stall stall;
  std::vector<uint8_t> raw;
  std::vector<int32_t> samples;
};

// Only one thread at a time may use it.
class Playback {
 public:
  std::string Open(const std::string& id, const PcmFormat& format); // returns why it can't be opened, else nothing
  void Close() { device.reset(); }                                  // what has not been played yet is dropped
  bool IsOpen() const { return device != nullptr; }
  // Waits a moment for space and returns the bytes that were taken. A device that has failed closes itself.
  size_t Write(const uint8_t* pcm, size_t bytes);
  // Returns the samples that it has yet to play, without its fixed delay, and nothing unless it is playing.
  std::optional<size_t> HeldSamples();
  // A device starts by itself once it is full; this is for audio that ends before that.
  void PlayWhatIsThere();
  void Discard(); // what has not been played yet

 private:
  int Configure(const std::string& id, const PcmFormat& format);

  DevicePointer device;
  size_t frameBytes = 1;
  unsigned long bufferSamples = 0;
  Stall stall;
};

} // namespace orva::alsa
