/*
 * Sets up the chain for one medium and pulls packets through it on demand. Take puts datagrams
 * into the receiver, giving an RTP header to those that have none. Next then draws payloads in
 * order, either through the frames or, for audio and containers, straight through the unpacker. In
 * the latter case, times that aren't the container's own are moved from libav's zero to the shared
 * clock.
 */
#include "engine/network/source/rtp_medium.h"

#include "companions/bytes.h"
#include "engine/libav_log.h"
#include "engine/transport_packet.h"

extern "C" {
#include <libavformat/avformat.h>
}

#include <algorithm>

namespace orva::source {
namespace {

// The static payload type for MPEG transport streams in the RTP audio and video profile, which
// needs no encoding name in the description.
constexpr uint8_t TransportStreamType = 33;

bool IsTransportStream(const SdpMedium& medium) {
  return medium.encoding == "MP2T" || (medium.encoding.empty() && medium.formats[0] == TransportStreamType);
}

} // namespace

std::unique_ptr<RtpMedium> RtpMedium::Open(const SdpMedium& description, Ticks reorderLimit,
                                           network::PeerTimes& times) {
  auto medium = std::make_unique<RtpMedium>(description);
  // The check for formats comes first, because OpenStreams and Take read formats[0].
  return !description.formats.empty() && medium->OpenStreams(reorderLimit, times) ? std::move(medium) : nullptr;
}

// The unpacker is opened first, since the clock rate comes from its stream: a time base of 1/90000
// gives 90000. It is at least 1, as the receiver divides by it. The receiver is made last, so no
// other method that uses it may be called unless this has returned true.
bool RtpMedium::OpenStreams(Ticks reorderLimit, network::PeerTimes& times) {
  constexpr Ticks StartDelay = std::chrono::milliseconds(300);
  isTransportStream = IsTransportStream(description);
  hasOwnTimes = isTransportStream || description.encoding == "X-ASF-PF";
  const bool hasFrames = !hasOwnTimes && description.kind != "audio";
  if (!unpacker.Open(description, /*givesPieces=*/hasFrames)) return false;
  RtpReceiver::Settings settings = {.isAudio = description.kind == "audio", .reorderLimit = reorderLimit};
  if (!hasOwnTimes) {
    if (unpacker.Streams().empty()) return false;
    settings.clockRate = uint32_t(std::max(unpacker.FirstStream().time_base.den, 1));
    settings.startDelay = StartDelay;
    if (hasFrames && !frames.emplace(description, unpacker).Open()) return false;
    if (!hasFrames && unpacker.FirstStream().codecpar->codec_id == AV_CODEC_ID_NONE) return false;
  }
  receiver.emplace(settings, times);
  return true;
}

void RtpMedium::Take(std::string_view datagram, std::string_view sender, int64_t now) {
  // Servers may send a transport stream either way, whatever they have announced. No packet of RTP begins like its own.
  const bool isRaw = isTransportStream ? datagram.starts_with(char(TransportSyncByte)) : description.isRaw;
  if (!isRaw) return receiver->Take(datagram, sender, now);
  // Twelve bytes: version 2, the first format as the type, a running sequence number, timestamp 0
  // and source 1. The number wraps after 65535, which the receiver handles as for any sender.
  const std::string header = BigEndian(0x80, 1) + BigEndian(uint64_t(description.formats[0]), 1) +
                             BigEndian(rawSequence++, 2) + BigEndian(0, 4) + BigEndian(1, 4);
  receiver->Take(header + std::string(datagram), sender, now);
}

bool RtpMedium::Next(SourcePacket& packet, int64_t now) {
  const OwnLibavWork work;
  return frames ? frames->Next(packet, *receiver, now) : NextOfOthers(packet, now);
}

// Reads before it feeds, because one payload may hold several packets. Only when the unpacker has
// nothing left does it get the next payload.
bool RtpMedium::NextOfOthers(SourcePacket& packet, int64_t now) {
  while (!unpacker.Read(packet)) {
    const std::optional<RtpPayload> received = receiver->Next(now);
    if (!received) return false;
    if (received->type != description.formats[0]) continue; // libav doesn't take it, and would begin with another
    unpacker.Put(isTransportStream ? opening.Filter(received->packet, received->data) : received->packet);
    // libav doesn't take 0 for the first timestamp.
    if (!libavZero && uint32_t(received->count)) libavZero = received->count;
    // Finds the shift from libav's times to ours. If libav began at count 9000 and this one is
    // 18000 at 90 kHz, libav says 0.1 s, so the shift is the stamp less 0.1 s. It is found anew
    // for each payload, so it follows corrections of the stamp.
    if (!hasOwnTimes)
      fromLibav = receiver->Stamp(received->steadyStamp, received->arrival) -
                  ToTicks(received->count - libavZero.value_or(received->count), unpacker.FirstStream().time_base);
  }
  if (isTransportStream) damage.Move(packet);
  if (!hasOwnTimes) packet.Shift(fromLibav);
  return true;
}

} // namespace orva::source
