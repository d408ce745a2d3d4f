// A packet passes the network source from the wire to the host like this:
//
//   NetworkInput -> LiveStream -> Timeline -> Pace -> SourceOutput | Playout -> decoder -> Presenter
//
// An input speaks a protocol. One LiveStream for each of its elementary streams finds the format. Timeline
// makes of all times one line that goes on when the sender is restarted: nothing else changes them, except that
// PeerTimes has joined the clocks of an RTP session before. Pace waits where an input delivers as fast as it is read.
// Each of the sixteen outputs takes one video and one audio stream. All this runs on the source's reader thread; right
// of the bar, each medium of each output has a thread of its own.
//
// A new protocol needs a class derived from NetworkInput and a row in the table in network_source.cpp.
#pragma once

#include "engine/api/network_source.h"
#include "engine/network/source/input_packet.h"
#include "engine/ticks.h"

#include <atomic>
#include <chrono>
#include <functional>

namespace orva::source {

using Clock = std::chrono::steady_clock;

// How long an input waits for the peer's answer, for the formats of its streams, and for its last message to be sent.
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
  virtual bool Read(InputPacket& packet) = 0; // false: the connection has ended
  // Until this is called, the input gives up on a peer that sends nothing useful.
  virtual void SetEstablished() {}
  // Says whether any output uses the stream now. An input that can tell the server to leave it out does so.
  virtual void SetWanted(int /*stream*/, bool /*isWanted*/) {}
  virtual std::shared_ptr<SenderProperties> Properties() const { return nullptr; } // null: by RTSP, if at all

  // Returns for how long after the first packet to wait for further streams and formats. `forFormats` is the time for
  // the formats of the streams that are known. Others join later.
  virtual Ticks ProbeTime(Ticks forFormats) const { return forFormats; }
  virtual bool IsPacedBySender() const { return true; } // false: it delivers as fast as it is read
  // Returns another number after each announcement of the streams by a sender that never pauses one: where one falls
  // silent, it has another codec now. Elsewhere it may have paused, like that of a camera that is switched off.
  virtual std::optional<int> Announcement() const { return std::nullopt; }
  // Returns how much of one stream may come before another's packets of the same time. Such an input can be read ahead.
  // 0: the streams are interleaved.
  virtual Ticks LongestRun() const { return {}; }
  // These two are for after a Read that has failed.
  virtual bool NeedsReopening() const { return false; } // a new input would go on
  virtual int32_t EndStatus() const { return 0; }       // a network_status, if another attempt is of no use
};

} // namespace orva::source
