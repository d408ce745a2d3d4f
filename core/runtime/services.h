// Services that start with the first object a host creates and end with the last, and the steps of load and unload.
#pragma once

#include <cstdint>

namespace orva {

void AcquireLibraryServices();
void ReleaseLibraryServices();
// For a query that needs only the recording database. It stays open until the services end next, or the unload.
void OpenDatabaseWithoutServices();
uint32_t LibraryServicesCount(); // 0: no text and image services

// RAII form for objects that hold the services for their whole life.
class LibraryServices {
 public:
  LibraryServices() { AcquireLibraryServices(); }
  ~LibraryServices() { ReleaseLibraryServices(); }
  LibraryServices(const LibraryServices&) = delete;
  LibraryServices& operator=(const LibraryServices&) = delete;
};

// A module with work to do at load or unload declares one of these at namespace scope. Steps run in ascending `order`,
// as far as they are registered when the library loads; either function may be null.
struct LoadStep {
  LoadStep(int order, void (*attach)(), void (*detach)());
  int order;
  void (*attach)();
  void (*detach)();
  LoadStep* next;
};

} // namespace orva
