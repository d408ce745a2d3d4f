// This is the global configuration. Every reader takes its value at the moment it acts. Writes and reads may happen on
// any thread.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>

namespace orva {

// ORVA_SET_SYSTEM_CONFIGURATION (include/orva/system.h) describes each value. The comments give the value's tag in the
// log.
struct Configuration {
  std::atomic<int32_t> followsConsole = 1;      // MU
  std::atomic<int32_t> capturesVideo = 1;       // VP
  std::atomic<int32_t> capturesAudio = 1;       // AP
  std::atomic<int32_t> opensMainStream = 1;     // ME
  std::atomic<int32_t> opensSecondStream = 1;   // SE
  std::atomic<int32_t> noSignalPollTime = 3000; // TO, milliseconds
  std::atomic<int32_t> usesDatabase = 0;        // JU
  std::atomic<int32_t> prefersNewRenderer = 1;  // EV
  std::atomic<int32_t> usesWallClock = 0;       // ST
  std::atomic<int32_t> networkVariant = 1;      // not logged
  std::atomic<int32_t> waitsAfterCreate = 1;    // VB
  std::atomic<int32_t> signalPollTime = 1000;   // SD, milliseconds
  std::atomic<int32_t> usesSoftMatting = 0;     // KY

  // These functions return copies, because a host may replace the texts while a file is being created.
  std::string DatabasePath() const;
  std::string PlaylistDirectory() const;
  std::string PlaylistName() const;
  void SetTexts(const char* databasePath, const char* playlistDirectory, const char* playlistName);
};

extern Configuration configuration;

} // namespace orva
