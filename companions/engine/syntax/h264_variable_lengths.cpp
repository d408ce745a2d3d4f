// In this coding each element has words of variable length (CAVLC, section 9.2 of the standard). The next word for
// coefficients depends on how many the neighbours have.
#include "companions/engine/syntax/frame_check.h"
#include "companions/engine/syntax/h264_macroblock.h"

#include <bit>

namespace orva::h264 {
namespace {

// The word is the lowest `bits` bits of `value`, and zeros in front count: {5, 6} stands for
// 000101.
struct Word {
  uint8_t value, bits; // 0 bits: there is none
};

// A table becomes a binary tree that Read walks bit by bit. A symbol is the position of its word
// in the list, so the lists need a {0, 0} where a number has no word: left out, it would shift the
// symbols behind it.
class CodeTable {
 public:
  CodeTable(std::initializer_list<Word> words) {
    for (int16_t symbol = 0; const Word& word : words) Add(word, symbol++);
  }

  // Returns the number of the word that comes next.
  uint32_t Read(BitReader& bits) const {
    // The walk ends at a word, which is negative, or at 0, a way that no word takes. There the
    // result wraps to the highest uint32_t, which Block and SkipRuns find to be more than fits.
    int16_t node = 0;
    do node = nodes[size_t(node)][bits.Flag()];
    while (node > 0);
    return uint32_t(-node - 1);
  }

 private:
  void Add(const Word& word, int16_t symbol) {
    // No way leads back to the root, so 0 can mark the ways that aren't taken yet. For {1, 2} as
    // symbol 5, the 0 leads from the root to a new node, whose way for a 1 gets -6; Read turns
    // that back into 5.
    size_t node = 0;
    for (int bit = word.bits - 1; bit >= 0; --bit) {
      const bool way = word.value >> bit & 1;
      if (!bit)
        nodes[node][way] = int16_t(-symbol - 1);
      else if (!nodes[node][way])
        nodes[node][way] = int16_t(nodes.size()), nodes.push_back({});
      node = size_t(std::max<int16_t>(nodes[node][way], 0));
    }
  }

  // Each has what follows a 0 and a 1: another node, or a word's number, negative and less by 1.
  std::vector<std::array<int16_t, 2>> nodes = {{}};
};

// table 9-5: 4 * TotalCoeff( coeff_token ) + TrailingOnes( coeff_token ), by nC from 0, 2, 4 and 8, and for chroma of
// half the size and of half the width
const CodeTable coefficientCounts[] = {
    {{1, 1},   {0, 0},   {0, 0},   {0, 0},   {5, 6},   {1, 2},   {0, 0},   {0, 0},   {7, 8},   {4, 6},
     {1, 3},   {0, 0},   {7, 9},   {6, 8},   {5, 7},   {3, 5},   {7, 10},  {6, 9},   {5, 8},   {3, 6},
     {7, 11},  {6, 10},  {5, 9},   {4, 7},   {15, 13}, {6, 11},  {5, 10},  {4, 8},   {11, 13}, {14, 13},
     {5, 11},  {4, 9},   {8, 13},  {10, 13}, {13, 13}, {4, 10},  {15, 14}, {14, 14}, {9, 13},  {4, 11},
     {11, 14}, {10, 14}, {13, 14}, {12, 13}, {15, 15}, {14, 15}, {9, 14},  {12, 14}, {11, 15}, {10, 15},
     {13, 15}, {8, 14},  {15, 16}, {1, 15},  {9, 15},  {12, 15}, {11, 16}, {14, 16}, {13, 16}, {8, 15},
     {7, 16},  {10, 16}, {9, 16},  {12, 16}, {4, 16},  {6, 16},  {5, 16},  {8, 16}},
    {{3, 2},   {0, 0},   {0, 0},   {0, 0},   {11, 6},  {2, 2},   {0, 0},   {0, 0},   {7, 6},   {7, 5},
     {3, 3},   {0, 0},   {7, 7},   {10, 6},  {9, 6},   {5, 4},   {7, 8},   {6, 6},   {5, 6},   {4, 4},
     {4, 8},   {6, 7},   {5, 7},   {6, 5},   {7, 9},   {6, 8},   {5, 8},   {8, 6},   {15, 11}, {6, 9},
     {5, 9},   {4, 6},   {11, 11}, {14, 11}, {13, 11}, {4, 7},   {15, 12}, {10, 11}, {9, 11},  {4, 9},
     {11, 12}, {14, 12}, {13, 12}, {12, 11}, {8, 12},  {10, 12}, {9, 12},  {8, 11},  {15, 13}, {14, 13},
     {13, 13}, {12, 12}, {11, 13}, {10, 13}, {9, 13},  {12, 13}, {7, 13},  {11, 14}, {6, 13},  {8, 13},
     {9, 14},  {8, 14},  {10, 14}, {1, 13},  {7, 14},  {6, 14},  {5, 14},  {4, 14}},
    {{15, 4}, {0, 0},  {0, 0},  {0, 0},  {15, 6},  {14, 4}, {0, 0},  {0, 0},  {11, 6}, {15, 5},  {13, 4},  {0, 0},
     {8, 6},  {12, 5}, {14, 5}, {12, 4}, {15, 7},  {10, 5}, {11, 5}, {11, 4}, {11, 7}, {8, 5},   {9, 5},   {10, 4},
     {9, 7},  {14, 6}, {13, 6}, {9, 4},  {8, 7},   {10, 6}, {9, 6},  {8, 4},  {15, 8}, {14, 7},  {13, 7},  {13, 5},
     {11, 8}, {14, 8}, {10, 7}, {12, 6}, {15, 9},  {10, 8}, {13, 8}, {12, 7}, {11, 9}, {14, 9},  {9, 8},   {12, 8},
     {8, 9},  {10, 9}, {13, 9}, {8, 8},  {13, 10}, {7, 9},  {9, 9},  {12, 9}, {9, 10}, {12, 10}, {11, 10}, {10, 10},
     {5, 10}, {8, 10}, {7, 10}, {6, 10}, {1, 10},  {4, 10}, {3, 10}, {2, 10}},
    {{3, 6},  {0, 0},  {0, 0},  {0, 0},  {0, 6},  {1, 6},  {0, 0},  {0, 0},  {4, 6},  {5, 6},  {6, 6},  {0, 0},
     {8, 6},  {9, 6},  {10, 6}, {11, 6}, {12, 6}, {13, 6}, {14, 6}, {15, 6}, {16, 6}, {17, 6}, {18, 6}, {19, 6},
     {20, 6}, {21, 6}, {22, 6}, {23, 6}, {24, 6}, {25, 6}, {26, 6}, {27, 6}, {28, 6}, {29, 6}, {30, 6}, {31, 6},
     {32, 6}, {33, 6}, {34, 6}, {35, 6}, {36, 6}, {37, 6}, {38, 6}, {39, 6}, {40, 6}, {41, 6}, {42, 6}, {43, 6},
     {44, 6}, {45, 6}, {46, 6}, {47, 6}, {48, 6}, {49, 6}, {50, 6}, {51, 6}, {52, 6}, {53, 6}, {54, 6}, {55, 6},
     {56, 6}, {57, 6}, {58, 6}, {59, 6}, {60, 6}, {61, 6}, {62, 6}, {63, 6}},
    {{1, 2}, {0, 0}, {0, 0}, {0, 0}, {7, 6}, {1, 1}, {0, 0}, {0, 0}, {4, 6}, {6, 6},
     {1, 3}, {0, 0}, {3, 6}, {3, 7}, {2, 7}, {5, 6}, {2, 6}, {3, 8}, {2, 8}, {0, 7}},
    {{1, 1},  {0, 0},  {0, 0},  {0, 0}, {15, 7}, {1, 2},  {0, 0},  {0, 0},  {14, 7}, {13, 7}, {1, 3},  {0, 0},
     {7, 9},  {12, 7}, {11, 7}, {1, 5}, {6, 9},  {5, 9},  {10, 7}, {1, 6},  {7, 10}, {6, 10}, {4, 9},  {9, 7},
     {7, 11}, {6, 11}, {5, 10}, {8, 7}, {7, 12}, {6, 12}, {5, 11}, {4, 10}, {7, 13}, {5, 12}, {4, 12}, {4, 11}}};

// tables 9-7 and 9-8: total_zeros, by the number of coefficients from 1
const CodeTable zeroCounts[] = {
    {{1, 1},
     {3, 3},
     {2, 3},
     {3, 4},
     {2, 4},
     {3, 5},
     {2, 5},
     {3, 6},
     {2, 6},
     {3, 7},
     {2, 7},
     {3, 8},
     {2, 8},
     {3, 9},
     {2, 9},
     {1, 9}},
    {{7, 3},
     {6, 3},
     {5, 3},
     {4, 3},
     {3, 3},
     {5, 4},
     {4, 4},
     {3, 4},
     {2, 4},
     {3, 5},
     {2, 5},
     {3, 6},
     {2, 6},
     {1, 6},
     {0, 6}},
    {{5, 4}, {7, 3}, {6, 3}, {5, 3}, {4, 4}, {3, 4}, {4, 3}, {3, 3}, {2, 4}, {3, 5}, {2, 5}, {1, 6}, {1, 5}, {0, 6}},
    {{3, 5}, {7, 3}, {5, 4}, {4, 4}, {6, 3}, {5, 3}, {4, 3}, {3, 4}, {3, 3}, {2, 4}, {2, 5}, {1, 5}, {0, 5}},
    {{5, 4}, {4, 4}, {3, 4}, {7, 3}, {6, 3}, {5, 3}, {4, 3}, {3, 3}, {2, 4}, {1, 5}, {1, 4}, {0, 5}},
    {{1, 6}, {1, 5}, {7, 3}, {6, 3}, {5, 3}, {4, 3}, {3, 3}, {2, 3}, {1, 4}, {1, 3}, {0, 6}},
    {{1, 6}, {1, 5}, {5, 3}, {4, 3}, {3, 3}, {3, 2}, {2, 3}, {1, 4}, {1, 3}, {0, 6}},
    {{1, 6}, {1, 4}, {1, 5}, {3, 3}, {3, 2}, {2, 2}, {2, 3}, {1, 3}, {0, 6}},
    {{1, 6}, {0, 6}, {1, 4}, {3, 2}, {2, 2}, {1, 3}, {1, 2}, {1, 5}},
    {{1, 5}, {0, 5}, {1, 3}, {3, 2}, {2, 2}, {1, 2}, {1, 4}},
    {{0, 4}, {1, 4}, {1, 3}, {2, 3}, {1, 1}, {3, 3}},
    {{0, 4}, {1, 4}, {1, 2}, {1, 1}, {1, 3}},
    {{0, 3}, {1, 3}, {1, 1}, {1, 2}},
    {{0, 2}, {1, 2}, {1, 1}},
    {{0, 1}, {1, 1}}};

// table 9-9: the same for the first coefficients of chroma
const CodeTable chromaZeroCounts[] = {{{1, 1}, {1, 2}, {1, 3}, {0, 3}}, {{1, 1}, {1, 2}, {0, 2}}, {{1, 1}, {0, 1}}};
const CodeTable wideChromaZeroCounts[] = {{{1, 1}, {2, 3}, {3, 3}, {2, 4}, {3, 4}, {1, 4}, {1, 5}, {0, 5}},
                                          {{0, 3}, {1, 2}, {1, 3}, {4, 3}, {5, 3}, {6, 3}, {7, 3}},
                                          {{0, 3}, {1, 3}, {1, 2}, {2, 2}, {6, 3}, {7, 3}},
                                          {{6, 3}, {0, 2}, {1, 2}, {2, 2}, {7, 3}},
                                          {{0, 2}, {1, 2}, {2, 2}, {3, 2}},
                                          {{0, 2}, {1, 2}, {1, 1}},
                                          {{0, 1}, {1, 1}}};

// table 9-10: run_before, by the zeros that are left, from 1
const CodeTable runs[] = {{{1, 1}, {0, 1}},
                          {{1, 1}, {1, 2}, {0, 2}},
                          {{3, 2}, {2, 2}, {1, 2}, {0, 2}},
                          {{3, 2}, {2, 2}, {1, 2}, {1, 3}, {0, 3}},
                          {{3, 2}, {2, 2}, {3, 3}, {2, 3}, {1, 3}, {0, 3}},
                          {{3, 2}, {0, 3}, {1, 3}, {3, 3}, {2, 3}, {5, 3}, {4, 3}},
                          {{7, 3},
                           {6, 3},
                           {5, 3},
                           {4, 3},
                           {3, 3},
                           {2, 3},
                           {1, 3},
                           {1, 4},
                           {1, 5},
                           {1, 6},
                           {1, 7},
                           {1, 8},
                           {1, 9},
                           {1, 10},
                           {1, 11}}};

// table 9-4: coded_block_pattern
constexpr uint8_t intraPatterns[] = {47, 31, 15, 0,  23, 27, 29, 30, 7,  11, 13, 14, 39, 43, 45, 46,
                                     16, 3,  5,  10, 12, 19, 21, 26, 28, 35, 37, 42, 44, 1,  2,  4,
                                     8,  17, 18, 20, 24, 6,  9,  22, 25, 32, 33, 34, 36, 40, 38, 41};
// CodedPattern splits an entry into luma in the low four bits and chroma above them. Number 1
// gives 16 here: no luma, and chroma 1.
constexpr uint8_t interPatterns[] = {0,  16, 1,  2,  4,  8,  32, 3,  5,  10, 12, 15, 47, 7,  11, 13,
                                     14, 6,  9,  31, 35, 37, 42, 44, 33, 34, 36, 40, 39, 43, 45, 46,
                                     17, 18, 20, 24, 19, 21, 26, 28, 23, 27, 29, 30, 22, 25, 38, 41};
// the same where chroma has no pattern of its own
constexpr uint8_t intraLumaPatterns[] = {15, 0, 7, 11, 13, 14, 3, 5, 10, 12, 1, 2, 4, 8, 6, 9};
constexpr uint8_t interLumaPatterns[] = {0, 1, 2, 4, 8, 3, 5, 10, 12, 15, 7, 11, 13, 14, 6, 9};

// Goes through the elements of a slice in their coded order. Many values are read only to get past
// them; what later words depend on is kept in `now`, above all how many coefficients each cell
// has. Damage doesn't interrupt a call but shows in IsDamaged.
class VariableLengthReader final : public ElementReader {
 public:
  VariableLengthReader(const SliceHeader& slice, const BitReader& bits)
      : ElementReader(slice.sequence), slice(slice), bits(bits) {}

  bool IsSkipped() override {
    constexpr uint32_t Most = 1 << 20;
    if (!slice.lists) return false;
    if (!skipped) skipped = bits.Number(Most);
    if (*skipped) return --*skipped, true;
    skipped.reset();
    return false;
  }
  // A slice may end in skipped macroblocks, with no bits left while some of them are still to
  // come. So the bits count only once the run is used up.
  bool IsAtEnd(bool isLast) override { return !skipped.value_or(0) && (isLast || !bits.HasMore()); }
  bool IsDamaged() const override { return isDamaged || !bits.IsValid(); }
  // Behind the last macroblock come a 1 and then zeros up to the next full byte. A copy reads
  // them, so the check leaves the reader's own position as it is.
  bool EndsWell() const override {
    BitReader end = bits;
    bool isMark = end.Flag();
    while (end.Position() % 8) isMark &= !end.Flag();
    return isMark && MayFollowEnd(end.Rest());
  }

  bool HasFields(uint32_t) override { return bits.Flag(); }
  uint32_t Type() override { return bits.Number(MostTypes); }
  uint32_t QuarterType() override { return bits.Number(slice.lists == 1 ? 3 : 12); }
  // The raw samples begin at a full byte. Their cells then count as 16 coefficients each: with two
  // such neighbours CountsFor gets (32 + 1) / 2 = 16 and takes the table for 8 and more.
  void SkipPcm(uint32_t count) override {
    while (bits.Position() % 8) bits.Flag();
    bits.Bits(count);
    now->coefficients.fill(16);
  }
  bool HasLargeTransform() override { return bits.Flag(); }
  void IntraMode() override {
    if (!bits.Flag()) bits.Bits(3);
  }
  uint8_t ChromaMode() override { return uint8_t(bits.Number(3)); }
  // In a frame, a field macroblock refers to single fields, so its list is twice as long. With one
  // frame in the list, `last` is 2 - 1 = 1, and the index takes a single inverted bit: a 1 stands
  // for index 0.
  uint32_t ReferenceIndex(uint32_t list, uint32_t) override {
    const bool isFieldOfFrame = now->isField && !slice.isField;
    const uint32_t last = (slice.listSizes[list] << isFieldOfFrame) - 1;
    return last == 1 ? !bits.Flag() : bits.Number(last);
  }
  std::array<uint8_t, 2> Difference(uint32_t, uint32_t) override {
    bits.SkipNumbers(2);
    return {};
  }
  // The number is an index into a table that differs for intra and inter macroblocks. Intra number
  // 0 gives 47 = 2 * 16 + 15: chroma 2 and all four luma bits. Without small chroma there are just
  // 16 patterns, and codedChroma isn't touched.
  void CodedPattern() override {
    if (!hasSmallChroma) {
      const uint32_t number = bits.Number(std::size(intraLumaPatterns) - 1);
      now->codedLuma = (now->IsIntra() ? intraLumaPatterns : interLumaPatterns)[number];
      return;
    }
    const uint32_t number = bits.Number(std::size(intraPatterns) - 1);
    const uint8_t pattern = (now->IsIntra() ? intraPatterns : interPatterns)[number];
    now->codedLuma = pattern & 15;
    now->codedChroma = pattern >> 4;
  }
  void QuantizerStep(bool isThere) override {
    if (isThere) bits.Number();
  }
  void Block(BlockKind kind, uint32_t cell) override;

 private:
  static constexpr uint32_t MostTypes = 48;

  const CodeTable& CountsFor(BlockKind kind, uint32_t cell) const;
  void SkipLevels(uint32_t count, uint32_t ones);
  void SkipRuns(BlockKind kind, uint32_t count);

  const SliceHeader slice;
  BitReader bits;
  // Set when a block has more coefficients or zeros than fit, and never taken back, as the
  // position in the bits means nothing after that.
  bool isDamaged = false;
  std::optional<uint32_t> skipped; // macroblocks that are still to be skipped
};

// Chooses the table by what the cells to the left and above hold. If both are there, their mean
// counts, rounded up: 3 and 4 give (7 + 1) / 2 = 4 and thus the third table. One alone counts as
// it is, and none as 0.
const CodeTable& VariableLengthReader::CountsFor(BlockKind kind, uint32_t cell) const {
  if (kind == BlockKind::FirstChroma) return coefficientCounts[chroma == SequenceSet::HalfWidth ? 5 : 4];
  const Cell neighbours[] = {LeftOf(cell), Above(cell)};
  uint32_t sum = 0;
  for (const Cell& neighbour : neighbours)
    if (neighbour.block) sum += neighbour.block->coefficients[neighbour.index];
  const uint32_t count = neighbours[0].block && neighbours[1].block ? (sum + 1) / 2 : sum;
  return coefficientCounts[count < 2 ? 0 : count < 4 ? 1 : count < 8 ? 2 : 3];
}

// Passes over one block: a token with the number of coefficients and of trailing ones, then the
// levels, then the zeros between them. Where each part begins is known only from reading the one
// before.
void VariableLengthReader::Block(BlockKind kind, uint32_t cell) {
  if (kind == BlockKind::LargeLuma) { // which comes as four
    for (const uint32_t part : {cell, cell + 1, cell + 4, cell + 5}) Block(BlockKind::Luma, part);
    return;
  }
  const bool isFirstLuma = kind == BlockKind::FirstLuma;
  // The first coefficients of a plane are numbered behind the cells, and go by the neighbours of
  // that plane's first cell: FirstCoefficients + 1 becomes PlaneCells.
  const uint32_t neighbouredCell = isFirstLuma ? (cell - Macroblock::FirstCoefficients) * Macroblock::PlaneCells : cell;
  const uint32_t token = CountsFor(kind, neighbouredCell).Read(bits), count = token / 4;
  isDamaged |= count > CoefficientsOf(kind);
  // An empty block must store its 0 as well, since CountsFor reads it for the blocks to the right
  // and below.
  if (cell < Macroblock::FirstCoefficients) now->coefficients[cell] = uint8_t(count);
  // A damaged count must not go further, because SkipRuns uses it as an index.
  if (!count || IsDamaged()) return;
  SkipLevels(count, token % 4);
  SkipRuns(kind, count);
}

// The words grow with the levels.
void VariableLengthReader::SkipLevels(uint32_t count, uint32_t ones) {
  constexpr uint32_t MostZeros = 25, MostSuffix = 6;
  bits.Bits(ones); // signs
  uint32_t suffix = count > 10 && ones < 3;
  for (uint32_t i = ones; i < count && bits.IsValid(); ++i) {
    uint32_t zeros = 0;
    while (zeros < MostZeros && bits.IsValid() && !bits.Flag()) ++zeros;
    // Usually the zeros give the upper part of the code and `suffix` bits the lower. From 15 zeros
    // on, and at 14 without a suffix, the lower part is longer, for levels that the zeros alone
    // can't reach.
    const uint32_t length = zeros == 14 && !suffix ? 4 : zeros >= 15 ? zeros - 3 : suffix;
    uint32_t code = (std::min(zeros, 15u) << suffix) + bits.Bits(length);
    if (zeros >= 15 && !suffix) code += 15;
    if (zeros >= 16) code += (1u << (zeros - 3)) - 4096;
    // With fewer than three trailing ones, the next level can't be another 1, so its codes begin
    // at 2. Four zeros without a suffix give 4 + 2 = 6, thus level 4; the suffix becomes 1 and,
    // because 4 > 3, at once 2.
    if (i == ones && ones < 3) code += 2;
    const uint32_t level = code / 2 + 1;
    if (!suffix) suffix = 1;
    if (level > 3u << (suffix - 1) && suffix < MostSuffix) ++suffix;
  }
}

void VariableLengthReader::SkipRuns(BlockKind kind, uint32_t count) {
  const uint32_t most = CoefficientsOf(kind);
  if (count == most) return;
  const CodeTable* const tables = kind != BlockKind::FirstChroma     ? zeroCounts
                                  : chroma == SequenceSet::HalfWidth ? wideChromaZeroCounts
                                                                     : chromaZeroCounts;
  uint32_t zeros = tables[count - 1].Read(bits);
  // The tables may name more zeros than a shorter block has room for: with 15 places and 1
  // coefficient, a word for 15 zeros exists, but only 14 fit.
  isDamaged |= zeros > most - count;
  // The last coefficient has no word, as it gets the zeros that are left. So three coefficients
  // take at most two words, and fewer if the zeros run out. From 7 zeros on one table serves, and
  // the limit by `zeros` keeps the rest from wrapping.
  for (uint32_t i = 1; i < count && zeros && bits.IsValid(); ++i)
    zeros -= std::min(zeros, runs[std::min(zeros, 7u) - 1].Read(bits));
}

} // namespace

// `bits` has to stand at the first element of the slice's data. The reader moves a copy, so the
// caller's own stays there.
std::unique_ptr<ElementReader> ReadVariableLengths(const SliceHeader& slice, const BitReader& bits) {
  return std::make_unique<VariableLengthReader>(slice, bits);
}

} // namespace orva::h264
