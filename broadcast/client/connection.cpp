#include "broadcast/client/connection.h"

#include "broadcast/client/share_receiver.h"
#include "core/runtime/configuration.h"
#include "core/runtime/log.h"
#include "core/video_format.h"
#include "engine/engine.h"
#include "include/orva/broadcast_client.h"

#include <algorithm>

namespace orva::client {
namespace {

constexpr uint32_t NotInterlaced = 0, MediaInfoBits = 16;
constexpr uint32_t Suppresses = ORVA_CLIENT_DROP | ORVA_CLIENT_NO_DISPLAY;

uint32_t FailureOf(int32_t engineStatus) {
  switch (engineStatus) {
    case network_status::NotConnected:
      return ORVA_CLIENT_FAIL_DISCONNECTED;
    case network_status::Unauthorized:
      return ORVA_CLIENT_FAIL_UNAUTHORIZED;
    case network_status::NotFound:
      return ORVA_CLIENT_FAIL_NOT_FOUND;
    default:
      return ORVA_CLIENT_FAIL_OTHER;
  }
}

bool DeliversMetadata(NetworkKind kind) {
  if (kind == NetworkKind::Default) return configuration.networkVariant == 1;
  return kind == NetworkKind::Ndi || kind == NetworkKind::NdiHx;
}

// A step may fail for a lack of memory, or because a callback of the host's throws. The others still have a source to
// end and a host to tell, on a thread where nobody would catch it.
template <class Step>
void Attempt(Step step) {
  try {
    step();
  } catch (const std::exception& error) {
    WriteLog("CAVShareReceiver: a step of the end of a connection FAIL!! %s", error.what());
  }
}

uint8_t* BufferOf(std::span<const uint8_t> bytes) { return const_cast<uint8_t*>(bytes.data()); }

// Video that nobody would see is not decoded.
PacketUse UseOf(uint32_t answer, bool hasReader, bool hasWindow) {
  if (hasReader) return PacketUse::Decode;
  if (!hasWindow) return PacketUse::Off;
  return answer & ORVA_CLIENT_NO_DISPLAY ? PacketUse::Skip : PacketUse::Decode;
}

} // namespace

Connection::Connection(std::shared_ptr<CAVShareReceiver> owner) : client(std::move(owner)), host(*client->callbacks) {}

std::shared_ptr<Connection> Connection::Open(std::shared_ptr<CAVShareReceiver> client,
                                             const StartParameters& parameters) {
  const auto connection = std::make_shared<Connection>(client);
  const ClientSetup& setup = client->setup;
  const NetworkKind kind = ClassifyUrl(setup.url).kind;
  const NetworkSourceRecord record = {.kind = kind,
                                      .receiver = connection,
                                      .window = SourceWindowOf(setup.window),
                                      .secondWindow = SourceWindowOf(setup.secondWindow),
                                      .videoDelay = parameters.videoDelay,
                                      .audioDelay = parameters.audioDelay,
                                      .takesSecondSession = setup.takesSecondSession,
                                      .deliversMetadata = DeliversMetadata(kind),
                                      .srt = {setup.srtLatency, setup.srtOverhead, parameters.passphrase},
                                      .call = setup.call,
                                      .memory = parameters.memory};
  const EngineHandle source = connection->source = LUMSDK_CREATE(SourceName(setup).c_str(), setup.number, record);
  if (source < 0) WriteLog("CAVShareReceiver::StartBroadcast( %08X ) FAIL!!", source);
  try {
    client->AttachParts(source);
  } catch (...) {
    client->DetachParts();
    LUMSDK_DESTROY(source);
    throw;
  }
  return connection;
}

void Connection::Abort() {
  isAborted = true;
  LUMSDK_STOP(source);
}

void Connection::Close() {
  Abort();
  Attempt([this] { client->DetachParts(); });
  Attempt([this] { LUMSDK_DESTROY(source); });
  host.WaitForCallbacks();
  Attempt([this] { SendEndOfStream(); });
}

void Connection::SendEndOfStream() {
  constexpr uint32_t End = ORVA_CLIENT_END_OF_STREAM;
  constexpr uint8_t* NoBuffer = nullptr;
  host.Call(host.video, End, 0.0, NoBuffer, 0u, 0u);
  for (const auto* callback : {&host.audio, &host.videoMetadata, &host.audioMetadata, &host.videoDecoder})
    host.Call(*callback, End, 0.0, NoBuffer, 0u);
  for (const uint32_t eye : {0u, 1u}) host.Call(host.stereoDecoder, End, eye, 0.0, NoBuffer, 0u);
  host.Call(host.audioDecoder, End, 0.0, NoBuffer, 0u);
}

// ---- Connecting

bool Connection::TryToConnect(const ConnectSettings& settings) {
  const ConnectResult result = LUMSDK_NETWORK_CONNECT_STREAMING_SERVER(source, settings);
  // Without a source no attempt will ever succeed.
  if (result.status || source < 0) {
    Fail(result.status);
    return true;
  }
  NetworkFormat format;
  if (!result.isConnected || !LUMSDK_GET_FORMAT(source, &format) || isAborted) return false;
  state = State::Connected;
  OnFormatChange(0, format);
  LUMSDK_RUN(source);
  state = State::Running;
  return true;
}

void Connection::Fail(int32_t engineStatus) {
  hasRefusedLogin = engineStatus == network_status::Unauthorized || engineStatus == network_status::Forbidden;
  ReportFailure(engineStatus);
  state = State::Failed;
}

void Connection::ReportFormat(uint32_t stream, const NetworkFormat& format) {
  host.Call(host.connected, stream, VideoFormatOf(format.videoCodec), format.width, format.height, NotInterlaced,
            format.frameRate, format.audioFormat, format.pcm.channels, format.pcm.bitsPerSample, format.pcm.sampleRate);
}

void Connection::ReportFailure(int32_t engineStatus) {
  Attempt([this] { ReportFormat(0, {}); });
  Attempt([&] { host.Call(host.failed, 0u, FailureOf(engineStatus), engineStatus); });
}

void Connection::OnFormatChange(uint32_t stream, const NetworkFormat& format) {
  formats[stream] = format;
  isReportedLost = false;
  client->Stream(stream)->SetFormat(format);
  ReportFormat(stream, format);
}

// The state stays as it is, because the watchdog will notice the silence.
void Connection::OnConnectionLost() {
  for (uint32_t stream = 0; stream < NetworkOutputs; ++stream) client->Stream(stream)->LoseConnection();
  if (!isReportedLost.exchange(true)) ReportFailure(network_status::NotConnected);
}

// A sender that has lost its power or its cable never closes the connection. The recordings go on if it comes back.
void Connection::ReportSilence() {
  if (state != State::Running || isReportedLost.exchange(true)) return;
  client->DropSnapshots();
  ReportFailure(network_status::NotConnected);
  // The sender may have come back, and the host may have been told so, before it heard of this. The next packet repeats
  // it.
  isReportedLost = true;
}

void Connection::NoteArrival() {
  hasArrivals = true;
  if (!isReportedLost || !isReportedLost.exchange(false)) return;
  for (const auto& [stream, format] : formats) ReportFormat(stream, format);
}

// The result is false when the host wants to hear of no more streams.
bool Connection::ReportMediaInfo(std::span<const MediaInfo> streams) {
  for (uint32_t index = 0; index < streams.size(); ++index) {
    const MediaInfo& info = streams[index];
    const NetworkFormat& format = info.format;
    if (host.Call(host.mediaInfo, uint32_t(streams.size()), index, info.streamId, info.programId, format.width,
                  format.height, NotInterlaced, format.frameRate, format.pcm.channels, MediaInfoBits,
                  format.pcm.sampleRate) &
        ORVA_CLIENT_DROP)
      return false;
    WriteLog("on_process_share_receiver_media_info( %d, %d, %s, %s | %s, %d, %d, %f | %s, %d, %d, %d )", info.streamId,
             info.programId, info.type == MediaInfo::Type::Video ? "video" : "audio", info.codec, info.pixelFormat,
             format.width, format.height, format.frameRate, info.sampleFormat, format.pcm.channels, MediaInfoBits,
             format.pcm.sampleRate);
  }
  return true;
}

void Connection::OnMediaInfo(std::span<const MediaInfo> streams) {
  if (!ReportMediaInfo(streams)) return client->Stream(0)->KeepSelection();
  ClientStream::Selection only;
  size_t videoCount = 0;
  for (const MediaInfo& info : streams) {
    const bool isVideo = info.type == MediaInfo::Type::Video;
    (isVideo ? only.videoId : only.audioId) = info.streamId;
    videoCount += isVideo;
  }
  const size_t audioCount = streams.size() - videoCount;
  WriteLog("[V: %d | A:%d]", videoCount, audioCount);
  client->Stream(0)->SelectAgain(videoCount <= 1 && audioCount <= 1 ? &only : nullptr);
}

// ---- Packets and frames

PacketUse Connection::OnVideoPacket(const ReceivedPacket& packet) {
  NoteArrival();
  ClientStream& stream = *client->Stream(packet.stream);
  uint8_t* const buffer =
      host.video.IsSet() ? stream.rgbForHost.Lend({BufferOf(packet.data), packet.data.size()}) : nullptr;
  const uint32_t answer = buffer ? host.Call(host.video, packet.stream, TicksToSeconds(packet.pts), buffer,
                                             uint32_t(packet.data.size()), uint32_t(packet.isKeyFrame))
                                 : 0;
  if (answer & ORVA_CLIENT_DROP || isAborted) return PacketUse::Skip;
  stream.recording.TakeVideo(packet);
  const bool hasReader = host.videoDecoder.IsSet() || host.stereoDecoder.IsSet();
  return UseOf(answer, hasReader, stream.HasWindow() || stream.snapshots.HasRequests());
}

PacketUse Connection::OnAudioPacket(const ReceivedPacket& packet) {
  NoteArrival();
  const uint32_t answer = host.Call(host.audio, packet.stream, TicksToSeconds(packet.pts), BufferOf(packet.data),
                                    uint32_t(packet.data.size()));
  if (answer & ORVA_CLIENT_DROP || isAborted) return PacketUse::Skip;
  ClientStream& stream = *client->Stream(packet.stream);
  stream.recording.TakeAudio(packet);
  return UseOf(answer, host.audioDecoder.IsSet(), stream.HasWindow());
}

void Connection::OnVideoMetadata(uint32_t stream, int64_t time, std::span<const uint8_t> data) {
  client->Stream(stream)->recording.TakeMetadata(time, data);
  host.Call(host.videoMetadata, stream, TicksToSeconds(time), BufferOf(data), uint32_t(data.size()));
}

bool Connection::OnVideoFrame(const ReceivedFrame& frame) {
  const double time = TicksToSeconds(frame.time);
  ClientStream& stream = *client->Stream(frame.stream);
  const auto offer = [&] {
    if (!host.videoDecoder.IsSet() && !host.stereoDecoder.IsSet()) return true;
    uint8_t* const buffer = stream.rgbForHost.Lend(frame.pixels);
    const uint32_t length = uint32_t(frame.pixels.size());
    const uint32_t answer = client->setup.isStereo ? host.Call(host.stereoDecoder, frame.stream,
                                                               uint32_t(frame.isRightEye), time, buffer, length)
                                                   : host.Call(host.videoDecoder, frame.stream, time, buffer, length);
    if (buffer != frame.pixels.data() && (stream.HasWindow() || stream.snapshots.HasRequests()))
      stream.rgbForHost.TakeBack(frame.pixels);
    return !(answer & Suppresses);
  };
  stream.view.SetPixelAspect(frame.pixelAspect);
  return stream.view.PassFrame(frame.pixels, time, frame.isRightEye ? Eye::Right : Eye::Left, offer);
}

bool Connection::OnAudioSamples(uint32_t stream, int64_t time, std::span<uint8_t> pcm) {
  const double seconds = TicksToSeconds(time);
  client->Stream(stream)->view.KeepAudio(pcm, seconds);
  return !(host.Call(host.audioDecoder, stream, seconds, pcm.data(), uint32_t(pcm.size())) & Suppresses);
}

} // namespace orva::client
