// Sound servers share the devices among a desktop's programs. Each has a library that calls back, on the thread that
// carries the audio of one stream. ServerStream stands between that thread and the one that records or plays.
#pragma once

#include "engine/output/sound_device.h"
#include "platform/leavable_thread.h"

#include <atomic>
#include <condition_variable>
#include <mutex>

namespace orva::sound {

class ServerStream;

// This monitor follows the output that the desktop's settings have.
inline constexpr std::string_view DefaultMonitor = "@DEFAULT_SINK@.monitor";

struct SoundServer {
  const char* name; // begins the ids of its devices: "pipewire/alsa_input.usb-Headset"
  // Ids are without that beginning. Without the server, or its answer in time, there are none.
  std::vector<Device> (*list)(Direction direction);
  // Carries audio until the stream is to end, and returns why it ended before.
  std::string (*carry)(ServerStream& stream);
};
extern const SoundServer pipeWire, pulseAudio;
extern const SoundServer
    microphones; // What is played on "microphone/Orva 0", others record from a microphone "Orva 0".

// The channels of an audio interface are for no speakers. They are taken in their order, not mixed.
template <class Speakers, class OwnSpeakers>
bool AreMicrophones(const Speakers& wanted, const OwnSpeakers& own) {
  const auto isMissing = [&](auto speaker) { return std::ranges::find(own, speaker) == std::ranges::end(own); };
  return std::size(wanted) > 1 && std::size(own) >= std::size(wanted) && std::ranges::any_of(wanted, isMissing);
}

class ServerStream : public std::enable_shared_from_this<ServerStream> {
 public:
  ServerStream(const SoundServer& server, Direction direction, std::string device, const PcmFormat& format)
      : server(server), direction(direction), device(std::move(device)), format(format) {}
  const SoundServer& server;
  const Direction direction;
  const std::string device;
  const PcmFormat format;

  // ---- For the thread that records or plays
  std::string Start(); // returns why it can't run, else nothing
  void End();
  std::optional<std::string> Failure(); // of a stream that has run
  void Read(std::vector<uint8_t>& pcm); // all that has come
  size_t Write(const uint8_t* pcm, size_t bytes);
  std::optional<double> Delay();     // the seconds from Take until the audio is heard, once the device plays
  std::optional<size_t> HeldBytes(); // while they are being played
  void Flow();                       // plays what is there
  void Discard();

  // ---- For the server's thread
  static constexpr int WaitMilliseconds = 20; // until it looks again whether the stream is to end
  bool IsWanted() const { return isWanted; }
  void NoteAccepted(); // The server has taken the stream.
  void NoteDelay(double seconds);
  void Put(const void* pcm, size_t bytes); // null: silence
  void Take(void* pcm, size_t bytes);      // with silence for what isn't there

 private:
  const size_t fullBytes = size_t(PlaybackDelay * format.sampleRate) * format.FrameBytes();

  platform::LeavableThread thread;
  std::atomic<bool> isWanted = true;
  std::mutex lock; // guards what follows; not held while the server is called
  std::condition_variable changed;
  bool isAccepted = false, isFlowing = false;
  std::optional<std::string> failure;
  std::optional<double> delay;
  std::vector<uint8_t> held;
};

} // namespace orva::sound
