/*
 * Walks through a sequence parameter set field by field, as the place of a field depends on what
 * the ones before it hold. ReadSequenceSet leaves the reader at the usability information, where
 * its caller goes on, and the helpers step over the parts that vary in length. One field misread
 * would shift the rest, so the callers check IsValid at the end.
 */
#include "engine/syntax/h265_syntax.h"

#include <algorithm>

namespace orva::h265 {
namespace {

constexpr uint32_t LargestSize = 1 << 14;

void SkipProfiles(BitReader& bits, uint32_t lowerLayers) {
  constexpr uint32_t ProfileBits = 88, LevelBits = 8;
  bits.Bits(ProfileBits + LevelBits);
  const uint32_t present = lowerLayers ? bits.Bits(16) : 0;
  for (uint32_t layer = 0; layer < lowerLayers; ++layer) {
    // There are two flags for each layer, from the top bit down: layer 0 has bits 15 and 14, layer
    // 1 has 13 and 12.
    if (present >> (15 - 2 * layer) & 1) bits.Bits(ProfileBits);
    if (present >> (14 - 2 * layer) & 1) bits.Bits(LevelBits);
  }
}

void SkipScalingLists(BitReader& bits) {
  for (uint32_t size = 0; size < 4; ++size) {
    const uint32_t coefficients = (size ? 64 : 16) + (size > 1); // with the DC value
    for (uint32_t matrix = 0; matrix < (size == 3 ? 2 : 6); ++matrix) bits.SkipNumbers(bits.Flag() ? coefficients : 1);
  }
}

// These are the distances of reference frames in the order of presentation, the earlier ones first, and of each kind
// the nearest. A set may be given by what differs from the one before it, moved by some frames.
using ReferenceSet = std::vector<int32_t>;

ReferenceSet ReadReferenceSet(BitReader& bits, const ReferenceSet* before) {
  constexpr uint32_t MostReferences = 16, FarthestReference = 1 << 15;
  ReferenceSet set;
  if (before && bits.Flag()) {
    const int32_t sign = bits.Flag() ? -1 : 1, move = sign * int32_t(bits.Number(FarthestReference) + 1);
    ReferenceSet candidates = *before;
    for (int32_t& distance : candidates) distance += move;
    // The frame that the set before belongs to is a candidate as well, and its flags come last.
    // From -1 and -3, moved by -1, come -2, -4 and -1; if all are kept, they are sorted to -1, -2
    // and -4.
    candidates.push_back(move);
    for (const int32_t distance : candidates) {
      // The second flag is in the stream only if the first is clear. The flags are also read for a
      // distance of 0, which is the frame itself and never a reference.
      const bool isKept = bits.Flag() || bits.Flag();
      if (isKept && distance) set.push_back(distance);
    }
    std::ranges::sort(set, {}, [](int32_t distance) { return std::pair(distance > 0, std::abs(distance)); });
    return set;
  }
  const uint32_t counts[] = {bits.Number(MostReferences), bits.Number(MostReferences)};
  for (const bool isLater : {false, true})
    for (int32_t i = 0, distance = 0; i < int32_t(counts[isLater]); ++i) {
      distance += int32_t(bits.Number(FarthestReference) + 1);
      set.push_back(isLater ? distance : -distance);
      bits.Flag();
    }
  return set;
}

} // namespace

uint32_t ReadSequenceSet(BitReader& bits) {
  constexpr uint32_t MostSets = 64, MostLongTerm = 32, MostDepth = 8, Chroma444 = 3;
  const uint32_t lowerLayers = bits.Bits(8) >> 1 & 7;
  SkipProfiles(bits, lowerLayers);
  bits.Number(15);                                      // its number
  if (bits.Number(Chroma444) == Chroma444) bits.Flag(); // separate_colour_plane_flag
  for (int side = 0; side < 2; ++side) bits.Number(LargestSize);
  if (bits.Flag()) bits.SkipNumbers(4); // conformance window
  for (int plane = 0; plane < 2; ++plane) bits.Number(MostDepth);
  const uint32_t orderBits = bits.Number(12) + 4;
  // The lower layers come first, so what is read below belongs to the highest.
  if (bits.Flag()) bits.SkipNumbers(3 * lowerLayers);
  bits.Number(); // size of the buffer
  const uint32_t reordered = bits.Number();
  bits.Number();       // latency
  bits.SkipNumbers(6); // sizes of blocks
  if (bits.Flag() && bits.Flag()) SkipScalingLists(bits);
  bits.Bits(2);
  if (bits.Flag()) { // pcm_enabled_flag
    bits.Bits(8);
    bits.SkipNumbers(2);
    bits.Flag();
  }
  ReferenceSet last;
  // A set may build on the one before it, so just the last is kept.
  for (uint32_t count = bits.Number(MostSets), done = 0; done < count && bits.IsValid(); ++done)
    last = ReadReferenceSet(bits, done ? &last : nullptr);
  const uint32_t longTerm = bits.Flag() ? bits.Number(MostLongTerm) : 0;
  for (uint32_t i = 0; i < longTerm; ++i) bits.Bits(orderBits + 1);
  bits.Bits(2);
  return reordered;
}

} // namespace orva::h265
