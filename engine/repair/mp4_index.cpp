/*
 * Walks the boxes of the index and notes where the tables of each track lie. The constructor does
 * it all through FindTables, which mends a name before it parses the box, enters boxes that hold
 * others, and gives the rest to ReadBox for the latest track. Tables are offsets into `content`,
 * not copies, so its layout must stay as it is. Names and counts are mended in place.
 */
#include "engine/repair/mp4_index.h"

#include "engine/bitstream.h"

#include <bit>
#include <tuple>

namespace orva::repair {
namespace {

using mp4::Box;

// MendName has a row of names for each depth from 0 to this one, so going deeper would read past
// them.
constexpr size_t MostDepth = 4;

} // namespace

Mp4Index::Mp4Index(std::vector<uint8_t> bytes) : content(std::move(bytes)) { FindTables(0, content.size()); }

// A flipped bit in the name of a box hides all that is in it.
void Mp4Index::MendName(size_t at, size_t depth) {
  static const std::vector<std::string_view> Names[] = {
      {"trak"},
      {"mdia", "tkhd", "edts"},
      {"minf", "mdhd", "hdlr"},
      {"stbl"},
      {"stsd", "stts", "stsc", "stsz", "stco", "co64", "stss", "ctts", "stps", "stsl"}};
  const auto hasDistance = [&](int bits) {
    return std::ranges::find_if(Names[depth], [&](std::string_view name) {
      return std::popcount(Number(at) ^ ReadBigEndian<uint64_t>(name)) == bits;
    });
  };
  const auto none = Names[depth].end(), likely = hasDistance(1);
  // An exact match has to rule out mending, as known names can be one bit apart: "stsc" would
  // become "stss".
  if (hasDistance(0) == none && likely != none) Store(at, ReadBigEndian<uint64_t>(*likely));
}

void Mp4Index::FindTables(size_t start, size_t end, size_t depth) {
  constexpr std::string_view Parents[] = {"trak", "mdia", "edts", "minf", "stbl"};
  constexpr size_t NameAt = 4, HeadBytes = 8;
  while (start + HeadBytes <= end) {
    MendName(start + NameAt, depth);
    const std::optional<Box> box = mp4::ParseBox(Bytes(content).subspan(start, end - start), end - start);
    if (!box || box->size > end - start) return;
    const size_t inside = start + box->headerBytes;
    // From here on, `start` is the end of this box, and so the limit for what is inside.
    start += box->size;
    if (box->type == "trak") tracks.emplace_back();
    if (std::ranges::count(Parents, box->type) && depth < MostDepth)
      FindTables(inside, start, depth + 1);
    else if (!tracks.empty())
      ReadBox(tracks.back(), box->type, inside, start);
  }
}

void Mp4Index::ReadBox(Track& track, const std::string& name, size_t start, size_t end) {
  constexpr size_t FlagBytes = 4, FormatAt = 12, FormatBytes = 4;
  constexpr std::tuple<std::string_view, Table Track::*, size_t> tables[] = {
      {"stts", &Track::durations, 8}, {"ctts", &Track::delays, 8},    {"stsc", &Track::runs, 12},
      {"stco", &Track::positions, 4}, {"co64", &Track::positions, 8}, {"stss", &Track::keyFrames, 4}};
  const size_t numbers = start + FlagBytes;
  // ReadTable subtracts the count from the room, which would wrap around in a shorter box.
  if (numbers + CountBytes > end) return;
  const bool isOfPositions = name == "stco" || name == "co64";
  for (const auto& [own, table, entryBytes] : tables)
    if (name == own && (!isOfPositions || Number(numbers))) // A camera may have kept room for the other.
      track.*table = ReadTable(numbers, end, entryBytes);
  // In version 1, both dates before the duration take 8 bytes instead of 4, which moves it from 16
  // to 24, and it is 8 bytes wide itself.
  const bool isLong = content[start] == 1;
  if (name == "mdhd" && start + (isLong ? 32 : 20) <= end)
    track.duration = isLong ? Number(start + 24, 8) : Number(start + 16);
  if (name == "elst" && !isLong) track.edits = ReadTable(numbers, end, 12);
  if (name == "stsd" && start + FormatAt + FormatBytes <= end) {
    const std::string_view format = AsText(content).substr(start + FormatAt, FormatBytes);
    track.hasOneFormat = Number(numbers) == 1;
    track.codec = format == "avc1" || format == "avc3"   ? color::H264
                  : format == "hvc1" || format == "hev1" ? color::H265
                                                         : 0;
  }
  if (name == "stsz" && numbers + 2 * CountBytes <= end) {
    track.sizes = ReadTable(numbers + CountBytes, end, 4);
    if (track.sizes.entries) Store(numbers, 0); // This is the size that all have, where there is no table.
    track.commonSize = Number(numbers);
  }
}

// A table fills its box, but for some writers, which leave room behind it. Where one bit of its count would tell the
// same, that room is empty.
Mp4Index::Table Mp4Index::ReadTable(size_t start, size_t end, size_t entryBytes) {
  Table table = {start + CountBytes, (end - start - CountBytes) / entryBytes, entryBytes};
  const uint64_t stated = Number(start);
  const bool isShort = stated && stated < table.entries, mayBeOneBit = std::has_single_bit(stated ^ table.entries);
  // With room for 100 entries, a count of 90 differs in several bits and is kept. 36 differs in
  // one, so it becomes 100, unless the last entry begins with four zero bytes.
  if (isShort && (!mayBeOneBit || !Number(table.At(table.entries - 1)))) table.entries = size_t(stated);
  // Without entries the count stays, as it does in an "stsz" where all samples have the same size.
  if (table.entries) Store(start, table.entries);
  return table;
}

} // namespace orva::repair
