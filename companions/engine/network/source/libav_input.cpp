#include "companions/engine/network/source/libav_input.h"

#include "companions/engine/libav_log.h"
#include "companions/engine/network/libav_network.h"
#include "companions/engine/network/rtmp/rtmp.h"
#include "companions/engine/network/source/codec_watch.h"
#include "companions/engine/network/source/intake_guard.h"
#include "companions/engine/network/source/srt_refusal.h"
#include "companions/engine/network/srt/srt_library.h"
#include "companions/engine/source/byte_source.h"
#include "companions/engine/source/demuxer.h"
#include "companions/log.h"
#include "companions/net/blocking_tcp.h"
#include "companions/net/encoding.h"
#include "companions/net/url.h"
#include "companions/redact.h"

extern "C" {
#include <libavformat/avformat.h>
#include <libavutil/opt.h>
}

#include <algorithm>
#include <atomic>
#include <set>

namespace orva::source {
namespace {

using namespace std::chrono_literals;

// A listener has no watchdog, and a sender that has lost its power or its cable never closes the connection.
constexpr auto SenderSilenceLimit = 10s;
// libav takes up to 32768 packets of a restarted RTP sender for late ones of the old, and drops them.
constexpr auto RtpSilenceLimit = 2s;
// TCP gets over a shorter stall, and nothing is lost then. After a longer one it would sleep on for as long.
constexpr auto TcpSilenceLimit = 8s;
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

// The protocol ends where libav sees its end, which also opens "udp:host:port".
bool IsAllowed(std::string_view url, NetworkKind kind) {
  const size_t end = url.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789");
  const bool hasProtocol = end != url.npos && (url[end] == ':' || url[end] == '+');
  const std::string_view protocol = hasProtocol ? url.substr(0, end) : "file";
  if (protocol == "file") return kind == NetworkKind::AnyUrl;
  return protocol == "tcpps" || std::ranges::count(net::Split(NetworkProtocols, ','), protocol);
}

void AddSrtOptions(const InputRequest& request, LibavOptions& options) {
  constexpr uint32_t LeastOverhead = 5, MostOverhead = 100;
  const SrtSettings& srt = request.srt;
  const uint64_t latency = srt.latency ? srt.latency : request.memory->srtLatency.load();
  if (latency) options["latency"] = std::to_string(latency * 1000);
  if (srt.overhead) options["oheadbw"] = std::to_string(std::clamp(srt.overhead, LeastOverhead, MostOverhead));
  if (!srt.passphrase.empty()) options["passphrase"] = srt.passphrase;
  options["linger"] = "0";
}

class LibavInput : public NetworkInput {
 public:
  LibavInput(const InputRequest& request, std::shared_ptr<ByteSource> bytes)
      : request(request), scheme(SchemeOf(this->request.url)), bytes(std::move(bytes)) {}
  ~LibavInput() override { Disconnect(); }

  ConnectResult Open() override {
    if (!IsAllowed(request.url, request.kind)) { // no attempt would ever succeed
      Log("THIS PROTOCOL IS NOT SUPPORTED");
      return {.status = network_status::NotSupported};
    }
    if (scheme == "srt") srtCall.emplace();
    return Connect();
  }

  const std::vector<StreamInfo>& Streams() const override { return demuxer.Streams(); }

  // libav stops loading a variant of an adaptive stream when all that it has is unwanted.
  void SetWanted(int stream, bool isWanted) override {
    if (IsAdaptive()) demuxer.SetWanted(stream, isWanted);
  }

  void SetEstablished() override {
    deadline = NoLimit;
    if (scheme == "tcpps") silenceLimit = SenderSilenceLimit;
    if (scheme == "rtp") silenceLimit = RtpSilenceLimit;
    if (IsRtmp() || (bytes && IsPacedBySender())) silenceLimit = TcpSilenceLimit;
  }

  bool Read(SourcePacket& packet) override {
    if (needsLatency) return false;
    if (silenceLimit) deadline = Clock::now() + *silenceLimit;
    intake.BeginCall();
    const Clock::time_point begun = Clock::now();
    const int error = demuxer.Read(packet);
    arrival = Clock::now() - begun > LateAfter ? Arrival::Late : Arrival::InTime;
    // An interrupted libav may still return what it has gathered.
    if (error < 0 || intake.HasHadTooMuch() || (bytes && bytes->HasFailed())) {
      hasFallenSilent = (bytes || IsRtmp()) && silenceLimit && Clock::now() > deadline.load();
      if (!request.isClosed()) Log(ReasonOf(error));
      if (hasFallenSilent && IsRtmp()) AwaitServer();
      return false;
    }
    MarkDamage(packet);
    // After a discontinuity, segments in MP4 count from 0 again, and libav takes them for something to leave out.
    if (HasLongRuns()) packet.libav->flags &= ~AV_PKT_FLAG_DISCARD;
    return true;
  }

  Ticks TimeForMoreStreams() const override {
    if (!(demuxer.Context().ctx_flags & AVFMTCTX_NOHEADER) || isRtp) return {};
    if (IsFormat("flv") && IsAwaitedInFlv(StreamKind::Video)) return 12s; // servers hold it back until a key frame
    return IsFormat("flv") && IsAwaitedInFlv(StreamKind::Audio) ? 1000ms : 300ms;
  }

  // Matroska has none, and libav takes the presentation times for them where it hasn't seen B-frames yet.
  bool HasDecodeTimes(int /*stream*/) const override { return !isRtp && !IsFormat("matroska,webm"); }
  // libav returns what a segment in MP4 holds in the order of the file: all its video, say, and then all its sound.
  bool HasLongRuns() const override {
    constexpr uint32_t HighestStreamType = 255; // stands for the codec in a transport stream, in place of a name
    const AVFormatContext& context = demuxer.Context();
    return IsAdaptive() && std::any_of(context.streams, context.streams + context.nb_streams, [](const AVStream* each) {
             return each->codecpar->codec_tag > HighestStreamType;
           });
  }
  bool IsInterleaved() const override { return !isRtp; } // libav empties the first stream's socket first
  Arrival LatestArrival() const override { return arrival; }
  bool NeedsReopening() const override {
    return needsLatency || scheme == "rtp" || hasFallenSilent || (codecWatch && codecWatch->HasSeenChange());
  }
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

  // libav marks the frame that it returns when it meets the damage, which is in the next one.
  void MarkDamage(SourcePacket& packet) {
    const bool isMarked = packet.libav->flags & AV_PKT_FLAG_CORRUPT;
    const bool isDamaged = isMarked || damaged.contains(packet.Stream());
    isMarked ? void(damaged.insert(packet.Stream())) : void(damaged.erase(packet.Stream()));
    // TCP loses nothing: what the demuxer misses there is a joint between two streams.
    const bool hasDatagrams = scheme == "udp" || scheme == "rtp" || scheme == "srt";
    packet.libav->flags &= ~AV_PKT_FLAG_CORRUPT;
    if (!isDamaged || !hasDatagrams) return;
    packet.libav->flags |= AV_PKT_FLAG_CORRUPT;
    if (scheme == "srt" && !request.srt.latency) NoteLoss();
  }

  // Packets are sent again as long as the latency lasts, which should be a few times the way there and back.
  void NoteLoss() {
    constexpr uint32_t First = 600, Last = 4 * First;
    constexpr int Many = 3;
    constexpr auto Period = 20s, OneLoss = 1s;
    const Clock::time_point now = Clock::now();
    if (now - lastLoss < OneLoss) return;
    losses = now - lastLoss < Period ? losses + 1 : 1;
    lastLoss = now;
    std::atomic<uint32_t>& latency = request.memory->srtLatency;
    if (losses < Many || latency >= Last) return;
    latency = latency ? Last : First;
    needsLatency = true;
  }

  bool IsRtmp() const { return scheme.starts_with("rtmp"); }

  // TCP asks for a server ever less often. One that can be reached again would be missed for seconds.
  void AwaitServer() const {
    constexpr net::Milliseconds Attempt{1000};
    const std::optional<net::Url> url = net::ParseUrl(request.url);
    net::BlockingTcp probe(Attempt, request.isClosed);
    while (url && !request.isClosed()) {
      const Clock::time_point begun = Clock::now();
      const bool isThere = probe.Connect(url->host, network::RtmpPort(*url), /*adapter=*/"");
      if (isThere || Clock::now() - begun < Attempt) return; // it has answered, if only with a refusal
    }
  }

  bool IsListener() const { return scheme == "udp" || scheme == "rtp" || scheme == "tcpps"; }

  std::string ReasonOf(int error) {
    if (intake.HasHadTooMuch()) return "THE SENDER SENDS WITHOUT END";
    if (NeedsReopening()) return "THE SENDER HAS GONE OR CHANGED";
    return error == AVERROR_EXIT ? "TIMED OUT" : LibavErrorText(error);
  }

  void Log(const std::string& reason) const {
    CompanionLog("NetworkSource( %s ) FAIL!! %s", RedactUrls(request.url).c_str(), reason.c_str());
  }

  LibavOptions MakeOptions() const {
    LibavOptions options = SecureOptions();
    if (scheme == "udp" || scheme == "rtp") options["buffer_size"] = SocketBufferBytes;
    if (scheme == "udp") options["overrun_nonfatal"] = "1";
    if ((scheme == "udp" || scheme == "rtp") && !request.adapter.empty()) options["localaddr"] = request.adapter;
    if (scheme == "tcpps") options["listen"] = "1";
    if (scheme == "srt") AddSrtOptions(request, options);
    if (request.connection.isLowLatency) options["max_delay"] = "20000"; // microseconds to wait for a missing datagram
    options["flv_full_metadata"] = "1";                                  // with the codecs
    options["correct_ts_overflow"] = "0"; // libav corrects the first wrap only; the demuxer corrects all
    return options;
  }

  Demuxer::Request MakeRequest() {
    Demuxer::Request wanted = {.url = request.url,
                               .io = bytes ? bytes->Io() : nullptr,
                               .protocols = NetworkProtocols,
                               .options = MakeOptions(),
                               .nestedOptions = SecureOptions()};
    if (scheme == "tcpps") wanted.url.replace(0, scheme.size(), "tcp");
    wanted.isInterrupted = [this] {
      return Clock::now() > deadline.load() || (!isLeaving && request.isClosed()) || intake.Poll();
    };
    if (bytes) bytes->SetInterrupt(wanted.isInterrupted);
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

  ConnectResult Connect() {
    deadline = IsListener() ? NoLimit : Clock::now() + OpenLimit;
    int32_t status = 0;
    const KnownSecret streamKey(StreamKeyOf(request.url));
    const auto read = [&](std::string_view message) {
      for (const MessageRow& row : rtmpMessages)
        if (scheme.starts_with("rtmp") && message.find(row.words) != message.npos) status = row.status;
    };
    const LibavMessageTap tap(read);
    const Clock::time_point begun = Clock::now();
    intake.BeginCall();
    if (const int error = demuxer.Open(MakeRequest()); error < 0) {
      if (!request.isClosed()) Log(ReasonOf(error));
      if (intake.HasHadTooMuch()) return {.status = network_status::TooMuchData};
      if (scheme == "srt" && error != AVERROR_EXIT) status = AskForSrtRefusal(request, Clock::now() - begun);
      const auto row = std::ranges::find(statuses, error, &StatusRow::error);
      return {.status = row == std::end(statuses) ? status : row->status};
    }
    deadline = Clock::now() + FormatLimit;
    // A transport stream inside RTP, which has no streams yet at this point, is not meant: it has times of its own.
    isRtp = (IsFormat("sdp") || IsFormat("rtp")) && !demuxer.Streams().empty();
    if (IsFormat("mpegts") && IsPacedBySender()) codecWatch.emplace(demuxer.Context());
    return {.isConnected = true};
  }

  void Disconnect() {
    deadline = Clock::now() + GoodbyeLimit;
    isLeaving = true;
    codecWatch.reset();
    demuxer.Close();
    intake.EndConnection();
    isLeaving = false;
  }

  const InputRequest request;
  const std::string_view scheme;
  const std::shared_ptr<ByteSource> bytes;
  std::optional<network::SrtCall> srtCall; // ends after the connection
  // libav's UDP thread polls the interrupt too.
  std::atomic<Clock::time_point> deadline = NoLimit;
  std::atomic<bool> isLeaving = false;
  IntakeGuard intake;
  bool isRtp = false;
  std::optional<Clock::duration> silenceLimit;
  bool hasFallenSilent = false;
  Arrival arrival = Arrival::InTime;
  Demuxer demuxer;
  std::optional<CodecWatch> codecWatch;
  std::set<int> damaged; // the streams whose last packet was marked
  int losses = 0;
  Clock::time_point lastLoss = {};
  bool needsLatency = false;
};

} // namespace

std::unique_ptr<NetworkInput> MakeLibavInput(const InputRequest& request) { return MakeLibavInput(request, nullptr); }

std::unique_ptr<NetworkInput> MakeLibavInput(const InputRequest& request, std::shared_ptr<ByteSource> bytes) {
  return std::make_unique<LibavInput>(request, std::move(bytes));
}

} // namespace orva::source
