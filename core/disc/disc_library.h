// The disc-recording library does all work on discs. It is the host's, or else our own in companions/disc/. Either is
// loaded when a host first asks for a burning drive.
#pragma once

#include "platform/loaded_library.h"

#include <cstdint>
#include <memory>

namespace orva::disc {

inline constexpr int Done = 1; // Every entry point returns this for success.

// `drive` points to the drive's letter.
struct DiscLibrary {
  int (*setDriver)(const char* drive);
  int (*unload)();
  int (*load)();
  int (*eraseDisc)();
  int (*getDiscInfo)(int32_t*, int32_t*, uint32_t*, uint64_t*);
  int (*begin)(const char* drive, const char* text);
  int (*createFile)(const char* drive, const char* path);
  int (*writeFile)(const char* drive, const uint8_t* data, uint32_t length);
  int (*closeFile)(const char* drive);
  int (*end)(const char* drive);
  platform::LoadedLibrary module;
};

// The result is null, with a log line, when there is no library or the host's lacks an entry point. The next call tries
// again.
std::shared_ptr<const DiscLibrary> LoadDiscLibrary();

} // namespace orva::disc
