// Sections 7.3.8 and 9.3 of the standard.
#include "engine/syntax/cabac.h"
#include "engine/syntax/frame_check.h"
#include "engine/syntax/h265_syntax.h"

#include <array>
#include <tuple>

namespace orva::h265 {
namespace {

// ---- Contexts

// The contexts of a syntax element follow each other from here on.
enum ContextStart : uint32_t {
  SaoMerge = 0,
  SaoType = 1,
  // Three contexts, chosen by how many of the left and upper neighbours are divided more deeply.
  SplitBlock = 2,
  Lossless = 5,
  Skipped = 6,
  IsIntra = 9,
  Parts = 10,
  IsLikelyMode = 14,
  ChromaMode = 15,
  Merge = 16,
  MergeIndex = 17,
  // The first four go by block depth for the choice of both directions, the fifth chooses between
  // the two lists.
  Direction = 18,
  ReferenceIndex = 23,
  IsDifferent = 25,
  IsFarOff = 26,
  Predictor = 27,
  HasTransforms = 28,
  SplitTransform = 29,
  HasLuma = 32,
  HasChroma = 34,
  QuantizerStep = 39,
  SkipsTransform = 41,
  // 15 for luma and then 3 for chroma, and the same again for the rows. ReadLast computes the
  // place within them.
  LastColumn = 43,
  LastRow = 61,
  HasGroup = 79,
  // 27 for luma, then 15 for chroma, as SignificantContext lays them out.
  Significant = 83,
  // Four sets of 4 for luma, then two sets of 4 for chroma. AboveTwo has one context for each of
  // these sets.
  AboveOne = 125,
  AboveTwo = 149,
  ContextCount = 155
};

// These are the values of tables 9-5 to 9-37, for I, P and B slices. Where an element has none, 154 stands in.
constexpr uint8_t initialValues[3][ContextCount] = {
    {153, 200, 139, 141, 157, 154, 154, 154, 154, 154, 184, 154, 154, 154, 184, 63,  154, 154, 154, 154, 154, 154, 154,
     154, 154, 154, 154, 154, 154, 153, 138, 138, 111, 141, 94,  138, 182, 154, 154, 154, 154, 139, 139, 110, 110, 124,
     125, 140, 153, 125, 127, 140, 109, 111, 143, 127, 111, 79,  108, 123, 63,  110, 110, 124, 125, 140, 153, 125, 127,
     140, 109, 111, 143, 127, 111, 79,  108, 123, 63,  91,  171, 134, 141, 111, 111, 125, 110, 110, 94,  124, 108, 124,
     107, 125, 141, 179, 153, 125, 107, 125, 141, 179, 153, 125, 107, 125, 141, 179, 153, 125, 140, 139, 182, 182, 152,
     136, 152, 136, 153, 136, 139, 111, 136, 139, 111, 140, 92,  137, 138, 140, 152, 138, 139, 153, 74,  149, 92,  139,
     107, 122, 152, 140, 179, 166, 182, 140, 227, 122, 197, 138, 153, 136, 167, 152, 152},
    {153, 185, 107, 139, 126, 154, 197, 185, 201, 149, 154, 139, 154, 154, 154, 152, 110, 122, 95,  79,  63,  31,  31,
     153, 153, 140, 198, 168, 79,  124, 138, 94,  153, 111, 149, 107, 167, 154, 154, 154, 154, 139, 139, 125, 110, 94,
     110, 95,  79,  125, 111, 110, 78,  110, 111, 111, 95,  94,  108, 123, 108, 125, 110, 94,  110, 95,  79,  125, 111,
     110, 78,  110, 111, 111, 95,  94,  108, 123, 108, 121, 140, 61,  154, 155, 154, 139, 153, 139, 123, 123, 63,  153,
     166, 183, 140, 136, 153, 154, 166, 183, 140, 136, 153, 154, 166, 183, 140, 136, 153, 154, 170, 153, 123, 123, 107,
     121, 107, 121, 167, 151, 183, 140, 151, 183, 140, 154, 196, 196, 167, 154, 152, 167, 182, 182, 134, 149, 136, 153,
     121, 136, 137, 169, 194, 166, 167, 154, 167, 137, 182, 107, 167, 91,  122, 107, 167},
    {153, 160, 107, 139, 126, 154, 197, 185, 201, 134, 154, 139, 154, 154, 183, 152, 154, 137, 95,  79,  63,  31,  31,
     153, 153, 169, 198, 168, 79,  224, 167, 122, 153, 111, 149, 92,  167, 154, 154, 154, 154, 139, 139, 125, 110, 124,
     110, 95,  94,  125, 111, 111, 79,  125, 126, 111, 111, 79,  108, 123, 93,  125, 110, 124, 110, 95,  94,  125, 111,
     111, 79,  125, 126, 111, 111, 79,  108, 123, 93,  121, 140, 61,  154, 170, 154, 139, 153, 139, 123, 123, 63,  124,
     166, 183, 140, 136, 153, 154, 166, 183, 140, 136, 153, 154, 166, 183, 140, 136, 153, 154, 170, 153, 138, 138, 122,
     121, 122, 121, 167, 151, 183, 140, 151, 183, 140, 154, 196, 167, 167, 154, 152, 167, 182, 182, 134, 149, 136, 153,
     121, 136, 122, 169, 208, 166, 167, 154, 152, 167, 182, 107, 167, 91,  107, 107, 167}};

using Contexts = std::array<Cabac::Context, ContextCount>;

Contexts InitialContexts(const SliceHeader& slice) {
  const uint32_t type = slice.type == SliceHeader::I                               ? 0
                        : (slice.type == SliceHeader::B) != slice.hasOtherContexts ? 2
                                                                                   : 1;
  Contexts contexts;
  for (uint32_t i = 0; i < ContextCount; ++i) {
    const int value = initialValues[type][i];
    // The upper four bits give a slope over the quantizer, the lower four an offset. 154 is 9 and
    // 10, so the slope is 9 * 5 - 45 = 0 and the offset 10 * 8 - 16 = 64, a start that does not
    // depend on the quantizer.
    contexts[i] = {(value >> 4) * 5 - 45, ((value & 15) << 3) - 16, slice.quantizer};
  }
  return contexts;
}

// ---- The order in which coefficients come

enum ScanOrder : uint32_t { Diagonal, Horizontal, Vertical };
struct Place {
  uint8_t x = 0, y = 0;
  bool operator==(const Place&) const = default;
};
using Scan = std::array<Place, 64>;

// Lists the places of a square in coding order. Squares below 8 on a side leave the tail of the
// array at (0, 0), which does no harm: a search for that place finds the real entry at index 0
// first.
constexpr Scan MakeScan(ScanOrder order, int size) {
  Scan scan = {};
  size_t count = 0;
  if (order == Diagonal) {
    // Each diagonal runs from its lower left end to its upper right one. For a side of 2 this
    // gives (0, 0), (0, 1), (1, 0), (1, 1), with x first.
    for (int sum = 0; sum < 2 * size - 1; ++sum)
      for (int x = 0; x <= sum; ++x)
        if (x < size && sum - x < size) scan[count++] = {uint8_t(x), uint8_t(sum - x)};
    return scan;
  }
  for (int line = 0; line < size; ++line)
    for (int i = 0; i < size; ++i)
      scan[count++] = order == Horizontal ? Place{uint8_t(i), uint8_t(line)} : Place{uint8_t(line), uint8_t(i)};
  return scan;
}

// for squares of 1, 2, 4 and 8 on a side
constexpr Scan scans[3][4] = {
    {MakeScan(Diagonal, 1), MakeScan(Diagonal, 2), MakeScan(Diagonal, 4), MakeScan(Diagonal, 8)},
    {MakeScan(Horizontal, 1), MakeScan(Horizontal, 2), MakeScan(Horizontal, 4), MakeScan(Horizontal, 8)},
    {MakeScan(Vertical, 1), MakeScan(Vertical, 2), MakeScan(Vertical, 4), MakeScan(Vertical, 8)}};

// ---- Tree blocks in their order

struct Tiling {
  // An address counts tree blocks row by row over the whole picture. With several tiles the decode
  // order differs from it, so an index into this list must not be mistaken for an address.
  std::vector<uint32_t> addresses; // in decode order
  std::vector<uint32_t> tileOf;    // by address
  uint32_t columns = 0, rows = 0;

  Tiling(const SequenceSet& sequence, const PictureSet& picture) {
    const uint32_t size = 1u << sequence.treeBlock;
    // A partly filled tree block at the edge counts as a whole one: 1080 rows with tree blocks of
    // 64 make 17.
    columns = (sequence.width + size - 1) / size;
    rows = (sequence.height + size - 1) / size;
    const std::vector<uint32_t> xs = Borders(picture, 0, columns), ys = Borders(picture, 1, rows);
    tileOf.resize(size_t(columns) * rows);
    // Tiles follow each other row by row, and within a tile its tree blocks do the same. This
    // nesting is what makes the list the decode order.
    for (size_t tileY = 1, tile = 0; tileY < ys.size(); ++tileY)
      for (size_t tileX = 1; tileX < xs.size(); ++tileX, ++tile)
        for (uint32_t y = ys[tileY - 1]; y < ys[tileY]; ++y)
          for (uint32_t x = xs[tileX - 1]; x < xs[tileX]; ++x) {
            addresses.push_back(y * columns + x);
            tileOf[addresses.back()] = uint32_t(tile);
          }
  }

 private:
  // Returns the tile edges along one way, from 0 to the full length, one more than there are
  // tiles. The size of the last tile follows from the length and is not looked up.
  static std::vector<uint32_t> Borders(const PictureSet& picture, int way, uint32_t length) {
    const uint32_t count = picture.tiles[way];
    std::vector<uint32_t> borders = {0};
    for (uint32_t i = 1; i < count; ++i) {
      const std::vector<uint32_t>& sizes = picture.tileSizes[way];
      // Without explicit sizes the tiles are spread evenly: a length of 10 in 3 tiles gives the
      // edges 0, 3, 6 and 10. Sizes that add up to too much are cut at the picture edge, so the
      // constructor cannot write past tileOf.
      borders.push_back(std::min(length, sizes.empty() ? i * length / count : borders.back() + sizes[i - 1]));
    }
    borders.push_back(length);
    return borders;
  }
};

// ---- Frames

class FrameReader {
 public:
  FrameReader(const SequenceSet& sequence, const PictureSet& picture)
      : sequence(sequence), picture(picture), tiling(sequence, picture), columns((sequence.width + 3) / 4) {
    const size_t cells = size_t(columns) * ((sequence.height + 3) / 4);
    depths.resize(cells);
    skipped.resize(cells);
    modes.resize(cells);
    // UINT32_MAX marks a tree block not read yet, which IsFree then takes for one of another
    // slice.
    sliceOf.resize(tiling.addresses.size(), UINT32_MAX);
  }

  // Returns false when the slice is damaged, or not the next one of this frame.
  bool Read(const SliceHeader& header, Bytes data);
  bool IsComplete() const { return next == tiling.addresses.size(); }

 private:
  // Numbers of intra prediction modes with a part in the derivations below; those from 2 to 34 are
  // directions.
  enum Mode : uint8_t { Planar = 0, Dc = 1, Across = 10, Down = 26, Oblique = 34 };
  enum class Part { Whole, Halves, Quarters };

  struct Block {
    // Here and in Transform and Square, size is the exponent of the side: 3 stands for 8 samples.
    uint32_t x, y, size, depth = 0;
    bool isIntra = false, isLossless = false;
    Part part = Part::Whole;
    uint8_t modes[4] = {}, chromaModes[4] = {};
  };
  struct Transform {
    uint32_t x, y, size, depth, index; // the last is its place in the one that was divided
    uint8_t chroma[2]; // of each plane a bit for each square that is coded, or may be, which is still to be read
  };
  struct Square {
    uint32_t size;
    bool isChroma, isLossless;
    ScanOrder order;
  };

  bool Decide(uint32_t context) { return cabac.Decide(contexts[context]); }
  // Reads ones up to a closing zero. When the count reaches the most possible, no zero follows in
  // the stream and none is read.
  uint32_t CountOnes(uint32_t most) {
    uint32_t count = 0;
    while (count < most && cabac.Bypass()) ++count;
    return count;
  }
  // Neighbours of another slice or tile tell nothing.
  bool IsFree(uint32_t address, uint32_t neighbour) const {
    // Compares the first address of the slice, not that of its segment, so dependent segments may
    // look at each other's blocks.
    return sliceOf[neighbour] == slice.firstAddress && tiling.tileOf[neighbour] == tiling.tileOf[address];
  }
  // Tells whether the tree block is the first of a row within its tile, not just within the
  // picture. The first test keeps address - 1 in the same row.
  bool BeginsRow(uint32_t address) const {
    return address % tiling.columns == 0 || tiling.tileOf[address] != tiling.tileOf[address - 1];
  }
  // Inside the tree block the left side has been read already. At its edge the answer is the one
  // ReadTreeBlocks worked out for the whole tree block.
  bool HasLeft(uint32_t x) const { return x & ((1u << sequence.treeBlock) - 1) || hasLeft; }
  bool HasAbove(uint32_t y) const { return y & ((1u << sequence.treeBlock) - 1) || hasAbove; }
  size_t CellAt(uint32_t x, uint32_t y) const { return size_t(y / 4) * columns + x / 4; }
  void Fill(std::vector<uint8_t>& cells, const Block& block, uint8_t value) const;

  void BeginContexts(uint32_t address);
  bool ReadTreeBlocks();
  void ReadSampleOffsets();
  void ReadTree(const Block& block);
  void ReadBlock(Block block);
  bool ReadIntra(Block& block); // These two return whether transforms follow.
  bool ReadInter(Block& block);
  void ReadPcm(const Block& block);
  void ReadModes(Block& block);
  uint8_t ReadChromaMode(uint8_t lumaMode);
  uint8_t ReadMode(uint32_t x, uint32_t y, bool isLikely);
  Part ReadInterPart(const Block& block);
  bool ReadPrediction(const Block& block); // returns whether it is that of a neighbour
  void ReadMergeIndex();
  void ReadMotion(uint32_t list, bool hasDifference);
  void ReadTransforms(const Block& block, Transform transform);
  void ReadTransform(const Block& block, const Transform& transform);
  void ReadQuantizerStep();
  void ReadCoefficients(const Square& square);
  Place ReadLast(const Square& square);
  void ReadLevels(const Square& square, bool isFirstGroup, std::span<const uint8_t> places);
  uint32_t ReadRest(uint32_t shift);
  uint32_t ReadLongNumber(uint32_t order);

  // Both sets are held by value, so parameter sets arriving later do not change a frame that is
  // under way.
  const SequenceSet sequence;
  const PictureSet picture;
  const Tiling tiling;
  const uint32_t columns; // of cells of 4 samples on a side, which the next three are about
  std::vector<uint8_t> depths, skipped, modes;
  std::vector<uint32_t> sliceOf; // each tree block: the first address of its slice
  size_t next = 0;               // tree block in decode order

  SliceHeader slice;
  Cabac cabac;
  // The working set and two saved ones: rowContexts for the start of the next row, sliceContexts
  // for a dependent slice that carries on.
  Contexts contexts, rowContexts, sliceContexts;
  bool hasLeft = false, hasAbove = false; // neighbours of the tree block that may be looked at
  // Whether the current quantizer group has had its step. ReadTree clears it, ReadQuantizerStep
  // sets it.
  bool isStepKnown = false;
  // Survives from one group of coefficients to the next, because the contexts of a group depend on
  // how the one before it ended.
  uint32_t levelContext = 1;
  // Once set it stays set. The void readers report trouble through it, and ReadTreeBlocks checks
  // it after each tree block.
  bool isDamaged = false;
};

void FrameReader::Fill(std::vector<uint8_t>& cells, const Block& block, uint8_t value) const {
  // A block of size 4 covers 16 samples, thus 4 cells in each of 4 rows. Without the clipping, one
  // that crosses the right edge would spill into the next row of cells.
  const uint32_t side = 1u << block.size, width = std::min(side, sequence.width - block.x);
  for (uint32_t y = block.y; y < std::min(block.y + side, sequence.height); y += 4)
    std::fill_n(&cells[CellAt(block.x, y)], width / 4, value);
}

// ---- Slices

void FrameReader::BeginContexts(uint32_t address) {
  const bool beginsTile = !next || tiling.tileOf[address] != tiling.tileOf[tiling.addresses[next - 1]];
  // A start of its own means that nothing is carried over from the tree block just before, not
  // even in a dependent slice.
  const bool hasOwnStart = beginsTile || (picture.hasRowSync && BeginsRow(address));
  // A row takes over the contexts saved after the second tree block of the row above, provided
  // that block is of the same slice and tile. In a picture one tree block wide the expression
  // would name the current address itself, hence the test of columns.
  if (hasOwnStart && !beginsTile && tiling.columns > 1 && IsFree(address, address - tiling.columns + 1))
    contexts = rowContexts;
  else if (!hasOwnStart && slice.isDependent)
    contexts = sliceContexts;
  else
    contexts = InitialContexts(slice);
}

bool FrameReader::Read(const SliceHeader& header, Bytes data) {
  // Slices must join without gap or overlap. IsComplete comes first because next would then lie
  // past the end of the list.
  if (IsComplete() || tiling.addresses[next] != header.address) return false;
  slice = header;
  cabac.Begin(data);
  if (!ReadTreeBlocks()) return false;
  // Taken after the last tree block, as this is the state a following dependent slice continues
  // from.
  sliceContexts = contexts;
  return MayFollowEnd(cabac.Rest());
}

// Reads tree blocks until the slice says that it ends. Where a new tile begins, or a new row with
// row synchronization, the arithmetic decoder is stopped and started again on the bytes that
// follow, and the next round chooses fresh contexts.
bool FrameReader::ReadTreeBlocks() {
  for (bool beginsPart = true;;) {
    const uint32_t address = tiling.addresses[next], x = address % tiling.columns, y = address / tiling.columns;
    if (beginsPart) BeginContexts(address);
    sliceOf[address] = slice.firstAddress;
    // Without the test of x, the first tree block of a row would take the last one of the row
    // above for its left neighbour.
    hasLeft = x && IsFree(address, address - 1);
    hasAbove = y && IsFree(address, address - tiling.columns);
    if (slice.hasOffsets[0] || slice.hasOffsets[1]) ReadSampleOffsets();
    ReadTree({.x = x << sequence.treeBlock, .y = y << sequence.treeBlock, .size = sequence.treeBlock});
    if (isDamaged || cabac.IsPastEnd()) return false;
    // Holds after the second tree block of a row within the tile, the point from which the row
    // below starts.
    if (picture.hasRowSync && !BeginsRow(address) && BeginsRow(address - 1)) rowContexts = contexts;
    ++next;
    // next has already moved on, so the following slice must begin right behind this tree block.
    if (cabac.Terminate()) return cabac.HasEndMark();
    // The slice claims to go on although no tree block is left.
    if (IsComplete()) return false;
    const uint32_t following = tiling.addresses[next];
    beginsPart = tiling.tileOf[following] != tiling.tileOf[address] || (picture.hasRowSync && BeginsRow(following));
    if (!beginsPart) continue;
    // A part inside a slice must close with its own end bit and mark before the next can start.
    if (!cabac.Terminate() || !cabac.HasEndMark()) return false;
    cabac.Begin(cabac.Rest());
  }
}

void FrameReader::ReadSampleOffsets() {
  enum Type { None, Band, Edge } type = None;
  // The left neighbour is asked about first. Taking over the offsets of either one ends the syntax
  // here, for all planes.
  if ((hasLeft && Decide(SaoMerge)) || (hasAbove && Decide(SaoMerge))) return;
  for (uint32_t plane = 0; plane < 3; ++plane) {
    if (!slice.hasOffsets[plane > 0]) continue;
    // type lives outside the loop because the third plane has none of its own in the stream and
    // uses that of the second.
    if (plane < 2) type = !Decide(SaoType) ? None : cabac.Bypass() ? Edge : Band;
    if (type == None) continue;
    // The largest offset grows with the bit depth up to 10 bits: 8 bits give 7, 10 bits and more
    // give 31.
    const uint32_t most = (1u << (std::min(sequence.bitDepths[plane > 0], 10u) - 5)) - 1;
    uint32_t offsets = 0;
    // Counts the offsets that are not 0, as only those have a sign in a band. Two of them make 2 +
    // 5 = 7 bits to pass over below.
    for (int i = 0; i < 4; ++i) offsets += CountOnes(most) > 0;
    if (type == Band) cabac.Bypass(offsets + 5); // their signs, and the place of the band
    // The direction of the edge is sent for luma and for the first chroma plane, and the second
    // chroma plane shares it.
    if (type == Edge && plane < 2) cabac.Bypass(2);
  }
}

// ---- Blocks

void FrameReader::ReadTree(const Block& block) {
  const auto& [x, y, size, depth] = std::tie(block.x, block.y, block.size, block.depth);
  // Quarters that lie wholly outside the picture are not in the stream.
  if (x >= sequence.width || y >= sequence.height || isDamaged) return;
  const uint32_t side = 1u << size, half = side / 2;
  bool isSplit = size > sequence.smallestBlock;
  // The flag is sent just for blocks that fit into the picture. One that crosses an edge keeps
  // isSplit as it is, so it is divided without being asked until the smallest size.
  if (isSplit && x + side <= sequence.width && y + side <= sequence.height)
    isSplit = Decide(SplitBlock + (HasLeft(x) && depths[CellAt(x - 1, y)] > depth) +
                     (HasAbove(y) && depths[CellAt(x, y - 1)] > depth));
  // A block at least as large as a quantizer group opens a new one. With tree blocks of size 6 and
  // a depth of 1, sizes 6 and 5 do so, while blocks of size 4 share the step of their group.
  if (size + picture.quantizerStepDepth >= sequence.treeBlock) isStepKnown = false;
  if (!isSplit) return ReadBlock(block);
  for (uint32_t i = 0; i < 4; ++i)
    ReadTree({.x = x + i % 2 * half, .y = y + i / 2 * half, .size = size - 1, .depth = depth + 1});
}

void FrameReader::ReadBlock(Block block) {
  const auto& [x, y] = std::tie(block.x, block.y);
  block.isLossless = picture.hasLosslessBlocks && Decide(Lossless);
  const bool isSkipped = slice.type != SliceHeader::I && Decide(Skipped + (HasLeft(x) && skipped[CellAt(x - 1, y)]) +
                                                                (HasAbove(y) && skipped[CellAt(x, y - 1)]));
  Fill(depths, block, uint8_t(block.depth));
  Fill(skipped, block, isSkipped);
  // Blocks that are skipped, predicted from other frames or sent as raw samples count as Dc for
  // their neighbours. ReadModes overwrites this where real modes follow.
  Fill(modes, block, Dc);
  if (isSkipped) return ReadMergeIndex();
  block.isIntra = slice.type == SliceHeader::I || Decide(IsIntra);
  const bool hasChroma = sequence.chroma != SequenceSet::NoChroma;
  // The two ones say that chroma may be coded in either plane, so the first call of ReadTransforms
  // asks for it.
  if (block.isIntra ? ReadIntra(block) : ReadInter(block))
    ReadTransforms(block, {x, y, block.size, 0, 0, {hasChroma, hasChroma}});
}

bool FrameReader::ReadIntra(Block& block) {
  // Only blocks of the smallest size can be quartered, so larger ones have no such flag.
  if (block.size == sequence.smallestBlock && !Decide(Parts)) block.part = Part::Quarters;
  const bool mayBePcm = sequence.hasPcm && block.part == Part::Whole && block.size >= sequence.smallestPcm &&
                        block.size <= sequence.largestPcm;
  // Raw samples are announced by a terminating decision, because the arithmetic decoder has to
  // stop before them.
  if (mayBePcm && cabac.Terminate()) {
    ReadPcm(block);
    return false;
  }
  ReadModes(block);
  return true;
}

void FrameReader::ReadPcm(const Block& block) {
  constexpr size_t ChromaHalves[] = {0, 1, 2, 4}; // by the format, as shares of the luma samples
  // For size 3 there are 64 luma samples and, with format 1, 64 / 2 * 1 = 32 for chroma. At 8 bits
  // each that makes 96 bytes.
  const size_t samples = size_t(1) << 2 * block.size, chromaSamples = samples / 2 * ChromaHalves[sequence.chroma];
  const size_t bytes = (samples * sequence.pcmDepths[0] + chromaSamples * sequence.pcmDepths[1] + 7) / 8;
  const Bytes rest = cabac.Rest();
  isDamaged |= !cabac.HasEndMark() || bytes > rest.size();
  // The decoder starts again behind the samples. The contexts are kept outside it and carry on
  // unchanged. The length was checked first, as subspan must not reach past the end.
  if (!isDamaged) cabac.Begin(rest.subspan(bytes));
}

void FrameReader::ReadModes(Block& block) {
  const uint32_t count = block.part == Part::Quarters ? 4 : 1, size = block.size - (count > 1);
  bool areLikely[4] = {};
  // The stream holds the flags of all quarters before the first mode, so the two loops cannot be
  // joined.
  for (uint32_t i = 0; i < count; ++i) areLikely[i] = Decide(IsLikelyMode);
  for (uint32_t i = 0; i < count; ++i) {
    const Block part = {.x = block.x + (i % 2 << size), .y = block.y + (i / 2 << size), .size = size};
    block.modes[i] = ReadMode(part.x, part.y, areLikely[i]);
    // Stored at once, because the next quarter looks at this one as its neighbour.
    Fill(modes, part, block.modes[i]);
  }
  // Full chroma has a mode for each luma mode. The other formats with chroma have one, taken from
  // the first luma mode.
  const uint32_t chromaCount = sequence.chroma == SequenceSet::Full ? count : sequence.chroma != SequenceSet::NoChroma;
  for (uint32_t i = 0; i < chromaCount; ++i) block.chromaModes[i] = ReadChromaMode(block.modes[i]);
}

uint8_t FrameReader::ReadChromaMode(uint8_t lumaMode) {
  constexpr uint8_t Modes[] = {Planar, Down, Across, Dc};
  // table 8-3: Where chroma has half the width only, the same direction in the picture has another number.
  constexpr uint8_t ForHalfWidth[] = {0,  1,  2,  2,  2,  2,  3,  5,  7,  8,  10, 11, 13, 15, 16, 18, 19, 20,
                                      21, 22, 23, 23, 24, 24, 25, 25, 26, 27, 27, 28, 28, 29, 29, 30, 31};
  uint8_t mode = lumaMode;
  if (Decide(ChromaMode)) {
    mode = Modes[cabac.Bypass(2)];
    // Naming the luma mode would waste a number, since the flag above already expresses it. So
    // luma mode 26 with number 1, which is Down, means Oblique.
    if (mode == lumaMode) mode = Oblique;
  }
  return sequence.chroma == SequenceSet::HalfWidth ? ForHalfWidth[mode] : mode;
}

// The neighbours make three modes likely.
uint8_t FrameReader::ReadMode(uint32_t x, uint32_t y, bool isLikely) {
  // The mode above counts only within the same tree block. At its upper edge Dc is assumed, even
  // where HasAbove would hold.
  const bool isInTreeBlock = y & ((1u << sequence.treeBlock) - 1);
  const uint8_t left = HasLeft(x) ? modes[CellAt(x - 1, y)] : uint8_t(Dc);
  const uint8_t above = isInTreeBlock ? modes[CellAt(x, y - 1)] : uint8_t(Dc);
  // The third is the first of Planar, Dc and Down that the neighbours do not use: 5 and 7 give
  // Planar, 0 and 10 give Dc, 0 and 1 give Down. The two lines below replace the list when both
  // neighbours agree.
  std::array<uint8_t, 3> likely = {left, above, left && above ? Planar : left + above != Dc ? Dc : Down};
  if (left == above && left <= Dc) likely = {Planar, Dc, Down};
  // Takes the direction and the ones on either side, going round within 2 to 34: 10 gives 9 and
  // 11, 2 gives 33 and 3.
  if (left == above && left > Dc) likely = {left, uint8_t(2 + (left + 29) % 32), uint8_t(2 + (left - 1) % 32)};
  if (isLikely) return likely[CountOnes(2)];
  uint32_t mode = cabac.Bypass(5);
  // The coded number leaves out the likely modes, and stepping over them works only in rising
  // order. With 0, 1 and 26 likely, 24 becomes 25, 26 and at last 27.
  std::ranges::sort(likely);
  for (const uint8_t other : likely) mode += mode >= other;
  return uint8_t(mode);
}

bool FrameReader::ReadInter(Block& block) {
  block.part = ReadInterPart(block);
  const int count = block.part == Part::Whole ? 1 : block.part == Part::Halves ? 2 : 4;
  bool isMerged = false;
  for (int i = 0; i < count; ++i) isMerged = ReadPrediction(block);
  // A single merged prediction without transforms would have been sent as a skipped block, so here
  // transforms are certain and no flag is read. For several parts the flag is read whatever
  // isMerged says.
  return (isMerged && block.part == Part::Whole) || Decide(HasTransforms);
}

FrameReader::Part FrameReader::ReadInterPart(const Block& block) {
  if (Decide(Parts)) return Part::Whole;
  const bool isFlat = Decide(Parts + 1);
  // At the smallest size a third decision separates upright halves from quarters. Blocks of 8
  // samples cannot be quartered and do not have it.
  if (block.size == sequence.smallestBlock)
    return isFlat || block.size == 3 || Decide(Parts + 2) ? Part::Halves : Part::Quarters;
  // Uneven halves send one more bit for which side is the smaller. The result is still Halves, as
  // the syntax that follows is the same.
  if (sequence.hasUnevenParts && !Decide(Parts + 3)) cabac.Bypass();
  return Part::Halves;
}

bool FrameReader::ReadPrediction(const Block& block) {
  if (Decide(Merge)) {
    ReadMergeIndex();
    return true;
  }
  const bool isSmallest = block.size == 3 && block.part != Part::Whole; // and has no two directions
  const bool isBoth = slice.type == SliceHeader::B && !isSmallest && Decide(Direction + block.depth);
  const bool isSecond = slice.type == SliceHeader::B && !isBoth && Decide(Direction + 4);
  if (!isSecond) ReadMotion(0, /*hasDifference=*/true);
  // When both directions are used, the slice may declare that the second has no difference in the
  // stream.
  if (isSecond || isBoth) ReadMotion(1, /*hasDifference=*/!isBoth || !slice.hasNoSecondDifference);
  return false;
}

void FrameReader::ReadMergeIndex() {
  // The first one has a context, the others have not. With 5 candidates up to three more ones
  // follow, and with a single candidate nothing is read.
  if (slice.mergeCandidates > 1 && Decide(MergeIndex)) CountOnes(slice.mergeCandidates - 2);
}

void FrameReader::ReadMotion(uint32_t list, bool hasDifference) {
  const uint32_t last = slice.listSizes[list] - 1;
  // The first two ones have contexts of their own, the rest have none. A list of 4 has the last
  // index 3, so at most one bit follows after index 2; a list of 1 sends nothing.
  uint32_t index = 0;
  while (index < std::min(last, 2u) && Decide(ReferenceIndex + index)) ++index;
  if (index == 2) CountOnes(last - index);
  if (hasDifference) {
    // The stream alternates between the two ways at each stage, so both first flags come before
    // both second ones. Braces guarantee evaluation from left to right.
    const bool areDifferent[] = {Decide(IsDifferent), Decide(IsDifferent)};
    const bool areFarOff[] = {areDifferent[0] && Decide(IsFarOff), areDifferent[1] && Decide(IsFarOff)};
    for (const int way : {0, 1}) {
      if (areFarOff[way]) ReadLongNumber(1);
      if (areDifferent[way]) cabac.Bypass();
    }
  }
  Decide(Predictor);
}

// Returns an Exp-Golomb number of this order.
uint32_t FrameReader::ReadLongNumber(uint32_t order) {
  constexpr uint32_t Longest = 20;
  // Each one adds a power of two and widens the tail by a bit. For order 0, the bits 110 give 1 +
  // 2 = 3 and leave a tail of 2 bits; with 01 the result is 4.
  uint32_t value = 0;
  while (order < Longest && cabac.Bypass()) value += 1u << order++;
  // The limit bounds both the shift and the width of the tail, and reaching it counts as damage.
  isDamaged |= order == Longest;
  return value + cabac.Bypass(order);
}

// ---- Transforms

void FrameReader::ReadTransforms(const Block& block, Transform transform) {
  const auto& [x, y, size, depth] = std::tie(transform.x, transform.y, transform.size, transform.depth);
  const bool areQuarters = block.isIntra && block.part == Part::Quarters;
  // Quartering an intra block uses up one level of division, which is given back here.
  const uint32_t deepest = block.isIntra ? sequence.intraDepth + areQuarters : sequence.interDepth;
  const bool isSplitWithBlock =
      !depth && (areQuarters || (!block.isIntra && !sequence.interDepth && block.part != Part::Whole));
  // Division is forced above the largest transform and by isSplitWithBlock. The flag is read only
  // when neither applies, and sizes 5, 4 and 3 choose its contexts 0, 1 and 2.
  const bool isSplit = size > sequence.largestTransform || isSplitWithBlock ||
                       (size > sequence.smallestTransform && depth < deepest && Decide(SplitTransform + 5 - size));
  // At half width, chroma is twice as high as wide and makes two squares. A luma size of 3 counts
  // as final here even when divided, as its chroma is not divided further.
  const bool hasTwoSquares = sequence.chroma == SequenceSet::HalfWidth && (!isSplit || size == 3);
  // At size 2 with reduced chroma nothing is read, and the bits handed down from the parent stay
  // valid for the four together.
  if (size > 2 || sequence.chroma == SequenceSet::Full)
    for (uint8_t& squares : transform.chroma) {
      // A plane without chroma in the parent has none below it, and no flag is sent.
      if (!squares) continue;
      squares = Decide(HasChroma + depth);
      if (hasTwoSquares) squares |= uint8_t(Decide(HasChroma + depth) << 1);
    }
  if (!isSplit) return ReadTransform(block, transform);
  const uint32_t half = 1u << size >> 1;
  for (uint32_t i = 0; i < 4 && !isDamaged; ++i)
    ReadTransforms(
        block,
        {x + i % 2 * half, y + i / 2 * half, size - 1, depth + 1, i, {transform.chroma[0], transform.chroma[1]}});
}

void FrameReader::ReadTransform(const Block& block, const Transform& transform) {
  const auto& [x, y, size, depth, index, chroma] = transform;
  // For the smallest four these are the parent's bits, so chroma counts here for each of them, and
  // the first can bring the quantizer step even without luma of its own.
  const bool hasAnyChroma = chroma[0] || chroma[1], isFull = sequence.chroma == SequenceSet::Full;
  // ReadInter has established that something is coded. If the transform is undivided and has no
  // chroma, it must be luma, and the flag is left out.
  const bool hasLuma = (!block.isIntra && !depth && !hasAnyChroma) || Decide(HasLuma + !depth);
  if (!hasLuma && !hasAnyChroma) return;
  if (picture.hasQuantizerSteps && !isStepKnown) ReadQuantizerStep();
  // Modes close to Across are scanned by columns and those close to Down by rows. size is that of
  // luma, so reduced chroma of 4 samples under a luma square of 8 is included.
  const auto orderFor = [&](uint8_t mode) {
    return !block.isIntra || size > 3 ? Diagonal
           : mode >= 6 && mode <= 14  ? Vertical
           : mode >= 22 && mode <= 30 ? Horizontal
                                      : Diagonal;
  };
  // Finds the quarter of the block that holds this transform. In a block of size 3 at (8, 8), a
  // transform at (12, 8) gives part 1.
  const uint32_t half = block.size - 1, part = ((y - block.y) >> half) * 2 + ((x - block.x) >> half);
  const uint32_t quarter = block.part == Part::Quarters ? part : 0;
  if (hasLuma) ReadCoefficients({size, false, block.isLossless, orderFor(block.modes[quarter])});
  // The smallest four share their chroma, which comes with the last.
  if (size == 2 && index < 3 && !isFull) return;
  const ScanOrder order = orderFor(block.chromaModes[isFull ? quarter : 0]);
  // Both squares of one plane come before those of the other. Reduced chroma is one size smaller
  // than luma but not below 2, so luma sizes 3 and 2 both give 2.
  for (const uint8_t squares : chroma)
    for (const int square : {0, 1})
      if (squares >> square & 1)
        ReadCoefficients({isFull ? size : std::max(size - 1, 2u), true, block.isLossless, order});
}

void FrameReader::ReadQuantizerStep() {
  constexpr uint32_t Prefix = 5, Largest = 38;
  // The first decision has a context of its own and the next four share one. Five ones mean that
  // the rest follows as a long number.
  uint32_t step = 0;
  while (step < Prefix && Decide(QuantizerStep + (step > 0))) ++step;
  if (step == Prefix) step += ReadLongNumber(0);
  if (step) cabac.Bypass();
  isDamaged |= step > Largest;
  // Set for a step of 0 too, otherwise the next transform of the group would read another one.
  isStepKnown = true;
}

Place FrameReader::ReadLast(const Square& square) {
  // Luma sizes 2 to 5 begin at 0, 3, 6 and 10, and chroma at 15. The shift lets neighbouring
  // decisions share a context: size 5 has 9 of them, which fall on 10 to 14.
  const uint32_t size = square.size, start = square.isChroma ? 15 : 3 * (size - 2) + ((size - 1) >> 2);
  const uint32_t shift = square.isChroma ? size - 2 : (size + 1) >> 2;
  uint32_t ends[2] = {};
  // The prefixes of column and row both come before either tail, hence the two loops.
  for (const uint32_t way : {0, 1})
    while (ends[way] < 2 * size - 1 && Decide((way ? LastRow : LastColumn) + start + (ends[way] >> shift))) ++ends[way];
  // Up to 3 the prefix is the position. Above, it names a range: 5 gives 1 bit and (2 + 1) << 1 =
  // 6, thus 6 or 7. For 0 and 1 bits wraps around, but it is not used then.
  for (uint32_t& end : ends)
    if (const uint32_t bits = end / 2 - 1; end > 3) end = ((2 + end % 2) << bits) + cabac.Bypass(bits);
  // With the vertical order the stream names the row first.
  if (square.order == Vertical) std::swap(ends[0], ends[1]);
  return {uint8_t(ends[0]), uint8_t(ends[1])};
}

// Whether a coefficient is 0 depends on its place, and on the groups of 4 by 4 to the right and below.
uint32_t SignificantContext(uint32_t size, bool isChroma, ScanOrder order, bool isFirstGroup, Place place,
                            uint32_t neighbours) {
  constexpr uint8_t OfSmallest[4][4] = {{0, 1, 4, 5}, {2, 3, 4, 5}, {6, 6, 8, 8}, {7, 7, 8, 8}};
  // The first index has bit 0 set for a coded group to the right and bit 1 for one below, as
  // ReadCoefficients builds it.
  constexpr uint8_t OfGroup[4][4][4] = {{{2, 1, 1, 0}, {1, 1, 0, 0}, {1, 0, 0, 0}, {0, 0, 0, 0}},
                                        {{2, 2, 2, 2}, {1, 1, 1, 1}, {0, 0, 0, 0}, {0, 0, 0, 0}},
                                        {{2, 1, 0, 0}, {2, 1, 0, 0}, {2, 1, 0, 0}, {2, 1, 0, 0}},
                                        {{2, 2, 2, 2}, {2, 2, 2, 2}, {2, 2, 2, 2}, {2, 2, 2, 2}}};
  const uint32_t start = Significant + (isChroma ? 27 : 0);
  if (size == 2) return start + OfSmallest[place.y][place.x];
  // The very first coefficient has a context to itself, whatever the neighbours hold.
  if (isFirstGroup && !place.x && !place.y) return start;
  const uint32_t context = start + OfGroup[neighbours][place.y][place.x];
  if (isChroma) return context + (size == 3 ? 9 : 12);
  // The largest sum for luma is 2 + 3 + 21 = 26, just below the start of chroma at 27.
  return context + (isFirstGroup ? 0 : 3) + (size > 3 ? 21 : order == Diagonal ? 9 : 15);
}

// Reads one square backwards, from its last coefficient to the first, in groups of 4 by 4. For
// each group it finds which places are not 0 and hands them to ReadLevels in that same falling
// order.
void FrameReader::ReadCoefficients(const Square& square) {
  const auto& [size, isChroma, isLossless, order] = square;
  if (picture.skipsTransforms && !isLossless && size == 2) Decide(SkipsTransform + isChroma);
  const Place last = ReadLast(square);
  const Scan &groups = scans[order][size - 2], &places = scans[order][2];
  const auto find = [](const Scan& scan, Place place) { return int(std::ranges::find(scan, place) - scan.begin()); };
  const int lastGroup = find(groups, {uint8_t(last.x / 4), uint8_t(last.y / 4)});
  const int lastPlace = find(places, {uint8_t(last.x % 4), uint8_t(last.y % 4)});
  // The extra row and column stay false, so groups at the edge can ask for neighbours without a
  // test.
  bool areCoded[9][9] = {}; // by row and column; the last ones lie outside
  levelContext = 1;
  for (int group = lastGroup; group >= 0 && !isDamaged; --group) {
    const auto [x, y] = groups[size_t(group)];
    const uint32_t neighbours = areCoded[y][x + 1] + 2u * areCoded[y + 1][x];
    // The group with the last coefficient certainly holds something, and the first group is taken
    // as coded, so neither has a flag.
    const bool isAsked = group && group < lastGroup;
    areCoded[y][x] = !isAsked || Decide(HasGroup + 2 * isChroma + (neighbours > 0));
    if (!areCoded[y][x]) continue;
    uint8_t found[16];
    size_t count = 0;
    if (group == lastGroup) found[count++] = uint8_t(lastPlace);
    for (int place = group == lastGroup ? lastPlace - 1 : 15; place >= 0; --place) {
      // A group announced as coded whose other 15 places were all 0 must have its coefficient at
      // place 0, which the stream leaves out.
      const bool isKnown = isAsked && !place && !count; // that something is there
      if (isKnown || Decide(SignificantContext(size, isChroma, order, !group, places[size_t(place)], neighbours)))
        found[count++] = uint8_t(place);
    }
    ReadLevels(square, !group, {found, count});
  }
}

void FrameReader::ReadLevels(const Square& square, bool isFirstGroup, std::span<const uint8_t> places) {
  constexpr size_t MostDecided = 8;
  if (places.empty()) return;
  // The second half of a pair of sets is used when the group before had a level above one, which
  // leaves levelContext at 0.
  const uint32_t set = (isFirstGroup || square.isChroma ? 0 : 2) + !levelContext;
  uint32_t levels[16] = {};
  size_t firstLarge = places.size();
  levelContext = 1;
  for (size_t i = 0; i < std::min(places.size(), MostDecided); ++i) {
    levels[i] = Decide(AboveOne + (square.isChroma ? 16 : 0) + 4 * set + levelContext);
    if (levels[i]) firstLarge = std::min(firstLarge, i);
    // Rises from 1 to at most 3 while the levels are one, and falls to 0 for the rest of the group
    // after a larger one. The flags 0, 0, 1, 0 thus use 1, 2, 3 and 0.
    levelContext = levels[i] ? 0 : levelContext ? std::min(levelContext + 1, 3u) : 0;
  }
  // Only the first level above one is asked whether it is also above two.
  if (firstLarge < places.size()) levels[firstLarge] += Decide(AboveTwo + (square.isChroma ? 4 : 0) + set);
  // Places fall, so the difference is the distance between the first and last found in the scan.
  // Places 9 and 4 are 5 apart and save one sign.
  const bool isSignHidden = picture.hidesSigns && !square.isLossless && places.front() - places.back() > 3;
  cabac.Bypass(uint32_t(places.size()) - isSignHidden);
  for (uint32_t i = 0, shift = 0; i < places.size(); ++i) {
    // The most the flags could have told about this level. A smaller value is final; one that
    // reaches it has a rest in the stream. From the ninth level on there were no flags, so a rest
    // always follows.
    const uint32_t mostKnown = i >= MostDecided ? 0 : i == firstLarge ? 2 : 1;
    if (levels[i] < mostKnown) continue;
    const uint32_t level = 1 + levels[i] + ReadRest(shift);
    // Larger levels make the following rests wider: at shift 0 a level of 4 raises it to 1, and
    // from there it takes 7. Each group begins again at 0.
    if (level > 3u << shift) shift = std::min(shift + 1, 4u);
  }
}

// Returns the rest of a level: a small number, or one whose length comes first.
uint32_t FrameReader::ReadRest(uint32_t shift) {
  constexpr uint32_t Small = 4, Longest = 32;
  const uint32_t prefix = CountOnes(Longest);
  // Keeps the tail below at 25 bits or fewer, and the shifts within 32 bits.
  isDamaged |= prefix + shift > Longest - Small;
  if (isDamaged) return 0;
  if (prefix < Small) return (prefix << shift) + cabac.Bypass(shift);
  // Continues where the small numbers stop. At shift 0 a prefix of 3 gives 3, 4 gives 4 or 5 with
  // one bit, and 5 gives 6 to 9 with two.
  return (((1u << (prefix - 3)) + 2) << shift) + cabac.Bypass(prefix - 3 + shift);
}

class H265FrameCheck final : public FrameCheck {
 public:
  Result Look(Bytes packet) override;

 private:
  // Kept from packet to packet, since parameter sets may come long before the frames that use
  // them. The FrameReader in Look lasts for one packet only.
  SliceParser parser;
};

// Decodes the syntax of each slice without building a picture. Whole means that the slices covered
// every tree block. Unknown means that no slice was found or one could not be judged, and Damaged
// that slices failed or left a gap.
FrameCheck::Result H265FrameCheck::Look(Bytes packet) {
  std::optional<FrameReader> frame;
  for (Bytes unit = NextUnit(packet); !unit.empty(); unit = NextUnit(packet)) {
    const uint8_t type = TypeOf(unit);
    // A unit has two header bytes, so anything shorter than three has no content to read.
    if (unit.size() < 3 || IsOfLaterLayer(unit)) continue;
    if (type == SequenceSetUnit || type == PictureSetUnit) parser.AddParameterSet(unit);
    if (type >= FirstSet) continue;
    const std::optional<SliceHeader> slice = parser.Read(unit);
    // Tools that FrameReader does not follow would look like damage, so they are sorted out before
    // any slice data is read.
    if (!slice || !parser.Sequence(*slice).isPlain || parser.Picture(*slice).hasTools) return Result::Unknown;
    if (slice->isFirst) {
      // A new first slice begins another frame, and emplace below would discard the old one
      // together with its gaps.
      if (frame && !frame->IsComplete()) return Result::Damaged;
      frame.emplace(parser.Sequence(*slice), parser.Picture(*slice));
    }
    const std::vector<uint8_t> bytes = WithoutEscapes(unit.subspan(2));
    // The start of the data is checked before subspan uses it. bytes has to live until Read
    // returns, as Read works on a view of it.
    if (!frame || slice->dataStart > bytes.size() || !frame->Read(*slice, Bytes(bytes).subspan(slice->dataStart)))
      return Result::Damaged;
  }
  return !frame ? Result::Unknown : frame->IsComplete() ? Result::Whole : Result::Damaged;
}

} // namespace

} // namespace orva::h265

// Each checker has its own parser, so streams checked side by side do not mix their parameter
// sets.
std::unique_ptr<orva::FrameCheck> orva::CheckH265Frames() { return std::make_unique<h265::H265FrameCheck>(); }
