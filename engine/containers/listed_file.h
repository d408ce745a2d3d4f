// A ListedFile keeps the row of a file in the recording database in step with the packets that are written.
#pragma once

#include "engine/containers/track.h"
#include "engine/records/records.h"

namespace orva::containers {

class ListedFile {
 public:
  bool Attach(const std::string& path) { return row.Attach(path); } // false: there is no database
  bool Add(const Tracks& tracks, const TrackPacket& packet);        // false: the file could not be listed
  bool Finish() { return row.Finish(); }

 private:
  RecordRow row;
  std::optional<int64_t> firstTime;
};

} // namespace orva::containers
