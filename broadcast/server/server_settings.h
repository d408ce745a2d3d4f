// This header lists the protocols that a broadcast server can speak, and what a create export can set.
#pragma once

#include "engine/api/network_sender.h"

#include <string>

namespace orva::broadcast {

enum class ServerType : uint32_t {
  Rtsp = 0,
  Rtmp = 1,
  RtmpPortal = 2,
  Hls = 3,
  RtmpEx = 4,
  RtmpPortalEx = 5,
  MmsPortal = 6,
  TsOverUdp = 7,
  TsOverTcpPassive = 8,
  RtspRawUdp = 10,
  TsOverTcp = 11,
  TsOverHttp = 12,
  WebRtc = 13,
  Ndi = 14,
  TsOverRtp = 15,
  TsOverSrt = 16,
  RtspPortal = 17,
  Sip = 18,
  SrtPortal = 19,
  NdiHx = 20,
};

struct Protocol {
  // The engine addresses a server by its ports and a portal by a URL. Only servers have several sessions.
  enum Role { Server, Portal };
  enum class AudioRule { AsSet, Adts, TransportStream, RawAac, Mp3, Pcm };

  ServerType type;
  Role role;
  NetworkSenderKind kind;
  AudioRule audioRule;

  bool CarriesTransportStream() const { return audioRule == AudioRule::TransportStream; }
  uint32_t AudioFormatFor(uint32_t wanted) const;
  // An encoder makes what AudioFormatFor returns. Packets that the host feeds stay as they are.
  bool CarriesPacketsOf(uint32_t audioFormat) const;
};
const Protocol& ProtocolOf(ServerType type);

// A Text takes a string of the host's, and is empty for null.
struct Text : std::string {
  Text(const char* text = nullptr) : std::string(text ? text : "") {}
  Text(std::string text) : std::string(std::move(text)) {}
};

// Each protocol uses some of these settings.
struct ServerSettings {
  ServerType type;
  uint32_t sessions = 1;
  Text url = {};                    // only portals have one
  Text account = {}, password = {}; // NDI takes them as the name and the group.
  bool hasNdiFlag = false;
  uint32_t port = 0, httpPort = 0;
  Text serverName = {};
  Text folder = {}; // RTMP application, RTSP multicast group or HLS directory
  Text adapter = {};
  bool isLowLatency = false;
  uint32_t timeoutMs = 10000; // how long a connect or a write of a publisher may take
  Text playlistName = {};
  uint32_t segmentMs = 0, playlistSegments = 0;
  TransportStreamPids pids = {};
  uint32_t srtLatencyMs = 0, srtOverheadPercent = 0;
  Text srtPassphrase = {};
  Text playUrl = {};                              // The library only keeps it for the host.
  std::shared_ptr<call::CallLink> call = nullptr; // only a WebRTC or SIP sender has one
};

// The result is the engine's sender with all settings applied. It doesn't run yet, and is negative when there is none.
EngineHandle CreateSender(const ServerSettings& settings, uint32_t number, const std::string& key);

} // namespace orva::broadcast
