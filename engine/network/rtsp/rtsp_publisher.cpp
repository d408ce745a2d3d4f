/*
 * Tracks are pushed to an RTSP server over the same TCP connection that carries the requests. A
 * ReportingPackager frames the packets for channels of our own numbering, and an RtspUplink
 * renumbers them to those its server agreed to. Connect announces the tracks, sets them up in
 * order and starts recording; Write needs this first, because SetUp fills the channel table.
 */
#include "companions/net/encoding.h"
#include "engine/network/request_uplink.h"
#include "engine/network/rtp/sdp.h"
#include "engine/network/rtsp/rtsp.h"

namespace orva::network {
namespace {

constexpr std::chrono::seconds KeepAlivePeriod{20};

// This packager puts sender reports in front of each start point, where every new connection begins, and every few
// seconds between them.
class ReportingPackager : public Packager {
 public:
  explicit ReportingPackager(std::unique_ptr<RtpPackager> packager) : packager(std::move(packager)) {}

  // TakeDue comes first, so the schedule sees the times of start points, too. Reports of medium 0
  // go on channel 1, those of medium 1 on channel 3. They are put into a copy, which leaves the
  // inner packager's chunk as it was.
  SharedChunk Package(const StreamPacket& packet) override {
    const SharedChunk chunk = packager->Package(packet);
    if (!chunk || !(schedule.TakeDue(chunk->time) || chunk->isStartPoint)) return chunk;
    std::string reports;
    for (uint32_t medium = 0; medium < packager->Sources().size(); ++medium)
      AppendFrame(reports, uint8_t(2 * medium + 1), packager->SenderReport(medium, chunk->time));
    const auto reported = std::make_shared<Chunk>(*chunk);
    reported->bytes.insert(0, reports);
    return reported;
  }

 private:
  const std::unique_ptr<RtpPackager> packager;
  ReportSchedule schedule;
};

class RtspUplink : public RequestUplink {
 public:
  explicit RtspUplink(const UplinkSettings& settings)
      : RequestUplink(settings, RtspPort, "RTSP/1.0"), url(settings.url.WithoutLogin()) {}

  // A refused RECORD or a failed Write leaves isRecording false, and then no TEARDOWN is sent.
  ~RtspUplink() override {
    if (isRecording) SendRequest("TEARDOWN", url, {session}, "");
  }

  bool Connect() override {
    if (!TcpUplink::Connect() || !Ask("ANNOUNCE", url, {{"Content-Type", "application/sdp"}}, Describe())) return false;
    for (uint32_t medium = 0; medium < settings.tracks.size(); ++medium)
      if (!SetUp(medium)) return false;
    return isRecording = Ask("RECORD", url, {session, {"Range", "npt=0.000-"}}).has_value();
  }

  // Idle runs after each chunk as well, so that steady traffic doesn't hold back the keep-alive.
  bool Write(const Chunk& chunk) override { return isRecording = Send(OnAgreedChannels(chunk.bytes)) && Idle(); }

  bool Idle() override {
    const auto now = std::chrono::steady_clock::now();
    if (now - lastKeepAlive < KeepAlivePeriod) return TcpUplink::Idle();
    lastKeepAlive = now;
    return SendRequest("OPTIONS", url, {session}, "");
  }

 private:
  static std::string Control(uint32_t medium) { return "streamid=" + std::to_string(medium); }

  std::string Describe() const {
    std::string text = DescribeSession("127.0.0.1");
    for (uint32_t medium = 0; medium < settings.tracks.size(); ++medium)
      text += DescribeTrack(settings.tracks[medium]) + "a=control:" + Control(medium) + "\r\n";
    return text;
  }

  // The first answer brings the session's ID, which later requests repeat: "7;timeout=60" leaves
  // "7". The server may choose other channels than we ask for. They are appended, so the calls
  // must follow the order of the media: medium 1 asks for 2-3 and fills channels[2] and
  // channels[3].
  bool SetUp(uint32_t medium) {
    const std::string wanted = std::to_string(2 * medium) + "-" + std::to_string(2 * medium + 1);
    net::Headers headers{{"Transport", "RTP/AVP/TCP;unicast;interleaved=" + wanted + ";mode=record"}};
    if (!session.value.empty()) headers.push_back(session);
    const auto response = Ask("SETUP", url + "/" + Control(medium), headers);
    if (!response) return false;
    const std::string_view id = net::FindHeader(response->headers, "Session");
    session.value = id.substr(0, id.find(';'));
    const std::vector<Transport> agreed = ParseTransports(net::FindHeader(response->headers, "Transport"));
    if (agreed.empty() || agreed[0].kind != Transport::Kind::Interleaved || !agreed[0].route)
      return Fail("the server takes no RTP over TCP");
    channels.insert(channels.end(), {uint8_t(agreed[0].route->data), uint8_t(agreed[0].route->reports)});
    return true;
  }

  // The channel is looked up before NextFramedPacket moves rest past the frame. If channels is {4,
  // 5}, a frame for our channel 1 leaves on 5. The next call overwrites the result.
  const std::string& OnAgreedChannels(std::string_view rest) {
    for (frames.clear(); !rest.empty();) {
      const uint8_t channel = channels[uint8_t(rest[1])];
      AppendFrame(frames, channel, NextFramedPacket(rest));
    }
    return frames;
  }

  const std::string url;
  net::HeaderField session{"Session", ""};
  std::vector<uint8_t> channels; // the server's for each of ours
  std::string frames;
  std::chrono::steady_clock::time_point lastKeepAlive = std::chrono::steady_clock::now();
  bool isRecording = false;
};

} // namespace

std::unique_ptr<Sender> CreateRtspPublisher(const SenderContext& context) {
  auto packager = CreateRtpPackager(context.sessions[0].tracks);
  if (!packager) return nullptr;
  return CreatePublisher(context,
                         {std::make_unique<ReportingPackager>(std::move(packager)),
                          [](const UplinkSettings& settings) { return std::make_unique<RtspUplink>(settings); }});
}

} // namespace orva::network
