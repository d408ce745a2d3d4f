/*
 * Turns the packets of a stream's tracks into RTP, framed as for an RTSP connection, and writes
 * the RTCP reports that go with it. Package updates its estimate of the clock, has Packetize cut
 * the packet into payloads, and returns them as one chunk. Each payload goes through its medium's
 * RtpSource, which numbers, stamps and counts it. Sender reports use the same sources and the same
 * estimate, so they need a Package call before them. Move rewrites a finished chunk and leaves the
 * sources as they are.
 */
#include "engine/network/rtp/rtp_packager.h"

#include "companions/net/encoding.h"
#include "engine/network/rtp/payloads.h"
#include "engine/network/stream_muxer.h"
#include "engine/ticks.h"

#include <algorithm>
#include <chrono>

namespace orva::network {
namespace {

// Version 2 is in the top two bits of the first byte. The marker has the same value, but is in the
// second byte, above the payload type.
constexpr uint8_t RtpVersion = 0x80, Marker = 0x80;
constexpr uint8_t SenderReportType = 200, DescriptionType = 202, CanonicalNameItem = 1;
constexpr uint64_t SecondsFrom1900To1970 = 2'208'988'800;

uint32_t RandomNumber() { return ReadBigEndian(net::RandomBytes(4)); }

void AppendFramePrefix(std::string& out, uint8_t channel, size_t packetBytes) {
  out += {'$', char(channel)};
  AppendBigEndian(out, packetBytes, 2);
}

// libavformat packetizes video except AV1. Sequence numbers and RTP times are ours, since the sender reports of
// libavformat ignore the origin of our times.
class TrackPackager : public RtpPackager {
 public:
  explicit TrackPackager(const std::vector<Track>& tracks) : tracks(tracks) {
    // A source's index is both its track's index and its medium's number.
    for (const Track& track : tracks) sources.emplace_back(sources.size(), PayloadTypeOf(track), RtpClockOf(track));
    // GStreamer shows some of a burst for as long as the headers say. UDP viewers would lose more of a longer one.
    framesToBegin = std::clamp<size_t>(size_t(2 * tracks[0].frameRate), 1, 30);
  }

  bool Open() {
    // From here on, a video track without a muxer means AV1, and Packetize relies on that.
    if (!tracks[0].isVideo || tracks[0].Is(AV_CODEC_ID_AV1)) return true;
    // The size includes the header that libavformat writes, which the callback cuts off again
    // after reading the marker from it. Without skip_rtcp, libavformat's own reports would come
    // through the callback and be taken for RTP.
    const MuxerSetup setup{
        .name = "rtp", .options = "rtpflags=skip_rtcp", .packetBytes = RtpHeaderBytes + MaxRtpPayloadBytes};
    videoMuxer = StreamMuxer::Open(setup, {tracks.data(), 1}, [this](std::string_view packet) {
      (*sink)({.body = packet.substr(RtpHeaderBytes), .marker = bool(packet[1] & Marker)});
    });
    return videoMuxer != nullptr;
  }

 private:
  void Packetize(const StreamPacket& packet, std::string& out) override {
    const Track& track = tracks[packet.track];
    const auto appendPacket = [&](const Payload& payload) {
      // Audio that was cut gets later times for its later pieces: at 8000 Hz, a piece that begins
      // with sample 800 is a tenth of a second behind the packet.
      const int64_t delay = payload.firstSample ? payload.firstSample * TicksPerSecond / track.sampleRate : 0;
      sources[packet.track].AppendPacket(out, packet.pts + delay, payload.marker, payload.header, payload.body);
    };
    const PayloadSink append = std::cref(appendPacket); // a copy would be allocated
    if (!track.isVideo) return PacketizeAudio(track, packet.data, scratch, append);
    if (!videoMuxer) return PacketizeAv1(packet.data, packet.isStartPoint, scratch, append);
    // The muxer's callback finds the payload's way out through this pointer. It points to a local,
    // so it's good only during the Write below.
    sink = &append;
    videoMuxer->Write(packet);
  }

  // This is a reference, so the vector must outlive the packager. It can't be empty, and a video
  // track has to come first to reach the muxer.
  const std::vector<Track>& tracks;
  std::unique_ptr<StreamMuxer> videoMuxer;
  PayloadScratch scratch;
  const PayloadSink* sink = nullptr; // while the muxer writes
};

} // namespace

void AppendFrame(std::string& out, uint8_t channel, std::string_view packet) {
  AppendFramePrefix(out, channel, packet.size());
  out += packet;
}

// The text must begin at a '$'. If the length bytes are 0x05 0x78, the packet has 1400 bytes, and
// the rest moves on by 1404.
std::string_view NextFramedPacket(std::string_view& rest) {
  const std::string_view packet = rest.substr(FramePrefixBytes, ReadBigEndian(rest.substr(2, 2)));
  rest.remove_prefix(FramePrefixBytes + packet.size());
  return packet;
}

uint32_t RtpClockOf(const Track& track) { return track.codec->rtpClock ? track.codec->rtpClock : track.sampleRate; }

uint8_t PayloadTypeOf(const Track& track) {
  if (track.isVideo) return track.codec->payloadType;
  // The static payload types of G.711 stand for 8 kHz mono.
  const bool isFixed = track.codec->payloadType != DynamicPayloadType &&
                       (track.codec->rtpClock || (track.sampleRate == 8000 && track.channels == 1));
  // Audio without a fixed type gets the number after DynamicPayloadType, so it can't clash with a
  // video track that uses DynamicPayloadType itself.
  return isFixed ? track.codec->payloadType : DynamicPayloadType + 1;
}

RtpSource::RtpSource(uint32_t medium, uint8_t payloadType, uint32_t clock)
    : channel(uint8_t(2 * medium)),
      payloadType(payloadType),
      clock(clock),
      ssrc(RandomNumber()),
      firstTimestamp(RandomNumber()),
      sequence(uint16_t(RandomNumber())) {}

void RtpSource::AppendPacket(std::string& out, int64_t time, bool marker, std::string_view header,
                             std::string_view body) {
  AppendFramePrefix(out, channel, RtpHeaderBytes + header.size() + body.size());
  out += {char(RtpVersion), char(payloadType | (marker ? Marker : 0))};
  // The number wraps from 65535 to 0, as RTP expects.
  AppendBigEndian(out, sequence++, 2);
  AppendBigEndian(out, Timestamp(time), 4);
  AppendBigEndian(out, ssrc, 4);
  out.append(header).append(body);
  ++packets;
  // Sender reports count payload without the RTP header, so only the two parts are added.
  payloadBytes += uint32_t(header.size() + body.size());
}

uint32_t RtpSource::Timestamp(int64_t time) const {
  // Each timestamp is computed from the stream's time, not from the one before, so rounding errors
  // don't add up. Two seconds at a clock of 90000 give firstTimestamp + 180000, modulo 2^32.
  return firstTimestamp + uint32_t(av_rescale(time, clock, TicksPerSecond));
}

std::string RtpSource::SenderReport(int64_t time, uint64_t ntpTime, std::string_view canonicalName) const {
  const auto begin = [this](uint8_t count, uint8_t type, size_t bodyBytes) {
    std::string head{char(RtpVersion | count), char(type)};
    // RTCP gives the length in words of four bytes, minus one. Head and source take two words, so
    // a report with 20 bytes of counts gets 1 + 5 = 6.
    AppendBigEndian(head, 1 + bodyBytes / 4, 2);
    AppendBigEndian(head, ssrc, 4);
    return head;
  };
  std::string counts;
  AppendBigEndian(counts, ntpTime, 8);
  for (const uint32_t word : {Timestamp(time), packets, payloadBytes}) AppendBigEndian(counts, word, 4);
  std::string items = std::string{char(CanonicalNameItem), char(canonicalName.size())}.append(canonicalName);
  // A name of 16 characters makes 18 bytes, which grow to 20. A list of 20 bytes would grow to 24,
  // because the end needs its zero even then.
  items.resize(items.size() / 4 * 4 + 4); // at least one zero ends the list
  return begin(0, SenderReportType, counts.size()) + counts + begin(1, DescriptionType, items.size()) + items;
}

// Twelve random bytes make 16 characters of Base64 without padding. All media report this one
// name, which tells players that they belong together.
RtpPackager::RtpPackager() : canonicalName(net::ToBase64(net::RandomBytes(12))) {}

// The source's clock drifts from ours, by a minute in a few weeks. The reports follow ours, too slowly for players to
// notice.
SharedChunk RtpPackager::Package(const StreamPacket& packet) {
  constexpr int64_t Slowness = 5000;
  const int64_t observed = NowInTicks() - packet.dts;
  // Zero stands for "not yet known", so the first packet sets the estimate at once.
  if (!clockAtZero) clockAtZero = observed;
  // The estimate may move by 1/5000 of the stream's progress, 0.2 ms in each second. A drift of a
  // minute in three weeks is about 1/30000 and is followed easily, while a packet that is merely
  // late hardly shifts it. Packets that don't advance the stream change nothing.
  const int64_t most = std::max<int64_t>(packet.dts - latestTime, 0) / Slowness;
  clockAtZero += std::clamp(observed - clockAtZero, -most, most);
  latestTime = std::max(latestTime, packet.dts);
  framed.clear();
  Packetize(packet, framed);
  // A packet may yield no payload, such as an AAC frame too large for its 13-bit size.
  if (framed.empty()) return nullptr;
  const std::shared_ptr<Chunk> chunk = NewChunk(packet, framed.size());
  chunk->bytes = framed;
  // A stream with a single track has one source, too, and is marked likewise.
  chunk->isMixed = sources.size() == 1; // a transport stream
  return chunk;
}

// Makes a repeated frame fit in before the original. With three packets numbered 100 to 102, one
// copy gives 97 to 99, and two give 94 to 96. The time is shifted by the first medium's clock, so
// the frame must belong to that medium.
void RtpPackager::Move(Chunk& frame, int64_t time, size_t copies) const {
  constexpr size_t At = FramePrefixBytes + 2; // the number in two bytes, and the time in four
  const uint32_t by = sources[0].Timestamp(time) - sources[0].Timestamp(frame.time);
  size_t packets = 0;
  for (std::string_view rest = frame.bytes; !rest.empty(); ++packets) NextFramedPacket(rest);
  for (std::string_view rest = frame.bytes; !rest.empty(); NextFramedPacket(rest)) {
    std::string fields = BigEndian(ReadBigEndian(rest.substr(At, 2)) - packets * copies, 2);
    AppendBigEndian(fields, ReadBigEndian(rest.substr(At + 2, 4)) + by, 4);
    // Only bytes inside the fixed header change, never a length, so the views into the frame stay
    // valid.
    fields.copy(&frame.bytes[frame.bytes.size() - rest.size() + At], fields.size());
  }
}

// The wall clock is read anew each time, because it may be set: it is often wrong at boot.
std::string RtpPackager::SenderReport(uint32_t medium, int64_t time) const {
  const int64_t fromSteadyClock = NowInTicks<std::chrono::system_clock>() - NowInTicks();
  const auto wallClock = uint64_t(clockAtZero + time + fromSteadyClock);
  // NTP counts fractions of a second in units of 2^-32, so half a second becomes 2^31.
  const uint64_t fraction = (wallClock % TicksPerSecond << 32) / TicksPerSecond;
  return sources[medium].SenderReport(time, (wallClock / TicksPerSecond + SecondsFrom1900To1970) << 32 | fraction,
                                      canonicalName);
}

std::unique_ptr<RtpPackager> CreateRtpPackager(const std::vector<Track>& tracks) {
  auto packager = std::make_unique<TrackPackager>(tracks);
  return packager->Open() ? std::move(packager) : nullptr;
}

} // namespace orva::network
