// The counters of a transport stream tell that packets are lost, but not from which frame. Where the next packet begins
// a frame, the one before it may have lost its end, and some decoders don't notice. Or it is whole: other frames are
// missing behind it, or nothing is, since two streams were joined there. Its last packet tells. That of a whole frame
// is filled up, because the next frame begins with a packet of its own.
#pragma once

#include "companions/engine/file/file_bytes.h"
#include "companions/engine/repair/salvage.h"

#include <deque>
#include <map>

namespace orva::repair {

class FrameEnds {
 public:
  explicit FrameEnds(const source::FileBytes& bytes) : window(bytes) {} // which outlive this

  // Returns how many bytes the frame really has, or nothing when it lacks a part for sure. Where the begin of the next
  // one is lost, the demuxer hangs the rest of that to it. The frame begins with the packet at this position, and `id`
  // is that of its stream's packets.
  std::optional<size_t> OwnBytes(uint64_t position, uint32_t id, Bytes frame);

 private:
  FileWindow window;
};

// libavformat marks the frame that it is reading when packets are lost. Where frames tell their length, it is reading
// none between two of them. So this counts for itself.
class LostPackets {
 public:
  explicit LostPackets(const source::FileBytes& bytes) : window(bytes) {} // which outlive this

  // Returns whether any are missing since the last call, of the stream whose packets have this `id`. The next frame
  // begins with the packet at this position.
  bool PassTo(uint64_t position, uint32_t id);

 private:
  struct Stream {
    uint64_t packets = 0, errors = 0;
    uint32_t counter = 0;
    std::vector<uint8_t> end;    // of the last packet
    std::deque<uint64_t> losses; // where it goes on behind them
  };

  FileWindow window;
  uint64_t at = 0;
  size_t distance = 0; // from one packet to the next
  std::map<uint32_t, Stream> streams;
};

} // namespace orva::repair
