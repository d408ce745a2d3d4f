// The library's services start with the first object that a host creates, and end with the last. This header also has
// the steps of load and unload.
#pragma once

#include <cstdint>

namespace orva {

void AcquireLibraryServices();
void ReleaseLibraryServices();
// A query may need only the recording database. It stays open until the services end next, or until the unload.
void OpenDatabaseWithoutServices();
uint32_t LibraryServicesCount(); // 0: the text and image services don't run

// Objects that hold the services for their whole life have this as a member.
class LibraryServices {
 public:
  LibraryServices() { AcquireLibraryServices(); }
  ~LibraryServices() { ReleaseLibraryServices(); }
  LibraryServices(const LibraryServices&) = delete;
  LibraryServices& operator=(const LibraryServices&) = delete;
};

// A module with work to do at load or unload declares a LoadStep at namespace scope. Steps run in ascending `order`, as
// far as they are registered when the library loads. Either function may be null.
struct LoadStep {
  LoadStep(int order, void (*attach)(), void (*detach)());
  int order;
  void (*attach)();
  void (*detach)();
  LoadStep* next;
};

} // namespace orva
