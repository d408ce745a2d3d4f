// Real-time disc recording: record files on a drive whose burning driver is started go to the disc instead of a file.
#pragma once

#include <cstdint>

namespace orva::disc {

bool IsStarted(char driveLetter);
// Each answers 1 for success.
int CreateFile(char driveLetter, const char* pathWithoutDrive);
int WriteFile(char driveLetter, const uint8_t* data, uint32_t length);
int CloseFile(char driveLetter);

} // namespace orva::disc
