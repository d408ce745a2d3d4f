#include "engine/network/source/libav_input.h"

#include "companions/log.h"
#include "companions/net/own_sockets.h"
#include "companions/net/url.h"
#include "companions/redact.h"
#include "engine/api/color_space.h"
#include "engine/libav_log.h"
#include "engine/network/source/intake_guard.h"
#include "engine/network/source/libav_protocol.h"
#include "engine/network/source/transport_frames.h"
#include "engine/source/byte_source.h"
#include "engine/source/demuxer.h"
#include "engine/source/presentation_times.h"

extern "C" {
#include <libavformat/avformat.h>
#include <libavutil/opt.h>
}

#include <algorithm>
#include <map>
#include <numeric>

namespace orva::source {
namespace {

using namespace std::chrono_literals;

constexpr auto NoLimit = Clock::time_point::max();

// None of these reaches a local file, whatever a playlist, an SDP or a redirection names. MMS is left out: a malformed
// header from the server crashes libav.
constexpr char NetworkProtocols[] = "tcp,tls,http,https,httpproxy,crypto,rtmp,rtmps,rtmpt,rtmpts,ffrtmphttp";

struct StatusRow {
  int error;
  int32_t status;
};
constexpr StatusRow statuses[] = {{AVERROR_HTTP_UNAUTHORIZED, network_status::Unauthorized},
                                  {AVERROR_HTTP_FORBIDDEN, network_status::Forbidden},
                                  {AVERROR_HTTP_NOT_FOUND, network_status::NotFound}};

// The protocol ends where libav sees its end, which would also open "tcp:host:port". There is no "tls": if what comes
// has no format, libav 5.1 frees its context first, and polls the interrupt when it then says goodbye.
bool IsAllowed(std::string_view url, NetworkKind kind) {
  constexpr std::string_view Protocols[] = {"tcp",   "tcpps", "udp",   "srt",   "http",
                                            "https", "rtmp",  "rtmps", "rtmpt", "rtmpts"};
  const size_t end = url.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789");
  const bool hasProtocol = end != url.npos && (url[end] == ':' || url[end] == '+');
  const std::string_view protocol = hasProtocol ? url.substr(0, end) : "file";
  if (protocol == "file") return kind == NetworkKind::AnyUrl;
  return protocol == SchemeOf(url) && std::ranges::count(Protocols, protocol);
}

// The frames of another codec look so, too. libavformat 5.1 keeps the first codec of a PID for good.
bool LacksBeginning(const StreamInfo& stream, const SourcePacket& packet) {
  return (stream.code == color::H264 || stream.code == color::H265) && !HasFirstSlice(*stream.code, packet.Data());
}

// The fragments of a stream have similar lengths. So the video need not wait for long if the audio has stopped.
class Runs {
 public:
  void Add(int nextStream, int64_t time) {
    if (nextStream != stream) {
      const Ticks length(end - start);
      if (stream >= 0 && length < LongestRunOfAll) longest = std::max(longest.value_or(length), length);
      stream = nextStream;
      start = time;
    }
    end = time;
  }
  Ticks Longest() const {
    constexpr Ticks Margin = 500ms;
    return longest ? std::min(2 * *longest + Margin, LongestRunOfAll) : LongestRunOfAll;
  }

 private:
  int stream = -1;
  int64_t start = 0, end = 0;
  std::optional<Ticks> longest;
};

class LibavInput : public NetworkInput {
 public:
  LibavInput(const InputRequest& request, std::shared_ptr<ByteSource> bytes, const char* format)
      : request(request), protocol(LibavProtocol::Of(this->request)), bytes(std::move(bytes)), format(format) {}
  ~LibavInput() override { Disconnect(); }

  ConnectResult Open() override {
    if (!IsAllowed(request.url, request.kind)) { // no attempt would ever succeed
      Log("THIS PROTOCOL IS NOT SUPPORTED");
      return {.status = network_status::NotSupported};
    }
    return Connect();
  }

  const std::vector<StreamInfo>& Streams() const override { return demuxer.Streams(); }

  // libav stops loading a variant of an adaptive stream when all that it has is unwanted.
  void SetWanted(int stream, bool isWanted) override {
    if (IsAdaptive()) demuxer.SetWanted(stream, isWanted);
  }

  void SetEstablished() override {
    deadline = NoLimit;
    isOverdue = false;
    silenceLimit = bytes && IsLive() ? TcpSilenceLimit : protocol->SilenceLimit();
  }

  bool Read(InputPacket& packet) override {
    if (protocol->IsOutdated() || hasLongList) return false;
    if (silenceLimit) deadline = Clock::now() + *silenceLimit;
    intake.BeginCall();
    const Clock::time_point begun = Clock::now();
    int error = demuxer.Read(packet);
    while (error >= 0 && !AdmitOnce(packet)) error = demuxer.Read(packet);
    if (Clock::now() - begun > LateAfter) packet.arrival = Arrival::Late;
    // An interrupted libav may still return what it has gathered, packet by packet.
    if (error < 0 || intake.HasHadTooMuch() || (bytes && bytes->HasFailed())) {
      const bool isReopened = bytes || protocol->NeedsReopeningAfterSilence();
      hasFallenSilent = isReopened && silenceLimit && isOverdue;
      if (!request.isClosed()) Log(ReasonOf(error));
      return false;
    }
    MarkDamage(packet);
    if (IsLive() && IsBareVideo()) packet.libav->dts = packet.libav->pts = NowInTicks();
    if (IsLiveMp4()) {
      runs.Add(packet.Stream(), packet.Dts());
      hasLongList = HasLongList();
    }
    // After a discontinuity, the times of MP4 segments start at 0 again, and libav marks their packets as hidden.
    if (LongestRun() != Ticks()) packet.libav->flags &= ~AV_PKT_FLAG_DISCARD;
    return true;
  }

  Ticks ProbeTime(Ticks forFormats) const override { return std::max(forFormats, TimeForMoreStreams()); }

  // libav returns what a segment or fragment in MP4 holds in the order of the file: all its video, say, and then all
  // its audio.
  Ticks LongestRun() const override {
    if (IsLiveMp4()) return runs.Longest();
    constexpr uint32_t HighestStreamType = 255; // stands for the codec in a transport stream, in place of a name
    const AVFormatContext& context = demuxer.Context();
    const bool isMp4 = std::any_of(context.streams, context.streams + context.nb_streams,
                                   [](const AVStream* each) { return each->codecpar->codec_tag > HighestStreamType; });
    return IsAdaptive() && isMp4 ? LongestRunOfAll : Ticks();
  }
  bool NeedsReopening() const override { return protocol->IsOutdated() || hasLongList || hasFallenSilent; }

  bool IsPacedBySender() const override { return IsLive() && !IsLiveMp4() && !StatesDuration(); }
  std::optional<int> Announcement() const override {
    if (!IsFormat("mpegts") || !IsLive()) return std::nullopt;
    const AVFormatContext& context = demuxer.Context();
    return std::accumulate(context.programs, context.programs + context.nb_programs, 0,
                           [](int sum, const AVProgram* program) { return sum + program->pmt_version; });
  }

 private:
  bool IsFormat(std::string_view name) const { return demuxer.Context().iformat->name == name; }
  Ticks TimeForMoreStreams() const {
    if (!(demuxer.Context().ctx_flags & AVFMTCTX_NOHEADER)) return {};
    if (IsFormat("flv") && IsAwaitedInFlv(StreamKind::Video)) return 12s; // servers hold it back until a key frame
    return IsFormat("flv") && IsAwaitedInFlv(StreamKind::Audio) ? 1000ms : 300ms;
  }
  // Such video has no times. Cameras send it over HTTP as one JPEG image after the other, and small computers over TCP.
  bool IsBareVideo() const {
    constexpr std::string_view Formats[] = {"mpjpeg", "mjpeg", "jpeg_pipe", "h264", "hevc"};
    return std::ranges::count(Formats, std::string_view(demuxer.Context().iformat->name)) > 0;
  }
  bool IsAdaptive() const { return IsFormat("hls") || IsFormat("dash"); }
  bool IsLive() const {
    const AVFormatContext& context = demuxer.Context();
    return !IsAdaptive() && (!context.pb || avio_size(context.pb) <= 0);
  }
  // A duration means that the server has a file, even if it doesn't state its size. In FLV, the encoder of a live
  // stream may state one, too.
  bool StatesDuration() const {
    const AVFormatContext& context = demuxer.Context();
    const auto hasDuration = [](const AVStream* stream) { return stream->duration > 0; };
    return (IsFormat("matroska,webm") || IsFormat("avi")) &&
           (context.duration > 0 || std::any_of(context.streams, context.streams + context.nb_streams, hasDuration));
  }
  // libav lists every packet of a live MP4, 200 MB a day. A new connection begins a new list.
  bool HasLongList() const {
    constexpr int MostListed = 4'000'000; // packets, each with 32 bytes
    const AVFormatContext& context = demuxer.Context();
    return std::any_of(context.streams, context.streams + context.nb_streams,
                       [](const AVStream* each) { return avformat_index_get_entries_count(each) > MostListed; });
  }
  // It comes a fragment at a time, and that may hold seconds.
  bool IsLiveMp4() const { return IsFormat("mov,mp4,m4a,3gp,3g2,mj2") && IsLive(); }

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

  // libav loads many segments of a live DASH stream twice.
  bool AdmitOnce(const SourcePacket& packet) {
    constexpr int64_t LongestSegment = 30 * TicksPerSecond;
    if (!IsFormat("dash")) return true;
    int64_t& latest = latestDts.try_emplace(packet.Stream(), NoTime).first->second;
    if (packet.Dts() <= latest && packet.Dts() > latest - LongestSegment) return false;
    latest = packet.Dts();
    return true;
  }

  void MarkDamage(SourcePacket& packet) {
    // TCP loses nothing: what the demuxer misses there is a joint between two streams.
    if (damage.Move(packet))
      protocol->HasDatagrams() ? protocol->NoteLoss() : void(packet.libav->flags &= ~AV_PKT_FLAG_CORRUPT);
    if (IsFormat("mpegts") && LacksBeginning(Streams()[packet.Stream()], packet))
      packet.libav->flags |= AV_PKT_FLAG_CORRUPT;
  }

  std::string ReasonOf(int error) {
    if (intake.HasHadTooMuch()) return "THE SENDER SENDS WITHOUT END";
    if (NeedsReopening()) return "THE SENDER HAS GONE";
    return error == AVERROR_EXIT ? "TIMED OUT" : LibavErrorText(error);
  }

  void Log(const std::string& reason) const {
    CompanionLog("NetworkSource( %s ) FAIL!! %s", RedactUrl(request.url).c_str(), reason.c_str());
  }

  LibavOptions MakeOptions() const {
    LibavOptions options = SecureOptions();
    protocol->AddOptions(options);
    if (request.connection.isLowLatency) options["max_delay"] = "20000"; // microseconds to wait for a missing datagram
    options["flv_full_metadata"] = "1";                                  // with the codecs
    options["correct_ts_overflow"] = "0"; // libav corrects the first wrap only; the demuxer corrects all
    return options;
  }

  Demuxer::Request MakeRequest() {
    ByteSource* const own = bytes ? bytes.get() : protocol->Bytes();
    Demuxer::Request wanted = {.url = protocol->Url(),
                               .io = own ? own->Io() : nullptr,
                               .format = format,
                               .protocols = NetworkProtocols,
                               .options = MakeOptions(),
                               .nestedOptions = SecureOptions(),
                               .derivesTimes = bytes ? avio_size(bytes->Io()) > 0 : SchemeOf(request.url) == "file"};
    const auto local = protocol->IsListener() ? net::ParseUrl(request.url) : std::nullopt;
    wanted.isInterrupted = [this, port = local ? local->port : uint16_t(0)]() mutable {
      if (port && net::KeepPortFromForks(protocol->HasDatagrams() ? SOCK_DGRAM : SOCK_STREAM, port)) port = 0;
      const bool isLate = Clock::now() > deadline;
      if (isLate) isOverdue = true;
      return isLate || (!isLeaving && request.isClosed()) || intake.Poll(demuxer.Io());
    };
    if (own) own->SetInterrupt(wanted.isInterrupted);
    if (request.kind != NetworkKind::AnyUrl || SchemeOf(request.url) != "file") return wanted;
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
    const KnownSecret secret(protocol->Secret());
    deadline = protocol->IsListener() ? NoLimit : Clock::now() + OpenLimit;
    intake.BeginCall();
    if (const int error = demuxer.Open(MakeRequest()); error < 0) {
      if (!bytes && error == AVERROR_INVALIDDATA) ++request.memory->answers;
      if (!request.isClosed()) Log(ReasonOf(error));
      const auto row = std::ranges::find(statuses, error, &StatusRow::error);
      return {.status = row != std::end(statuses) ? row->status : protocol->FindRefusal(error)};
    }
    deadline = Clock::now() + FormatLimit;
    if (IsLive())
      IsFormat("jpeg_pipe") ? FindImages() : demuxer.HoldLittleBack();
    else if (LacksTimes())
      demuxer.Analyze();
    return {.isConnected = true};
  }

  // libav can tell where an image ends only once it has looked into the first one.
  void FindImages() {
    demuxer.Context().probesize = 1;
    demuxer.Analyze();
  }

  // What is stored without times gets them from the order of its frames, which the first ones tell. A program stream
  // has no list of what is in it.
  bool LacksTimes() const {
    const auto isWithout = [&](const StreamInfo& stream) {
      const AVCodecDescriptor* codec = avcodec_descriptor_get(stream.parameters->codec_id);
      return codec && codec->props & AV_CODEC_PROP_REORDER &&
             PresentationTimes::AreMissingIn(demuxer.Context().iformat->name, stream);
    };
    return IsFormat("mpeg") || std::ranges::any_of(demuxer.Streams(), isWithout);
  }

  void Disconnect() {
    deadline = Clock::now() + GoodbyeLimit;
    isLeaving = true;
    demuxer.Close();
    isLeaving = false;
  }

  const InputRequest request;
  const std::unique_ptr<LibavProtocol> protocol; // ends after the connection
  const std::shared_ptr<ByteSource> bytes;
  const char* const format;
  Clock::time_point deadline = NoLimit;
  bool isLeaving = false, isOverdue = false; // the latter: libav has been interrupted at the deadline
  IntakeGuard intake;
  std::optional<Clock::duration> silenceLimit;
  bool hasFallenSilent = false, hasLongList = false;
  Runs runs;
  Demuxer demuxer;
  DamageMarks damage;
  std::map<int, int64_t> latestDts; // by stream, for DASH
};

} // namespace

std::unique_ptr<NetworkInput> MakeLibavInput(const InputRequest& request) {
  return MakeLibavInput(request, nullptr, nullptr);
}

std::unique_ptr<NetworkInput> MakeLibavInput(const InputRequest& request, std::shared_ptr<ByteSource> bytes,
                                             const char* format) {
  return std::make_unique<LibavInput>(request, std::move(bytes), format);
}

} // namespace orva::source
