// These exports copy packets, to export parts of files and to merge files.
#include "core/api/export.h"
#include "files/editing/edl.h"
#include "files/editing/splicer.h"
#include "files/player/file_reader.h"
#include "include/orva/editing.h"

#include <cmath>
#include <cstdarg>

using namespace orva;
using namespace orva::editing;

namespace {

constexpr uint32_t FewestItems = 2; // calls that take a list refuse fewer

// This is one range as the host gives it. `outputName` stays null where all ranges go into one
// file.
struct HostRange {
  double start, stop; // seconds
  const char* outputName = nullptr;

  // A NaN has no value in ticks, so JoinRanges asks this before it calls InTicks(). Whether the
  // start lies before the stop isn't checked here.
  bool IsValid() const { return !std::isnan(start) && !std::isnan(stop); }
  TimeRange InTicks() const { return {SecondsToTicks(start), SecondsToTicks(stop)}; }
};

// The result is the `count` items that `read` returns one after the other.
template <class Read>
auto ListOf(uint32_t count, Read read) {
  // The items are read strictly in order, because each call of `read` moves on in an argument list
  // or an array. Nothing is reserved, so a large `count` takes no memory by itself.
  std::vector<std::invoke_result_t<Read>> items;
  while (items.size() < count) items.push_back(read());
  return items;
}

// `logName` is the name of the export that logs each range.
Status JoinRanges(const CAVFileReader& player, const char* outputName, std::span<const HostRange> ranges,
                  const Progress& progress, const char* logName = nullptr) {
  if (!std::ranges::all_of(ranges, &HostRange::IsValid))
    return Fail(status::InvalidArgument, "%s: a time is not a number", outputName);
  const std::optional<FileTracks> source = FileTracks::OfSource(player.Source());
  if (!source) return Fail(status::InvalidArgument, "the file has been destroyed meanwhile");
  Splicer splicer(OutputName(outputName));
  // The source is announced before the output is opened. One announcement does for all ranges,
  // because they share the source.
  if (const Status failure = splicer.Announce(*source)) return failure;
  if (const Status failure = splicer.Open()) return failure;
  for (size_t index = 0; index < ranges.size(); ++index) {
    const HostRange& range = ranges[index];
    if (logName) WriteLog("%s( %08X, %d, %f, %f )", logName, player.Handle(), index, range.start, range.stop);
    // The ranges are joined in the order given. Of four, the second moves the progress from 25 to
    // 50 percent.
    const Progress part = progress.Part(double(index), double(ranges.size()));
    if (const Status failure = splicer.AppendRange(*source, range.InTicks(), part)) return failure;
  }
  return splicer.Finish();
}

Status ExportRange(const CAVFileReader& player, const HostRange& range) {
  // A single range is treated as a list of one. No `logName` is passed, because the callers log
  // the range themselves.
  return JoinRanges(player, range.outputName, {&range, 1}, Progress(nullptr));
}

template <class ReadRange>
Status ExportToOneFile(const char* name, void* file, const char* outputName, double* percent, uint32_t count,
                       ReadRange read) {
  // `count` is checked before ListOf reads that many items from the host.
  if (!AreSet(outputName) || !IsInRange("count", count, FewestItems, UINT32_MAX)) return status::InvalidArgument;
  return Export(PlayerOf(file), [&](CAVFileReader& player) {
    WriteLog("%s( %08X, %d )", name, file, count);
    return WithProgress(percent, [&](const Progress& progress) {
      return JoinRanges(player, outputName, ListOf(count, read), progress, name);
    });
  });
}

template <class ReadRange>
Status ExportToFiles(const char* name, void* file, uint32_t count, ReadRange read) {
  if (!IsInRange("count", count, FewestItems, UINT32_MAX)) return status::InvalidArgument;
  return Export(PlayerOf(file), [&](CAVFileReader& player) {
    const std::vector<HostRange> ranges = ListOf(count, read);
    // A null pointer counts as false here. All ranges are looked at before the first file is made.
    if (!std::ranges::all_of(ranges, &HostRange::outputName))
      return Fail(status::InvalidArgument, "an output name is null");
    WriteLog("%s( %08X, %d )", name, file, count);
    Status firstFailure = status::Success;
    for (size_t index = 0; index < ranges.size(); ++index) {
      const HostRange& range = ranges[index];
      const Status result = ExportRange(player, range);
      // A failure doesn't stop the files that follow. With the results success, A, success, B the
      // host gets A.
      if (!firstFailure) firstFailure = result;
      WriteLog("%s( %08X, %d, %f, %f, %s )", name, file, index, range.start, range.stop, range.outputName);
    }
    return firstFailure;
  });
}

// One source is open at a time, so the list may be longer than the process has descriptors. All are looked at before
// anything is copied, so that a fault in the last one costs no time.
Status Merge(const std::string& outputName, std::span<const char* const> names, const Progress& progress) {
  for (const char* name : names)
    if (const Status failure = CheckIsOtherFile(outputName, name)) return failure;
  Splicer splicer(outputName);
  for (const char* name : names) {
    const std::optional<FileTracks> source = OpenSource(name);
    const Status failure = source ? splicer.Announce(*source) : status::InvalidArgument;
    if (failure) return failure;
  }
  if (const Status failure = splicer.Open()) return failure;
  for (size_t index = 0; index < names.size(); ++index) {
    const std::optional<FileTracks> source = OpenSource(names[index]);
    // The file could be opened in the first pass but may have gone since.
    if (!source) return status::InvalidArgument;
    if (const Status failure = splicer.AppendFile(*source, progress.Part(double(index), double(names.size()))))
      return failure;
  }
  return splicer.Finish();
}

Status MergeWithProgress(const char* outputName, std::span<const char* const> names, double* percent) {
  // The placeholders are filled in before Merge, so its comparison with the sources sees the name
  // that the splicer gets.
  return WithProgress(percent,
                      [&](const Progress& progress) { return Merge(OutputName(outputName), names, progress); });
}

template <class ReadName>
Status MergeList(const char* name, const char* outputName, double* percent, uint32_t count, ReadName read) {
  if (!AreSet(outputName) || !IsInRange("count", count, FewestItems, UINT32_MAX)) return status::InvalidArgument;
  return Export([&] {
    const std::vector<const char*> names = ListOf(count, read);
    // `names` holds the host's pointers and no copies of the text, so a null one must be found
    // before the strings are used.
    if (std::ranges::count(names, nullptr)) return Fail(status::InvalidArgument, "a source name is null");
    WriteLog("%s( %s, %d )", name, outputName, count);
    return MergeWithProgress(outputName, names, percent);
  });
}

} // namespace

uint32_t ORVA_EXPORT_FILE(void* file, double start, double stop, const char* outputName, uint32_t /*reserved*/) {
  if (!AreSet(outputName)) return status::InvalidArgument;
  return Export(PlayerOf(file), [&](CAVFileReader& player) {
    WriteLog("ORVA_EXPORT_FILE( %08X, %f, %f, %s )", file, start, stop, outputName);
    return ExportRange(player, {start, stop, outputName});
  });
}

// After `count` come that many pairs of doubles. An int such as 5 in place of 5.0 would be
// misread, because variadic arguments aren't converted to the type that is read.
uint32_t ORVA_EXPORT_FILE_EX(void* file, const char* outputName, double* progress, uint32_t count, ...) {
  va_list list;
  va_start(list, count);
  const Status result = ExportToOneFile(__func__, file, outputName, progress, count, [&] {
    // Braces evaluate from left to right, so the start is taken before the stop. In the
    // parentheses of a function call the order wouldn't be fixed.
    return HostRange{va_arg(list, double), va_arg(list, double)};
  });
  // The arguments are read inside ExportToOneFile, so the list may end only here. When `count` is
  // refused, nothing has been read from it.
  va_end(list);
  return result;
}

uint32_t ORVA_EXPORT_FILE_EX_C(void* file, const char* outputName, double* progress, uint32_t count,
                               const double* starts, const double* stops) {
  if (!AreSet(starts, stops)) return status::InvalidArgument;
  // The lambda captures by reference, so each call moves the parameters themselves on to the next
  // range.
  return ExportToOneFile(__func__, file, outputName, progress, count, [&] { return HostRange{*starts++, *stops++}; });
}

uint32_t ORVA_EXPORT_FILES_EX(void* file, uint32_t count, ...) {
  va_list list;
  va_start(list, count);
  const Status result = ExportToFiles(__func__, file, count, [&] {
    const HostRange range = {va_arg(list, double), va_arg(list, double), va_arg(list, const char*)};
    // This value must be taken although nothing uses it. Otherwise the next range would begin with
    // it.
    va_arg(list, uint32_t); // reserved
    return range;
  });
  va_end(list);
  return result;
}

uint32_t ORVA_EXPORT_FILES_EX_C(void* file, uint32_t count, const double* starts, const double* stops,
                                const char* const* outputNames, const uint32_t* /*reserved*/) {
  // The reserved array is neither read nor checked, so it may be null.
  if (!AreSet(starts, stops, outputNames)) return status::InvalidArgument;
  return ExportToFiles(__func__, file, count, [&] { return HostRange{*starts++, *stops++, *outputNames++}; });
}

uint32_t ORVA_MERGE_FILES(const char* firstName, const char* secondName, const char* outputName, double* progress) {
  if (!AreSet(firstName, secondName, outputName)) return status::InvalidArgument;
  return Export([&] {
    WriteLog("ORVA_MERGE_FILES( %s, %s, %s )", firstName, secondName, outputName);
    // The array is a temporary that lives until the whole expression ends, which is after the
    // merge.
    return MergeWithProgress(outputName, std::array{firstName, secondName}, progress);
  });
}

uint32_t ORVA_MERGE_FILES_EX(const char* outputName, double* progress, uint32_t count, ...) {
  va_list list;
  va_start(list, count);
  // The host must pass at least `count` pointers of this type, because nothing else tells where
  // the names end.
  const Status result = MergeList(__func__, outputName, progress, count, [&] { return va_arg(list, const char*); });
  va_end(list);
  return result;
}

uint32_t ORVA_MERGE_FILES_EX_C(const char* outputName, double* progress, uint32_t count, const char* const* names) {
  if (!AreSet(names)) return status::InvalidArgument;
  return MergeList(__func__, outputName, progress, count, [&] { return *names++; });
}

uint32_t ORVA_MERGE_FILES_BY_EDL(const char* edlName, double* progress) {
  // The output's name stands in the list, so there is no argument for it to check here.
  if (!AreSet(edlName)) return status::InvalidArgument;
  return Export([&] {
    WriteLog("ORVA_MERGE_FILES_BY_EDL( %s )", edlName);
    return WithProgress(progress, [&](const Progress& part) { return MergeByEdl(edlName, part); });
  });
}
