/*
 * Works out the full order of pictures and checks that the frames their slices name are there.
 * AreThere reads a packet, takes in its parameter sets, fills orders and drops from kept what a
 * new picture no longer names. ForgetLost builds on that state, so it has to follow AreThere for
 * the same packet. Keep then adds orders to kept, against which the next packet is checked.
 */
#include "engine/syntax/h265_references.h"

#include "engine/syntax/unit_editor.h"

#include <algorithm>
#include <cstdlib>

namespace orva::h265 {

namespace {

// The lists of a slice may be shorter than what it names. The first begins with the frames that are shown earlier, the
// second with the later ones (section 8.3.4 of the standard).
bool IsInLists(const SliceHeader& slice, const Reference& reference) {
  const auto isEarlier = [](const Reference& other) { return other.distance < 0; };
  for (const bool isSecond : {false, true}) {
    uint32_t place = 0;
    for (const Reference& other : slice.references) {
      // place counts the used references that stand before this one in the list. Addresses give
      // the order within a kind, so reference has to be an element of slice.references. With used
      // distances -1, -2 and 1, the last has place 2 in the first list and 0 in the second.
      const bool comesFirst =
          isEarlier(other) == isEarlier(reference) ? &other < &reference : isEarlier(other) != isSecond;
      place += other.isUsed && comesFirst;
    }
    if (place < slice.listSizes[isSecond]) return true;
  }
  return slice.hasListChanges;
}

} // namespace

// The slices only have the low bits (section 8.3.1 of the standard).
int64_t References::OrderOf(const SliceHeader& slice, Bytes unit) {
  constexpr uint8_t FirstLeading = 6, LastLeading = 9, FirstReserved = 16;
  const uint8_t type = TypeOf(unit);
  const int64_t range = int64_t(1) << parser.Sequence(slice).orderBits, low = slice.order;
  const bool beginsAnew = type >= FirstKeyFrame && type <= IdrWithoutLeading;
  int64_t result = low;
  if (!beginsAnew) {
    const int64_t lastLow = lastOrder & (range - 1);
    // With 4 bits and a lastOrder of 30, whose low bits are 14, a slice with 2 starts as 18. The
    // low bits fell by 12, at least half the range, so they wrapped and the result is 34.
    result += lastOrder - lastLow;
    if (low < lastLow && lastLow - low >= range / 2) result += range;
    if (low > lastLow && low - lastLow > range / 2) result -= range;
  }
  const bool isOfLowestRate = (unit[1] & 7) == 1, isLeading = type >= FirstLeading && type <= LastLeading;
  const bool mayBeDropped = isLeading || (type < FirstReserved && type % 2 == 0);
  // Frames that may be dropped can't be the base, or the orders would depend on which of them
  // arrived.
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
    if (type >= FirstSet) continue;
    const std::optional<SliceHeader> slice = parser.Read(unit);
    if (!slice) break;
    // This also begins a picture whose first slice is lost, as the check below needs
    // orders.back().
    if (orders.empty() || slice->isFirst) BeginPicture(*slice, unit);
    const bool isIdr = type >= FirstKeyFrame && type <= IdrWithoutLeading;
    areThere &= isIdr || AreThere(*slice, type >= FirstKeyFrame); // An IDR frame needs nothing.
  }
  return areThere;
}

// All slices of a picture name the same.
void References::BeginPicture(const SliceHeader& slice, Bytes unit) {
  const uint8_t type = TypeOf(unit);
  const int64_t order = OrderOf(slice, unit);
  if (type >= FirstKeyFrame && type <= IdrWithoutLeading) { // whatever is shown before it
    kept.clear();
  } else if (!slice.hasLongTerm) {
    std::set<int64_t> named;
    // Unused references count as named too, since later pictures may need them. At order 8, the
    // distances -1 and -4 keep 7 and 4.
    for (const Reference& reference : slice.references) named.insert(order + reference.distance);
    std::erase_if(kept, [&](int64_t other) { return !named.contains(other); });
  }
  orders.push_back(order);
}

bool References::AreThere(const SliceHeader& slice, bool isKeyFrame) const {
  return std::ranges::all_of(slice.references, [&](const Reference& reference) {
    const int64_t order = orders.back() + reference.distance;
    const bool isNeeded = isKeyFrame || (reference.isUsed && IsInLists(slice, reference));
    return !isNeeded || IsThere(order);
  });
}

// A second field may refer to the first, which is just in orders until Keep is called.
bool References::IsThere(int64_t order) const { return kept.contains(order) || std::ranges::count(orders, order) > 0; }

// Writes the slice with a reference picture set of its own.
void References::AppendSlice(Bytes unit, const SliceHeader& slice, bool hasSets, std::vector<uint8_t>& out) {
  constexpr size_t HeaderBytes = 2;
  Append(out, StartCode);
  Append(out, unit.first(HeaderBytes));
  UnitEditor editor(unit, HeaderBytes, out);
  editor.CopyTo(slice.at.references);
  editor.Write(0, hasSets ? 2 : 1); // none of the sequence's sets, nor predicted from one
  const auto isEarlier = [](const Reference& reference) { return reference.distance < 0; };
  const auto earlier = uint32_t(std::ranges::count_if(slice.references, isEarlier));
  editor.WriteNumber(earlier);
  editor.WriteNumber(uint32_t(slice.references.size()) - earlier);
  int32_t last = 0;
  for (const Reference& reference : slice.references) {
    // Steps are written less one, from the nearest outwards in each direction: -1, -3 and 2 become
    // 0, 1 and 1. Two equal distances would wrap around.
    if (isEarlier(reference) != (last < 0)) last = 0;
    editor.WriteNumber(uint32_t(std::abs(reference.distance - last)) - 1);
    editor.Write(reference.isUsed, 1);
    last = reference.distance;
  }
  editor.SkipTo(slice.at.otherFields);
  editor.CopyTo(slice.at.alignment);
  // The new set may shift the bits, so the padding is made anew and the data begins at a whole
  // byte.
  editor.Write(1, 1);
  editor.SkipTo(8 * slice.dataStart);
  editor.CopyAlignedData(/*filler=*/0);
}

void References::ForgetLost(std::vector<uint8_t>& frame) {
  std::vector<uint8_t> changed;
  size_t picture = 0;
  bool isChanged = false;
  Bytes rest = frame;
  for (Bytes unit = NextUnit(rest); !unit.empty(); unit = NextUnit(rest)) {
    const bool isSlice = unit.size() > 2 && !IsOfLaterLayer(unit) && TypeOf(unit) < FirstSet;
    std::optional<SliceHeader> slice = isSlice ? parser.Read(unit) : std::nullopt;
    if (slice && slice->isFirst) ++picture;
    // Dependent slices have no set of their own, and list changes hold indexes that fewer
    // references would shift.
    const bool canChange = slice && !slice->isDependent && !parser.Picture(*slice).hasListChanges &&
                           TypeOf(unit) < FirstKeyFrame && picture && picture <= orders.size();
    const auto isLost = [&](const Reference& reference) { return !IsThere(orders[picture - 1] + reference.distance); };
    if (canChange && std::erase_if(slice->references, isLost)) {
      AppendSlice(unit, *slice, !parser.Sequence(*slice).referenceSets.empty(), changed);
      isChanged = true;
    } else {
      AppendUnit(changed, unit);
    }
  }
  // unit and rest point into frame, so it is replaced after the loop.
  if (isChanged) frame = std::move(changed);
}

} // namespace orva::h265
