// The global configuration. Every reader takes its value at the moment it acts; writes and reads may happen on any
// thread.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>

namespace orva {

struct Configuration {
  std::atomic<int32_t> MU = 1;      // follow console connects and disconnects
  std::atomic<int32_t> VP = 1;      // capture devices deliver frames
  std::atomic<int32_t> AP = 1;      // capture devices deliver audio
  std::atomic<int32_t> ME = 1;      // open the main stream of on-board encoders
  std::atomic<int32_t> SE = 1;      // open their second stream
  std::atomic<int32_t> TO = 3000;   // signal-monitor wait, ms
  std::atomic<int32_t> JU = 0;      // open the file-information database
  std::atomic<int32_t> BS = 0;      // handed to snapshots
  std::atomic<int32_t> EV = 1;      // wait for threads, engine choices
  std::atomic<int32_t> ST = 0;      // media clock follows local wall-clock time
  std::atomic<int32_t> FR = 1;      // creation flag of file renderers
  std::atomic<int32_t> value12 = 1; // choice of servers and clients
  std::atomic<int32_t> CR = 0, VB = 1, VR = 0, VM = 0, SG = 0;
  std::atomic<int32_t> SD = 1000; // signal-monitor wait, ms
  std::atomic<int32_t> KY = 0;    // chroma-key matting of the overlay engine
  std::atomic<int32_t> SN = 1, value23 = 0, value24 = 0;

  // The texts are handed out as copies: a host may replace them while a file is being created.
  std::string DatabasePath() const;
  std::string PlaylistDirectory() const; // value 13
  std::string PlaylistName() const;      // value 14
  void SetTexts(const char* databasePath, const char* playlistDirectory, const char* playlistName);
};

extern Configuration configuration;

} // namespace orva
