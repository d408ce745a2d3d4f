// A program stream is a row of packs, each a header with some packets behind it. All state their sizes.
#include "companions/engine/repair/salvage.h"
#include "companions/engine/repair/structure.h"

extern "C" {
#include <libavutil/intreadwrite.h>
}

#include <algorithm>
#include <functional>

namespace orva::repair {
namespace {

constexpr uint32_t EndCode = 0x1B9, PackStart = 0x1BA, FirstPacketStart = 0x1BB, LastPacketStart = 0x1FF;
constexpr size_t OldPackBytes = 12, PackBytes = 14;

// Returns 0 where none begins.
size_t UnitBytes(const uint8_t* head) {
  constexpr uint8_t IsMpeg2 = 0x40;
  constexpr size_t PacketHeadBytes = 6;
  const uint32_t start = AV_RB32(head);
  if (start == EndCode) return sizeof start;
  if (start == PackStart) return head[4] & IsMpeg2 ? PackBytes + (head[PackBytes - 1] & 7) : OldPackBytes;
  return start >= FirstPacketStart && start <= LastPacketStart ? PacketHeadBytes + AV_RB16(head + 4) : 0;
}

} // namespace

bool IsProgramStreamBroken(const platform::InputFile& file) {
  constexpr size_t SectorBytes = 512; // of a disk; the padding on a Video CD is shorter
  FileWindow window(file);
  uint64_t at = 0;
  bool hasEnded = false;                             // Behind an end code there may be any padding.
  const auto read = [&](uint8_t(&head)[PackBytes]) { // One that is cut reads on as zeros.
    const Bytes bytes = window.From(at, PackBytes);
    std::ranges::fill(head, uint8_t(0));
    std::copy_n(bytes.begin(), std::min(bytes.size(), PackBytes), head);
  };
  uint8_t head[PackBytes];
  read(head);
  if (AV_RB32(head) != PackStart) return false;
  for (; at < file.Size(); read(head)) {
    if (const size_t bytes = UnitBytes(head)) {
      hasEnded = AV_RB32(head) == EndCode;
      at += bytes;
      continue;
    }
    uint64_t zeros = 0;
    for (Bytes rest; !(rest = window.From(at + zeros, 1)).empty();) {
      const auto other = std::ranges::find_if(rest, std::identity());
      zeros += uint64_t(other - rest.begin());
      if (other != rest.end()) break;
    }
    constexpr size_t StartZeros = 2; // A start code has these itself.
    const bool isAtEnd = at + zeros == file.Size();
    if ((!isAtEnd && zeros <= StartZeros) || (!hasEnded && zeros >= SectorBytes)) return true;
    at += isAtEnd ? zeros : zeros - StartZeros;
  }
  return at > file.Size();
}

} // namespace orva::repair
