#include "companions/engine/repair/frame_ends.h"

#include "companions/engine/transport_packet.h"

#include <algorithm>
#include <bit>
#include <functional>

namespace orva::repair {
namespace {

struct TransportPacket {
  uint32_t id = 0, counter = 0;
  size_t payloadBytes = 0;
  size_t startBytes = 0; // of these, up to the end of the zeros with which the frame begins
  bool beginsFrame = false, isFilledUp = false, countsAnew = false;
  bool hasStartCode = false; // where it begins a frame

  // A packet may come twice.
  bool Follows(const TransportPacket& previous) const { return countsAnew || (counter - previous.counter) % 16 <= 1; }
};

// A frame begins with a start code. That has a zero more or less, as the demuxer divides the frames.
size_t CountZeros(Bytes frame) { return size_t(std::ranges::find_if(frame, std::identity()) - frame.begin()); }

constexpr size_t ShortestHeader = 9; // of a frame, whose last byte says how many follow

void ReadStart(Bytes payload, TransportPacket& packet) {
  packet.startBytes = payload.size();
  if (payload.size() < ShortestHeader) return;
  const size_t header = std::min(payload.size(), ShortestHeader + payload[ShortestHeader - 1]);
  const size_t zeros = CountZeros(payload.subspan(header));
  packet.startBytes = header + zeros;
  packet.hasStartCode = zeros > 1 && packet.startBytes < payload.size() && payload[packet.startBytes] == 1;
}

TransportPacket ReadPacket(Bytes bytes) {
  constexpr uint8_t BeginsUnit = 0x40, HasAdaptation = 0x20, HasPayload = 0x10, Discontinuity = 0x80, Clocks = 0x18;
  constexpr size_t HeadBytes = 4, ClockBytes = 6;
  TransportPacket packet = {
      .id = (bytes[1] & 31u) << 8 | bytes[2], .counter = bytes[3] & 15u, .beginsFrame = (bytes[1] & BeginsUnit) != 0};
  Bytes payload = bytes.subspan(HeadBytes, TransportPacketBytes - HeadBytes);
  if (bytes[3] & HasAdaptation) {
    const size_t length = bytes[HeadBytes], flags = length ? bytes[HeadBytes + 1] : 0u;
    const size_t used = length ? 1 + ClockBytes * size_t(std::popcount(flags & Clocks)) : 0;
    packet.isFilledUp = !length || length > used;
    packet.countsAnew = (flags & Discontinuity) != 0;
    payload = payload.subspan(std::min(payload.size(), 1 + length));
  }
  if (!(bytes[3] & HasPayload)) payload = {};
  packet.payloadBytes = payload.size();
  if (packet.beginsFrame) ReadStart(payload, packet);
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
      const bool isBeginLost = packet.beginsFrame ? !packet.hasStartCode && !splitsFrames : isBehindLoss;
      hasSurplus = isBeginLost && isReliable && last.isFilledUp;
      hasEnded = isBehindLoss || packet.beginsFrame;
    } else {
      fillsUp |= packet.beginsFrame && last.isFilledUp;
      splitsFrames |= packet.beginsFrame && !packet.hasStartCode;
      errors += isBehindLoss;
      ++packets;
      hasBegun = packet.beginsFrame && mayBeFrame;
      if (hasBegun) startBytes = packet.startBytes;
    }
    if (hasBegun && !hasEnded) receivedBytes += packet.payloadBytes;
    last = packet;
    mayBeJoined = false;
  }

  bool hasEnded = false, isCut = false;
  // Where the begin of the next frame is lost, the rest of it comes as if it belonged to this one.
  bool hasSurplus = false;
  size_t receivedBytes = 0, startBytes = 0; // of the frame, the former up to the loss

 private:
  static constexpr size_t MostErrors = 8; // one in so many packets

  const uint32_t id;
  TransportPacket table, last;
  size_t packets = 0, errors = 0; // of the stream, before the frame
  bool hasTable = false, hasBegun = false, fillsUp = false, mayBeJoined = false;
  bool splitsFrames = false; // Long frames have several headers.
};

constexpr size_t NeededBytes = 3 * LargestTransportPacketBytes; // to find out where packets begin

} // namespace

std::optional<size_t> FrameEnds::OwnBytes(uint64_t position, uint32_t id, Bytes frame) {
  constexpr uint64_t LookBack = 512 << 10, LargestFrame = 32 << 20;
  constexpr size_t MostHeaderBytes = ShortestHeader + 255;
  FrameWatch watch(id);
  size_t distance = 0;
  for (uint64_t at = position - std::min(position, LookBack); !watch.hasEnded && at < position + LargestFrame;
       at += std::max<size_t>(distance, 1)) {
    const Bytes bytes = window.From(at, NeededBytes);
    if (bytes.size() < NeededBytes) return frame.size();
    if (!distance || bytes[0] != TransportSyncByte) distance = TransportPacketDistance(bytes);
    if (distance) watch.Take(ReadPacket(bytes), at >= position);
  }
  // Where frames share their packets, more has come than this one, and the loss hit another.
  if (watch.receivedBytes > frame.size() + MostHeaderBytes) return frame.size();
  if (watch.isCut) return std::nullopt;
  const size_t ownBytes = CountZeros(frame) + watch.receivedBytes - watch.startBytes;
  return watch.hasSurplus ? std::min(frame.size(), ownBytes) : frame.size();
}

bool LostPackets::PassTo(uint64_t position, uint32_t id) {
  constexpr uint64_t MostErrors = 8; // one in so many packets; some recorders don't count at all
  for (Bytes bytes; at <= position && (bytes = window.From(at, NeededBytes)).size() >= NeededBytes;
       at += std::max<size_t>(distance, 1)) {
    if (!distance || bytes[0] != TransportSyncByte) distance = TransportPacketDistance(bytes);
    if (!distance) continue;
    const TransportPacket packet = ReadPacket(bytes);
    Stream& stream = streams[packet.id];
    // One that comes twice only has another time at its start, up to the 12th byte.
    const Bytes end = bytes.subspan(12, TransportPacketBytes - 12);
    const bool isRepeated = !packet.payloadBytes || std::ranges::equal(end, stream.end);
    const uint32_t step = (packet.counter - stream.counter) % 16;
    if (stream.packets++ && !packet.countsAnew && step != 1 && (step || !isRepeated)) {
      stream.losses.push_back(at);
      ++stream.errors;
    }
    stream.counter = packet.counter;
    stream.end.assign(end.begin(), end.end());
  }
  Stream& own = streams[id];
  bool hasLoss = false;
  for (; !own.losses.empty() && own.losses.front() <= position; own.losses.pop_front()) hasLoss = true;
  return hasLoss && MostErrors * own.errors <= own.packets;
}

} // namespace orva::repair
