// The elements of a macroblock (section 7.3.5 of the H.264 standard) come in one of two codings. Both choose their
// codes by what the neighbours to the left and above have said.
#pragma once

#include "companions/engine/syntax/h264_syntax.h"

#include <array>
#include <memory>

namespace orva::h264 {

// A macroblock has 16 by 16 samples. Its cells have 4 by 4: up to 16 of each plane, row by row. The three first
// coefficients that may come in blocks of their own follow.
struct Macroblock {
  enum class Kind : uint8_t { Skipped, Direct, Inter, Intra, WholeIntra, Pcm };
  static constexpr uint32_t PlaneCells = 16, FirstCoefficients = 3 * PlaneCells;

  uint32_t slice = 0; // numbers rise over all frames
  Kind kind = Kind::Skipped;
  bool isField = false; // has every other row, of a frame or of a pair of macroblocks
  bool hasLargeTransform = false;
  uint8_t chromaMode = 0, codedLuma = 0, codedChroma = 0; // quarters with luma; 0, 1 for first coefficients, or 2
  uint64_t codedCells = 0;
  std::array<uint8_t, FirstCoefficients> coefficients = {};   // of each cell
  uint16_t laterReferences[2] = {};                           // cells whose reference isn't the first of each list
  uint16_t farReferences[2] = {};                             // nor the second
  std::array<std::array<uint8_t, 2>, 16> differences[2] = {}; // how far off the motion was

  bool IsIntra() const { return kind >= Kind::Intra; }
};

enum class BlockKind : uint32_t { FirstLuma, RestOfLuma, Luma, FirstChroma, RestOfChroma, LargeLuma };

class ElementReader {
 public:
  explicit ElementReader(const SequenceSet& sequence)
      : chroma(sequence.chromaFormat),
        hasSmallChroma(sequence.HasSmallChroma()),
        chromaWidth(hasSmallChroma ? 2 : 4),
        chromaRows(chroma == SequenceSet::HalfSize ? 2 : 4) {}
  virtual ~ElementReader() = default;

  // These come between macroblocks.
  virtual bool IsSkipped() = 0;
  virtual bool IsAtEnd(bool isLast) = 0; // `isLast`: no other macroblock may follow

  virtual bool HasFields(uint32_t neighbours) = 0; // of a pair; so many pairs beside and above have them
  virtual uint32_t Type() = 0;                     // mb_type
  virtual uint32_t QuarterType() = 0;
  virtual void SkipPcm(uint32_t bits) = 0;
  virtual bool HasLargeTransform() = 0;
  virtual void IntraMode() = 0;
  virtual uint8_t ChromaMode() = 0;
  virtual uint32_t ReferenceIndex(uint32_t list, uint32_t cell) = 0;
  virtual std::array<uint8_t, 2> Difference(uint32_t list, uint32_t cell) = 0;
  virtual void CodedPattern() = 0; // sets what is coded
  virtual void QuantizerStep(bool isThere) = 0;
  virtual void Block(BlockKind kind, uint32_t cell) = 0;

  virtual bool IsDamaged() const = 0;
  virtual bool EndsWell() const = 0; // after IsAtEnd

  // Of pairs, the upper and the lower half may have different neighbours to the left.
  struct Neighbours {
    const Macroblock *left = nullptr, *lowerLeft = nullptr, *above = nullptr; // null where there is none in the slice
    std::array<uint8_t, 4> leftRows = {0, 1, 2, 3};                           // beside each row of cells
  };
  void Begin(Macroblock& macroblock, const Neighbours& neighbours) {
    now = &macroblock;
    left = neighbours.left;
    above = neighbours.above;
    lowerLeft = neighbours.lowerLeft;
    leftRows = neighbours.leftRows;
  }

 protected:
  struct Cell {
    const Macroblock* block;
    uint32_t index;
  };
  Cell LeftOf(uint32_t cell) const {
    if (cell >= Macroblock::FirstCoefficients) return {left, cell};
    const uint32_t plane = cell / Macroblock::PlaneCells, place = cell % Macroblock::PlaneCells;
    const uint32_t width = plane ? chromaWidth : 4, step = plane ? 4 / chromaRows : 1;
    if (place % width) return {now, cell - 1};
    const uint32_t row = place / width * step;
    return {row < 2 ? left : lowerLeft, plane * Macroblock::PlaneCells + leftRows[row] / step * width + width - 1};
  }
  Cell Above(uint32_t cell) const {
    if (cell >= Macroblock::FirstCoefficients) return {above, cell};
    const uint32_t plane = cell / Macroblock::PlaneCells, place = cell % Macroblock::PlaneCells;
    const uint32_t width = plane ? chromaWidth : 4, rows = plane ? chromaRows : 4;
    return place >= width ? Cell{now, cell - width} : Cell{above, cell + width * (rows - 1)};
  }
  // These are quarters of luma.
  Cell LeftOfQuarter(uint32_t quarter) const {
    if (quarter % 2) return {now, quarter - 1};
    return {quarter ? lowerLeft : left, leftRows[quarter] / 2 * 2u + 1};
  }
  Cell AboveQuarter(uint32_t quarter) const { return quarter / 2 ? Cell{now, quarter - 2} : Cell{above, quarter + 2}; }
  uint32_t CoefficientsOf(BlockKind kind) const {
    constexpr uint32_t Counts[] = {16, 15, 16, 4, 15, 64};
    return Counts[uint32_t(kind)] * (kind == BlockKind::FirstChroma ? chromaRows / 2 : 1);
  }

  const uint32_t chroma;
  const bool hasSmallChroma;
  const uint32_t chromaWidth, chromaRows; // in cells
  Macroblock* now = nullptr;
  const Macroblock *left = nullptr, *above = nullptr;

 private:
  const Macroblock* lowerLeft = nullptr;
  std::array<uint8_t, 4> leftRows = {};
};

std::unique_ptr<ElementReader> ReadCabac(const SliceHeader& slice, Bytes data); // without escapes
std::unique_ptr<ElementReader> ReadVariableLengths(const SliceHeader& slice, const BitReader& bits);

} // namespace orva::h264
