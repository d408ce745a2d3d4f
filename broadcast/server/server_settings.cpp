/*
 * Turns the settings of a server into a configured sender of the engine. A table gives each server
 * type its role, its kind of sender and its audio rule, and later decisions read that row instead
 * of testing the type. CreateSender is the way in for a start: it names and creates the component,
 * then makes the settings that the role and the protocol need. The audio functions tell which
 * format is sent for the one that was set, and whether the two agree.
 */
#include "broadcast/server/server_settings.h"

#include "engine/component_names.h"

#include <algorithm>

namespace orva::broadcast {
namespace {

using Kind = NetworkSenderKind;
using Rule = Protocol::AudioRule;

// Types may share a kind of sender: Rtmp and RtmpEx differ only in the audio rule, and so do
// RtmpPortal and RtmpPortalEx. ProtocolOf dereferences the row it finds without a test, so a new
// type needs a row here.
constexpr Protocol protocols[] = {
    {ServerType::Rtsp, Protocol::Server, Kind::Rtsp, Rule::AsSet},
    {ServerType::RtspRawUdp, Protocol::Server, Kind::RtspRawUdp, Rule::TransportStream},
    {ServerType::Rtmp, Protocol::Server, Kind::Rtmp, Rule::Adts},
    {ServerType::RtmpEx, Protocol::Server, Kind::Rtmp, Rule::RawAac},
    {ServerType::Hls, Protocol::Server, Kind::Hls, Rule::Adts},
    {ServerType::RtmpPortal, Protocol::Portal, Kind::RtmpPublisher, Rule::Adts},
    {ServerType::RtmpPortalEx, Protocol::Portal, Kind::RtmpPublisher, Rule::RawAac},
    {ServerType::RtspPortal, Protocol::Portal, Kind::RtspPublisher, Rule::AsSet},
    {ServerType::MmsPortal, Protocol::Portal, Kind::MmsPublisher, Rule::Mp3},
    {ServerType::TsOverUdp, Protocol::Portal, Kind::TsOverUdp, Rule::TransportStream},
    {ServerType::TsOverRtp, Protocol::Portal, Kind::TsOverRtp, Rule::TransportStream},
    {ServerType::TsOverTcpPassive, Protocol::Portal, Kind::TsOverTcpPassive, Rule::TransportStream},
    {ServerType::TsOverTcp, Protocol::Portal, Kind::TsOverTcp, Rule::TransportStream},
    {ServerType::TsOverHttp, Protocol::Portal, Kind::TsOverHttp, Rule::TransportStream},
    {ServerType::TsOverSrt, Protocol::Portal, Kind::SrtListener, Rule::TransportStream},
    {ServerType::SrtPortal, Protocol::Portal, Kind::SrtCaller, Rule::TransportStream},
    {ServerType::WebRtc, Protocol::Server, Kind::WebRtc, Rule::Pcm},
    {ServerType::Sip, Protocol::Server, Kind::Sip, Rule::AsSet},
    {ServerType::Ndi, Protocol::Server, Kind::Ndi, Rule::Pcm},
    {ServerType::NdiHx, Protocol::Server, Kind::NdiHx, Rule::Pcm},
};

// The pointer leads into `text`, so the string has to outlive its use.
const char* OrNull(const std::string& text) { return text.empty() ? nullptr : text.c_str(); }

// The login is not put into the name, because a password could not be told from the URL there.
std::string ComponentName(const ServerSettings& settings) {
  if (ProtocolOf(settings.type).role == Protocol::Portal) return NetworkPortalName{settings.url}.Text();
  return NetworkServerName{settings.sessions}.Text();
}

void ConfigureServer(EngineHandle sender, const ServerSettings& settings) {
  constexpr uint32_t SessionTimeoutSeconds = 60;
  LUMSDK_NETWORK_SET_SERVER_NAME(sender, settings.serverName.c_str());
  LUMSDK_NETWORK_SET_STREAMING_FOLDER(
      sender, {OrNull(settings.folder), OrNull(settings.playlistName), settings.segmentMs, settings.playlistSegments});
  // uint16_t keeps the low 16 bits, so 70000 would arrive as 4464. Both ports have to be in range
  // before they get here.
  LUMSDK_NETWORK_SET_STREAMING_PORT(sender, uint16_t(settings.port), SessionTimeoutSeconds,
                                    uint16_t(settings.httpPort));
}

} // namespace

const Protocol& ProtocolOf(ServerType type) { return *std::ranges::find(protocols, type, &Protocol::type); }

// With the TransportStream rule, Mp2 stays Mp2 and Pcm becomes AacAdts. AsSet leaves the switch
// and returns the wanted format, while the other rules ignore it.
uint32_t Protocol::AudioFormatFor(uint32_t wanted) const {
  switch (audioRule) {
    case AudioRule::AsSet:
      break;
    case AudioRule::Adts:
      return audio::AacAdts;
    case AudioRule::TransportStream:
      return wanted == audio::Mp2 || wanted == audio::Mp3 || wanted == audio::Ac3 ? wanted : audio::AacAdts;
    case AudioRule::RawAac:
      return audio::Aac;
    case AudioRule::Mp3:
      return audio::Mp3;
    case AudioRule::Pcm:
      return audio::Pcm;
  }
  return wanted;
}

// Both forms of AAC are taken everywhere. PCM is no codec of packets: a host that has set it leaves the choice to the
// protocol, and a protocol that takes PCM is fed with it, whatever was set.
bool Protocol::CarriesPacketsOf(uint32_t audioFormat) const {
  // An Adts protocol that is set to Aac sends AacAdts, which the test for two forms of AAC lets
  // pass. Set to Mp3 it sends AacAdts too, but then no test holds and the result is false.
  const uint32_t sent = AudioFormatFor(audioFormat);
  const auto isAac = [](uint32_t format) { return format == audio::Aac || format == audio::AacAdts; };
  return sent == audioFormat || (isAac(sent) && isAac(audioFormat)) || audioFormat == audio::Pcm || sent == audio::Pcm;
}

EngineHandle CreateSender(const ServerSettings& settings, uint32_t number, const std::string& key) {
  const Protocol& protocol = ProtocolOf(settings.type);
  const NetworkSenderRecord record = {.kind = protocol.kind,
                                      .timeoutMs = settings.timeoutMs,
                                      .adapter = OrNull(settings.adapter),
                                      .srtLatencyMs = settings.srtLatencyMs,
                                      .srtOverheadPercent = settings.srtOverheadPercent,
                                      .srtPassphrase = OrNull(settings.srtPassphrase),
                                      .call = settings.call};
  const EngineHandle sender = LUMSDK_CREATE(ComponentName(settings).c_str(), number, record);
  // A negative handle means that the engine made no sender. It is returned before any setting is
  // tried, and OpenRun turns it into a status.
  if (sender < 0) return sender;
  if (protocol.role == Protocol::Server) ConfigureServer(sender, settings);
  if (protocol.CarriesTransportStream()) LUMSDK_NETWORK_SET_PID(sender, settings.pids);
  LUMSDK_NETWORK_SET_USER_ACCOUNT(sender, settings.account.c_str(), settings.password.c_str());
  if (!settings.adapter.empty()) LUMSDK_NETWORK_SET_STREAMING_ADAPTER(sender, settings.adapter.c_str());
  if (!key.empty()) LUMSDK_NETWORK_SET_ENCRYPT_KEY(sender, key.c_str());
  return sender;
}

} // namespace orva::broadcast
