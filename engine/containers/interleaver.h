// Interleaver sorts the packets of all tracks by DTS. A packet is held until every active track has passed its
// time; that also gives its duration and, at the start, shows which tracks really exist.
#pragma once

#include "engine/containers/track.h"

#include <deque>

namespace orva::containers {

class Interleaver {
 public:
  // `firstWait` is how far the others may run before a track that has brought nothing yet is no longer waited for.
  // `leastWait` is how far each video track must have run before the first packet is due.
  // With `adaptsWait`, a track that has once come too late is waited for that much longer from then on. With
  // `waitsLong` the tracks may come ten seconds apart from the start.
  Interleaver(const Tracks& tracks, int64_t firstWait, int64_t leastWait, bool adaptsWait, bool waitsLong = false);

  void Add(const TrackPacket& packet);
  void AddInFront(const TrackPacket& packet);      // of those that are held of its track
  void EndLastFrame(uint32_t track, int64_t time); // unless another one follows
  // Returns the next packet that is due, or with `all` the next that is held, until Pop. It is null when there is none.
  const TrackPacket* Next(bool all) const;
  void Pop(uint32_t track);

  const TrackPacket* Oldest(uint32_t track) const; // of those that are held; null: none
  void Shift(uint32_t track, int64_t time);        // moves what is held
  // With B-frames the encoders compress the DTS of their first frames, so that none is negative. This restores
  // the regular spacing, for a track from which nothing has been popped yet.
  void SpreadFirstFrames(uint32_t track);

 private:
  struct Held {
    TrackPacket packet;
    std::vector<uint8_t> bytes;
  };
  struct Lane {
    std::deque<Held> held;
    bool isWaitedFor = false;
    int64_t lateness = 0;
    std::optional<int64_t> firstTime, lastTime;
  };

  Held Hold(const TrackPacket& packet);
  int64_t RunSince(int64_t time) const;
  bool AwaitsStart() const;
  bool HoldsBack(const Lane& lane, const TrackPacket& packet) const;

  std::array<Lane, TrackSlots> lanes;
  const int64_t firstWait, leastWait;
  const bool adaptsWait;
  bool hasStarted = false; // a packet has been popped
  std::optional<int64_t> firstTime;
  int64_t newestTime = 0;
  int64_t gapStart = 0, gapEnd = 0; // the latest in all tracks at once
  size_t heldBytes = 0;
};

} // namespace orva::containers
