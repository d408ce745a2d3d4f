#include "core/runtime/services.h"

#include "core/runtime/background.h"
#include "core/runtime/configuration.h"
#include "engine/records/records.h"
#include "platform/leavable_thread.h"
#include "platform/program.h"

#include <future>
#include <mutex>
#include <string>
#include <utility>

namespace orva {
namespace {

struct Services {
  std::mutex lock; // It guards both members, and is held while services start and end, but never for a disk.
  uint32_t users = 0;
  bool databaseIsOpen = false;
};
Services services;

bool OpenDatabase() { // true: it was not in use before
  if (configuration.usesDatabase != 1 || services.databaseIsOpen) return false;
  std::string path = configuration.DatabasePath();
  if (path.empty()) path = platform::ProgramDirectory() + "/ORVA.DB3";
  services.databaseIsOpen = true;
  TYJUX_OPEN_FILE_INFO_DATABASE(path.c_str());
  return true;
}

// Other programs may look for the file as soon as an object exists. A disk that hangs is left to those who need the
// database.
void WaitForDatabase() {
  const auto opening = std::make_shared<std::promise<void>>();
  const std::future<void> opened = opening->get_future();
  const bool isUnderWay = RunInBackground([opening] {
    (void)AwaitFileInfoDatabase();
    opening->set_value();
  });
  if (isUnderWay) opened.wait_for(platform::Patience);
}

std::shared_ptr<RecordDatabase> CloseDatabase() {
  return std::exchange(services.databaseIsOpen, false) ? TYJUX_CLOSE_FILE_INFO_DATABASE() : nullptr;
}

} // namespace

void AcquireLibraryServices() {
  platform::FillStandardStreams();
  std::unique_lock guard(services.lock);
  const bool isNew = services.users++ == 0 && OpenDatabase();
  guard.unlock();
  if (isNew) WaitForDatabase();
}

void ReleaseLibraryServices() {
  std::unique_lock guard(services.lock);
  if (!services.users || --services.users) return;
  auto database = CloseDatabase();
  guard.unlock();
  if (database) RunInBackground([last = std::move(database)] {}); // to free it may wait for the disk
}

void OpenDatabaseWithoutServices() {
  const std::lock_guard guard(services.lock);
  if (!services.users) OpenDatabase();
}

uint32_t LibraryServicesCount() {
  const std::lock_guard guard(services.lock);
  return services.users;
}

void EndLibraryServices() {
  const std::lock_guard guard(services.lock);
  (void)CloseDatabase();
}

} // namespace orva
