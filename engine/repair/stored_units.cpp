/*
 * Judges a stored unit by its first bytes behind the length. Combinations that don't fit, such as
 * a parameter set of H.264 that isn't marked as a reference, give None instead of a guess. Up to
 * three bytes behind the length are read, so `stored` must have at least these.
 */
#include "engine/repair/stored_units.h"

#include <algorithm>
#include <utility>

namespace orva::repair {
namespace {

// Encoders use one picture parameter set, number 0.
bool BeginsH264Frame(Bytes slice) {
  // Each pair is a mask and the bits expected under it: first macroblock 0, slice type and
  // parameter set 0, as Exp-Golomb codes. 0x9A is 1 00110 1, which reads as 0, 5 and 0.
  constexpr std::pair<uint8_t, uint8_t> shortForms[] = {
      {0xE0, 0xE0}, {0xF8, 0xA8}, {0xF8, 0xB8}, {0xFE, 0x9A}, {0xFE, 0x9E}};
  // Slice type 7 fills up the byte, so parameter set 0 is the first bit of the next one.
  constexpr uint8_t AllIntra = 0x88;
  return (slice[0] == AllIntra && slice[1] & 0x80) ||
         std::ranges::any_of(shortForms, [&](const auto& form) { return (slice[0] & form.first) == form.second; });
}

} // namespace

UnitKind KindOfUnit(uint32_t codec, Bytes stored) {
  const Bytes unit = stored.subspan(UnitLengthBytes);
  if (unit[0] & 0x80) return UnitKind::None;
  if (codec == color::H264) {
    const int type = unit[0] & 31;
    const bool isReference = unit[0] >> 5;
    if (((type == 7 || type == 8) && isReference) || ((type == 6 || type == 9) && !isReference))
      return UnitKind::Prefix;
    if (type != 1 && !(type == 5 && isReference)) return UnitKind::None;
    return !(unit[1] & 0x80)                  ? UnitKind::LaterSlice
           : BeginsH264Frame(unit.subspan(1)) ? UnitKind::FirstSlice
                                              : UnitKind::None;
  }
  const int type = unit[0] >> 1;
  if (unit[0] & 1 || unit[1] < 1 || unit[1] > 4) return UnitKind::None; // the base layer, and its temporal id
  if ((type >= 32 && type <= 35) || type == 39) return UnitKind::Prefix;
  if (type > 21 || (type > 9 && type < 16)) return UnitKind::None;
  return unit[2] & 0x80 ? UnitKind::FirstSlice : UnitKind::LaterSlice;
}

} // namespace orva::repair
