// A program stream is a row of packs, each a header with some packets behind it. All state their sizes.
#include "engine/repair/salvage.h"
#include "engine/repair/structure.h"

extern "C" {
#include <libavutil/intreadwrite.h>
}

#include <algorithm>
#include <utility>

namespace orva::repair {
namespace {

constexpr uint32_t EndCode = 0x1B9, PackStart = 0x1BA, FirstPacketStart = 0x1BB, LastPacketStart = 0x1FF;
constexpr size_t OldPackBytes = 12, PackBytes = 14, ClockAt = 4;

// Returns 0 where none begins.
size_t UnitBytes(const uint8_t* head) {
  constexpr uint8_t IsMpeg2 = 0x40;
  constexpr size_t PacketHeadBytes = 6;
  const uint32_t start = AV_RB32(head);
  if (start == EndCode) return sizeof start;
  if (start == PackStart) return head[4] & IsMpeg2 ? PackBytes + (head[PackBytes - 1] & 7) : OldPackBytes;
  return start >= FirstPacketStart && start <= LastPacketStart ? PacketHeadBytes + AV_RB16(head + 4) : 0;
}

struct Break {
  uint64_t at, lastUnit; // the latter: where the unit before it begins
};

// This goes along a program stream from one unit to the next.
class UnitRow {
 public:
  template <typename Source>
  explicit UnitRow(const Source& source) : window(source), fileSize(source.Size()) {}

  bool IsThere() { return ReadStart(0) == PackStart; }

  // Returns the first break behind this place, where a unit begins. `findsOldClock`: also whole packs from before.
  std::optional<Break> FindBreak(uint64_t at, bool findsOldClock = false) {
    constexpr size_t SectorBytes = 512; // of a disk; the padding on a Video CD is shorter
    uint64_t lastUnit = at, lastClock = 0;
    bool hasEnded = false; // Behind an end code there may be any padding.
    while (at < fileSize) {
      if (const size_t bytes = UnitBytes(ReadHead(at))) {
        const uint32_t start = AV_RB32(head);
        const uint64_t clock = start == PackStart && findsOldClock ? AV_RB48(head + ClockAt) : lastClock;
        if (clock < lastClock) return Break{at, at};
        lastClock = clock;
        hasEnded = start == EndCode;
        lastUnit = std::exchange(at, at + bytes);
        continue;
      }
      constexpr size_t StartZeros = 2; // A start code has these itself.
      const uint64_t zeros = window.CountZeros(at);
      const bool isAtEnd = at + zeros == fileSize;
      if ((!isAtEnd && zeros <= StartZeros) || (!hasEnded && zeros >= SectorBytes)) return Break{at, lastUnit};
      at += isAtEnd ? zeros : zeros - StartZeros;
    }
    return at > fileSize ? std::optional(Break{fileSize, lastUnit}) : std::nullopt;
  }

  uint64_t FindPack(uint64_t at) {
    while (at < fileSize && ReadStart(at) != PackStart) ++at;
    return at;
  }

 private:
  const uint8_t* ReadHead(uint64_t at) { // One that is cut reads on as zeros.
    const Bytes bytes = window.From(at, PackBytes);
    std::ranges::fill(head, uint8_t(0));
    std::copy_n(bytes.begin(), std::min(bytes.size(), PackBytes), head);
    return head;
  }
  uint32_t ReadStart(uint64_t at) { return AV_RB32(ReadHead(at)); }

  FileWindow window;
  const uint64_t fileSize;
  uint8_t head[PackBytes] = {};
};

} // namespace

bool IsProgramStreamBroken(const platform::InputFile& file) {
  UnitRow units(file);
  return units.IsThere() && units.FindBreak(0);
}

// A demuxer finds the next pack by itself, but shows twice what is there twice.
std::vector<source::Patch> MendProgramStream(const source::FileBytes& bytes) {
  constexpr int MostBreaks = 200; // A file with more of them has other troubles.
  UnitRow units(bytes);
  std::vector<source::Patch> patches;
  uint64_t at = 0;
  for (int breaks = 0; breaks < MostBreaks && units.IsThere(); ++breaks) {
    const std::optional<Break> found = units.FindBreak(at, /*findsOldClock=*/true);
    if (!found) break;
    if (const auto repeat = FindRepeat(bytes, found->at, found->lastUnit)) {
      patches.push_back(*repeat);
      at = found->at + repeat->end - repeat->start;
    } else {
      at = units.FindPack(found->at);
    }
  }
  return InOrder(std::move(patches));
}

} // namespace orva::repair
