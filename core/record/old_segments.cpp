#include "core/record/old_segments.h"

#include "core/open_files.h"
#include "core/record/file_name.h"
#include "core/runtime/log.h"
#include "platform/output_file.h"
#include "platform/program.h"

#include <algorithm>
#include <charconv>
#include <filesystem>
#include <functional>
#include <map>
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

std::shared_ptr<OldSegments> OldSegments::Of(const std::string& name) {
  static std::mutex& lock = *new std::mutex; // guards `latest`
  static auto& latest = *new std::map<std::string, std::weak_ptr<OldSegments>>;
  const std::lock_guard guard(lock);
  std::erase_if(latest, [](const auto& entry) { return entry.second.expired(); });
  std::weak_ptr<OldSegments>& last = latest[name];
  const std::shared_ptr<OldSegments> own(new OldSegments(name, last.lock()));
  last = own;
  return own;
}

std::vector<uint32_t> OldSegments::FindLeft() {
  Rename(0);
  const std::lock_guard guard(lock);
  return left;
}

std::vector<uint32_t> OldSegments::Find() {
  const std::vector<uint32_t> others = earlier ? earlier->FindLeft() : std::vector<uint32_t>();
  const std::string first = std::filesystem::path(name).filename();
  const Names names = NamesBeside(name);
  std::vector<uint32_t> numbers = FindSegments(names, first);
  std::erase_if(numbers, [&](uint32_t number) { return std::ranges::binary_search(others, number, std::greater()); });
  if (numbers.empty()) return numbers;
  std::ranges::sort(numbers, std::greater());
  const auto oldName = [&](uint32_t number) { return LabelledName(first, label + "." + std::to_string(number)); };
  // A network share takes long for thousands of looks, and one list has them all.
  const auto isUsed = [&](uint32_t number) { return names.contains(oldName(number)); };
  generation = earlier ? earlier->generation : 0;
  do label = ++generation == 1 ? "old" : "old" + std::to_string(generation);
  while (std::ranges::any_of(numbers, isUsed));
  WriteLog("CAVFileWriter: %d segments of an older recording of this name become %s and so on", numbers.size(),
           oldName(numbers.back()));
  return numbers;
}

void OldSegments::RenameOne(uint32_t number) const {
  const std::string segment = NumberedName(name, number);
  const auto claim = FileClaim::ForFile(segment, FileClaim::NobodyElse()); // it may still be being finished
  platform::OutputFile file;
  platform::FileLock lockOfSegment;
  const bool isOfOtherProcess = claim && file.Open(segment) && !file.Lock(&lockOfSegment); // which is recording it
  if (claim && !isOfOtherProcess)
    platform::MoveFileWithoutReplacing(segment, LabelledName(name, label + "." + std::to_string(number)));
}

// A thread that needs a name which is still taken helps with the renaming, since there may be none that does it in the
// background.
void OldSegments::Rename(uint32_t last) {
  if (earlier) earlier->Rename(last);
  std::unique_lock guard(lock);
  const auto areRenamed = [&] { return areFound && (left.empty() || left.back() > last); };
  const auto useDisk = [&](auto step) {
    isBusy = true;
    guard.unlock();
    try {
      step();
    } catch (const std::exception& error) { // such as a lack of memory: the names stay
      WriteLog("OldSegments::Rename( %s ) FAIL!! %s", name, error.what());
    }
    guard.lock();
    isBusy = false;
  };
  for (;; changed.notify_all()) {
    changed.wait(guard, [&] { return !isBusy || areRenamed(); });
    if (areRenamed()) return;
    if (areFound) {
      useDisk([this, number = left.back()] { RenameOne(number); });
      left.pop_back();
    } else {
      std::vector<uint32_t> found;
      useDisk([&] { found = Find(); });
      left = std::move(found);
      areFound = true;
    }
  }
}

void OldSegments::WaitForAll(std::chrono::milliseconds limit) {
  std::unique_lock guard(lock);
  changed.wait_for(guard, limit, [this] { return areFound && left.empty(); });
}

} // namespace orva
