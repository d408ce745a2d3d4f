// Stands in for the disc-recording library: a disc is the directory that the drive's text names. Drive Z doesn't exist,
// a disc holds Capacity bytes, and it can't be erased while its tray is open. A write waits for the pipe `pause`, if
// there is one, to be opened and closed.
#include <cstdint>
#include <filesystem>
#include <fstream>

namespace {

constexpr uint64_t Capacity = 200000;

std::filesystem::path disc;
std::ofstream file;
uint64_t used = 0;
bool isBegun = false, isTrayOpen = false;

} // namespace

#pragma GCC visibility push(default)
extern "C" {

int Vup_SetDriver(const char* drive) { return *drive != 'Z'; }
int Vup_Unload() { return isTrayOpen = true; }
int Vup_Load() { return !(isTrayOpen = false); }
int Vup_EraseDisc() { return !isTrayOpen; }

int Vup_GetDiscInfoEx(int32_t* begun, int32_t* trayOpen, uint32_t* fileOpen, uint64_t* freeBytes) {
  *begun = isBegun, *trayOpen = isTrayOpen, *fileOpen = file.is_open(), *freeBytes = Capacity - used;
  return 1;
}

int Vup_RealTimeWrite_Begin(const char*, const char* text) {
  if (isBegun || !std::filesystem::is_directory(text)) return 0;
  disc = text;
  used = 0;
  return isBegun = true;
}

int Vup_RealTimeWrite_CreateFile(const char*, const char* path) {
  if (!isBegun || file.is_open() || path[0] != '\\') return 0;
  file.open(disc / (path + 1), std::ios::binary);
  return file.is_open();
}

int Vup_RealTimeWrite_WriteFile(const char*, const char* data, uint32_t length) {
  if (!isBegun || used + length > Capacity) return 0;
  std::ifstream(disc / "pause").get();
  used += length;
  return bool(file.write(data, length));
}

int Vup_RealTimeWrite_CloseFile(const char*) {
  file.close();
  return 1;
}

int Vup_RealTimeWrite_End(const char*) {
  isBegun = false;
  return !file.is_open();
}

// The library looks for these functions, but never calls them.
void Vup_SetDevice() {}
void Vup_GetDiscInfo() {}
void Vup_SetCdSpeeds() {}
void Vup_GetCdSpeeds() {}
void Vup_RealTimeWriteMulti_Begin() {}
void Vup_RealTimeWriteMulti_CreateFile() {}
void Vup_RealTimeWriteMulti_WriteFile() {}
void Vup_RealTimeWriteMulti_CloseFile() {}
void Vup_RealTimeWriteMulti_End() {}
void Vup_RealTimeDVD_Begin() {}
void Vup_RealTimeDVD_Write() {}
void Vup_RealTimeDVD_End() {}
#ifndef LACKS_AN_ENTRY_POINT
void Vup_RealTimeDVD_GetDiscRemainCapacity() {}
#endif
}
#pragma GCC visibility pop
