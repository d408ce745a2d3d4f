#include "engine/pmt.h"

#include "engine/transport_packet.h"

extern "C" {
#include <libavutil/crc.h>
}

namespace orva {

Bytes ReadUnitStart(Bytes packet) {
  constexpr uint8_t BeginsUnit = 0x40, HasAdaptation = 0x20, HasPayload = 0x10;
  constexpr size_t HeadBytes = 4;
  if (!(packet[1] & BeginsUnit) || !(packet[3] & HasPayload)) return {};
  const size_t start = HeadBytes + (packet[3] & HasAdaptation ? 1u + packet[HeadBytes] : 0);
  return start < TransportPacketBytes ? packet.subspan(start, TransportPacketBytes - start) : Bytes();
}

StreamTypes ReadPmt(Bytes begin) {
  constexpr uint8_t PmtTable = 2;
  constexpr size_t SizeEnd = 3, TableHeadBytes = 12, StreamHeadBytes = 5, ChecksumBytes = 4;
  StreamTypes types;
  if (begin.empty() || begin.size() <= 1u + begin[0] + TableHeadBytes) return types;
  const Bytes table = begin.subspan(1u + begin[0]);
  const auto sizeAt = [&](size_t at) { return (table[at] & 15u) << 8 | table[at + 1]; };
  const size_t size = SizeEnd + sizeAt(1);
  if (table[0] != PmtTable || size > table.size() || size < TableHeadBytes + ChecksumBytes ||
      av_crc(av_crc_get_table(AV_CRC_32_IEEE), UINT32_MAX, table.data(), size))
    return types;
  const size_t end = size - ChecksumBytes;
  for (size_t at = TableHeadBytes + sizeAt(10); at + StreamHeadBytes <= end; at += StreamHeadBytes + sizeAt(at + 3))
    types[(table[at + 1] & 31u) << 8 | table[at + 2]] = table[at];
  return types;
}

} // namespace orva
