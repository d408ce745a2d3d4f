// Sections 7.3.4 and 7.3.5 of the standard.
#include "companions/engine/syntax/frame_check.h"
#include "companions/engine/syntax/h264_macroblock.h"

namespace orva::h264 {
namespace {

// ---- Types of macroblocks

enum Lists : uint8_t { Neither, First, Second, Both }; // that a part is predicted from

// A part is predicted as a whole. Its place and size are in cells.
struct Part {
  uint8_t x, y, width, height;
  // The values are bits, so list n predicts a part when `lists >> n & 1` is set. Both is 3 and has
  // the two bits, Neither has none.
  Lists lists;
};

// These are the two halves of the types from 4 on in B slices, of which every other one is divided side by side.
constexpr Lists halvesInB[][2] = {{First, First}, {Second, Second}, {First, Second}, {Second, First}, {First, Both},
                                  {Second, Both}, {Both, First},    {Both, Second},  {Both, Both}};

// These are the quarters: their lists, and the size of their parts.
struct Quarter {
  Lists lists;
  uint8_t width, height;
};
constexpr Quarter quartersInP[] = {{First, 2, 2}, {First, 2, 1}, {First, 1, 2}, {First, 1, 1}};
// The first entry is a direct quarter. Its size of 1 by 1 yields four parts, but as they name no
// list, ReadMotion passes over them.
constexpr Quarter quartersInB[] = {{Neither, 1, 1}, {First, 2, 2},  {Second, 2, 2}, {Both, 2, 2}, {First, 2, 1},
                                   {First, 1, 2},   {Second, 2, 1}, {Second, 1, 2}, {Both, 2, 1}, {Both, 1, 2},
                                   {First, 1, 1},   {Second, 1, 1}, {Both, 1, 1}};

struct Type {
  enum Division : uint8_t { Direct, Whole, Halves, Quarters, Intra } division = Direct;
  bool isSideBySide = false, hasFirstReferences = false;
  Lists lists[2] = {First, First};
  uint32_t intra = 0;
};

// Intra types follow the inter types, so their numbers begin later where a slice has more lists.
// In a B slice (two lists) the number 30 gives the intra type 30 - 23 = 7.
Type DescribeType(uint32_t lists, uint32_t number) {
  constexpr uint32_t FirstIntra[] = {0, 5, 23}, WholeInB = 3, QuartersInB = 22;
  if (number >= FirstIntra[lists]) return {.division = Type::Intra, .intra = number - FirstIntra[lists]};
  if (lists == 1) {
    if (!number) return {.division = Type::Whole};
    if (number < 3) return {.division = Type::Halves, .isSideBySide = number == 2};
    // Type 4 names no references, because all its quarters use the first one.
    return {.division = Type::Quarters, .hasFirstReferences = number == 4};
  }
  if (!number) return {};
  if (number <= WholeInB) return {.division = Type::Whole, .lists = {Lists(number)}};
  // This has to come before the table, which ends at number 21: 22 / 2 - 2 would be 9, one past
  // its last entry.
  if (number == QuartersInB) return {.division = Type::Quarters};
  // Two numbers share an entry, first upper and lower, then side by side. Numbers 8 and 9 both
  // give entry 2, {First, Second}, and 9 is the one side by side.
  const auto& halves = halvesInB[number / 2 - 2];
  return {.division = Type::Halves, .isSideBySide = number % 2 == 1, .lists = {halves[0], halves[1]}};
}

// ---- Slices

constexpr uint32_t CellOf(uint32_t x, uint32_t y) { return 4 * y + x; }

// Walks through the macroblocks of one slice and asks the ElementReader for their elements in the
// order of the stream. The reader knows how they are coded, this class knows which ones come. They
// share the macroblock `now`: what is stored there decides what is read next, and how neighbours
// to the right and below are read later. So an element has to be stored before the next one that
// depends on it is asked for. Read is meant to run once, and Used is complete after it.
class SliceReader {
 public:
  // The next slice, or the frame's end, is at the macroblock `end`. Those of a pair follow each other.
  SliceReader(const SliceHeader& slice, ElementReader& elements, std::span<Macroblock> frame, uint32_t number,
              size_t end)
      : slice(slice), elements(elements), frame(frame), number(number), end(end) {}

  // Returns the macroblock behind the last one, or nothing when the slice is damaged.
  std::optional<uint32_t> Read();
  const UsedReferences& Used() const { return used; }

 private:
  // `exists` is tested first, since the address may have wrapped below 0. Entries left from other
  // slices or earlier frames carry another number and so count as no neighbour.
  const Macroblock* Neighbour(bool exists, uint32_t address) const {
    return exists && frame[address].slice == number ? &frame[address] : nullptr;
  }
  void Begin(uint32_t address);
  void BeginInPair(uint32_t address);
  void BeginPair(uint32_t address);
  void ReadFields(uint32_t address);
  void ReadMacroblock();
  void ReadPcm();
  void ReadIntra(uint32_t type);
  void ReadInter(const Type& type);
  bool ReadQuarters(bool hasFirstReferences); // returns whether they allow large transforms
  void ReadMotion(std::span<const Part> references, std::span<const Part> parts, bool hasFirstReferences);
  void ReadRest(bool mayHaveLargeTransform);
  void ReadBlocks();
  void ReadLuma(uint32_t plane);
  void DeriveReferences();

  const SliceHeader& slice;
  ElementReader& elements;
  const std::span<Macroblock> frame;
  const uint32_t number;
  const size_t end;
  const Macroblock *leftPair = nullptr, *abovePair = nullptr; // the upper one of each
  // With pairs this changes from pair to pair: BeginPair guesses it and ReadFields corrects it.
  // Otherwise it keeps this value.
  bool hasFields = slice.isField;
  Macroblock* now = nullptr;
  // One mask for each list. Bit n stands for the reference with index n, counted in whole frames
  // if the slice is one.
  UsedReferences used = {};
};

// What a macroblock or a part leaves out follows from its neighbours, which have named their references, and from the
// first of each list; in the temporal mode from any.
void SliceReader::DeriveReferences() {
  for (uint32_t list = 0; list < slice.lists; ++list) used[list] |= 1;
  // Any reference of the first list may be needed here, so all its bits are set.
  if (slice.hasTemporalPrediction) used[0] = UINT32_MAX;
}

// Resets the macroblock, whose kind is then Skipped until its type is read. ReadFields calls this
// a second time, which loses nothing, as no element has been stored by then.
void SliceReader::Begin(uint32_t address) {
  const uint32_t width = slice.sequence.width;
  now = &frame[address];
  *now = {.slice = number, .isField = hasFields};
  if (slice.HasPairs()) return BeginInPair(address);
  // Without pairs a single macroblock lies to the left, so it serves the upper and the lower rows
  // alike.
  const Macroblock* const left = Neighbour(address % width, address - 1);
  elements.Begin(*now, {left, left, Neighbour(address >= width, address - width)});
}

// A pair has either the two fields of its place, or its upper and its lower half.
void SliceReader::BeginInPair(uint32_t address) {
  const uint32_t isLower = address % 2;
  ElementReader::Neighbours neighbours;
  if (leftPair && leftPair->isField == hasFields) {
    neighbours.left = neighbours.lowerLeft = leftPair + isLower;
  } else if (leftPair) {
    // The pair to the left is divided the other way, so the rows don't line up. For a field, rows
    // 0 and 1 lie beside rows 0 and 2 of the upper macroblock, and rows 2 and 3 beside the same
    // rows of the lower one. For a half of a frame, both pointers name the upper field: the upper
    // half spans its rows 0 and 1, the lower half its rows 2 and 3.
    neighbours.left = leftPair;
    neighbours.lowerLeft = leftPair + hasFields;
    neighbours.leftRows = hasFields ? std::array<uint8_t, 4>{0, 2, 0, 2}
                          : isLower ? std::array<uint8_t, 4>{2, 2, 3, 3}
                                    : std::array<uint8_t, 4>{0, 0, 1, 1};
  }
  // The lower half of a frame pair lies under its own upper half. Otherwise the neighbour is in
  // the pair above: its lower macroblock, except for an upper field under a pair of fields, which
  // takes the upper field there.
  if (isLower && !hasFields)
    neighbours.above = now - 1;
  else if (abovePair)
    neighbours.above = abovePair + (isLower || !hasFields || !abovePair->isField);
  elements.Begin(*now, neighbours);
}

// A pair that is skipped is like its neighbour.
void SliceReader::BeginPair(uint32_t address) {
  // Addresses run through a pair before going on to the right, so a row of pairs takes twice the
  // width. With a width of 10, the pair at 24 has its left neighbour at 22 and the one above at 4.
  const uint32_t row = 2 * slice.sequence.width;
  leftPair = Neighbour(address % row, address - 2);
  abovePair = Neighbour(address >= row, address - row);
  hasFields = leftPair ? leftPair->isField : abovePair && abovePair->isField;
}

void SliceReader::ReadFields(uint32_t address) {
  // The flag is coded by how many of the two neighbouring pairs have fields: 0, 1 or 2.
  hasFields = elements.HasFields(uint32_t(leftPair && leftPair->isField) + (abovePair && abovePair->isField));
  // The upper one was skipped and began with the guess of BeginPair. Later pairs look at its
  // isField to learn about the whole pair, so it must agree.
  if (address % 2) frame[address - 1].isField = hasFields;
  // The neighbours depend on hasFields, so they are chosen anew before the type is read.
  Begin(address);
}

std::optional<uint32_t> SliceReader::Read() {
  for (uint32_t address = slice.firstMacroblock; address < end;) {
    const bool isUpper = slice.HasPairs() && address % 2 == 0, isLower = slice.HasPairs() && !isUpper;
    if (isUpper) BeginPair(address);
    Begin(address);
    // Nothing more needs storing here, because Begin has left the kind as Skipped.
    if (elements.IsSkipped()) {
      DeriveReferences();
    } else {
      // The first of a pair that is not skipped says it for both.
      if (isUpper || (isLower && now[-1].kind == Macroblock::Kind::Skipped)) ReadFields(address);
      ReadMacroblock();
    }
    ++address;
    if (elements.IsDamaged()) return std::nullopt;
    // A slice holds whole pairs, so its end is not asked for between the two halves.
    if (isUpper) continue;
    if (elements.IsAtEnd(/*isLast=*/address == end)) return elements.EndsWell() ? std::optional(address) : std::nullopt;
  }
  // The slice went on where it had to end, or it began at or behind `end`.
  return std::nullopt;
}

void SliceReader::ReadMacroblock() {
  constexpr uint32_t Pcm = 25;
  const Type type = DescribeType(slice.lists, elements.Type());
  if (type.division != Type::Intra) return ReadInter(type);
  // Intra type 0 has a mode for each block, 1 to 24 are predicted as a whole, and from 25 on the
  // samples come uncoded.
  if (type.intra >= Pcm) return ReadPcm();
  ReadIntra(type.intra);
}

void SliceReader::ReadPcm() {
  constexpr uint32_t LumaSamples = 256, ChromaSamples[] = {0, 128, 256, 512}; // by the format
  now->kind = Macroblock::Kind::Pcm;
  // Samples that come uncoded count as fully coded for the neighbours that choose their codes by
  // this one.
  now->codedLuma = 15;
  now->codedChroma = 2;
  now->codedCells = UINT64_MAX;
  // With depths of 8 bits and chroma format 1 these are 256 * 8 + 128 * 8 = 3072 bits.
  elements.SkipPcm(LumaSamples * slice.sequence.bitDepths[0] +
                   ChromaSamples[slice.sequence.chromaFormat] * slice.sequence.bitDepths[1]);
}

void SliceReader::ReadIntra(uint32_t type) {
  constexpr uint32_t FirstWithLuma = 13;
  now->kind = type ? Macroblock::Kind::WholeIntra : Macroblock::Kind::Intra;
  if (!type) {
    now->hasLargeTransform = slice.hasLargeTransforms && elements.HasLargeTransform();
    // There is one mode for each transform block: 4 large or 16 small ones.
    for (int i = now->hasLargeTransform ? 4 : 16; i; --i) elements.IntraMode();
  }
  if (slice.sequence.HasSmallChroma()) now->chromaMode = elements.ChromaMode();
  // The size of the transform has been read above, before the modes, so it must not be read again.
  if (!type) return ReadRest(/*mayHaveLargeTransform=*/false);
  now->codedLuma = type >= FirstWithLuma ? 15 : 0;
  // Types 1 to 24 contain the coded pattern, so CodedPattern isn't called. Type 18 has all luma,
  // and 17 / 4 % 3 = 1, the first coefficients of chroma.
  now->codedChroma = uint8_t((type - 1) / 4 % 3);
  elements.QuantizerStep(/*isThere=*/true);
  // This is called even if codedLuma is 0, because the first coefficients of luma have a block of
  // their own here.
  ReadBlocks();
}

void SliceReader::ReadInter(const Type& type) {
  now->kind = type.division == Type::Direct ? Macroblock::Kind::Direct : Macroblock::Kind::Inter;
  if (type.division == Type::Direct) {
    DeriveReferences();
    return ReadRest(slice.sequence.hasLargeDirectParts);
  }
  if (type.division == Type::Quarters) return ReadRest(ReadQuarters(type.hasFirstReferences));
  const Part whole = {0, 0, 4, 4, type.lists[0]};
  const Part upper = {0, 0, 4, 2, type.lists[0]}, lower = {0, 2, 4, 2, type.lists[1]};
  const Part left = {0, 0, 2, 4, type.lists[0]}, right = {2, 0, 2, 4, type.lists[1]};
  const std::vector<Part> parts = type.division == Type::Whole ? std::vector{whole}
                                  : type.isSideBySide          ? std::vector{left, right}
                                                               : std::vector{upper, lower};
  // Each of these parts has its own reference and its own difference, so one list serves for both.
  ReadMotion(parts, parts, /*hasFirstReferences=*/false);
  ReadRest(/*mayHaveLargeTransform=*/true);
}

bool SliceReader::ReadQuarters(bool hasFirstReferences) {
  std::vector<Part> quarters, parts;
  bool areLarge = true;
  for (uint8_t i = 0; i < 4; ++i) {
    const uint32_t type = elements.QuarterType();
    // The remainder keeps the index inside the table, whatever number the reader returns.
    const Quarter& quarter = slice.lists == 1 ? quartersInP[type % 4] : quartersInB[type % std::size(quartersInB)];
    const uint8_t x = i % 2 * 2, y = i / 2 * 2;
    // A width and height that add up to 4 mean that the quarter is undivided. One large transform
    // must not cross the border of a part.
    areLarge &= quarter.lists ? quarter.width + quarter.height == 4 : slice.sequence.hasLargeDirectParts;
    if (!quarter.lists) DeriveReferences();
    // A quarter has one reference for each list it uses, but a difference for each of its parts.
    // Hence the two lists, which are read after all four types.
    quarters.push_back({x, y, 2, 2, quarter.lists});
    for (uint8_t partY = 0; partY < 2; partY += quarter.height)
      for (uint8_t partX = 0; partX < 2; partX += quarter.width)
        parts.push_back({uint8_t(x + partX), uint8_t(y + partY), quarter.width, quarter.height, quarter.lists});
  }
  ReadMotion(quarters, parts, hasFirstReferences);
  return areLarge;
}

// The stream has all references of the first list, then those of the second, then the differences
// in the same order. Results are stored for all cells of a part at once, so that the next part
// finds them in whichever cell it borders on.
void SliceReader::ReadMotion(std::span<const Part> references, std::span<const Part> parts, bool hasFirstReferences) {
  const auto forCells = [](const Part& part, auto use) {
    for (uint32_t y = part.y; y < part.y + part.height; ++y)
      for (uint32_t x = part.x; x < part.x + part.width; ++x) use(CellOf(x, y));
  };
  for (uint32_t list = 0; list < slice.lists; ++list)
    for (const Part& part : references) {
      if (!(part.lists >> list & 1)) continue;
      const bool isFieldOfFrame = now->isField && !slice.isField; // whose reference frames count as two fields each
      // A reference is not in the stream if there is no choice. A field macroblock in a frame has
      // two fields to choose from even if the list has one frame.
      const bool isNamed = (slice.listSizes[list] > 1 || isFieldOfFrame) && !hasFirstReferences;
      const uint32_t index = isNamed ? elements.ReferenceIndex(list, CellOf(part.x, part.y)) : 0;
      // Index 5 of a field macroblock in a frame means frame 2, so bit 2 is set. The shift has 64
      // bits, so that an index from 32 to 63 is dropped instead of being undefined.
      used[list] |= uint32_t(uint64_t(1) << (index >> isFieldOfFrame));
      // Index 0 sets neither mask, 1 sets the first, and 2 or more set both. The index is not
      // halved here.
      if (index) forCells(part, [&](uint32_t cell) { now->laterReferences[list] |= uint16_t(1u << cell); });
      if (index > 1) forCells(part, [&](uint32_t cell) { now->farReferences[list] |= uint16_t(1u << cell); });
    }
  for (uint32_t list = 0; list < slice.lists; ++list)
    for (const Part& part : parts) {
      if (!(part.lists >> list & 1)) continue;
      const std::array<uint8_t, 2> difference = elements.Difference(list, CellOf(part.x, part.y));
      forCells(part, [&](uint32_t cell) { now->differences[list][cell] = difference; });
    }
}

void SliceReader::ReadRest(bool mayHaveLargeTransform) {
  elements.CodedPattern();
  // CodedPattern has just set codedLuma. Without luma the size of its transform is not in the
  // stream.
  if (now->codedLuma && mayHaveLargeTransform && slice.hasLargeTransforms)
    now->hasLargeTransform = elements.HasLargeTransform();
  const bool hasBlocks = now->codedLuma || now->codedChroma;
  // The reader is told even when no step follows.
  elements.QuantizerStep(hasBlocks);
  if (hasBlocks) ReadBlocks();
}

void SliceReader::ReadLuma(uint32_t plane) {
  const bool isWhole = now->kind == Macroblock::Kind::WholeIntra;
  if (isWhole) elements.Block(BlockKind::FirstLuma, Macroblock::FirstCoefficients + plane);
  for (uint32_t quarter = 0; quarter < 4 && !elements.IsDamaged(); ++quarter) {
    if (!(now->codedLuma >> quarter & 1)) continue;
    // Quarter 3 of plane 1 begins at cell 16 + 4 * 2 + 2 = 26, and its small blocks are 26, 27, 30
    // and 31.
    const uint32_t cell = Macroblock::PlaneCells * plane + CellOf(quarter % 2 * 2, quarter / 2 * 2);
    if (now->hasLargeTransform) {
      elements.Block(BlockKind::LargeLuma, cell);
      continue;
    }
    for (const uint32_t part : {cell, cell + 1, cell + 4, cell + 5})
      elements.Block(isWhole ? BlockKind::RestOfLuma : BlockKind::Luma, part);
  }
}

void SliceReader::ReadBlocks() {
  constexpr uint32_t ChromaCells[] = {0, 4, 8, 0}; // by the format
  ReadLuma(0);
  // Chroma in full size is coded like luma, and codedLuma stands for all three planes.
  if (slice.sequence.chromaFormat == SequenceSet::Full)
    for (const uint32_t plane : {1, 2}) ReadLuma(plane);
  if (!now->codedChroma || !slice.sequence.HasSmallChroma()) return; // A damaged frame may claim chroma that it lacks.
  // The first coefficients of both planes come before the rest of either.
  for (const uint32_t plane : {1, 2}) elements.Block(BlockKind::FirstChroma, Macroblock::FirstCoefficients + plane);
  if (now->codedChroma < 2) return;
  for (const uint32_t plane : {1, 2})
    for (uint32_t cell = 0; cell < ChromaCells[slice.sequence.chromaFormat]; ++cell)
      elements.Block(BlockKind::RestOfChroma, Macroblock::PlaneCells * plane + cell);
}

// ---- Frames

class H264FrameCheck final : public FrameCheck {
 public:
  Result Look(Bytes packet) override;
  const std::vector<UsedReferences>& Used() const override { return used; }

 private:
  std::optional<uint32_t> ReadSlice(Bytes unit, const SliceHeader& slice, Bytes rest);

  SliceParser parser;
  // It is kept from packet to packet without being cleared; the slice numbers tell old entries
  // from new ones.
  std::vector<Macroblock> frame;
  // It is raised before use and not reset with a new frame, so 0, the number of an untouched
  // macroblock, belongs to no slice.
  uint32_t slices = 0; // so far
  std::vector<UsedReferences> used;
};

bool CanFollow(const SliceHeader& slice) { return !slice.sequence.hasSeparatePlanes && !slice.isRedundant; }

// Returns where the next slice begins, if that is behind this one.
std::optional<uint32_t> FindNextSlice(Bytes rest, const SliceHeader& slice) {
  for (Bytes unit = NextUnit(rest); !unit.empty(); unit = NextUnit(rest)) {
    if (TypeOf(unit) != SliceUnit && TypeOf(unit) != IdrUnit) continue;
    // With pairs the header counts pairs, so 30 there means macroblock 60.
    const uint32_t first = BitReader(unit.subspan(1)).Number() << slice.HasPairs();
    // A number that doesn't rise belongs to another picture, such as the second field, and the
    // frame's size is the limit instead.
    return first > slice.firstMacroblock ? std::optional(first) : std::nullopt;
  }
  return std::nullopt;
}

// `rest` is what follows in the packet.
std::optional<uint32_t> H264FrameCheck::ReadSlice(Bytes unit, const SliceHeader& slice, Bytes rest) {
  std::unique_ptr<ElementReader> elements;
  std::vector<uint8_t> bytes;
  if (slice.isCabac) {
    // The position of the data counts bits without escapes, so they are removed first. CABAC
    // begins at a whole byte: position 13 leads to byte 2.
    bytes = WithoutEscapes(unit.subspan(1));
    elements = ReadCabac(slice, Bytes(bytes).subspan(std::min((slice.at.data + 7) / 8, bytes.size())));
  } else {
    BitReader bits(unit.subspan(1));
    while (bits.Position() < slice.at.data) bits.Flag();
    elements = ReadVariableLengths(slice, bits);
  }
  const size_t end = std::min<size_t>(FindNextSlice(rest, slice).value_or(UINT32_MAX), frame.size());
  SliceReader reader(slice, *elements, frame, ++slices, end);
  const std::optional<uint32_t> next = reader.Read();
  // A damaged slice is entered too, with what it had used up to there.
  used.push_back(reader.Used());
  return next;
}

// Goes through the units of a packet, keeps parameter sets for later slices, and reads each slice
// up to the first that is damaged or can't be judged. `next` links the slices: it is where the
// last one ended and the following one has to begin.
FrameCheck::Result H264FrameCheck::Look(Bytes packet) {
  used.clear();
  std::optional<uint32_t> next; // macroblock
  for (Bytes unit = NextUnit(packet); !unit.empty(); unit = NextUnit(packet)) {
    const uint8_t type = TypeOf(unit);
    if (type == SequenceSetUnit || type == PictureSetUnit) parser.AddParameterSet(unit);
    if (type > SliceUnit && type < IdrUnit) return Result::Unknown;
    if (type != SliceUnit && type != IdrUnit) continue;
    const std::optional<SliceHeader> slice = parser.Read(unit);
    if (!slice || !CanFollow(*slice)) return Result::Unknown;
    // One may be lost, or they come in another order. A decoder knows.
    const bool isNext = slice->firstMacroblock == next.value_or(0) || (!slice->firstMacroblock && next == frame.size());
    if (!isNext) return Result::Unknown;
    // A field has half the rows. With 120 by 68 macroblocks, a frame has 8160 and a field 4080.
    frame.resize(size_t(slice->sequence.width) * slice->sequence.height / (slice->isField ? 2 : 1));
    if (!(next = ReadSlice(unit, *slice, packet))) return Result::Damaged;
  }
  // Without any slice `next` is empty, which equals no size, so the result is Unknown.
  return next == frame.size() ? Result::Whole : Result::Unknown;
}

} // namespace
} // namespace orva::h264

// Use one object for a whole stream, since the parameter sets from earlier packets are kept in it.
std::unique_ptr<orva::FrameCheck> orva::CheckH264Frames() { return std::make_unique<h264::H264FrameCheck>(); }
