/*
 * Turns the index of a fragmented MP4 file into that of a plain one. The tracks are set up from
 * the "moov" first, with their defaults and any samples it lists, and then the "moof" boxes add
 * theirs in file order, so that decode times and data positions can continue from one to the next.
 * Samples are gathered per track as runs of equal ones, and chunks as positions in the source. At
 * the end the old "moov" is copied box by box, with its sample tables, durations and edit lists
 * replaced by new ones. Damage that can't be bridged gives an empty result.
 */
#include "companions/mp4/fragments.h"

#include "companions/bytes.h"
#include "companions/mp4/boxes.h"

#include <cmath>
#include <map>
#include <utility>
#include <vector>

namespace orva::mp4 {
namespace {

using Bytes = std::span<const uint8_t>;

constexpr uint64_t LargestIndex = 1 << 30;
constexpr uint64_t LatestTime = INT64_MAX / 4; // Sums of such times can't overflow.

// Takes the numbers of a box in turn. Behind its end they are 0.
class Fields {
 public:
  explicit Fields(Bytes content) : rest(content) {}

  // Running short is final: with two bytes left, Take(4) uses them up and returns 0, and so do all
  // later calls. Callers can thus read a whole row and check IsShort once.
  uint64_t Take(size_t bytes) {
    const Bytes number = rest.first(std::min(bytes, rest.size()));
    isShort |= number.size() < bytes;
    rest = rest.subspan(number.size());
    return isShort ? 0 : ReadBigEndian<uint64_t>(number);
  }
  uint32_t Take() { return uint32_t(Take(4)); }
  uint32_t TakeIf(bool isThere, uint32_t other) { return isThere ? Take() : other; }
  bool IsShort() const { return isShort; }
  Bytes Rest() const { return rest; }

 private:
  Bytes rest;
  bool isShort = false;
};

// A table that says of how many samples in a row a value holds.
class Runs {
 public:
  explicit Runs(Bytes table) : fields(table) { fields.Take(8); }

  // Pairs of a count and a value: (3, 1000), (1, 500) yield 1000 three times, 500 once and then 0.
  // A missing table therefore yields zeros, which is right for delays.
  uint32_t Next() {
    if (!left) {
      left = fields.Take();
      value = fields.Take();
    }
    if (left) --left;
    return value;
  }

 private:
  Fields fields;
  uint32_t left = 0, value = 0;
};

// Stops at the first bytes that form no box or at a box that overruns the list, without telling
// the caller. The type passed to the visitor is valid only during the call.
template <class Visitor>
void ForEachBox(Bytes list, const Visitor& visit) {
  for (std::optional<Box> box; (box = ParseBox(list, list.size())) && box->size <= list.size();) {
    visit(std::string_view(box->type), list.subspan(box->headerBytes, box->size - box->headerBytes));
    list = list.subspan(box->size);
  }
}

// Takes the first box of each type that has content, and descends into it. A missing step leaves
// an empty list, so the rest of the path finds nothing, and an empty box can't be told from a
// missing one.
Bytes FindBox(Bytes list, std::initializer_list<std::string_view> path) {
  for (const std::string_view type : path) {
    Bytes found;
    ForEachBox(list, [&](std::string_view own, Bytes content) {
      if (own == type && found.empty()) found = content;
    });
    list = found;
  }
  return list;
}

std::string MakeBox(std::string_view type, std::string_view content) {
  return BigEndian(content.size() + 8, 4).append(type).append(content);
}

// ---- The headers of film, track and media: version, two dates, the timescale or a number, and the duration

size_t DateBytes(Bytes header) { return !header.empty() && header[0] == 1 ? 8 : 4; }

// Skips version, flags and both dates, so the number is at byte 12 with short dates and at byte 20
// with long ones. It is 0 for an empty header, which is why timescales are raised to 1 before they
// divide.
uint32_t NumberIn(Bytes header) {
  Fields fields(header);
  fields.Take();
  fields.Take(DateBytes(header));
  fields.Take(DateBytes(header));
  return fields.Take();
}

// The version sets the width of both dates and the duration together. A duration of 5,000,000,000
// exceeds 32 bits, so a header with short fields becomes version 1 and grows by 12 bytes. The
// flags and all that follows the duration are kept.
std::string WithDuration(Bytes header, uint64_t duration, size_t numberBytes = 4) {
  Fields fields(header);
  const size_t width = DateBytes(header), newWidth = duration > UINT32_MAX ? 8 : width;
  const uint32_t flags = fields.Take() & 0xFFFFFF;
  std::string content = BigEndian(flags | uint32_t(newWidth == 8) << 24, 4);
  for (int date = 0; date < 2; ++date) AppendBigEndian(content, fields.Take(width), newWidth);
  AppendBigEndian(content, fields.Take(numberBytes), numberBytes);
  AppendBigEndian(content, duration, newWidth);
  fields.Take(width);
  return content.append(AsText(fields.Rest()));
}

// ---- What a track has

struct Sample {
  uint32_t duration, size;
  int32_t delay; // from decoding to presentation
  bool isKeyFrame;

  bool operator==(const Sample&) const = default;
};

struct Chunk {
  uint64_t position;
  uint32_t samples, description;
};

struct Track {
  struct Defaults {
    uint32_t description = 1, duration = 0, size = 0, flags = 0;
  } defaults; // for fragments that say nothing else
  uint32_t timescale = 1;
  std::vector<std::pair<Sample, uint32_t>> runs; // of so many samples that are alike
  std::vector<Chunk> chunks;
  int64_t start = 0, end = 0; // decode times in units of the timescale
  // The same from the first sample on: what is presented, and how much of it an edit list hides. The film shows the
  // rest after `lead` seconds.
  int64_t first = INT64_MAX, last = 0, hidden = 0;
  double lead = 0;
  bool isText = false;

  // With a start and end of 1000, a sample of duration 100 and delay 50 sets first to 50, end to
  // 1100 and last to 150. The order matters: first needs the end before this sample, last the one
  // after it.
  void Add(const Sample& sample) {
    if (runs.empty() || runs.back().first != sample) runs.push_back({sample, 0});
    ++runs.back().second;
    first = std::min(first, end + sample.delay - start);
    end += sample.duration;
    last = std::max(last, end + sample.delay - start);
  }

  // A gap between fragments makes the sample before it longer. Returns false if a plain file can't tell it.
  bool GoTo(int64_t time) {
    if (runs.empty()) {
      start = end = time;
      return true;
    }
    Sample latest = runs.back().first;
    // The time from the start of the latest sample to the new one. With an end of 3000 and a
    // latest duration of 1000, time 3500 gives 1500 and 2800 gives 800. Time 1500 would give -500,
    // so it is ignored and the samples go on from the old end.
    const int64_t duration = latest.duration + time - end;
    if (time == end || duration < 0) return true;
    if (duration > UINT32_MAX) return false;
    // Takes the latest sample back and adds it again, as the others of its run must keep their
    // duration.
    end -= latest.duration;
    if (!--runs.back().second) runs.pop_back();
    latest.duration = uint32_t(duration);
    Add(latest);
    return true;
  }

  double Seconds(int64_t time) const { return double(time) / timescale; }
  double Duration() const { return lead + Seconds(std::max<int64_t>(last - hidden, 0)); }
};

// ---- The tables of a plain file

struct Table {
  std::string entries;
  uint32_t count = 0;

  // Adds one row, so the count rises by one however many numbers it has.
  void Add(std::initializer_list<uint64_t> numbers, size_t width = 4) {
    for (const uint64_t number : numbers) AppendBigEndian(entries, number, width);
    ++count;
  }
  std::string Box(std::string_view type, uint32_t version = 0, const std::string& before = "") const {
    return MakeBox(type, BigEndian(version << 24, 4) + before + BigEndian(count, 4) + entries);
  }
};

// Joins neighbours with the same value. Runs of a track may differ only in size: 2 and 3 samples
// of duration 1000, then 1 of 500, become (5, 1000), (1, 500). Box must come last, as it ends the
// open run.
class RunTable {
 public:
  void Add(uint32_t next, uint32_t samples) {
    if (count && next != value) End();
    value = next;
    count += samples;
  }
  std::string Box(std::string_view type, uint32_t version = 0) {
    if (count) End();
    return table.Box(type, version);
  }

 private:
  void End() { table.Add({std::exchange(count, 0), value}); }

  Table table;
  uint32_t value = 0, count = 0;
};

std::string MakeTables(const Track& track, Bytes old) {
  constexpr uint32_t Signed = 1;
  const auto areAll = [&](auto isTrue) {
    return std::ranges::all_of(track.runs, [&](const auto& run) { return isTrue(run.first); });
  };
  const uint32_t firstSize = track.runs.empty() ? 0 : track.runs[0].first.size;
  // In "stsz" a common size of 0 means that a list of sizes follows, so samples of size 0 can't
  // use the short form.
  const bool isEven = firstSize && areAll([&](const Sample& sample) { return sample.size == firstSize; });
  // Without an "stss" all samples count as key frames, so it is written only if some are not.
  const bool hasOtherFrames = !track.isText && !areAll([](const Sample& sample) { return sample.isKeyFrame; });
  RunTable durations, delays;
  Table keyFrames, sizes, groups, positions;
  uint32_t samples = 0;
  for (const auto& [sample, count] : track.runs) {
    durations.Add(sample.duration, count);
    // Negative delays keep their bits in the cast, and version 1 of "ctts" has them read as
    // signed.
    delays.Add(uint32_t(sample.delay), count);
    for (uint32_t i = 0; i < count && !isEven; ++i) sizes.Add({sample.size});
    for (uint32_t i = 1; i <= count && hasOtherFrames && sample.isKeyFrame; ++i) keyFrames.Add({samples + i});
    samples += count;
  }
  // With a common size no rows were added, but the box still has to state how many samples there
  // are.
  sizes.count = samples;
  const Chunk* before = nullptr;
  for (const Chunk& chunk : track.chunks) {
    positions.Add({chunk.position}, 8);
    // A row is needed only where something changes. Chunks of 10, 10 and 7 samples give (1, 10, 1)
    // and (3, 7, 1). The position is added first, so that its count is the number of this chunk,
    // from 1.
    if (!before || before->samples != chunk.samples || before->description != chunk.description)
      groups.Add({positions.count, chunk.samples, chunk.description});
    before = &chunk;
  }
  std::string tables;
  ForEachBox(old, [&](std::string_view type, Bytes content) {
    if (type == "stsd" || type == "sgpd") tables += MakeBox(type, AsText(content));
  });
  tables += durations.Box("stts");
  if (!areAll([](const Sample& sample) { return !sample.delay; })) tables += delays.Box("ctts", Signed);
  if (hasOtherFrames) tables += keyFrames.Box("stss");
  return tables + sizes.Box("stsz", 0, BigEndian(isEven ? firstSize : 0, 4)) + groups.Box("stsc") +
         positions.Box("co64");
}

// ---- The film

class Film {
 public:
  explicit Film(const platform::InputFile& file) : file(file), size(file.Size()) {}

  bool ReadIndex(Bytes index);
  bool ReadFragment(const Box& box);
  std::string MakeIndex(Bytes old);

 private:
  bool ReadTables(Track& track, Bytes tables);
  bool ReadTrack(Bytes fragment, uint64_t fragmentStart, uint64_t& dataEnd);
  bool ReadRun(Track& track, Fields run, uint32_t flags, uint32_t count, uint64_t& position);
  // Adds up the samples of all tracks. A damaged count could otherwise ask for billions of them,
  // so the sum may not exceed the bytes of the file.
  bool MayHave(uint64_t moreSamples) { return (sampleCount += moreSamples) <= size; }
  // It is rounded up, so that nothing is cut off.
  uint64_t InFilm(double seconds) const { return uint64_t(std::min(std::ceil(seconds * timescale), 1e15)); }
  std::string Rebuild(Bytes list, const Track& track) const;
  std::string MakeEdits(const Track& track) const;

  const platform::InputFile& file;
  const uint64_t size;
  std::map<uint32_t, Track> tracks;
  uint64_t sampleCount = 0;
  uint32_t timescale = 1;
};

// In a fragmented file the edit list only says where the media begins.
void ReadEdits(Track& track, Bytes list, uint32_t timescale) {
  Fields edits(list);
  const size_t width = edits.Take() >> 24 ? 8 : 4;
  for (uint32_t left = edits.Take(); left && !edits.IsShort(); --left) {
    const uint64_t duration = edits.Take(width), start = edits.Take(width);
    edits.Take();
    const bool isEmpty = width == 8 ? start == UINT64_MAX : start == UINT32_MAX;
    if (!isEmpty) {
      // The first edit that shows media ends the search. Its start is in units of the track, while
      // the empty edits before it are in units of the film: 500 at a timescale of 1000 adds half a
      // second to the lead.
      track.hidden = int64_t(std::min(start, LatestTime));
      break;
    }
    track.lead += double(duration) / timescale;
  }
}

bool Film::ReadIndex(Bytes index) {
  timescale = std::max(NumberIn(FindBox(index, {"mvhd"})), 1u);
  bool isValid = true;
  ForEachBox(index, [&](std::string_view type, Bytes content) {
    if (type != "trak") return;
    Track& track = tracks[NumberIn(FindBox(content, {"tkhd"}))];
    track.timescale = std::max(NumberIn(FindBox(content, {"mdia", "mdhd"})), 1u);
    ReadEdits(track, FindBox(content, {"edts", "elst"}), timescale);
    const Bytes media = FindBox(content, {"mdia", "minf"});
    track.isText = FindBox(media, {"vmhd"}).empty() && FindBox(media, {"smhd"}).empty();
    isValid &= ReadTables(track, FindBox(media, {"stbl"}));
  });
  // Comes after the tracks, since defaults are kept only for a track that is already known,
  // wherever "mvex" lies.
  ForEachBox(FindBox(index, {"mvex"}), [&](std::string_view type, Bytes content) {
    Fields fields(content);
    fields.Take();
    if (const auto found = tracks.find(fields.Take()); type == "trex" && found != tracks.end())
      found->second.defaults = {fields.Take(), fields.Take(), fields.Take(), fields.Take()};
  });
  return isValid;
}

// Some writers list the first samples as a plain file does.
bool Film::ReadTables(Track& track, Bytes tables) {
  Fields sizes(FindBox(tables, {"stsz"}));
  sizes.Take();
  const uint32_t evenSize = sizes.Take(), count = sizes.Take();
  if (!MayHave(count)) return false;
  Runs durations(FindBox(tables, {"stts"})), delays(FindBox(tables, {"ctts"}));
  const Bytes keyFrameTable = FindBox(tables, {"stss"});
  Fields keyFrames(keyFrameTable);
  keyFrames.Take(8);
  uint32_t nextKeyFrame = keyFrames.Take();
  for (uint32_t number = 1; number <= count; ++number) {
    const bool isKeyFrame = keyFrameTable.empty() || number == nextKeyFrame;
    // The list is ascending, and behind its end the next number is 0, which no sample has.
    if (isKeyFrame) nextKeyFrame = keyFrames.Take();
    const uint32_t duration = durations.Next(), bytes = evenSize ? evenSize : sizes.Take();
    track.Add({duration, bytes, int32_t(delays.Next()), isKeyFrame});
  }
  const bool isWide = !FindBox(tables, {"co64"}).empty();
  Fields positions(FindBox(tables, {isWide ? "co64" : "stco"})), groups(FindBox(tables, {"stsc"}));
  positions.Take();
  groups.Take(8);
  uint32_t nextGroup = groups.Take();
  Chunk chunk = {0, 0, 1};
  for (uint32_t number = 1, last = positions.Take(); number <= last && !positions.IsShort(); ++number) {
    // A group holds until the first chunk of the next one. With (1, 10, 1) and (3, 7, 1), chunks 1
    // and 2 have 10 samples and all from 3 on have 7, as nextGroup is then 0.
    if (number == nextGroup) {
      chunk.samples = groups.Take();
      chunk.description = groups.Take();
      nextGroup = groups.Take();
    }
    chunk.position = positions.Take(isWide ? 8 : 4);
    track.chunks.push_back(chunk);
  }
  return !sizes.IsShort() || !count;
}

bool Film::ReadFragment(const Box& box) {
  std::vector<uint8_t> content(std::min(box.size - box.headerBytes, LargestIndex));
  // A fragment that the end of the file cuts off is skipped without an error. One that is whole
  // but couldn't be read, or is larger than LargestIndex, makes the file invalid.
  if (file.Read(box.Content(), content) < box.size - box.headerBytes) return box.End() > size;
  bool isValid = true;
  uint64_t dataEnd = box.start;
  ForEachBox(content, [&](std::string_view type, Bytes track) {
    if (type == "traf") isValid = isValid && ReadTrack(track, box.start, dataEnd);
  });
  return isValid;
}

bool Film::ReadTrack(Bytes fragment, uint64_t fragmentStart, uint64_t& dataEnd) {
  constexpr uint32_t HasBase = 1, HasDescription = 2, HasDuration = 8, HasSize = 0x10, HasFlags = 0x20,
                     CountsFromFragment = 0x20000, HasPosition = 1;
  Fields header(FindBox(fragment, {"tfhd"}));
  const uint32_t flags = header.Take();
  const auto found = tracks.find(header.Take());
  if (found == tracks.end()) return false;
  Track& track = found->second;
  // What the fragment states applies to its own runs only, so the defaults of the track are put
  // back after them.
  const Track::Defaults defaults = track.defaults;
  // Without a base or the flag for it, data is counted from the end of the previous track's data,
  // or from the fragment if this track is its first.
  const uint64_t base = flags & HasBase ? header.Take(8) : flags & CountsFromFragment ? fragmentStart : dataEnd;
  track.defaults.description = header.TakeIf(flags & HasDescription, defaults.description);
  track.defaults.duration = header.TakeIf(flags & HasDuration, defaults.duration);
  track.defaults.size = header.TakeIf(flags & HasSize, defaults.size);
  track.defaults.flags = header.TakeIf(flags & HasFlags, defaults.flags);
  if (const Bytes time = FindBox(fragment, {"tfdt"}); !time.empty()) {
    Fields fields(time);
    const bool isWide = fields.Take() >> 24;
    if (!track.GoTo(int64_t(std::min(fields.Take(isWide ? 8 : 4), LatestTime)))) return false;
  }
  bool isValid = !header.IsShort();
  uint64_t position = base;
  ForEachBox(fragment, [&](std::string_view type, Bytes content) {
    if (type != "trun" || !isValid) return;
    Fields run(content);
    const uint32_t runFlags = run.Take(), count = run.Take();
    // The number is signed: with a base of 5000, -100 leads to 4900. A run without one goes on
    // where the last run ended.
    if (runFlags & HasPosition) position = base + uint64_t(int64_t(int32_t(run.Take())));
    isValid = MayHave(count) && ReadRun(track, run, runFlags, count, position);
  });
  track.defaults = defaults;
  dataEnd = position;
  return isValid;
}

bool Film::ReadRun(Track& track, Fields run, uint32_t flags, uint32_t count, uint64_t& position) {
  constexpr uint32_t HasFirstFlags = 4, HasDurations = 0x100, HasSizes = 0x200, HasFlags = 0x400, HasDelays = 0x800;
  constexpr uint32_t NoKeyFrame = 0x10000;
  const Track::Defaults& other = track.defaults;
  uint32_t firstFlags = run.TakeIf(flags & HasFirstFlags, other.flags);
  Chunk chunk = {position, 0, other.description};
  for (; chunk.samples < count; ++chunk.samples) {
    const uint32_t duration = run.TakeIf(flags & HasDurations, other.duration);
    const uint32_t bytes = run.TakeIf(flags & HasSizes, other.size);
    // The first sample takes firstFlags and leaves the defaults for the others. Flags stated per
    // sample win over both.
    const uint32_t own = run.TakeIf(flags & HasFlags, std::exchange(firstFlags, other.flags));
    const auto delay = int32_t(run.TakeIf(flags & HasDelays, 0));
    if (run.IsShort()) return false;
    // Leaves out samples that the file no longer holds in full. In a file of 10,000 bytes, two
    // samples of 400 from 9400 on end at 9800 and 10,200, so the chunk keeps one.
    if (position + bytes > size) break;
    track.Add({duration, bytes, delay, !(own & NoKeyFrame)});
    position += bytes;
  }
  if (chunk.samples) track.chunks.push_back(chunk);
  return true;
}

// A part of a stream may begin hours after its time 0. The film begins with the first sample that is shown.
std::string Film::MakeIndex(Bytes old) {
  constexpr double Never = 1e300;
  double start = Never, duration = 0;
  for (auto& [number, track] : tracks) {
    if (track.runs.empty()) continue;
    // From here on, hidden counts from the first sample instead of time 0. If decoding starts at
    // 3600 s with nothing hidden, wanted is -3600 s, hidden becomes 0 and the lead 3600 s. A
    // second track may get 3600.02 s. The earliest lead is then taken from both, which leaves 0
    // and 0.02 s, so they stay in step.
    const int64_t wanted = track.hidden - track.start;
    track.hidden = std::max(wanted, track.first);
    track.lead += track.Seconds(track.hidden - wanted);
    start = std::min(start, track.lead);
  }
  for (auto& [number, track] : tracks) {
    track.lead = std::max(track.lead - start, 0.0);
    duration = std::max(duration, track.Duration());
  }
  std::string index;
  ForEachBox(old, [&](std::string_view type, Bytes content) {
    if (type == "mvhd")
      index += MakeBox(type, WithDuration(content, InFilm(duration)));
    else if (type == "trak")
      index += MakeBox(type, Rebuild(content, tracks[NumberIn(FindBox(content, {"tkhd"}))]));
    else if (type != "mvex")
      index += MakeBox(type, AsText(content));
  });
  return index;
}

// Descends to the sample tables and replaces what depends on the samples. The duration in "tkhd"
// is in units of the film, that in "mdhd" in units of the track. New edits follow "tkhd", so the
// old "edts" is dropped.
std::string Film::Rebuild(Bytes list, const Track& track) const {
  std::string boxes;
  ForEachBox(list, [&](std::string_view type, Bytes content) {
    if (type == "tkhd")
      boxes += MakeBox(type, WithDuration(content, InFilm(track.Duration()), 8)) + MakeEdits(track);
    else if (type == "mdhd")
      boxes += MakeBox(type, WithDuration(content, uint64_t(track.end - track.start)));
    else if (type == "mdia" || type == "minf")
      boxes += MakeBox(type, Rebuild(content, track));
    else if (type == "stbl")
      boxes += MakeBox(type, MakeTables(track, content));
    else if (type != "edts")
      boxes += MakeBox(type, AsText(content));
  });
  return boxes;
}

std::string Film::MakeEdits(const Track& track) const {
  constexpr uint32_t Wide = 1, Normal = 0x10000; // the speed
  Table edits;
  const auto add = [&](uint64_t duration, int64_t from) {
    edits.Add({duration, uint64_t(from)}, 8);
    AppendBigEndian(edits.entries, Normal, 4);
  };
  // InFilm rounds up, so half a unit is taken off first: at a timescale of 1000, 0.0203 s becomes
  // 19.8 and then 20.
  const uint64_t lead = InFilm(std::max(track.lead - 0.5 / timescale, 0.0)); // the nearest
  if (!lead && !track.hidden) return "";
  // A start of -1 marks an empty edit, which delays the track without showing media.
  if (lead) add(lead, -1);
  add(InFilm(track.Duration() - track.lead), track.hidden);
  return MakeBox("edts", edits.Box("elst", Wide));
}

} // namespace

std::string JoinFragments(const platform::InputFile& file, std::string_view index) {
  const Bytes own = FindBox(AsBytes(index), {"moov"});
  Film film(file);
  // What a player needs to decrypt media would lie in the fragments, too.
  if (IsProtected(file) || !film.ReadIndex(own)) return "";
  for (std::optional<Box> box = ReadBox(file, 0); box; box = ReadBox(file, box->End()))
    if (box->type == "moof" && !film.ReadFragment(*box)) return "";
  return MakeBox("moov", film.MakeIndex(own));
}

} // namespace orva::mp4
