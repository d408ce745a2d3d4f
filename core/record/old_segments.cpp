#include "core/record/old_segments.h"

#include "core/record/file_name.h"
#include "core/record/open_files.h"
#include "core/runtime/log.h"
#include "platform/output_file.h"
#include "platform/program.h"

#include <algorithm>
#include <charconv>
#include <filesystem>
#include <set>
#include <vector>

namespace orva {
namespace {

using Names = std::set<std::string>;

Names NamesBeside(const std::filesystem::path& file) {
  Names names;
  std::error_code error;
  const auto directory = file.has_parent_path() ? file.parent_path() : std::filesystem::path(".");
  for (std::filesystem::directory_iterator entry(directory, error), end; !error && entry != end; entry.increment(error))
    names.insert(entry->path().filename().string());
  return names;
}

// Returns the numbers of the segments that are there.
std::vector<uint32_t> FindSegments(const Names& names, const std::string& first) {
  std::vector<uint32_t> numbers;
  for (const std::string& found : names) {
    const size_t start = size_t(std::ranges::mismatch(found, first).in1 - found.begin());
    // "a.12.mp4" and "a.mp4" have "a." in common, and an "a12.mp4" has no number. Of a name that was cut to make room,
    // the dot is not in common.
    const size_t digits = found.find_first_not_of('.', start);
    uint32_t number = 0;
    if (digits != found.npos) std::from_chars(found.data() + digits, found.data() + found.size(), number);
    if (number && found == NumberedName(first, number)) numbers.push_back(number);
  }
  return numbers;
}

} // namespace

void RenameOldSegments(const std::string& name) {
  const std::string first = std::filesystem::path(name).filename();
  const Names names = NamesBeside(name);
  const std::vector<uint32_t> numbers = FindSegments(names, first);
  if (numbers.empty()) return;
  std::string label = "old";
  const auto oldName = [&](const std::string& whole, uint32_t number) {
    return LabelledName(whole, label + "." + std::to_string(number));
  };
  // A network share takes long for thousands of looks, and one list has them all.
  const auto isUsed = [&](uint32_t number) { return names.contains(oldName(first, number)); };
  for (uint32_t generation = 2; std::ranges::any_of(numbers, isUsed); ++generation)
    label = "old" + std::to_string(generation);
  const FileClaim::Owner owner = FileClaim::NobodyElse();
  for (const uint32_t number : numbers) {
    const std::string segment = NumberedName(name, number);
    const auto claim = FileClaim::ForFile(segment, owner); // it may still be being finished
    platform::OutputFile file;
    platform::FileLock lock;
    const bool isOfOtherProcess = claim && file.Open(segment) && !file.Lock(&lock); // which is recording it
    if (claim && !isOfOtherProcess) platform::MoveFileWithoutReplacing(segment, oldName(name, number));
  }
  WriteLog("CAVFileWriter: %d segments of an older recording of this name have become %s and so on", numbers.size(),
           oldName(name, std::ranges::min(numbers)));
}

} // namespace orva
