// Recording straight onto an optical disc. A host creates a burning driver for a drive letter and starts it; until it
// is stopped, record files whose names begin with that letter go to the disc. Drivers are called on the host's threads,
// the file calls below on those of a recording.
#pragma once

#include "core/api/handle_table.h"
#include "core/api/status.h"
#include "core/disc/disc_library.h"

#include <mutex>
#include <string>

namespace orva {

class CAVBurningDriver : public HandleObject {
 public:
  CAVBurningDriver() = default;
  ~CAVBurningDriver() { (void)Stop(false); }
  CAVBurningDriver(const CAVBurningDriver&) = delete;
  CAVBurningDriver& operator=(const CAVBurningDriver&) = delete;

  Status Create(char driveLetter, const char* text); // all else needs its success
  void Destroy();
  Status Start();
  Status Stop(bool log);
  Status UnloadDisc() { return Operate("UnloadDisc", library->unload); }
  Status LoadDisc() { return Operate("LoadDisc", library->load); }
  Status EraseDisc() { return Operate("EraseDisc", library->eraseDisc); }
  Status GetDiscInfo(int32_t* first, int32_t* second, uint32_t* value, uint64_t* count);

 private:
  Status Operate(const char* name, int (*operation)());

  std::shared_ptr<const disc::DiscLibrary> library;
  std::string drive, text; // the letter as the host gave it
  std::mutex lock;         // guards isStarted
  bool isStarted = false;
};

namespace disc {

bool IsDriveLetter(char letter);
bool IsStarted(char driveLetter);
// Each returns as the library does, and 0 for a drive that is not started.
int CreateFile(char driveLetter, const char* pathWithoutDrive);
int WriteFile(char driveLetter, const uint8_t* data, uint32_t length);
int CloseFile(char driveLetter);

} // namespace disc
} // namespace orva
