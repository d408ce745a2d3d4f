#include "companions/device_control/device_control.h"

#include "companions/log.h"

#include <filesystem>
#include <fstream>

namespace orva {
namespace {

namespace fs = std::filesystem;
constexpr int Done = 0, Failed = 1;

std::string FirstLine(const fs::path& file) {
  std::string line;
  std::getline(std::ifstream(file), line);
  return line;
}

bool HoldsNumber(const fs::path& file, uint32_t number) {
  uint32_t found = 0;
  return std::ifstream(file) >> std::hex >> found && found == number;
}

template <class IsWanted>
int Authorize(bool isOn, IsWanted isWanted) {
  int switched = 0, refused = 0;
  std::error_code noDirectory;
  for (const fs::directory_entry& device : fs::directory_iterator(usbDeviceDirectory, noDirectory)) {
    if (!isWanted(device.path())) continue;
    std::ofstream file(device.path() / "authorized");
    ++(file << isOn << std::flush ? switched : refused);
  }
  if (switched && !refused) return Done;
  CompanionLog("AuthorizeUsbDevice( %d ) FAIL!! %s", isOn, refused ? "NOT ALLOWED" : "NO SUCH DEVICE");
  return Failed;
}

// An empty name would stand for every device that has none.
int AuthorizeByName(bool isOn, const char* name) {
  return Authorize(isOn, [&](const fs::path& device) { return *name && FirstLine(device / "product") == name; });
}

int AuthorizeByNumbers(bool isOn, uint32_t vendor, uint32_t product) {
  return Authorize(isOn, [&](const fs::path& device) {
    return HoldsNumber(device / "idVendor", vendor) && HoldsNumber(device / "idProduct", product);
  });
}

} // namespace

int TYUVC_ENABLE_DEVICE(const char* name) { return AuthorizeByName(true, name); }
int TYUVC_DISABLE_DEVICE(const char* name) { return AuthorizeByName(false, name); }
int TYUVC_ENABLE_UVC_DEVICE(uint32_t vendor, uint32_t product) { return AuthorizeByNumbers(true, vendor, product); }
int TYUVC_DISABLE_UVC_DEVICE(uint32_t vendor, uint32_t product) { return AuthorizeByNumbers(false, vendor, product); }

int TYUVC_RECOVER_GOOD_FIRMWARE(uint32_t vendor, uint32_t product, uint32_t, uint32_t) {
  CompanionLog("TYUVC_RECOVER_GOOD_FIRMWARE( %04X, %04X ) FAIL!! NOT SUPPORTED", vendor, product);
  return Failed;
}

} // namespace orva
