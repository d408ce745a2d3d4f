// The engine's network senders are servers that viewers connect to, and publishers that connect to a server.
//
// Create one, describe its sessions and settings in any order, call LUMSDK_RUN, feed it, LUMSDK_STOP, LUMSDK_DESTROY.
// Settings take effect at the run. The run is refused, with a log line, when a port or address can't be had, when a
// codec doesn't fit the protocol, when a key or an account is set that the protocol can't enforce, and when a
// publisher's first connection fails (it blocks for that, up to the time-out). A publisher that loses its server later
// reconnects.
#pragma once

#include "engine/api/handles.h"

#include <memory>

namespace orva {

namespace call {
class CallLink;
}

enum class NetworkSenderKind : uint32_t {
  // These have a NetworkServerName.
  Rtsp = 10,
  RtspRawUdp = 33, // RTSP control, a transport stream as its one medium
  Ndi = 46,        // raw frames in the library's form: without padding, and packed RGB blue first and bottom-up
  NdiHx = 56,
  Rtmp = 14,
  Hls = 13,
  WebRtc = 44, // these two send to a call, and only the first audio track of a session
  Sip = 52,
  // These have a NetworkPortalName, and one session.
  RtmpPublisher = 15,
  RtspPublisher = 50,
  MmsPublisher = 17,
  TsOverUdp = 30,
  TsOverRtp = 34,
  TsOverTcpPassive = 21, // connects to the URL, and keeps trying from the start until somebody listens there
  TsOverTcp = 31,        // these three listen on the URL's address and port
  TsOverHttp = 32,
  SrtListener = 48,
  SrtCaller = 58,
};

struct NetworkSenderRecord { // texts may be null
  NetworkSenderKind kind = NetworkSenderKind::Rtsp;
  uint32_t timeoutMs = 0; // of a publisher's connects and writes; 0 = 10 s
  const char* adapter = nullptr;
  uint32_t srtLatencyMs = 0, srtOverheadPercent = 0; // 0 = SRT's defaults; the overhead is 5..100
  const char* srtPassphrase = nullptr;               // 10..79 characters; an encryption key takes its place
  std::shared_ptr<call::CallLink> call = nullptr;
};
// Any number of senders may have the same index. The name is never logged.
EngineHandle LUMSDK_CREATE(const char* name, uint32_t index, const NetworkSenderRecord& record);

// Through these callbacks RTSP and NDI clients ask something of the host. All may be null. They come one at a time on a
// thread of their own, so a slow one holds up no stream, and none after stop or destroy has returned. Both may be
// called inside them.
struct NetworkServerCallbacks {
  int (*setProperty)(uint32_t session, const char* name, const char* value, void* context) = nullptr;
  // The text is copied at once, up to MaxNetworkPropertyBytes - 1 characters. Null means that there is no such
  // property.
  const char* (*getProperty)(uint32_t session, const char* name, void* context) = nullptr;
  int (*ptz)(uint32_t session, uint32_t command, double pan, double tilt, double zoom, void* context) = nullptr;
  // The format is always PCM: audio::Pcm, 1 channel, 16 bits, 8000 Hz. `client` numbers the talkers; `time` counts from
  // each one's first block.
  int (*backChannel)(uint32_t session, uint32_t client, uint32_t audioFormat, uint32_t channels, uint32_t bitsPerSample,
                     uint32_t sampleRate, double time, uint8_t* data, uint32_t length, void* context) = nullptr;
  void* context = nullptr;
};
inline constexpr uint32_t MaxNetworkPropertyBytes = 65536;
bool LUMSDK_NETWORK_SET_CALLBACK(EngineHandle handle, const NetworkServerCallbacks& callbacks);

// ---- Settings. A null text is an empty one.

bool LUMSDK_NETWORK_SET_SERVER_NAME(EngineHandle handle, const char* name);
// An account asks for a login even with an empty password. HLS ignores this call. For NDI they are no login, but the
// sender's name and group.
bool LUMSDK_NETWORK_SET_USER_ACCOUNT(EngineHandle handle, const char* account, const char* password);
bool LUMSDK_NETWORK_SET_STREAMING_ADAPTER(EngineHandle handle, const char* adapter); // an address or a name ("eth0")
struct StreamingFolder {
  // For HLS this is the directory, and for RTSP the multicast group. For RTMP it is the application, which is else the
  // server name, or else "live".
  const char* location = nullptr;
  // The playlist of HLS is "<baseName>.m3u8"; with several sessions it is "<baseName>_<session name or number>.m3u8".
  const char* baseName = nullptr;
  uint32_t segmentMs = 0;        // HLS: a segment ends at the first key frame after this; 0 = 1000
  uint32_t playlistSegments = 0; // HLS; 0 = 3
};
bool LUMSDK_NETWORK_SET_STREAMING_FOLDER(EngineHandle handle, const StreamingFolder& folder);
// The HTTP port (0 = none) tunnels RTSP, or serves an RTMP server's streams as HTTP-FLV under the same path, with or
// without ".flv". Ports are opened by the run.
bool LUMSDK_NETWORK_SET_STREAMING_PORT(EngineHandle handle, uint16_t port, uint32_t sessionTimeoutSeconds,
                                       uint16_t httpPort);
bool LUMSDK_NETWORK_SET_ENCRYPT_KEY(EngineHandle handle, const char* key); // SRT's passphrase
// Further audio tracks count up from `audio`. An identifier that is taken or reserved is replaced, with a log line.
struct TransportStreamPids {
  uint32_t programMap = 4096, video = 256, audio = 257;
};
bool LUMSDK_NETWORK_SET_PID(EngineHandle handle, const TransportStreamPids& pids);

// ---- Sessions. One that has no format is not served, and its packets are ignored.

// The name is the last part of the session's address, which is else the session's number.
bool LUMSDK_NETWORK_SET_SESSION_NAME(EngineHandle handle, uint32_t session, const char* name);
struct NetworkDelivery {
  uint16_t multicastPort = 6790; // the first of the server; each track takes two
  bool isLowLatency = false;     // viewers start at the next key frame, which is asked for, and may fall behind less
};
bool LUMSDK_NETWORK_SET_VIDEO_STREAM_FORMAT(EngineHandle handle, uint32_t session, uint32_t fourCc, uint32_t width,
                                            uint32_t height, double frameRate, uint32_t bitRate,
                                            NetworkDelivery delivery);
// Each call adds a track. Channels and rate are those of the PCM; codecs that have their own keep them.
bool LUMSDK_NETWORK_SET_AUDIO_STREAM_FORMAT(EngineHandle handle, uint32_t session, uint32_t audioFormat,
                                            uint32_t channels, uint32_t bitsPerSample, uint32_t sampleRate,
                                            NetworkDelivery delivery);

// Both copy the packet and never block. Before the run they drop it and succeed. They fail while a publisher has no
// server, or a playlist can't be written. Times may have any origin, and may jump.
bool LUMSDK_NETWORK_SET_VIDEO_STREAM_BUFFER_EX(EngineHandle handle, uint32_t session, const uint8_t* data,
                                               uint32_t length, const uint8_t* sideData, uint32_t sideDataLength,
                                               bool isKeyFrame, int64_t pts, int64_t dts);
bool LUMSDK_NETWORK_SET_AUDIO_STREAM_BUFFER_EX(EngineHandle handle, uint32_t session, uint32_t track,
                                               const uint8_t* data, uint32_t length, int64_t time);

// Returns true, once, when a viewer or the peer of a call needs the session's next frame to be a key frame.
bool LUMSDK_NETWORK_TAKE_KEY_FRAME_REQUEST(EngineHandle handle, uint32_t session);

// These two count over all viewers: the bits sent in the last second, and the packets dropped since the run. Both
// results are 0 when the call fails.
bool LUMSDK_NETWORK_GET_VIDEO_STREAM_STATISTICS(EngineHandle handle, uint32_t session, uint32_t* bitRate,
                                                uint32_t* droppedPackets);
bool LUMSDK_NETWORK_GET_AUDIO_STREAM_STATISTICS(EngineHandle handle, uint32_t session, uint32_t* bitRate,
                                                uint32_t* droppedPackets);

} // namespace orva
