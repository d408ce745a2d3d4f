/*
 * Keeps one table for the process, from the key of each claimed file or disc to its phase; a
 * FileClaim owns one entry. A claim starts as Writing and may be marked as being finished. Its
 * destructor erases the entry and wakes those who wait in Take.
 */
#include "core/record/open_files.h"

#include "companions/ascii.h"
#include "core/api/host_callback.h"

#include <condition_variable>
#include <filesystem>
#include <map>
#include <mutex>
#include <utility>

namespace orva {
namespace {

constexpr std::chrono::seconds PatienceInCallback(1);

enum class Phase { Writing, Finishing, CallingBack };

struct Table {
  std::mutex lock; // guards the phases
  std::condition_variable released;
  std::map<std::string, Phase> phases;
};
Table& TheTable() {
  static Table& table = *new Table; // close threads may outlive static destruction
  return table;
}

// All names of one file have the same key, whether it exists yet or not.
std::string FileKey(const std::string& name) {
  // Resolving the path gives "x/../a.mp4" the key of "a.mp4" if x is a plain folder. The prefix
  // keeps files apart from discs.
  std::error_code error;
  const std::filesystem::path whole = std::filesystem::absolute(name, error);
  const std::filesystem::path resolved = std::filesystem::weakly_canonical(whole, error);
  return "file " + (error ? whole : resolved).string();
}

} // namespace

std::optional<FileClaim> FileClaim::Take(std::string key) {
  Table& table = TheTable();
  std::unique_lock guard(table.lock);
  const auto is = [&](Phase phase) {
    const auto found = table.phases.find(key);
    return found != table.phases.end() && found->second == phase;
  };
  const auto isSettled = [&] { return !is(Phase::Finishing) && !is(Phase::CallingBack); };
  // The phase is looked at again after each second. Only a thread inside a host callback gives up,
  // since that callback may be what blocks the file.
  while (!table.released.wait_for(guard, PatienceInCallback, isSettled))
    if (is(Phase::CallingBack) && CallbackScope::IsInsideAny()) return std::nullopt;
  // Of several who wake for one key, the first enters it; the others find it there and get
  // nothing.
  if (!table.phases.emplace(key, Phase::Writing).second) return std::nullopt;
  return FileClaim(std::move(key));
}

std::optional<FileClaim> FileClaim::ForFile(const std::string& name) { return Take(FileKey(name)); }

std::optional<FileClaim> FileClaim::ForDisc(char driveLetter) {
  return Take(std::string("disc ") + ToUpper(driveLetter));
}

bool FileClaim::IsFree(const std::string& name) {
  const std::string key = FileKey(name);
  std::error_code ignored;
  if (std::filesystem::exists(name, ignored)) return false;
  Table& table = TheTable();
  const std::lock_guard guard(table.lock);
  return !table.phases.contains(key);
}

// A moved string need not be empty, but the destructor takes only an empty key for no claim.
FileClaim::FileClaim(FileClaim&& other) noexcept : key(std::exchange(other.key, {})) {}

FileClaim& FileClaim::operator=(FileClaim&& other) noexcept {
  std::swap(key, other.key);
  return *this;
}

FileClaim::~FileClaim() {
  if (key.empty()) return;
  Table& table = TheTable();
  const std::lock_guard guard(table.lock);
  table.phases.erase(key);
  // Waiters for all keys share this condition, so waking just one could miss the right one.
  table.released.notify_all();
}

void FileClaim::MarkFinishing(bool callsBack) {
  Table& table = TheTable();
  const std::lock_guard guard(table.lock);
  table.phases.at(key) = callsBack ? Phase::CallingBack : Phase::Finishing;
}

} // namespace orva
