#include "companions/engine/network/source/libav_input.h"

#include "companions/engine/libav_log.h"
#include "companions/engine/network/libav_network.h"
#include "companions/engine/network/source/av1_depacketizer.h"
#include "companions/engine/network/source/codec_watch.h"
#include "companions/engine/network/source/srt_refusal.h"
#include "companions/engine/network/srt/srt_log.h"
#include "companions/engine/source/demuxer.h"
#include "companions/log.h"
#include "companions/redact.h"

extern "C" {
#include <libavformat/avformat.h>
#include <libavutil/opt.h>
}

#include <algorithm>
#include <atomic>
#include <utility>

namespace orva::source {
namespace {

using namespace std::chrono_literals;

constexpr auto OpenLimit = 10s, FormatLimit = 20s;
constexpr auto UdpSilenceLimit = 3s; // then RTSP tries TCP
constexpr auto SrtConnectLimit = 3s; // libsrt's; an attempt that fails sooner has been refused
constexpr auto GoodbyeLimit = 200ms; // for a TEARDOWN: a camera that gets none goes on sending
// A listener has no watchdog, and a sender that has lost its power or its cable never closes the connection.
constexpr auto SenderSilenceLimit = 10s;
// libav takes up to 32768 packets of a restarted RTP sender for late ones of the old, and drops them.
constexpr auto RtpSilenceLimit = 2s;
constexpr auto NoLimit = Clock::time_point::max();

// None of these reaches a local file, whatever a playlist, an SDP or a redirection names.
constexpr char NetworkProtocols[] =
    "tcp,udp,rtp,srtp,tls,http,https,httpproxy,crypto,srt,rtmp,rtmps,rtmpt,rtmpts,ffrtmphttp,mmsh,mmst";
constexpr char SocketBufferBytes[] = "4194304"; // a key frame arrives in one burst

struct StatusRow {
  int error;
  int32_t status;
};
constexpr StatusRow statuses[] = {{AVERROR_HTTP_UNAUTHORIZED, network_status::Unauthorized},
                                  {AVERROR_HTTP_FORBIDDEN, network_status::Forbidden},
                                  {AVERROR_HTTP_NOT_FOUND, network_status::NotFound}};

// libav's RTMP client returns the same error for every refusal; only its message tells them apart.
struct MessageRow {
  std::string_view words;
  int32_t status;
};
constexpr MessageRow rtmpMessages[] = {{"Incorrect username", network_status::Unauthorized},
                                       {"No credentials set", network_status::Unauthorized},
                                       {"Authentication failed", network_status::Unauthorized},
                                       {"No such stream", network_status::NotFound},
                                       {"not found", network_status::NotFound},
                                       {"StreamNotFound", network_status::NotFound}};

std::string StreamKeyOf(std::string_view url) {
  url = url.substr(0, url.find('?'));
  return std::string(url.starts_with("rtmp") ? url.substr(url.rfind('/') + 1) : "");
}

std::string_view SchemeOf(std::string_view url) {
  const size_t end = url.find("://");
  return end == url.npos ? "file" : url.substr(0, end);
}

const char* TransportName(RtspTransport transport) {
  switch (transport) {
    case RtspTransport::Tcp:
      return "tcp";
    case RtspTransport::HttpTunnel:
      return "http";
    case RtspTransport::Multicast:
      return "udp_multicast";
    default:
      return "udp+tcp";
  }
}

void AddSrtOptions(const SrtSettings& srt, LibavOptions& options) {
  constexpr uint32_t LeastOverhead = 5, MostOverhead = 100;
  if (srt.latency) options["latency"] = std::to_string(uint64_t(srt.latency) * 1000);
  if (srt.overhead) options["oheadbw"] = std::to_string(std::clamp(srt.overhead, LeastOverhead, MostOverhead));
  if (!srt.passphrase.empty()) options["passphrase"] = srt.passphrase;
  options["linger"] = "0";
}

class LibavInput : public NetworkInput {
 public:
  explicit LibavInput(const InputRequest& request) : request(request), scheme(SchemeOf(this->request.url)) {}
  ~LibavInput() override { Disconnect(); }

  ConnectResult Open() override {
    if (scheme == "rtsps") {
      Log("THE SERVER'S CERTIFICATE CANNOT BE VERIFIED OVER RTSPS");
      return {.status = network_status::NotSupported};
    }
    if (scheme == "srt") network::PrepareSrt();
    const ConnectResult result = Connect(request.connection.transport);
    mayFallBack = scheme == "rtsp" && request.connection.transport == RtspTransport::UdpThenTcp;
    if (mayFallBack) deadline = Clock::now() + UdpSilenceLimit;
    return result;
  }

  const std::vector<StreamInfo>& Streams() const override { return streams; }
  void SetEstablished() override {
    deadline = NoLimit;
    if (scheme == "tcpps") silenceLimit = SenderSilenceLimit;
    if (scheme == "rtp") silenceLimit = RtpSilenceLimit;
  }

  bool Read(SourcePacket& packet) override {
    for (;;) {
      if (silenceLimit) deadline = Clock::now() + *silenceLimit;
      const int error = demuxer.Read(packet);
      if (std::exchange(mayFallBack, false)) {
        deadline = Clock::now() + FormatLimit;
        // A firewall lets the RTSP connection pass and drops the datagrams.
        if (error == AVERROR_EXIT && !request.isClosed()) {
          if (!Connect(RtspTransport::Tcp).isConnected) return false;
          continue;
        }
      }
      if (error < 0) {
        if (!request.isClosed()) Log(NeedsReopening() ? "THE SENDER HAS GONE OR CHANGED" : LibavErrorText(error));
        return false;
      }
      UpdateStreams();
      const auto depacketizer = av1.find(packet.Stream());
      if (depacketizer == av1.end() || depacketizer->second.Take(packet)) return true;
    }
  }

  Ticks TimeForMoreStreams() const override {
    constexpr int64_t FlvAudio = 1, FlvVideo = 4;
    if (!(demuxer.Context().ctx_flags & AVFMTCTX_NOHEADER) || isRtp) return {};
    int64_t announced = 0;
    if (IsFormat("flv")) av_opt_get_int(demuxer.Context().priv_data, "missing_streams", 0, &announced);
    if (announced & FlvVideo) return 10s; // servers hold the video back until a key frame
    return announced & FlvAudio ? 1000ms : 300ms;
  }

  bool HasDecodeTimes() const override { return !isRtp; }
  bool IsInterleaved() const override { return !isRtp; } // libav empties the first stream's socket first
  bool NeedsReopening() const override { return scheme == "rtp" || (codecWatch && codecWatch->HasSeenChange()); }

  bool IsPacedBySender() const override {
    const AVFormatContext& context = demuxer.Context();
    if (IsFormat("hls") || IsFormat("dash")) return false;
    return IsFormat("sdp") || !context.pb || avio_size(context.pb) <= 0;
  }

 private:
  bool IsFormat(std::string_view name) const { return demuxer.Context().iformat->name == name; }
  bool IsListener() const { return scheme == "udp" || scheme == "rtp" || scheme == "tcpps"; }

  void Log(const std::string& reason) const {
    CompanionLog("NetworkSource( %s ) FAIL!! %s", RedactUrls(request.url).c_str(), reason.c_str());
  }

  LibavOptions MakeOptions(RtspTransport transport) const {
    LibavOptions options = SecureOptions();
    if (scheme == "rtsp") options["rtsp_transport"] = TransportName(transport);
    if (scheme == "rtsp" || scheme == "udp" || scheme == "rtp") options["buffer_size"] = SocketBufferBytes;
    if (scheme == "udp") options["overrun_nonfatal"] = "1";
    if ((scheme == "udp" || scheme == "rtp") && !request.adapter.empty()) options["localaddr"] = request.adapter;
    if (scheme == "tcpps") options["listen"] = "1";
    if (scheme == "srt") AddSrtOptions(request.srt, options);
    if (request.connection.isLowLatency) options["max_delay"] = "20000"; // microseconds to wait for a missing datagram
    options["correct_ts_overflow"] = "0"; // libav corrects the first wrap only; the demuxer corrects all
    return options;
  }

  Demuxer::Request MakeRequest(RtspTransport transport) {
    Demuxer::Request wanted = {.url = request.url,
                               .protocols = NetworkProtocols,
                               .options = MakeOptions(transport),
                               .nestedOptions = SecureOptions()};
    if (scheme == "tcpps") wanted.url.replace(0, scheme.size(), "tcp");
    wanted.isInterrupted = [this] { return Clock::now() > deadline.load() || (!isLeaving && request.isClosed()); };
    if (request.kind != NetworkKind::AnyUrl || scheme != "file") return wanted;
    // A local playlist may name local files, until it has led to something remote, which could then name them too.
    wanted.protocols += ",file";
    wanted.mayOpen = [isRemote = false](std::string_view url) mutable {
      const bool isWeb = url.starts_with("http://") || url.starts_with("https://") || url.starts_with("crypto+http");
      isRemote |= url.find("://") != url.npos && !url.starts_with("file:");
      return isWeb || !isRemote;
    };
    return wanted;
  }

  ConnectResult Connect(RtspTransport transport) {
    Disconnect();
    deadline = IsListener() ? NoLimit : Clock::now() + OpenLimit;
    int32_t status = 0;
    const KnownSecret streamKey(StreamKeyOf(request.url));
    const LibavMessageTap tap([&](std::string_view message) {
      for (const MessageRow& row : rtmpMessages)
        if (scheme.starts_with("rtmp") && message.find(row.words) != message.npos) status = row.status;
    });
    const Clock::time_point begun = Clock::now();
    if (const int error = demuxer.Open(MakeRequest(transport)); error < 0) {
      if (!request.isClosed()) Log(error == AVERROR_EXIT ? "TIMED OUT" : LibavErrorText(error));
      if (scheme == "srt" && Clock::now() - begun < SrtConnectLimit) status = AskForSrtRefusal(request);
      const auto row = std::ranges::find(statuses, error, &StatusRow::error);
      return {.status = row == std::end(statuses) ? status : row->status};
    }
    deadline = Clock::now() + FormatLimit;
    // A transport stream inside RTP, which has no streams yet at this point, is not meant: it has times of its own.
    isRtp = (IsFormat("rtsp") || IsFormat("sdp") || IsFormat("rtp")) && !demuxer.Streams().empty();
    if (IsFormat("mpegts") && IsPacedBySender()) codecWatch.emplace(demuxer.Context());
    UpdateStreams();
    return {.isConnected = true};
  }

  void Disconnect() {
    deadline = Clock::now() + GoodbyeLimit;
    isLeaving = true;
    codecWatch.reset();
    demuxer.Close();
    isLeaving = false;
    streams.clear();
    av1.clear();
  }

  // libav passes the payload of an RTP format that it does not know through as it is. AV1 is the one video format of
  // ours among those; anything else then never yields a key frame.
  void UpdateStreams() {
    const std::vector<StreamInfo>& found = demuxer.Streams();
    streams.resize(found.size());
    for (int index = 0; index < int(found.size()); ++index) {
      if (av1.contains(index) || streams[index].parameters == found[index].parameters) continue;
      StreamInfo& stream = streams[index] = found[index];
      if (!isRtp || stream.kind != StreamKind::Video || stream.parameters->codec_id != AV_CODEC_ID_NONE) continue;
      const std::shared_ptr<AVCodecParameters> parameters = CopyParameters(*stream.parameters);
      parameters->codec_id = AV_CODEC_ID_AV1;
      stream.parameters = parameters;
      stream.code = color::Av01;
      av1.try_emplace(index);
    }
  }

  const InputRequest request;
  const std::string_view scheme;
  // libav's UDP thread polls the interrupt too.
  std::atomic<Clock::time_point> deadline = NoLimit;
  std::atomic<bool> isLeaving = false;
  bool isRtp = false, mayFallBack = false;
  std::optional<Clock::duration> silenceLimit;
  Demuxer demuxer;
  std::optional<CodecWatch> codecWatch;
  std::vector<StreamInfo> streams;
  std::map<int, Av1Depacketizer> av1; // by stream
};

} // namespace

std::unique_ptr<NetworkInput> MakeLibavInput(const InputRequest& request) {
  return std::make_unique<LibavInput>(request);
}

} // namespace orva::source
