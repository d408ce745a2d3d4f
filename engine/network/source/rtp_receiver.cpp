/*
 * Sorts RTP packets by sequence number in a map and lets them out when their turn comes or the
 * wait for a missing one is over. Take checks the sender, sends reports to TakeReports and media
 * to TakePacket, which extends the 16-bit numbers to 64 bits. Next empties the map from its lowest
 * number and marks the payload after a gap. A change of sender or of numbering starts a new range
 * above the old one, so what still waits comes out first. The counters kept on the way feed
 * WriteReport.
 */
#include "engine/network/source/rtp_receiver.h"

#include "companions/bytes.h"
#include "companions/net/encoding.h"
#include "engine/network/rtp/rtp_packager.h"
#include "engine/network/rtsp/rtsp_reader.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace orva::source {
namespace {

constexpr int64_t Pause = TicksPerSecond / 2;             // after which another sender may take over
constexpr int64_t MostDropout = 3000, MostMisorder = 100; // packets; further away it is another numbering
constexpr uint8_t SenderReport = 200, ReceiverReport = 201, Description = 202, Goodbye = 203;
// A report's header includes the source of its sender. A sender report adds 20 bytes of times and
// counts before any report blocks.
constexpr size_t ReportHeaderBytes = 8, SenderReportBytes = 28;
// While we wait for a reply, packets that have come already are not read.
constexpr size_t MostWaitingBytes = 32 << 20, PacketOverhead = 128;

uint32_t NumberAt(std::string_view bytes, size_t at) { return ReadBigEndian(bytes.substr(at, 4)); }

// RTP and RTCP may share a port, and then the second byte tells them apart (RFC 5761).
bool IsReport(std::string_view packet) { return uint8_t(packet[1]) >= 192 && uint8_t(packet[1]) < 224; }

// NTP time has whole seconds in the upper 32 bits and a fraction in the lower: 0x80000000 is half
// a second. The fraction is multiplied before the shift, or it would be lost.
int64_t FromNtp(uint64_t time) {
  return int64_t(time >> 32) * TicksPerSecond + int64_t((time & UINT32_MAX) * uint64_t(TicksPerSecond) >> 32);
}

// Picked at random once, then the same for all receivers of the process.
uint32_t OwnSource() {
  static const uint32_t own = ReadBigEndian(net::RandomBytes(4));
  return own;
}

} // namespace

void RtpReceiver::Take(std::string_view datagram, std::string_view from, int64_t now) {
  // Eight bytes are the least that either kind has, and IsReport needs the second one. The upper
  // two bits are the version.
  if (datagram.size() < ReportHeaderBytes || uint8_t(datagram[0]) >> 6 != 2) return;
  if (IsReport(datagram)) {
    if (sender.empty() || sender == from) TakeReports(datagram, now);
  } else if (datagram.size() >= network::RtpHeaderBytes && AdmitSender(from, NumberAt(datagram, 8), now)) {
    TakePacket(datagram, now);
  }
}

// A camera may still send an earlier session to the same port, and a group may have several senders.
bool RtpReceiver::AdmitSender(std::string_view from, uint32_t source, int64_t now) {
  if (ssrc == source && sender == from) return true;
  // Another source is refused while the present one has sent within the last half second, unless
  // that one said goodbye or the address is empty, as inside a connection.
  if (ssrc && !hasEnded && !from.empty() && now - lastArrival < Pause) return false;
  const bool isAnother = ssrc.has_value();
  sender = from;
  ssrc = source;
  if (!isAnother) return true;
  ++takeOvers;
  // The new sender's numbers have nothing to do with the old ones. Clearing hasNext makes
  // TakePacket begin a new range, and the next payload is marked as following a loss.
  hasLost = true;
  hasNext = false;
  return true;
}

void RtpReceiver::TakeReports(std::string_view reports, int64_t now) {
  while (reports.size() >= ReportHeaderBytes) {
    // The length field counts 32-bit words less one: 6 means 28 bytes. It is cut to what is left,
    // and is at least 4, so the loop always ends.
    const size_t size = std::min<size_t>(4 + 4 * size_t(ReadBigEndian(reports.substr(2, 2))), reports.size());
    const uint8_t type = uint8_t(reports[1]);
    if (type == SenderReport && size >= SenderReportBytes) {
      const uint64_t time = ReadBigEndian<uint64_t>(reports.substr(8, 8));
      times.TakeReport(*stream, NumberAt(reports, 16), FromNtp(time));
      // The middle 32 bits of the NTP time, which a receiver report sends back so that the sender
      // can work out the round trip.
      lastReportId = uint32_t(time >> 16);
      lastReportArrival = now;
    }
    hasEnded |= type == Goodbye && ssrc; // else it is from an earlier session
    reports.remove_prefix(size);
  }
}

void RtpReceiver::TakePacket(std::string_view packet, int64_t now) {
  const uint16_t sequence = uint16_t(ReadBigEndian(packet.substr(2, 2)));
  // The signed 16-bit difference picks the nearest number: with highest 65535, sequence 2 gives
  // +3, so 65538, while 65534 gives -1.
  int64_t number = highest + int16_t(sequence - uint16_t(highest));
  const int64_t step = number - highest;
  if (!hasNext || step > MostDropout || step < -MostMisorder) {
    // A single stray packet begins no new numbering, unless there is nothing else.
    const bool isExpected = std::exchange(strangeNext, uint16_t(sequence + 1)) == sequence;
    if (hasNext && !isExpected && now - lastArrival < Pause) return;
    // Goes to the second block of 65536 after that of highest, and keeps the sequence in the lower
    // 16 bits. From highest 70000, sequence 5 becomes 196613. That is above all that waits, and
    // far enough that the jump shows as a gap.
    number = (highest & ~int64_t(UINT16_MAX)) + 2 * (UINT16_MAX + 1) + sequence;
    first = number;
    received = expectedBefore = receivedBefore = 0;
    // Only if nothing was numbered before and nothing waits does the count begin here without a
    // gap. Otherwise next stays, and the older packets still come out in order.
    if (!std::exchange(hasNext, true) && waiting.empty()) next = number;
  }
  hasEnded = false;
  if (!lastArrival) start = now + settings.startDelay.count();
  lastArrival = now;
  if (number < next || IsFull()) return; // it comes late, or again, or without end
  const uint32_t timestamp = NumberAt(packet, 4);
  // A duplicate of a waiting packet is not inserted, so it changes neither the counts nor the
  // steady timestamps.
  if (const auto [entry, isNew] = waiting.try_emplace(number, std::string(packet), now); isNew) {
    entry->second.steadyStamp =
        times.TakePacket(*stream, {sequence, timestamp, settings.clockRate, settings.isAudio, number == first}, now);
    ++received;
    // The fixed overhead makes many tiny packets reach the limit, too. Next subtracts the same
    // sum, so both places must agree.
    waitingBytes += packet.size() + PacketOverhead;
  }
  highest = std::max(highest, number);
  NoteJitter(timestamp, now);
}

bool RtpReceiver::IsFull() const { return waitingBytes > MostWaitingBytes; }

// If packet 7 is due and only 8 waits, 8 is due at its arrival plus the reorder limit. If 7 comes
// meanwhile, it is due at once. Nothing is due before the start delay is over.
int64_t RtpReceiver::NextDue() const {
  if (waiting.empty()) return INT64_MAX;
  const int64_t limit = waiting.begin()->first == next ? 0 : settings.reorderLimit.count();
  return std::max(start, waiting.begin()->second.arrival + limit);
}

std::optional<RtpPayload> RtpReceiver::Next(int64_t now) {
  while (NextDue() <= now) {
    auto entry = waiting.extract(waiting.begin());
    // Set here and cleared only when a payload is returned, so a loss before a packet of mere
    // padding is still told with the next real payload.
    hasLost |= entry.key() != next;
    next = entry.key() + 1;
    // The returned views point into this string, which is why a payload lasts only until the next
    // call.
    current = std::move(entry.mapped().bytes);
    waitingBytes -= current.size() + PacketOverhead;
    const std::optional<std::string_view> payload = network::RtpPayloadOf(current);
    const int64_t count = Unwrap(NumberAt(current, 4));
    // Kept for packets without payload as well, so that the distance to the next timestamp stays
    // small enough to unwrap.
    lastCount = count;
    if (!payload || payload->empty()) continue; // padding, to probe the link
    return RtpPayload{current,
                      *payload,
                      current[1] & 127,
                      (current[1] & 128) != 0,
                      std::exchange(hasLost, false),
                      count,
                      entry.mapped().steadyStamp,
                      entry.mapped().arrival};
  }
  return std::nullopt;
}

// The signed 32-bit distance is added to the last count: after 4294967290, timestamp 10 is 16
// further, so 4294967306. An earlier timestamp gives a smaller count.
int64_t RtpReceiver::Unwrap(uint32_t timestamp) const {
  return lastCount ? *lastCount + int32_t(timestamp - uint32_t(*lastCount)) : timestamp;
}

// This is RFC 3550's, in ticks.
void RtpReceiver::NoteJitter(uint32_t timestamp, int64_t now) {
  if (timestamp == lastTimestamp) return; // the rest of a frame
  const int64_t step = int64_t(int32_t(timestamp - lastTimestamp)) * TicksPerSecond / settings.clockRate;
  // How much the gap between arrivals differs from the gap between timestamps. The first packet
  // has nothing to compare with, and a second or more is taken for a leap and left out.
  const int64_t difference = std::abs(now - lastTimestampArrival - step);
  if (lastTimestampArrival && difference < TicksPerSecond) jitter += (difference - jitter) / 16;
  lastTimestamp = timestamp;
  lastTimestampArrival = now;
}

// Writes a receiver report with one block, then a source description with our name. Each call
// closes an interval, as the exchanges below store the totals, so the share of losses covers only
// the time since the last call.
std::string RtpReceiver::WriteReport(int64_t now) {
  if (!ssrc || !hasNext) return {};
  constexpr int64_t MostLost = 0x7FFFFF;
  const int64_t expected = highest - first + 1, newlyExpected = expected - std::exchange(expectedBefore, expected);
  const int64_t newlyReceived = received - std::exchange(receivedBefore, received);
  // Late arrivals can make more come than was newly expected, which would give a negative loss.
  const int64_t lost = std::clamp<int64_t>(newlyExpected - newlyReceived, 0, newlyExpected);
  const uint32_t delay = lastReportId ? uint32_t((now - lastReportArrival) * 65536 / TicksPerSecond) : 0;
  const std::string name = "orva-" + net::ToHex(BigEndian(OwnSource(), 4));
  std::string text = BigEndian(0x81, 1) + BigEndian(ReceiverReport, 1) + BigEndian(7, 2) + BigEndian(OwnSource(), 4);
  // The share in 256ths: 5 lost of 100 gives 12. A total loss would be 256, which doesn't fit in
  // the byte.
  const int64_t lostOf256 = newlyExpected ? std::min<int64_t>(lost * 256 / newlyExpected, 255) : 0;
  text += BigEndian(*ssrc, 4) + BigEndian(uint64_t(lostOf256), 1);
  text += BigEndian(uint64_t(std::clamp<int64_t>(expected - received, 0, MostLost)), 3);
  text += BigEndian(uint64_t(highest), 4) + BigEndian(uint64_t(jitter * settings.clockRate / TicksPerSecond), 4);
  text += BigEndian(lastReportId, 4) + BigEndian(delay, 4);
  // The list must end with a zero byte and fill whole words. A name of 13 characters makes 15
  // bytes with its type and length, so 1 is added. If they already fill whole words, 4 are.
  const size_t padding = 4 - (2 + name.size()) % 4; // at least the end of the list
  text += BigEndian(0x81, 1) + BigEndian(Description, 1) + BigEndian((4 + 2 + name.size() + padding) / 4, 2);
  return text + BigEndian(OwnSource(), 4) + '\1' + char(name.size()) + name + std::string(padding, '\0');
}

} // namespace orva::source
