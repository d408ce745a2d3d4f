// The elements of a macroblock (section 7.3.5 of the H.264 standard) come in one of two codings. Both choose their
// codes by what the neighbours to the left and above have said.
#pragma once

#include "companions/engine/syntax/h264_syntax.h"

#include <array>
#include <memory>

namespace orva::h264 {

// A macroblock has 16 by 16 samples. Its cells have 4 by 4: 16 of luma, row by row, then 4 of each chroma plane. The
// three first coefficients that may come in blocks of their own follow, for luma and the chroma planes.
struct Macroblock {
  enum class Kind : uint8_t { Skipped, Direct, Inter, Intra, WholeIntra, Pcm };
  static constexpr uint32_t ChromaCells = 16, FirstCoefficients = 24;

  uint32_t slice = 0; // numbers rise over all frames
  Kind kind = Kind::Skipped;
  bool hasLargeTransform = false;
  uint8_t chromaMode = 0, codedLuma = 0, codedChroma = 0; // quarters with luma; 0, 1 for first coefficients, or 2
  uint32_t codedCells = 0;
  std::array<uint8_t, ChromaCells + 8> coefficients = {};     // of each cell
  uint16_t laterReferences[2] = {};                           // cells whose reference isn't the first of each list
  std::array<std::array<uint8_t, 2>, 16> differences[2] = {}; // how far off the motion was

  bool IsIntra() const { return kind >= Kind::Intra; }
};

enum class BlockKind : uint32_t { FirstLuma, RestOfLuma, Luma, FirstChroma, RestOfChroma, LargeLuma };
constexpr uint32_t coefficientsOf[] = {16, 15, 16, 4, 15, 64};

class ElementReader {
 public:
  virtual ~ElementReader() = default;

  // These come between macroblocks.
  virtual bool IsSkipped() = 0;
  virtual bool IsAtEnd(bool isLast) = 0; // `isLast`: no other macroblock may follow

  virtual uint32_t Type() = 0; // mb_type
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

  Macroblock* now = nullptr;
  const Macroblock *left = nullptr, *above = nullptr; // null where there is none in the slice

 protected:
  struct Cell {
    const Macroblock* block;
    uint32_t index;
  };
  Cell LeftOf(uint32_t cell) const {
    if (cell >= Macroblock::FirstCoefficients) return {left, cell};
    const uint32_t width = cell < Macroblock::ChromaCells ? 4 : 2;
    return cell % width ? Cell{now, cell - 1} : Cell{left, cell + width - 1};
  }
  Cell Above(uint32_t cell) const {
    if (cell >= Macroblock::FirstCoefficients) return {above, cell};
    const uint32_t width = cell < Macroblock::ChromaCells ? 4 : 2, row = cell % (width * width) / width;
    return row ? Cell{now, cell - width} : Cell{above, cell + width * (width - 1)};
  }
};

std::unique_ptr<ElementReader> ReadCabac(const SliceHeader& slice, Bytes data); // without escapes
std::unique_ptr<ElementReader> ReadVariableLengths(const SliceHeader& slice, const BitReader& bits);

} // namespace orva::h264
