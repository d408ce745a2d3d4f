/*
 * Reads the syntax elements of macroblocks from the CABAC data of an H.264 slice, to follow it to
 * its end without making a picture. What later contexts depend on is returned or kept in the
 * macroblock; other values are read and dropped. Contexts adapt with each decision, so elements
 * have to be asked for in the order of the standard: one decision too many, or with a wrong
 * context, spoils those behind it. Numbers that run too long set isDamaged, which stays set.
 */
#include "companions/engine/syntax/cabac.h"
#include "companions/engine/syntax/frame_check.h"
#include "companions/engine/syntax/h264_contexts.h"
#include "companions/engine/syntax/h264_macroblock.h"

namespace orva::h264 {
namespace {

// The contexts of a syntax element follow each other from here on (table 9-34 of the standard).
enum ContextStart : uint32_t {
  IntraType = 3,
  SkippedInP = 11,
  TypeInP = 14,
  IntraTypeInP = 17,
  QuarterTypeInP = 21,
  SkippedInB = 24,
  TypeInB = 27,
  IntraTypeInB = 32,
  QuarterTypeInB = 36,
  DifferenceX = 40,
  DifferenceY = 47,
  Reference = 54,
  Step = 60,
  ChromaModes = 64,
  IsLikelyMode = 68,
  OtherMode = 69,
  FieldPair = 70,
  LumaPattern = 73,
  ChromaPattern = 77,
  IsCoded = 85,
  LargeTransform = 399,
  // The contexts 85 to 104 serve five kinds of blocks, four each. A sixth kind would run into 105,
  // the first of `significant`, so large blocks get four entries behind the table.
  LargeIsCoded = ContextCount // and begins as the smaller ones do
};

// These are by the kind of a block, and the first two for frames and fields.
constexpr uint32_t significant[2][6] = {{105, 120, 134, 149, 152, 402}, {277, 292, 306, 321, 324, 436}};
constexpr uint32_t last[2][6] = {{166, 181, 195, 210, 213, 417}, {338, 353, 367, 382, 385, 451}};
constexpr uint32_t levels[6] = {227, 237, 247, 257, 266, 426};

// In large transforms several coefficients share a context.
constexpr uint8_t sharedSignificant[2][63] = {
    {0, 1, 2,  3,  4,  5,  5, 4, 4, 3, 3,  4,  4, 4, 5, 5,  4,  4,  4,  4, 3, 3,  6,  7, 7,  7,  8,  9,  10, 9,  8, 7,
     7, 6, 11, 12, 13, 11, 6, 7, 8, 9, 14, 10, 9, 8, 6, 11, 12, 13, 11, 6, 9, 14, 10, 9, 11, 12, 13, 11, 14, 10, 12},
    {0,  1,  1,  2,  2,  3,  3,  4,  5,  6,  7,  7,  7, 8,  4,  5,  6,  9,  10, 10, 8,
     11, 12, 11, 9,  9,  10, 10, 8,  11, 12, 11, 9,  9, 10, 10, 8,  11, 12, 11, 9,  9,
     10, 10, 8,  13, 13, 9,  9,  10, 10, 8,  13, 13, 9, 9,  10, 10, 14, 14, 14, 14, 14}};
// Shared places reach 14 above and 8 here. For frames that makes 402 + 14 = 416, just before
// `last` at 417, and 417 + 8 = 425, just before `levels` at 426.
constexpr uint8_t sharedLast[63] = {0, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 2, 2, 2, 2, 2,
                                    2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 3, 3, 3, 3, 3, 3, 3, 3, 4, 4,
                                    4, 4, 4, 4, 4, 4, 5, 5, 5, 5, 6, 6, 6, 6, 7, 7, 7, 7, 8, 8, 8};

class CabacReader final : public ElementReader {
 public:
  CabacReader(const SliceHeader& slice, Bytes data) : ElementReader(slice.sequence), lists(slice.lists) {
    constexpr uint32_t SmallIsCoded = IsCoded + 4 * uint32_t(BlockKind::Luma);
    for (uint32_t i = 0; i < ContextCount; ++i) {
      const int8_t(&initial)[2] = initialContexts[slice.contextTable][i];
      contexts[i] = {initial[0], initial[1], slice.quantizer};
    }
    // This has to come before the copies for the chroma planes, or theirs would lack these four.
    std::copy_n(&contexts[SmallIsCoded], 4, &contexts[LargeIsCoded]);
    if (chroma == SequenceSet::Full) chromaContexts[0] = chromaContexts[1] = contexts;
    cabac.Begin(data);
  }

  bool IsSkipped() override {
    const auto isOther = [](const Macroblock* block) { return block && block->kind != Macroblock::Kind::Skipped; };
    // Slices without lists are intra slices. They have no such element, so nothing may be read.
    const bool isSkipped = lists && Decide((lists == 1 ? SkippedInP : SkippedInB) + isOther(left) + isOther(above));
    // The context of the next quantizer step asks whether the macroblock decoded before it had
    // one.
    if (isSkipped) hadStep = false;
    return isSkipped;
  }
  bool IsAtEnd(bool) override { return cabac.Terminate(); }
  bool IsDamaged() const override { return isDamaged || cabac.IsPastEnd(); }
  bool EndsWell() const override { return cabac.HasEndMark() && MayFollowEnd(cabac.Rest()); }

  bool HasFields(uint32_t neighbours) override { return Decide(FieldPair + neighbours); }
  uint32_t Type() override;
  uint32_t QuarterType() override;
  void SkipPcm(uint32_t bits) override {
    const Bytes rest = cabac.Rest();
    // PCM samples lie as plain bytes behind the end mark that Intra has met: 3072 bits are 384
    // bytes. Decoding begins anew behind them, but the contexts keep their state.
    isDamaged |= !cabac.HasEndMark() || bits / 8 > rest.size();
    if (!isDamaged) cabac.Begin(rest.subspan(bits / 8));
    hadStep = false;
  }
  bool HasLargeTransform() override {
    return Decide(LargeTransform + (left && left->hasLargeTransform) + (above && above->hasLargeTransform));
  }
  void IntraMode() override {
    if (Decide(IsLikelyMode)) return;
    // The mode chooses no later context, but its three bits must be read to stay in step.
    for (int bit = 0; bit < 3; ++bit) Decide(OtherMode);
  }
  uint8_t ChromaMode() override {
    if (!Decide(ChromaModes + (left && left->chromaMode) + (above && above->chromaMode))) return 0;
    // The decisions 0, 10, 110 and 111 give the modes 0 to 3.
    return Decide(ChromaModes + 3) ? uint8_t(2 + Decide(ChromaModes + 3)) : uint8_t(1);
  }
  uint32_t ReferenceIndex(uint32_t list, uint32_t cell) override;
  std::array<uint8_t, 2> Difference(uint32_t list, uint32_t cell) override;
  void CodedPattern() override;
  void QuantizerStep(bool isThere) override;
  void Block(BlockKind kind, uint32_t cell) override;

 private:
  bool Decide(uint32_t context) { return cabac.Decide(contexts[context]); }
  uint32_t LongNumber(uint32_t order);
  uint32_t Intra(uint32_t start, uint32_t firstContext, bool isInIntraSlice);
  uint8_t DifferenceAlong(uint32_t start, uint32_t neighbours);
  using Contexts = std::array<Cabac::Context, ContextCount + 4>;
  bool IsBlockCoded(BlockKind kind, uint32_t cell, Contexts& own);
  uint32_t CountCoefficients(BlockKind kind, Contexts& own);

  const uint32_t lists;
  Cabac cabac;
  Contexts contexts;
  Contexts chromaContexts[2]; // for planes that are coded as luma is
  bool hadStep = false, isDamaged = false;
};

// Returns an Exp-Golomb number of this order.
uint32_t CabacReader::LongNumber(uint32_t order) {
  // Each leading one adds a power of two and makes the rest a bit longer. With order 3, the bits
  // 1, 0, 0101 give 8 + 5 = 13. The limit ends the loop on broken data and keeps the sum within 32
  // bits.
  constexpr uint32_t Longest = 24;
  uint32_t value = 0;
  while (order < Longest && cabac.Bypass()) value += 1u << order++;
  isDamaged |= order == Longest;
  return value + cabac.Bypass(order);
}

uint32_t CabacReader::Intra(uint32_t start, uint32_t firstContext, bool isInIntraSlice) {
  constexpr uint32_t Pcm = 25;
  if (!Decide(start + firstContext)) return 0;
  if (cabac.Terminate()) return Pcm;
  if (isInIntraSlice) start += 2;
  // The types 1 to 24 are sums: 12 for luma coefficients, 4 or 8 for chroma and 0 to 3 for the
  // prediction. The decisions 1, 10, 10 give 1 + 12 + 4 + 2 = 19. Intra slices have contexts of
  // their own for some decisions that share one elsewhere.
  uint32_t type = 1 + 12 * Decide(start + 1);
  if (Decide(start + 2)) type += 4 + 4 * Decide(start + 2 + isInIntraSlice);
  type += 2 * Decide(start + 3 + isInIntraSlice);
  return type + Decide(start + 3 + 2 * isInIntraSlice);
}

uint32_t CabacReader::Type() {
  using Kind = Macroblock::Kind;
  const auto count = [&](auto isOther) {
    return uint32_t(left && isOther(left->kind)) + (above && isOther(above->kind));
  };
  if (!lists) return Intra(IntraType, count([](Kind kind) { return kind != Kind::Intra; }), true);
  if (lists == 1) {
    constexpr uint32_t FirstIntra = 5;
    if (Decide(TypeInP)) return FirstIntra + Intra(IntraTypeInP, 0, false);
    // The decisions 00, 01, 10 and 11 give the types 0, 3, 2 and 1. TypeInP + 3 is context 17, the
    // same as IntraTypeInP, so both uses adapt it.
    return Decide(TypeInP + 1) ? 2 - Decide(TypeInP + 3) : 3 * Decide(TypeInP + 2);
  }
  constexpr uint32_t FirstIntra = 23;
  // The comparison rests on the order of the kinds in the enumeration.
  if (!Decide(TypeInB + count([](Kind kind) { return kind > Kind::Direct; }))) return 0;
  if (!Decide(TypeInB + 3)) return 1 + Decide(TypeInB + 5);
  uint32_t bits = Decide(TypeInB + 4);
  for (int i = 0; i < 3; ++i) bits = bits << 1 | Decide(TypeInB + 5);
  // Four bits tell most types: 0 to 7 are the types 3 to 10, 13 is intra, 14 and 15 are 11 and 22.
  // From 8 to 12 a fifth bit follows and gives 12 to 21, as in 12 * 2 + 1 - 4 = 21.
  if (bits < 8) return bits + 3;
  if (bits == 13) return FirstIntra + Intra(IntraTypeInB, 0, false);
  if (bits > 13) return bits == 14 ? 11 : 22;
  return (bits << 1 | Decide(TypeInB + 5)) - 4;
}

uint32_t CabacReader::QuarterType() {
  if (lists == 1) {
    if (Decide(QuarterTypeInP)) return 0;
    // Behind the first 0, the decisions 0, 11 and 10 give the types 1, 2 and 3.
    return !Decide(QuarterTypeInP + 1) ? 1 : 3 - Decide(QuarterTypeInP + 2);
  }
  const auto bit = [&] { return uint32_t(Decide(QuarterTypeInB + 3)); };
  if (!Decide(QuarterTypeInB)) return 0;
  if (!Decide(QuarterTypeInB + 1)) return 1 + bit();
  uint32_t type = 3;
  if (Decide(QuarterTypeInB + 2)) {
    // After 111, another 1 leaves the types 11 and 12, and a 0 leaves 7 to 10. So 1110 and then 10
    // give 3 + 4 + 2 = 9.
    if (bit()) return 11 + bit();
    type += 4;
  }
  type += 2 * bit();
  return type + bit();
}

uint32_t CabacReader::ReferenceIndex(uint32_t list, uint32_t cell) {
  constexpr uint32_t Most = 32;
  // A reference frame has two reference fields.
  const auto isLater = [&](Cell cell) {
    if (!cell.block) return false;
    // To a frame macroblock, index 1 of a neighbour in fields still means the first frame, so
    // other bits are asked.
    const bool countsFields = cell.block->isField && !now->isField;
    return ((countsFields ? cell.block->farReferences : cell.block->laterReferences)[list] >> cell.index & 1) != 0;
  };
  uint32_t context = isLater(LeftOf(cell)) + 2 * isLater(Above(cell)), index = 0;
  // The first decision has a context from 0 to 3 by its neighbours, the second has 4, and all
  // others have 5. An index of 2 is read as 1, 1, 0.
  for (; index < Most && Decide(Reference + context); ++index) context = context / 4 + 4;
  isDamaged |= index == Most;
  return index;
}

uint8_t CabacReader::DifferenceAlong(uint32_t start, uint32_t neighbours) {
  constexpr uint32_t Decided = 9, Farthest = 70;
  // Sums up to 2, up to 32 and above have a context each.
  if (!Decide(start + (neighbours > 2) + (neighbours > 32))) return 0;
  uint32_t difference = 1;
  while (difference < Decided && Decide(start + std::min(difference + 2, 6u))) ++difference;
  // Nine is as far as single decisions go; 12 is these nine and a long number of 3.
  if (difference == Decided) difference += LongNumber(3);
  cabac.Bypass();
  // The sign was read and dropped. The limit changes no later context: even halved for a field, 70
  // leaves 35, which is above 32 already.
  return uint8_t(std::min(difference, Farthest));
}

std::array<uint8_t, 2> CabacReader::Difference(uint32_t list, uint32_t cell) {
  const auto differenceOf = [&](Cell cell, size_t way) {
    const uint32_t difference = cell.block ? cell.block->differences[list][cell.index][way] : 0u;
    if (!way || !cell.block || cell.block->isField == now->isField) return difference;
    return now->isField ? difference / 2 : difference * 2; // A field has half the rows.
  };
  const Cell leftCell = LeftOf(cell), aboveCell = Above(cell);
  const uint8_t x = DifferenceAlong(DifferenceX, differenceOf(leftCell, 0) + differenceOf(aboveCell, 0));
  return {x, DifferenceAlong(DifferenceY, differenceOf(leftCell, 1) + differenceOf(aboveCell, 1))};
}

void CabacReader::CodedPattern() {
  const auto hasNone = [](Cell quarter) { return quarter.block && !(quarter.block->codedLuma >> quarter.index & 1); };
  // The pattern grows bit by bit in the macroblock itself, because later quarters have earlier
  // ones of the same macroblock as neighbours. A neighbour that is missing counts as coded.
  now->codedLuma = 0;
  for (uint32_t quarter = 0; quarter < 4; ++quarter) {
    const uint32_t context = LumaPattern + hasNone(LeftOfQuarter(quarter)) + 2 * hasNone(AboveQuarter(quarter));
    now->codedLuma |= uint8_t(Decide(context) << quarter);
  }
  // Without chroma, or with planes coded as luma is, the stream has no chroma pattern.
  if (!hasSmallChroma) return;
  const auto contextFor = [&](int least) {
    return ChromaPattern + (left && left->codedChroma >= least) + 2 * (above && above->codedChroma >= least);
  };
  now->codedChroma = Decide(contextFor(1)) ? uint8_t(1 + Decide(contextFor(2) + 4)) : uint8_t(0);
}

void CabacReader::QuantizerStep(bool isThere) {
  constexpr uint32_t Most = 200;
  // Where no step can be, nothing is read, but hadStep still has to become false for the next
  // macroblock.
  const bool hasStep = isThere && Decide(Step + hadStep);
  uint32_t count = 0;
  if (hasStep)
    while (count < Most && Decide(Step + (count ? 3 : 2))) ++count;
  isDamaged |= count == Most;
  hadStep = hasStep;
}

bool CabacReader::IsBlockCoded(BlockKind kind, uint32_t cell, Contexts& own) {
  const bool isLarge = kind == BlockKind::LargeLuma;
  // The stream has no flag for these blocks; the luma pattern has told already that they are
  // coded.
  if (isLarge && chroma != SequenceSet::Full) return true;
  const auto isCoded = [&](Cell cell) {
    // Outside the slice, blocks count as coded for intra macroblocks and as empty for others.
    if (!cell.block) return now->IsIntra();
    const bool isAlike = !isLarge || cell.block->hasLargeTransform || cell.block->kind == Macroblock::Kind::Pcm;
    return isAlike && cell.block->codedCells >> cell.index & 1;
  };
  const uint32_t start = isLarge ? uint32_t(LargeIsCoded) : IsCoded + 4 * uint32_t(kind);
  return cabac.Decide(own[start + isCoded(LeftOf(cell)) + 2 * isCoded(Above(cell))]);
}

uint32_t CabacReader::CountCoefficients(BlockKind kind, Contexts& own) {
  const uint32_t number = uint32_t(kind), most = CoefficientsOf(kind);
  const bool isLarge = kind == BlockKind::LargeLuma, isField = now->isField;
  const uint32_t inTwoRows = kind == BlockKind::FirstChroma && chroma == SequenceSet::HalfWidth;
  uint32_t count = 0;
  for (uint32_t i = 0; i + 1 < most; ++i) {
    // The eight first coefficients of a half-width chroma plane share three contexts: places 0 to
    // 6 take 0, 0, 1, 1, 2, 2, 2.
    const uint32_t place = inTwoRows ? std::min(i / 2, 2u) : i;
    if (!cabac.Decide(own[significant[isField][number] + (isLarge ? sharedSignificant[isField][i] : place)])) continue;
    ++count;
    if (cabac.Decide(own[last[isField][number] + (isLarge ? sharedLast[i] : place)])) return count;
  }
  // No coefficient was marked as the last, so the final place must have one, which the stream
  // doesn't say. A block of 16 with fifteen zeros before it returns 1.
  return count + 1;
}

void CabacReader::Block(BlockKind kind, uint32_t cell) {
  constexpr uint32_t Decided = 14;
  const uint32_t start = levels[uint32_t(kind)];
  // Cells from FirstCoefficients on stand for one whole plane each; those before it are counted
  // through all planes.
  const uint32_t plane =
      cell < Macroblock::FirstCoefficients ? cell / Macroblock::PlaneCells : cell - Macroblock::FirstCoefficients;
  Contexts& own = plane && chroma == SequenceSet::Full ? chromaContexts[plane - 1] : contexts;
  if (!IsBlockCoded(kind, cell, own)) return;
  // 0x33 sets the bits 0, 1, 4 and 5, a square of two by two cells in rows of four, so that
  // smaller neighbours find each of them coded.
  now->codedCells |= (kind == BlockKind::LargeLuma ? uint64_t(0x33) : uint64_t(1)) << cell;
  uint32_t ones = 0, larger = 0;
  for (uint32_t count = CountCoefficients(kind, own); count && !isDamaged; --count) {
    // Until a level above 1 comes, the context counts the ones, from 1 up to 4; afterwards it is
    // 0. The levels 1, 1, 3, 1 take the contexts 1, 2, 3, 0.
    if (cabac.Decide(own[start + (larger ? 0 : std::min(1 + ones, 4u))])) {
      // The first chroma coefficients have but nine contexts, 257 to 265. A limit of 4 would reach
      // 266, which belongs to the next kind.
      const uint32_t context = start + 5 + std::min(larger, kind == BlockKind::FirstChroma ? 3u : 4u);
      uint32_t level = 1;
      while (level < Decided && cabac.Decide(own[context])) ++level;
      // The value isn't needed, but its bits must be passed, as must the sign below.
      if (level == Decided) LongNumber(0);
      ++larger;
    } else {
      ++ones;
    }
    cabac.Bypass();
  }
}

} // namespace

// `data` has to begin with the first byte of CABAC data, behind the slice header and its alignment
// bits, as the constructor starts decoding there.
std::unique_ptr<ElementReader> ReadCabac(const SliceHeader& slice, Bytes data) {
  return std::make_unique<CabacReader>(slice, data);
}

} // namespace orva::h264
