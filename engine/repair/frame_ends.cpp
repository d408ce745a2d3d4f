#include "engine/repair/frame_ends.h"

#include "engine/repair/transport_scan.h"
#include "engine/transport_packet.h"

#include <algorithm>
#include <functional>

namespace orva::repair {
namespace {

// A frame begins with a start code. That has a zero more or less, as the demuxer divides the frames.
size_t CountZeros(Bytes frame) { return size_t(std::ranges::find_if(frame, std::identity()) - frame.begin()); }

// This looks at the packets from a little before a frame to the first loss behind its begin, or to the next frame.
//
// A frame may fill its last packet by chance. After a loss that hardly matters. But many streams were joined from
// parts, and there the continuity counter of the PAT starts over, too. Streams without stuffing tell nothing, nor do
// those whose counters are always wrong.
class FrameWatch {
 public:
  explicit FrameWatch(uint32_t pid) : pid(pid) {}

  void Take(const TransportPacket& packet, bool mayBeFrame) {
    constexpr uint32_t PatPid = 0;
    if (packet.pid == PatPid) {
      mayBeJoined |= !hasPat || !packet.Follows(pat);
      hasPat = true;
      pat = packet;
    }
    if (packet.pid != pid || !packet.payloadBytes) return;
    const bool isBehindLoss = packets && !packet.Follows(last);
    if (hasBegun) {
      const bool isReliable = fillsUp && MostErrors * errors <= packets;
      isCut = isBehindLoss && isReliable && !last.hasStuffing && !mayBeJoined;
      const bool isBeginLost = packet.beginsFrame ? !packet.hasStartCode && !splitsFrames : isBehindLoss;
      hasSurplus = isBeginLost && isReliable && last.hasStuffing;
      hasEnded = isBehindLoss || packet.beginsFrame;
    } else {
      fillsUp |= packet.beginsFrame && last.hasStuffing;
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
  // Where the start of the next frame is lost, the demuxer adds the rest to this one.
  bool hasSurplus = false;
  size_t receivedBytes = 0, startBytes = 0; // of the frame, the former up to the loss

 private:
  static constexpr size_t MostErrors = 8; // one in so many packets

  const uint32_t pid;
  TransportPacket pat, last;
  size_t packets = 0, errors = 0; // of the stream, before the frame
  bool hasPat = false, hasBegun = false, fillsUp = false, mayBeJoined = false;
  bool splitsFrames = false; // Long frames have several headers.
};

constexpr size_t NeededBytes = 3 * LargestTransportPacketBytes; // to find out where packets begin

} // namespace

std::optional<size_t> FrameEnds::OwnBytes(uint64_t position, uint32_t pid, Bytes frame) {
  constexpr uint64_t LookBack = 512 << 10, LargestFrame = 32 << 20;
  constexpr size_t MostHeaderBytes = 9 + 255;
  FrameWatch watch(pid);
  size_t distance = 0;
  for (uint64_t at = position - std::min(position, LookBack); !watch.hasEnded && at < position + LargestFrame;
       at += std::max<size_t>(distance, 1)) {
    const Bytes bytes = window.From(at, NeededBytes);
    if (bytes.size() < NeededBytes) return frame.size();
    if (!distance || bytes[0] != TransportSyncByte) distance = TransportPacketDistance(bytes);
    if (distance) watch.Take(ReadTransportPacket(bytes), at >= position);
  }
  // Where frames share packets, more bytes have come than this frame has, so the loss is in another one.
  if (watch.receivedBytes > frame.size() + MostHeaderBytes) return frame.size();
  if (watch.isCut) return std::nullopt;
  const size_t ownBytes = CountZeros(frame) + watch.receivedBytes - watch.startBytes;
  return watch.hasSurplus ? std::min(frame.size(), ownBytes) : frame.size();
}

} // namespace orva::repair
