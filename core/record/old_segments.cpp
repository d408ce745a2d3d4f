#include "core/record/old_segments.h"

#include "core/record/file_name.h"
#include "core/runtime/log.h"
#include "platform/file_lock.h"
#include "platform/program.h"

#include <algorithm>
#include <charconv>
#include <filesystem>
#include <vector>

namespace orva {
namespace {

// Returns the number behind the label, where both were put into `name`: 12 for "a.old.12.mp4", "a.mp4" and "old.".
// Otherwise it is 0.
uint32_t NumberIn(const std::string& found, const std::string& name, const std::string& label) {
  const size_t extension = name.size() - std::min(name.rfind('.'), name.size());
  const size_t digits = found.rfind('.', found.size() - extension - 1) + 1;
  uint32_t number = 0;
  std::from_chars(found.data() + digits, found.data() + found.size(), number);
  return found == LabelledName(name, label + std::to_string(number)) ? number : 0;
}

// Whoever begins to record under this name meanwhile waits.
std::optional<FileClaim> ClaimForAMoment(const std::string& path) {
  const FileClaim::Owner owner = FileClaim::NobodyElse();
  owner->MarkFinishing(/*callsBack=*/false);
  return FileClaim::ForFile(path, owner);
}

} // namespace

void OldSegments::Find() {
  // The recording before may still be renaming what it has found.
  if (!turn) turn = ClaimForAMoment(LabelledName(name, "old"));
  const std::filesystem::path path = name;
  const std::string first = path.filename();
  std::vector<std::string> names;
  std::error_code error;
  for (std::filesystem::directory_iterator entry(path.parent_path(), error), end; !error && entry != end;
       entry.increment(error))
    names.push_back(entry->path().filename());
  for (const std::string& found : names)
    if (const uint32_t number = NumberIn(found, first, "")) renamed[number];
  if (renamed.empty()) return;
  uint32_t generation = 0;
  const auto isInUse = [&](const std::string& found) { return NumberIn(found, first, label) != 0; };
  do label = ++generation == 1 ? "old." : "old" + std::to_string(generation) + ".";
  while (std::ranges::any_of(names, isInUse));
  WriteLog("CAVFileWriter: %d segments of an older recording of this name become %s and so on", renamed.size(),
           LabelledName(first, label + std::to_string(renamed.begin()->first)));
}

void OldSegments::RenameOne(uint32_t number) const {
  const std::string segment = NumberedName(name, number);
  if (platform::IsLocked(segment)) return; // it is being written
  if (const auto claim = ClaimForAMoment(segment))
    platform::MoveFileWithoutReplacing(segment, LabelledName(name, label + std::to_string(number)));
}

void OldSegments::Rename(uint32_t last) try {
  std::call_once(search, [this] { Find(); });
  for (auto& [number, isRenamed] : renamed) {
    if (number > last) return;
    std::call_once(isRenamed, [this, number = number] { RenameOne(number); });
  }
} catch (const std::exception& error) { // such as a lack of memory: the names stay
  WriteLog("OldSegments::Rename( %s ) FAIL!! %s", name, error.what());
}

void OldSegments::RenameAll() {
  Rename(UINT32_MAX);
  turn.reset();
  finishing.set_value();
}

} // namespace orva
