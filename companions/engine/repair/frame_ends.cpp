#include "companions/engine/repair/frame_ends.h"

#include "companions/engine/transport_packet.h"

#include <algorithm>
#include <bit>

namespace orva::repair {
namespace {

struct TransportPacket {
  uint32_t id = 0, counter = 0;
  size_t payloadBytes = 0;
  bool beginsFrame = false, isFilledUp = false, countsAnew = false;

  // A packet may come twice.
  bool Follows(const TransportPacket& previous) const { return countsAnew || (counter - previous.counter) % 16 <= 1; }
};

TransportPacket ReadPacket(Bytes bytes) {
  constexpr uint8_t BeginsUnit = 0x40, HasAdaptation = 0x20, HasPayload = 0x10, Discontinuity = 0x80, Clocks = 0x18;
  constexpr size_t HeadBytes = 4, ClockBytes = 6;
  TransportPacket packet = {.id = (bytes[1] & 31u) << 8 | bytes[2],
                            .counter = bytes[3] & 15u,
                            .payloadBytes = TransportPacketBytes - HeadBytes,
                            .beginsFrame = (bytes[1] & BeginsUnit) != 0};
  if (bytes[3] & HasAdaptation) {
    const size_t length = bytes[HeadBytes], flags = length ? bytes[HeadBytes + 1] : 0u;
    const size_t used = length ? 1 + ClockBytes * size_t(std::popcount(flags & Clocks)) : 0;
    packet.isFilledUp = !length || length > used;
    packet.countsAnew = (flags & Discontinuity) != 0;
    packet.payloadBytes -= std::min(packet.payloadBytes, 1 + length);
  }
  if (!(bytes[3] & HasPayload)) packet.payloadBytes = 0;
  return packet;
}

// This looks at the packets from a little before a frame to the first loss behind its begin, or to the next frame.
//
// A frame may fill its last packet by chance. Behind a loss that hardly matters, but many streams are joined of parts,
// and there the program table is counted anew, too. Streams that don't fill up their packets tell nothing, nor do those
// that count wrongly all the time.
class FrameWatch {
 public:
  explicit FrameWatch(uint32_t id) : id(id) {}

  void Take(const TransportPacket& packet, bool mayBeFrame) {
    constexpr uint32_t ProgramTable = 0;
    if (packet.id == ProgramTable) {
      mayBeJoined |= !hasTable || !packet.Follows(table);
      hasTable = true;
      table = packet;
    }
    if (packet.id != id || !packet.payloadBytes) return;
    const bool isBehindLoss = packets && !packet.Follows(last);
    if (hasBegun) {
      const bool isReliable = fillsUp && MostErrors * errors <= packets;
      isCut = isBehindLoss && isReliable && !last.isFilledUp && !mayBeJoined;
      hasEnded = isBehindLoss || packet.beginsFrame;
    } else {
      fillsUp |= packet.beginsFrame && last.isFilledUp;
      errors += isBehindLoss;
      ++packets;
      hasBegun = packet.beginsFrame && mayBeFrame;
    }
    if (hasBegun && !hasEnded) receivedBytes += packet.payloadBytes;
    last = packet;
    mayBeJoined = false;
  }

  bool hasEnded = false, isCut = false;
  size_t receivedBytes = 0; // of the frame, up to the loss

 private:
  static constexpr size_t MostErrors = 8; // one in so many packets

  const uint32_t id;
  TransportPacket table, last;
  size_t packets = 0, errors = 0; // of the stream, before the frame
  bool hasTable = false, hasBegun = false, fillsUp = false, mayBeJoined = false;
};

} // namespace

bool FrameEnds::IsLost(uint64_t position, uint32_t id, size_t frameBytes) {
  constexpr uint64_t LookBack = 512 << 10, LargestFrame = 32 << 20;
  constexpr size_t NeededBytes = 3 * LargestTransportPacketBytes, MostHeaderBytes = 9 + 255;
  FrameWatch frame(id);
  size_t distance = 0;
  for (uint64_t at = position - std::min(position, LookBack); !frame.hasEnded && at < position + LargestFrame;
       at += std::max<size_t>(distance, 1)) {
    const Bytes bytes = window.From(at, NeededBytes);
    if (bytes.size() < NeededBytes) return false;
    if (!distance || bytes[0] != TransportSyncByte) distance = TransportPacketDistance(bytes);
    if (distance) frame.Take(ReadPacket(bytes), at >= position);
  }
  // Where frames share their packets, more has come than this one, and the loss hit another.
  return frame.isCut && frame.receivedBytes <= frameBytes + MostHeaderBytes;
}

} // namespace orva::repair
