// This file has the calls of api/network_sender.h.
#include "companions/log.h"
#include "companions/net/encoding.h"
#include "engine/api/call_link.h"
#include "engine/component.h"
#include "engine/component_names.h"
#include "engine/network/frame_pool.h"
#include "engine/network/ndi/messages.h"
#include "engine/network/running_sender.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <utility>

namespace orva {
namespace network {
namespace {

constexpr uint32_t MaxSessions = 4096, MaxAudioTracks = 16;
constexpr uint32_t MaxPacketBytes = 15 << 20; // FLV counts in 24 bits
constexpr uint32_t MaxSideDataBytes = 512 << 10;
constexpr double DefaultFrameRate = 30;

std::string TextOf(const char* text) { return text ? text : ""; }

class SenderComponent : public Component {
 public:
  SenderComponent(const SenderKind& kind, SenderSettings settings)
      : kind(kind), settings(std::move(settings)), sessions(this->settings.sessionCount) {}

  bool Run() override {
    std::future<bool> hasStarted;
    try {
      const std::lock_guard guard(lock);
      if (running) return true;
      running = std::make_unique<RunningSender>(kind, settings, sessions, callbacks);
      hasStarted = running->Start();
    } catch (const std::system_error& error) { // no thread, or no descriptor
      CompanionLog("[NETWORK] %s: %s", kind.name, error.what());
      isRefused = true;
      return false;
    }
    const bool isRunning = hasStarted.get();
    isRefused = !isRunning;
    if (!isRunning) Stop();
    return isRunning;
  }

  void Stop() override {
    std::unique_lock guard(lock);
    const std::unique_ptr<RunningSender> ending = std::move(running);
    guard.unlock();
  }

  void Close() override { Stop(); }

  bool SetCallbacks(const NetworkServerCallbacks& wanted) {
    const std::lock_guard guard(lock);
    callbacks = wanted;
    return true;
  }

  bool Change(const auto& change) {
    const std::lock_guard guard(lock);
    change(settings);
    return true;
  }

  bool ChangeSession(uint32_t session, const auto& change) {
    const std::lock_guard guard(lock);
    return session < sessions.size() && change(sessions[session]);
  }

  bool TakesRawVideo() const { return kind.carriage == NdiRaw; }

  bool FeedVideo(uint32_t session, FedPacket packet) {
    if (TakesRawVideo()) { // before the lock: the copy takes milliseconds, and the audio must not wait for it
      packet.frame = frames.Copy(std::exchange(packet.data, {}));
      packet.isKeyFrame = true;
    }
    return Feed(session, /*isVideo=*/true, packet);
  }

  bool Feed(uint32_t session, bool isVideo, const FedPacket& packet) {
    const std::lock_guard guard(lock);
    return running ? running->Feed(session, isVideo, packet) : !isRefused;
  }

  bool TakeKeyFrameRequest(uint32_t session) {
    const std::lock_guard guard(lock);
    if (!running) return false;
    return settings.call ? settings.call->TakeKeyFrameRequest(session) : running->TakeKeyFrameRequest(session);
  }

  bool GetStatistics(uint32_t session, bool isVideo, uint32_t& bitRate, uint32_t& droppedPackets) {
    const std::lock_guard guard(lock);
    const Traffic* traffic = running ? running->FindTraffic(session, isVideo) : nullptr;
    if (!traffic) return false;
    bitRate = traffic->bitRate;
    droppedPackets = traffic->droppedPackets;
    return true;
  }

 private:
  const SenderKind& kind;
  std::atomic<bool> isRefused = false; // the latest run: packets go nowhere until the next
  FramePool frames;
  std::mutex lock; // guards the rest; nothing waits while it is held
  SenderSettings settings;
  std::vector<SessionSettings> sessions;
  NetworkServerCallbacks callbacks;
  std::unique_ptr<RunningSender> running;
};

bool ReadServerName(std::string_view text, SenderSettings& settings) {
  const std::optional<NetworkServerName> name = NetworkServerName::Read(text);
  if (!name || name->sessions > MaxSessions) return false;
  settings.sessionCount = name->sessions;
  return true;
}

bool ReadPortalName(std::string_view text, SenderSettings& settings) {
  const std::optional<NetworkPortalName> name = NetworkPortalName::Read(text);
  const std::optional<net::Url> url = name ? net::ParseUrl(name->url) : std::nullopt;
  if (!url) return false;
  settings.url = *url;
  settings.account = {url->user, url->password};
  if (!name->account.empty()) settings.account = {name->account, name->password};
  return true;
}

std::shared_ptr<Component> CreateSender(const ComponentRequest& request, const NetworkSenderRecord& record) {
  const SenderKind* kind = FindSenderKind(record.kind);
  if (!kind) {
    CompanionLog("[NETWORK] there is no sender of kind %u", uint32_t(record.kind));
    return nullptr;
  }
  SenderSettings settings;
  if (!(kind->schemes ? ReadPortalName : ReadServerName)(request.name, settings)) {
    CompanionLog("[NETWORK] %s: the %s is invalid", kind->name, kind->schemes ? "URL" : "number of sessions");
    return nullptr;
  }
  if (!TakesUrl(*kind, settings.url)) return nullptr;
  if (record.timeoutMs) settings.timeout = net::Milliseconds(record.timeoutMs);
  settings.adapter = TextOf(record.adapter);
  settings.srtLatencyMs = record.srtLatencyMs;
  settings.srtOverheadPercent = record.srtOverheadPercent;
  settings.key = TextOf(record.srtPassphrase);
  settings.call = record.call;
  return std::make_shared<SenderComponent>(*kind, std::move(settings));
}

bool Change(EngineHandle handle, const auto& change) {
  return With<SenderComponent>(handle, [&](SenderComponent& sender) { return sender.Change(change); });
}

bool ChangeSession(EngineHandle handle, uint32_t session, const auto& change) {
  return With<SenderComponent>(handle, [&](SenderComponent& sender) { return sender.ChangeSession(session, change); });
}

bool GetStatistics(EngineHandle handle, uint32_t session, bool isVideo, uint32_t* bitRate, uint32_t* droppedPackets) {
  if (!bitRate || !droppedPackets) return false;
  *bitRate = *droppedPackets = 0;
  return With<SenderComponent>(handle, [&](SenderComponent& sender) {
    return sender.GetStatistics(session, isVideo, *bitRate, *droppedPackets);
  });
}

} // namespace
} // namespace network

using namespace network;

EngineHandle LUMSDK_CREATE(const char* name, uint32_t index, const NetworkSenderRecord& record) {
  return CreateComponent(name, index, record, CreateSender);
}

bool LUMSDK_NETWORK_SET_CALLBACK(EngineHandle handle, const NetworkServerCallbacks& callbacks) {
  return With<SenderComponent>(handle, [&](SenderComponent& sender) { return sender.SetCallbacks(callbacks); });
}

bool LUMSDK_NETWORK_SET_SERVER_NAME(EngineHandle handle, const char* name) {
  return Change(handle, [&](SenderSettings& settings) { settings.serverName = TextOf(name); });
}

bool LUMSDK_NETWORK_SET_USER_ACCOUNT(EngineHandle handle, const char* account, const char* password) {
  return Change(handle, [&](SenderSettings& settings) {
    if (account && *account) settings.account = {account, TextOf(password)};
  });
}

bool LUMSDK_NETWORK_SET_STREAMING_ADAPTER(EngineHandle handle, const char* adapter) {
  return Change(handle, [&](SenderSettings& settings) { settings.adapter = TextOf(adapter); });
}

bool LUMSDK_NETWORK_SET_STREAMING_FOLDER(EngineHandle handle, const StreamingFolder& folder) {
  return Change(handle, [&](SenderSettings& settings) {
    settings.location = TextOf(folder.location);
    settings.baseName = TextOf(folder.baseName);
    settings.segmentMs = folder.segmentMs;
    settings.playlistSegments = folder.playlistSegments;
  });
}

bool LUMSDK_NETWORK_SET_STREAMING_PORT(EngineHandle handle, uint16_t port, uint32_t sessionTimeoutSeconds,
                                       uint16_t httpPort) {
  return Change(handle, [&](SenderSettings& settings) {
    settings.port = port;
    settings.httpPort = httpPort;
    if (sessionTimeoutSeconds) settings.sessionTimeout = std::chrono::seconds(sessionTimeoutSeconds);
  });
}

bool LUMSDK_NETWORK_SET_ENCRYPT_KEY(EngineHandle handle, const char* key) {
  return Change(handle, [&](SenderSettings& settings) {
    if (key && *key) settings.key = key;
  });
}

bool LUMSDK_NETWORK_SET_PID(EngineHandle handle, const TransportStreamPids& pids) {
  return Change(handle, [&](SenderSettings& settings) { settings.pids = pids; });
}

bool LUMSDK_NETWORK_SET_SESSION_NAME(EngineHandle handle, uint32_t session, const char* name) {
  return ChangeSession(handle, session, [&](SessionSettings& settings) {
    settings.name = TextOf(name);
    return true;
  });
}

bool LUMSDK_NETWORK_SET_VIDEO_STREAM_FORMAT(EngineHandle handle, uint32_t session, uint32_t fourCc, uint32_t width,
                                            uint32_t height, double frameRate, uint32_t bitRate,
                                            NetworkDelivery delivery) {
  return ChangeSession(handle, session, [&](SessionSettings& settings) {
    std::erase_if(settings.tracks, [](const Track& track) { return track.isVideo; });
    settings.tracks.insert(settings.tracks.begin(),
                           {.isVideo = true,
                            .codec = FindStreamVideoCodec(fourCc),
                            .width = width,
                            .height = height,
                            .bitRate = bitRate,
                            .frameRate = frameRate >= 0.01 && frameRate <= 1000 ? frameRate : DefaultFrameRate});
    settings.delivery = delivery;
    return true;
  });
}

bool LUMSDK_NETWORK_SET_AUDIO_STREAM_FORMAT(EngineHandle handle, uint32_t session, uint32_t audioFormat,
                                            uint32_t channels, uint32_t bitsPerSample, uint32_t sampleRate,
                                            NetworkDelivery delivery) {
  return ChangeSession(handle, session, [&](SessionSettings& settings) {
    if (std::ranges::count(settings.tracks, false, &Track::isVideo) == MaxAudioTracks) return false;
    const StreamCodec* codec = FindStreamAudioCodec(audioFormat);
    settings.tracks.push_back({.codec = codec,
                               .channels = codec && codec->ownChannels ? codec->ownChannels : channels,
                               .sampleRate = codec && codec->ownRate ? codec->ownRate : sampleRate,
                               .bitsPerSample = bitsPerSample});
    settings.delivery = delivery;
    return true;
  });
}

bool LUMSDK_NETWORK_SET_VIDEO_STREAM_BUFFER_EX(EngineHandle handle, uint32_t session, const uint8_t* data,
                                               uint32_t length, const uint8_t* sideData, uint32_t sideDataLength,
                                               bool isKeyFrame, int64_t pts, int64_t dts) {
  if (!sideData) sideDataLength = 0;
  return With<SenderComponent>(handle, [&](SenderComponent& sender) {
    const uint32_t maxBytes = sender.TakesRawVideo() ? ndi::MaxFrameBytes : MaxPacketBytes;
    if (!data || !length || length > maxBytes || sideDataLength > MaxSideDataBytes) {
      CompanionLog("[NETWORK] a frame of %u bytes with %u of side data can't be sent", length, sideDataLength);
      return false;
    }
    return sender.FeedVideo(session, {.data = {data, data + length},
                                      .sideData = {sideData, sideData + sideDataLength},
                                      .isKeyFrame = isKeyFrame,
                                      .pts = pts,
                                      .dts = dts});
  });
}

bool LUMSDK_NETWORK_SET_AUDIO_STREAM_BUFFER_EX(EngineHandle handle, uint32_t session, uint32_t track,
                                               const uint8_t* data, uint32_t length, int64_t time) {
  if (!data || !length || length > MaxPacketBytes) {
    CompanionLog("[NETWORK] audio of %u bytes can't be sent", length);
    return false;
  }
  return With<SenderComponent>(handle, [&](SenderComponent& sender) {
    return sender.Feed(session, /*isVideo=*/false,
                       {.track = track, .data = {data, data + length}, .pts = time, .dts = time});
  });
}

bool LUMSDK_NETWORK_TAKE_KEY_FRAME_REQUEST(EngineHandle handle, uint32_t session) {
  return With<SenderComponent>(handle, [&](SenderComponent& sender) { return sender.TakeKeyFrameRequest(session); });
}

bool LUMSDK_NETWORK_GET_VIDEO_STREAM_STATISTICS(EngineHandle handle, uint32_t session, uint32_t* bitRate,
                                                uint32_t* droppedPackets) {
  return GetStatistics(handle, session, /*isVideo=*/true, bitRate, droppedPackets);
}

bool LUMSDK_NETWORK_GET_AUDIO_STREAM_STATISTICS(EngineHandle handle, uint32_t session, uint32_t* bitRate,
                                                uint32_t* droppedPackets) {
  return GetStatistics(handle, session, /*isVideo=*/false, bitRate, droppedPackets);
}

} // namespace orva
