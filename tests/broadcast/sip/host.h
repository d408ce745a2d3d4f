// This host with a SIP phone sends numbered frames and a tone, and notes what it sees, hears and is told.
#pragma once

#include "include/orva/sip.h"
#include "tests/broadcast/sip/peers.h"
#include "tests/support/sync_meter.h"
#include "tests/support/wait.h"

#include <functional>
#include <map>
#include <mutex>
#include <span>

namespace orva::test {

struct PhoneSettings {
  std::string user;
  double hertz = 1000;
  uint32_t video = ORVA_VIDEO_H264, audio = ORVA_AUDIO_G711_ULAW;
  uint32_t channels = 2, sampleRate = 48000;
  uint32_t transport = ORVA_SIP_UDP;
  uint16_t localPort = 0;
  uint32_t framesOfAudioLag = 0; // audio is fed so much later than video, with its true time
  std::string registrar = HomeAddress;
};

class Phone {
 public:
  using Events = std::vector<std::string>; // "incoming FORMAT", "connected PEER", "disconnected PEER"
  using Action = std::function<void(Phone&)>;

  explicit Phone(PhoneSettings settings);
  ~Phone();
  Phone(const Phone&) = delete;
  Phone& operator=(const Phone&) = delete;

  uint32_t Call(const std::string& peer) { return ORVA_START_SIP_CHAT(chatter, peer.c_str()); }
  uint32_t Accept() { return ORVA_ACCEPT_SIP_CALL(chatter); }
  uint32_t Stop() { return ORVA_STOP_SIP_CHAT(chatter); }
  void SetAudio(uint32_t format); // restarts the sender

  // The action runs inside the callbacks of one kind, before the event is noted.
  void On(const std::string& kind, Action action);
  void AnswerAll();

  // These wait. Told takes the oldest events that it has not yet taken, which must begin with these texts.
  testing::AssertionResult Told(const Events& expected);
  testing::AssertionResult Sees(); // waits for numbered frames in their order, from now on
  testing::AssertionResult Hears(double hertz);
  testing::AssertionResult IsInSync() const;
  Events Untold() const;
  std::vector<int> FramesSeen() const; // their numbers, since the last Sees or Forget
  double Loudest(double hertz) const;  // looks at all audio since the last Hears
  void Forget();                       // frees what it has seen and heard

  const PhoneSettings settings;
  void *chatter = nullptr, *sender = nullptr, *receiver = nullptr;

 private:
  void StartSender(uint32_t audioFormat);
  void StartReceiver();
  void Feed(std::stop_token stop);
  void Note(const std::string& kind, const std::string& value);
  std::span<const int16_t> Block(size_t index) const;

  mutable std::mutex lock; // guards the members below
  Events events;
  std::map<std::string, Action> actions;
  uint32_t width = 0, height = 0, channels = 0, sampleRate = 0;
  std::vector<int> numbers;
  std::vector<int16_t> heard; // has the first channel
  SyncMeter sync;

  std::jthread feeder;
};

} // namespace orva::test
