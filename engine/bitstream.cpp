/*
 * Splits compressed packets into units and answers questions from their first bytes: whether a
 * packet is a key frame, which parameter sets it carries, to which layer it belongs. The unit
 * readers shorten the view that they are given, so callers loop until an empty unit comes back.
 * H.264 and H.265 are cut at start codes, AV1 by size fields. Units are views into the caller's
 * buffer and last no longer than it.
 */
#include "engine/bitstream.h"

#include "engine/api/aac_core.h"
#include "engine/api/codec.h"
#include "engine/api/color_space.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace orva {
namespace {

enum class UnitKind { Other, Slice, KeyFrameSlice, ParameterSet };

UnitKind KindOfH264(uint8_t type) {
  switch (type) {
    case 1:
      return UnitKind::Slice;
    case 5:
      return UnitKind::KeyFrameSlice;
    case 7:
    case 8:
      return UnitKind::ParameterSet;
    default:
      return UnitKind::Other;
  }
}

UnitKind KindOfH265(uint8_t type) {
  if (type < 16) return UnitKind::Slice;
  // Decoding can start at types 16 to 23, which include CRA (21) as well as IDR (19 and 20).
  if (type < 24) return UnitKind::KeyFrameSlice;
  return type >= 32 && type <= 34 ? UnitKind::ParameterSet : UnitKind::Other;
}

// The unit must not be empty. In H.264, 0x67 & 31 is 7, an SPS; in H.265, 0x40 >> 1 is 32, a VPS.
UnitKind KindOf(uint32_t codec, Bytes unit) {
  return codec == color::H265 ? KindOfH265(unit[0] >> 1 & 63) : KindOfH264(unit[0] & 31);
}

bool HasUnits(uint32_t codec) { return codec == color::H264 || codec == color::H265; }

// Finds 00 00 01 at or behind `from` by its last byte, which is the rarest in compressed data.
size_t FindStartCode(Bytes bytes, size_t from) {
  for (size_t i = from + 2; i < bytes.size(); ++i) {
    const void* one = std::memchr(&bytes[i], 1, bytes.size() - i);
    if (!one) break;
    i = size_t(static_cast<const uint8_t*>(one) - bytes.data());
    // Starting at from + 2 keeps both reads inside the range. For 00 00 00 01 the result is 1, so
    // the extra zero is left to the unit before.
    if (!bytes[i - 1] && !bytes[i - 2]) return i - 2;
  }
  return bytes.size();
}

// This is as NextUnit, but of a slice it returns only the first byte, and nothing after it: finding its end would read
// the whole frame.
Bytes NextUnitUpToSlice(uint32_t codec, Bytes& rest) {
  const size_t header = FindStartCode(rest, 0) + 3;
  // In H.265 a first byte of 0 is already a slice type. Two zeros are therefore no header here,
  // but an empty unit or padding, which NextUnit skips.
  const UnitKind kind = header + 1 < rest.size() && (rest[header] || rest[header + 1])
                            ? KindOf(codec, rest.subspan(header))
                            : UnitKind::Other;
  if (kind != UnitKind::Slice && kind != UnitKind::KeyFrameSlice) return NextUnit(rest);
  // The emptied `rest` makes the caller's next call return an empty unit, which ends its loop.
  return std::exchange(rest, {}).subspan(header, 1);
}

// In MPEG-2 the sequence header and its extension stand before the first group or picture header.
Bytes FindMpegSequence(Bytes packet) {
  constexpr uint8_t sequence = 0xB3, group = 0xB8, pictureHeader = 0;
  size_t start = packet.size();
  for (size_t i = 0; i + 3 < packet.size(); ++i) {
    if (packet[i] || packet[i + 1] || packet[i + 2] != 1) continue;
    const uint8_t code = packet[i + 3];
    if (code == sequence) start = std::min(start, i);
    // Without a sequence header before this point, `start` is still the packet's size, and the
    // result is empty.
    if (code == group || code == pictureHeader) return start < i ? packet.subspan(start, i - start) : Bytes();
  }
  return packet.subspan(start);
}

Bytes FindSequenceHeader(uint32_t codec, Bytes packet) {
  if (codec == color::Mpg2) return FindMpegSequence(packet);
  for (Bytes unit = av1::NextUnit(packet); !unit.empty(); unit = av1::NextUnit(packet))
    if (av1::Type(unit) == av1::SequenceHeader) return unit;
  return {};
}

} // namespace

Bytes NextUnit(Bytes& rest) {
  while (true) {
    const size_t start = FindStartCode(rest, 0);
    if (start == rest.size()) return rest = {};
    const size_t end = FindStartCode(rest, start + 3);
    // In 00 00 00 01 67 42 00 00 00 01 68 the start codes are found at 1 and 7, which gives 67 42
    // 00. The last zero belongs to the longer start code and is trimmed below.
    Bytes unit = rest.subspan(start + 3, end - start - 3);
    rest = rest.subspan(end);
    while (!unit.empty() && !unit.back()) unit = unit.first(unit.size() - 1);
    if (!unit.empty()) return unit;
  }
}

std::optional<size_t> av1::ReadSize(Bytes& rest) {
  size_t size = 0;
  for (int shift = 0; shift < 56 && !rest.empty(); shift += 7) {
    const uint8_t byte = rest[0];
    rest = rest.subspan(1);
    size |= size_t(byte & 127) << shift;
    // The lowest seven bits come first: AC 02 is 44 + (2 << 7) = 300. `rest` has moved on even
    // when the size is refused.
    if (!(byte & 128)) return size <= rest.size() ? std::optional(size) : std::nullopt;
  }
  return std::nullopt;
}

void av1::AppendSize(std::vector<uint8_t>& out, size_t size) {
  for (; size > 127; size >>= 7) out.push_back(uint8_t(size | 128));
  out.push_back(uint8_t(size));
}

Bytes av1::NextUnit(Bytes& rest) {
  if (rest.empty() || rest.size() < HeaderBytes(rest)) return rest = {};
  if (!(rest[0] & HasSize)) return std::exchange(rest, {});
  Bytes payload = rest.subspan(HeaderBytes(rest));
  const std::optional<size_t> size = ReadSize(payload);
  if (!size) return rest = {};
  // `payload` now begins behind the size field. With 20 bytes left, a one-byte header and a
  // one-byte size of 11, this is 20 - 18 + 11 = 13.
  const Bytes unit = rest.first(rest.size() - payload.size() + *size);
  rest = rest.subspan(unit.size());
  return unit;
}

Bytes av1::Payload(Bytes unit) {
  Bytes payload = unit.subspan(HeaderBytes(unit));
  // ReadSize is called for its side effect too: it moves `payload` past the size field.
  return !(unit[0] & HasSize) || ReadSize(payload) ? payload : Bytes();
}

bool av1::HasWholeUnits(Bytes packet) {
  constexpr uint8_t Forbidden = 0x80;
  // Units that are read are subtracted, so a cut unit or a set forbidden bit leaves a remainder.
  // An empty packet counts as whole.
  size_t missing = packet.size();
  for (Bytes unit = NextUnit(packet); !unit.empty() && !(unit[0] & Forbidden); unit = NextUnit(packet))
    missing -= unit.size();
  return !missing;
}

bool IsKeyFrame(uint32_t codec, Bytes packet) {
  if (!HasUnits(codec)) return !FindSequenceHeader(codec, packet).empty();
  for (Bytes unit; !(unit = NextUnitUpToSlice(codec, packet)).empty();) {
    const UnitKind kind = KindOf(codec, unit);
    if (kind == UnitKind::KeyFrameSlice) return true;
    if (kind == UnitKind::Slice) return false;
  }
  return false;
}

bool FindParameterSets(uint32_t codec, Bytes packet, std::vector<uint8_t>& out) {
  // `packet` must not be a view of `out`, which is overwritten from here on.
  out.clear();
  if (!HasUnits(codec)) {
    Append(out, FindSequenceHeader(codec, packet));
    return !out.empty();
  }
  for (Bytes unit; !(unit = NextUnitUpToSlice(codec, packet)).empty();) {
    const UnitKind kind = KindOf(codec, unit);
    if (kind == UnitKind::Slice || kind == UnitKind::KeyFrameSlice) break;
    if (kind == UnitKind::ParameterSet) AppendUnit(out, unit);
  }
  return !out.empty();
}

bool AreComplete(uint32_t codec, Bytes sets) {
  constexpr uint8_t H264Sps = 7, H265Sps = 33;
  if (codec != color::H264 && codec != color::H265) return !sets.empty();
  for (Bytes unit = NextUnit(sets); !unit.empty(); unit = NextUnit(sets))
    if (codec == color::H264 ? (unit[0] & 31) == H264Sps : (unit[0] >> 1 & 63) == H265Sps) return true;
  return false;
}

bool HasParameterSets(uint32_t codec, Bytes packet) {
  std::vector<uint8_t> sets;
  return FindParameterSets(codec, packet, sets) && AreComplete(codec, sets);
}

// In both codecs a slice tells it by its first bit.
bool HasFirstSlice(uint32_t codec, Bytes frame) {
  constexpr uint8_t H264Slice = 1, H264KeySlice = 5, FirstH265Other = 32;
  for (Bytes unit = NextUnit(frame); !unit.empty(); unit = NextUnit(frame)) {
    const bool isH265 = codec == color::H265;
    const uint8_t type = isH265 ? unit[0] >> 1 & 63 : unit[0] & 31;
    const size_t header = isH265 ? 2 : 1;
    // An H.264 slice among H.265 units would be misread: 0x21 is type 1 there, but 16 here.
    const bool isH264Slice = unit[0] & 1; // what H.265 has there is 0
    if (isH265 ? type < FirstH265Other && !isH264Slice : type == H264Slice || type == H264KeySlice)
      return unit.size() > header && unit[header] & 0x80;
  }
  return false;
}

int FindLayer(Bytes packet) {
  constexpr uint8_t prefix = 14, extension = 20; // units with three more bytes of header, the layer in the last
  for (Bytes unit = NextUnit(packet); !unit.empty(); unit = NextUnit(packet)) {
    const uint8_t type = unit[0] & 31;
    // The top three bits are the temporal layer, so 0x47 gives 2. A prefix unit precedes its slice
    // and is thus seen before the slice can return 0.
    if ((type == prefix || type == extension) && unit.size() >= 4 && unit[1] & 128) return unit[3] >> 5;
    if (type == 1 || type == 5) return 0;
  }
  return -1;
}

bool LUMSDK_CODEC_GET_LAYER_ID(const uint8_t* buffer, uint32_t size, uint32_t* layer) {
  const int found = buffer ? FindLayer({buffer, size}) : -1;
  if (found >= 0) *layer = uint32_t(found);
  return found >= 0;
}

Bytes StripAdtsHeader(Bytes frame) {
  // The mask leaves out the MPEG version and the checksum flag, which may have either value.
  if (frame.size() < AdtsHeaderBytes || frame[0] != 0xFF || (frame[1] & 0xF6) != 0xF0) return frame;
  // The 13 bits of length include the header: 80 2E 7F gives 0 + 368 + 3 = 371.
  const size_t bytes = size_t(frame[3] & 3) << 11 | size_t(frame[4]) << 3 | frame[5] >> 5;
  const size_t header = frame[1] & 1 ? AdtsHeaderBytes : AdtsHeaderBytes + 2; // with a checksum
  // Raw AAC may begin like a header by chance, so the length must match as well. Several ADTS
  // frames in one buffer are returned unchanged.
  return bytes == frame.size() && bytes >= header ? frame.subspan(header) : frame;
}

std::array<uint8_t, 2> MakeAacHeader(uint32_t sampleRate, uint32_t channels) {
  const std::optional<AacCore> core = AacCore::Make(AacCore::LowComplexity, sampleRate, channels);
  if (!core) return {};
  const std::vector<uint8_t> header = core->Configuration({channels, 16, sampleRate});
  return {header[0], header[1]};
}

} // namespace orva
