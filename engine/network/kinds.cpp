/*
 * Holds the table of protocols and decides by it whether a sender can do what is asked.
 * FindSenderKind finds the row, which the other checks take: TakesUrl looks at the URL, and
 * CanServe at the settings and then at each session with its tracks. Both log the reason when they
 * refuse. They change no state of their own, so a new protocol needs little more than a row whose
 * bits and schemes are right.
 */
#include "companions/log.h"
#include "companions/net/encoding.h"
#include "engine/network/call/call_sender.h"
#include "engine/network/hls/hls_writer.h"
#include "engine/network/mms/mms_publisher.h"
#include "engine/network/ndi/ndi_sender.h"
#include "engine/network/rtmp/rtmp.h"
#include "engine/network/rtsp/rtsp.h"
#include "engine/network/srt/srt_senders.h"
#include "engine/network/ts/ts_senders.h"

#include <algorithm>
#include <set>

namespace orva::network {
namespace {

using enum NetworkSenderKind;
constexpr uint32_t None = 0, Login = SenderKind::ChecksLogin, Key = SenderKind::Encrypts;

// clang-format off
constexpr SenderKind kinds[] = {
  {Rtsp,             "RTSP server",         nullptr,      Rtp, Login, CreateRtspServer},
  {RtspRawUdp,       "raw UDP RTSP server", nullptr,      Ts,  Login, CreateRawUdpRtspServer},
  {Rtmp,             "RTMP server",         nullptr,      Flv, Login, CreateRtmpServer},
  {Hls,              "HLS server",          nullptr,      Ts,  SenderKind::IgnoresLogin | Key, CreateHlsWriter},
  {WebRtc,           "WebRTC sender",       nullptr,      Rtp, None,  CreateWebRtcSender},
  {Sip,              "SIP sender",          nullptr,      Rtp, None,  CreateSipSender},
  {RtmpPublisher,    "RTMP publisher",      "rtmp,rtmps", Flv, Login, CreateRtmpPublisher},
  {RtspPublisher,    "RTSP publisher",      "rtsp",       Rtp, Login, CreateRtspPublisher},
  {MmsPublisher,     "MMS publisher",       "http,mms",   Asf, Login, CreateMmsPublisher},
  {TsOverUdp,        "TS over UDP",         "udp",        Ts,  None,  CreateTsOverUdp},
  {TsOverRtp,        "TS over RTP",         "rtp,udp",    Ts,  None,  CreateTsOverRtp},
  {TsOverTcpPassive, "TS over passive TCP", "tcp,tcpps",  Ts,  None,  CreateTsOverPassiveTcp},
  {TsOverTcp,        "TS over TCP",         "tcp",        Ts,  None,  CreateTsOverTcp},
  {TsOverHttp,       "TS over HTTP",        "http",       Ts,  Login, CreateTsOverHttp},
  {SrtListener,      "SRT listener",        "srt",        Ts,  Key,   CreateSrtListener},
  {SrtCaller,        "SRT caller",          "srt",        Ts,  Key,   CreateSrtCaller},
  {Ndi,              "NDI",                 nullptr,      NdiRaw,        SenderKind::IgnoresLogin, CreateNdiSender},
  {NdiHx,            "NDI HX",              nullptr,      NdiCompressed, SenderKind::IgnoresLogin, CreateNdiHxSender},
};
// clang-format on

bool IsValid(const Track& track) {
  if (track.isVideo) return track.width && track.height;
  // A header that begins with a zero byte counts as none, so this sample rate and channel count
  // are refused.
  if (track.Is(AV_CODEC_ID_AAC)) return MakeAacHeader(track.sampleRate, track.channels)[0] != 0;
  const uint32_t bitsPerSample = track.codec->code == audio::Pcm ? track.bitsPerSample : 16; // others don't state it
  return track.channels >= 1 && track.channels <= 16 && PcmFormat{1, bitsPerSample, track.sampleRate}.IsValid();
}

// Returns null when nothing stands in the way.
const char* FindObstacle(const SenderKind& kind, const Session& session) {
  for (const Track& track : session.tracks) {
    // A codec has one bit for each carriage that can hold it. The test for null has to come before
    // IsValid, which reads the codec of audio tracks.
    if (!track.codec || !(track.codec->carriages & kind.carriage))
      return track.isVideo ? "the protocol can't carry this video codec" : "the protocol can't carry this audio codec";
    if (!IsValid(track)) return track.isVideo ? "the video format is invalid" : "the audio format is invalid";
  }
  // With video two tracks are allowed, without it one. Video with two audio tracks makes 3 > 2 and
  // is refused, as are two audio tracks alone, 2 > 1.
  if (kind.carriage == Flv && session.tracks.size() > 1u + session.HasVideo())
    return "the protocol has one audio track";
  return nullptr;
}

// A setting that the protocol can't honour is refused rather than dropped silently, unless the row
// has IgnoresLogin. So the HLS row accepts both a key and an account, and "TS over UDP" neither.
const char* FindObstacle(const SenderKind& kind, const SenderSettings& settings) {
  if (!settings.key.empty() && !(kind.protection & Key)) return "a key is set, but the protocol can't encrypt";
  if (settings.HasLogin() && !(kind.protection & (Login | SenderKind::IgnoresLogin)))
    return "an account is set, but the protocol has no login";
  return nullptr;
}

} // namespace

net::Endpoint SenderSettings::ListeningEndpoint() const {
  const bool isAny = url.host.empty() || url.host == "0.0.0.0";
  // A host that AdapterAddress can't resolve is used as it stands.
  return {isAny ? adapter : net::AdapterAddress(url.host).value_or(url.host), url.port};
}

const SenderKind* FindSenderKind(NetworkSenderKind kind) {
  const auto row = std::ranges::find(kinds, kind, &SenderKind::kind);
  // The row is in a constant table, so the pointer stays valid and nobody frees it. It is null for
  // a kind without a row.
  return row == std::end(kinds) ? nullptr : row;
}

bool TakesUrl(const SenderKind& kind, const net::Url& url) {
  if (!kind.schemes) return true;
  const bool isOwnScheme = std::ranges::count(net::Split(kind.schemes, ','), url.scheme) != 0;
  // Only the Ts carriage insists on a port. "TS over HTTP" refuses an "http" URL whose port is 0,
  // while "MMS publisher" takes it.
  if (isOwnScheme && (kind.carriage != Ts || url.port)) return true;
  CompanionLog("[NETWORK] %s: the URL %s", kind.name, isOwnScheme ? "has no port" : "is not one of this protocol");
  return false;
}

bool CanServe(const SenderKind& kind, const SenderSettings& settings, const std::deque<Session>& sessions) {
  if (const char* obstacle = FindObstacle(kind, settings)) {
    CompanionLog("[NETWORK] %s: %s", kind.name, obstacle);
    return false;
  }
  // Kinds with a URL need a session from the start. Those without schemes, such as the RTSP
  // server, may begin with none.
  if (kind.schemes && sessions.empty()) {
    CompanionLog("[NETWORK] %s: the session has no format", kind.name);
    return false;
  }
  std::set<std::string> names;
  for (const Session& session : sessions) {
    // Names must be unique among the sessions. The second of two equal ones is refused before its
    // tracks are looked at.
    const char* obstacle = names.insert(session.name).second ? FindObstacle(kind, session) : "its name is taken";
    if (obstacle) {
      CompanionLog("[NETWORK] %s, session %u: %s", kind.name, session.number, obstacle);
      return false;
    }
  }
  return true;
}

} // namespace orva::network
