// A packet passes the network source from the wire to the host like this:
//
//   NetworkInput -> LiveStream -> RtpTimes -> Timeline -> Pace -> SourceOutput | Playout -> decoder -> Presenter
//
// An input speaks a protocol. One LiveStream for each of its elementary streams finds the format. RtpTimes joins the
// clocks of an RTP session, and Timeline makes of all times one line that goes on when the sender is restarted: nothing
// else changes them. Pace waits where an input delivers as fast as it is read. Each of the sixteen outputs takes one
// video and one audio stream. All this runs on the source's reader thread; right of the bar, each medium of each output
// has a thread of its own.
//
// A new protocol needs a class derived from NetworkInput and a row in the table in network_source.cpp.
#pragma once

#include "engine/api/network_source.h"
#include "engine/source/stream_info.h"
#include "engine/ticks.h"

#include <atomic>
#include <chrono>
#include <functional>

namespace orva::source {

using Clock = std::chrono::steady_clock;

// An input waits so long for the peer's answer, for the formats of its streams, and for a goodbye to get through.
constexpr std::chrono::seconds OpenLimit{10}, FormatLimit{20};
constexpr std::chrono::milliseconds GoodbyeLimit{200};
constexpr Ticks LongestRunOfAll = std::chrono::seconds(12);
constexpr std::chrono::milliseconds LateAfter{100}; // a packet that is awaited for longer can't be shown in time

struct InputRequest {
  NetworkKind kind = NetworkKind::Default;
  std::string url, adapter;
  bool takesSecondSession = false;
  SrtSettings srt;
  ConnectSettings connection;
  std::function<bool()> isClosed; // ends every wait; called from any thread
  int closing = -1;               // a file that can be read once it is closed
  std::shared_ptr<call::CallLink> call = nullptr;
  std::shared_ptr<NetworkMemory> memory = nullptr; // is set
};

// These are the named properties of a connection's sender. The calls come from any thread, and log why they fail.
class SenderProperties {
 public:
  virtual ~SenderProperties() = default;
  virtual std::optional<std::string> Get(std::string_view name) = 0;
  virtual bool Set(std::string_view name, std::string_view value) = 0;
};

// A NetworkInput is one connection. All calls come from the reader thread.
class NetworkInput {
 public:
  virtual ~NetworkInput() = default;

  virtual ConnectResult Open() = 0;
  // By the index that packets carry. Read may change and add entries; a stream that has gone keeps its own.
  virtual const std::vector<StreamInfo>& Streams() const = 0;
  virtual bool Read(SourcePacket& packet) = 0; // false: the connection has ended
  // Until this is called, the input gives up on a peer that sends nothing useful.
  virtual void SetEstablished() {}
  // This is true where Open has found all streams, and raw video and PCM need no packet to tell their format.
  virtual bool AnnouncesExactFormats() const { return false; }
  // Nobody takes the stream any more, or somebody does again. An input that can leave it with the server does so.
  virtual void SetWanted(int /*stream*/, bool /*isWanted*/) {}
  virtual std::shared_ptr<SenderProperties> Properties() const { return nullptr; } // null: by RTSP, if at all

  // For so long after the first packet further streams are to be expected.
  virtual Ticks TimeForMoreStreams() const { return {}; }
  virtual Ticks LongestProbe() const { return Ticks::max(); } // the streams that are not known by then join later
  virtual bool HasDts(int /*stream*/) const { return true; }
  // The next six are for streams that count their times by clocks of their own.
  virtual bool HasRtpClock(int /*stream*/) const { return false; }
  virtual int64_t SenderZero(int /*stream*/) const { return NoTime; } // the sender's time at 0, if it has told
  virtual int64_t SenderAge(int /*stream*/) const { return 0; }       // how long it had been sending by then, at least
  virtual int SenderNumber(int /*stream*/) const { return 0; }        // another one has taken over when it changes
  virtual bool HaveCommonZero() const { return false; }
  virtual int SessionNumber() const { return 0; }       // another one has begun, with other clocks, when it changes
  virtual bool IsOneLine() const { return false; }      // it has joined the times itself, and a gap is a loss
  virtual bool IsPacedBySender() const { return true; } // false: it delivers as fast as it is read
  // Such an input tells how the packet that was read last has come: too late to be shown in time, or after others that
  // are lost.
  enum class Arrival { InTime, Late, AfterLoss };
  virtual Arrival LatestArrival() const { return Arrival::InTime; }
  // So many ticks of a live stream wait behind that packet; nothing where the input has an end.
  virtual std::optional<int64_t> Ahead() const { return std::nullopt; }
  virtual bool IsInterleaved() const { return true; } // false: one stream's backlog may be read before another's
  // Seconds of one stream may come before another's packets of the same time. Such an input can be read ahead.
  virtual bool HasLongRuns() const { return false; }
  virtual Ticks LongestRun() const { return LongestRunOfAll; } // behind a longer one, nothing earlier is to be expected
  // These two are for after a Read that has failed.
  virtual bool NeedsReopening() const { return false; } // a new input would go on
  virtual int32_t EndStatus() const { return 0; }       // a network_status, if another attempt is of no use
};

} // namespace orva::source
