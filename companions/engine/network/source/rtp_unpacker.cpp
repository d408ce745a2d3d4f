#include "companions/engine/network/source/rtp_unpacker.h"

#include "companions/ascii.h"
#include "companions/net/encoding.h"

extern "C" {
#include <libavformat/avformat.h>
}

#include <algorithm>
#include <map>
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

// Returns all that the lines say of a codec's parameters, each of them once. libav would lose memory for one that comes
// again, take one without a value for part of the next, and forget or cut what stands before the codec's name.
std::string DescribeParameters(std::string_view lines, int type) {
  constexpr std::string_view Start = "a=fmtp:";
  std::map<std::string, std::string> parameters; // by their names in lower case
  for (const std::string_view line : net::Split(lines, '\n')) {
    const size_t space = std::min(line.find(' '), line.size());
    if (!line.starts_with(Start) || net::ParseNumber<int>(line.substr(Start.size(), space - Start.size())) != type)
      continue;
    for (const std::string_view parameter : net::Split(line.substr(space), ';')) {
      const size_t end = std::min(parameter.find('='), parameter.size());
      const std::string name(net::Trim(parameter.substr(0, end)));
      if (name.starts_with('/')) continue; // libav would take the rest for a name
      parameters[LowerCase(name)] = name + "=" + std::string(parameter.substr(std::min(end + 1, parameter.size())));
    }
  }
  std::string text;
  for (const auto& [name, parameter] : parameters) text += (text.empty() ? "" : ";") + parameter;
  return text;
}

// Returns the payload type by which libav shall know the medium. It prepares for the codec that some numbers stand for,
// and would lose that memory where the description names another one.
int TypeForLibav(const SdpMedium& medium) {
  constexpr std::pair<int, std::string_view> Prepared[] = {{12, "QCELP"}, {26, "JPEG"}, {31, "H261"}, {34, "H263"}};
  constexpr int FirstDynamic = 96;
  const int type = medium.formats[0];
  const bool isOther = std::ranges::any_of(Prepared, [&](const auto& entry) {
    return entry.first == type && !medium.encoding.empty() && entry.second != medium.encoding;
  });
  return isOther ? FirstDynamic : type;
}

// The description of this medium alone, as RTP, with nothing that is about a place in a file. libav would lose memory
// for each codec that is named besides the one.
std::string Describe(const SdpSession& session, const SdpMedium& medium, int type) {
  const std::string number = std::to_string(type), codec = "a=rtpmap:" + std::to_string(medium.formats[0]) + " ";
  std::string text;
  for (std::string_view rest = session.lines; !rest.empty();)
    if (const std::string_view line = TakeLine(rest); !line.starts_with("a=range") && !line.starts_with("a=control"))
      text += line;
  text += "m=" + medium.kind + " 0 RTP/AVP " + number + "\r\n";
  std::string_view rest = medium.lines;
  TakeLine(rest);
  for (bool hasCodec = false; !rest.empty();) {
    const std::string_view line = TakeLine(rest);
    if (line.starts_with(codec) && !std::exchange(hasCodec, true))
      text.append("a=rtpmap:" + number + " ").append(line.substr(codec.size()));
    else if (!line.starts_with("a=rtpmap:") && !line.starts_with("a=fmtp:"))
      text += line;
  }
  return text + "a=fmtp:" + number + " " + DescribeParameters(medium.lines, medium.formats[0]) + "\r\n";
}

} // namespace

void RtpUnpacker::CloseIo::operator()(AVIOContext* io) const {
  av_freep(&io->buffer);
  avio_context_free(&io);
}

bool RtpUnpacker::Open(const SdpSession& session, const SdpMedium& medium, bool givesPieces) {
  type = medium.formats[0];
  typeForLibav = TypeForLibav(medium);
  const std::string text = Describe(session, medium, typeForLibav);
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

int RtpUnpacker::ReadPayload(void* opaque, uint8_t* buffer, int capacity) {
  constexpr uint8_t Marker = 0x80;
  auto& self = *static_cast<RtpUnpacker*>(opaque);
  const std::string_view packet = std::exchange(self.payload, {});
  if (packet.size() < 2 || packet.size() > size_t(capacity) || (uint8_t(packet[1]) & ~Marker) != self.type)
    return AVERROR(EAGAIN);
  std::copy_n(packet.data(), packet.size(), buffer);
  buffer[1] = uint8_t((buffer[1] & Marker) | self.typeForLibav);
  return int(packet.size());
}

} // namespace orva::source
