// This host has a libavcodec of its own, which the linker gives to the library, too: own_libav_host <file>
#include "orva.h"

#include <cstdio>

extern "C" [[gnu::visibility("default")]] unsigned avcodec_version() { return 1 << 16; }

int main(int, char** arguments) {
  ORVA_REGISTER_EXTERNAL_DEBUG_FUNCTION([](const char* line) { std::fputs(line, stdout); });
  void* file = nullptr;
  return ORVA_OPEN_FILE(arguments[1], &file, ORVA_ENCODER_SOFTWARE, nullptr, nullptr, nullptr, nullptr, nullptr,
                        nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0, 0, 0,
                        0) != ORVA_STATUS_FAILED;
}
