// The packets of all renditions of a stream wait here, seconds ahead of their time, so that a viewer doesn't notice
// when the network pauses. They leave in the order of their DTS, on one timeline. Each rendition fills the
// buffer from a thread of its own.
#pragma once

#include "engine/network/source/hls/segment_feed.h"
#include "engine/network/source/input_packet.h"

#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>

namespace orva::source::hls {

using TrackInfo = std::shared_ptr<const StreamInfo>;

class PacketBuffer {
 public:
  using Time = std::chrono::steady_clock::time_point;
  using ClosedCheck = std::function<bool()>;
  // A run is the packets that one clock has stamped without a break.
  struct Run {
    static constexpr int64_t FirstOwnClock = int64_t(1) << 62; // from here on each run has another, which begins at 0
    int64_t clock = 0;
    int64_t lostBefore = 0; // about so many ticks are lost in front of it
  };
  struct Out {
    size_t rendition = 0, track = 0;
    InputPacket packet;
    TrackInfo info;
  };

  explicit PacketBuffer(size_t count) : renditions(count) {}

  // ---- For the thread of a rendition
  std::optional<Place> AwaitDemand(size_t rendition); // returns where to begin; nothing when the buffer is closed
  bool IsCanceled(size_t rendition) const;            // nobody wants it any more
  void SleepUntil(size_t rendition, Time time);       // ends early when it is canceled
  void BeginRun(size_t rendition, const Run& run);
  void EnterSegment(size_t rendition, const Place& place);
  // This waits while there is enough. A track that is new, or has changed, is announced by its first packet.
  void Push(size_t rendition, size_t track, SourcePacket packet, const TrackInfo& info);
  // `isInterleaved`: the packets of one time lie close together, so that a track that brings none can be told.
  void Announce(size_t rendition, std::vector<TrackInfo> tracks, bool isInterleaved);
  void SetLagging(size_t rendition); // the others go on without it until its next packet
  void End(size_t rendition, int32_t status);

  // ---- For the reader
  void AwaitTracks(const ClosedCheck& isClosed); // of all renditions, for some seconds
  std::vector<TrackInfo> Tracks(size_t rendition) const;
  std::optional<Out> Pop(const ClosedCheck& isClosed); // waits; nothing: the end
  void SetWanted(size_t rendition, size_t track, bool isWanted);
  void SetEstablished(); // from now on it fills up
  int32_t Status() const;
  void Close();

 private:
  struct Waiting {
    SourcePacket packet;
    TrackInfo info;
    Place place;
    bool isSkipped;
  };
  struct Track {
    TrackInfo info;
    bool isWanted = true;
    bool catchesUp = false; // packets that are older than the latest that has left come too late
    bool isSkipped = false; // its next packet comes after a loss
    std::deque<Waiting> waiting = {};
    int64_t last = NoTime, period = 0; // of its packets
    int64_t shownUntil = NoTime;
    bool isFirstOfRun = true; // its next packet
    bool IsMedia() const { return info->kind == StreamKind::Video || info->kind == StreamKind::Audio; }
  };
  struct Rendition {
    bool isKnown = false, isWanted = true, hasEnded = false, isLagging = false, isInterleaved = false;
    uint32_t demands = 1, served = 0; // counts how often it has been wanted anew
    int32_t status = 0;
    std::deque<Track> tracks = {}; // stay in place
    Run run = {};
    Place place = {};
    std::optional<int64_t> offset = {}, otherOffset = {}; // from its times to ours, now and before a jump
    int64_t end = NoTime;                                 // of all its packets
    int64_t segmentEnd = NoTime, covered = NoTime;        // all packets up to the latter time have come
  };
  enum class Choice { Found, Wait, End };

  void ChooseOffset(Rendition& rendition, const Track& track, int64_t time);
  void Retime(Rendition& rendition, Track& track, SourcePacket& packet);
  void JoinPictures(Rendition& rendition, const Track& track, const SourcePacket& packet);
  bool IsFull(const Rendition& rendition) const;
  void Clear(Rendition& rendition);
  Choice Choose(Rendition*& chosen, Track*& chosenTrack);
  bool MustAwait(const Rendition& rendition, int64_t time) const;
  Out Take(Rendition& rendition, Track& track);
  std::optional<int64_t> Ahead(int64_t time) const;

  mutable std::mutex lock; // guards the rest
  std::condition_variable changed;
  std::vector<Rendition> renditions;
  std::map<int64_t, int64_t> offsets; // by clock
  int64_t reached = NoTime;           // the latest time that has left
  Place reachedPlace;
  const Rendition* awaited = nullptr; // the reader waits for this one
  size_t bytes = 0;
  bool isEstablished = false, isClosed = false;
};

} // namespace orva::source::hls
