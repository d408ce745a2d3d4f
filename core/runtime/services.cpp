#include "core/runtime/services.h"

#include "companions/records/records.h"
#include "core/runtime/configuration.h"
#include "platform/program.h"

#include <mutex>
#include <string>

namespace orva {
namespace {

struct Services {
  std::mutex lock; // It guards both members, and is held while services start and end.
  uint32_t users = 0;
  bool databaseIsOpen = false;
};
Services services;

void OpenDatabase() {
  if (configuration.usesDatabase != 1 || services.databaseIsOpen) return;
  std::string path = configuration.DatabasePath();
  if (path.empty()) path = platform::ProgramDirectory() + "/ORVA.DB3";
  services.databaseIsOpen = true;
  TYJUX_OPEN_FILE_INFO_DATABASE(path.c_str());
}

void CloseDatabase() {
  if (!services.databaseIsOpen) return;
  services.databaseIsOpen = false;
  TYJUX_CLOSE_FILE_INFO_DATABASE();
}

} // namespace

void AcquireLibraryServices() {
  const std::lock_guard guard(services.lock);
  if (services.users++ == 0) OpenDatabase();
}

void ReleaseLibraryServices() {
  const std::lock_guard guard(services.lock);
  if (services.users && --services.users == 0) CloseDatabase();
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
  CloseDatabase();
}

} // namespace orva
