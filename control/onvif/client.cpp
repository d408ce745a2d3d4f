#include "control/onvif/client.h"

#include "include/orva/onvif.h"

namespace orva {
namespace {

using Client = CAVCommunicationClient;

template <class Item, class Convert>
auto Converted(const onvif::Reported<Item>& items, Convert convert)
    -> onvif::Reported<std::invoke_result_t<Convert, Item>> {
  if (!items) return std::nullopt;
  std::vector<std::invoke_result_t<Convert, Item>> records;
  std::ranges::transform(*items, std::back_inserter(records), convert);
  return records;
}

template <class Item>
std::optional<uint32_t> IndexOf(const onvif::Reported<Item>& items, const std::string& token) {
  if (!items || token.empty()) return std::nullopt;
  const auto found = std::ranges::find(*items, token, &Item::token);
  return found == items->end() ? std::nullopt : std::optional(uint32_t(found - items->begin()));
}

template <class Item>
int32_t CountOf(const onvif::Reported<Item>& items) {
  return items ? int32_t(items->size()) : -1;
}

Client::Setting SettingOf(onvif::Range<uint32_t> range, uint32_t current) {
  return {range.minimum, range.maximum, current};
}

Client::COM_VID_ENC_INFO VideoEncoderOf(
    const onvif::RemoteEncoder<onvif::VideoSettings, onvif::VideoOptions>& encoder) {
  const onvif::VideoSettings& current = encoder.settings;
  return {Converted(encoder.options, [&](onvif::VideoOptions options) {
    if (options.resolutions.size() > ORVA_ONVIF_MAX_RESOLUTIONS) options.resolutions.resize(ORVA_ONVIF_MAX_RESOLUTIONS);
    return Client::COM_VID_ENC_OPTION{.resolutions = std::move(options.resolutions),
                                      .resolution = current.resolution,
                                      .frameRate = SettingOf(options.frameRate, current.frameRate),
                                      .mode = Client::Mode,
                                      .quality = SettingOf(options.quality, current.quality),
                                      .bitrate = SettingOf(options.bitrate, current.bitrate),
                                      .gop = SettingOf(options.gop, current.gop)};
  })};
}

Client::COM_AUD_ENC_INFO AudioEncoderOf(
    const onvif::RemoteEncoder<onvif::AudioSettings, onvif::AudioOptions>& encoder) {
  return {Converted(encoder.options, [&](const onvif::AudioOptions& options) {
    onvif::Range<uint32_t> bitrates;
    if (!options.bitrates.empty()) bitrates = {std::ranges::min(options.bitrates), std::ranges::max(options.bitrates)};
    return Client::COM_AUD_ENC_OPTION{.sampleRate = encoder.settings.sampleRate,
                                      .bitrate = SettingOf(bitrates, encoder.settings.bitrate)};
  })};
}

Client::Profile ProfileOf(const onvif::RemoteProfile& remote, const onvif::Inventory& inventory) {
  const auto audioSource = IndexOf(inventory.audioSources, remote.audioSource);
  return {{.streamUri = remote.streamUri,
           .videoSource = IndexOf(inventory.videoSources, remote.videoSource).value_or(0),
           .audioSource = audioSource.value_or(0),
           .videoEncoder = IndexOf(inventory.videoEncoders, remote.videoEncoder).value_or(0),
           .audioEncoder = IndexOf(inventory.audioEncoders, remote.audioEncoder).value_or(0)},
          remote,
          audioSource ? (*inventory.audioSources)[*audioSource].source.channels : 0};
}

Client::Records RecordsOf(const onvif::Inventory& inventory) {
  const auto videoSourceOf = [](const onvif::RemoteSource<onvif::VideoSource>& remote) {
    return Client::COM_VID_SRC_INFO{remote.source.resolution.width, remote.source.resolution.height,
                                    remote.source.frameRate};
  };
  const auto audioSourceOf = [](const onvif::RemoteSource<onvif::AudioSource>& remote) {
    return Client::COM_AUD_SRC_INFO{.channels = remote.source.channels};
  };
  return {
      Converted(inventory.videoSources, videoSourceOf), Converted(inventory.audioSources, audioSourceOf),
      Converted(inventory.videoEncoders, VideoEncoderOf), Converted(inventory.audioEncoders, AudioEncoderOf),
      Converted(inventory.profiles, [&](const onvif::RemoteProfile& remote) { return ProfileOf(remote, inventory); })};
}

int32_t PtzCountOf(const onvif::Reported<onvif::RemoteProfile>& profiles) {
  if (!profiles) return -1;
  return int32_t(std::ranges::count_if(*profiles, [](const auto& each) { return !each.ptzConfiguration.empty(); }));
}

} // namespace

void Client::Start() {
  Stop();
  const std::lock_guard guard(lock);
  query.Replace(
      EKONVIF_START_CLINET(camera, [this, ofRun = ++run](const auto& inventory) { OnInventory(ofRun, inventory); }),
      shared_from_this());
}

void Client::Stop() {
  std::unique_lock guard(lock);
  ++run;
  records = std::make_shared<Records>();
  query.Replace(nullptr, shared_from_this());
  EKONVIF_STOP_CLINET(*camera);
  guard.unlock();
  query.WaitForRelease(callbacks);
}

void Client::Destroy() {
  callbacks.Destroy([self = shared_from_this()] { self->Stop(); });
}

std::shared_ptr<const Client::Records> Client::Current() const {
  const std::lock_guard guard(lock);
  return records;
}

void Client::OnInventory(uint64_t ofRun, const onvif::Inventory& inventory) {
  std::unique_lock guard(lock);
  if (ofRun != run) return;
  records = std::make_shared<Records>(RecordsOf(inventory));
  guard.unlock();
  const onvif::Identity& identity = inventory.identity;
  callbacks.Call(callbacks.connected, CountOf(inventory.videoSources), CountOf(inventory.audioSources),
                 CountOf(inventory.videoEncoders), CountOf(inventory.audioEncoders), CountOf(inventory.profiles),
                 PtzCountOf(inventory.profiles), identity.name.c_str(), identity.location.c_str(),
                 identity.manufacturer.c_str(), identity.model.c_str(), identity.hardwareId.c_str(),
                 identity.firmwareVersion.c_str(), identity.serialNumber.c_str());
}

} // namespace orva
