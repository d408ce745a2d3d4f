#include "companions/engine/repair/frame_judge.h"

#include "companions/engine/syntax/h264_syntax.h"

#include <cstring>

namespace orva::repair {
namespace {

// A file system that has lost a sector returns zeros. A slice never has three in a row; cameras' messages may.
bool HasHole(uint32_t codec, Bytes packet) {
  constexpr uint8_t Zeros[3] = {};
  constexpr int FirstH265Set = 32;
  for (Bytes unit = NextUnit(packet); !unit.empty(); unit = NextUnit(packet)) {
    const uint8_t type = h264::TypeOf(unit);
    const bool isSlice = codec == color::H264   ? type == h264::SliceUnit || type == h264::IdrUnit
                         : codec == color::H265 ? unit[0] >> 1 < FirstH265Set
                                                : false;
    if (isSlice && memmem(unit.data(), unit.size(), Zeros, sizeof Zeros)) return true;
  }
  return false;
}

} // namespace

bool FrameJudge::IsDamaged(uint32_t codec, Bytes packet) {
  references.clear();
  if (HasHole(codec, packet)) return true;
  if (!check && !(check = FrameCheck::For(codec))) return false;
  const FrameCheck::Result result = check->Look(packet);
  hasFoundWhole |= result == FrameCheck::Result::Whole;
  if (hasFoundWhole && result == FrameCheck::Result::Damaged) return true;
  references = check->Used();
  return false;
}

} // namespace orva::repair
