/*
 * Turns H.264 parameter sets into two maps keyed by id, and reads slice headers with their help. A
 * slice names a picture set, which names a sequence set, so AddParameterSet must have stored both
 * before Read or ReadField can return anything. The reader walks the bits strictly in stream
 * order, so values of no interest are still consumed to keep the later ones aligned. Damage is not
 * tested after each value but once at the end with IsValid, before a set is stored or a result
 * returned.
 */
#include "engine/syntax/h264_syntax.h"

namespace orva::h264 {
namespace {

constexpr uint32_t MostReferences = 32, MostMarkings = 66, LargestSize = 1024, MostSteps = 128;

void ReadSampleFormat(BitReader& bits, SequenceSet& set) {
  const uint32_t chromaFormat = bits.Number(3);
  const bool is444 = chromaFormat == 3;
  set.hasSeparatePlanes = is444 && bits.Flag();
  // Separately coded planes are each coded like a picture without chroma, so SkipWeights must not
  // expect chroma weights for them.
  set.hasChroma = chromaFormat && !set.hasSeparatePlanes;
  bits.SkipNumbers(2); // bit depths
  bits.Flag();
  if (!bits.Flag()) return; // seq_scaling_matrix_present_flag
  for (int list = 0; list < (is444 ? 12 : 8); ++list) {
    if (!bits.Flag()) continue;
    // A scale of 0 ends a list early, since the remaining entries are then not in the stream. From
    // the start value 8, a first difference of -8 gives 0 and just one number is read.
    for (int i = 0, scale = 8; i < (list < 6 ? 16 : 64) && scale; ++i) scale = (scale + bits.SignedNumber(128)) & 255;
  }
}

std::vector<Operation> ReadListChanges(BitReader& bits) {
  std::vector<Operation> changes;
  if (!bits.Flag()) return changes;
  // The end code has to be consumed even after 32 changes, hence <=. The bound also stops a stream
  // that keeps sending changes without an end code.
  for (uint32_t code; changes.size() <= MostReferences && (code = bits.Number(EndOfChanges)) != EndOfChanges;)
    changes.push_back({code, bits.Number()});
  return changes;
}

void SkipWeights(BitReader& bits, const SliceHeader& slice) {
  bits.SkipNumbers(1 + slice.sequence.hasChroma);
  // In a P slice the second size is still 0, so the sum covers the first list alone.
  for (uint32_t i = 0; i < slice.listSizes[0] + slice.listSizes[1]; ++i) {
    if (bits.Flag()) bits.SkipNumbers(2);
    if (slice.sequence.hasChroma && bits.Flag()) bits.SkipNumbers(4);
  }
}

void ReadMarkings(BitReader& bits, SliceHeader& slice, bool isIdr) {
  constexpr uint32_t MakeLongTerm = 3, BecomeLongTerm = 6, LastCode = 6;
  if (isIdr) {
    bits.Flag(); // no_output_of_prior_pics_flag
    // The single flag of an IDR picture is stored as if it were a marking operation with argument
    // 0, while isMarkingAdaptive stays false.
    if (bits.Flag()) slice.markings.push_back({BecomeLongTerm, 0});
    return;
  }
  slice.isMarkingAdaptive = bits.Flag();
  for (uint32_t code;
       slice.isMarkingAdaptive && slice.markings.size() < MostMarkings && (code = bits.Number(LastCode));) {
    // ReleaseAll has no argument in the stream. MakeLongTerm has two, of which the first is kept
    // and the second just consumed below.
    slice.markings.push_back({code, code == ReleaseAll ? 0 : bits.Number()});
    if (code == MakeLongTerm) bits.Number();
  }
}

void ReadOrder(BitReader& bits, const PictureSet& picture, SliceHeader& slice) {
  constexpr uint32_t Farthest = 1 << 20;
  slice.at.order = bits.Position();
  slice.orderCount = bits.Bits(slice.sequence.orderBits);
  // With order type 2, orderBits is 0 and the header holds neither the count nor the difference.
  if (slice.sequence.orderBits && picture.hasBottomOrder && !slice.isField)
    slice.bottomOrderDelta = bits.SignedNumber(Farthest);
}

void ReadReferences(BitReader& bits, const PictureSet& picture, SliceHeader& slice, bool isIdr) {
  if (slice.lists == 2) bits.Flag(); // direct_spatial_mv_pred_flag
  const bool hasOwnSizes = slice.lists && bits.Flag();
  for (uint32_t list = 0; list < slice.lists; ++list)
    slice.listSizes[list] = hasOwnSizes ? bits.Number(MostReferences - 1) + 1 : picture.listSizes[list];
  slice.at.listChanges = bits.Position();
  for (uint32_t list = 0; list < slice.lists; ++list) slice.listChanges[list] = ReadListChanges(bits);
  slice.at.weights = bits.Position();
  if (slice.lists && picture.hasWeights[slice.lists - 1]) SkipWeights(bits, slice);
  slice.at.markings = bits.Position();
  if (slice.isReference) ReadMarkings(bits, slice, isIdr);
  slice.at.rest = bits.Position();
}

} // namespace

SequenceSet ReadSequenceSet(BitReader& bits) {
  constexpr uint32_t baseline = 66, main = 77, extended = 88; // always 8 bits 4:2:0
  SequenceSet set;
  const uint32_t profile = bits.Bits(8);
  bits.Bits(16); // constraints, level
  set.id = bits.Number(31);
  if (profile != baseline && profile != main && profile != extended) ReadSampleFormat(bits, set);
  // The stream holds the width less 4, so the limit of 12 allows 4 to 16 bits.
  set.frameNumberBits = bits.Number(12) + 4;
  set.orderType = bits.Number(2);
  if (set.orderType == 0) set.orderBits = bits.Number(12) + 4;
  if (set.orderType == 1) {
    bits.Flag();
    bits.SkipNumbers(2);
    // The inner call reads how many numbers follow, the outer one skips that many.
    bits.SkipNumbers(bits.Number(255));
  }
  set.referenceFrames = bits.Number(16);
  bits.Flag(); // gaps_in_frame_num_value_allowed_flag
  for (int side = 0; side < 2; ++side) bits.Number(LargestSize - 1);
  set.mayHaveFields = !bits.Flag();
  if (set.mayHaveFields) bits.Flag();   // mb_adaptive_frame_field_flag
  bits.Flag();                          // direct_8x8_inference_flag
  if (bits.Flag()) bits.SkipNumbers(4); // cropping
  return set;
}

void SliceParser::AddParameterSet(Bytes unit) {
  BitReader bits(unit.subspan(1));
  if (TypeOf(unit) == SequenceSetUnit) {
    const SequenceSet set = ReadSequenceSet(bits);
    // A damaged set leaves an earlier one of the same id in place.
    if (bits.IsValid()) sequences[set.id] = set;
    return;
  }
  const uint32_t id = bits.Number(255);
  PictureSet set;
  set.sequence = bits.Number(31);
  set.isCabac = bits.Flag();
  set.hasBottomOrder = bits.Flag();
  bits.Number(0); // slice groups
  for (uint32_t& size : set.listSizes) size = bits.Number(MostReferences - 1) + 1;
  set.hasWeights[0] = bits.Flag();
  // Of the two-bit values, 1 alone puts a table of weights into the slice header.
  set.hasWeights[1] = bits.Bits(2) == 1;
  bits.SkipNumbers(3); // quantizers
  set.hasFilterControl = bits.Flag();
  bits.Flag(); // constrained_intra_pred_flag
  set.hasRedundantCount = bits.Flag();
  if (bits.IsValid()) pictures[id] = set;
}

std::optional<Field> SliceParser::ReadField(Bytes unit) const {
  BitReader bits(unit.subspan(1));
  bits.SkipNumbers(2); // first_mb_in_slice, slice_type
  const auto picture = pictures.find(bits.Number(255));
  // An unknown picture set and an unknown sequence set both end up as sequences.end(), so one test
  // below covers them.
  const auto sequence = picture == pictures.end() ? sequences.end() : sequences.find(picture->second.sequence);
  if (sequence == sequences.end() || !sequence->second.mayHaveFields) return std::nullopt;
  if (sequence->second.hasSeparatePlanes) bits.Bits(2);
  Field field = {.frameNumber = bits.Bits(sequence->second.frameNumberBits)};
  const bool isField = bits.Flag();
  field.isBottom = isField && bits.Flag();
  return isField && bits.IsValid() ? std::optional(field) : std::nullopt;
}

std::optional<SliceHeader> SliceParser::Read(Bytes unit) const {
  constexpr uint32_t ListsOfType[] = {1, 2, 0}; // P, B, I
  BitReader bits(unit.subspan(1));
  const bool isIdr = TypeOf(unit) == IdrUnit;
  bits.Number(); // first_mb_in_slice
  const uint32_t type = bits.Number(9) % 5;
  const auto picture = pictures.find(bits.Number(255));
  if (type >= std::size(ListsOfType) || picture == pictures.end()) return std::nullopt;
  const PictureSet& set = picture->second;
  const auto sequence = sequences.find(set.sequence);
  // Order type 1 would put other values where ReadOrder looks for the order count.
  if (sequence == sequences.end() || sequence->second.orderType == 1) return std::nullopt;

  SliceHeader slice = {.sequence = sequence->second, .isCabac = set.isCabac};
  // The two bits above the unit type tell whether the picture is used for reference: 0x65 gives 3,
  // 0x01 gives 0.
  slice.isReference = unit[0] >> 5;
  slice.lists = ListsOfType[type];
  if (slice.sequence.hasSeparatePlanes) bits.Bits(2);
  slice.at.frameNumber = bits.Position();
  slice.frameNumber = bits.Bits(slice.sequence.frameNumberBits);
  slice.isField = slice.sequence.mayHaveFields && bits.Flag();
  if (slice.isField) bits.Flag();
  if (isIdr) bits.Number(); // idr_pic_id
  ReadOrder(bits, set, slice);
  if (set.hasRedundantCount) bits.Number();
  ReadReferences(bits, set, slice, isIdr);
  if (set.isCabac && slice.lists) bits.Number(2);                       // cabac_init_idc
  bits.SignedNumber(MostSteps);                                         // slice_qp_delta
  if (set.hasFilterControl && bits.Number(2) != 1) bits.SkipNumbers(2); // deblocking
  slice.at.data = bits.Position();
  return bits.IsValid() ? std::optional(std::move(slice)) : std::nullopt;
}

} // namespace orva::h264
