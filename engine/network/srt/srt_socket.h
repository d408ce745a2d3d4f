// An SrtSocket sends or calls in SRT's live mode, and never blocks.
//
// libsrt itself sends at once whatever it gets. On a link that is too narrow all of that would wait in the queues on
// the way until it is too late, audio and frames alike. So it gets only what the link takes, and the rest stays where
// the frames can be dropped first.
#pragma once

#include "companions/net/url.h"
#include "engine/network/srt/srt_library.h"
#include "engine/network/ts/ts_packager.h"

#include <chrono>
#include <functional>
#include <optional>
#include <string_view>

#include <srt/srt.h>

namespace orva::network {

// Tells how much may leave. A queue on the way shows in the round trip, however many packets the link loses.
class SrtPace {
 public:
  using Clock = std::chrono::steady_clock;

  size_t Allowance(SRTSOCKET socket, Clock::time_point now); // in bytes
  void OnSent(size_t bytes);

 private:
  static constexpr double LongestRoundTrip = 1e6; // in milliseconds, as are all of them

  void Measure(const SRT_TRACEBSTATS& figures, Clock::time_point now);
  void Judge(double queue, double latency);

  Clock::time_point lastMeasured = {}, lastJudged = {}, lastAllowed = {};
  std::chrono::milliseconds pause{};
  int64_t sentBytes = 0, confirmedBytes = 0;
  // Since it was judged last.
  double shortest = LongestRoundTrip, sentPackets = 0, lostPackets = 0;
  // The way may change, so these are from the last seconds. The first two are round trips.
  double least = LongestRoundTrip, leastBefore = LongestRoundTrip, highestThroughput = 0;
  Clock::time_point windowStart = {};
  // In bytes a second; none: the link has not been too narrow yet. It begins with little, so that the first round trips
  // have no queue of our own.
  std::optional<double> rate = 50'000;
  double credit = 0;   // of that rate
  int cuts = 0;        // of the rate, in a row
  int quiet = 0;       // judgements in a row without a queue and with nothing kept back
  bool isHeld = false; // the rate has kept something back
  bool isMeasured = false;
  bool isStalled = false;
};

class SrtSocket {
 public:
  SrtSocket();
  explicit SrtSocket(SRTSOCKET accepted) : socket(accepted) {}
  ~SrtSocket() { srt_close(socket); }
  SrtSocket(const SrtSocket&) = delete;
  SrtSocket& operator=(const SrtSocket&) = delete;

  operator SRTSOCKET() const { return socket; }
  bool Set(SRT_SOCKOPT option, const auto& value) { return srt_setsockflag(socket, option, &value, sizeof value) == 0; }
  bool Set(SRT_SOCKOPT option, std::string_view text) {
    return srt_setsockflag(socket, option, text.data(), int(text.size())) == 0;
  }
  // Takes libavformat's options from a URL. Returns false when libsrt refuses one.
  bool SetFrom(std::string_view query);

  bool Listen(const std::string& address, uint16_t port, int callers); // on every IPv4 address if that is empty
  // Waits for the listener. The result is false where it refuses or doesn't answer: see srt_getrejectreason.
  bool Call(const std::string& address, uint16_t port, const std::function<bool()>& isAborted);
  bool IsConnected() const { return srt_getsockstate(socket) == SRTS_CONNECTED; }
  // Sends what may leave now, and takes it off the front.
  void Send(std::string_view& bytes);

 private:
  bool Bind(const sockaddr* local, socklen_t size);

  const SRTSOCKET socket;
  size_t datagramBytes = TsDatagramBytes; // at most
  SrtPace pace;
};

} // namespace orva::network
