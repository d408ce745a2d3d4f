/*
 * Compares the indexes of an AVI file with the chunks that were passed in, and returns patches
 * that rename the contradicting ones so that readers skip them. HideFalseOnes drives this: it
 * judges a plain index by itself, but the stream indexes in the header together with all their
 * parts. Both checks read entries through the file window and look each one up with Has. So every
 * chunk must have been passed before HideFalseOnes is called.
 */
#include "engine/repair/avi_indexes.h"

#include "companions/bytes.h"

extern "C" {
#include <libavutil/intreadwrite.h>
}

#include <algorithm>

namespace orva::repair {
namespace {

using source::Patch;

constexpr size_t HeadBytes = 8; // of a chunk
constexpr uint32_t PlainIndex = FourCc("idx1");

// The name of a chunk begins with the number of its stream, that of an index ends with it.
uint32_t StreamOf(uint32_t name) { return (name & 0xFFFF) == ('i' | 'x' << 8) ? name >> 16 : name & 0xFFFF; }
// Takes 16 bits, as a higher one would spoil the second digit: "01wb" gives '0' in the low byte
// and '1' above it.
bool IsStream(uint32_t number) {
  const auto isDigit = [](uint32_t letter) { return letter >= '0' && letter <= '9'; };
  return isDigit(number & 0xFF) && isDigit(number >> 8);
}

const uint8_t* Read(FileWindow& window, uint64_t position, size_t count) {
  const Bytes bytes = window.From(position, count);
  return bytes.size() < count ? nullptr : bytes.data();
}

} // namespace

// The binary search relies on the chunks being passed in ascending order. Without `bytes`, any
// size matches.
bool AviIndexes::Has(uint64_t start, uint32_t stream, std::optional<uint32_t> bytes) const {
  const auto chunk = std::ranges::lower_bound(chunks, start, {}, &Chunk::start);
  return chunk != chunks.end() && chunk->start == start && StreamOf(chunk->name) == stream &&
         chunk->bytes == bytes.value_or(chunk->bytes);
}

// Writers count the positions from various places, which the first entry shows: it leads to the first chunk.
bool AviIndexes::IsPlainIndexTrue(FileWindow& window, const Chunk& index) const {
  constexpr size_t EntryBytes = 16, PositionAt = 8, SizeAt = 12;
  constexpr uint32_t List = FourCc("rec ");
  const auto first = std::ranges::find_if(chunks, [](const Chunk& chunk) { return IsStream(chunk.name & 0xFFFF); });
  std::optional<uint64_t> origin;
  for (uint64_t at = 0; at + EntryBytes <= index.bytes; at += EntryBytes) {
    const uint8_t* const entry = Read(window, index.start + HeadBytes + at, EntryBytes);
    if (!entry) return false;
    const uint32_t name = AV_RL32(entry), position = AV_RL32(entry + PositionAt), bytes = AV_RL32(entry + SizeAt);
    const bool isOther = name == List || (name && !bytes && !IsStream(StreamOf(name))); // Some begin with an empty one.
    if (isOther) continue;
    // There is a first chunk here, because HideFalseOnes returns early without one. If it starts
    // at 2060 and its entry says 4, the origin is 2056, and an entry with 1028 must lead to 3084.
    // A position above the start wraps around, which the later addition undoes.
    if (!origin) origin = first->start - position;
    if (!Has(*origin + position, StreamOf(name), bytes)) return false;
  }
  return true;
}

// Long files have an index for each stream, in parts that lie among the media, and one of these parts in the header.
bool AviIndexes::IsStreamIndexTrue(FileWindow& window, uint64_t content) const {
  constexpr size_t HeaderBytes = 24, CountAt = 4, NameAt = 8, OriginAt = 12;
  constexpr uint32_t IsNoKeyFrame = 1u << 31;
  const uint8_t* const header = Read(window, content, HeaderBytes);
  if (!header) return false;
  const bool isOfParts = header[3] == 0;
  const size_t entryBytes = 4 * AV_RL16(header);
  const uint32_t count = AV_RL32(header + CountAt), stream = StreamOf(AV_RL32(header + NameAt));
  // Entries lead to the data behind a chunk's head, while the chunks are known by where the head
  // starts.
  const uint64_t origin = AV_RL64(header + OriginAt) - HeadBytes;
  // A shorter entry could not hold the fields read below.
  if (entryBytes < (isOfParts ? 16 : 8)) return false;
  for (uint32_t number = 0; number < count; ++number) {
    const uint8_t* const entry = Read(window, content + HeaderBytes + number * entryBytes, entryBytes);
    if (!entry) return false;
    // An entry for a part holds a full file position, and its size is not compared. Other entries
    // count from the origin, with a flag in the top bit of the size.
    if (isOfParts ? !Has(AV_RL64(entry), stream, std::nullopt)
                  : !Has(origin + AV_RL32(entry), stream, AV_RL32(entry + 4) & ~IsNoKeyFrame))
      return false;
  }
  return true;
}

std::vector<Patch> AviIndexes::HideFalseOnes(FileWindow& window) const {
  constexpr std::string_view InHeader = "indx", Unused = "JUNK";
  constexpr uint64_t LargestHeader = 1 << 20;
  std::vector<Patch> patches;
  const auto hide = [&](uint64_t start) {
    // Only the four letters of the name change, so the size behind them still leads past the
    // hidden index.
    patches.push_back({start, start + Unused.size(), {Unused.begin(), Unused.end()}});
  };
  if (std::ranges::none_of(chunks, [](const Chunk& chunk) { return IsStream(chunk.name & 0xFFFF); })) return patches;
  bool arePartsTrue = true;
  for (const Chunk& chunk : chunks) {
    const bool isPart = (chunk.name & 0xFFFF) == ('i' | 'x' << 8);
    if (isPart) arePartsTrue = arePartsTrue && IsStreamIndexTrue(window, chunk.start + HeadBytes);
    if (chunk.name == PlainIndex && !IsPlainIndexTrue(window, chunk)) hide(chunk.start);
  }
  const size_t headerBytes = size_t(std::min(chunks.front().start, LargestHeader));
  const std::string header(AsText(window.From(0, headerBytes)).substr(0, headerBytes));
  std::vector<size_t> heads;
  for (size_t at = 0; (at = header.find(InHeader, at)) != header.npos; at += HeadBytes) {
    arePartsTrue = arePartsTrue && IsStreamIndexTrue(window, at + HeadBytes);
    heads.push_back(at);
  }
  // One false part condemns every index in the header, since they lead to the parts.
  if (!arePartsTrue) std::ranges::for_each(heads, hide);
  // The plain index was added before the header's indexes, which lie ahead of it.
  std::ranges::sort(patches, {}, &Patch::start);
  return patches;
}

} // namespace orva::repair
