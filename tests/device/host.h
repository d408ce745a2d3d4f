// This host for the tests of this directory opens scripted cards and notes what they call back.
#pragma once

#include "include/orva/device_recording.h"
#include "include/orva/system.h"
#include "tests/support/playing.h"
#include "tests/support/process.h"
#include "tests/support/temporary_directory.h"
#include "tests/support/wait.h"

#include <array>
#include <atomic>
#include <cstring>
#include <future>
#include <mutex>

namespace orva::test {

inline constexpr uint32_t LongestWait = 60'000;
inline constexpr char PlainCard[] = "GU3925 PCI"; // a digital card with YUY2, without an encoder of its own
inline constexpr char Small[] = "format 320x180 60";
inline constexpr char Counted[] = "format 320x180 60,speed max,pictures 0"; // frames come only with Card::Send

// These are the defaults, but with a monitor that looks every 20 ms.
struct Configuration {
  int32_t followsConsole = 1, opensEncoders = 1, usesWallClock = 0;
  const char* database = nullptr;
  void Apply() const {
    ORVA_SET_SYSTEM_CONFIGURATION(followsConsole, 1, 1, opensEncoders, opensEncoders, 20, database != nullptr, database,
                                  0, 1, usesWallClock, 1, 1, nullptr, nullptr, 0, 1, 0, 0, 0, 20, 0, 1, 0, 0);
  }
};

// A value that callbacks write and the test reads.
template <class Value>
class Shared {
 public:
  ~Shared() { const std::lock_guard guard(lock); } // what a callback has written comes before the end

  template <class Change>
  void Update(Change change) {
    const std::lock_guard guard(lock);
    change(value);
  }
  void Set(Value next) {
    Update([&](Value& now) { now = std::move(next); });
  }
  Value Get() const {
    const std::lock_guard guard(lock);
    return value;
  }

 private:
  mutable std::mutex lock;
  Value value = {};
};

using Texts = std::vector<std::string>;
inline void Note(Shared<Texts>& list, const std::string& text) {
  list.Update([&](Texts& texts) { texts.push_back(text); });
}

class Card {
 public:
  explicit Card(const std::string& script = Small, const std::string& name = PlainCard, uintptr_t window = 0,
                const Configuration& configuration = {}) {
    configuration.Apply();
    setenv("ORVA_SIMULATED_DEVICES", (name + "=" + script + ";SOUNDCARD:Studio").c_str(), 1);
    if (ORVA_CREATE(name.c_str(), 0, window, &handle, 0, 0)) throw std::runtime_error(name + " is refused");
    Listen();
  }
  ~Card() { Destroy(); }
  operator void*() const { return handle; }
  void Destroy() {
    if (!isDestroyed.exchange(true)) {
      EXPECT_EQ(ORVA_DESTROY(handle), 0u);
    }
  }

  // The signal callbacks come at once in some states, so tests choose the moment.
  void ListenToSignal() {
    ORVA_REGISTER_SIGNAL_REMOVED_CALLBACK(
        handle, [](void*, uint32_t, uint32_t, void* card) { Note(Of(card).events, "removed"); }, this);
    ORVA_REGISTER_FORMAT_CHANGED_CALLBACK(handle, OnFormat, this);
  }

  void Script(const std::string& command) {
    EXPECT_EQ(ORVA_SET_DEVICE_CUSTOM_PROPERTY_EX(handle, 60000, command.c_str(), uint32_t(command.size())), 0u)
        << command;
  }
  uint32_t Property(uint32_t id) const {
    uint32_t value = 0xDEAD;
    ORVA_GET_DEVICE_CUSTOM_PROPERTY(handle, id, &value);
    return value;
  }

  // A snapshot of no file type is refused for its name only when the device runs.
  bool IsRunning() const { return ORVA_SNAPSHOT_BMP(handle, "", 0, 0) != ORVA_STATUS_NO_FORMAT; }
  void Run(uint32_t followsSignal = 1) {
    ASSERT_EQ(ORVA_RUN_EX(handle, followsSignal), 0u);
    ASSERT_TRUE(WaitUntil([&] { return IsRunning(); }));
  }
  // Sends frames of a card that holds them. It returns when the last one has reached the preview callback.
  void Send(int count) {
    const int goal = frames + count;
    Script("pictures " + std::to_string(count));
    ASSERT_TRUE(WaitUntil([&] { return frames >= goal; }));
  }
  // Does the same, but returns when the channel has encoded the last one.
  void SendTo(uint32_t channel, int count) {
    const int goal = channels[channel].frames + count;
    Send(count);
    ASSERT_TRUE(WaitUntil([&] { return channels[channel].frames >= goal; }));
  }

  uint32_t Record(uint32_t channel, const std::string& path, uint32_t flags = 0, double segmentSeconds = 0) {
    return ORVA_START_RECORD(handle, channel, path.c_str(), ORVA_CHANNEL_DEFAULT | flags, 0, 0, segmentSeconds, 0,
                             nullptr);
  }
  MediaFile Finish(uint32_t channel, const std::string& path) {
    EXPECT_EQ(ORVA_STOP_RECORD(handle, channel, 0, LongestWait), 0u);
    return ReadMediaFile(path);
  }

  struct Channel {
    std::atomic<int> frames = 0, blocks = 0, ends = 0;
    Shared<Texts> done;
    Shared<std::vector<uint32_t>> failures;
  };
  std::array<Channel, 4> channels;
  std::atomic<int> frames = 0, blocks = 0, ends = 0;
  std::atomic<uint32_t> frameBytes = 0, blockBytes = 0;
  std::atomic<double> frameTime = 0;
  std::atomic<uint32_t> videoSteering = 0, audioSteering = 0;
  Shared<Texts> events; // "removed", or a format as "720x480i 59.94 2x48000"
  std::atomic<bool> isDestroyed = false;

 private:
  static Card& Of(void* card) { return *static_cast<Card*>(card); }

  static void OnFormat(void*, uint32_t, uint32_t, uint32_t width, uint32_t height, uint32_t interlaced, double rate,
                       uint32_t channels, uint32_t, uint32_t sampleRate, void* card) {
    char text[80];
    std::snprintf(text, sizeof text, "%ux%u%s %g %ux%u", width, height, interlaced ? "i" : "", rate, channels,
                  sampleRate);
    Note(Of(card).events, text);
  }
  static uint32_t OnFrame(void*, double time, uint8_t* frame, uint32_t length, void* user) {
    Card& card = Of(user);
    const uint32_t steering = card.videoSteering;
    if (frame) card.frameBytes = length, card.frameTime = time;
    ++(frame ? card.frames : card.ends);
    return steering;
  }
  static uint32_t OnBlock(void*, double, uint8_t* block, uint32_t length, void* card) {
    if (block) Of(card).blockBytes = length, ++Of(card).blocks;
    return Of(card).audioSteering;
  }
  static uint32_t OnRecordedFrame(void*, uint32_t number, double, uint8_t* data, uint32_t, uint32_t, void* card) {
    Channel& channel = Of(card).channels[number];
    ++(data ? channel.frames : channel.ends);
    return 0;
  }
  static uint32_t OnRecordedAudio(void*, uint32_t channel, double, uint8_t* data, uint32_t, void* card) {
    Of(card).channels[channel].blocks += data != nullptr;
    return 0;
  }
  static void OnDone(void*, uint32_t channel, const char* name, void* card) {
    Note(Of(card).channels[channel].done, name);
  }
  static void OnFailure(void*, uint32_t channel, const char*, uint32_t error, void* card) {
    Of(card).channels[channel].failures.Update([&](auto& errors) { errors.push_back(error); });
  }

  void Listen() {
    ORVA_REGISTER_VIDEO_PREVIEW_CALLBACK(handle, OnFrame, this);
    ORVA_REGISTER_AUDIO_PREVIEW_CALLBACK(handle, OnBlock, this);
    for (uint32_t channel = 0; channel < channels.size(); ++channel) {
      ORVA_REGISTER_VIDEO_RECORD_CALLBACK(handle, channel, OnRecordedFrame, this);
      ORVA_REGISTER_AUDIO_RECORD_CALLBACK(handle, channel, OnRecordedAudio, this);
      ORVA_REGISTER_RECORD_DONE_CALLBACK(handle, channel, OnDone, this);
      ORVA_REGISTER_RECORD_FAIL_CALLBACK(handle, channel, OnFailure, this);
    }
  }

  void* handle = nullptr;
};

[[nodiscard]] inline bool GoesOn(const std::atomic<int>& counter, int by) {
  const int goal = counter + by;
  return WaitUntil([&] { return counter >= goal; });
}

[[nodiscard]] inline bool Becomes(const Shared<Texts>& list, const Texts& wanted) {
  const bool isReached = WaitUntil([&] { return list.Get().size() >= wanted.size(); });
  EXPECT_EQ(list.Get(), wanted);
  return isReached;
}

// These are the values of the extended settings that tests vary.
struct Encoding {
  uint32_t bFrames = ORVA_KEEP, cropX = 0, cropY = 0, cropWidth = 0, cropHeight = 0, frameSkip = 0, maxFrameRate = 0;
  uint32_t complexity = ORVA_KEEP;
  uint32_t Apply(void* device, uint32_t channel) const {
    constexpr uint32_t K = ORVA_KEEP, MainProfile = 1;
    return ORVA_SET_VIDEO_RECORD_PROPERTY_EX(device, channel, 0, 0, K, MainProfile, K, K, complexity, K, K, K, K,
                                             bFrames, K, K, K, K, K, K, K, K, K, K, K, K, K, K, cropX, cropY, cropWidth,
                                             cropHeight, 0, 0, frameSkip, maxFrameRate);
  }
};

inline uint32_t SetScale(void* device, uint32_t channel, uint32_t scale, uint32_t encoderType = 0) {
  constexpr uint32_t K = ORVA_KEEP;
  return ORVA_SET_VIDEO_RECORD_PROPERTY(device, channel, encoderType, K, K, K, K, K, K, K, scale);
}

inline std::pair<int, int> SizeOf(const VideoTrack& track) { return {track.width, track.height}; }

// Returns the longest time between two frames. It is negative when one doesn't come after the one before.
inline double LongestGap(const VideoTrack& track) {
  double longest = 0;
  for (size_t next = 1; next < track.frames.size(); ++next) {
    const double gap = track.frames[next].time - track.frames[next - 1].time;
    if (gap <= 0) return -1;
    longest = std::max(longest, gap);
  }
  return longest;
}

// Returns the threads of the process while no device is open. A sanitizer starts one of its own with the first other
// one.
inline size_t ThreadsAtRest() {
  std::promise<void> counted;
  const std::jthread other([done = counted.get_future()] { done.wait(); });
  const size_t count = ThreadCount() - 1;
  counted.set_value();
  return count;
}

class WithDirectory : public testing::Test {
 protected:
  TemporaryDirectory directory;
  const std::string path = directory.File("first.mp4"), secondPath = directory.File("second.mp4");
};

} // namespace orva::test
