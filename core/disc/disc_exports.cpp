#include "core/disc/burning_driver.h"
#include "core/export.h"

using namespace orva;

namespace {

template <class Call>
uint32_t WithDriver(const char* exportName, void* handle, Call call) {
  return Export([&]() -> uint32_t {
    if (!handle) return status::InvalidArgument;
    WriteLog("%s( %08X )", exportName, handle);
    return call(*static_cast<CAVBurningDriver*>(handle));
  });
}

} // namespace

uint32_t ORVA_CREATE_BURNING_DRIVE(char driveLetter, const char* text, void** drive) {
  return Export([&]() -> uint32_t {
    if (!disc::IsDriveLetter(driveLetter) || !drive) return status::InvalidArgument;
    auto driver = std::make_unique<CAVBurningDriver>();
    if (const uint32_t result = driver->Create(driveLetter, text); result != status::Success) {
      driver->Destroy(true);
      return result;
    }
    *drive = driver.release();
    WriteLog("ORVA_CREATE_BURNING_DRIVE( %C, %s, %08X )", driveLetter, text, *drive);
    return status::Success;
  });
}

uint32_t ORVA_DESTROY_BURNING_DRIVE(void* drive) {
  return WithDriver(__func__, drive, [](CAVBurningDriver& driver) {
    delete &driver; // the handle was its owner
    return status::Success;
  });
}

uint32_t ORVA_START_BURNING_DRIVE(void* drive) {
  return WithDriver(__func__, drive, [](CAVBurningDriver& driver) { return driver.Start(); });
}

uint32_t ORVA_STOP_BURNING_DRIVE(void* drive) {
  return WithDriver(__func__, drive, [](CAVBurningDriver& driver) { return driver.Stop(true); });
}

uint32_t ORVA_UNLOAD_DISC(void* drive) {
  return WithDriver(__func__, drive, [](CAVBurningDriver& driver) { return driver.UnloadDisc(); });
}

uint32_t ORVA_LOAD_DISC(void* drive) {
  return WithDriver(__func__, drive, [](CAVBurningDriver& driver) { return driver.LoadDisc(); });
}

uint32_t ORVA_ERASE_DISC(void* drive) {
  return WithDriver(__func__, drive, [](CAVBurningDriver& driver) { return driver.EraseDisc(); });
}

uint32_t ORVA_GET_DISC_INFO(void* drive, int32_t* first, int32_t* second, uint32_t* value, uint64_t* count) {
  return WithDriver(__func__, drive,
                    [&](CAVBurningDriver& driver) { return driver.GetDiscInfo(first, second, value, count); });
}
