// Recording straight onto an optical disc. A host creates a burning driver for a drive letter and starts it; until it
// is stopped, record files whose names begin with that letter go to the disc. Drivers are called on the host's threads,
// the file calls below on those of a recording.
#pragma once

#include "core/disc/disc_library.h"

#include <mutex>
#include <string>

namespace orva {

// Methods return status codes.
class CAVBurningDriver {
 public:
  CAVBurningDriver() = default;
  ~CAVBurningDriver() { Stop(false); }
  CAVBurningDriver(const CAVBurningDriver&) = delete;
  CAVBurningDriver& operator=(const CAVBurningDriver&) = delete;

  uint32_t Create(char driveLetter, const char* text); // all else needs its success
  uint32_t Destroy(bool log);
  uint32_t Start();
  uint32_t Stop(bool log);
  uint32_t UnloadDisc() { return Operate("UnloadDisc", library->unload); }
  uint32_t LoadDisc() { return Operate("LoadDisc", library->load); }
  uint32_t EraseDisc() { return Operate("EraseDisc", library->eraseDisc); }
  uint32_t GetDiscInfo(int32_t* first, int32_t* second, uint32_t* value, uint64_t* count);

 private:
  uint32_t Operate(const char* name, int (*operation)());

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
