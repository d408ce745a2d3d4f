#include "companions/engine/network/source/rtp_unpacker.h"

extern "C" {
#include <libavformat/avformat.h>
}

#include <algorithm>
#include <utility>

namespace orva::source {
namespace {

constexpr int MostPacketBytes = 64 << 10;

AVIOContext* MakeIo(void* self, int (*read)(void*, uint8_t*, int), decltype(AVIOContext::write_packet) write) {
  auto* buffer = static_cast<uint8_t*>(av_malloc(MostPacketBytes));
  AVIOContext* io =
      buffer ? avio_alloc_context(buffer, MostPacketBytes, write != nullptr, self, read, write, nullptr) : nullptr;
  if (!io) av_free(buffer), throw std::bad_alloc();
  return io;
}

std::string_view TakeLine(std::string_view& text) {
  const std::string_view line = text.substr(0, text.find('\n') + 1);
  text.remove_prefix(line.size());
  return line;
}

// The description of this medium alone, as RTP, with nothing that is about a place in a file. libav would lose memory
// for each codec that is named besides the one.
std::string Describe(const SdpSession& session, const SdpMedium& medium) {
  const std::string type = std::to_string(medium.formats[0]), codec = "a=rtpmap:" + type + " ";
  std::string text;
  for (std::string_view rest = session.lines; !rest.empty();)
    if (const std::string_view line = TakeLine(rest); !line.starts_with("a=range") && !line.starts_with("a=control"))
      text += line;
  std::string_view rest = medium.lines;
  const std::string_view first = TakeLine(rest);
  text += medium.isRaw ? "m=" + medium.kind + " 0 RTP/AVP " + type + "\r\n" : std::string(first);
  for (bool hasCodec = false; !rest.empty();) {
    const std::string_view line = TakeLine(rest);
    const bool namesCodec = line.starts_with("a=rtpmap:");
    if (namesCodec && (hasCodec || !line.starts_with(codec))) continue;
    hasCodec |= namesCodec;
    text += line;
  }
  return text;
}

} // namespace

void RtpUnpacker::CloseIo::operator()(AVIOContext* io) const {
  av_freep(&io->buffer);
  avio_context_free(&io);
}

bool RtpUnpacker::Open(const SdpSession& session, const SdpMedium& medium, bool givesPieces) {
  const std::string text = Describe(session, medium);
  payload = text;
  const std::unique_ptr<AVIOContext, CloseIo> textIo(MakeIo(this, ReadDescription, nullptr));
  Demuxer::Request request = {.url = "", .io = textIo.get(), .format = "sdp", .protocols = "none"};
  request.options = {{"sdp_flags", "custom_io"}, {"reorder_queue_size", "0"}, {"correct_ts_overflow", "0"}};
  if (givesPieces) request.options["fflags"] = "noparse+nofillin";
  if (demuxer.Open(std::move(request)) < 0) return false;
  // libav would send its own reports through it.
  io.reset(MakeIo(this, ReadPayload, [](void*, auto*, int size) { return size; }));
  demuxer.Context().pb = io.get();
  return true;
}

const AVStream& RtpUnpacker::FirstStream() const { return *demuxer.Context().streams[0]; }

int RtpUnpacker::ReadDescription(void* self, uint8_t* buffer, int capacity) {
  std::string_view& rest = static_cast<RtpUnpacker*>(self)->payload;
  const size_t size = std::min(rest.size(), size_t(capacity));
  std::copy_n(rest.data(), size, buffer);
  rest.remove_prefix(size);
  return size ? int(size) : AVERROR_EOF;
}

int RtpUnpacker::ReadPayload(void* self, uint8_t* buffer, int capacity) {
  const std::string_view packet = std::exchange(static_cast<RtpUnpacker*>(self)->payload, {});
  if (packet.empty() || packet.size() > size_t(capacity)) return AVERROR(EAGAIN);
  std::copy_n(packet.data(), packet.size(), buffer);
  return int(packet.size());
}

} // namespace orva::source
