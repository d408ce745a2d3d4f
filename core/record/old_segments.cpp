#include "core/record/old_segments.h"

#include "core/record/file_name.h"
#include "core/record/open_files.h"
#include "core/runtime/log.h"
#include "platform/output_file.h"
#include "platform/program.h"

#include <algorithm>
#include <charconv>
#include <filesystem>
#include <vector>

namespace orva {
namespace {

// Returns the numbers of the segments that are there.
std::vector<uint32_t> FindSegments(const std::string& name) {
  std::vector<uint32_t> numbers;
  const std::filesystem::path whole = std::filesystem::path(name);
  std::error_code error;
  const auto directory = whole.has_parent_path() ? whole.parent_path() : std::filesystem::path(".");
  for (std::filesystem::directory_iterator entry(directory, error), end; !error && entry != end;
       entry.increment(error)) {
    const std::string found = entry->path().filename().string(), first = whole.filename().string();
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
  const std::vector<uint32_t> numbers = FindSegments(name);
  if (numbers.empty()) return;
  std::string label = "old";
  const auto oldName = [&](uint32_t number) { return LabelledName(name, label + "." + std::to_string(number)); };
  const FileClaim::Owner owner = FileClaim::NobodyElse();
  const auto isUsed = [&](uint32_t number) { return !FileClaim::ForNewFile(oldName(number), owner); };
  for (uint32_t generation = 2; std::ranges::any_of(numbers, isUsed); ++generation)
    label = "old" + std::to_string(generation);
  for (const uint32_t number : numbers) {
    const std::string segment = NumberedName(name, number);
    const auto claim = FileClaim::ForFile(segment, owner); // it may still be being finished
    platform::OutputFile file;
    platform::FileLock lock;
    const bool isOfOtherProcess = claim && file.Open(segment) && !file.Lock(&lock); // which is recording it
    if (claim && !isOfOtherProcess) platform::MoveFileWithoutReplacing(segment, oldName(number));
  }
  WriteLog("CAVFileWriter: %d segments of an older recording of this name have become %s and so on", numbers.size(),
           oldName(std::ranges::min(numbers)));
}

} // namespace orva
