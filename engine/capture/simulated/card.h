// Scripted capture cards stand in for cards that this machine doesn't have.
//
// Hosts see them only when the environment variable ORVA_SIMULATED_DEVICES names them:
//
//   ORVA_SIMULATED_DEVICES="GU3925 PCI;NM3127 PCI=format 720x576i 50,at 3 signal off;KE6632 USB=/tmp/script.txt"
//
// A name is the one that the host opens; every index of it is a card of its own. "KVM" and "HID" work too. "CAMERA" and
// "SOUNDCARD" stand for the default camera and sound card, "CAMERA:Front door" for one of another name. Behind '='
// stand commands with commas between them, or the absolute path of a file with one command a line, where '#' starts a
// comment:
//
//   format 1920x1080 59.94        what comes in; 1920x1080i 59.94 is interlaced and counts fields
//   signal off                    or on
//   audio 48000                   its sample rate, or off
//   standard 0x1                  an analogue signal, locked only while the card is set to 50 or 60 Hz as the signal is
//   input 2 format 720x576i 50    one of these four for one input, by the card's own number
//   property 0 0x4D2F0572         a number that the card reports; 0 is its hardware identity
//   parts sound encoder           what the card has besides frames; also "parts none"
//   fields stacked                interlaced frames have the odd lines above the even ones; or woven
//   card out                      taken out of the machine; or in
//   speed max                     the next frame as soon as the last is through, and audio in step with it; or real
//   pictures 100                  so many more raw frames and then none, though the signal stays; or all
//   at 2.5 signal off             any command, so many seconds after the card was opened
//
// A host gives further commands to an open card by writing them to custom property 60000. Property 60001 counts the raw
// frames that were sent, 60002 those that were lost because the library was late.
//
// A card without a script has 1920x1080 at 60 frames a second with audio, and all parts. patterns.h says what is seen
// and heard.
#pragma once

#include "engine/capture/capture_clock.h"
#include "engine/output/frame_drawing.h"

#include <atomic>
#include <istream>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>

namespace orva::simulated {

enum class Kind { Card, Camera, SoundCard };
struct WantedDevice {
  Kind kind = Kind::Card;
  std::string name, script;
};
std::vector<WantedDevice> WantedDevices();

struct Signal {
  bool isOn = true, isInterlaced = false;
  uint32_t width = 1920, height = 1080, sampleRate = 48000;
  double rate = 60;      // frames or fields a second
  uint32_t standard = 0; // of an analogue signal, else 0
  double FrameRate() const { return isInterlaced ? rate / 2 : rate; }
};

// A PropertyStore keeps values under numbers, as they were written. Its owner guards it.
class PropertyStore {
 public:
  bool Get(uint32_t id, void* buffer, uint32_t bytes) const;
  bool Set(uint32_t id, const void* buffer, uint32_t bytes);
  uint32_t Number(uint32_t id, uint32_t otherwise = 0) const;
  void SetNumber(uint32_t id, uint32_t value) { Set(id, &value, sizeof value); }

 private:
  std::map<uint32_t, std::vector<uint8_t>> values;
};

// This is one card with all that its components share. Any thread may use it.
class Card {
 public:
  enum Part { Video, Audio, Encoder, PartCount };

  // Returns the card behind a name and index. It lives as long as there are references to it. It is null for a card
  // that is not wanted on this machine.
  static std::shared_ptr<Card> Find(Kind kind, std::string_view name, uint32_t index);
  explicit Card(const WantedDevice& device);

  // The outputs look at this for every sample.
  struct State {
    Signal signal; // of the selected input; off while the card can't lock it
    bool hasStackedFields = false, isAtFullSpeed = false;
    uint32_t ancillaryLines = 0;
    PictureControls controls;
  };
  State Now();
  bool Has(Part part); // false for all while the card is out

  uint32_t Input(Part part);
  bool SelectInput(Part part, uint32_t input);
  uint32_t Standard();
  void SetStandard(uint32_t mask);
  uint32_t DetectStandard(); // sets the card to the signal's; 0 without a signal
  bool SetControl(uint32_t property, uint32_t value);

  // Numbers that follow from the signal are worked out, unless they were written.
  bool GetProperty(Part part, uint32_t id, void* buffer, uint32_t bytes);
  bool SetProperty(Part part, uint32_t id, const void* buffer, uint32_t bytes);

  bool CountFrame(uint64_t lostBefore); // false: the script holds the frames back

  std::atomic<double> frameTime = 0;    // how far the raw frames of this run have come
  std::atomic<int> encoderPreviews = 0; // encoders that send the raw frames in place of the card

 private:
  std::unique_lock<std::mutex> LockAndCatchUp(); // with what the script says about the time until now
  bool ApplyAll(std::string_view commands);
  bool Apply(std::istream& words);
  bool ApplyToCard(const std::string& command, std::istream& words);
  bool ReadParts(std::istream& words);
  Signal SignalAt(uint32_t input) const;
  Signal LockedSignal() const;
  std::optional<uint32_t> WorkOut(uint32_t id) const;

  const RunClock sinceOpened;
  std::mutex lock; // guards the rest
  std::multimap<double, std::string> timeline;
  Signal signal;
  std::map<uint32_t, Signal> inputSignals;
  std::array<uint32_t, PartCount> inputs = {};
  std::array<PropertyStore, PartCount> properties;
  std::set<Part> parts = {Video, Audio, Encoder};
  PictureControls controls;
  uint32_t standard;
  std::optional<uint32_t> framesLeft;
  uint64_t framesSent = 0, framesLost = 0;
  bool isIn = true, hasStackedFields = false, isAtFullSpeed = false;
};

} // namespace orva::simulated
