/*
 * Tells for frames in decode order whether the frames they refer to are there. AreThere takes the
 * parameter sets from a packet and checks one slice of each picture in it, whose full order count
 * OrderOf works out from an earlier one. The parser, `kept` and `lastOrder` carry over from call
 * to call, so leaving out a frame can change later results.
 */
#include "companions/engine/syntax/h265_references.h"

#include <algorithm>

namespace orva::h265 {

// The slices only have the low bits (section 8.3.1 of the standard).
int64_t References::OrderOf(const SliceHeader& slice, Bytes unit) {
  constexpr uint8_t FirstLeading = 6, LastLeading = 9, FirstReserved = 16;
  const uint8_t type = TypeOf(unit);
  const int64_t range = int64_t(1) << parser.Sequence(slice).orderBits, low = slice.order;
  const bool beginsAnew = type >= FirstKeyFrame && type <= IdrWithoutLeading;
  int64_t result = low;
  if (!beginsAnew) {
    // The result is the count with these low bits that is nearest to lastOrder. With 4 bits and
    // lastOrder 30, the low part is 14; a 1 then gives 17 and, as 13 >= 8, 33.
    const int64_t lastLow = lastOrder & (range - 1);
    result += lastOrder - lastLow;
    if (low < lastLow && lastLow - low >= range / 2) result += range;
    if (low > lastLow && low - lastLow > range / 2) result -= range;
  }
  // Frames that may be dropped don't become the base, or the counts would depend on whether they
  // were.
  const bool isOfLowestRate = (unit[1] & 7) == 1, isLeading = type >= FirstLeading && type <= LastLeading;
  const bool mayBeDropped = isLeading || (type < FirstReserved && type % 2 == 0);
  if (isOfLowestRate && !mayBeDropped) lastOrder = result;
  return result;
}

bool References::AreThere(Bytes frame) {
  orders.clear();
  bool areThere = true;
  for (Bytes unit = NextUnit(frame); !unit.empty(); unit = NextUnit(frame)) {
    const uint8_t type = TypeOf(unit);
    if (unit.size() < 3 || IsOfLaterLayer(unit)) continue;
    if (type == SequenceSetUnit || type == PictureSetUnit) parser.AddParameterSet(unit);
    // All slices of a picture name the same.
    constexpr uint8_t BeginsPicture = 0x80;
    if (type >= FirstSet || (!orders.empty() && !(unit[2] & BeginsPicture))) continue;
    const std::optional<SliceHeader> slice = parser.Read(unit);
    if (!slice) break;
    areThere &= AreThere(*slice, unit);
  }
  return areThere;
}

bool References::AreThere(const SliceHeader& slice, Bytes unit) {
  const uint8_t type = TypeOf(unit);
  const int64_t order = OrderOf(slice, unit);
  bool areThere = true;
  if (type >= FirstKeyFrame && type <= IdrWithoutLeading) { // It needs nothing, whatever is shown before it.
    kept.clear();
  } else {
    const bool isKeyFrame = type >= FirstKeyFrame;
    std::set<int64_t> named;
    for (const Reference& reference : slice.references) {
      const int64_t other = order + reference.distance;
      named.insert(other);
      // A reference that is named only for later frames may be missing, except at a key frame.
      areThere &= kept.contains(other) || std::ranges::count(orders, other) || (!reference.isUsed && !isKeyFrame);
    }
    if (!slice.hasLongTerm) std::erase_if(kept, [&](int64_t other) { return !named.contains(other); });
  }
  orders.push_back(order);
  return areThere;
}

} // namespace orva::h265
