#include "engine/repair/mp4_tables.h"

#include "engine/repair/mp4_index.h"
#include "engine/repair/stored_units.h"

#include <algorithm>
#include <bit>
#include <iterator>
#include <numeric>
#include <utility>

namespace orva::repair {
namespace {

using mp4::Box;
using source::FileBytes;
using source::Patch;

class IndexMender : public Mp4Index {
 public:
  IndexMender(const FileBytes& bytes, std::vector<uint8_t> content, const std::vector<Box>& media)
      : Mp4Index(std::move(content)), bytes(bytes), media(media) {}

  bool Mend(); // false: nothing has changed

 private:
  static std::span<uint64_t> SamplesOf(Track& track, const Chunk& chunk, size_t& first);
  uint64_t SurplusOf(const Table& table, size_t samples) const;
  void MendDurations(const Track& track);
  void MendDelays(const Track& track);
  void MendTimes(const Track& track);
  void ReadChunks(Track& track);
  void NoteEdges();
  bool IsInMedia(const Chunk& chunk) const;
  uint64_t RoomFor(const Chunk& chunk) const;
  bool IsAlone(const Chunk& chunk) const;
  bool BeginsAtEnd(const Chunk& chunk) const { return std::ranges::binary_search(ends, chunk.start); }
  bool EndsAtBegin(const Chunk& chunk) const;
  void MendRuns(Track& track);
  void MendPositions(Track& track);
  void MendSizes(Track& track);
  void LeaveOutLost();
  std::vector<uint64_t> MeasureFrames(const Track& track, uint64_t start, uint64_t room, size_t most);

  const FileBytes& bytes;
  const std::vector<Box>& media;
  // These are of all chunks, and sorted. The media begin where one could end, and end where one could begin. At a gap,
  // a chunk ends and none begins.
  std::vector<uint64_t> starts, ends, gaps;
  uint64_t unitsLeft = 1 << 26; // to be measured: a false index may ask for the same ones again and again
};

// Moves `first` behind the samples of the chunk.
std::span<uint64_t> IndexMender::SamplesOf(Track& track, const Chunk& chunk, size_t& first) {
  const std::span rest = std::span(track.samples).subspan(first);
  first += std::min(chunk.samples, rest.size());
  return rest.first(std::min(chunk.samples, rest.size()));
}

// Returns how many samples the entries have too much, modulo 2^64.
uint64_t IndexMender::SurplusOf(const Table& table, size_t samples) const {
  uint64_t surplus = -uint64_t(samples);
  for (size_t entry = 0; entry < table.entries; ++entry) surplus += Number(table.At(entry));
  return surplus;
}

// Each entry is for so many samples. With a wrong number, all that follow have the durations of others.
void IndexMender::MendDurations(const Track& track) {
  const Table& durations = track.durations;
  const size_t samples = track.samples.size();
  if (!samples || !SurplusOf(durations, samples)) return;
  for (size_t entry = 0; entry < durations.entries; ++entry) {
    const size_t at = durations.At(entry);
    if (Number(at) / 2 > samples) Store(at, 0); // Some writers count one too many.
    if (track.duration && Number(at + 4) > track.duration) Store(at + 4, 0);
  }
  const uint64_t surplus = SurplusOf(durations, samples);
  // Damage has left zeros. Those behind it keep their places if one entry is for all the samples.
  for (size_t entry = 0; entry < durations.entries && -surplus < samples; ++entry)
    if (!Number(durations.At(entry))) return Store(durations.At(entry), -surplus);
  // Or one bit is another.
  for (size_t entry = 0; entry < durations.entries && surplus; ++entry) {
    const uint64_t stated = Number(durations.At(entry)), right = stated - surplus;
    if (right && std::has_single_bit(right ^ stated)) return Store(durations.At(entry), right);
  }
}

// Some writers count more delays than frames, at the end of the table. With any other wrong count, frames would have
// the delays of others. Without the table, their order comes from the H.264 or H.265 stream itself.
void IndexMender::MendDelays(const Track& track) {
  const Table& delays = track.delays;
  if (!track.codec || track.samples.empty() || !delays.entries) return;
  const uint64_t surplus = SurplusOf(delays, track.samples.size());
  if (surplus && surplus >= Number(delays.At(delays.entries - 1))) Store(delays.start - CountBytes, 0);
}

// At an even rate, all samples together take as long as the track.
void IndexMender::MendTimes(const Track& track) {
  const Table &durations = track.durations, &edits = track.edits;
  const size_t samples = track.samples.size();
  if (durations.entries == 1 && samples && track.duration && track.duration % samples == 0) {
    const uint64_t stated = Number(durations.start + 4), right = track.duration / samples;
    if (Number(durations.start) != samples || std::has_single_bit(stated ^ right)) Store(durations.start + 4, right);
  }
  // An edit that begins behind the end would hide everything.
  for (size_t entry = 0; entry < edits.entries && track.duration; ++entry) {
    uint64_t start = Number(edits.At(entry) + 4);
    if (start > INT32_MAX) continue; // It shows nothing for a while.
    while (start > track.duration) start -= std::bit_floor(start);
    Store(edits.At(entry) + 4, start);
  }
}

void IndexMender::ReadChunks(Track& track) {
  const Table &sizes = track.sizes, &runs = track.runs, &positions = track.positions;
  for (size_t sample = 0; sample < sizes.entries; ++sample) track.samples.push_back(Number(sizes.At(sample)));
  if (!runs.entries) return;
  Store(runs.start, 1); // the first chunk
  size_t known = runs.entries;
  while (!Number(runs.At(known - 1))) --known;
  Store(runs.start - CountBytes, known);
  for (size_t run = 0; run < known && track.hasOneFormat; ++run) Store(runs.At(run) + 8, 1);
  for (size_t number = 0, run = 0; number < positions.entries; ++number) {
    while (run + 1 < known && Number(runs.At(run + 1)) <= number + 1) ++run;
    track.chunks.push_back({Number(positions.At(number), positions.entryBytes), 0, Number(runs.At(run) + 4)});
  }
}

void IndexMender::NoteEdges() {
  starts.clear(), ends.clear();
  for (const Box& box : media) starts.push_back(box.End()), ends.push_back(box.Content());
  for (const Track& track : tracks)
    for (const Chunk& chunk : track.chunks)
      if (IsInMedia(chunk)) starts.push_back(chunk.start);
  std::ranges::sort(starts);
  for (Track& track : tracks) {
    size_t first = 0;
    for (Chunk& chunk : track.chunks) {
      const auto samples = SamplesOf(track, chunk, first);
      chunk.bytes = track.samples.empty() ? std::min(RoomFor(chunk), chunk.samples * track.commonSize)
                                          : std::accumulate(samples.begin(), samples.end(), uint64_t(0));
      if (IsInMedia(chunk)) ends.push_back(chunk.End());
    }
  }
  std::ranges::sort(ends);
  gaps.clear();
  std::ranges::set_difference(ends, starts, std::back_inserter(gaps));
}

// An empty one may begin where they end.
bool IndexMender::IsInMedia(const Chunk& chunk) const {
  const auto next = std::ranges::upper_bound(media, chunk.start, {}, &Box::start);
  return next != media.begin() && chunk.start >= next[-1].Content() && chunk.start <= next[-1].End();
}

// A chunk of frames that were dropped is empty, and another one begins where it does.
bool IndexMender::EndsAtBegin(const Chunk& chunk) const {
  return std::ranges::equal_range(starts, chunk.End()).size() > (chunk.bytes ? 0 : 1);
}

// Returns how far it is to the next chunk.
uint64_t IndexMender::RoomFor(const Chunk& chunk) const {
  const auto next = std::ranges::upper_bound(starts, chunk.start);
  return next == starts.end() ? 0 : *next - chunk.start;
}

// Where its neighbours are lost, a chunk touches no other. But a false position lies inside another chunk.
bool IndexMender::IsAlone(const Chunk& chunk) const {
  const auto countUpTo = [&](const std::vector<uint64_t>& edges) {
    return std::ranges::upper_bound(edges, chunk.start) - edges.begin();
  };
  return IsInMedia(chunk) && countUpTo(starts) <= countUpTo(ends) && chunk.bytes <= RoomFor(chunk);
}

// Each chunk has as many samples as fill the space up to the next one, if that works for all. Where sizes are lost too,
// frames can be measured.
void IndexMender::MendRuns(Track& track) {
  const auto isInRow = [&](const Chunk& chunk) { return BeginsAtEnd(chunk) && EndsAtBegin(chunk); };
  if (std::ranges::all_of(track.chunks, isInRow)) return;
  std::vector<Chunk> chunks = track.chunks;
  std::vector<uint64_t> samples;
  std::vector<std::pair<size_t, size_t>> runs; // a first chunk, and the samples in each
  for (Chunk& chunk : chunks) {
    const size_t first = samples.size();
    const uint64_t room = RoomFor(chunk);
    chunk.bytes = 0;
    while (chunk.bytes < room && samples.size() < track.samples.size() && track.samples[samples.size()])
      chunk.bytes += samples.emplace_back(track.samples[samples.size()]);
    if (!room || chunk.bytes != room) {
      const std::vector<uint64_t> frames = MeasureFrames(track, chunk.start, room, track.samples.size() - first);
      if (std::accumulate(frames.begin(), frames.end(), uint64_t(0)) != room) return;
      samples.resize(first);
      samples.insert(samples.end(), frames.begin(), frames.end());
    }
    chunk.samples = samples.size() - first;
    if (runs.empty() || runs.back().second != chunk.samples)
      runs.emplace_back(size_t(&chunk - chunks.data()) + 1, chunk.samples);
  }
  if (samples.size() != track.samples.size() || runs.size() > track.runs.entries) return;
  track.chunks = std::move(chunks);
  track.samples = std::move(samples);
  Store(track.runs.start - CountBytes, runs.size());
  for (size_t run = 0; run < runs.size(); ++run) {
    Store(track.runs.At(run), runs[run].first);
    Store(track.runs.At(run) + 4, runs[run].second);
    if (track.hasOneFormat) Store(track.runs.At(run) + 8, 1);
  }
}

// What is outside the row belongs into a gap.
void IndexMender::MendPositions(Track& track) {
  constexpr int MostTried = 8; // Damaged numbers make false ones.
  const bool isComplete = std::ranges::all_of(track.chunks, [&](const Chunk& chunk) { return IsInMedia(chunk); });
  if (isComplete && 2 * gaps.size() >= ends.size()) return; // Some writers leave room between all chunks.
  uint64_t last = media.front().Content();
  for (size_t number = 0; number < track.chunks.size(); ++number) {
    Chunk& chunk = track.chunks[number];
    const auto fitsAt = [&](uint64_t gap) { return EndsAtBegin({gap, chunk.bytes}); };
    if (!BeginsAtEnd(chunk) && !EndsAtBegin(chunk) && !IsAlone(chunk)) {
      auto gap = std::ranges::lower_bound(gaps, last);
      for (int tried = 1; tried < MostTried && gap != gaps.end() && !fitsAt(*gap); ++tried) ++gap;
      if (gap == gaps.end() || !fitsAt(*gap)) continue;
      chunk.start = *gap;
      Store(track.positions.At(number), chunk.start, track.positions.entryBytes);
    }
    last = chunk.End();
  }
}

// Returns the sizes of the frames that lie in a row here, up to one more than expected.
std::vector<uint64_t> IndexMender::MeasureFrames(const Track& track, uint64_t start, uint64_t room, size_t most) {
  std::vector<uint64_t> frames;
  bool hasSlice = true;
  const uint64_t end = start + room;
  for (uint8_t head[UnitHeadBytes]; frames.size() <= most && start < end && unitsLeft;) {
    --unitsLeft;
    if (bytes.Read(start, head) < sizeof head) break;
    const UnitKind kind = track.codec ? KindOfUnit(track.codec, head) : UnitKind::None;
    const uint64_t size = UnitLengthBytes + ReadBigEndian(Bytes(head).first(UnitLengthBytes));
    if (kind == UnitKind::None || size > end - start) break;
    if (frames.empty() || (hasSlice && kind != UnitKind::LaterSlice)) frames.push_back(0);
    hasSlice = kind != UnitKind::Prefix;
    frames.back() += size;
    start += size;
  }
  return frames;
}

// A wrong size makes its chunk too long or too short. Frames can be measured; of audio, only a size that is far too
// large, or lost, can be told.
void IndexMender::MendSizes(Track& track) {
  size_t first = 0;
  for (const Chunk& chunk : track.chunks) {
    const std::span sizes = SamplesOf(track, chunk, first);
    const uint64_t room = RoomFor(chunk);
    if (!IsInMedia(chunk)) std::ranges::fill(sizes, 0); // A demuxer would stop there.
    if (!IsInMedia(chunk) || EndsAtBegin(chunk) || (chunk.bytes < room && !BeginsAtEnd(chunk))) continue;
    const std::vector<uint64_t> frames = MeasureFrames(track, chunk.start, room, sizes.size());
    if (frames.size() == sizes.size()) {
      std::ranges::copy(frames, sizes.begin());
    } else if (!track.codec && !sizes.empty()) {
      const bool isTooLong = chunk.bytes > room;
      uint64_t& odd = isTooLong ? *std::ranges::max_element(sizes) : *std::ranges::min_element(sizes);
      if (isTooLong || !odd) odd = room - std::min(room, chunk.bytes - odd);
      uint64_t left = room;
      for (uint64_t& size : sizes) left -= size = std::min(size, left);
    }
  }
  for (size_t sample = 0; sample < track.samples.size(); ++sample) Store(track.sizes.At(sample), track.samples[sample]);
}

// libavformat refuses the whole file for a track that has lost either of two tables. Where every track has lost some of
// its positions, all frames of a video can still be read without the index.
void IndexMender::LeaveOutLost() {
  for (const Track& track : tracks) {
    const Table& left = track.runs.entries ? track.runs : track.positions;
    if (!track.runs.entries != !track.positions.entries) Store(left.start - CountBytes, 0);
  }
  const auto isComplete = [&](const Track& track) {
    return !track.chunks.empty() &&
           std::ranges::all_of(track.chunks, [&](const Chunk& chunk) { return !chunk.samples || IsInMedia(chunk); });
  };
  if (std::ranges::any_of(tracks, isComplete)) return;
  for (const Track& track : tracks)
    if (track.codec && !track.chunks.empty()) Store(track.positions.start - CountBytes, 0);
}

bool IndexMender::Mend() {
  for (Track& track : tracks) {
    ReadChunks(track);
    MendTimes(track);
    MendDurations(track);
    MendDelays(track);
  }
  NoteEdges();
  for (Track& track : tracks) MendRuns(track);
  NoteEdges();
  for (Track& track : tracks) MendPositions(track);
  NoteEdges();
  for (Track& track : tracks) MendSizes(track);
  LeaveOutLost();
  return hasChanged;
}

} // namespace

std::optional<Patch> MendTables(const FileBytes& bytes, const Box& index, const std::vector<Box>& media) {
  constexpr uint64_t LargestIndex = 64 << 20; // that of a week
  if (media.empty() || index.size > LargestIndex) return std::nullopt;
  std::vector<uint8_t> content(index.size - index.headerBytes); // What is cut off is like zeros.
  const size_t read = bytes.Read(index.Content(), content);
  IndexMender mended(bytes, std::move(content), media);
  if (!mended.Mend() && read == mended.content.size()) return std::nullopt;
  return Patch{index.Content(), index.Content() + read, std::move(mended.content)};
}

} // namespace orva::repair
