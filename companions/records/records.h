// The file-information database of recordings. Safe from any thread.
#pragma once

namespace orva {

int TYJUX_OPEN_FILE_INFO_DATABASE(const char* path); // 0 done; creates the file when there is none
int TYJUX_CLOSE_FILE_INFO_DATABASE();

} // namespace orva
