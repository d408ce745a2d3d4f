// A LateAudio holds audio that has come after a gap. A host that stamps its audio on arrival may stall, and then feeds
// the backlog faster than it plays. Whether the gap was such a stall is known once the backlog has filled it, or the
// audio comes at normal speed again. A host that stalls again before it has fed much of the backlog looks like one that
// has fed an announcement.
#pragma once

#include "core/stamp.h"

#include <optional>
#include <vector>

namespace orva {

class LateAudio {
 public:
  struct Block {
    std::vector<uint8_t> bytes; // PCM or a packet
    Stamp stamp;
    int64_t duration;
  };

  // Returns the time of audio that can go on. Else it waits here. `end` is that of the audio that has gone on, here and
  // below.
  std::optional<Stamp> Judge(Bytes audio, const Stamp& stamp, int64_t duration, const Stamp& end);
  // Returns what needn't wait any longer when audio with this stamp comes, with the times that it belongs to.
  std::vector<Block> Release(const Stamp& next, const Stamp& end);
  // The same where no more audio has come, and all that waits ends before this time.
  std::vector<Block> ReleaseAll(uint64_t next, const Stamp& end);

 private:
  bool IsSettled(uint64_t next, const Stamp& end);
  std::vector<Block> Place(const Stamp& end);

  std::vector<Block> blocks;
  int64_t heard = 0;        // of all blocks
  int64_t surplus = 0;      // so much more audio than time there has been, at most
  uint64_t steadySince = 0; // when that last grew
};

} // namespace orva
