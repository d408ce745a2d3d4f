// Puts the samples of all tracks into the order of their times. A sample is held until every track that still delivers
// has gone past it; that also tells how long it lasts, and at the start which tracks there really are.
#pragma once

#include "companions/engine/containers/container.h"

#include <deque>

namespace orva::containers {

class Interleaver {
 public:
  // `firstWait`: how far the others may run before a track that has brought nothing yet is no longer waited for.
  // `leastWait`: how far they must have run in any case before the first sample is due.
  Interleaver(const Tracks& tracks, int64_t firstWait, int64_t leastWait);

  void Add(const Sample& sample);
  // The next sample that is due, or with `all` the next that is held; null when there is none. Valid until Pop.
  const Sample* Next(bool all) const;
  void Pop(uint32_t track);

  const Sample* Oldest(uint32_t track) const; // of those that are held; null: none
  // With B-frames the encoders crowd the decode times of their first pictures, so that none lies before the start. This
  // moves them back to the distance of the others. For a track of which nothing has been taken yet.
  void SpreadFirstPictures(uint32_t track);

 private:
  struct Held {
    Sample sample;
    std::vector<uint8_t> bytes;
  };
  struct Lane {
    std::deque<Held> held;
    bool isWaitedFor = false;
    std::optional<int64_t> lastTime;
  };

  bool HoldsBack(const Lane& lane, const Sample& sample) const;

  std::array<Lane, TrackPlaces> lanes;
  const int64_t firstWait, leastWait;
  std::optional<int64_t> firstTime;
  int64_t newestTime = 0;
  size_t heldBytes = 0;
};

} // namespace orva::containers
