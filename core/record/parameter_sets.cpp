/*
 * Puts the last complete parameter sets of an H.264 or H.265 stream before a packet that needs
 * them and has no complete ones.
 */
#include "core/record/parameter_sets.h"

#include "engine/api/color_space.h"
#include "engine/bitstream.h"

namespace orva {

void ParameterSets::Complete(uint32_t codec, bool needsThem, Packet* packet) {
  if (codec != color::H264 && codec != color::H265) return;
  const Bytes frame(packet->data, packet->length);
  FindParameterSets(codec, frame, scratch);
  const bool hasOwn = AreComplete(codec, scratch);
  if (hasOwn) latest = scratch;
  if (hasOwn || !needsThem) return;
  // This overwrites `scratch`, so the packet's data must not be the result of an earlier call.
  scratch = latest;
  scratch.insert(scratch.end(), frame.begin(), frame.end());
  packet->data = scratch.data();
  packet->length = uint32_t(scratch.size());
}

} // namespace orva
