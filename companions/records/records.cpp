#include "companions/records/records.h"

#include <memory>
#include <mutex>

#include <sqlite3.h>

namespace orva {
namespace {

struct CloseDatabase {
  void operator()(sqlite3* database) const { sqlite3_close_v2(database); }
};

std::mutex databaseLock; // guards the database
std::unique_ptr<sqlite3, CloseDatabase> database;

} // namespace

int TYJUX_OPEN_FILE_INFO_DATABASE(const char* path) {
  const std::lock_guard guard(databaseLock);
  sqlite3* opened = nullptr;
  const int result =
      sqlite3_open_v2(path, &opened, SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_FULLMUTEX, nullptr);
  database.reset(opened);
  // A file is only made, and a foreign one only noticed, when something is asked of it.
  const bool isUsable =
      result == SQLITE_OK && sqlite3_exec(opened, "PRAGMA user_version = 1", nullptr, nullptr, nullptr) == SQLITE_OK;
  if (!isUsable) database.reset();
  return isUsable ? 0 : 1;
}

int TYJUX_CLOSE_FILE_INFO_DATABASE() {
  const std::lock_guard guard(databaseLock);
  database.reset();
  return 0;
}

} // namespace orva
