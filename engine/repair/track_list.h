// Gives the streams of a file their places among the tracks of a recording.
#pragma once

#include "engine/repair/salvage.h"
#include "engine/source/demuxer.h"

namespace orva::repair {

struct TrackList {
  explicit TrackList(const source::Demuxer& demuxer);

  size_t Count(containers::Track::Kind kind) const;

  containers::Tracks tracks;
  std::vector<std::optional<uint32_t>> slots; // of each stream; none: it is left out
  Findings findings;
  bool lacksFormat = false; // of some track, whose first packets may come late

 private:
  std::optional<uint32_t> Add(const source::Demuxer& demuxer, int index);
};

// AVI has the rows of RGB padded, and in either order. The library has them without padding and bottom-up.
void PackRows(const source::StreamInfo& stream, uint32_t layout, source::SourcePacket& packet);

} // namespace orva::repair
