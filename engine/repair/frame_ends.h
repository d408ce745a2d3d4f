// The continuity counters of a transport stream show that packets are lost, but not from which frame. Where the next
// packet begins a frame, the one before it may lack its end, which some decoders don't notice. Or it is intact, and
// whole frames are missing behind it, or nothing, where two streams were joined. Its last packet shows which: that of
// an intact frame has stuffing, because the next frame begins with a packet of its own.
#pragma once

#include "engine/file/file_bytes.h"
#include "engine/repair/salvage.h"

namespace orva::repair {

class FrameEnds {
 public:
  explicit FrameEnds(const source::FileBytes& bytes) : window(bytes) {} // which outlive this

  // Returns how many bytes the frame really has, or nothing when it certainly lacks a part. Where the start of the next
  // frame is lost, the demuxer adds the rest of that to this one. The frame begins with the packet at this position,
  // and `pid` is that of its stream.
  std::optional<size_t> OwnBytes(uint64_t position, uint32_t pid, Bytes frame);

 private:
  FileWindow window;
};

} // namespace orva::repair
