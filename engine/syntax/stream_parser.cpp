// The color description stands near the end of a set, so most of this only steps over fields. They are named as in
// section 7.3.2 of the two standards.
#include "engine/syntax/stream_parser.h"

#include "engine/syntax/h264_syntax.h"
#include "engine/syntax/h265_syntax.h"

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

StreamColor ReadH265Set(BitReader& bits) {
  h265::SkipSequenceSet(bits);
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
