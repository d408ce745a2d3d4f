// These are the sound cards as ALSA has them: their full names, capture, and playback with a short and known delay.
#pragma once

#include "engine/output/sound_device.h"

#include <array>
#include <cstdarg>

struct _snd_pcm;

namespace orva::alsa {

// A name is like "USB Audio, Default Audio Device (sysdefault:CARD=C920)", and the id is what stands in brackets there.
std::vector<sound::Device> ListDevices(sound::Direction direction);
std::string CardOf(const std::string& id); // its number; empty: the device is no card's
uint32_t InputCount(const std::string& card);
bool IsPresent(const std::string& id); // a device to capture from, also one that is in use
bool IsForbidden();                    // There is a card that this user may not open.

// While it lives, ALSA's messages on this thread stay off the host's standard error. Callers log the outcome.
class Quiet {
 public:
  Quiet();
  Quiet(const Quiet&) = delete;
  Quiet& operator=(const Quiet&) = delete;
  ~Quiet();

 private:
  void (*const previous)(const char*, int, const char*, int, const char*, va_list);
};

struct CloseDevice {
  void operator()(_snd_pcm* device) const;
};
using DevicePointer = std::unique_ptr<_snd_pcm, CloseDevice>;

// A card is taken in a format that it has by itself, unless that is an unusual one, such as floating point: then ALSA
// converts.
class Capture : public sound::Input {
 public:
  std::string Open(const std::string& id, const PcmFormat& wanted); // returns why it can't be opened, else nothing
  bool IsOpen() const override { return device != nullptr; }
  PcmFormat Format() const override { return format; }
  std::span<const int32_t> Read() override;

 private:
  void Close() { device.reset(); }
  int Configure(const std::string& id, const PcmFormat& wanted);
  int SetFormat(const PcmFormat& wanted);

  DevicePointer device;
  PcmFormat format;
  uint32_t ownChannels = 0, ownSampleBytes = 0; // of the card
  std::vector<size_t> places;                   // of the wanted channels among the card's
  bool hasEmptyTopByte = false;                 // 24 bits at the lower end of a word
  sound::Stall stall;
  std::vector<uint8_t> raw;
  std::vector<int32_t> samples;
};

class Playback : public sound::Output {
 public:
  std::string Open(const std::string& id, const PcmFormat& format); // returns why it can't be opened, else nothing
  bool IsOpen() const override { return device != nullptr; }
  size_t Write(const uint8_t* pcm, size_t bytes) override;
  std::optional<size_t> HeldSamples() override;
  std::optional<double> Delay() override;
  void PlayWhatIsThere() override;
  void Discard() override;

 private:
  void Close() { device.reset(); } // what has not been played yet is dropped
  int Configure(const std::string& id, const PcmFormat& wanted);
  void FindShares();
  const uint8_t* Mix(const uint8_t* pcm, size_t frames);

  DevicePointer device;
  PcmFormat format;
  uint32_t ownChannels = 0;                                        // of the device
  std::vector<std::array<double, PcmFormat::MostChannels>> shares; // of our channels in each of them; none: as they are
  std::vector<uint8_t> mixed;
  unsigned long bufferSamples = 0;
  double delay = 0; // as it was last known
  sound::Stall stall;
};

} // namespace orva::alsa
