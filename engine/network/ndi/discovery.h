// Receivers find the NDI senders of the local networks in this way: they broadcast a query, and every sender answers
// it.
#pragma once

#include "companions/net/blocking_tcp.h"
#include "companions/net/udp.h"
#include "engine/network/ndi/messages.h"

namespace orva::ndi {

// The socket answers the queries for as long as it lives. It is null, with a log line, when the port can't be had.
std::unique_ptr<net::UdpSocket> Announce(net::EventLoop& loop, const Offer& offer);

struct Source {
  Offer offer;
  net::Endpoint endpoint;
};

// A Scan is one search of half a second, on the calling thread.
class Scan {
 public:
  explicit Scan(net::AbortCheck isAborted);
  ~Scan();
  Scan(const Scan&) = delete;
  Scan& operator=(const Scan&) = delete;

  // Waits for the next answer, and returns nothing at the end. A sender answers several times, and on each network that
  // it shares.
  std::optional<Source> Next();

 private:
  using Clock = std::chrono::steady_clock;

  void SendQueries() const;
  std::optional<Source> Receive() const;

  const net::AbortCheck isAborted;
  const int descriptor;
  Clock::time_point roundEnd;
  int rounds = 0, lateReads = 0;
};

// Returns the sender at this place in the list of the last scan, which is sorted by name. Index 0 scans anew.
std::optional<Offer> TyEnumNdiName(uint32_t index);

} // namespace orva::ndi
