// A FaultyLink is a private network with two hosts, and between them a link that delays and loses packets, or is down
// for a while. Loopback shows none of what that does to a stream.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <random>
#include <thread>
#include <vector>

namespace orva::test {

struct LinkFaults {
  int delay = 0;       // of each packet, one way, in milliseconds
  double loss = 0;     // percent that get lost
  double reorder = 0;  // percent that come 15 ms later than the others
  bool isDown = false; // nothing passes
  int longest = 0;     // IPv4 packet in bytes, if not 0: longer ones get lost unless routers may divide them
  int rate = 0;        // the kbit/s that fit through, if not 0; 0.2 s of packets wait for that, and more are lost
};

class FaultyLink {
 public:
  static constexpr char Here[] = "10.9.0.1", There[] = "10.9.0.2";

  FaultyLink();
  ~FaultyLink();
  // Moves this thread, with the threads and programs that it starts from then on, to the first host. Returns false when
  // there is no right to do so.
  bool Enter();
  // Runs a function on the second host, to start a program there or to open a server's port.
  void RunThere(const std::function<void()>& work) const;
  void Set(const LinkFaults& changed); // for both directions

 private:
  using Clock = std::chrono::steady_clock;
  struct Direction {
    std::multimap<Clock::time_point, std::vector<uint8_t>> packets; // by the time when they arrive
    Clock::time_point busyUntil;
  };
  void Forward(std::stop_token stop);
  void Take(std::vector<uint8_t> packet, Direction& direction);

  const int home;
  int hosts[2] = {-1, -1}, taps[2] = {-1, -1};
  std::mutex lock; // guards the faults
  LinkFaults faults;
  std::minstd_rand random{1}; // each run loses the same share, if not the same packets
  std::jthread thread;
};

} // namespace orva::test
