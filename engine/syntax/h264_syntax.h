// Reads H.264 parameter sets and slice headers (section 7.3 of the standard), as far as they number and refer to
// frames.
#pragma once

#include "engine/syntax/bit_reader.h"

#include <map>

namespace orva::h264 {

enum UnitType : uint8_t { SliceUnit = 1, IdrUnit = 5, SequenceSetUnit = 7, PictureSetUnit = 8, DelimiterUnit = 9 };
inline uint8_t TypeOf(Bytes unit) { return unit[0] & 31; }

struct SequenceSet {
  uint32_t id = 0, frameNumberBits = 0, orderType = 0, referenceFrames = 0;
  uint32_t orderBits = 0; // 0: the order follows from the frame numbers
  bool hasChroma = true, hasSeparatePlanes = false, mayHaveFields = false;
};
SequenceSet ReadSequenceSet(BitReader& bits); // up to the usability information

struct PictureSet {
  uint32_t sequence = 0, listSizes[2] = {};
  bool isCabac = false, hasBottomOrder = false, hasFilterControl = false, hasRedundantCount = false;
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
  uint32_t frameNumber = 0, orderCount = 0; // frame_num, pic_order_cnt_lsb
  int32_t bottomOrderDelta = 0;
  uint32_t lists = 0, listSizes[2] = {}; // no list in an I slice, one in a P slice, two in a B slice
  std::vector<Operation> listChanges[2] = {}, markings = {};
  struct { // where these begin, in bits behind the unit's first byte
    size_t frameNumber, order, listChanges, weights, markings, rest, data;
  } at = {};
};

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
