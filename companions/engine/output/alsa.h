// This has what libavdevice lacks of ALSA: the full names of the cards, and playback with a short and known delay.
#pragma once

#include "companions/engine/codecs/audio_format.h"

#include <cstdarg>
#include <memory>
#include <optional>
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

// Only one thread at a time may use it.
class Playback {
 public:
  bool Open(const std::string& id, const PcmFormat& format);
  void Close() { device.reset(); } // what has not been played yet is dropped
  bool IsOpen() const { return device != nullptr; }
  // Waits a moment for space and returns the bytes that were taken. A device that has failed closes itself.
  size_t Write(const uint8_t* pcm, size_t bytes);
  // Returns the samples that it has yet to play, without its fixed delay, and nothing unless it is playing.
  std::optional<size_t> HeldSamples();
  // A device starts by itself once it is full; this is for audio that ends before that.
  void PlayWhatIsThere();
  void Discard(); // what has not been played yet

 private:
  struct CloseDevice {
    void operator()(_snd_pcm* device) const;
  };
  std::unique_ptr<_snd_pcm, CloseDevice> device;
  size_t frameBytes = 1;
  unsigned long bufferSamples = 0;
};

} // namespace orva::alsa
