/*
 * A process-wide table maps each claimed file or disc to its owner, and a FileClaim is the handle
 * that keeps the entry there. Claiming enters the key first and then, for files, takes the
 * platform lock on the name; the destructor undoes this in reverse order and wakes those who wait.
 * The owner's phase decides what a second claim meets: refusal while writing, a wait while
 * finishing.
 */
#include "core/open_files.h"

#include "companions/ascii.h"
#include "platform/leavable_thread.h"

#include <condition_variable>
#include <filesystem>
#include <map>
#include <mutex>
#include <utility>

namespace orva {
namespace {

constexpr auto PatienceInCallback = platform::Patience / 4; // less than a start waits for its file

struct Table {
  std::mutex lock; // guards the owners and their phases
  std::condition_variable changed;
  std::map<std::string, FileClaim::Owner> owners;
};
Table& TheTable() {
  static Table& table = *new Table; // files may be finished after static destruction
  return table;
}

// All names of one file have the same key, whether it exists yet or not.
std::string FileKey(const std::string& path) {
  std::error_code error;
  const std::filesystem::path resolved = std::filesystem::weakly_canonical(path, error);
  // If the path cannot be resolved, its spelling as given is the key. The prefix keeps files apart
  // from discs in the one table.
  return "file " + (error ? path : resolved.string());
}

} // namespace

void FileOwner::MarkFinishing(bool callsBack) {
  Table& table = TheTable();
  const std::lock_guard guard(table.lock);
  // Claims that share this owner change phase together, because the table holds pointers to it.
  phase = callsBack ? RecordPhase::CallingBack : RecordPhase::Finishing;
  table.changed.notify_all();
}

std::optional<FileClaim> FileClaim::Take(std::string key, Owner owner, bool isInCallback) {
  Table& table = TheTable();
  std::unique_lock guard(table.lock);
  const auto is = [&](RecordPhase phase) {
    const auto found = table.owners.find(key);
    return found != table.owners.end() && found->second->phase == phase;
  };
  const auto isSettled = [&] { return !is(RecordPhase::Finishing) && !is(RecordPhase::CallingBack); };
  // The wait is cut into slices only to look at the phase again. A caller inside a callback gives
  // up after a slice that ends in CallingBack; everyone else goes on waiting until the entry is
  // gone.
  while (!table.changed.wait_for(guard, PatienceInCallback, isSettled))
    if (is(RecordPhase::CallingBack) && isInCallback) return std::nullopt;
  // An entry that is still here belongs to a file being written.
  if (!table.owners.emplace(key, std::move(owner)).second) return std::nullopt;
  return FileClaim(std::move(key));
}

std::optional<FileClaim> FileClaim::ForFile(const std::string& path, Owner owner, bool isInCallback) {
  std::optional<FileClaim> claim = Take(FileKey(path), std::move(owner), isInCallback);
  // If the platform lock fails, the local claim is destroyed on return, which takes its entry out
  // of the table again.
  return claim && claim->lock.Take(path) ? std::move(claim) : std::nullopt;
}

std::optional<FileClaim> FileClaim::ForDisc(char driveLetter, Owner owner) {
  return Take(std::string("disc ") + ToUpper(driveLetter), std::move(owner), /*isInCallback=*/false);
}

std::optional<FileClaim> FileClaim::ForNewFile(const std::string& path, Owner owner) {
  std::string key = FileKey(path);
  std::error_code ignored;
  if (std::filesystem::exists(path, ignored)) return std::nullopt;
  Table& table = TheTable();
  std::unique_lock guard(table.lock);
  // There is no wait here: an entry in whatever phase means refusal.
  if (!table.owners.emplace(key, std::move(owner)).second) return std::nullopt;
  guard.unlock(); // the disk may hang
  FileClaim claim(std::move(key));
  return claim.lock.Take(path) ? std::optional(std::move(claim)) : std::nullopt;
}

// A moved-from string may keep its text, so exchange makes the key surely empty. Otherwise both
// claims would erase the entry.
FileClaim::FileClaim(FileClaim&& other) noexcept : key(std::exchange(other.key, {})), lock(std::move(other.lock)) {}

FileClaim& FileClaim::operator=(FileClaim&& other) noexcept {
  // The claim held so far passes to `other` and is released when that is destroyed.
  std::swap(key, other.key);
  std::swap(lock, other.lock);
  return *this;
}

FileClaim::~FileClaim() {
  if (key.empty()) return;
  lock = {}; // before the next owner looks at it
  Table& table = TheTable();
  const std::lock_guard guard(table.lock);
  table.owners.erase(key);
  table.changed.notify_all();
}

} // namespace orva
