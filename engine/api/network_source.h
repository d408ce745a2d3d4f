// The network source receives one URL, and has sixteen outputs ("streams"), each with a video and an audio stream of
// the sender, decoders, a window and a sound card. Its calls come in this order:
//
//   create -> LUMSDK_NETWORK_CONNECT_STREAMING_SERVER, until it succeeds -> LUMSDK_GET_FORMAT -> LUMSDK_RUN -> destroy
//
// The calls of display.h work at any time. Stop and destroy end a connect call that waits on another thread.
#pragma once

#include "engine/api/handles.h"
#include "engine/api/media_types.h"

#include <atomic>
#include <memory>
#include <span>
#include <string>

namespace orva {

namespace call {
class CallLink;
}

inline constexpr uint32_t NetworkOutputs = 16;
inline constexpr int32_t NoStreamId = -1;
inline constexpr int32_t AllPrograms = -1; // in place of the program of a stream that goes with each

enum class NetworkKind {
  Default, // RTSP and all that has no kind of its own
  AnyUrl,  // the only kind that also opens local files, such as an SDP or a playlist
  Rtmp,
  TransportStream,
  Srt,
  TcpListener, // waits for a sender, and for the next one when it has gone
  WebRtc,      // these two wait for a call, and for the next one when it has ended
  Sip,
  Ndi,
  NdiHx
};

namespace network_status {
inline constexpr int32_t Unauthorized = 401, Forbidden = 403, NotFound = 404, TooMuchData = 413, NotSupported = 501;
inline constexpr int32_t NotConnected = -10057; // the connection has ended
} // namespace network_status

// This is the format of one output. The values of a medium that it lacks are 0.
struct NetworkFormat {
  uint32_t videoCodec = 0; // FourCC; 0 also for a codec that has none, which is decoded but cannot be recorded
  // For raw video `videoCodec` is the sender's color space, and packets and frames are the same: without padding, and
  // packed RGB blue first and bottom-up, whichever of its codes is named.
  bool isRaw = false;
  uint32_t width = 0, height = 0;
  double frameRate = 0;
  uint32_t audioFormat = audio::Pcm; // audio in a codec that has no number is delivered as PCM
  bool isAudioDecoded = false;       // it is such PCM, and the sender's codec loses detail
  PcmFormat pcm;

  uint32_t ColorSpace() const; // of the frames
  bool operator==(const NetworkFormat&) const = default;
};

// This describes one of the sender's elementary streams.
struct MediaInfo {
  enum class Type { Video, Audio } type = Type::Video;
  int32_t streamId = 0, programId = 0;
  const char *codec = "", *pixelFormat = "", *sampleFormat = ""; // for the log
  NetworkFormat format;
};

// Times are ticks. They begin at the steady clock's time of the first packet, and do not follow jumps of the sender's.
struct ReceivedPacket {
  uint32_t stream = 0;
  std::span<const uint8_t> data;
  bool isKeyFrame = false;
  int64_t pts = 0, dts = 0;
};

struct ReceivedFrame {
  uint32_t stream = 0;
  bool isRightEye = false; // a 3D source delivers the left eye, then the right
  int64_t time = 0;
  std::span<uint8_t> pixels; // in the size that was reported last; what is written here is shown
  double pixelAspect = 1;    // width by height; television changes it without another size
};

// The receiver decides what becomes of a packet. After Off, the decoder starts over with the next key frame that it
// gets.
enum class PacketUse { Decode, Skip, Off };

// Packets are valid during the call. Decoded buffers stay intact until the next call for their output, medium and eye
// has returned, or OnConnectionLost has, or the source is stopped.
class NetworkReceiver {
 public:
  virtual ~NetworkReceiver() = default;

  // ---- On the source's reader thread
  // This comes before the connect call returns, and again when a stream joins. Output 0 takes the first video stream
  // and the first audio stream that goes with it, unless LUMSDK_NETWORK_SET_OUTPUT_STREAMS chooses others, now or at
  // any time.
  virtual void OnMediaInfo(std::span<const MediaInfo> streams) = 0;
  virtual void OnFormatChange(uint32_t stream,
                              const NetworkFormat& format) = 0; // all earlier frames have been delivered
  virtual void OnConnectionLost() = 0;
  // Video begins with a key frame.
  virtual PacketUse OnVideoPacket(const ReceivedPacket& packet) = 0;
  virtual PacketUse OnAudioPacket(const ReceivedPacket& packet) = 0;
  // This brings a frame's side data after its packet, and for output 0 also the packets of the sender's data streams.
  virtual void OnVideoMetadata(uint32_t stream, int64_t time, std::span<const uint8_t> data) = 0;

  // ---- On a thread for each output and medium. They return whether to show or play.
  virtual bool OnVideoFrame(const ReceivedFrame& frame) = 0;
  virtual bool OnAudioSamples(uint32_t stream, int64_t time, std::span<uint8_t> pcm) = 0;
};

struct SrtSettings {
  uint32_t latency = 0, overhead = 0; // milliseconds and percent; 0: libsrt's default
  std::string passphrase = {};
};

// What the sources that take each other's place after a failure have learned about their stream.
struct NetworkMemory {
  std::atomic<uint32_t> srtLatency = 0;    // milliseconds, where the losses go on with libsrt's default; 0: they don't
  std::atomic<int64_t> newestSegment = -1; // number of the latest one of a live playlist that has come
  std::atomic<uint32_t> answers = 0;       // of its server, with a stream or without one
};

struct NetworkSourceRecord {
  NetworkKind kind = NetworkKind::Default;
  std::shared_ptr<NetworkReceiver> receiver;
  SourceWindow window = {}, secondWindow = {}; // of output 0; the second is a 3D source's right eye
  uint32_t videoDelay = 0, audioDelay = 0;     // milliseconds from a packet's arrival to its decoding
  bool takesSecondSession = false;             // of an NDI HX sender, if it has one
  bool deliversMetadata = false;               // false: side data stays inside the packets
  SrtSettings srt = {};
  std::shared_ptr<call::CallLink> call = nullptr;
  std::shared_ptr<NetworkMemory> memory = std::make_shared<NetworkMemory>();
};

// The name is a NetworkSourceName.
EngineHandle LUMSDK_CREATE(const char* name, uint32_t index, const NetworkSourceRecord& record);

enum class RtspTransport : uint32_t { UdpThenTcp, Tcp, HttpTunnel, Multicast };

struct ConnectSettings {
  RtspTransport transport = RtspTransport::UdpThenTcp;
  bool isLowLatency = false;
  // These limit the search for the formats, from the first packet on; 0 leaves the limit to us. A stream that is found
  // later joins then.
  uint32_t analysisMilliseconds = 0, probeBytes = 0;
};

struct ConnectResult {
  bool isConnected = false;
  int32_t status = 0; // network_status of a refusal; 0 where another attempt may succeed
};

// This makes one attempt, which ends within half a minute, except where the source waits for a sender.
ConnectResult LUMSDK_NETWORK_CONNECT_STREAMING_SERVER(EngineHandle handle, const ConnectSettings& settings);
bool LUMSDK_GET_FORMAT(EngineHandle handle, NetworkFormat* format); // of output 0, at the time of connecting

// Either id may be NoStreamId. Once connected, an id that the sender lacks is refused. Output 0 keeps its window.
bool LUMSDK_NETWORK_SET_OUTPUT_STREAMS(EngineHandle handle, uint32_t stream, int32_t videoId, int32_t audioId,
                                       const SourceWindow& window);

// These two are for RTSP and NDI only. They wait for the sender's reply, a few seconds at most.
inline constexpr size_t MostPropertyBytes = 65536; // of a value, with its terminator
bool LUMSDK_NETWORK_SET_CUSTOM_PROPERTY(EngineHandle handle, const char* name, const char* value);
bool LUMSDK_NETWORK_GET_CUSTOM_PROPERTY(EngineHandle handle, const char* name, std::string* value);

} // namespace orva
