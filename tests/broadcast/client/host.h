// This host for the tests of clients notes what the callbacks bring.
#pragma once

#include "include/orva/broadcast_client.h"
#include "tests/support/playing.h"
#include "tests/support/wait.h"

#include <mutex>

namespace orva::test::client {

inline constexpr uint32_t LongWait = 60000;

struct Format {
  uint32_t video = 0, width = 0, height = 0;
  double frameRate = 0;
  uint32_t audio = 0, channels = 0, bits = 0, sampleRate = 0;
  bool operator==(const Format&) const = default;
};
std::ostream& operator<<(std::ostream& out, const Format& format);

struct Received { // what one stream has delivered
  std::vector<Format> formats;
  std::vector<int> numbers; // numbers of the decoded frames; -2 for one that has not the size that was reported
  std::vector<double> times;
  std::vector<int16_t> samples; // samples of all channels
  double toneTime = NAN;        // when the tone begins
  int videoPackets = 0;
  std::vector<std::string> metadata, finishedFiles, failedFiles;
};

struct Failure {
  uint32_t code;
  int32_t status;
  bool operator==(const Failure&) const = default;
};

class Client {
 public:
  explicit Client(const std::string& url, uintptr_t window = 0);
  explicit Client(void* created); // takes over the handle
  Client(const Client&) = delete;
  ~Client(); // ends its recordings, too, so that none is reported afterwards
  operator void*() const { return handle; }

  void Start(uint32_t transport = ORVA_RTSP_TCP, uint32_t reconnectMilliseconds = 0);
  uint32_t Record(const std::string& name, uint32_t stream = 0);
  void RecordOnceConnected(const std::string& name);
  MediaFile FinishRecording(const std::string& name, uint32_t stream = 0);

  Received Seen(uint32_t stream = 0) const;
  std::vector<Failure> Failures() const;
  int EndsOfStream() const;
  [[nodiscard]] bool WaitForFrame(int number, uint32_t stream = 0) const; // a later frame counts too
  [[nodiscard]] bool WaitForFailure(size_t count = 1) const;

  // Set these before the start. They run inside the callbacks.
  std::function<void(uint32_t stream)> onConnected = [](uint32_t) {};
  std::function<void()> onFailure = [] {};
  std::function<uint32_t(int count, bool isKeyFrame)> onVideoPacket = [](int, bool) { return 0; };
  std::function<uint32_t(int number, const RgbFrame&)> onFrame = [](int, const RgbFrame&) { return 0; };

 private:
  template <class Note>
  static bool Take(void* user, uint32_t stream, Note note);
  void RegisterMedia();
  void RegisterEvents();

  void* const handle;
  mutable std::mutex lock; // guards the members below
  Received streams[ORVA_CLIENT_STREAMS];
  std::vector<Failure> failures;
  int endsOfStream = 0;
};

// Returns whether there are at least `count` numbers, each one more than the one before.
testing::AssertionResult IsUnbroken(const std::vector<int>& numbers, size_t count);

} // namespace orva::test::client
