/*
 * The first slice of a packet gives its frame number, and the distance from that of the last
 * reference frame tells how many are missing. Parameter sets before it go to the parser, which is
 * why packets have to come in their order.
 */
#include "engine/repair/reference_count.h"

#include <algorithm>

namespace orva::repair {

std::optional<uint32_t> ReferenceCount::MissingBefore(Bytes packet) {
  for (Bytes unit = NextUnit(packet); !unit.empty(); unit = NextUnit(packet)) {
    const uint8_t type = h264::TypeOf(unit);
    if (type == h264::SequenceSetUnit || type == h264::PictureSetUnit) parser.AddParameterSet(unit);
    if (type != h264::SliceUnit && type != h264::IdrUnit) continue;
    const std::optional<h264::SliceHeader> slice = parser.Read(unit);
    if (type == h264::IdrUnit) return last = 0, slice && !slice->lists ? std::optional(0u) : std::nullopt;
    if (!slice) break;
    const uint32_t highest = (1u << slice->sequence.frameNumberBits) - 1, number = slice->frameNumber;
    // The number wraps around: with 4 bits, from 14 to 1 is (1 - 14) & 15 = 3, so 2 are missing.
    const uint32_t step = last ? (number - *last) & highest : 0;
    const bool beginsAnew = std::ranges::count(slice->markings, h264::ReleaseAll, &h264::Operation::code) > 0;
    // Behind a frame that releases all references, the count goes on from 0.
    if (slice->isReference) last = beginsAnew ? 0 : number;
    mayHaveGaps = slice->sequence.mayHaveGaps;
    return step ? step - 1 : 0;
  }
  return std::nullopt;
}

// Unlike MissingBefore, this leaves the parser as it is, without the parameter sets of this
// packet.
bool ReferenceCount::IsField(Bytes packet) const {
  for (Bytes unit = NextUnit(packet); !unit.empty(); unit = NextUnit(packet))
    if (const uint8_t type = h264::TypeOf(unit); type == h264::SliceUnit || type == h264::IdrUnit)
      return parser.ReadField(unit).has_value();
  return false;
}

} // namespace orva::repair
