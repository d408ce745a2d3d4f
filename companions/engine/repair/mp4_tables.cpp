#include "companions/engine/repair/mp4_tables.h"

#include "companions/bytes.h"
#include "companions/engine/repair/stored_units.h"

#include <algorithm>
#include <bit>
#include <iterator>
#include <numeric>
#include <tuple>
#include <utility>

namespace orva::repair {
namespace {

using mp4::Box;
using source::FileBytes;
using source::Patch;

constexpr size_t CountBytes = 4, MostDepth = 4;

// Its count stands before the entries.
struct Table {
  size_t start = 0, entries = 0, entryBytes = 0;

  size_t At(size_t entry) const { return start + entry * entryBytes; }
};

struct Chunk {
  uint64_t start = 0, bytes = 0;
  size_t samples = 0;

  uint64_t End() const { return start + bytes; }
};

struct Track {
  uint32_t codec = 0; // of H.264 and H.265
  bool hasOneFormat = false;
  uint64_t duration = 0, commonSize = 0;
  // Entries of runs are a first chunk, its number of samples and their format, and of edits a duration and a start.
  Table sizes, runs, positions, durations, delays, keyFrames, edits;
  std::vector<uint64_t> samples = {}; // their sizes; empty where all have the same
  std::vector<Chunk> chunks = {};
};

// Moves `first` behind the samples of the chunk.
std::span<uint64_t> SamplesOf(Track& track, const Chunk& chunk, size_t& first) {
  const std::span rest = std::span(track.samples).subspan(first);
  first += std::min(chunk.samples, rest.size());
  return rest.first(std::min(chunk.samples, rest.size()));
}

class Index {
 public:
  Index(const FileBytes& bytes, std::vector<uint8_t> content, const std::vector<Box>& media)
      : content(std::move(content)), bytes(bytes), media(media) {}

  bool Mend(); // false: nothing has changed

  std::vector<uint8_t> content;

 private:
  uint64_t Number(size_t at, size_t width = 4) const {
    return ReadBigEndian<uint64_t>(Bytes(content).subspan(at, width));
  }
  void Store(size_t at, uint64_t number, size_t width = 4) {
    if (Number(at, width) == number) return;
    hasChanged = true;
    std::ranges::copy(AsBytes(BigEndian(number, width)), content.begin() + ptrdiff_t(at));
  }

  void FindTables(size_t start, size_t end, size_t depth = 0);
  void MendName(size_t at, size_t depth);
  void ReadBox(Track& track, const std::string& name, size_t start, size_t end);
  Table ReadTable(size_t start, size_t end, size_t entryBytes);
  void MendCounts(const Table& table, size_t samples);
  void MendTimes(const Track& track);
  void ReadChunks(Track& track);
  void NoteEdges();
  uint64_t RoomFor(const Chunk& chunk) const;
  bool BeginsAtEnd(const Chunk& chunk) const { return std::ranges::binary_search(ends, chunk.start); }
  bool EndsAtBegin(const Chunk& chunk) const { return std::ranges::binary_search(starts, chunk.End()); }
  void MendRuns(Track& track);
  void MendPositions(Track& track);
  void MendSizes(Track& track);
  std::vector<uint64_t> MeasureFrames(uint32_t codec, uint64_t start, uint64_t end) const;

  const FileBytes& bytes;
  const std::vector<Box>& media;
  std::vector<Track> tracks;
  // These are of all chunks, and sorted. The media begin where one could end, and end where one could begin.
  std::vector<uint64_t> starts, ends;
  bool hasChanged = false;
};

// A flipped bit in the name of a box hides all that is in it.
void Index::MendName(size_t at, size_t depth) {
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
  if (hasDistance(0) == none && likely != none) Store(at, ReadBigEndian<uint64_t>(*likely));
}

void Index::FindTables(size_t start, size_t end, size_t depth) {
  constexpr std::string_view Parents[] = {"trak", "mdia", "edts", "minf", "stbl"};
  constexpr size_t NameAt = 4, HeadBytes = 8;
  while (start + HeadBytes <= end) {
    MendName(start + NameAt, depth);
    const std::optional<Box> box = mp4::ParseBox(Bytes(content).subspan(start, end - start), end - start);
    if (!box || box->size > end - start) return;
    const size_t inside = start + box->headerBytes;
    start += box->size;
    if (box->type == "trak") tracks.emplace_back();
    if (std::ranges::count(Parents, box->type) && depth < MostDepth)
      FindTables(inside, start, depth + 1);
    else if (!tracks.empty())
      ReadBox(tracks.back(), box->type, inside, start);
  }
}

void Index::ReadBox(Track& track, const std::string& name, size_t start, size_t end) {
  constexpr size_t FlagBytes = 4, FormatAt = 12, FormatBytes = 4;
  constexpr std::tuple<std::string_view, Table Track::*, size_t> tables[] = {
      {"stts", &Track::durations, 8}, {"ctts", &Track::delays, 8},    {"stsc", &Track::runs, 12},
      {"stco", &Track::positions, 4}, {"co64", &Track::positions, 8}, {"stss", &Track::keyFrames, 4}};
  const size_t numbers = start + FlagBytes;
  if (numbers + CountBytes > end) return;
  const bool isOfPositions = name == "stco" || name == "co64";
  for (const auto& [own, table, entryBytes] : tables)
    if (name == own && (!isOfPositions || Number(numbers))) // A camera may have kept room for the other.
      track.*table = ReadTable(numbers, end, entryBytes);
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

// A table fills its box, but for some writers, which leave room behind it.
Table Index::ReadTable(size_t start, size_t end, size_t entryBytes) {
  Table table = {start + CountBytes, (end - start - CountBytes) / entryBytes, entryBytes};
  const uint64_t stated = Number(start);
  const bool hasRoom = stated && stated < table.entries && !std::has_single_bit(stated ^ table.entries);
  if (hasRoom) table.entries = size_t(stated);
  if (table.entries) Store(start, table.entries);
  return table;
}

// Each entry of these tables is for so many samples. With a wrong number, all that follow belong to others.
void Index::MendCounts(const Table& table, size_t samples) {
  uint64_t surplus = -uint64_t(samples); // modulo 2^64
  for (size_t entry = 0; entry < table.entries; ++entry) surplus += Number(table.At(entry));
  for (size_t entry = 0; entry < table.entries && surplus; ++entry) {
    const uint64_t stated = Number(table.At(entry)), right = stated - surplus;
    if (right && std::has_single_bit(right ^ stated)) return Store(table.At(entry), right);
  }
}

// At an even rate, all samples together take as long as the track.
void Index::MendTimes(const Track& track) {
  const Table &durations = track.durations, &edits = track.edits;
  const size_t samples = track.samples.size();
  if (durations.entries == 1 && samples && track.duration % samples == 0) {
    const uint64_t stated = Number(durations.start + 4), right = track.duration / samples;
    if (std::has_single_bit(stated ^ right)) Store(durations.start + 4, right);
  }
  // An edit that begins behind the end would hide everything.
  for (size_t entry = 0; entry < edits.entries && track.duration; ++entry) {
    uint64_t start = Number(edits.At(entry) + 4);
    if (start > INT32_MAX) continue; // It shows nothing for a while.
    while (start > track.duration) start -= std::bit_floor(start);
    Store(edits.At(entry) + 4, start);
  }
}

void Index::ReadChunks(Track& track) {
  const Table &sizes = track.sizes, &runs = track.runs, &positions = track.positions;
  for (size_t sample = 0; sample < sizes.entries; ++sample) track.samples.push_back(Number(sizes.At(sample)));
  if (!runs.entries) return;
  Store(runs.start, 1); // the first chunk
  for (size_t run = 0; run < runs.entries && track.hasOneFormat; ++run) Store(runs.At(run) + 8, 1);
  for (size_t number = 0, run = 0; number < positions.entries; ++number) {
    while (run + 1 < runs.entries && Number(runs.At(run + 1)) <= number + 1) ++run;
    track.chunks.push_back({Number(positions.At(number), positions.entryBytes), 0, Number(runs.At(run) + 4)});
  }
}

void Index::NoteEdges() {
  starts.clear(), ends.clear();
  for (const Box& box : media) starts.push_back(box.End()), ends.push_back(box.Content());
  for (const Track& track : tracks)
    for (const Chunk& chunk : track.chunks) starts.push_back(chunk.start);
  std::ranges::sort(starts);
  for (Track& track : tracks) {
    size_t first = 0;
    for (Chunk& chunk : track.chunks) {
      const auto samples = SamplesOf(track, chunk, first);
      chunk.bytes = track.samples.empty() ? std::min(RoomFor(chunk), chunk.samples * track.commonSize)
                                          : std::accumulate(samples.begin(), samples.end(), uint64_t(0));
      ends.push_back(chunk.End());
    }
  }
  std::ranges::sort(ends);
}

// Returns how far it is to the next chunk.
uint64_t Index::RoomFor(const Chunk& chunk) const {
  const auto next = std::ranges::upper_bound(starts, chunk.start);
  return next == starts.end() ? 0 : *next - chunk.start;
}

// Each chunk has as many samples as fill its room, if that is so for all.
void Index::MendRuns(Track& track) {
  std::vector<Chunk> chunks = track.chunks;
  std::vector<std::pair<size_t, size_t>> runs; // a first chunk, and the samples in each
  auto sample = track.samples.begin();
  for (Chunk& chunk : chunks) {
    const uint64_t room = RoomFor(chunk);
    chunk.samples = 0;
    for (chunk.bytes = 0; chunk.bytes < room && sample != track.samples.end(); ++chunk.samples)
      chunk.bytes += *sample++;
    if (!room || chunk.bytes != room) return;
    if (runs.empty() || runs.back().second != chunk.samples)
      runs.emplace_back(size_t(&chunk - chunks.data()) + 1, chunk.samples);
  }
  if (sample != track.samples.end() || runs.size() > track.runs.entries) return;
  track.chunks = std::move(chunks);
  Store(track.runs.start - CountBytes, runs.size());
  for (size_t run = 0; run < runs.size(); ++run) {
    Store(track.runs.At(run), runs[run].first);
    Store(track.runs.At(run) + 4, runs[run].second);
  }
}

// What is outside the row belongs where a chunk ends and none begins.
void Index::MendPositions(Track& track) {
  std::vector<uint64_t> gaps;
  std::ranges::set_difference(ends, starts, std::back_inserter(gaps));
  if (2 * gaps.size() >= ends.size()) return; // Some writers leave room between all chunks.
  uint64_t last = 0;
  for (size_t number = 0; number < track.chunks.size(); last = track.chunks[number++].End()) {
    Chunk& chunk = track.chunks[number];
    if (BeginsAtEnd(chunk) || EndsAtBegin(chunk)) continue;
    const auto gap = std::ranges::lower_bound(gaps, last);
    if (gap == gaps.end() || !EndsAtBegin({*gap, chunk.bytes})) continue;
    chunk.start = *gap;
    Store(track.positions.At(number), chunk.start, track.positions.entryBytes);
  }
}

// Returns the sizes of the frames that fill this part of the file. Nothing: they don't, or can't be told.
std::vector<uint64_t> Index::MeasureFrames(uint32_t codec, uint64_t start, uint64_t end) const {
  std::vector<uint64_t> frames;
  bool hasSlice = true;
  for (uint8_t head[UnitHeadBytes]; codec && start < end && bytes.Read(start, head) == sizeof head;) {
    const UnitKind kind = KindOfUnit(codec, head);
    const uint64_t size = UnitLengthBytes + ReadBigEndian(Bytes(head).first(UnitLengthBytes));
    if (kind == UnitKind::None || size > end - start) return {};
    if (frames.empty() || (hasSlice && kind != UnitKind::LaterSlice)) frames.push_back(0);
    hasSlice = kind != UnitKind::Prefix;
    frames.back() += size;
    start += size;
  }
  return frames;
}

// A wrong size makes its chunk too long or too short. Frames can be measured; of sound, only a size that is far too
// large, or lost, can be told.
void Index::MendSizes(Track& track) {
  size_t first = 0;
  for (const Chunk& chunk : track.chunks) {
    const std::span sizes = SamplesOf(track, chunk, first);
    const uint64_t room = RoomFor(chunk);
    if (chunk.bytes == room || (chunk.bytes < room && !BeginsAtEnd(chunk))) continue;
    const std::vector<uint64_t> frames = MeasureFrames(track.codec, chunk.start, chunk.start + room);
    if (frames.size() == sizes.size()) {
      std::ranges::copy(frames, sizes.begin());
    } else if (!sizes.empty()) {
      const bool isTooLong = chunk.bytes > room;
      uint64_t& odd = isTooLong ? *std::ranges::max_element(sizes) : *std::ranges::min_element(sizes);
      if (isTooLong || !odd) odd = room - std::min(room, chunk.bytes - odd);
      uint64_t left = room;
      for (uint64_t& size : sizes) left -= size = std::min(size, left);
    }
  }
  for (size_t sample = 0; sample < track.samples.size(); ++sample) Store(track.sizes.At(sample), track.samples[sample]);
}

bool Index::Mend() {
  FindTables(0, content.size());
  for (Track& track : tracks) {
    ReadChunks(track);
    for (const Table& table : {track.durations, track.delays})
      if (!track.samples.empty()) MendCounts(table, track.samples.size());
    MendTimes(track);
  }
  NoteEdges();
  for (Track& track : tracks) {
    const auto isInRow = [&](const Chunk& chunk) { return BeginsAtEnd(chunk) && EndsAtBegin(chunk); };
    if (!std::ranges::all_of(track.chunks, isInRow)) MendRuns(track);
  }
  NoteEdges();
  for (Track& track : tracks) MendPositions(track);
  NoteEdges();
  for (Track& track : tracks) MendSizes(track);
  return hasChanged;
}

} // namespace

std::optional<Patch> MendTables(const FileBytes& bytes, const Box& index, const std::vector<Box>& media) {
  constexpr uint64_t LargestIndex = 64 << 20; // that of a week
  if (index.End() > bytes.Size() || index.size > LargestIndex) return std::nullopt;
  std::vector<uint8_t> content(index.End() - index.Content());
  if (bytes.Read(index.Content(), content) != content.size()) return std::nullopt;
  Index mended(bytes, std::move(content), media);
  if (!mended.Mend()) return std::nullopt;
  return Patch{index.Content(), index.End(), std::move(mended.content)};
}

} // namespace orva::repair
