#include "engine/network/source/rtp_unpacker.h"

#include "companions/ascii.h"
#include "companions/net/encoding.h"
#include "engine/network/rtp/rtp_packager.h"
#include "engine/network/rtsp/rtsp_reader.h"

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

// Returns whether the text consists of letters and digits, and of these marks.
bool IsPlain(std::string_view text, std::string_view marks) {
  return std::ranges::all_of(text, [&](char character) {
    const char letter = ToLower(character);
    return (letter >= 'a' && letter <= 'z') || (letter >= '0' && letter <= '9') || marks.find(character) != marks.npos;
  });
}

// Returns the values of all lines of the medium that begin so.
std::vector<std::string_view> FindLines(const SdpMedium& medium, std::string_view start) {
  std::vector<std::string_view> values;
  for (const std::string_view line : net::Split(medium.lines, '\n'))
    if (line.starts_with(start)) values.push_back(line.substr(start.size()));
  return values;
}

// Returns all that the lines say of a codec's parameters, each of them once. libav would lose memory for one that comes
// again, take one without a value for part of the next, and forget or cut what stands before the codec's name.
std::string DescribeParameters(const SdpMedium& medium) {
  constexpr std::string_view Marks = "-_./+=,: ";
  std::map<std::string, std::string> parameters; // by their names in lower case
  for (const std::string_view each : FindLines(medium, "a=fmtp:")) {
    const std::string_view line = net::Trim(each);
    const size_t space = std::min(line.find_first_of(" \t"), line.size());
    if (net::ParseNumber<int>(line.substr(0, space)) != medium.formats[0]) continue;
    for (const std::string_view parameter : net::Split(line.substr(space), ';')) {
      const size_t end = std::min(parameter.find('='), parameter.size());
      const std::string_view name = net::Trim(parameter.substr(0, end));
      const std::string_view value = net::Trim(parameter.substr(std::min(end + 1, parameter.size())));
      if (!name.empty() && IsPlain(name, "-_") && IsPlain(value, Marks))
        parameters[LowerCase(name)] = std::string(name) + "=" + std::string(value);
    }
  }
  std::string text;
  for (const auto& [name, parameter] : parameters) text += (text.empty() ? "" : ";") + parameter;
  return text;
}

// Some cameras leave start codes in front of their NAL units. No unit begins with zeros, and libav would refuse it.
size_t LengthOfStartCodes(std::string_view payload) {
  size_t length = 0;
  for (size_t one; (one = payload.find_first_not_of('\0', length)) != payload.npos; length = one + 1)
    if (payload[one] != 1 || one < length + 2) break;
  return length;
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

// Returns the codec with its rate and its channels, as far as libav may know them.
std::string DescribeCodec(const SdpMedium& medium) {
  constexpr uint32_t HighestRate = 1'000'000, MostChannels = 64;
  if (medium.encoding.empty() || !IsPlain(medium.encoding, "-_.+")) return "";
  std::string text = medium.encoding;
  if (!medium.clockRate || medium.clockRate > HighestRate) return text;
  text += "/" + std::to_string(medium.clockRate);
  if (medium.channels && medium.channels <= MostChannels) text += "/" + std::to_string(medium.channels);
  return text;
}

// Describes this medium alone, as RTP, in words of our own. libav would believe all that a peer writes, such as that it
// speaks another protocol.
std::string Describe(const SdpMedium& medium, int type) {
  const std::string number = std::to_string(type);
  std::string text = "v=0\r\nm=" + (IsPlain(medium.kind, "") ? medium.kind : "") + " 0 RTP/AVP " + number + "\r\n";
  if (const std::string codec = DescribeCodec(medium); !codec.empty())
    text += "a=rtpmap:" + number + " " + codec + "\r\n";
  for (std::string_view key : FindLines(medium, "a=crypto:")) {
    key = key.substr(0, key.find('|')); // libav would take its lifetime for a part of it
    if (IsPlain(key, " _:+/=")) text.append("a=crypto:").append(key).append("\r\n");
  }
  return text + "a=fmtp:" + number + " " + DescribeParameters(medium) + "\r\n";
}

} // namespace

void RtpUnpacker::CloseIo::operator()(AVIOContext* io) const {
  av_freep(&io->buffer);
  avio_context_free(&io);
}

bool RtpUnpacker::Open(const SdpMedium& wanted, bool wantsPieces) {
  medium = &wanted;
  givesPieces = wantsPieces;
  gatheredBytes = 0;
  type = wanted.formats[0];
  typeForLibav = TypeForLibav(wanted);
  isEncrypted = !FindLines(wanted, "a=crypto:").empty();
  const std::string text = Describe(wanted, typeForLibav);
  payload = text;
  const std::unique_ptr<AVIOContext, CloseIo> textIo(MakeIo(this, ReadDescription, nullptr));
  Demuxer::Request request = {.url = "", .io = textIo.get(), .format = "sdp", .protocols = "none"};
  request.options = {{"sdp_flags", "custom_io"}, {"reorder_queue_size", "0"}, {"correct_ts_overflow", "0"}};
  if (givesPieces) request.options["fflags"] = "noparse+nofillin";
  if (demuxer.Open(std::move(request)) < 0) return false;
  demuxer.HoldLittleBack();
  // libav would send its own reports through it.
  io.reset(MakeIo(this, ReadPayload, [](void*, auto*, int size) { return size; }));
  demuxer.Context().pb = io.get();
  return true;
}

// libavformat gathers the pieces of a frame for as long as its end doesn't come. It starts over where that is too much.
void RtpUnpacker::Put(std::string_view packet) {
  constexpr size_t MostGatheredBytes = 32 << 20;
  if (gatheredBytes > MostGatheredBytes && !Open(*medium, givesPieces)) throw std::bad_alloc();
  payload = packet;
}

bool RtpUnpacker::Read(SourcePacket& packet) {
  if (demuxer.Read(packet) < 0) return false;
  gatheredBytes = 0;
  return true;
}

bool RtpUnpacker::ReadPiece(AVPacket& piece) {
  if (av_read_frame(&demuxer.Context(), &piece) < 0) return false;
  gatheredBytes = 0;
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

// After a gap of thousands of packets, or a change of the sender, libav discards the next packet, which often has the
// parameter sets of a key frame. So all gaps are shown to it as gaps of one packet.
void RtpUnpacker::Renumber(uint8_t* header) {
  const uint16_t number = uint16_t(header[2] << 8 | header[3]);
  latestForLibav = uint16_t(latestForLibav + (number == uint16_t(latest + 1) ? 1 : 2));
  latest = number;
  header[2] = uint8_t(latestForLibav >> 8);
  header[3] = uint8_t(latestForLibav);
}

int RtpUnpacker::ReadPayload(void* opaque, uint8_t* buffer, int capacity) {
  constexpr uint8_t Marker = 0x80;
  auto& self = *static_cast<RtpUnpacker*>(opaque);
  const std::string_view packet = std::exchange(self.payload, {});
  if (packet.size() < network::RtpHeaderBytes || packet.size() > size_t(capacity) ||
      (uint8_t(packet[1]) & ~Marker) != self.type)
    return AVERROR(EAGAIN);
  self.gatheredBytes += packet.size();
  const bool hasUnits = !self.isEncrypted && (self.medium->encoding == "H264" || self.medium->encoding == "H265");
  const std::string_view units = hasUnits ? network::RtpPayloadOf(packet).value_or("") : "";
  const size_t skipped = LengthOfStartCodes(units), head = units.empty() ? 0 : size_t(units.data() - packet.data());
  uint8_t* const end = std::copy_n(packet.data(), head, buffer);
  std::copy(packet.begin() + ptrdiff_t(head + skipped), packet.end(), end);
  buffer[1] = uint8_t((buffer[1] & Marker) | self.typeForLibav);
  if (!self.isEncrypted) self.Renumber(buffer); // the numbers are a part of the key
  return int(packet.size() - skipped);
}

} // namespace orva::source
