// Makes and stops clients, and sends their requests for encoders and custom properties.
#include "companions/log.h"
#include "companions/net/encoding.h"
#include "companions/onvif/client/client_state.h"
#include "companions/onvif/schema.h"
#include "platform/thread.h"

#include <thread>

namespace orva::onvif {
namespace {

template <class Configuration>
std::optional<Configuration> GetEncoder(Client& client, const char* operation, const std::string& token) {
  const Reply reply =
      client.Send(ns::Media, operation, [&](Writer request) { request.Put("trt:ConfigurationToken", token); });
  if (!reply) return std::nullopt;
  const Element element = reply.Payload()["Configuration"];
  if (Configuration configuration; element && Read(element, configuration)) return configuration;
  CompanionLog("[ONVIF] %s failed: the configuration is missing or malformed", operation);
  return std::nullopt;
}

// A setter replaces the whole configuration, so all that is not ours to change is read first.
template <class Configuration, class Settings>
Result SetEncoder(Client& client, const char* getter, const char* setter, const std::string& token,
                  const Settings& settings) {
  auto configuration = GetEncoder<Configuration>(client, getter, token);
  if (!configuration) return Result::Failed;
  configuration->entity.token = token;
  configuration->settings = settings;
  return ResultOf(client.Send(ns::Media, setter, [&](Writer request) {
    Write(request.Add("trt:Configuration"), *configuration);
    request.Put("trt:ForcePersistence", true);
  }));
}

constexpr const char *VideoGetter = "GetVideoEncoderConfiguration", *AudioGetter = "GetAudioEncoderConfiguration";

} // namespace

class InventoryQuery {
 public:
  InventoryQuery(std::shared_ptr<Client> client, std::function<void(Inventory)> onDone)
      : thread([client = std::move(client), onDone = std::move(onDone)](std::stop_token stop) {
          platform::NameThread("orva-onvif-ask");
          try {
            Inventory inventory = ReadInventory(*client, [&] { return stop.stop_requested(); });
            if (!stop.stop_requested()) onDone(std::move(inventory));
          } catch (const std::exception& error) {
            CompanionLog("[ONVIF] reading the device failed: %s", error.what());
          }
        }) {}

 private:
  std::jthread thread;
};

std::shared_ptr<Client> EKONVIF_CREATE_CLIENT(const std::string& address, Account account) {
  const bool isUrl = address.find("://") != address.npos;
  auto url = net::ParseUrl(isUrl ? address : "http://" + std::string(net::Trim(address)));
  if (!url || url->host.empty() || url->host.find(' ') != url->host.npos ||
      (url->scheme != "http" && url->scheme != "https")) {
    CompanionLog("[ONVIF] the address is neither a host nor an HTTP URL");
    return nullptr;
  }
  if (url->path.size() <= 1) url->path = DeviceServicePath;
  return std::make_shared<Client>(std::move(*url), std::move(account));
}

std::shared_ptr<InventoryQuery> EKONVIF_START_CLINET(std::shared_ptr<Client> client,
                                                     std::function<void(Inventory)> onDone) {
  return std::make_shared<InventoryQuery>(std::move(client), std::move(onDone));
}

void EKONVIF_STOP_CLINET(Client& client) {
  client.CancelRequests();
  const std::lock_guard guard(client.listsLock);
  client.ptzLists.clear();
}

std::optional<VideoSettings> EKONVIF_GET_VIDEO_ENCODE(Client& client, const std::string& encoder) {
  const auto configuration = GetEncoder<VideoEncoderConfiguration>(client, VideoGetter, encoder);
  return configuration ? std::optional(configuration->settings) : std::nullopt;
}

std::optional<AudioSettings> EKONVIF_GET_AUDIO_ENCODE(Client& client, const std::string& encoder) {
  const auto configuration = GetEncoder<AudioEncoderConfiguration>(client, AudioGetter, encoder);
  return configuration ? std::optional(configuration->settings) : std::nullopt;
}

Result EKONVIF_SET_VIDEO_ENCODE(Client& client, const std::string& encoder, const VideoSettings& settings) {
  return SetEncoder<VideoEncoderConfiguration>(client, VideoGetter, "SetVideoEncoderConfiguration", encoder, settings);
}

Result EKONVIF_SET_AUDIO_ENCODE(Client& client, const std::string& encoder, const AudioSettings& settings) {
  return SetEncoder<AudioEncoderConfiguration>(client, AudioGetter, "SetAudioEncoderConfiguration", encoder, settings);
}

std::optional<std::string> EKONVIF_GET_CUSTOM_PROPERTY(Client& client, const std::string& name) {
  const Reply reply =
      client.Send(ns::Custom, "GetCustomProperty", [&](Writer request) { request.PutExact("orva:Name", name); });
  return reply ? std::optional(reply.Payload()["Value"].ExactText()) : std::nullopt;
}

Result EKONVIF_SET_CUSTOM_PROPERTY(Client& client, const std::string& name, const std::string& value) {
  return ResultOf(client.Send(ns::Custom, "SetCustomProperty", [&](Writer request) {
    request.PutExact("orva:Name", name).PutExact("orva:Value", value);
  }));
}

} // namespace orva::onvif
