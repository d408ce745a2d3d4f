/*
 * Walks through a transport stream packet by packet, with a Stream for each PID that remembers its
 * counters and frames. Each packet first settles a break in front of it, then is checked for
 * having come before, and only then counts for gaps, frames and PMTs: what is cut out must not
 * look like a loss. Gap positions are those in the file without the surplus found so far. At the
 * end the surplus is put in order, and the stretches of the streams tell whether recordings were
 * joined.
 */
#include "engine/repair/transport_scan.h"

#include "companions/bytes.h"
#include "engine/pmt.h"
#include "engine/repair/structure.h"
#include "engine/transport_packet.h"

#include <algorithm>
#include <array>
#include <bit>
#include <functional>
#include <utility>

namespace orva::repair {
namespace {

constexpr size_t HeadBytes = 4, ShortestHeader = 9; // of a packet, and of a frame, whose last byte says how many follow
constexpr uint8_t HasPayload = 0x10;

void ReadStart(Bytes payload, TransportPacket& packet) {
  packet.startBytes = payload.size();
  if (payload.size() < ShortestHeader) return;
  // The last byte of the fixed header gives the length of the rest: with 5 there, the frame begins
  // at 9 + 5 = 14. If 00 00 00 01 follows, there are 3 zeros, startBytes is 17, and the 1 at 17
  // makes it a start code. A length beyond the payload is capped, which leaves an empty frame.
  const size_t header = std::min(payload.size(), ShortestHeader + payload[ShortestHeader - 1]);
  const Bytes frame = payload.subspan(header);
  const size_t zeros = size_t(std::ranges::find_if(frame, std::identity()) - frame.begin());
  packet.startBytes = header + zeros;
  packet.hasStartCode = zeros > 1 && packet.startBytes < payload.size() && payload[packet.startBytes] == 1;
}

bool BeginsMedia(Bytes begin) {
  constexpr uint8_t FirstAudio = 0xC0, LastVideo = 0xEF, PrivateAudio = 0xBD;
  return begin.size() >= 4 && !begin[0] && !begin[1] && begin[2] == 1 &&
         ((begin[3] >= FirstAudio && begin[3] <= LastVideo) || begin[3] == PrivateAudio);
}

// The packets of one PID.
class Stream {
 public:
  // Returns whether the packet has come before, shortly ago.
  bool IsRepeated(Bytes packet) {
    constexpr size_t ClockEnd = 12; // One that is sent again has another time.
    if (!(packet[3] & HasPayload)) return false;
    const uint32_t counter = packet[3] & 15u;
    const size_t mark =
        std::hash<std::string_view>()(AsText(packet.subspan(ClockEnd, TransportPacketBytes - ClockEnd)));
    // Tables, a still picture and silence look alike, too, but their continuity counter goes on, also after a loss.
    const bool isNext = counter == (lastCounter + 1) % Counters,
               looksAlike = counter != lastCounter && marks[(counter + Counters - 1) % Counters] == mark;
    // After the counters 5, 6 and 7, another 6 with the same content is a repeat. It leaves
    // lastCounter at 7, so that the 8 behind it is still the next one.
    if (!isNext && !looksAlike && marks[counter] == mark) return true;
    lastCounter = counter;
    marks[counter] = mark;
    return false;
  }

  bool IsBehindGap(const TransportPacket& packet) {
    // The difference wraps: from 15 to 0 it is 1. Both exchanges run for each packet, also for one
    // that is excused, or the next one would be compared with an old counter. A step of 0 is right
    // without payload, as the counter then stands still; with payload it means a loss, for
    // instance of 15 packets.
    const uint32_t step = (packet.counter - std::exchange(last.counter, packet.counter)) % Counters;
    const bool isFirst = !std::exchange(hasBegun, true);
    return !isFirst && !packet.isDiscontinuous && step != 1 && (step || packet.payloadBytes);
  }

  void TakeFrame(uint64_t position) {
    if (!frames++) firstFrame = position;
    lastFrame = position;
  }

  uint64_t firstFrame = 0, lastFrame = 0;
  size_t frames = 0;
  uint8_t firstKind = 0, kind = 0; // of the frames, as the PMTs say

 private:
  static constexpr size_t Counters = 16;

  TransportPacket last;
  bool hasBegun = false;
  uint32_t lastCounter = 0;
  std::array<size_t, Counters> marks = {}; // of the last packets
};

// One recording ends before the next one begins, or goes on with other kinds of streams. A single frame is none: a
// still picture may stand for long.
bool AreJoined(const std::map<uint32_t, Stream>& streams) {
  std::vector<std::pair<uint64_t, uint64_t>> stretches;
  for (const auto& [id, stream] : streams) {
    if (stream.frames < 2) continue;
    if (stream.kind != stream.firstKind) return true;
    stretches.emplace_back(stream.firstFrame, stream.lastFrame);
  }
  std::ranges::sort(stretches);
  // This value stands for no stretch yet, so the first one can't lie behind it.
  uint64_t end = UINT64_MAX;
  for (const auto& [first, last] : stretches) {
    if (first > end) return true;
    // A short stretch inside a longer one must not move the end back: after 0 to 900 and 100 to
    // 800, one from 850 still overlaps, while one from 1000 is another recording.
    end = end == UINT64_MAX ? last : std::max(end, last);
  }
  return false;
}

} // namespace

TransportPacket ReadTransportPacket(Bytes bytes) {
  constexpr uint8_t BeginsUnit = 0x40, HasAdaptation = 0x20, Discontinuity = 0x80, Clocks = 0x18;
  constexpr size_t ClockBytes = 6;
  TransportPacket packet = {
      .pid = PidOf(bytes), .counter = bytes[3] & 15u, .beginsFrame = (bytes[1] & BeginsUnit) != 0};
  Bytes payload = bytes.subspan(HeadBytes, TransportPacketBytes - HeadBytes);
  if (bytes[3] & HasAdaptation) {
    // The length doesn't count its own byte. With one clock, 1 byte of flags and 6 of the clock
    // are used, so a length of 7 has no stuffing and leaves 184 - 8 = 176 bytes of payload. A
    // length of 0 is a single byte of filling.
    const size_t length = bytes[HeadBytes], flags = length ? bytes[HeadBytes + 1] : 0u;
    const size_t used = length ? 1 + ClockBytes * size_t(std::popcount(flags & Clocks)) : 0;
    packet.hasStuffing = !length || length > used;
    packet.isDiscontinuous = (flags & Discontinuity) != 0;
    payload = payload.subspan(std::min(payload.size(), 1 + length));
  }
  if (!(bytes[3] & HasPayload)) payload = {};
  packet.payloadBytes = payload.size();
  if (packet.beginsFrame) ReadStart(payload, packet);
  return packet;
}

TransportScan::TransportScan(const platform::InputFile& file) {
  constexpr size_t NeededBytes = 3 * LargestTransportPacketBytes; // to find out where packets begin
  constexpr uint32_t NullPid = 0x1FFF;                            // of null packets, which are all alike
  constexpr int MostSearched = 200;                               // breaks; bad reception makes thousands
  FileWindow window(file);
  std::map<uint32_t, Stream> streams;
  size_t distance = 0, lastDistance = 0;
  int breaks = 0;
  uint64_t surplusBytes = 0;
  std::optional<uint64_t> breakStart;
  Bytes bytes;
  const auto cutOut = [&](uint64_t start, uint64_t end) {
    surplus.push_back({start, end});
    surplusBytes += end - start;
  };
  for (uint64_t at = 0, next = 0; (bytes = window.From(at, NeededBytes)).size() >= TransportPacketBytes; at = next) {
    const bool isFound = distance && bytes[0] == TransportSyncByte;
    // Too little is left to find out again where packets begin, so the scan ends here.
    if (!isFound && bytes.size() < NeededBytes) break;
    // Only the first position without a sync byte is kept: while the search goes on byte by byte,
    // `distance` is 0. The old distance is needed below, after a new one has been found.
    if (!isFound && distance) breakStart = at, lastDistance = distance;
    if (!isFound) distance = TransportPacketDistance(bytes);
    if (!distance && !at) break; // It is another container.
    next = at + std::max<size_t>(distance, 1);
    if (!distance) continue;
    const TransportPacket packet = ReadTransportPacket(bytes);
    if (packet.pid == NullPid) continue;
    if (breakStart) {
      // The packet in front of the break may itself be cut, so a repeated piece may begin within
      // it.
      const uint64_t cutPacket = *std::exchange(breakStart, std::nullopt) - lastDistance;
      if (const auto repeat = breaks++ < MostSearched ? FindRepeat(file, at, cutPacket) : std::nullopt) {
        hasRepeat = true;
        cutOut(repeat->start, repeat->end);
        next = at + repeat->end - repeat->start;
        continue;
      }
    }
    Stream& stream = streams[packet.pid];
    if (stream.IsRepeated(bytes)) {
      cutOut(at, next);
      continue;
    }
    PacketGaps& own = gaps[packet.pid];
    ++own.packets;
    // If two packets of 188 bytes were cut out before, a gap at 18800 is noted at 18800 - 376 =
    // 18424.
    if (stream.IsBehindGap(packet)) own.positions.push_back(at - surplusBytes);
    const Bytes begin = ReadUnitStart(bytes);
    if (BeginsMedia(begin)) stream.TakeFrame(at);
    for (const auto& [id, kind] : BeginsMedia(begin) ? StreamTypes() : ReadPmt(begin)) {
      Stream& named = streams[id];
      named.kind = kind;
      // Until its first frame, a stream takes any kind that a PMT names as its first. After that
      // only `kind` changes, and the difference shows AreJoined another recording.
      if (!named.frames) named.firstKind = kind;
    }
  }
  // A repeated piece may begin in a packet that was already cut out by itself.
  surplus = InOrder(std::move(surplus));
  isJoined = AreJoined(streams);
}

} // namespace orva::repair
