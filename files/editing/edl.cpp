/*
 * An edit list is an INI file, and this code turns it into one output file through a Splicer. Run
 * checks the outline, ReadEntries then reads the segments and shows their sources to the splicer,
 * and only then is the output opened. After that, Cut appends ranges one after the other, or
 * Insert lays video over a base file whose audio is kept. Both fetch their sources again from
 * RecentSources, which may have closed them meanwhile.
 */
#include "files/editing/edl.h"

#include "core/api/failure.h"
#include "core/runtime/log.h"
#include "files/editing/splicer.h"
#include "platform/ini_file.h"

#include <cstring>
#include <list>

namespace orva::editing {
namespace {

constexpr char Outline[] = "OUTLINE";
constexpr uint32_t CutList = 0, InsertEdit = 1, InFrames = 1;

// The sources that were used last stay open. The others are closed, because a list may name more sources than the
// process has descriptors, and each open one holds its index in memory.
class RecentSources {
 public:
  // A source that can't be opened isn't kept, so the next call tries again. The result is a value
  // and no reference into the list, because a later call may remove the entry.
  std::optional<FileTracks> Get(const std::string& name) {
    constexpr size_t MostOpen = 8;
    if (const auto found = std::ranges::find(open, name, &Source::name); found != open.end()) {
      // This moves the node itself to the front, so `found` stays valid.
      open.splice(open.begin(), open, found);
      return found->tracks;
    }
    const std::optional<FileTracks> tracks = OpenSource(name);
    if (tracks) open.push_front({name, *tracks});
    // The ninth source pushes out the one that was used longest ago.
    if (open.size() > MostOpen) open.pop_back();
    return tracks;
  }

 private:
  struct Source {
    std::string name;
    FileTracks tracks;
  };
  std::list<Source> open; // The latest is the first.
};

class EditList {
 public:
  // The output name is read from `this->file`, because the parameter has been moved from by then.
  // This needs `file` to be declared before `splicer`. A missing output name gets this far, and
  // Run refuses it before the splicer is opened.
  EditList(std::string name, platform::IniFile file)
      : name(std::move(name)),
        file(std::move(file)),
        splicer(OutputName(this->file.Text(Outline, "OUTPUT.FILE.NAME"))) {}

  Status Run(const Progress& progress);

 private:
  // In an insert edit, entry 0 is the base file, and the segments follow it.
  struct Entry {
    std::string section, sourceName;
    uint32_t opener; // number of the first entry that names this file
  };

  // A missing key counts as 0.
  uint32_t Number(const std::string& section, const char* key) const { return uint32_t(file.Number(section, key, 0)); }
  int64_t Time(const Entry& entry, const char* key) const { return Number(entry.section, key) * TicksPerSecond; }
  Status ReadEntries(uint32_t count, bool hasBase);
  Status CheckTimes(const std::string& section) const;
  Status CheckSource(uint32_t index, bool isInsert);
  Status CheckInserts(const FileTracks& base) const;
  TimeRange RangeOf(const Entry& entry, const FileTracks& source) const;
  Status Cut(const Progress& progress);
  Status Insert(const Progress& progress);

  const std::string name;
  const platform::IniFile file;
  std::vector<Entry> entries;
  RecentSources sources;
  Splicer splicer;
};

Status EditList::Run(const Progress& progress) {
  const uint32_t mode = Number(Outline, "MODE");
  // This is read without Number(), whose cast would turn -1 into 4294967295. The upper limit
  // leaves room for the base file, which is added to the count below.
  const int64_t segments = file.Number(Outline, "SEGMENT.COUNT", 0);
  if (segments < 1 || segments >= INT32_MAX)
    return Fail(status::InvalidArgument, "%s: SEGMENT.COUNT is not valid", name);
  if (mode != CutList && mode != InsertEdit) return Fail(status::InvalidArgument, "%s: MODE is not valid", name);
  // Three segments make three entries in a cut list and four in an insert edit.
  const uint32_t count = uint32_t(segments) + (mode == InsertEdit);
  WriteLog("ORVA_MERGE_FILES_BY_EDL( %d, %d )", mode, count);

  const std::string outputName = file.Text(Outline, "OUTPUT.FILE.NAME");
  if (outputName.empty()) return Fail(status::InvalidArgument, "%s: OUTPUT.FILE.NAME is missing", name);
  if (const Status failure = CheckIsOtherFile(outputName, name)) return failure;
  if (const Status failure = ReadEntries(count, mode == InsertEdit)) return failure;
  // This comes after ReadEntries, so a list that is refused there has not begun an output.
  if (const Status failure = splicer.Open()) return failure;
  if (const Status failure = mode == CutList ? Cut(progress) : Insert(progress)) return failure;
  return splicer.Finish();
}

// The first section that is missing ends the loop, so a large `count` costs nothing by itself.
Status EditList::ReadEntries(uint32_t count, bool hasBase) {
  std::map<std::string, uint32_t> openers;
  for (uint32_t index = 0; index < count; ++index) {
    // The base file is named in OUTLINE itself. In an insert edit, entry 1 is therefore SEGMENT.0,
    // while in a cut list entry 0 is.
    const std::string section = hasBase && index == 0 ? Outline : "SEGMENT." + std::to_string(index - hasBase);
    const std::string sourceName = file.Text(section, "SOURCE.FILE.NAME");
    if (sourceName.empty()) return Fail(status::InvalidArgument, "%s: %s names no source", name, section);
    if (const Status failure = CheckTimes(section)) return failure;
    // The first number of a name is kept: the sources A, B, A get the openers 0, 1, 0, and the
    // second A isn't checked again.
    const uint32_t opener = openers.emplace(sourceName, index).first->second;
    entries.push_back({section, sourceName, opener});
    if (opener != index) continue;
    if (const Status failure = CheckSource(index, /*isInsert=*/hasBase && index > 0)) return failure;
  }
  return status::Success;
}

// "5.9" and "1:30" would be read as 5 and 1.
Status EditList::CheckTimes(const std::string& section) const {
  for (const char* const key : {"START.TIME", "STOP.TIME", "START.SRC.TIME", "DURATION", "START.DST.TIME"}) {
    const std::string value = file.Text(section, key);
    const size_t end = value.find_first_not_of("0123456789");
    // Other text after the digits passes, and so does an empty value. Keys that the mode doesn't
    // use are checked too.
    if (end != value.npos && std::strchr(".,:", value[end]))
      return Fail(status::InvalidArgument, "%s: %s of %s is %s and no whole number", name, key, section, value);
  }
  return status::Success;
}

// All sources are checked before anything is copied, so that a fault in the last one costs no time. Of an insert only
// the video is copied.
Status EditList::CheckSource(uint32_t index, bool isInsert) {
  const std::optional<FileTracks> source = sources.Get(entries[index].sourceName);
  WriteLog("ORVA_MERGE_FILES_BY_EDL( OPEN SOURCE : %d, %s )", index, entries[index].sourceName);
  if (!source) return status::InvalidArgument;
  return isInsert ? splicer.Check(*source) : splicer.Announce(*source);
}

// ---- The cut list

TimeRange EditList::RangeOf(const Entry& entry, const FileTracks& source) const {
  if (Number(entry.section, "TIME.UNIT") != InFrames) return {Time(entry, "START.TIME"), Time(entry, "STOP.TIME")};
  const uint32_t stopFrame = Number(entry.section, "STOP.TIME");
  const std::optional<int64_t> start = source.FrameTime(Number(entry.section, "START.TIME"));
  if (!start) return {0, 0};
  // The frame at the stop is left out, so the number of frames stands for the end of the file.
  if (stopFrame == source.Length(MediaLength::VideoPackets)) return {*start, Forever};
  // In a file of 100 frames, a STOP.TIME of 100 means the rest of the file. Any other stop for
  // which FrameTime has no answer gives {start, start}, a range of no length.
  return {*start, source.FrameTime(stopFrame).value_or(*start)};
}

Status EditList::Cut(const Progress& progress) {
  for (size_t index = 0; index < entries.size(); ++index) {
    const Entry& entry = entries[index];
    const std::optional<FileTracks> source = sources.Get(entry.sourceName);
    if (!source) return status::InvalidArgument;
    WriteLog("ORVA_MERGE_FILES_BY_EDL( EXPORT : %d, %d, %f ~ %f )", index, entry.opener,
             double(Number(entry.section, "START.TIME")), double(Number(entry.section, "STOP.TIME")));
    const Progress part = progress.Part(double(index), double(entries.size()));
    if (const Status failure = splicer.AppendRange(*source, RangeOf(entry, *source), part)) return failure;
  }
  return status::Success;
}

// ---- The insert edit

Status EditList::CheckInserts(const FileTracks& base) const {
  int64_t cursor = 0;
  // The times of a list are whole seconds, so an insert at the end may begin a little after it.
  const int64_t baseSeconds = (base.Length(MediaLength::Duration) + TicksPerSecond - 1) / TicksPerSecond;
  for (const Entry& entry : std::span(entries).subspan(1)) {
    const int64_t start = Time(entry, "START.DST.TIME");
    if (start < cursor) return Fail(status::InvalidArgument, "%s: its inserts overlap or are out of order", name);
    // A base of 10.4 s counts as 11 s, so an insert may begin at 11 but not at 12. If the insert
    // before it ends at 12, then 12 is allowed, because no gap arises.
    if (start > std::max(baseSeconds * TicksPerSecond, cursor))
      return Fail(status::InvalidArgument, "%s: an insert begins after the end of the base file", name);
    cursor = start + Time(entry, "DURATION");
  }
  return status::Success;
}

Status EditList::Insert(const Progress& progress) {
  const std::optional<FileTracks> base = sources.Get(entries[0].sourceName);
  if (!base) return status::InvalidArgument;
  if (const Status failure = CheckInserts(*base)) return failure;
  // Each insert has a stretch of the base before it, and one more stretch follows the last. Two
  // inserts make three entries and 2 * 3 - 1 = 5 pieces.
  const double pieces = double(2 * entries.size() - 1);
  double piece = 0;
  const auto place = [&](const FileTracks& source, const TimeRange& range, int64_t outputTime) {
    return splicer.PlaceVideo(source, range, outputTime, progress.Part(piece++, pieces));
  };
  splicer.KeepAudioOf(*base);
  int64_t cursor = 0;
  for (size_t index = 1; index < entries.size(); ++index) {
    const Entry& entry = entries[index];
    const std::optional<FileTracks> source = sources.Get(entry.sourceName);
    if (!source) return status::InvalidArgument;
    const int64_t from = Time(entry, "START.SRC.TIME"), duration = Time(entry, "DURATION");
    const int64_t to = Time(entry, "START.DST.TIME");
    WriteLog("ORVA_MERGE_FILES_BY_EDL( EXPORT : %d, %d, %f ~ %f, %f ~ %f )", index, entry.opener,
             TicksToSeconds(cursor), TicksToSeconds(to), TicksToSeconds(from), TicksToSeconds(from + duration));
    // The base keeps its own times in the output. An insert of 5 s at 10 s comes after the base's
    // first 10 s and covers its video from 10 to 15 s, so the base goes on from 15 s.
    if (const Status failure = place(*base, {cursor, to}, cursor)) return failure;
    if (const Status failure = place(*source, {from, from + duration}, to)) return failure;
    cursor = to + duration;
  }
  return place(*base, {cursor, Forever}, cursor);
}

} // namespace

Status MergeByEdl(const std::string& edlName, const Progress& progress) {
  std::optional<platform::IniFile> file = platform::IniFile::Read(edlName);
  if (!file) return Fail(status::InvalidArgument, "%s can't be read: %s", edlName, WhyUnreadable(edlName));
  return EditList(edlName, std::move(*file)).Run(progress);
}

} // namespace orva::editing
