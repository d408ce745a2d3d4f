#include "engine/syntax/h265_syntax.h"

#include <algorithm>
#include <bit>

namespace orva::h265 {
namespace {

constexpr uint32_t LargestSize = 1 << 14, MostReferences = 16, FarthestReference = 1 << 15;

// Returns how many bits a number below `count` has.
uint32_t BitsFor(size_t count) { return count > 1 ? uint32_t(std::bit_width(count - 1)) : 0; }

enum Profile : uint32_t { Main = 1, StillPicture = 3, RangeExtensions = 4 };

// Returns the profile.
uint32_t ReadProfiles(BitReader& bits, uint32_t lowerLayers) {
  constexpr uint32_t ProfileBits = 88, LevelBits = 8;
  const uint32_t profile = bits.Bits(8) & 31;
  bits.Bits(ProfileBits + LevelBits - 8);
  const uint32_t present = lowerLayers ? bits.Bits(16) : 0;
  for (uint32_t layer = 0; layer < lowerLayers; ++layer) {
    if (present >> (15 - 2 * layer) & 1) bits.Bits(ProfileBits);
    if (present >> (14 - 2 * layer) & 1) bits.Bits(LevelBits);
  }
  return profile;
}

// Extensions begin with a flag for each. Those for other layers change nothing in the first one.
bool HasTools(BitReader& bits) {
  constexpr uint32_t Range = 0x80, ScreenContent = 0x10;
  return bits.Flag() && bits.Bits(8) & (Range | ScreenContent);
}

void SkipScalingLists(BitReader& bits) {
  for (uint32_t size = 0; size < 4; ++size) {
    const uint32_t coefficients = (size ? 64 : 16) + (size > 1); // with the DC value
    for (uint32_t matrix = 0; matrix < (size == 3 ? 2 : 6); ++matrix) bits.SkipNumbers(bits.Flag() ? coefficients : 1);
  }
}

// A set may be given by what differs from an earlier one, moved by some frames.
ReferenceSet ReadPredictedSet(BitReader& bits, const std::vector<ReferenceSet>& earlier, bool isInSlice) {
  const size_t back = isInSlice ? bits.Number(uint32_t(earlier.size()) - 1) : 0;
  const int32_t sign = bits.Flag() ? -1 : 1, move = sign * int32_t(bits.Number(FarthestReference) + 1);
  ReferenceSet candidates = earlier[earlier.size() - 1 - back], set;
  for (Reference& candidate : candidates) candidate.distance += move;
  candidates.push_back({move});
  for (Reference& candidate : candidates) {
    candidate.isUsed = bits.Flag();
    const bool isKept = candidate.isUsed || bits.Flag();
    if (isKept && candidate.distance) set.push_back(candidate);
  }
  std::ranges::sort(set, {},
                    [](const Reference& frame) { return std::pair(frame.distance > 0, std::abs(frame.distance)); });
  return set;
}

ReferenceSet ReadReferenceSet(BitReader& bits, const std::vector<ReferenceSet>& earlier, bool isInSlice) {
  if (!earlier.empty() && bits.Flag()) return ReadPredictedSet(bits, earlier, isInSlice);
  const uint32_t counts[] = {bits.Number(MostReferences), bits.Number(MostReferences)};
  ReferenceSet set;
  for (const bool isLater : {false, true})
    for (int32_t i = 0, distance = 0; i < int32_t(counts[isLater]); ++i) {
      distance += int32_t(bits.Number(FarthestReference) + 1);
      set.push_back({isLater ? distance : -distance, bits.Flag()});
    }
  return set;
}

void ReadBlockSizes(BitReader& bits, SequenceSet& set) {
  set.smallestBlock = bits.Number(3) + 3;
  set.treeBlock = set.smallestBlock + bits.Number(3);
  set.smallestTransform = bits.Number(3) + 2;
  set.largestTransform = set.smallestTransform + bits.Number(3);
  set.interDepth = bits.Number(4);
  set.intraDepth = bits.Number(4);
}

bool AreBlockSizesValid(const SequenceSet& set) {
  constexpr uint32_t LargestTreeBlock = 6, LargestTransform = 5;
  const uint32_t mask = (1u << set.smallestBlock) - 1;
  return set.width && set.height && !(set.width & mask) && !(set.height & mask) && set.treeBlock <= LargestTreeBlock &&
         set.smallestTransform < set.smallestBlock && set.largestTransform <= LargestTransform;
}

void ReadPcm(BitReader& bits, SequenceSet& set) {
  set.hasPcm = bits.Flag();
  if (!set.hasPcm) return;
  for (uint32_t& depth : set.pcmDepths) depth = bits.Bits(4) + 1;
  set.smallestPcm = bits.Number(2) + 3;
  set.largestPcm = set.smallestPcm + bits.Number(2);
  bits.Flag();
}

void SkipWeights(BitReader& bits, const SliceHeader& slice, bool hasChroma) {
  bits.SkipNumbers(1 + hasChroma);
  for (const uint32_t size : slice.listSizes) {
    uint32_t luma = 0, chroma = 0;
    for (uint32_t i = 0; i < size; ++i) luma |= uint32_t(bits.Flag()) << i;
    for (uint32_t i = 0; i < size && hasChroma; ++i) chroma |= uint32_t(bits.Flag()) << i;
    bits.SkipNumbers(uint32_t(2 * std::popcount(luma) + 4 * std::popcount(chroma)));
  }
}

} // namespace

SequenceSet ReadSequenceSet(BitReader& bits) {
  constexpr uint32_t MostSets = 64, MostLongTerm = 32;
  SequenceSet set;
  set.lowerLayers = bits.Bits(8) >> 1 & 7;
  const uint32_t profile = ReadProfiles(bits, set.lowerLayers);
  set.isOfFirstVersion = profile >= Main && profile <= StillPicture;
  set.isPlain = set.isOfFirstVersion || profile == RangeExtensions;
  set.id = bits.Number(15);
  set.chroma = SequenceSet::Chroma(bits.Number(SequenceSet::Full));
  if (set.chroma == SequenceSet::Full) set.isPlain &= !bits.Flag(); // separate_colour_plane_flag
  set.width = bits.Number(LargestSize);
  set.height = bits.Number(LargestSize);
  if (bits.Flag()) bits.SkipNumbers(4); // conformance window
  for (uint32_t& depth : set.bitDepths) depth = bits.Number(8) + 8;
  set.orderBits = bits.Number(12) + 4;
  bits.SkipNumbers(3 * (bits.Flag() ? set.lowerLayers + 1 : 1)); // buffering
  ReadBlockSizes(bits, set);
  set.isPlain &= AreBlockSizesValid(set);
  if (bits.Flag() && bits.Flag()) SkipScalingLists(bits);
  set.hasUnevenParts = bits.Flag();
  set.hasSampleOffsets = bits.Flag();
  ReadPcm(bits, set);
  for (uint32_t count = bits.Number(MostSets); count && bits.IsValid(); --count)
    set.referenceSets.push_back(ReadReferenceSet(bits, set.referenceSets, /*isInSlice=*/false));
  set.hasLongTerm = bits.Flag();
  for (uint32_t count = set.hasLongTerm ? bits.Number(MostLongTerm) : 0; count; --count) {
    bits.Bits(set.orderBits);
    set.longTermUses.push_back(bits.Flag());
  }
  set.hasTemporalMotion = bits.Flag();
  bits.Flag();
  return set;
}

namespace {

void ReadTiles(BitReader& bits, PictureSet& set) {
  constexpr uint32_t MostTiles = 64;
  for (uint32_t& count : set.tiles) count = bits.Number(MostTiles - 1) + 1;
  if (!bits.Flag())
    for (int way : {0, 1})
      for (uint32_t i = 1; i < set.tiles[way]; ++i) set.tileSizes[way].push_back(bits.Number(LargestSize) + 1);
  bits.Flag();
}

PictureSet ReadPictureSet(BitReader& bits) {
  constexpr uint32_t MostSteps = 64;
  PictureSet set;
  set.sequence = bits.Number(15);
  set.hasDependentSlices = bits.Flag();
  set.hasOutputFlag = bits.Flag();
  set.extraBits = bits.Bits(3);
  set.hidesSigns = bits.Flag();
  set.choosesContexts = bits.Flag();
  for (uint32_t& size : set.listSizes) size = bits.Number(MostReferences - 1) + 1;
  set.quantizer = 26 + bits.SignedNumber(MostSteps);
  bits.Flag();
  set.skipsTransforms = bits.Flag();
  set.hasQuantizerSteps = bits.Flag();
  if (set.hasQuantizerSteps) set.quantizerStepDepth = bits.Number(3);
  bits.SkipNumbers(2);
  set.hasChromaOffsets = bits.Flag();
  for (bool& hasWeights : set.hasWeights) hasWeights = bits.Flag();
  set.hasLosslessBlocks = bits.Flag();
  set.hasTiles = bits.Flag();
  set.hasRowSync = bits.Flag();
  if (set.hasTiles) ReadTiles(bits, set);
  set.filtersAcrossSlices = bits.Flag();
  if (bits.Flag()) { // deblocking_filter_control_present_flag
    set.overridesFilter = bits.Flag();
    set.hasNoFilter = bits.Flag();
    if (!set.hasNoFilter) bits.SkipNumbers(2);
  }
  if (bits.Flag()) SkipScalingLists(bits);
  set.hasListChanges = bits.Flag();
  bits.Number();
  set.hasHeaderExtension = bits.Flag();
  set.hasTools = HasTools(bits);
  return set;
}

// ---- The usability information of a sequence set

void SkipBuffer(BitReader& bits, uint32_t lowerLayers) { // hrd_parameters
  constexpr uint32_t MostAlternatives = 32;
  const uint32_t kinds = uint32_t(bits.Flag()) + bits.Flag();
  const bool hasPartsOfFrames = kinds && bits.Flag();
  if (hasPartsOfFrames) bits.Bits(19);
  if (kinds) bits.Bits(hasPartsOfFrames ? 27 : 23);
  for (uint32_t layer = 0; layer <= lowerLayers && bits.IsValid(); ++layer) {
    const bool isRateFixed = bits.Flag() || bits.Flag();
    if (isRateFixed) bits.Number();
    const bool hasLowDelay = !isRateFixed && bits.Flag();
    const uint32_t alternatives = hasLowDelay ? 1 : bits.Number(MostAlternatives - 1) + 1;
    for (uint32_t i = 0; i < kinds * alternatives && bits.IsValid(); ++i) {
      bits.SkipNumbers(hasPartsOfFrames ? 4 : 2);
      bits.Flag();
    }
  }
}

void SkipUsability(BitReader& bits, uint32_t lowerLayers) { // vui_parameters
  constexpr uint32_t OwnAspect = 255;
  if (bits.Flag() && bits.Bits(8) == OwnAspect) bits.Bits(32);
  if (bits.Flag()) bits.Flag();                                  // overscan
  if (bits.Flag() && (bits.Bits(4), bits.Flag())) bits.Bits(24); // color
  if (bits.Flag()) bits.SkipNumbers(2);                          // places of chroma samples
  bits.Bits(3);
  if (bits.Flag()) bits.SkipNumbers(4); // default display window
  if (bits.Flag()) {                    // timing
    bits.Bits(64);
    if (bits.Flag()) bits.Number();
    if (bits.Flag()) SkipBuffer(bits, lowerLayers);
  }
  if (!bits.Flag()) return; // restrictions
  bits.Bits(3);
  bits.SkipNumbers(5);
}

} // namespace

void SliceParser::AddParameterSet(Bytes unit) {
  if (unit.size() < 3) return;
  BitReader bits(unit.subspan(2));
  if (TypeOf(unit) == SequenceSetUnit) {
    SequenceSet set = ReadSequenceSet(bits);
    if (!bits.IsValid()) return;
    if (!set.isOfFirstVersion) { // some cameras write these fields wrongly, and only the tools of later versions need
                                 // them
      if (bits.Flag()) SkipUsability(bits, set.lowerLayers);
      set.isPlain &= !HasTools(bits) && bits.IsValid();
    }
    sequences[set.id] = std::move(set);
    return;
  }
  const uint32_t id = bits.Number(63);
  PictureSet set = ReadPictureSet(bits);
  if (bits.IsValid()) pictures[id] = std::move(set);
}

void SliceParser::ReadReferences(BitReader& bits, uint32_t unitType, SliceHeader& slice) {
  const SequenceSet& sequence = Sequence(slice);
  usedReferences = 0;
  hasTemporalMotion = false;
  if (unitType == IdrWithLeading || unitType == IdrWithoutLeading) return;
  slice.order = bits.Bits(sequence.orderBits);
  slice.at.references = bits.Position();
  const std::vector<ReferenceSet>& sets = sequence.referenceSets;
  const bool isKnown = bits.Flag();
  const size_t number = isKnown ? bits.Bits(BitsFor(sets.size())) : 0;
  if (!isKnown)
    slice.references = ReadReferenceSet(bits, sets, /*isInSlice=*/true);
  else if (number < sets.size())
    slice.references = sets[number];
  slice.at.otherFields = bits.Position();
  usedReferences = uint32_t(std::ranges::count(slice.references, true, &Reference::isUsed));
  if (sequence.hasLongTerm) {
    const std::vector<bool>& uses = sequence.longTermUses;
    const uint32_t numbered = uses.empty() ? 0 : bits.Number(MostReferences), named = bits.Number(MostReferences);
    slice.hasLongTerm = numbered || named;
    for (uint32_t i = 0; i < numbered + named; ++i) {
      if (i < numbered) {
        const size_t use = bits.Bits(BitsFor(uses.size()));
        usedReferences += use < uses.size() && uses[use];
      } else {
        bits.Bits(sequence.orderBits);
        usedReferences += bits.Flag();
      }
      if (bits.Flag()) bits.Number();
    }
  }
  hasTemporalMotion = sequence.hasTemporalMotion && bits.Flag();
}

void SliceParser::ReadLists(BitReader& bits, SliceHeader& slice) const {
  const PictureSet& picture = Picture(slice);
  const uint32_t lists = slice.type == SliceHeader::B ? 2 : 1;
  const bool hasOwnSizes = bits.Flag();
  for (uint32_t list = 0; list < lists; ++list)
    slice.listSizes[list] = hasOwnSizes ? bits.Number(MostReferences - 1) + 1 : picture.listSizes[list];
  if (picture.hasListChanges && usedReferences > 1)
    for (uint32_t list = 0; list < lists; ++list) {
      const bool isChanged = bits.Flag();
      if (isChanged) bits.Bits(slice.listSizes[list] * BitsFor(usedReferences));
      slice.hasListChanges |= isChanged;
    }
  slice.hasNoSecondDifference = lists == 2 && bits.Flag();
  slice.hasOtherContexts = picture.choosesContexts && bits.Flag();
  if (hasTemporalMotion) {
    const bool isInSecond = lists == 2 && !bits.Flag();
    if (slice.listSizes[isInSecond] > 1) bits.Number(MostReferences - 1);
  }
  if (picture.hasWeights[lists - 1]) SkipWeights(bits, slice, Sequence(slice).chroma);
  slice.mergeCandidates = 5 - bits.Number(4);
}

void SliceParser::ReadFilter(BitReader& bits, const SliceHeader& slice) const {
  const PictureSet& picture = Picture(slice);
  bool hasNoFilter = picture.hasNoFilter;
  if (picture.overridesFilter && bits.Flag()) {
    hasNoFilter = bits.Flag();
    if (!hasNoFilter) bits.SkipNumbers(2);
  }
  if (picture.filtersAcrossSlices && (slice.hasOffsets[0] || slice.hasOffsets[1] || !hasNoFilter)) bits.Flag();
}

std::optional<SliceHeader> SliceParser::Read(Bytes unit) {
  if (unit.size() < 3) return std::nullopt;
  BitReader bits(unit.subspan(2));
  const uint32_t unitType = TypeOf(unit);
  const bool isFirst = bits.Flag();
  if (unitType >= FirstKeyFrame && unitType <= LastKeyFrame) bits.Flag();
  SliceHeader slice = {.picture = bits.Number(63), .isFirst = isFirst};
  if (!pictures.contains(slice.picture) || !sequences.contains(Picture(slice).sequence)) return std::nullopt;
  const PictureSet& picture = Picture(slice);
  const SequenceSet& sequence = Sequence(slice);
  if (!isFirst) {
    const auto blocks = [&](uint32_t size) { return (size + (1u << sequence.treeBlock) - 1) >> sequence.treeBlock; };
    const bool isDependent = picture.hasDependentSlices && bits.Flag();
    const uint32_t address = bits.Bits(BitsFor(size_t(blocks(sequence.width)) * blocks(sequence.height)));
    if (isDependent && !last) return std::nullopt;
    if (isDependent) slice = *last;
    slice.isFirst = false;
    slice.isDependent = isDependent;
    slice.address = address;
  }
  if (!slice.isDependent) {
    slice.firstAddress = slice.address;
    bits.Bits(picture.extraBits);
    slice.type = SliceHeader::Type(bits.Number(SliceHeader::I));
    if (picture.hasOutputFlag) bits.Flag();
    ReadReferences(bits, unitType, slice);
    if (sequence.hasSampleOffsets) {
      slice.hasOffsets[0] = bits.Flag();
      slice.hasOffsets[1] = sequence.chroma && bits.Flag();
    }
    if (slice.type != SliceHeader::I) ReadLists(bits, slice);
    slice.quantizer = picture.quantizer + bits.SignedNumber(100);
    if (picture.hasChromaOffsets) bits.SkipNumbers(2);
    ReadFilter(bits, slice);
  }
  if (picture.hasTiles || picture.hasRowSync)
    if (const uint32_t entries = bits.Number(LargestSize)) {
      const uint32_t width = bits.Number(31) + 1;
      for (uint32_t i = 0; i < entries && bits.IsValid(); ++i) bits.Bits(width);
    }
  if (picture.hasHeaderExtension) bits.Bits(8 * bits.Number(256));
  slice.at.alignment = bits.Position();
  slice.dataStart = bits.Position() / 8 + 1; // behind a bit that is 1, and the zeros up to the next byte
  if (!bits.IsValid()) return std::nullopt;
  if (!slice.isDependent) last = slice;
  return slice;
}

} // namespace orva::h265
