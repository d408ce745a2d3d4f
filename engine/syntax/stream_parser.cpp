// The color description stands near the end of a set, so most of this only steps over fields. They are named as in
// section 7.3.2 of the two standards.
#include "engine/syntax/stream_parser.h"

#include "engine/api/color_space.h"
#include "engine/stream_times.h"
#include "engine/syntax/h264_syntax.h"
#include "engine/syntax/h265_syntax.h"

namespace orva {
namespace {

// The usability information begins alike in both codecs. Returns false where there is none.
bool ReadUsability(BitReader& bits, StreamColor& color) {
  constexpr uint32_t ownAspect = 255;
  if (!bits.Flag()) return false;
  if (bits.Flag() && bits.Bits(8) == ownAspect) bits.Bits(32);
  if (bits.Flag()) bits.Flag(); // overscan
  if (!bits.Flag()) return true;
  bits.Bits(3); // video_format
  color.isFullRange = bits.Flag();
  if (bits.Flag()) color.matrix = bits.Bits(24) & 0xFF; // behind primaries and transfer
  return true;
}

void SkipBufferModel(BitReader& bits) {
  constexpr uint32_t MostSchedules = 32;
  const uint32_t schedules = bits.Number(MostSchedules - 1) + 1;
  bits.Bits(8); // scales
  for (uint32_t i = 0; i < schedules; ++i) {
    bits.SkipNumbers(2);
    bits.Flag();
  }
  bits.Bits(20); // lengths
}

// Reads the rest of the usability information.
uint32_t ReadReorderedFrames(BitReader& bits) {
  if (bits.Flag()) bits.SkipNumbers(2); // places of chroma samples
  if (bits.Flag()) bits.Bits(65);       // timing
  bool hasBufferModel = false;
  for (int kind = 0; kind < 2; ++kind) {
    if (!bits.Flag()) continue;
    SkipBufferModel(bits);
    hasBufferModel = true;
  }
  if (hasBufferModel) bits.Flag();
  bits.Flag();
  if (!bits.Flag()) return 0; // bitstream_restriction_flag
  bits.Flag();
  bits.SkipNumbers(4);
  return bits.Number(MostReordered);
}

} // namespace

std::optional<StreamColor> ParseVideoParams(Bytes stream) {
  for (Bytes unit = NextUnit(stream); !unit.empty(); unit = NextUnit(stream)) {
    // No unit that one codec commonly has begins like the other's set.
    const bool isH264 = (unit[0] & 0x9F) == 7, isH265 = unit.size() > 2 && unit[0] == 33 << 1 && unit[1] == 1;
    if (!isH264 && !isH265) continue;
    BitReader bits(unit.subspan(isH264 ? 1 : 2));
    isH264 ? void(h264::ReadSequenceSet(bits)) : void(h265::ReadSequenceSet(bits));
    StreamColor color;
    ReadUsability(bits, color);
    if (bits.IsValid()) return color;
  }
  return std::nullopt;
}

int FindReorderDepth(uint32_t codec, Bytes parameterSets) {
  if (codec != color::H264 && codec != color::H265) return 0;
  for (Bytes unit = NextUnit(parameterSets); !unit.empty(); unit = NextUnit(parameterSets)) {
    const bool isH264 = codec == color::H264 && h264::TypeOf(unit) == h264::SequenceSetUnit;
    const bool isH265 = codec == color::H265 && unit.size() > 2 && unit[0] == 33 << 1;
    if (!isH264 && !isH265) continue;
    BitReader bits(unit.subspan(isH264 ? 1 : 2));
    StreamColor ignored;
    uint32_t depth = 0;
    if (isH265)
      depth = h265::ReadSequenceSet(bits);
    else if (h264::ReadSequenceSet(bits); ReadUsability(bits, ignored))
      depth = ReadReorderedFrames(bits);
    if (bits.IsValid()) return int(depth);
  }
  return 0;
}

bool IsH264BFrame(Bytes frame) {
  constexpr uint32_t SliceTypes = 5, BSlice = 1;
  for (Bytes unit = NextUnit(frame); !unit.empty(); unit = NextUnit(frame)) {
    if (h264::TypeOf(unit) != h264::SliceUnit) continue;
    BitReader bits(unit.subspan(1));
    bits.SkipNumbers(1); // first_mb_in_slice
    return bits.Number() % SliceTypes == BSlice && bits.IsValid();
  }
  return false;
}

std::optional<MpegPlace> FindMpegPlace(Bytes frame) {
  constexpr uint8_t Group = 0xB8, Picture = 0;
  constexpr size_t HeaderBytes = 6; // up to the number, which has ten bits
  MpegPlace place;
  for (size_t i = 0; i + HeaderBytes <= frame.size(); ++i) {
    if (frame[i] || frame[i + 1] || frame[i + 2] != 1) continue;
    place.beginsGroup |= frame[i + 3] == Group;
    if (frame[i + 3] != Picture) continue;
    place.number = uint32_t(frame[i + 4] << 2 | frame[i + 5] >> 6);
    return place;
  }
  return std::nullopt;
}

} // namespace orva
