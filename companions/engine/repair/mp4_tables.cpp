#include "companions/engine/repair/mp4_tables.h"

#include "companions/bytes.h"

#include <algorithm>
#include <bit>
#include <numeric>
#include <utility>

namespace orva::repair {
namespace {

using mp4::Box;
using source::FileBytes;
using source::Patch;

constexpr size_t CountBytes = 4, RunBytes = 12; // The latter: a first chunk, its number of samples, their description.

// These are numbers of the index. Their count stands before them.
struct Table {
  size_t start = 0, entries = 0, entryBytes = 0;
};

struct Chunk {
  uint64_t start = 0, bytes = 0;
  size_t firstSample = 0, samples = 0;

  uint64_t End() const { return start + bytes; }
};

enum class VideoFormat { H264, H265, Other };

struct Track {
  Table sizes, runs, positions, durations, delays;
  std::vector<uint64_t> samples = {}; // their sizes; empty where all have the same
  std::vector<Chunk> chunks = {};
  uint64_t descriptions = 0, duration = 0, commonSize = 0;
  VideoFormat format = VideoFormat::Other;
  bool hasNewRuns = false;

  uint64_t Sum(const Chunk& chunk) const {
    const auto first = samples.begin() + ptrdiff_t(std::min(chunk.firstSample, samples.size()));
    return std::accumulate(first, first + ptrdiff_t(std::min(chunk.samples, size_t(samples.end() - first))),
                           uint64_t(0));
  }
};

class Tables {
 public:
  Tables(const FileBytes& bytes, std::vector<uint8_t> index, const std::vector<Box>& media)
      : index(std::move(index)), bytes(bytes), media(media) {}

  bool Mend(); // false: nothing has changed

  std::vector<uint8_t> index;

 private:
  uint64_t Number(size_t at, size_t width = 4) const {
    return ReadBigEndian<uint64_t>(Bytes(index).subspan(at, width));
  }
  void Store(size_t at, uint64_t number, size_t width = 4) {
    if (Number(at, width) == number) return;
    hasChanged = true;
    std::ranges::copy(AsBytes(BigEndian(number, width)), index.begin() + ptrdiff_t(at));
  }

  std::optional<Box> BoxAt(size_t start, size_t end) const;
  void MendNames(size_t start, size_t end, size_t depth);
  void FindTables(size_t start, size_t end, size_t depth = 0);
  Table ReadTable(size_t start, size_t end, size_t entryBytes);
  void ReadDescription(Track& track, size_t start, size_t end) const;
  uint64_t ReadDuration(size_t start, size_t end) const;
  void ReadChunks(Track& track);
  void MendDurations(const Track& track);
  void MendDelays(const Track& track);
  void NoteEdges();
  bool BeginsAtEnd(const Chunk& chunk) const { return std::ranges::binary_search(ends, chunk.start); }
  bool EndsAtBegin(const Chunk& chunk) const { return std::ranges::binary_search(starts, chunk.End()); }
  bool IsInRow(const Chunk& chunk) const { return BeginsAtEnd(chunk) && EndsAtBegin(chunk); }
  uint64_t StartBehind(uint64_t position) const;
  void MendCommonSize(const Track& track);
  void MendRuns(Track& track) const;
  void MendPositions(Track& track) const;
  std::vector<uint64_t> MeasureFrames(const Track& track, uint64_t position, uint64_t end, size_t count) const;
  void MendSizes(Track& track) const;
  void Write(const Track& track);

  const FileBytes& bytes;
  const std::vector<Box>& media;
  std::vector<Track> tracks;
  // These are of all chunks, and sorted. The media begin where one could end, and end where one could begin. At a loose
  // end none begins.
  std::vector<uint64_t> starts, ends, looseEnds;
  bool hasChanged = false;
};

// A table fills its box, but for some writers, which leave room behind it.
Table Tables::ReadTable(size_t start, size_t end, size_t entryBytes) {
  Table table = {start + CountBytes, (end - std::min(end, start + CountBytes)) / entryBytes, entryBytes};
  const uint64_t stated = Number(start);
  const bool hasRoom = stated && stated < table.entries && !std::has_single_bit(stated ^ table.entries);
  if (hasRoom) table.entries = size_t(stated);
  if (table.entries) Store(start, table.entries);
  return table;
}

void Tables::ReadDescription(Track& track, size_t start, size_t end) const {
  constexpr size_t NameAt = 8, NameBytes = 4;
  track.descriptions = Number(start);
  const std::string_view name =
      start + NameAt + NameBytes <= end ? AsText(index).substr(start + NameAt, NameBytes) : "";
  if (name == "avc1" || name == "avc3") track.format = VideoFormat::H264;
  if (name == "hvc1" || name == "hev1") track.format = VideoFormat::H265;
}

uint64_t Tables::ReadDuration(size_t start, size_t end) const {
  const bool isLong = index[start] == 1;
  const size_t at = start + (isLong ? 24 : 16), width = isLong ? 8 : 4;
  return at + width <= end ? Number(at, width) : 0;
}

// Returns nothing for one that doesn't end in its parent.
std::optional<Box> Tables::BoxAt(size_t start, size_t end) const {
  std::optional<Box> box = mp4::ParseBox(Bytes(index).subspan(start, end - start), end - start);
  return box && box->size <= end - start ? box : std::nullopt;
}

// A flipped bit in the name of a box hides the whole track. Of what belongs into a parent, the box then has the name
// that is missing there. There may be any number of tracks.
void Tables::MendNames(size_t start, size_t end, size_t depth) {
  constexpr size_t NameAt = 4;
  static const std::vector<std::string_view> Names[] = {
      {"trak"},
      {"tkhd", "mdia", "edts"},
      {"mdhd", "hdlr", "minf"},
      {"stbl"},
      {"stsd", "stts", "stsc", "stsz", "stco", "co64", "stss", "ctts"}};
  std::vector<std::string_view> missing = Names[depth];
  std::vector<size_t> strangers;
  for (std::optional<Box> box; (box = BoxAt(start, end)); start += box->size) {
    if (!std::ranges::count(Names[depth], box->type)) strangers.push_back(start + NameAt);
    if (depth) std::erase(missing, box->type);
  }
  for (const size_t stranger : strangers) {
    const auto name = std::ranges::find_if(missing, [&](std::string_view each) {
      return std::has_single_bit(Number(stranger) ^ ReadBigEndian<uint64_t>(each));
    });
    if (name != missing.end()) Store(stranger, ReadBigEndian<uint64_t>(*name));
  }
}

void Tables::FindTables(size_t start, size_t end, size_t depth) {
  constexpr size_t FlagBytes = 4;
  constexpr std::string_view Parents[] = {"trak", "mdia", "minf", "stbl"};
  MendNames(start, end, depth);
  while (const std::optional<Box> box = BoxAt(start, end)) {
    const size_t content = start + box->headerBytes, numbers = content + FlagBytes;
    start += box->size;
    if (box->type == "trak") tracks.emplace_back();
    if (depth < std::size(Parents) && box->type == Parents[depth]) FindTables(content, start, depth + 1);
    if (tracks.empty() || numbers + CountBytes > start) continue;
    Track& track = tracks.back();
    if (box->type == "stsd") ReadDescription(track, numbers, start);
    if (box->type == "mdhd") track.duration = ReadDuration(content, start);
    if (box->type == "stts") track.durations = ReadTable(numbers, start, 8);
    if (box->type == "ctts") track.delays = ReadTable(numbers, start, 8);
    if (box->type == "stss") ReadTable(numbers, start, 4);
    if (box->type == "stsc") track.runs = ReadTable(numbers, start, 12);
    const bool isUsed = Number(numbers); // A camera may have kept room for it.
    if (box->type == "stco" && isUsed) track.positions = ReadTable(numbers, start, 4);
    if (box->type == "co64" && isUsed) track.positions = ReadTable(numbers, start, 8);
    if (box->type != "stsz" || numbers + 2 * CountBytes > start) continue;
    track.sizes = ReadTable(numbers + 4, start, 4);
    if (track.sizes.entries)
      Store(numbers, 0); // This is the size that all have, where there is no table.
    else
      track.commonSize = Number(numbers);
  }
}

void Tables::ReadChunks(Track& track) {
  const Table &sizes = track.sizes, &runs = track.runs, &positions = track.positions;
  for (size_t sample = 0; sample < sizes.entries; ++sample) track.samples.push_back(Number(sizes.start + 4 * sample));
  for (size_t run = 0; run < runs.entries && track.descriptions == 1; ++run) Store(runs.start + RunBytes * run + 8, 1);
  if (runs.entries) Store(runs.start, 1); // the first chunk
  size_t run = 0, sample = 0;
  for (size_t number = 0; number < positions.entries && runs.entries; ++number) {
    while (run + 1 < runs.entries && Number(runs.start + RunBytes * (run + 1)) <= number + 1) ++run;
    const size_t samples = Number(runs.start + RunBytes * run + 4);
    const uint64_t start = Number(positions.start + positions.entryBytes * number, positions.entryBytes);
    track.chunks.push_back({start, 0, sample, samples});
    sample += samples;
  }
}

// The durations add up to that of the track. Where they don't, a flipped bit in the one that most samples have may be
// the reason.
void Tables::MendDurations(const Track& track) {
  const auto [start, entries, entryBytes] = track.durations;
  uint64_t sum = 0;
  for (size_t at = start; at < start + entries * entryBytes; at += entryBytes) sum += Number(at) * Number(at + 4);
  for (size_t at = start; at < start + entries * entryBytes && track.duration; at += entryBytes) {
    const uint64_t samples = Number(at), duration = Number(at + 4), others = sum - samples * duration;
    if (samples < 2 || 2 * samples < track.samples.size() || others > track.duration) continue;
    const uint64_t right = (track.duration - others) / samples;
    if (others + samples * right == track.duration && std::has_single_bit(right ^ duration)) Store(at + 4, right);
  }
}

// With a wrong number of them, all that follow belong to other frames.
void Tables::MendDelays(const Track& track) {
  const auto [start, entries, entryBytes] = track.delays;
  const size_t end = start + entries * entryBytes;
  uint64_t sum = 0;
  for (size_t at = start; at < end; at += entryBytes) sum += Number(at);
  for (size_t at = start; at < end && !track.samples.empty() && sum != track.samples.size(); at += entryBytes) {
    const uint64_t right = track.samples.size() - (sum - Number(at)); // modulo 2^64
    if (!right || !std::has_single_bit(right ^ Number(at))) continue;
    Store(at, right);
    break;
  }
}

uint64_t Tables::StartBehind(uint64_t position) const {
  const auto next = std::ranges::upper_bound(starts, position);
  return next == starts.end() ? position : *next;
}

void Tables::NoteEdges() {
  starts.clear(), ends.clear();
  for (const Box& box : media) starts.push_back(box.End()), ends.push_back(box.Content());
  for (const Track& track : tracks)
    for (const Chunk& chunk : track.chunks) starts.push_back(chunk.start);
  std::ranges::sort(starts);
  for (Track& track : tracks) {
    for (Chunk& chunk : track.chunks) {
      chunk.bytes = track.samples.empty()
                        ? std::min(StartBehind(chunk.start) - chunk.start, chunk.samples * track.commonSize)
                        : track.Sum(chunk);
      ends.push_back(chunk.End());
    }
  }
  std::ranges::sort(ends);
  looseEnds.clear();
  std::ranges::set_difference(ends, starts, std::back_inserter(looseEnds));
}

// Some sound states too small a size, but none is too large for its chunk.
void Tables::MendCommonSize(const Track& track) {
  if (!track.commonSize || track.chunks.empty() || !track.chunks[0].samples) return;
  const Chunk& first = track.chunks[0];
  const uint64_t most = (StartBehind(first.start) - first.start) / first.samples;
  if (most && track.commonSize > most) Store(track.sizes.start - 2 * CountBytes, most);
}

// Each chunk has as many samples as fill it up to the next one, if that is so for all.
void Tables::MendRuns(Track& track) const {
  std::vector<Chunk> chunks = track.chunks;
  size_t sample = 0, runs = 0, last = 0;
  for (Chunk& chunk : chunks) {
    const uint64_t end = StartBehind(chunk.start);
    chunk.firstSample = sample;
    for (chunk.bytes = 0; chunk.End() < end && sample < track.samples.size();) chunk.bytes += track.samples[sample++];
    chunk.samples = sample - chunk.firstSample;
    runs += chunk.samples != std::exchange(last, chunk.samples);
    if (chunk.End() != end) return;
  }
  if (sample != track.samples.size() || runs > track.runs.entries) return;
  track.chunks = std::move(chunks);
  track.hasNewRuns = true;
}

// What is outside the row belongs where a chunk ends and none begins.
void Tables::MendPositions(Track& track) const {
  const bool isRow = 2 * looseEnds.size() < ends.size(); // Some writers leave room between all chunks.
  uint64_t last = 0;
  for (Chunk& chunk : track.chunks) {
    const auto place = std::ranges::lower_bound(looseEnds, last);
    const bool isAlone = isRow && !BeginsAtEnd(chunk) && !EndsAtBegin(chunk);
    if (isAlone && place != looseEnds.end() && EndsAtBegin({*place, chunk.bytes})) chunk.start = *place;
    last = chunk.End();
  }
}

// Returns the sizes of so many frames of H.264 or H.265. Their units lie in a row, each behind its length.
std::vector<uint64_t> Tables::MeasureFrames(const Track& track, uint64_t position, uint64_t end, size_t count) const {
  constexpr size_t LengthBytes = 4;
  constexpr uint8_t Forbidden = 0x80, IsFirst = 0x80;
  std::vector<uint64_t> frames;
  bool hasSlice = true;
  for (uint8_t head[LengthBytes + 3]; track.format != VideoFormat::Other;) {
    const uint8_t* const unit = head + LengthBytes;
    if (bytes.Read(position, head) < sizeof head || unit[0] & Forbidden) break;
    const uint64_t size = LengthBytes + ReadBigEndian<uint64_t>(Bytes(head).first(LengthBytes));
    if (size == LengthBytes || size > end - position) break;
    const bool isH264 = track.format == VideoFormat::H264;
    const int type = isH264 ? unit[0] & 31 : unit[0] >> 1;
    const bool isSlice = isH264 ? type == 1 || type == 5 : type < 32,
               isPrefix = isH264 ? type >= 6 && type <= 9 : (type >= 32 && type <= 35) || type == 39,
               beginsFrame = isPrefix || (isSlice && unit[isH264 ? 1 : 2] & IsFirst);
    if (hasSlice && beginsFrame) {
      if (frames.size() == count) break;
      frames.push_back(0);
      hasSlice = false;
    }
    if (frames.empty()) break;
    hasSlice |= isSlice;
    frames.back() += size;
    position += size;
  }
  return frames;
}

// A wrong size makes its chunk too long or too short. Video frames can be measured. Of sound, only a size that is far
// too large, or lost, can be told.
void Tables::MendSizes(Track& track) const {
  for (const Chunk& chunk : track.chunks) {
    const uint64_t room = StartBehind(chunk.start) - chunk.start;
    const bool isTooShort = BeginsAtEnd(chunk) && chunk.bytes < room;
    if (track.samples.size() < chunk.firstSample + chunk.samples || (chunk.bytes <= room && !isTooShort)) continue;
    const std::span sizes = std::span(track.samples).subspan(chunk.firstSample, chunk.samples);
    const std::vector<uint64_t> frames =
        MeasureFrames(track, chunk.start, chunk.start + std::max(room, chunk.bytes), sizes.size());
    if (std::ranges::equal(frames, sizes)) continue;
    if (frames.size() == sizes.size() && std::accumulate(frames.begin(), frames.end(), uint64_t(0)) == room) {
      std::ranges::copy(frames, sizes.begin());
      continue;
    }
    const auto rightSize = [&](uint64_t size) { return room - std::min(room, track.Sum(chunk) - size); };
    if (chunk.bytes > room) {
      uint64_t& largest = *std::ranges::max_element(sizes);
      largest = rightSize(largest);
      uint64_t left = room;
      for (uint64_t& size : sizes) left -= size = std::min(size, left);
    }
    if (uint64_t& smallest = *std::ranges::min_element(sizes); isTooShort && !smallest) smallest = rightSize(0);
  }
}

void Tables::Write(const Track& track) {
  for (size_t sample = 0; sample < track.samples.size(); ++sample)
    Store(track.sizes.start + 4 * sample, track.samples[sample]);
  for (size_t number = 0; number < track.chunks.size(); ++number)
    Store(track.positions.start + track.positions.entryBytes * number, track.chunks[number].start,
          track.positions.entryBytes);
  if (!track.hasNewRuns) return;
  size_t runs = 0, last = 0;
  for (size_t number = 0; number < track.chunks.size(); ++number) {
    const size_t samples = track.chunks[number].samples, run = track.runs.start + RunBytes * runs;
    if (samples == std::exchange(last, samples)) continue;
    Store(run, number + 1);
    Store(run + 4, samples);
    ++runs;
  }
  Store(track.runs.start - CountBytes, runs);
}

bool Tables::Mend() {
  FindTables(0, index.size());
  for (Track& track : tracks) ReadChunks(track), MendDurations(track), MendDelays(track);
  NoteEdges();
  for (Track& track : tracks) {
    const auto isInRow = [&](const Chunk& chunk) { return IsInRow(chunk); };
    if (!std::ranges::all_of(track.chunks, isInRow)) MendRuns(track);
    MendCommonSize(track);
  }
  NoteEdges();
  for (Track& track : tracks) MendPositions(track);
  NoteEdges();
  for (Track& track : tracks) MendSizes(track);
  for (const Track& track : tracks) Write(track);
  return hasChanged;
}

} // namespace

std::optional<Patch> MendTables(const FileBytes& bytes, const Box& index, const std::vector<Box>& media) {
  constexpr uint64_t LargestIndex = 64 << 20; // that of a week
  if (index.End() > bytes.Size() || index.size > LargestIndex) return std::nullopt;
  std::vector<uint8_t> content(index.End() - index.Content());
  if (bytes.Read(index.Content(), content) != content.size()) return std::nullopt;
  Tables tables(bytes, std::move(content), media);
  if (!tables.Mend()) return std::nullopt;
  return Patch{index.Content(), index.End(), std::move(tables.index)};
}

} // namespace orva::repair
