// The counters of a transport stream tell that packets are lost, but not from which frame. Where the next packet begins
// a frame, the one before it may have lost its end, and some decoders don't notice. Or it is whole: other frames are
// missing behind it, or nothing is, since two streams were joined there. Its last packet tells. That of a whole frame
// is filled up, because the next frame begins with a packet of its own.
#pragma once

#include "engine/file/file_bytes.h"
#include "engine/repair/salvage.h"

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

} // namespace orva::repair
