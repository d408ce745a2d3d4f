#include "engine/network/mms/mms_publisher.h"

#include "engine/network/request_uplink.h"
#include "engine/network/stream_muxer.h"

#include <utility>

namespace orva::network {
namespace {

constexpr uint16_t DefaultPort = 80;
constexpr size_t PushBytes = INT32_MAX; // the length of a push request; when it is used up, the next begins
constexpr size_t FramingBytes = 4, MaxFramedBytes = UINT16_MAX;
// The muxer aborts the process on a packet that is older than the one before, of any track. So they are sorted first.
constexpr int64_t SortingDelay = TicksPerSecond / 2;
constexpr size_t MaxHeldPackets = 512;

// A message begins with '$', a letter for its type, and its length in little-endian.
std::string Framed(char type, std::string_view payload) {
  return std::string{'$', type, char(payload.size()), char(payload.size() >> 8)}.append(payload);
}

class AsfPackager : public Packager {
 public:
  bool Open(const Session& session) {
    muxer = StreamMuxer::Open({.name = "asf_stream", .needsOneOrder = true}, session.tracks,
                              [this](std::string_view piece) { written += piece; });
    if (muxer) header = std::make_shared<const Chunk>(Chunk{TakeWritten()});
    tracks = &session.tracks;
    return muxer != nullptr;
  }

  // ASF has packets of a fixed size. A start point is sent when the packet in which it begins is full.
  SharedChunk Package(const StreamPacket& packet) override {
    const Bytes data = (*tracks)[packet.track].Is(AV_CODEC_ID_AAC) ? StripAdtsHeader(packet.data) : packet.data;
    held.emplace(packet.dts, Held{packet, {data.begin(), data.end()}});
    while (held.rbegin()->first - held.begin()->first > SortingDelay || held.size() > MaxHeldPackets) WriteOldest();
    if (written.empty()) return nullptr;
    StreamPacket last = packet;
    last.isStartPoint = std::exchange(holdsStartPoint, false);
    const std::string pushed = TakeWritten();
    const std::shared_ptr<Chunk> chunk = NewChunk(last, pushed.size());
    chunk->bytes = pushed;
    chunk->preamble = header;
    chunk->isMixed = true;
    return chunk;
  }

 private:
  struct Held {
    StreamPacket packet;
    std::vector<uint8_t> data;
  };

  void WriteOldest() {
    auto oldest = held.extract(held.begin());
    auto& [packet, data] = oldest.mapped();
    packet.data = data;
    muxer->Write(packet);
    holdsStartPoint |= packet.isStartPoint;
  }

  // The muxer frames for a pull, where eight bytes of numbering follow the length. A push has none.
  std::string TakeWritten() {
    constexpr size_t NumberingBytes = 8;
    std::string pushed;
    for (std::string_view rest = written; rest.size() >= FramingBytes + NumberingBytes;) {
      const std::string_view payload = rest.substr(FramingBytes, uint8_t(rest[2]) | size_t(uint8_t(rest[3])) << 8);
      pushed += Framed(rest[1], payload.substr(NumberingBytes));
      rest.remove_prefix(FramingBytes + payload.size());
    }
    written.clear();
    return pushed;
  }

  const std::vector<Track>* tracks = nullptr;
  std::multimap<int64_t, Held> held; // by DTS
  std::string written;
  std::unique_ptr<StreamMuxer> muxer;
  SharedChunk header;
  bool holdsStartPoint = false;
};

class PushUplink : public RequestUplink {
 public:
  explicit PushUplink(const UplinkSettings& settings) : RequestUplink(settings, DefaultPort, "HTTP/1.1") {}

  ~PushUplink() override {
    if (isPushing) socket.Send(Framed('E', std::string(4, '\0'))); // the end, for reason 0
  }

  bool Connect() override {
    if (!TcpUplink::Connect()) return false;
    const auto response = Ask("POST", settings.url.Target(), Fields("application/x-wms-pushsetup"));
    if (!response) return false;
    const std::string_view given = net::FindHeader(response->headers, "Set-Cookie");
    if (!given.empty()) cookie = given.substr(0, given.find(';'));
    return isPushing = StartPush();
  }

  bool Write(const Chunk& chunk) override {
    constexpr size_t Reserve = 2 * FramingBytes; // for the end, or for a filler
    if (chunk.bytes.size() + Reserve > remainingBytes && !(FillPush() && StartPush())) return isPushing = false;
    remainingBytes -= chunk.bytes.size();
    return isPushing = TcpUplink::Write(chunk);
  }

 private:
  net::Headers Fields(const char* contentType) const {
    return {{"Host", net::Endpoint{settings.url.host, port}.Text()},
            {"User-Agent", "WMEncoder/11.0.5721.5145"}, // servers take a push from nobody else
            {"Content-Type", contentType},
            {"Cookie", cookie}};
  }

  bool StartPush() {
    net::Headers fields = Fields("application/x-wms-pushstart");
    fields.push_back({"Content-Length", std::to_string(remainingBytes = PushBytes)});
    return SendRequest("POST", settings.url.Target(), fields, "");
  }

  bool FillPush() {
    while (remainingBytes) {
      size_t size = remainingBytes - FramingBytes;
      if (size > MaxFramedBytes) size = MaxFramedBytes - FramingBytes; // so that another one fits
      remainingBytes -= FramingBytes + size;
      if (!Send(Framed('F', std::string(size, '\0')))) return false;
    }
    return true;
  }

  std::string cookie = "push-id=0";
  size_t remainingBytes = 0;
  bool isPushing = false;
};

} // namespace

std::unique_ptr<Sender> CreateMmsPublisher(const SenderContext& context) {
  auto packager = std::make_unique<AsfPackager>();
  if (!packager->Open(context.sessions[0])) return nullptr;
  return CreatePublisher(context, {std::move(packager), [](const UplinkSettings& settings) {
                                     return std::make_unique<PushUplink>(settings);
                                   }});
}

} // namespace orva::network
