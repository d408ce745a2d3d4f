// A FrameCount gives the frames of a stream the times of an even rate, counted in the order in which they are shown.
// With B-frames that order is known only once later packets have come, so that a frame may have to wait for some.
#pragma once

#include "companions/engine/media_types.h"

#include <optional>
#include <vector>

namespace orva {

class FrameCount {
 public:
  void Add(const Packet& packet);
  // Takes the next frame in the order of decoding, if there is one. It is valid until the next call. With `isAtEnd`, no
  // packet will follow.
  std::optional<Packet> Take(double frameRate, bool isAtEnd = false);

 private:
  struct Held {
    Packet packet;
    std::vector<uint8_t> bytes; // empty: the caller of Add still has them
  };

  double PlaceOf(int64_t stamp) const;

  std::vector<Held> held; // in the order of decoding
  Held taken;
  std::vector<int64_t> shown; // the stamps of the latest frames, sorted
  uint64_t earlier = 0;       // frames that were shown before these
  int64_t firstStamp = 0, latestDecodeTime = 0;
  bool reorders = false;
};

} // namespace orva
