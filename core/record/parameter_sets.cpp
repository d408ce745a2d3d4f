#include "core/record/parameter_sets.h"

#include "engine/bitstream.h"

namespace orva {

void ParameterSets::Complete(uint32_t codec, bool beginsFile, Packet* keyFrame) {
  if (codec != color::H264 && codec != color::H265) return;
  const Bytes frame(keyFrame->data, keyFrame->length);
  FindParameterSets(codec, frame, scratch);
  const bool hasOwn = AreComplete(codec, scratch);
  if (hasOwn) latest = scratch;
  if (hasOwn || !beginsFile) return;
  scratch = latest;
  scratch.insert(scratch.end(), frame.begin(), frame.end());
  keyFrame->data = scratch.data();
  keyFrame->length = uint32_t(scratch.size());
}

} // namespace orva
