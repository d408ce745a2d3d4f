// Reads H.264 parameter sets and slice headers (section 7.3 of the standard), as far as they number and refer to
// frames.
#pragma once

#include "companions/engine/syntax/bit_reader.h"

#include <map>

namespace orva::h264 {

enum UnitType : uint8_t {
  SliceUnit = 1,
  IdrUnit = 5,
  MessageUnit = 6,
  SequenceSetUnit = 7,
  PictureSetUnit = 8,
  DelimiterUnit = 9
};
inline uint8_t TypeOf(Bytes unit) { return unit[0] & 31; }

struct SequenceSet {
  enum Chroma : uint32_t { NoChroma, HalfSize, HalfWidth, Full }; // 4:0:0, 4:2:0, 4:2:2, 4:4:4
  uint32_t id = 0, frameNumberBits = 0, orderType = 0, referenceFrames = 0;
  uint32_t orderBits = 0; // 0: the order follows from the frame numbers
  bool hasChroma = true, hasSeparatePlanes = false, mayHaveFields = false;
  uint32_t chromaFormat = HalfSize, bitDepths[2] = {8, 8};
  bool mayHaveGaps = false;         // frame numbers may be left out on purpose
  uint32_t width = 0, height = 0;   // in macroblocks
  bool mixesFields = false;         // a frame may have pairs of macroblocks for its fields
  bool hasLargeDirectParts = false; // direct_8x8_inference_flag

  // If not, its chroma is coded as luma is, or there is none.
  bool HasSmallChroma() const { return chromaFormat == HalfSize || chromaFormat == HalfWidth; }
};
SequenceSet ReadSequenceSet(BitReader& bits); // up to the usability information

struct PictureSet {
  uint32_t sequence = 0, listSizes[2] = {};
  bool isCabac = false, hasBottomOrder = false, hasFilterControl = false, hasRedundantCount = false;
  bool hasLargeTransforms = false; // transform_8x8_mode_flag
  int32_t quantizer = 0;
  bool hasWeights[2] = {}; // in P slices, in B slices
};

// An operation is a change to a reference list, or a marking of the reference frames, with its first argument.
struct Operation {
  uint32_t code, value;
};
enum ListChange : uint32_t { StepBack = 0, StepForward = 1, EndOfChanges = 3 };
enum Marking : uint32_t { EndOfMarkings = 0, ReleaseShortTerm = 1, LimitLongTerm = 4, ReleaseAll = 5 };

struct SliceHeader {
  SequenceSet sequence;
  bool isCabac = false, isReference = false, isField = false, isMarkingAdaptive = false;
  bool hasLargeTransforms = false, isRedundant = false;
  bool hasTemporalPrediction = false; // of B-frames: their parts may refer to what those of another frame refer to
  uint32_t firstMacroblock = 0;       // Those of a pair follow each other.
  uint32_t contextTable = 0;          // of CABAC: 0 for I slices, or cabac_init_idc and 1
  int32_t quantizer = 0;
  uint32_t frameNumber = 0, orderCount = 0; // frame_num, pic_order_cnt_lsb
  int32_t bottomOrderDelta = 0;
  uint32_t lists = 0, listSizes[2] = {}; // no list in an I slice, one in a P slice, two in a B slice
  std::vector<Operation> listChanges[2] = {}, markings = {};
  struct { // where these begin, in bits behind the unit's first byte
    size_t frameNumber, order, listChanges, weights, markings, rest, data;
  } at = {};

  bool HasPairs() const { return sequence.mixesFields && !isField; } // of macroblocks, for fields or halves
};

// Returns how many reference frames it takes from this one on until the picture is whole, if nothing older is there: 0
// for a usual key frame.
uint32_t ReadRecoveryCount(Bytes packet);

// A frame may be coded as two fields, each in a picture of its own.
struct Field {
  uint32_t frameNumber = 0;
  bool isBottom = false;
};

class SliceParser {
 public:
  void AddParameterSet(Bytes unit);
  // Reads a SliceUnit or an IdrUnit. Returns nothing when it is damaged, and for slice groups, switching slices and
  // order type 1.
  std::optional<SliceHeader> Read(Bytes unit) const;
  std::optional<Field> ReadField(Bytes unit) const; // also from an IdrUnit; nothing for a slice of a whole frame

 private:
  std::map<uint32_t, SequenceSet> sequences;
  std::map<uint32_t, PictureSet> pictures;
};

} // namespace orva::h264
