#include "control/onvif/server.h"

#include "include/orva/media.h"
#include "include/orva/onvif.h"

namespace orva {
namespace {

using Server = CAVCommunicationServer;

static_assert(ORVA_ONVIF_MAX_PRESETS == onvif::MostPresets && ORVA_ONVIF_MAX_TOURS == onvif::MostTours);

onvif::Range<uint32_t> RangeOf(Server::Setting setting) { return {setting.minimum, setting.maximum}; }

void AddVideoEncoder(onvif::Device& device, uint32_t number, const Server::COM_VID_ENC_OPTION& encoder) {
  if (!encoder.resolution.width || !encoder.resolution.height || !encoder.frameRate.current) return;
  OZONVIF_ADD_VIDEO_ENCODER(device, number,
                            {.resolution = encoder.resolution,
                             .frameRate = encoder.frameRate.current,
                             .quality = encoder.quality.current,
                             .bitrate = encoder.bitrate.current,
                             .gop = encoder.gop.current},
                            {.resolutions = encoder.resolutions,
                             .frameRate = RangeOf(encoder.frameRate),
                             .quality = RangeOf(encoder.quality),
                             .bitrate = RangeOf(encoder.bitrate),
                             .gop = RangeOf(encoder.gop)});
}

// Returns nothing for a codec that is not to be announced.
std::optional<onvif::AudioOptions> OptionsOf(const Server::COM_AUD_ENC_OPTION& codec) {
  if (!codec.channels || !codec.bitsPerSample || !codec.sampleRate) return std::nullopt;
  const bool isG711 = codec.encoding == ORVA_AUDIO_G711_ALAW || codec.encoding == ORVA_AUDIO_G711_ULAW;
  onvif::AudioOptions options{
      isG711 ? onvif::AudioEncoding::G711 : onvif::AudioEncoding::Aac, {codec.bitrate.minimum}, {codec.sampleRate}};
  if (codec.bitrate.maximum != codec.bitrate.minimum) options.bitrates.push_back(codec.bitrate.maximum);
  return options;
}

onvif::PtzLimits LimitsOf(const Server::COM_PTZ_INFO& ptz) {
  const auto narrow = [](onvif::Range<double> range) {
    return onvif::Range<float>{float(range.minimum), float(range.maximum)};
  };
  return {narrow(ptz.pan),       narrow(ptz.tilt),
          narrow(ptz.zoom),      narrow(ptz.panTiltSpeed),
          narrow(ptz.zoomSpeed), ToVector(ptz.defaultPanTiltSpeed, ptz.defaultPanTiltSpeed, ptz.defaultZoomSpeed)};
}

Status StatusOfLoad(bool isLoaded) {
  return isLoaded ? status::Success : Fail(status::Failed, "all numbers of the PTZ node are in use");
}

} // namespace

Server::CAVCommunicationServer(Counts counts, onvif::Identity identity, std::optional<onvif::Account> account,
                               const char* adapter)
    : device(OZONVIF_CREATE_SERVER(std::move(identity), *this)) {
  if (account) OZONVIF_MODIFY_USER(*device, std::move(*account));
  if (adapter) OZONVIF_SET_ADAPTER(*device, adapter);
  records.videoSources.resize(counts.videoSources);
  records.audioSources.resize(counts.audioSources);
  records.videoEncoders.resize(counts.videoEncoders);
  records.audioEncoders.resize(counts.audioEncoders);
  records.audioDecoders.resize(1);
  records.profiles.resize(counts.profiles);
  records.ptz.resize(counts.profiles);
  WriteLog("CAVCommunicationServer::Create( %d, %d, %d, %d, %d, %08X )", counts.videoSources, counts.audioSources,
           counts.videoEncoders, counts.audioEncoders, counts.profiles, static_cast<const void*>(device.get()));
}

Status Server::Start(uint32_t port) {
  service.WaitForRelease(callbacks);
  const std::lock_guard guard(lock);
  if (service.Get())
    return port == servedPort ? status::Success : Fail(status::End, "the server runs on port %d", servedPort);
  if (port == 0 || port > UINT16_MAX) return Fail(status::End, "%u is not a port", port);
  // The device takes one thread's requests at a time.
  if (!service.IsReleased()) return Fail(status::End, "the last stop still waits for a callback");
  if (!isRegistered) Register();
  service.Replace(OZONVIF_START_SERVER(*device, uint16_t(port)), shared_from_this());
  isRegistered |= service.Get() != nullptr;
  servedPort = port;
  return service.Get() ? status::Success : Fail(status::End, "the ONVIF server can't listen on port %u", port);
}

void Server::Stop() {
  std::unique_lock guard(lock);
  service.Replace(nullptr, shared_from_this());
  guard.unlock();
  service.WaitForRelease(callbacks);
}

void Server::Destroy() {
  callbacks.Destroy([self = shared_from_this()] { self->Stop(); });
}

void Server::Register() {
  for (uint32_t number = 0; const COM_VID_SRC_INFO& source : records.videoSources)
    OZONVIF_ADD_VIDEO_SOURCE(*device, number++, {{source.width, source.height}, source.frameRate});
  for (uint32_t number = 0; const COM_AUD_SRC_INFO& source : records.audioSources)
    OZONVIF_ADD_AUDIO_SOURCE(*device, number++, {source.channels});
  for (uint32_t number = 0; const COM_VID_ENC_OPTION& encoder : records.videoEncoders)
    AddVideoEncoder(*device, number++, encoder);
  for (uint32_t number = 0; number < records.audioEncoders.size(); ++number) {
    const COM_AUD_ENC_OPTION& encoder = records.audioEncoders[number];
    if (const auto options = OptionsOf(encoder))
      OZONVIF_ADD_AUDIO_ENCODER(*device, number, {options->encoding, encoder.bitrate.current, encoder.sampleRate},
                                *options);
  }
  if (const auto options = OptionsOf(records.audioDecoders[0])) OZONVIF_ADD_AUDIO_DECODER(*device, 0, *options);
  for (uint32_t number = 0; number < records.profiles.size(); ++number) {
    const COM_PROFILE_INFO& profile = records.profiles[number];
    const COM_PTZ_INFO& ptz = records.ptz[number];
    if (ptz.isSet) OZONVIF_ADD_PTZ_NODE(*device, number, LimitsOf(ptz));
    OZONVIF_ADD_PROFILES(*device, number,
                         {.streamUri = profile.streamUri.value_or(""),
                          .videoSource = profile.videoSource,
                          .videoEncoder = profile.videoEncoder,
                          .audioSource = profile.audioSource,
                          .audioEncoder = profile.audioEncoder,
                          .ptzNode = ptz.isSet ? std::optional(number) : std::nullopt});
  }
}

Status Server::SetProfile(uint32_t index, COM_PROFILE_INFO profile) {
  const std::pair<uint32_t, size_t> parts[] = {{profile.videoSource, records.videoSources.size()},
                                               {profile.audioSource, records.audioSources.size()},
                                               {profile.videoEncoder, records.videoEncoders.size()},
                                               {profile.audioEncoder, records.audioEncoders.size()}};
  for (const auto& [part, count] : parts)
    if (!IsBelow("the index of a source or encoder", part, count)) return status::InvalidArgument;
  return With(&Records::profiles, index, [&](COM_PROFILE_INFO& record) { record = std::move(profile); });
}

Status Server::LoadPreset(uint32_t profile, uint32_t number, const char* name) {
  if (!IsBelow("profile", profile, records.profiles.size())) return status::InvalidArgument;
  return StatusOfLoad(OZONVIF_LOAD_PTZ_PRESET(*device, profile, number, name));
}

Status Server::LoadTour(uint32_t profile, uint32_t number, onvif::Tour tour) {
  if (!IsBelow("profile", profile, records.profiles.size())) return status::InvalidArgument;
  for (const onvif::TourSpot& spot : tour.spots)
    if (!IsBelow("a spot's preset", spot.preset, onvif::MostPresets)) return status::InvalidArgument;
  return StatusOfLoad(OZONVIF_LOAD_PTZ_TOUR(*device, profile, number, std::move(tour)));
}

} // namespace orva
