#include "core/disc_drive.h"

namespace orva::disc {

// No burning driver can be started yet, so no drive ever is.
bool IsStarted(char) { return false; }
int CreateFile(char, const char*) { return 0; }
int WriteFile(char, const uint8_t*, uint32_t) { return 0; }
int CloseFile(char) { return 0; }

} // namespace orva::disc
