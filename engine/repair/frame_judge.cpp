#include "engine/repair/frame_judge.h"

#include "engine/syntax/h264_syntax.h"

#include <cstring>

namespace orva::repair {
namespace {

// A file system that has lost a sector returns zeros. A slice never has three in a row, but SEI messages of cameras
// may, and padding behind a slice.
bool HasHole(uint32_t codec, Bytes packet) {
  constexpr uint8_t Zeros[3] = {};
  constexpr int FirstH265Set = 32;
  for (Bytes unit = NextUnit(packet); !unit.empty(); unit = NextUnit(packet)) {
    const uint8_t type = h264::TypeOf(unit);
    const bool isSlice = codec == color::H264   ? type == h264::SliceUnit || type == h264::IdrUnit
                         : codec == color::H265 ? unit[0] >> 1 < FirstH265Set
                                                : false;
    const size_t size = unit.size() - std::min(unit.size(), MostSurplus);
    if (isSlice && memmem(unit.data(), size, Zeros, sizeof Zeros)) return true;
  }
  return false;
}

// Where nothing is left of a frame, a decoder may find nothing to refuse. Some packets really have no picture, but only
// units of other kinds.
bool IsGarbage(uint32_t codec, Bytes packet) {
  constexpr uint8_t MpegPicture = 0, FirstMpegHeader = 0xB2, LastMpegHeader = 0xB8;
  constexpr uint8_t FirstH264Other = 6, LastH264Other = 12, FirstH265Other = 32, LastH265Other = 40, Forbidden = 0x80;
  const auto isIn = [](int value, int first, int last) { return value >= first && value <= last; };
  bool hasUnits = false, areKnown = true;
  for (Bytes unit = NextUnit(packet); !unit.empty(); unit = NextUnit(packet)) {
    const int h264Type = h264::TypeOf(unit), h265Type = unit[0] >> 1;
    const bool isPicture = codec == color::Mpg2   ? unit[0] == MpegPicture
                           : codec == color::H264 ? h264Type == h264::SliceUnit || h264Type == h264::IdrUnit
                                                  : h265Type < FirstH265Other;
    if (isPicture) return false; // whatever stands before it
    hasUnits = true;
    areKnown &= codec == color::Mpg2   ? isIn(unit[0], FirstMpegHeader, LastMpegHeader)
                : codec == color::H264 ? !(unit[0] & Forbidden) && isIn(h264Type, FirstH264Other, LastH264Other)
                                       : isIn(h265Type, FirstH265Other, LastH265Other);
  }
  return !hasUnits || !areKnown;
}

} // namespace

FrameJudge::Finding FrameJudge::Look(uint32_t codec, Bytes packet) {
  const bool isAv1 = codec == color::Av01, isGarbage = !isAv1 && IsGarbage(codec, packet);
  if (HasHole(codec, packet) || (isGarbage && (codec == color::H264 || codec == color::Mpg2))) return Finding::Damaged;
  if (!check && !(check = isAv1 ? CheckAv1Frames() : FrameCheck::For(codec))) return Finding::Unknown;
  const FrameCheck::Result result = check->Look(packet);
  if (isGarbage || result == FrameCheck::Result::Damaged) return hasFoundWhole ? Finding::Damaged : Finding::Suspicious;
  if (result == FrameCheck::Result::Unknown) return Finding::Unknown;
  hasFoundWhole = true;
  return Finding::Whole;
}

} // namespace orva::repair
