// An SrtSocket sends or calls in SRT's live mode, and never blocks.
//
// libsrt sends at once all that it gets. On a link that is too slow, the queues on the path would overflow, and lose
// audio and video alike. So the unconfirmed data is limited to what the link has lately delivered in a round trip, plus
// a short queue. The rest waits in our backlog, where frames are dropped before audio.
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

class SrtSocket {
 public:
  SrtSocket();
  explicit SrtSocket(SRTSOCKET accepted) : socket(accepted) {}
  ~SrtSocket();
  SrtSocket(const SrtSocket&) = delete;
  SrtSocket& operator=(const SrtSocket&) = delete;

  operator SRTSOCKET() const { return socket; }
  bool Set(SRT_SOCKOPT option, const auto& value) { return srt_setsockflag(socket, option, &value, sizeof value) == 0; }
  bool Set(SRT_SOCKOPT option, std::string_view text) {
    return srt_setsockflag(socket, option, text.data(), int(text.size())) == 0;
  }
  // Takes the options from a URL, by the names that SRT's own tools and libavformat have for them. Returns false when
  // libsrt refuses one.
  bool SetFrom(std::string_view query);

  bool Listen(const std::string& address, uint16_t port, int callers); // on every IPv4 address if that is empty
  // Waits for the listener. The result is false where it refuses or doesn't answer: see srt_getrejectreason.
  bool Call(const std::string& address, uint16_t port, const std::function<bool()>& isAborted);
  bool IsConnected() const { return srt_getsockstate(socket) == SRTS_CONNECTED; }
  // Sends as much as is allowed now, and removes it from the front.
  void Send(std::string_view& bytes);

 private:
  using Clock = std::chrono::steady_clock;
  using Milliseconds = std::chrono::duration<double, std::milli>;
  static constexpr Milliseconds Period{100};
  static constexpr Milliseconds Queue{70};  // that we may cause on the path
  static constexpr size_t HeaderBytes = 44; // of IP, UDP and SRT
  static constexpr size_t FullPacketBytes = TsDatagramBytes + HeaderBytes;

  int Bind(const sockaddr* local, socklen_t size, bool isListener); // returns its UDP socket, or -1
  size_t Allowance();                                               // in bytes, like all that follows, with the headers
  void Measure(size_t underWay, double periods);
  size_t CountArrived(size_t underWay, size_t lostPackets);
  void FindLongerPath(Milliseconds roundTrip);

  const SRTSOCKET socket;
  int listener = -1;                      // its UDP socket
  size_t datagramBytes = TsDatagramBytes; // at most

  Clock::time_point lastMeasured = Clock::now();
  size_t sentBytes = 0, confirmedBytes = 0, lostBytes = 0;
  double mostArrived = 4 * FullPacketBytes; // the most in one period, fading with time
  size_t mostUnderWay = FullPacketBytes;    // at a time
  Milliseconds leastRoundTrip = Milliseconds::max();
  bool isHeldBack = false;                 // some data had to wait
  std::optional<Milliseconds> drainedFrom; // the round trip before less was sent, while that lasts
  Clock::time_point drainChanged;
};

} // namespace orva::network
