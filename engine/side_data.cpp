/*
 * Puts side data into a packet directly in front of its first coded frame data, and finds and
 * removes it there again. Codecs with start codes share one path, where the data is escaped so
 * that no start code appears in it; AV1 has its own, where sizes bound the units and the data
 * stays as it is. Writing and reading mirror each other: header, UUID, data and a closing byte
 * must be changed on both sides together.
 */
#include "engine/side_data.h"

#include "engine/api/color_space.h"

#include <algorithm>

namespace orva {
namespace {

// It has no zero byte, so it reads the same with and without emulation prevention.
constexpr uint8_t Uuid[] = {0x7B, 0x1E, 0xC4, 0x52, 0x9D, 0x36, 0x4F, 0xA1,
                            0xB8, 0x6C, 0x25, 0xE9, 0x43, 0xD7, 0x8A, 0x5F};
constexpr uint8_t ShortStartCode[] = {0, 0, 1};
constexpr uint8_t TrailingBits = 0x80;
constexpr uint8_t H264Sei[] = {6}, H265Sei[] = {39 << 1, 1}, UnregisteredUserData = 5;
constexpr uint8_t Av1PrivateMetadata = 6;
constexpr uint8_t MpegUserData = 0xB2, MpegLastSlice = 0xAF;

bool StartsWith(Bytes bytes, Bytes prefix) {
  return bytes.size() >= prefix.size() && std::ranges::equal(bytes.first(prefix.size()), prefix);
}

// ---- H.264, H.265 and MPEG-2

void AppendEscaped(std::vector<uint8_t>& out, Bytes bytes) {
  // The bytes 00 00 01 become 00 00 03 01. Counting may start at 0 since the byte written before,
  // the last of the UUID, isn't zero.
  int zeros = 0;
  for (const uint8_t byte : bytes) {
    if (zeros == 2 && byte <= 3) out.push_back(3), zeros = 0;
    out.push_back(byte);
    zeros = byte ? 0 : zeros + 1;
  }
}

void AppendUnescaped(std::vector<uint8_t>& out, Bytes bytes) {
  int zeros = 0;
  for (const uint8_t byte : bytes) {
    // A 3 behind two zeros was put in by AppendEscaped, since one of the data itself would have
    // got another 3 in front.
    if (zeros < 2 || byte != 3) out.push_back(byte);
    zeros = byte ? 0 : zeros + 1;
  }
}

bool IsSlice(uint32_t codec, Bytes unit) {
  if (codec == color::Mpg2) return unit[0] >= 1 && unit[0] <= MpegLastSlice;
  if (codec == color::H265) return (unit[0] >> 1 & 63) < 32;
  constexpr uint8_t slicePrefix = 14; // of layered streams: must stay next to its slice
  const uint8_t type = unit[0] & 31;
  return (type >= 1 && type <= 5) || type == slicePrefix;
}

Bytes UnitHeader(uint32_t codec) {
  static constexpr uint8_t h264[] = {H264Sei[0], UnregisteredUserData};
  static constexpr uint8_t h265[] = {H265Sei[0], H265Sei[1], UnregisteredUserData}, mpeg[] = {MpegUserData};
  return codec == color::H264 ? Bytes(h264) : codec == color::H265 ? Bytes(h265) : Bytes(mpeg);
}

// Ends with a start code, and goes behind the start code of the first slice: so it begins with whichever length of
// start code that place needs.
void AppendUnit(uint32_t codec, Bytes sideData, std::vector<uint8_t>& out) {
  Append(out, UnitHeader(codec));
  if (codec != color::Mpg2) {
    // The size counts the bytes before escaping. It is written as bytes of 255 and a rest: 300
    // bytes of side data and the 16 of the UUID make 316, which is 255 and 61. A rest of 0 is
    // written, too, as it ends the number.
    const size_t size = sizeof Uuid + sideData.size();
    out.insert(out.end(), size / 255, 255);
    out.push_back(uint8_t(size % 255));
  }
  Append(out, Uuid);
  AppendEscaped(out, sideData);
  // This byte also keeps zeros at the end of the side data from running into the start code behind
  // it. FindPayload takes it off again.
  out.push_back(TrailingBits);
  Append(out, ShortStartCode);
}

// Returns the escaped side data of a unit that is ours.
Bytes FindPayload(uint32_t codec, Bytes unit) {
  if (!StartsWith(unit, UnitHeader(codec))) return {};
  size_t at = UnitHeader(codec).size();
  // The size is only skipped, up to the first byte that isn't 255; the end of the unit tells where
  // the data ends.
  if (codec != color::Mpg2)
    while (at < unit.size() && unit[at++] == 255) {
    }
  // At least one byte must follow the UUID, or taking off the closing byte would cut into it.
  if (!StartsWith(unit.subspan(at), Uuid) || unit.size() == at + sizeof Uuid) return {};
  return unit.first(unit.size() - sizeof TrailingBits).subspan(at + sizeof Uuid);
}

Bytes ExtractUnit(uint32_t codec, Bytes packet, std::vector<uint8_t>& sideData) {
  // Our unit lies in front of the first slice, so the search stops there and never goes through
  // the picture's data.
  for (Bytes unit = NextUnit(packet); !unit.empty() && !IsSlice(codec, unit); unit = NextUnit(packet)) {
    const Bytes payload = FindPayload(codec, unit);
    if (payload.empty()) continue;
    const Bytes next = NextUnit(packet);
    if (next.empty()) break;
    AppendUnescaped(sideData, payload);
    // The range reaches from behind the start code of our unit to behind the next one, exactly
    // what AppendUnit has written. Without it, the original start code stands in front of the
    // slice again.
    return {unit.data(), next.data()};
  }
  return {};
}

// ---- AV1

void AppendObu(Bytes sideData, std::vector<uint8_t>& out) {
  out.push_back(av1::Metadata << 3 | av1::HasSize);
  // The size takes in the type byte, the UUID and the closing byte: 300 bytes of side data make 1
  // + 16 + 300 + 1 = 318.
  av1::AppendSize(out, sizeof Av1PrivateMetadata + sizeof Uuid + sideData.size() + sizeof TrailingBits);
  out.push_back(Av1PrivateMetadata);
  Append(out, Uuid);
  Append(out, sideData);
  out.push_back(TrailingBits);
}

Bytes ExtractObu(Bytes packet, std::vector<uint8_t>& sideData) {
  for (Bytes unit = av1::NextUnit(packet); !unit.empty(); unit = av1::NextUnit(packet)) {
    const Bytes payload = av1::Payload(unit);
    constexpr size_t prefix = sizeof Av1PrivateMetadata + sizeof Uuid;
    if (av1::Type(unit) != av1::Metadata || payload.size() <= prefix + sizeof TrailingBits) continue;
    if (payload[0] != Av1PrivateMetadata || !StartsWith(payload.subspan(1), Uuid)) continue;
    Append(sideData, payload.first(payload.size() - sizeof TrailingBits).subspan(prefix));
    return unit;
  }
  return {};
}

bool HasStartCodes(uint32_t codec) { return codec == color::H264 || codec == color::H265 || codec == color::Mpg2; }

// Returns where the coded frame begins, behind all headers, or null if the packet has none.
const uint8_t* FindFrameData(uint32_t codec, Bytes packet) {
  const bool isAv1 = codec == color::Av01;
  // For a codec that is neither AV1 nor one with start codes the loop doesn't run, and null makes
  // InsertSideData refuse the packet.
  while (isAv1 || HasStartCodes(codec)) {
    const Bytes unit = isAv1 ? av1::NextUnit(packet) : NextUnit(packet);
    if (unit.empty()) break;
    if (isAv1 ? av1::Type(unit) == av1::FrameHeader || av1::Type(unit) == av1::Frame : IsSlice(codec, unit))
      return unit.data();
  }
  return nullptr;
}

} // namespace

bool InsertSideData(uint32_t codec, Bytes packet, Bytes sideData, std::vector<uint8_t>& out) {
  const uint8_t* frame = FindFrameData(codec, packet);
  if (!frame || sideData.empty()) return false;
  // With start codes, `frame` points behind the one of the slice, which is therefore copied here
  // and serves our unit. `out` must not be the memory of `packet` or `sideData`, as both are still
  // read after this. When false is returned, it is untouched.
  out.assign(packet.data(), frame);
  if (codec == color::Av01)
    AppendObu(sideData, out);
  else
    AppendUnit(codec, sideData, out);
  out.insert(out.end(), frame, packet.data() + packet.size());
  return true;
}

Bytes ExtractSideData(uint32_t codec, Bytes packet, std::vector<uint8_t>& sideData) {
  sideData.clear();
  if (codec == color::Av01) return ExtractObu(packet, sideData);
  return HasStartCodes(codec) ? ExtractUnit(codec, packet, sideData) : Bytes();
}

} // namespace orva
