#include "companions/engine/network/source/rtp_clocks.h"

#include "companions/engine/source/demuxer.h"

#include <algorithm>
#include <span>
#include <utility>

namespace orva::source {

// The reply's line is "RTP-Info: url=...;seq=1;rtptime=2, url=...". Servers that know no timestamp write 0.
void RtpClocks::ReadMessage(std::string_view message) {
  constexpr std::string_view HeaderLine = "line='", Name = "rtptime=";
  if (!message.starts_with(HeaderLine)) return;
  hasReply = true;
  for (size_t at = 0; (at = message.find(Name, at)) != message.npos;) {
    at += Name.size();
    announcedZeros += at < message.size() && message[at] >= '1' && message[at] <= '9';
  }
}

void RtpClocks::Attach(AVFormatContext& context) {
  // Windows Media in RTP has times of its own, in milliseconds.
  constexpr int WindowsMediaRate = 1000;
  const std::span all(context.streams, context.nb_streams);
  if (std::ranges::any_of(all, [](const AVStream* stream) { return stream->time_base.den == WindowsMediaRate; }))
    return;
  streams.resize(all.size());
  isServed = std::string_view(context.iformat->name) == "rtsp";
  static_cast<AVInputFormat&>(format) = *context.iformat;
  format.owner = this;
  readPacket = std::exchange(format.read_packet, ReadPacket);
  context.iformat = &format;
}

int64_t RtpClocks::SenderZero(int stream) const {
  return size_t(stream) < streams.size() ? streams[size_t(stream)].senderZero : NoTime;
}

// libav leaves the times of a session with a single stream as they are.
int RtpClocks::ReadPacket(AVFormatContext* context, AVPacket* packet) {
  RtpClocks& self = *static_cast<const Format*>(context->iformat)->owner;
  for (;;) {
    const unsigned count = std::exchange(context->nb_streams, 1);
    const int error = self.readPacket(context, packet);
    context->nb_streams = count;
    if (error < 0 || size_t(packet->stream_index) >= self.streams.size()) return error;
    const AVStream& stream = *context->streams[packet->stream_index];
    self.Note(stream, *packet);
    if (self.streams[size_t(packet->stream_index)].parameterSets.Apply(*packet, stream.codecpar->codec_id))
      return error;
    av_packet_unref(packet);
  }
}

void RtpClocks::Note(const AVStream& stream, AVPacket& packet) {
  if (packet.pts == NoTime) return;
  Stream& known = streams[size_t(packet.stream_index)];
  // The timestamp may have begun a new turn between the announced one and the first.
  if (!std::exchange(known.isKnown, true)) known.turns = packet.pts - int32_t(packet.pts);
  packet.pts -= known.turns;
  const uint8_t* data = av_packet_get_side_data(&packet, AV_PKT_DATA_PRFT, nullptr);
  if (!data) return;
  constexpr int64_t TicksPerMicrosecond = TicksPerSecond / 1'000'000;
  known.senderZero = reinterpret_cast<const AVProducerReferenceTime*>(data)->wallclock * TicksPerMicrosecond -
                     ToTicks(packet.pts, stream.time_base);
}

} // namespace orva::source
