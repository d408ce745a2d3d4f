// An RtpReceiver has the jitter buffer of one medium of an RTP session. It takes the datagrams as they come, returns
// the payloads in their order, and says where some are missing. It tells PeerTimes of them and of the sender reports,
// and writes receiver reports.
#pragma once

#include "engine/network/peer_times.h"
#include "engine/ticks.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

namespace orva::source {

struct RtpPayload {
  std::string_view packet, data; // the latter without the header
  int type = 0;
  bool marker = false;      // the last one of a frame of video, if the sender is right
  bool followsLoss = false; // one or more before it have not come
  int64_t count = 0;        // the timestamp, without its wraps; the first one has what it had on the wire
  uint32_t steadyStamp = 0; // the same without leaps: see PeerTimes
  int64_t arrival = 0;
};

class RtpReceiver {
 public:
  struct Settings {
    uint32_t clockRate = 90000;
    bool isAudio = false;
    // How long after a later packet a missing one may still come. It is 0 on a connection that keeps the order.
    Ticks reorderLimit = {};
    // The first packets wait for so long, since many servers begin with older ones. Only those behind them show how old
    // they are.
    Ticks startDelay = {};
  };
  // `times` outlives it.
  RtpReceiver(const Settings& settings, network::PeerTimes& times)
      : settings(settings), times(times), stream(times.AddStream()) {}

  // Takes a packet of RTP or RTCP. `sender` is its address, or empty where nobody else can send.
  void Take(std::string_view datagram, std::string_view sender, int64_t now);
  // Returns the next payload in order, as long as there is one by this time. It is valid until the next call.
  std::optional<RtpPayload> Next(int64_t now);
  bool IsFull() const;     // so much waits for Next that the rest is lost
  int64_t NextDue() const; // when Next will return one even if nothing comes; INT64_MAX: never

  int64_t Stamp(uint32_t steadyStamp, int64_t arrival) { return times.Stamp(*stream, steadyStamp, arrival); }
  // The server says that its media belong together where each of them has such a timestamp.
  void SetStart(uint32_t timestamp) { times.TakeStart(*stream, timestamp); }
  bool HasEnded() const { return hasEnded; }          // the sender has said goodbye, and nothing has come since
  int64_t LastArrival() const { return lastArrival; } // 0: none so far
  int TakeOvers() const { return takeOvers; }         // how often another sender has taken the place of the one before

  std::string WriteReport(int64_t now); // for the sender; empty as long as nothing has come

 private:
  struct Packet {
    std::string bytes;
    int64_t arrival;
    uint32_t steadyStamp = 0;
  };
  bool AdmitSender(std::string_view sender, uint32_t ssrc, int64_t now);
  void TakeReports(std::string_view reports, int64_t now);
  void TakePacket(std::string_view packet, int64_t now);
  void NoteJitter(uint32_t timestamp, int64_t now);
  int64_t Unwrap(uint32_t timestamp) const;

  const Settings settings;
  network::PeerTimes& times;
  const std::shared_ptr<network::PeerTimes::Stream> stream;
  std::string sender;
  std::optional<uint32_t> ssrc;
  std::map<int64_t, Packet> waiting; // by their numbers, without the wraps
  size_t waitingBytes = 0;           // with what it takes to keep them
  std::string current;               // what Next has returned
  int64_t next = 0;                  // the number that is due
  uint16_t strangeNext = 0;          // what would follow the last number that was far from it
  bool hasNext = false, hasLost = false, hasEnded = false;
  std::optional<int64_t> lastCount;
  int takeOvers = 0;

  int64_t start = 0; // when Next may return the first packet
  int64_t lastArrival = 0, highest = 0, first = 0, received = 0;
  int64_t expectedBefore = 0, receivedBefore = 0; // at the last receiver report
  uint32_t lastReportId = 0;                      // of the sender's, with its arrival
  int64_t lastReportArrival = 0;
  uint32_t lastTimestamp = 0;
  int64_t lastTimestampArrival = 0, jitter = 0; // in ticks
};

} // namespace orva::source
