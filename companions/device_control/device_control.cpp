#include "companions/device_control/device_control.h"

#include "companions/log.h"

#include <filesystem>
#include <fstream>

namespace orva {
namespace {

namespace fs = std::filesystem;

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
bool Authorize(bool isOn, IsWanted isWanted) {
  int switched = 0, refused = 0;
  std::error_code noDirectory;
  for (const fs::directory_entry& device : fs::directory_iterator(usbDeviceDirectory, noDirectory)) {
    if (!isWanted(device.path())) continue;
    std::ofstream file(device.path() / "authorized");
    ++(file << isOn << std::flush ? switched : refused);
  }
  if (switched && !refused) return true;
  CompanionLog("AuthorizeUsbDevice( %d ) FAIL!! %s", isOn, refused ? "NOT ALLOWED" : "NO SUCH DEVICE");
  return false;
}

// An empty name would stand for every device that has none.
bool AuthorizeByName(bool isOn, const char* name) {
  return Authorize(isOn, [&](const fs::path& device) { return *name && FirstLine(device / "product") == name; });
}

bool AuthorizeByNumbers(bool isOn, uint32_t vendor, uint32_t product) {
  return Authorize(isOn, [&](const fs::path& device) {
    return HoldsNumber(device / "idVendor", vendor) && HoldsNumber(device / "idProduct", product);
  });
}

} // namespace

bool TYUVC_ENABLE_DEVICE(const char* name) { return AuthorizeByName(true, name); }
bool TYUVC_DISABLE_DEVICE(const char* name) { return AuthorizeByName(false, name); }
bool TYUVC_ENABLE_UVC_DEVICE(uint32_t vendor, uint32_t product) { return AuthorizeByNumbers(true, vendor, product); }
bool TYUVC_DISABLE_UVC_DEVICE(uint32_t vendor, uint32_t product) { return AuthorizeByNumbers(false, vendor, product); }

bool TYUVC_RECOVER_GOOD_FIRMWARE(uint32_t vendor, uint32_t product, uint32_t, uint32_t) {
  CompanionLog("TYUVC_RECOVER_GOOD_FIRMWARE( %04X, %04X ) FAIL!! NOT SUPPORTED", vendor, product);
  return false;
}

} // namespace orva
