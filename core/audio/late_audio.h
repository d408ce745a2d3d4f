// A LateAudio holds audio that has come after a gap, and the first audio, also behind a pause. A host that stamps its
// audio on arrival may stall, and then feeds the backlog faster than it plays. Each block was captured before it came,
// and before all that came behind it. So it waits until the backlog has filled the gap, or the audio comes at normal
// speed again. This has a limit: where a host without timestamps stalls again before it has fed all of a long backlog,
// that lies late by as much.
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
  bool Waits() const { return !blocks.empty(); }
  void Flush(int64_t now = 0);                 // since no more has come
  void Release(int64_t latestEnd = INT64_MAX); // since nobody can wait longer; it ends then at the latest

 private:
  static constexpr int64_t ShortestStall = TicksPerSecond / 20;
  struct Block {
    std::vector<uint8_t> bytes;
    Stamp stamp;
    int64_t duration;
  };

  // Where the audio has ended that it goes on from; 0 behind a pause and at the start.
  int64_t GapStart(const Stamp& stamp) const { return end.section == stamp.section ? int64_t(end.time) : 0; }
  void Settle(const Stamp& newest);

  const Stamp& end;
  const Next next;
  std::vector<Block> blocks;
  int64_t heard = 0;                   // how long all blocks play
  int64_t place = 0;                   // of the first block: the earliest that any later one has allowed
  int64_t steadyAtPlace = 0;           // so much has come that allows no earlier one, as at the end of each burst
  int64_t steadyPlace = 0, steady = 0; // what the latest blocks allow, and how much has come while that stayed
};

} // namespace orva
