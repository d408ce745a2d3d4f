// The color description stands near the end of a set, so most of this only steps over fields. They are named as in
// section 7.3.2 of the two standards.
#include "companions/stream_parser/stream_parser.h"

#include "companions/stream_parser/h264_syntax.h"

namespace orva {
namespace {

// The usability information begins alike in both codecs.
StreamColor ReadUsability(BitReader& bits) {
  constexpr uint32_t ownAspect = 255;
  StreamColor color;
  if (!bits.Flag()) return color;
  if (bits.Flag() && bits.Bits(8) == ownAspect) bits.Bits(32);
  if (bits.Flag()) bits.Flag(); // overscan
  if (!bits.Flag()) return color;
  bits.Bits(3); // video_format
  color.isFullRange = bits.Flag();
  if (bits.Flag()) color.matrix = bits.Bits(24) & 0xFF; // behind primaries and transfer
  return color;
}

StreamColor ReadH264Set(BitReader& bits) {
  h264::ReadSequenceSet(bits);
  return ReadUsability(bits);
}

void SkipH265Profiles(BitReader& bits, uint32_t lowerLayers) {
  constexpr uint32_t profileBits = 88, levelBits = 8;
  bits.Bits(profileBits + levelBits);
  const uint32_t present = lowerLayers ? bits.Bits(16) : 0;
  for (uint32_t layer = 0; layer < lowerLayers; ++layer) {
    if (present >> (15 - 2 * layer) & 1) bits.Bits(profileBits);
    if (present >> (14 - 2 * layer) & 1) bits.Bits(levelBits);
  }
}

void SkipH265ScalingLists(BitReader& bits) {
  for (uint32_t size = 0; size < 4; ++size) {
    const uint32_t coefficients = (size ? 64 : 16) + (size > 1); // with the DC value
    for (uint32_t matrix = 0; matrix < (size == 3 ? 2 : 6); ++matrix) bits.SkipNumbers(bits.Flag() ? coefficients : 1);
  }
}

void SkipH265ReferenceSets(BitReader& bits) {
  uint32_t frames = 0; // how many the set before has
  for (uint32_t set = 0, sets = bits.Number(64); set < sets; ++set) {
    if (set && bits.Flag()) { // inter_ref_pic_set_prediction_flag
      bits.Flag();
      bits.Number();
      const uint32_t candidates = frames + 1;
      frames = 0;
      for (uint32_t i = 0; i < candidates; ++i) frames += bits.Flag() || bits.Flag();
    } else {
      frames = bits.Number(16);
      frames += bits.Number(16);
      for (uint32_t i = 0; i < frames; ++i) {
        bits.Number();
        bits.Flag();
      }
    }
  }
}

StreamColor ReadH265Set(BitReader& bits) {
  const uint32_t lowerLayers = bits.Bits(8) >> 1 & 7;
  SkipH265Profiles(bits, lowerLayers);
  bits.Number(15);
  if (bits.Number(3) == 3) bits.Flag(); // chroma_format_idc
  bits.SkipNumbers(2);                  // size
  if (bits.Flag()) bits.SkipNumbers(4); // conformance window
  bits.SkipNumbers(2);                  // bit depths
  const uint32_t orderBits = bits.Number(12) + 4;
  bits.SkipNumbers(3 * (bits.Flag() ? lowerLayers + 1 : 1)); // buffering
  bits.SkipNumbers(6);                                       // block sizes
  if (bits.Flag() && bits.Flag()) SkipH265ScalingLists(bits);
  bits.Bits(2);
  if (bits.Flag()) { // pcm_enabled_flag
    bits.Bits(8);
    bits.SkipNumbers(2);
    bits.Flag();
  }
  SkipH265ReferenceSets(bits);
  if (bits.Flag()) bits.Bits(bits.Number(32) * (orderBits + 1)); // long-term reference frames
  bits.Bits(2);
  return ReadUsability(bits);
}

} // namespace

std::optional<StreamColor> ParseVideoParams(Bytes stream) {
  for (Bytes unit = NextUnit(stream); !unit.empty(); unit = NextUnit(stream)) {
    // No unit that one codec commonly has begins like the other's set.
    const bool isH264 = (unit[0] & 0x9F) == 7, isH265 = unit.size() > 2 && unit[0] == 33 << 1 && unit[1] == 1;
    if (!isH264 && !isH265) continue;
    BitReader bits(unit.subspan(isH264 ? 1 : 2));
    const StreamColor color = isH264 ? ReadH264Set(bits) : ReadH265Set(bits);
    if (bits.IsValid()) return color;
  }
  return std::nullopt;
}

} // namespace orva
