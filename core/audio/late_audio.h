// A LateAudio holds audio that has come after a gap, and the first audio of a host that gives no times. A host that
// stamps its audio on arrival may stall, and then feeds the backlog faster than it plays. Whether it has stalled is
// known once the backlog has filled the gap, or the audio comes at normal speed again. This has a limit: a host without
// timestamps that stalls again before it has fed much of a long backlog looks like one that has fed an announcement,
// and its audio stays late.
#pragma once

#include "core/stamp.h"

#include <functional>
#include <vector>

namespace orva {

class LateAudio {
 public:
  // `next` gets PCM or packets with the times that they belong to, and their duration. `end` is where the audio ends
  // that it has had so far.
  using Next = std::function<void(Bytes, const Stamp&, int64_t)>;
  LateAudio(const Stamp& end, Next next) : end(end), next(std::move(next)) {}

  void Push(Bytes audio, const Stamp& stamp, int64_t duration);
  void Flush(uint64_t time); // No more audio has come, and all that waits ends before this time.

 private:
  struct Block {
    std::vector<uint8_t> bytes;
    Stamp stamp;
    int64_t duration;
  };

  bool IsBacklogOver(const Stamp& stamp);
  bool IsSettled(uint64_t time);
  void Release();

  const Stamp& end;
  const Next next;
  std::vector<Block> blocks;
  int64_t heard = 0;        // of all blocks
  int64_t surplus = 0;      // so much more audio than time there has been, at most
  uint64_t steadySince = 0; // when that last grew
};

} // namespace orva
