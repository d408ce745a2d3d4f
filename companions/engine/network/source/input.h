// The network source, from the wire to the host:
//
//   NetworkInput -> LiveStream -> Output | Playout -> decoder -> Presenter
//
// An input speaks a protocol. One LiveStream for each of its elementary streams finds the format and repairs the times.
// Each of the sixteen outputs takes one video and one audio stream. All this runs on the source's reader thread; right
// of the bar, each medium of each output has a thread of its own.
//
// A new protocol needs a class derived from NetworkInput and a row in the table in network_source.cpp.
#pragma once

#include "companions/engine/api/network_source.h"
#include "companions/engine/source/stream_info.h"

#include <chrono>
#include <functional>

namespace orva::source {

using Clock = std::chrono::steady_clock;
using Ticks = std::chrono::duration<int64_t, std::ratio<1, TicksPerSecond>>;
inline int64_t NowInTicks() { return std::chrono::duration_cast<Ticks>(Clock::now().time_since_epoch()).count(); }

struct InputRequest {
  NetworkKind kind = NetworkKind::Default;
  std::string url, adapter;
  SrtSettings srt;
  ConnectSettings connection;
  std::function<bool()> isClosed; // ends every wait; called from any thread
  std::shared_ptr<call::CallLink> call = nullptr;
};

// One connection. All calls come from the reader thread.
class NetworkInput {
 public:
  virtual ~NetworkInput() = default;

  virtual ConnectResult Open() = 0;
  virtual const std::vector<StreamInfo>& Streams() const = 0; // by the index that packets carry; Read may change them
  virtual bool Read(SourcePacket& packet) = 0;                // false: the connection has ended
  // Until this is called, the input gives up on a peer that sends nothing useful.
  virtual void SetEstablished() {}

  // For how long after the first packet further streams are to be expected.
  virtual Ticks TimeForMoreStreams() const { return {}; }
  virtual Ticks LongestProbe() const { return Ticks::max(); } // the streams that are not known by then join later
  virtual bool HasDecodeTimes() const { return true; }
  virtual bool IsPacedBySender() const { return true; } // false: it delivers as fast as it is read
};

} // namespace orva::source
