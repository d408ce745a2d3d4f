// A power cut leaves zeros where a recorder had reserved space, and tools fill up the last block. Only the last element
// before the zeros tells which it was: if that is cut, something is lost.
#include "engine/repair/structure.h"
#include "engine/transport_packet.h"

extern "C" {
#include <libavutil/intreadwrite.h>
}

#include <algorithm>
#include <functional>

namespace orva::repair {
namespace {

// Returns the position behind the last byte that isn't padding.
uint64_t FindPadding(const platform::InputFile& file) {
  constexpr uint64_t BlockBytes = 1 << 20;
  uint64_t end = file.Size();
  uint8_t padding = 0;
  if (!end || !file.Read(end - 1, {&padding, 1}) || (padding && padding != 0xFF)) return end;
  std::vector<uint8_t> bytes;
  while (end) {
    const uint64_t start = end - std::min(end, BlockBytes);
    bytes.resize(end - start);
    bytes.resize(file.Read(start, bytes));
    const auto last = std::ranges::find_if(bytes.rbegin(), bytes.rend(), [&](uint8_t byte) { return byte != padding; });
    if (last != bytes.rend()) return start + uint64_t(bytes.rend() - last);
    end = start;
  }
  return 0;
}

// Packets that only fill up the stream may end like any padding. The rest of a table is filled up with ones.
bool MayEndWith(uint8_t padding, const uint8_t* packet) {
  constexpr uint32_t Filling = 0x1FFF, LastTable = 0x1F;
  constexpr uint8_t HasPayload = 0x10;
  const uint32_t id = AV_RB16(packet + 1) & Filling;
  return id == Filling || (padding && (id <= LastTable || !(packet[3] & HasPayload)));
}

std::optional<uint64_t> FindEndOfTransport(const platform::InputFile& file, size_t distance) {
  constexpr uint64_t LongestEnd = 8; // of a whole packet that looks like padding
  constexpr size_t RowPackets = 4;
  const uint64_t size = file.Size(), padding = FindPadding(file);
  const uint64_t start = padding - std::min<uint64_t>(padding, RowPackets * distance);
  std::vector<uint8_t> row(padding - start);
  row.resize(file.Read(start, row));
  const auto begins = [&](size_t at) {
    for (size_t count = 0; count < RowPackets; ++count, at -= distance)
      if (at >= row.size() || row[at] != TransportSyncByte) return false;
    return true;
  };
  size_t last = row.size();
  while (last && !begins(--last)) continue;
  if (!last) return size % distance ? std::nullopt : std::optional(size);
  const uint64_t end = start + last + TransportPacketBytes;
  if (end > size) return std::nullopt;
  uint8_t filler = 0; // The end may be that of the packet alone.
  file.Read(size - 1, {&filler, 1});
  const bool isCut = end < size && padding + LongestEnd < end && !MayEndWith(filler, &row[last]);
  return isCut ? std::nullopt : std::optional(std::min(start + last + distance, size));
}

// Each tag has its size behind it, which may itself end like the padding.
uint64_t FindEndOfFlv(const platform::InputFile& file) {
  constexpr uint64_t SizeBytes = 4, HeadBytes = 11;
  const uint64_t size = file.Size(), padding = FindPadding(file);
  for (uint64_t end = padding; end < std::min(padding + SizeBytes, size); ++end) {
    uint8_t tail[SizeBytes] = {}, head[HeadBytes] = {};
    if (end < SizeBytes || file.Read(end - SizeBytes, tail) < SizeBytes) break;
    const uint64_t tag = AV_RB32(tail);
    if (tag < HeadBytes || tag + SizeBytes > end || file.Read(end - SizeBytes - tag, head) < HeadBytes) continue;
    if (AV_RB24(head + 1) + HeadBytes == tag) return end;
  }
  return size;
}

} // namespace

std::optional<uint64_t> FindEnd(const platform::InputFile& file) {
  constexpr size_t TimeBytes = 4; // which some files have before each packet
  uint8_t head[TimeBytes + 3 * LargestTransportPacketBytes] = {};
  file.Read(0, head);
  for (const size_t start : {size_t(0), TimeBytes})
    if (const size_t distance = TransportPacketDistance(std::span(head).subspan(start)))
      return FindEndOfTransport(file, distance);
  return std::ranges::equal(std::span(head, 3), std::string_view("FLV")) ? FindEndOfFlv(file) : file.Size();
}

bool HasLostBegin(const platform::InputFile& file) {
  uint8_t sector[512] = {};
  return file.Read(0, sector) == sizeof sector && !std::ranges::any_of(sector, std::identity());
}

} // namespace orva::repair
