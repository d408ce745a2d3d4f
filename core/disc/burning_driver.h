// With a burning driver a host records straight onto an optical disc. The host creates the driver for a drive letter
// and starts it. Until it is stopped, record files whose names begin with that letter go to the disc. The host's
// threads call the driver, and those of a recording call the file functions below.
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

  // All other functions may be called only after a success of this one.
  Status Create(char driveLetter, const char* text);
  Status Start();
  Status Stop(bool log);
  Status UnloadDisc() { return Operate("UnloadDisc", library->unload); }
  Status LoadDisc() { return Operate("LoadDisc", library->load); }
  Status EraseDisc() { return Operate("EraseDisc", library->eraseDisc); }
  Status GetDiscInfo(int32_t* state, int32_t* sessions, uint32_t* usedBlocks, uint64_t* freeBytes);

 private:
  Status Operate(const char* name, int (*operation)());

  std::shared_ptr<const disc::DiscLibrary> library;
  std::string drive, text; // `drive` is the letter as the host gave it.
  std::mutex lock;         // It guards `isStarted`.
  bool isStarted = false;
};

namespace disc {

bool IsDriveLetter(char letter);
bool IsStarted(char driveLetter);
bool MustBeStarted(char driveLetter); // The host records discs in it, and it is not started.
// Each returns what the library returns, and 0 for a drive that is not started.
int CreateFile(char driveLetter, const char* pathWithoutDrive);
int WriteFile(char driveLetter, const uint8_t* data, uint32_t length);
int CloseFile(char driveLetter);

} // namespace disc
} // namespace orva
