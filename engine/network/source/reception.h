// A Reception is all that is received over one connection. It is used from the reader thread.
#pragma once

#include "engine/network/source/live_stream.h"
#include "engine/network/source/pace.h"
#include "engine/network/source/selection.h"
#include "engine/network/source/source_output.h"
#include "engine/network/source/timeline.h"

namespace orva::source {

class Reception {
 public:
  struct Context {
    OutputSettings output;
    ConnectSettings connection;
    Selection& selection;
    const std::vector<std::unique_ptr<Presenter>>& presenters;
    std::function<void(int64_t time)> sleepUntil; // ends early when the source is closed
    int64_t previousEnd = 0;                      // TimelineEnd of the reception before
  };

  Reception(std::unique_ptr<NetworkInput> input, Context context)
      : input(std::move(input)), context(std::move(context)), timeline(this->context.previousEnd) {}

  // Connects, reads until the formats are known, and reports the media information. No packet is lost by it.
  ConnectResult Connect();
  // Returns output 0's format, for a caller that reports it itself; otherwise Run does.
  NetworkFormat TakeFirstFormat();
  // Delivers until the connection ends, or until it turns out that the sender has been replaced by another, which takes
  // a new reception.
  enum class End { Disconnected, SenderReplaced };
  End Run();
  int64_t TimelineEnd() const { return timeline.End(); }

 private:
  struct Taken {
    InputPacket packet;
    StreamPointer stream; // as it was at this packet
  };
  struct Arrivals {                                           // of usable packets
    int64_t first = NoTime, last = NoTime, lastSent = NoTime; // the latter by the sender's clock
    Ticks lastReceived = {}; // what `received` was at the last one, or at one that waits for a key frame
    bool isOver = false;     // others run in its place
  };
  bool Read(std::optional<Taken>& taken);
  bool ReadInOrder(std::optional<Taken>& taken);
  void Keep(std::deque<Taken>::const_iterator place, Taken taken);
  bool HasLongRuns() const { return input->LongestRun() != Ticks(); }
  bool IsEarliestKnown() const;
  void RetireStreamsBefore(size_t index);
  bool HasUselessStream() const;
  bool HasGoneOn(const Arrivals& stream) const;
  bool IsProbeDone(Ticks elapsed, size_t bytes) const;
  bool TrustAnnouncement();
  void ReportMediaInfo();
  StreamPointer Find(StreamKind kind, int32_t id) const;
  void Deliver(const Taken& taken);
  void AdoptOtherStreams(const SourcePacket& changed);
  void Route();
  bool IsWanted(const StreamInfo& stream) const;

  const std::unique_ptr<NetworkInput> input;
  const Context context;
  std::deque<LiveStream> liveStreams; // these three by the input's index
  std::vector<StreamPointer> streams; // as far as their packets have been delivered; null: not described yet
  std::vector<Arrivals> arrivals;
  std::optional<int64_t> lastRead;
  Ticks received = {};             // for so long, packets have come
  std::optional<int> announcement; // the latest of the input's
  std::optional<Ticks> announced;  // what `received` was when it last changed
  int session = 0;
  Timeline timeline;
  std::deque<Taken> readAhead; // to tell the formats, or to sort
  size_t bytesAhead = 0;
  bool hasEnded = false;
  std::optional<NetworkFormat> firstFormat;
  Pace pace;
  std::array<std::unique_ptr<SourceOutput>, NetworkOutputs> outputs; // made when they are first chosen
};

} // namespace orva::source
