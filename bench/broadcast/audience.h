// An audience is many viewers of one stream, each on a thread of its own. They read the stream's framing and nothing
// else.
#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <memory>
#include <string>
#include <thread>
#include <vector>

namespace orva::bench {

enum class Protocol { Rtsp, Rtmp }; // the paths are /0, with RTP inside the connection, and /live/0

// Returns an H.264 unit that says when it was made and counts the frames; it goes in front of a frame's own.
std::string MakeStamp(uint32_t frameNumber);

class Audience {
 public:
  struct Result {
    double delayMs; // the median time from the stamp to the frame's last byte
    size_t gaps, failures;
  };

  // Returns when each viewer has got a frame, or has failed.
  Audience(Protocol protocol, uint16_t port, size_t viewers);
  Result Finish(); // covers the time since the constructor returned

 private:
  struct Viewer {
    std::vector<double> delays;
    size_t gaps = 0;
    std::atomic<bool> hasFrame = false, hasFailed = false;
    std::jthread thread;
  };

  void Watch(Viewer& viewer, Protocol protocol, uint16_t port);

  std::atomic<bool> isMeasuring = false, isOver = false;
  std::deque<Viewer> viewers;
};

// This viewer asks for the stream, and then reads nothing.
class StalledViewer {
 public:
  explicit StalledViewer(uint16_t rtspPort);

 private:
  std::shared_ptr<void> connection;
};

} // namespace orva::bench
