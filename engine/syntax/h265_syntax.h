// Reads H.265 parameter sets and slice headers (section 7.3 of the standard), as far as the data of the slices depends
// on them. Sizes of blocks are powers of 2, and given as their exponent.
#pragma once

#include "engine/syntax/bit_reader.h"

#include <map>

namespace orva::h265 {

enum UnitType : uint8_t {
  FirstKeyFrame = 16,
  IdrWithLeading = 19,
  IdrWithoutLeading = 20,
  LastKeyFrame = 23,
  FirstSet = 32,
  SequenceSetUnit = 33,
  PictureSetUnit = 34
};
inline uint8_t TypeOf(Bytes unit) { return unit[0] >> 1 & 63; }
// This is for units of 2 bytes and more. Such layers have transparency, or the view of the other eye.
inline bool IsOfLaterLayer(Bytes unit) { return unit[0] & 1 || unit[1] >> 3; }

// These are the reference frames by their distance in the order of presentation, the earlier ones first, and of each
// kind the nearest.
struct Reference {
  int32_t distance = 0;
  bool isUsed = false; // by the frame itself, and not only by later ones
};
using ReferenceSet = std::vector<Reference>;

struct SequenceSet {
  enum Chroma : uint8_t { NoChroma, HalfSize, HalfWidth, Full }; // 4:0:0, 4:2:0, 4:2:2, 4:4:4
  uint32_t id = 0, lowerLayers = 0;
  bool isOfFirstVersion = false; // of the standard
  bool isPlain = false;          // with plausible sizes, and without the tools that extensions add
  Chroma chroma = HalfSize;
  uint32_t width = 0, height = 0, bitDepths[2] = {8, 8}, orderBits = 0;
  uint32_t smallestBlock = 3, treeBlock = 4, smallestTransform = 2, largestTransform = 5;
  uint32_t interDepth = 0, intraDepth = 0; // how often a transform block may be divided
  bool hasUnevenParts = false, hasSampleOffsets = false, hasTemporalMotion = false;
  bool hasPcm = false;
  uint32_t pcmDepths[2] = {}, smallestPcm = 0, largestPcm = 0;
  std::vector<ReferenceSet> referenceSets;
  bool hasLongTerm = false;
  std::vector<bool> longTermUses; // of the long-term frames that slices name by a number
};
SequenceSet ReadSequenceSet(BitReader& bits); // up to the usability information

struct PictureSet {
  uint32_t sequence = 0, extraBits = 0, listSizes[2] = {};
  int32_t quantizer = 0;
  bool hasDependentSlices = false, hasOutputFlag = false, hasChromaOffsets = false, hasWeights[2] = {}; // in P, in B
  bool hidesSigns = false, choosesContexts = false, skipsTransforms = false, hasLosslessBlocks = false;
  bool hasQuantizerSteps = false;
  uint32_t quantizerStepDepth = 0;
  bool hasTiles = false, hasRowSync = false;
  uint32_t tiles[2] = {1, 1};         // columns, rows
  std::vector<uint32_t> tileSizes[2]; // in tree blocks, without the last one; empty: all are alike
  bool filtersAcrossSlices = false, overridesFilter = false, hasNoFilter = false;
  bool hasListChanges = false, hasHeaderExtension = false;
  bool hasTools = false; // that extensions add
};

struct SliceHeader {
  enum Type : uint32_t { B, P, I };
  uint32_t picture = 0, address = 0, firstAddress = 0; // the latter is that of the slice which it continues
  bool isFirst = false, isDependent = false;
  Type type = I;
  uint32_t order = 0; // slice_pic_order_cnt_lsb
  ReferenceSet references = {};
  bool hasLongTerm = false;
  bool hasOffsets[2] = {}; // sample offsets of luma, of chroma
  uint32_t listSizes[2] = {}, mergeCandidates = 0;
  bool hasListChanges = false;
  bool hasNoSecondDifference = false; // mvd_l1_zero_flag
  bool hasOtherContexts = false;      // cabac_init_flag
  int32_t quantizer = 0;
  struct { // where these begin and end, in bits behind the unit's header
    size_t references, otherFields, alignment;
  } at = {};
  size_t dataStart = 0; // in bytes behind the unit's header, without the escapes
};

class SliceParser {
 public:
  void AddParameterSet(Bytes unit);
  // Reads any slice. Returns nothing when it is damaged, or belongs to no known set.
  std::optional<SliceHeader> Read(Bytes unit);

  const PictureSet& Picture(const SliceHeader& slice) const { return pictures.at(slice.picture); }
  const SequenceSet& Sequence(const SliceHeader& slice) const { return sequences.at(Picture(slice).sequence); }

 private:
  void ReadReferences(BitReader& bits, uint32_t unitType, SliceHeader& slice);
  void ReadLists(BitReader& bits, SliceHeader& slice) const;
  void ReadFilter(BitReader& bits, const SliceHeader& slice) const;

  std::map<uint32_t, SequenceSet> sequences;
  std::map<uint32_t, PictureSet> pictures;
  std::optional<SliceHeader> last; // that is not a dependent one
  uint32_t usedReferences = 0;
  bool hasTemporalMotion = false; // in this slice
};

} // namespace orva::h265
