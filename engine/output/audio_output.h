// Plays audio on one of the machine's devices.
#pragma once

#include "engine/api/handles.h"
#include "engine/output/sound_device.h"
#include "platform/leavable_thread.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>

namespace orva {

inline constexpr PcmFormat UsualAudio = {2, 16, 48000}; // until another format is set

// Blocks may come from any thread and never wait for the device: they are queued, and a thread of the output plays
// them, sound::PlaybackDelay after they came however the device's clock drifts. Without a device they are dropped.
class AudioOutput : public std::enable_shared_from_this<AudioOutput> {
 public:
  void Close(); // The owner calls it: a thread that a sound server holds up is left behind, with a reference to this.

  void SetVolume(uint32_t level); // 0 silent, else 75 (-40 dB) to 100 (as it is)
  void SetRenderer(const SoundRenderer& renderer);
  void SetDevice(const std::string& id); // in place of one with a number
  // Opens the device for audio that follows, and waits for that a moment. Otherwise the first block would be late by
  // the time that it takes, and all others with it. False: it can't be opened now.
  bool Prepare(const PcmFormat& format);
  void Play(const PcmFormat& format, const uint8_t* pcm, size_t bytes);
  void DropQueued();
  double DeviceDelay() const { return deviceDelay; } // seconds that come to sound::PlaybackDelay until it is heard
  void Restart(); // also drops what the device holds, so that the next block has only the device's own delay

 private:
  using Clock = std::chrono::steady_clock;
  static constexpr uint32_t FullLevel = 100;
  struct Target {
    PcmFormat format;
    SoundRenderer renderer;
    bool operator==(const Target&) const = default;
  };
  // ---- The caller of these three holds the lock
  bool Accept(const PcmFormat& format); // false: nothing can be played now
  void Wake();
  bool Start();

  void RunPlaying();
  std::unique_ptr<sound::Output> OpenDevice(const Target& wanted);
  void AwaitWaking(sound::Output& device);
  void NoteDelay(sound::Output& device);
  void Write(sound::Output& device, const std::vector<uint8_t>& pcm, uint64_t dropsBefore);

  std::atomic<double> deviceDelay = 0;
  std::string lastFailure; // to open a device; only the thread uses it, or who can't start one

  std::mutex lock; // guards the other members; not held while the device is called
  std::condition_variable changed;
  Target target;
  uint32_t level = FullLevel;
  std::vector<uint8_t> queued;
  Clock::time_point queuedSince;
  uint64_t drops = 0;        // tells the thread to drop what it has taken too
  Clock::time_point nextTry; // of a device that could not be opened
  bool mustOpen = false, mustRestart = false, isClosed = false;
  platform::LeavableThread thread; // starts with the first block
};

} // namespace orva
