#include "core/api/export.h"
#include "core/disc/burning_driver.h"
#include "include/orva/disc.h"

using namespace orva;

uint32_t ORVA_CREATE_BURNING_DRIVE(char driveLetter, const char* text, void** drive) {
  return Export([&] {
    if (!AreSet(drive)) return status::InvalidArgument;
    if (!disc::IsDriveLetter(driveLetter))
      return Fail(status::InvalidArgument, "character %d is no drive letter", driveLetter);
    const auto driver = std::make_shared<CAVBurningDriver>();
    if (const Status result = driver->Create(driveLetter, text)) return result;
    *drive = Handles<CAVBurningDriver>().Add(driver);
    WriteLog("ORVA_CREATE_BURNING_DRIVE( %C, %s, %08X )", driveLetter, text, *drive);
    return status::Success;
  });
}

uint32_t ORVA_DESTROY_BURNING_DRIVE(void* drive) {
  return LoggedExport(__func__, Withdraw<CAVBurningDriver>(drive), [](CAVBurningDriver& driver) {
    (void)driver.Stop(false); // The handle is gone whether or not the disc could be finished.
  });
}

uint32_t ORVA_START_BURNING_DRIVE(void* drive) {
  return LoggedExport(__func__, Locate<CAVBurningDriver>(drive), &CAVBurningDriver::Start);
}

uint32_t ORVA_STOP_BURNING_DRIVE(void* drive) {
  return LoggedExport(__func__, Locate<CAVBurningDriver>(drive),
                      [](CAVBurningDriver& driver) { return driver.Stop(true); });
}

uint32_t ORVA_UNLOAD_DISC(void* drive) {
  return LoggedExport(__func__, Locate<CAVBurningDriver>(drive), &CAVBurningDriver::UnloadDisc);
}

uint32_t ORVA_LOAD_DISC(void* drive) {
  return LoggedExport(__func__, Locate<CAVBurningDriver>(drive), &CAVBurningDriver::LoadDisc);
}

uint32_t ORVA_ERASE_DISC(void* drive) {
  return LoggedExport(__func__, Locate<CAVBurningDriver>(drive), &CAVBurningDriver::EraseDisc);
}

uint32_t ORVA_GET_DISC_INFO(void* drive, int32_t* state, int32_t* sessions, uint32_t* usedBlocks, uint64_t* freeBytes) {
  return LoggedExport(__func__, Locate<CAVBurningDriver>(drive), [&](CAVBurningDriver& driver) {
    return driver.GetDiscInfo(state, sessions, usedBlocks, freeBytes);
  });
}
