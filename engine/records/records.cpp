#include "engine/records/records.h"

#include "companions/log.h"
#include "engine/api/file_source.h"
#include "engine/component_names.h"
#include "engine/engine.h"
#include "engine/ticks.h"
#include "platform/file_lock.h"

#include <fcntl.h>
#include <sqlite3.h>
#include <sys/stat.h>

#include <algorithm>
#include <charconv>
#include <chrono>
#include <filesystem>
#include <functional>
#include <mutex>
#include <set>
#include <utility>
#include <vector>

namespace orva {
namespace {

// This writes nothing to a database that has its table: that one may lie on a disk that can only be read.
constexpr char Schema[] = R"(
  CREATE TABLE IF NOT EXISTS recordings (
    path TEXT NOT NULL UNIQUE, number INTEGER PRIMARY KEY, is_being_written INTEGER, start INTEGER, stop INTEGER,
    video_streams INTEGER, audio_streams INTEGER, video_codec INTEGER, width INTEGER, height INTEGER, frame_rate REAL,
    audio_format INTEGER, channels INTEGER, bits_per_sample INTEGER, sample_rate INTEGER);
  CREATE INDEX IF NOT EXISTS by_start ON recordings (start);
)";
// An older database lacks this one.
constexpr char MountPointSchema[] = "CREATE TABLE IF NOT EXISTS mount_points (directory TEXT PRIMARY KEY)";

// Returns the members of an entry in the order of the columns.
auto Columns(auto& e) {
  return std::tie(e.path, e.number, e.isBeingWritten, e.start, e.stop, e.videoStreams, e.audioStreams,
                  e.video.colorSpace, e.video.width, e.video.height, e.video.frameRate, e.audioFormat, e.audio.channels,
                  e.audio.bitsPerSample, e.audio.sampleRate);
}

void Bind(sqlite3_stmt* statement, int index, std::integral auto value) { sqlite3_bind_int64(statement, index, value); }
void Bind(sqlite3_stmt* statement, int index, double value) { sqlite3_bind_double(statement, index, value); }
void Bind(sqlite3_stmt* statement, int index, const std::string& text) {
  sqlite3_bind_text(statement, index, text.c_str(), int(text.size()), SQLITE_STATIC);
}

template <std::integral Integer>
void Read(sqlite3_stmt* row, int column, Integer& value) {
  value = Integer(sqlite3_column_int64(row, column));
}
void Read(sqlite3_stmt* row, int column, double& value) { value = sqlite3_column_double(row, column); }
void Read(sqlite3_stmt* row, int column, std::string& text) {
  if (const unsigned char* letters = sqlite3_column_text(row, column)) text = reinterpret_cast<const char*>(letters);
}

} // namespace

class RecordDatabase {
 public:
  explicit RecordDatabase(std::string path) : path(std::move(path)) {}
  ~RecordDatabase() { sqlite3_close_v2(connection); }

  // The first call opens it, and all others wait for that. Nothing else may be called before this has returned true.
  bool Open() {
    std::call_once(opening, [&] {
      constexpr int LongestWaitMilliseconds = 2000; // while another process has the database locked
      isOpen = Check(sqlite3_open(path.c_str(), &connection)) &&
               Check(sqlite3_busy_timeout(connection, LongestWaitMilliseconds)) &&
               Check(sqlite3_exec(connection, Schema, nullptr, nullptr, nullptr));
      knowsMountPoints = isOpen && sqlite3_exec(connection, MountPointSchema, nullptr, nullptr, nullptr) == SQLITE_OK;
    });
    return isOpen;
  }

  bool KnowsMountPoints() const { return knowsMountPoints; }

  // Returns the rows that the statement selects, or nothing when it failed. Outside this class, call it only within
  // Transact.
  template <class... Values>
  std::optional<std::vector<RecordEntry>> Run(const char* sql, const Values&... values) {
    sqlite3_stmt* statement = nullptr;
    if (!Check(sqlite3_prepare_v2(connection, sql, -1, &statement, nullptr))) return std::nullopt;
    const std::unique_ptr<sqlite3_stmt, int (*)(sqlite3_stmt*)> owner(statement, sqlite3_finalize);
    [[maybe_unused]] int parameter = 0;
    (Bind(statement, ++parameter, values), ...);
    std::vector<RecordEntry> rows;
    int result;
    while ((result = sqlite3_step(statement)) == SQLITE_ROW)
      std::apply([&, column = 0](auto&... members) mutable { (Read(statement, column++, members), ...); },
                 Columns(rows.emplace_back()));
    return Check(result) ? std::optional(std::move(rows)) : std::nullopt;
  }

  template <class... Values>
  std::vector<RecordEntry> Select(const char* sql, const Values&... values) {
    const std::lock_guard guard(lock);
    return Run(sql, values...).value_or(std::vector<RecordEntry>());
  }

  // `changes` calls Run, and returns whether all went well.
  bool Transact(const std::function<bool()>& changes) {
    PendingChange change = {changes};
    std::unique_lock waiting(changesLock);
    waitingChanges.push_back(&change);
    waiting.unlock();
    const std::lock_guard guard(lock);
    if (!change.isDone) CommitWaiting();
    return change.isStored;
  }

  template <class... Values>
  bool Change(const char* sql, const Values&... values) {
    return Transact([&] { return Run(sql, values...).has_value(); });
  }

 private:
  struct PendingChange {
    const std::function<bool()>& run;
    bool isDone = false, isStored = false;
  };

  // A commit waits for the disk several times. So one thread commits what all others have been waiting with, or many
  // cameras would wait for longer than they record.
  void CommitWaiting() {
    std::unique_lock waiting(changesLock);
    const std::vector<PendingChange*> changes = std::exchange(waitingChanges, {});
    waiting.unlock();
    const bool hasBegun = Run("BEGIN IMMEDIATE").has_value();
    for (PendingChange* const change : changes) change->isStored = hasBegun && TryChange(*change);
    const bool isCommitted = hasBegun && Run("COMMIT");
    if (hasBegun && !isCommitted) Run("ROLLBACK");
    for (PendingChange* const change : changes) change->isStored &= isCommitted, change->isDone = true;
  }

  // A change that fails leaves the others alone.
  bool TryChange(const PendingChange& change) try {
    if (!Run("SAVEPOINT change")) return false;
    const bool isMade = change.run();
    return (isMade || Run("ROLLBACK TO change")) && Run("RELEASE change") && isMade;
  } catch (const std::exception& error) {
    CompanionLog("Recording database: %s", error.what());
    Run("ROLLBACK TO change");
    return false;
  }

  bool Check(int result) const {
    const bool isFine = result == SQLITE_OK || result == SQLITE_DONE;
    if (!isFine) CompanionLog("Recording database: %s", sqlite3_errmsg(connection));
    return isFine;
  }

  const std::string path;
  std::once_flag opening;
  bool isOpen = false, knowsMountPoints = false;
  std::mutex lock; // guards the connection
  sqlite3* connection = nullptr;
  std::mutex changesLock; // guards the list
  std::vector<PendingChange*> waitingChanges;
};

namespace {

struct OpenDatabase {
  std::mutex lock; // guards the pointer
  std::shared_ptr<RecordDatabase> database;
};

OpenDatabase& TheOpenDatabase() {
  static OpenDatabase& open = *new OpenDatabase; // files may be finished after static destruction
  return open;
}

std::shared_ptr<RecordDatabase> CurrentDatabase() {
  std::unique_lock guard(TheOpenDatabase().lock);
  const std::shared_ptr<RecordDatabase> database = TheOpenDatabase().database;
  guard.unlock();
  return database && database->Open() ? database : nullptr;
}

std::shared_ptr<RecordDatabase> ExchangeDatabase(std::shared_ptr<RecordDatabase> database) {
  const std::lock_guard guard(TheOpenDatabase().lock);
  return std::exchange(TheOpenDatabase().database, std::move(database));
}

// The number must be small enough to leave numbers for other names above it.
std::optional<uint32_t> NumberInName(const std::string& path) {
  const std::string stem = std::filesystem::path(path).stem();
  uint32_t number = 0;
  const auto [end, error] = std::from_chars(stem.data(), stem.data() + stem.size(), number);
  const bool isNumber = error == std::errc() && end == stem.data() + stem.size() && number <= INT32_MAX;
  return isNumber ? std::optional(number) : std::nullopt;
}

// An encrypted file can't be measured: it keeps the stop time that was stored last.
void SettleIfAbandoned(RecordDatabase& database, RecordEntry& entry) {
  if (!entry.isBeingWritten || platform::IsLocked(entry.path)) return;
  const EngineHandle source =
      LUMSDK_CREATE(FileSourceName{.file = entry.path}.Text().c_str(), 0, FileSourceRecord{{{{entry.path}}}});
  if (int64_t duration = 0; LUMSDK_FILE_GET_MEDIA_LENGTH(source, &duration, MediaLength::Duration))
    entry.stop = entry.start + duration;
  LUMSDK_DESTROY(source);
  entry.isBeingWritten = false;
  database.Change(
      "UPDATE recordings SET is_being_written = 0, stop = ? WHERE path = ? AND start = ? AND is_being_written",
      entry.stop, entry.path, entry.start);
}

bool IsMountPoint(const std::string& directory) {
  struct statx status = {};
  return statx(AT_FDCWD, directory.c_str(), 0, 0, &status) == 0 && status.stx_attributes & STATX_ATTR_MOUNT_ROOT;
}

// Where a disk is mounted, there is a directory without it, too. So these are remembered.
constexpr char AddMountPoint[] = "INSERT OR IGNORE INTO mount_points VALUES (?)";
bool WasMountPoint(RecordDatabase& database, const std::string& directory) {
  return database.KnowsMountPoints() &&
         !database
              .Select("SELECT * FROM recordings WHERE EXISTS (SELECT * FROM mount_points WHERE directory = ?) LIMIT 1",
                      directory)
              .empty();
}

// A file whose directory is missing too, or is the mount point of a disk, may be on one that is not mounted. Then it
// keeps its row.
bool IsDeleted(RecordDatabase& database, const std::filesystem::path& path) {
  std::error_code error;
  const std::filesystem::path directory = path.parent_path();
  if (exists(path, error) || error || !exists(directory, error)) return false;
  return IsMountPoint(directory) || !WasMountPoint(database, directory);
}

// This looks only at the rows that are asked for: weeks of segments are too many files to look at for each list.
void BringUpToDate(RecordDatabase& database, int64_t start, int64_t stop) {
  std::vector<RecordEntry> deleted;
  std::set<std::string> directories;
  for (RecordEntry& entry :
       database.Select("SELECT * FROM recordings WHERE (stop >= ? OR is_being_written) AND start <= ?", start, stop)) {
    directories.insert(std::filesystem::path(entry.path).parent_path());
    if (IsDeleted(database, entry.path))
      deleted.push_back(std::move(entry));
    else
      SettleIfAbandoned(database, entry);
  }
  for (const std::string& directory : directories) // an older database lacks them
    if (database.KnowsMountPoints() && IsMountPoint(directory) && !WasMountPoint(database, directory))
      database.Change(AddMountPoint, directory);
  if (deleted.empty()) return;
  database.Transact([&] {
    return std::ranges::all_of(deleted, [&](const RecordEntry& entry) {
      return database.Run("DELETE FROM recordings WHERE path = ? AND start = ?", entry.path, entry.start).has_value();
    });
  });
}

// A cursor says where a thread's walk through a list has come to. Going on from there takes one step in place of
// `index` steps, and skips no row when an earlier one goes meanwhile. The end of the time may move with the clock: it
// changes no row's place.
struct Cursor {
  int64_t start = 0; // of the time that the list covers
  uint32_t nextIndex = 0;
  int64_t lastStart = INT64_MIN;
  uint32_t lastNumber = 0;
};

// An older row of the same file goes; one of another file that has the claimed number moves to a free one.
bool InsertInTransaction(RecordDatabase& database, RecordEntry& entry) {
  const auto highest = database.Run("SELECT * FROM recordings ORDER BY number DESC LIMIT 1");
  if (!highest || !database.Run("DELETE FROM recordings WHERE path = ?", entry.path)) return false;
  const uint32_t freeNumber = highest->empty() ? 1 : highest->front().number + 1;
  entry.number = NumberInName(entry.path).value_or(freeNumber);
  const auto insert = [&](const auto&... values) {
    return database.Run("INSERT INTO recordings VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)", values...);
  };
  const std::string directory = std::filesystem::path(entry.path).parent_path();
  return database.Run("UPDATE recordings SET number = ? WHERE number = ?", freeNumber, entry.number) &&
         std::apply(insert, Columns(entry)) &&
         (!database.KnowsMountPoints() || !IsMountPoint(directory) || database.Run(AddMountPoint, directory));
}

} // namespace

void TYJUX_OPEN_FILE_INFO_DATABASE(const char* path) { ExchangeDatabase(std::make_shared<RecordDatabase>(path)); }

bool AwaitFileInfoDatabase() { return CurrentDatabase() != nullptr; }

std::shared_ptr<RecordDatabase> TYJUX_CLOSE_FILE_INFO_DATABASE() { return ExchangeDatabase(nullptr); }

std::optional<RecordEntry> TYJUX_ENUM_FILE_INFO_LIST(uint32_t index, int64_t start, int64_t stop) {
  const std::shared_ptr<RecordDatabase> database = CurrentDatabase();
  if (!database) return std::nullopt;
  if (index == 0) BringUpToDate(*database, start, stop);
  thread_local Cursor cursor;
  if (index != cursor.nextIndex || start != cursor.start) cursor = {start};
  const std::vector<RecordEntry> found = database->Select(
      "SELECT * FROM recordings WHERE (start, number) > (?, ?) AND stop >= ? AND start <= ? "
      "ORDER BY start, number LIMIT 1 OFFSET ?",
      cursor.lastStart, cursor.lastNumber, start, stop, index - cursor.nextIndex);
  if (found.empty()) return std::nullopt;
  cursor = {start, index + 1, found.front().start, found.front().number};
  return found.front();
}

std::optional<RecordEntry> FindRecordEntry(uint32_t number) {
  const std::shared_ptr<RecordDatabase> database = CurrentDatabase();
  if (!database) return std::nullopt;
  std::vector<RecordEntry> found = database->Select("SELECT * FROM recordings WHERE number = ?", number);
  if (found.empty()) return std::nullopt;
  SettleIfAbandoned(*database, found.front());
  return found.front();
}

// ---- RecordRow

bool RecordRow::Attach(const std::string& filePath) {
  database = CurrentDatabase();
  if (!database) CompanionLog("Recording database: none is open, so %s gets no number", filePath.c_str());
  path = filePath;
  return database != nullptr;
}

bool RecordRow::Insert(RecordEntry entry) {
  if (!database) return true;
  entry.path = path;
  entry.isBeingWritten = true;
  entry.start = entry.stop = NowInTicks<std::chrono::system_clock>();
  insertedAt = NowInTicks<std::chrono::steady_clock>();
  if (database->Transact([&] { return InsertInTransaction(*database, entry); }))
    start = storedStart = insertedStart = entry.start;
  return start.has_value();
}

// What comes at once at the beginning was there before: a server may begin with what it has sent for seconds. So a
// recording begins early enough for each of its frames to be from the past.
void RecordRow::NoteArrival(int64_t position) {
  const int64_t lead = position - (NowInTicks<std::chrono::steady_clock>() - insertedAt);
  if (start) start = std::min(*start, insertedStart - lead);
}

void RecordRow::Extend(int64_t newDuration) {
  duration = std::max(duration, newDuration);
  if (start && duration - storedDuration >= TicksPerSecond) Store(/*isBeingWritten=*/true);
}

bool RecordRow::Finish() {
  const bool isStored = !start || Store(/*isBeingWritten=*/false);
  start.reset();
  database.reset();
  return isStored;
}

bool RecordRow::Store(bool isBeingWritten) {
  storedDuration = duration;
  const bool isStored =
      database->Change("UPDATE recordings SET is_being_written = ?, start = ?, stop = ? WHERE path = ? AND start = ?",
                       isBeingWritten, *start, *start + duration, path, storedStart);
  if (isStored) storedStart = *start;
  return isStored;
}

} // namespace orva
