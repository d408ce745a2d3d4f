#include "companions/engine/network/source/libav_input.h"

#include "companions/engine/libav_log.h"
#include "companions/engine/network/libav_network.h"
#include "companions/engine/network/source/av1_depacketizer.h"
#include "companions/engine/network/source/codec_watch.h"
#include "companions/engine/network/source/intake_guard.h"
#include "companions/engine/network/source/rtp_clocks.h"
#include "companions/engine/network/source/srt_refusal.h"
#include "companions/engine/network/srt/srt_log.h"
#include "companions/engine/source/demuxer.h"
#include "companions/log.h"
#include "companions/net/tcp_relay.h"
#include "companions/net/url.h"
#include "companions/redact.h"

extern "C" {
#include <libavformat/avformat.h>
#include <libavutil/opt.h>
}

#include <algorithm>
#include <atomic>
#include <charconv>
#include <utility>

namespace orva::source {
namespace {

using namespace std::chrono_literals;

constexpr auto OpenLimit = 10s, FormatLimit = 20s;
constexpr auto UdpSilenceLimit = 3s;    // then RTSP tries TCP
constexpr auto SrtConnectLimit = 3s;    // libsrt's; an attempt that fails sooner has been refused
constexpr auto LongestRelayPause = 30s; // while the host holds up the reading, say
constexpr auto GoodbyeLimit = 200ms;    // for a TEARDOWN: a camera that gets none goes on sending
// A listener has no watchdog, and a sender that has lost its power or its cable never closes the connection.
constexpr auto SenderSilenceLimit = 10s;
// libav takes up to 32768 packets of a restarted RTP sender for late ones of the old, and drops them.
constexpr auto RtpSilenceLimit = 2s;
constexpr auto NoLimit = Clock::time_point::max();

// None of these reaches a local file, whatever a playlist, an SDP or a redirection names.
constexpr char NetworkProtocols[] =
    "tcp,udp,rtp,srtp,tls,http,https,httpproxy,crypto,srt,rtmp,rtmps,rtmpt,rtmpts,ffrtmphttp,mmsh,mmst";
// A server may redirect its viewer to "rtsps:", which libav doesn't verify.
constexpr char RtspProtocols[] = "tcp,udp,rtp,srtp,http,httpproxy";
constexpr char SocketBufferBytes[] = "4194304"; // a key frame arrives in one burst

struct StatusRow {
  int error;
  int32_t status;
};
constexpr StatusRow statuses[] = {{AVERROR_HTTP_UNAUTHORIZED, network_status::Unauthorized},
                                  {AVERROR_HTTP_FORBIDDEN, network_status::Forbidden},
                                  {AVERROR_HTTP_NOT_FOUND, network_status::NotFound}};

// These leave the status to libav's message.
constexpr int otherRefusals[] = {AVERROR_HTTP_BAD_REQUEST, AVERROR_HTTP_OTHER_4XX, AVERROR_HTTP_SERVER_ERROR,
                                 AVERROR(EPROTONOSUPPORT)}; // the last is for a transport that the server doesn't have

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

// Reads an RTSP server's refusal, such as "method DESCRIBE failed: 503 Service Unavailable".
int32_t ReadRtspStatus(std::string_view message) {
  constexpr std::string_view Mark = " failed: ";
  const size_t at = message.find(Mark);
  int32_t status = 0;
  if (message.starts_with("method ") && at != message.npos)
    std::from_chars(message.data() + at + Mark.size(), message.data() + message.size(), status);
  return status;
}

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
  explicit LibavInput(const InputRequest& request)
      : request(request), scheme(SchemeOf(this->request.url)), address(request.url) {}
  ~LibavInput() override { Disconnect(); }

  ConnectResult Open() override {
    if (scheme == "rtsps" && !RouteThroughTls()) return {.status = network_status::NotSupported};
    if (scheme == "srt") network::PrepareSrt();
    const ConnectResult result = Connect(relay ? RtspTransport::Tcp : request.connection.transport);
    mayFallBack = scheme == "rtsp" && request.connection.transport == RtspTransport::UdpThenTcp;
    if (mayFallBack) deadline = Clock::now() + UdpSilenceLimit;
    return result;
  }

  const std::vector<StreamInfo>& Streams() const override { return streams; }

  // libav stops loading a variant of an adaptive stream when all that it has is unwanted.
  void SetWanted(int stream, bool isWanted) override {
    if (IsAdaptive()) demuxer.SetWanted(stream, isWanted);
  }

  void SetEstablished() override {
    deadline = NoLimit;
    if (scheme == "tcpps") silenceLimit = SenderSilenceLimit;
    if (scheme == "rtp") silenceLimit = RtpSilenceLimit;
  }

  bool Read(SourcePacket& packet) override {
    for (;;) {
      if (silenceLimit) deadline = Clock::now() + *silenceLimit;
      intake.BeginCall();
      const int error = demuxer.Read(packet);
      if (std::exchange(mayFallBack, false)) {
        deadline = Clock::now() + FormatLimit;
        // A firewall lets the RTSP connection pass and drops the datagrams.
        if (error == AVERROR_EXIT && !request.isClosed()) {
          if (!Connect(RtspTransport::Tcp).isConnected) return false;
          continue;
        }
      }
      // An interrupted libav may still return what it has gathered.
      if (error < 0 || intake.HasHadTooMuch()) {
        if (!request.isClosed()) Log(ReasonOf(error));
        return false;
      }
      UpdateStreams();
      // After a discontinuity, segments in MP4 count from 0 again, and libav takes them for something to leave out.
      if (HasLongRuns()) packet.libav->flags &= ~AV_PKT_FLAG_DISCARD;
      const auto depacketizer = av1.find(packet.Stream());
      if (depacketizer == av1.end() || depacketizer->second.Take(packet)) return true;
    }
  }

  Ticks TimeForMoreStreams() const override {
    if (!(demuxer.Context().ctx_flags & AVFMTCTX_NOHEADER) || isRtp) return {};
    if (IsFormat("flv") && IsAwaitedInFlv(StreamKind::Video)) return 12s; // servers hold it back until a key frame
    return IsFormat("flv") && IsAwaitedInFlv(StreamKind::Audio) ? 1000ms : 300ms;
  }

  // Matroska has none, and libav takes the presentation times for them where it hasn't seen B-frames yet.
  bool HasDecodeTimes() const override { return !isRtp && !IsFormat("matroska,webm"); }
  bool HasRtpClocks() const override { return isRtp; }
  int64_t SenderZero(int stream) const override { return rtpClocks.SenderZero(stream); }
  bool HaveCommonZero() const override { return rtpClocks.HaveCommonZero(); }
  // libav returns what a segment in MP4 holds in the order of the file: all its video, say, and then all its sound.
  bool HasLongRuns() const override {
    constexpr uint32_t HighestStreamType = 255; // stands for the codec in a transport stream, in place of a name
    const AVFormatContext& context = demuxer.Context();
    return IsAdaptive() && std::any_of(context.streams, context.streams + context.nb_streams, [](const AVStream* each) {
             return each->codecpar->codec_tag > HighestStreamType;
           });
  }
  bool IsInterleaved() const override { return !isRtp; } // libav empties the first stream's socket first
  bool NeedsReopening() const override { return scheme == "rtp" || (codecWatch && codecWatch->HasSeenChange()); }
  int32_t EndStatus() const override { return intake.HasHadTooMuch() ? network_status::TooMuchData : 0; }

  bool IsPacedBySender() const override {
    const AVFormatContext& context = demuxer.Context();
    if (IsAdaptive()) return false;
    return IsFormat("sdp") || !context.pb || avio_size(context.pb) <= 0;
  }

 private:
  bool IsFormat(std::string_view name) const { return demuxer.Context().iformat->name == name; }
  bool IsAdaptive() const { return IsFormat("hls") || IsFormat("dash"); }

  // The header often announces both media whatever there is, or only the one that came first. The metadata tell the
  // truth: a codec of 0 stands for none.
  bool IsAwaitedInFlv(StreamKind kind) const {
    constexpr int64_t VideoFlag = 1, AudioFlag = 4;
    if (std::ranges::count(demuxer.Streams(), kind, &StreamInfo::kind)) return false;
    const auto codecOf = [this](const char* medium) {
      const AVDictionaryEntry* entry = av_dict_get(demuxer.Context().metadata, medium, nullptr, 0);
      return std::string_view(entry ? entry->value : "0");
    };
    const bool isVideo = kind == StreamKind::Video;
    const std::string_view video = codecOf("videocodecid"), audio = codecOf("audiocodecid");
    if (video != "0" || audio != "0") return (isVideo ? video : audio) != "0";
    int64_t announced = 0;
    av_opt_get_int(demuxer.Context().priv_data, "missing_streams", 0, &announced);
    return announced & (isVideo ? VideoFlag : AudioFlag);
  }

  bool IsRtsp() const { return scheme == "rtsp" || relay; }
  bool IsListener() const { return scheme == "udp" || scheme == "rtp" || scheme == "tcpps"; }

  std::string ReasonOf(int error) {
    if (intake.HasHadTooMuch()) return "THE SENDER SENDS WITHOUT END";
    if (NeedsReopening()) return "THE SENDER HAS GONE OR CHANGED";
    return error == AVERROR_EXIT ? "TIMED OUT" : LibavErrorText(error);
  }

  void Log(const std::string& reason) const {
    CompanionLog("NetworkSource( %s ) FAIL!! %s", RedactUrls(request.url).c_str(), reason.c_str());
  }

  // libavformat would take any certificate for RTSP, and media over UDP would be in the clear.
  bool RouteThroughTls() {
    constexpr uint16_t DefaultPort = 322;
    const std::optional<net::Url> url = net::ParseUrl(request.url);
    if (!url) return false;
    relay.emplace(url->host, url->port ? url->port : DefaultPort, /*adapter=*/"", LongestRelayPause,
                  net::TcpRelay::Security::Tls);
    const size_t start = scheme.size() + 3, end = std::min(request.url.find_first_of("/?#", start), request.url.size());
    const std::string authority = request.url.substr(start, end - start);
    address = "rtsp://" + authority.substr(0, authority.rfind('@') + 1) + "127.0.0.1:" + std::to_string(relay->Port()) +
              request.url.substr(end);
    return relay->Port() != 0;
  }

  LibavOptions MakeOptions(RtspTransport transport) const {
    LibavOptions options = SecureOptions();
    if (IsRtsp()) options["rtsp_transport"] = TransportName(transport);
    if (IsRtsp() || scheme == "udp" || scheme == "rtp") options["buffer_size"] = SocketBufferBytes;
    if (scheme == "udp") options["overrun_nonfatal"] = "1";
    if ((scheme == "udp" || scheme == "rtp") && !request.adapter.empty()) options["localaddr"] = request.adapter;
    if (scheme == "tcpps") options["listen"] = "1";
    if (scheme == "srt") AddSrtOptions(request.srt, options);
    if (request.connection.isLowLatency) options["max_delay"] = "20000"; // microseconds to wait for a missing datagram
    options["flv_full_metadata"] = "1";                                  // with the codecs
    options["correct_ts_overflow"] = "0"; // libav corrects the first wrap only; the demuxer corrects all
    return options;
  }

  Demuxer::Request MakeRequest(RtspTransport transport) {
    Demuxer::Request wanted = {.url = address,
                               .protocols = IsRtsp() ? RtspProtocols : NetworkProtocols,
                               .options = MakeOptions(transport),
                               .nestedOptions = SecureOptions()};
    if (scheme == "tcpps") wanted.url.replace(0, scheme.size(), "tcp");
    wanted.isInterrupted = [this] {
      return Clock::now() > deadline.load() || (!isLeaving && request.isClosed()) || intake.Poll();
    };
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
    int32_t status = 0, refusal = 0;
    const KnownSecret streamKey(StreamKeyOf(request.url));
    const auto read = [&](std::string_view message) {
      if (const int32_t found = ReadRtspStatus(message)) refusal = found;
      for (const MessageRow& row : rtmpMessages)
        if (scheme.starts_with("rtmp") && message.find(row.words) != message.npos) status = row.status;
      rtpClocks.ReadMessage(message);
    };
    const LibavMessageTap tap(read, IsRtsp() ? LibavMessageTap::Level::All : LibavMessageTap::Level::Errors);
    const Clock::time_point begun = Clock::now();
    intake.BeginCall();
    if (const int error = demuxer.Open(MakeRequest(transport)); error < 0) {
      if (!request.isClosed()) Log(ReasonOf(error));
      if (intake.HasHadTooMuch()) return {.status = network_status::TooMuchData};
      if (scheme == "srt" && Clock::now() - begun < SrtConnectLimit) status = AskForSrtRefusal(request);
      if (std::ranges::count(otherRefusals, error)) status = refusal;
      const auto row = std::ranges::find(statuses, error, &StatusRow::error);
      return {.status = row == std::end(statuses) ? status : row->status};
    }
    deadline = Clock::now() + FormatLimit;
    // A transport stream inside RTP, which has no streams yet at this point, is not meant: it has times of its own.
    isRtp = (IsFormat("rtsp") || IsFormat("sdp") || IsFormat("rtp")) && !demuxer.Streams().empty();
    if (isRtp) rtpClocks.Attach(demuxer.Context());
    if (IsFormat("mpegts") && IsPacedBySender()) codecWatch.emplace(demuxer.Context());
    UpdateStreams();
    return {.isConnected = true};
  }

  void Disconnect() {
    deadline = Clock::now() + GoodbyeLimit;
    isLeaving = true;
    codecWatch.reset();
    demuxer.Close();
    intake.EndConnection();
    rtpClocks = {};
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
  std::string address; // for libav
  std::optional<net::TcpRelay> relay;
  // libav's UDP thread polls the interrupt too.
  std::atomic<Clock::time_point> deadline = NoLimit;
  std::atomic<bool> isLeaving = false;
  IntakeGuard intake;
  bool isRtp = false, mayFallBack = false;
  std::optional<Clock::duration> silenceLimit;
  RtpClocks rtpClocks;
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
