#include "control/onvif/server.h"
#include "core/api/callback_family.h"
#include "include/orva/media.h"
#include "include/orva/onvif.h"

using namespace orva;

namespace {

using Server = CAVCommunicationServer;
using Records = Server::Records;
using Callbacks = Server::Callbacks;
using AudioCodec = Server::COM_AUD_ENC_OPTION;
using AudioCodecs = std::vector<AudioCodec> Records::*;

constexpr const char *DefaultProduct = "Onvif.Communication.Server", *DefaultMaker = "ORVA";
constexpr size_t LongestLabel = 2047;

std::string TextOr(const char* text, const char* fallback) { return text ? text : fallback; }

// A blank would end the scope that carries the label.
std::string LabelOr(const char* text, const char* fallback) {
  std::string label = TextOr(text, fallback);
  std::ranges::replace(label, ' ', '.');
  return label;
}

template <class Record, class Use>
Status WithRecord(const Locator<Server>& server, std::vector<Record> Records::*list, uint32_t index, Use use) {
  return Export(server, [&](Server& object) { return object.With(list, index, use); });
}

Status SetAudioCodec(const char* name, void* server, AudioCodecs list, uint32_t index,
                     std::initializer_list<uint32_t> encodings, const AudioCodec& codec) {
  const auto target = Locate<Server>(server);
  target.Log(name, "%d, %d, %d, %d, %08X", index, codec.channels, codec.bitsPerSample, codec.sampleRate,
             codec.encoding);
  if (!std::ranges::count(encodings, codec.encoding))
    return Fail(status::InvalidArgument, "audio format %u can't be announced", codec.encoding);
  return WithRecord(target, list, index, [&](AudioCodec& record) { record = codec; });
}

Status GetAudioCodec(const char* name, void* server, AudioCodecs list, uint32_t index, uint32_t* encoding,
                     uint32_t* channels, uint32_t* bitsPerSample, uint32_t* sampleRate, SettingResult bitrate) {
  const auto target = Locate<Server>(server);
  target.Log(name, "%d", index);
  return WithRecord(target, list, index, [&](const AudioCodec& record) {
    Put(encoding, record.encoding);
    Put(channels, record.channels);
    Put(bitsPerSample, record.bitsPerSample);
    Put(sampleRate, record.sampleRate);
    PutSetting(bitrate, record.bitrate);
  });
}

template <class Function>
Status Register(const char* name, void* server, HostCallback<Function> Callbacks::*slot, Function callback,
                void* user) {
  return RegisterCallback(name, Locate<Server>(server).Member(&Server::callbacks), slot, callback, user);
}

} // namespace

uint32_t ORVA_CREATE_COMMUNICATION_ONVIF_SERVER(uint32_t videoSourceCount, uint32_t audioSourceCount,
                                                uint32_t videoEncoderCount, uint32_t audioEncoderCount,
                                                uint32_t profileCount, void** server, const char* name,
                                                const char* location, const char* manufacturer, const char* model,
                                                const char* hardwareId, const char* firmwareVersion,
                                                const char* serialNumber, const char* user, const char* password,
                                                const char* adapter) {
  return Export([&] {
    const auto [least, most] =
        std::minmax({videoSourceCount, audioSourceCount, videoEncoderCount, audioEncoderCount, profileCount});
    onvif::Identity identity{.manufacturer = TextOr(manufacturer, DefaultMaker),
                             .model = TextOr(model, DefaultProduct),
                             .firmwareVersion = TextOr(firmwareVersion, "1.0"),
                             .serialNumber = TextOr(serialNumber, "00000000"),
                             .hardwareId = TextOr(hardwareId, "1.0"),
                             .name = LabelOr(name, DefaultProduct),
                             .location = LabelOr(location, DefaultMaker)};
    if (!AreSet(server) || !IsInRange("a count", least, 1, UINT16_MAX) || !IsInRange("a count", most, 1, UINT16_MAX) ||
        !IsInRange("the length of the name or location", std::max(identity.name.size(), identity.location.size()), 0,
                   LongestLabel))
      return status::InvalidArgument;
    *server = Handles<Server>().Add(std::make_shared<Server>(
        Server::Counts{videoSourceCount, audioSourceCount, videoEncoderCount, audioEncoderCount, profileCount},
        std::move(identity), user && password ? std::optional(onvif::Account{user, password}) : std::nullopt, adapter));
    return Logged(status::Success,
                  "ORVA_CREATE_COMMUNICATION_ONVIF_SERVER( VS:%d, AS:%d, VE:%d, AE:%d, PF:%d, S:%08X )",
                  videoSourceCount, audioSourceCount, videoEncoderCount, audioEncoderCount, profileCount, *server);
  });
}

uint32_t ORVA_DESTROY_COMMUNICATION_SERVER(void* server) {
  return LoggedExport(__func__, Withdraw<Server>(server), &Server::Destroy);
}

uint32_t ORVA_START_COMMUNICATION_SERVER(void* server, uint32_t port) {
  return LoggedExport(__func__, Locate<Server>(server), [&](Server& object) { return object.Start(port); });
}

uint32_t ORVA_STOP_COMMUNICATION_SERVER(void* server) {
  return LoggedExport(__func__, Locate<Server>(server), &Server::Stop);
}

uint32_t ORVA_SET_COMMUNICATION_SERVER_VIDEO_SOURCE(void* server, uint32_t index, uint32_t width, uint32_t height,
                                                    uint32_t frameRate) {
  const auto target = Locate<Server>(server);
  target.Log(__func__, "%d, %d, %d, %d", index, width, height, frameRate);
  return WithRecord(target, &Records::videoSources, index, [&](auto& source) { source = {width, height, frameRate}; });
}

uint32_t ORVA_GET_COMMUNICATION_SERVER_VIDEO_SOURCE(void* server, uint32_t index, uint32_t* width, uint32_t* height,
                                                    uint32_t* frameRate) {
  if (!AreSet(width, height, frameRate)) return status::InvalidArgument;
  const auto target = Locate<Server>(server);
  const Status result = WithRecord(target, &Records::videoSources, index, [&](const auto& source) {
    *width = source.width;
    *height = source.height;
    *frameRate = source.frameRate;
  });
  if (result == status::Success) target.Log(__func__, "%d, %d, %d, %d", index, *width, *height, *frameRate);
  return result;
}

uint32_t ORVA_SET_COMMUNICATION_SERVER_AUDIO_SOURCE(void* server, uint32_t index, uint32_t channels,
                                                    uint32_t bitsPerSample, uint32_t sampleRate) {
  const auto target = Locate<Server>(server);
  target.Log(__func__, "%d, %d, %d, %d", index, channels, bitsPerSample, sampleRate);
  return WithRecord(target, &Records::audioSources, index, [&](auto& source) {
    source = {channels, bitsPerSample, sampleRate};
  });
}

uint32_t ORVA_GET_COMMUNICATION_SERVER_AUDIO_SOURCE(void* server, uint32_t index, uint32_t* channels,
                                                    uint32_t* bitsPerSample, uint32_t* sampleRate) {
  if (!AreSet(channels, bitsPerSample, sampleRate)) return status::InvalidArgument;
  const auto target = Locate<Server>(server);
  const Status result = WithRecord(target, &Records::audioSources, index, [&](const auto& source) {
    *channels = source.channels;
    *bitsPerSample = source.bitsPerSample;
    *sampleRate = source.sampleRate;
  });
  if (result == status::Success) target.Log(__func__, "%d, %d, %d, %d", index, *channels, *bitsPerSample, *sampleRate);
  return result;
}

uint32_t ORVA_SET_COMMUNICATION_SERVER_VIDEO_ENCODER(void* server, uint32_t index, uint32_t encoding, uint32_t width,
                                                     uint32_t height, uint32_t minFrameRate, uint32_t maxFrameRate,
                                                     uint32_t frameRate, uint32_t minMode, uint32_t maxMode,
                                                     uint32_t mode, uint32_t minQuality, uint32_t maxQuality,
                                                     uint32_t quality, uint32_t minBitrate, uint32_t maxBitrate,
                                                     uint32_t bitrate, uint32_t minGop, uint32_t maxGop, uint32_t gop) {
  const auto target = Locate<Server>(server);
  target.Log(__func__, "%d, %08X, %d, %d, %d", index, encoding, width, height, frameRate);
  if (encoding != ORVA_VIDEO_H264 && encoding != ORVA_VIDEO_H264_3D && encoding != ORVA_VIDEO_H264_VC)
    return Fail(status::InvalidArgument, "video format %u can't be announced, only H.264", encoding);
  return WithRecord(target, &Records::videoEncoders, index, [&](auto& encoder) {
    encoder = {.encoding = encoding,
               .resolutions = {{width, height}},
               .resolution = {width, height},
               .frameRate = {minFrameRate, maxFrameRate, frameRate},
               .mode = {minMode, maxMode, mode},
               .quality = {minQuality, maxQuality, quality},
               .bitrate = {minBitrate, maxBitrate, bitrate},
               .gop = {minGop, maxGop, gop}};
  });
}

uint32_t ORVA_GET_COMMUNICATION_SERVER_VIDEO_ENCODER(void* server, uint32_t index, uint32_t* encoding, uint32_t* width,
                                                     uint32_t* height, uint32_t* minFrameRate, uint32_t* maxFrameRate,
                                                     uint32_t* frameRate, uint32_t* minMode, uint32_t* maxMode,
                                                     uint32_t* mode, uint32_t* minQuality, uint32_t* maxQuality,
                                                     uint32_t* quality, uint32_t* minBitrate, uint32_t* maxBitrate,
                                                     uint32_t* bitrate, uint32_t* minGop, uint32_t* maxGop,
                                                     uint32_t* gop) {
  const auto target = Locate<Server>(server);
  target.Log(__func__, "%d", index);
  return WithRecord(target, &Records::videoEncoders, index, [&](const auto& encoder) {
    Put(encoding, encoder.encoding);
    Put(width, encoder.resolution.width);
    Put(height, encoder.resolution.height);
    PutSettings({{{minFrameRate, maxFrameRate, frameRate},
                  {minMode, maxMode, mode},
                  {minQuality, maxQuality, quality},
                  {minBitrate, maxBitrate, bitrate},
                  {minGop, maxGop, gop}}},
                encoder);
  });
}

uint32_t ORVA_SET_COMMUNICATION_SERVER_AUDIO_ENCODER(void* server, uint32_t index, uint32_t encoding, uint32_t channels,
                                                     uint32_t bitsPerSample, uint32_t sampleRate, uint32_t minBitrate,
                                                     uint32_t maxBitrate, uint32_t bitrate) {
  return SetAudioCodec(__func__, server, &Records::audioEncoders, index,
                       {ORVA_AUDIO_AAC, ORVA_AUDIO_AAC_ADTS, ORVA_AUDIO_G711_ALAW, ORVA_AUDIO_G711_ULAW},
                       {encoding, channels, bitsPerSample, sampleRate, {minBitrate, maxBitrate, bitrate}});
}

uint32_t ORVA_GET_COMMUNICATION_SERVER_AUDIO_ENCODER(void* server, uint32_t index, uint32_t* encoding,
                                                     uint32_t* channels, uint32_t* bitsPerSample, uint32_t* sampleRate,
                                                     uint32_t* minBitrate, uint32_t* maxBitrate, uint32_t* bitrate) {
  return GetAudioCodec(__func__, server, &Records::audioEncoders, index, encoding, channels, bitsPerSample, sampleRate,
                       {minBitrate, maxBitrate, bitrate});
}

uint32_t ORVA_SET_COMMUNICATION_SERVER_AUDIO_DECODER(void* server, uint32_t index, uint32_t encoding, uint32_t channels,
                                                     uint32_t bitsPerSample, uint32_t sampleRate, uint32_t minBitrate,
                                                     uint32_t maxBitrate, uint32_t bitrate) {
  return SetAudioCodec(__func__, server, &Records::audioDecoders, index, {ORVA_AUDIO_G711_ULAW},
                       {encoding, channels, bitsPerSample, sampleRate, {minBitrate, maxBitrate, bitrate}});
}

uint32_t ORVA_GET_COMMUNICATION_SERVER_AUDIO_DECODER(void* server, uint32_t index, uint32_t* encoding,
                                                     uint32_t* channels, uint32_t* bitsPerSample, uint32_t* sampleRate,
                                                     uint32_t* minBitrate, uint32_t* maxBitrate, uint32_t* bitrate) {
  return GetAudioCodec(__func__, server, &Records::audioDecoders, index, encoding, channels, bitsPerSample, sampleRate,
                       {minBitrate, maxBitrate, bitrate});
}

uint32_t ORVA_SET_COMMUNICATION_SERVER_PROFILE(void* server, uint32_t index, const char* streamUri,
                                               uint32_t videoSource, uint32_t audioSource, uint32_t videoEncoder,
                                               uint32_t audioEncoder) {
  const auto target = Locate<Server>(server);
  target.Log(__func__, "%d, %d, %d, %d, %d", index, videoSource, audioSource, videoEncoder, audioEncoder);
  if (!AreSet(streamUri)) return status::InvalidArgument;
  return Export(target, [&](Server& object) {
    return object.SetProfile(index, {streamUri, videoSource, audioSource, videoEncoder, audioEncoder});
  });
}

uint32_t ORVA_GET_COMMUNICATION_SERVER_PROFILE(void* server, uint32_t index, const char** streamUri,
                                               uint32_t* videoSource, uint32_t* audioSource, uint32_t* videoEncoder,
                                               uint32_t* audioEncoder) {
  const auto target = Locate<Server>(server);
  target.Log(__func__, "%d", index);
  return WithRecord(target, &Records::profiles, index, [&](const auto& profile) {
    PutProfile(profile, streamUri, videoSource, audioSource, videoEncoder, audioEncoder);
  });
}

uint32_t ORVA_SET_COMMUNICATION_SERVER_PTZ(void* server, uint32_t profile, double minPan, double maxPan, double minTilt,
                                           double maxTilt, double minZoom, double maxZoom, double minPanTiltSpeed,
                                           double maxPanTiltSpeed, double defaultPanTiltSpeed, double minZoomSpeed,
                                           double maxZoomSpeed, double defaultZoomSpeed) {
  const auto target = Locate<Server>(server);
  target.Log(__func__, "%d", profile);
  if (!AreUsable({minPan, maxPan, minTilt, maxTilt, minZoom, maxZoom, minPanTiltSpeed, maxPanTiltSpeed,
                  defaultPanTiltSpeed, minZoomSpeed, maxZoomSpeed, defaultZoomSpeed}))
    return status::InvalidArgument;
  return WithRecord(target, &Records::ptz, profile, [&](auto& ptz) {
    ptz = {.isSet = true,
           .pan = {minPan, maxPan},
           .tilt = {minTilt, maxTilt},
           .zoom = {minZoom, maxZoom},
           .panTiltSpeed = {minPanTiltSpeed, maxPanTiltSpeed},
           .zoomSpeed = {minZoomSpeed, maxZoomSpeed},
           .defaultPanTiltSpeed = defaultPanTiltSpeed,
           .defaultZoomSpeed = defaultZoomSpeed};
  });
}

uint32_t ORVA_GET_COMMUNICATION_SERVER_PTZ(void* server, uint32_t profile, double* minPan, double* maxPan,
                                           double* minTilt, double* maxTilt, double* minZoom, double* maxZoom,
                                           double* minPanTiltSpeed, double* maxPanTiltSpeed,
                                           double* defaultPanTiltSpeed, double* minZoomSpeed, double* maxZoomSpeed,
                                           double* defaultZoomSpeed) {
  const auto target = Locate<Server>(server);
  target.Log(__func__, "%d", profile);
  return WithRecord(target, &Records::ptz, profile, [&](const auto& ptz) {
    PutRange(minPan, maxPan, ptz.pan);
    PutRange(minTilt, maxTilt, ptz.tilt);
    PutRange(minZoom, maxZoom, ptz.zoom);
    PutRange(minPanTiltSpeed, maxPanTiltSpeed, ptz.panTiltSpeed);
    PutRange(minZoomSpeed, maxZoomSpeed, ptz.zoomSpeed);
    Put(defaultPanTiltSpeed, ptz.defaultPanTiltSpeed);
    Put(defaultZoomSpeed, ptz.defaultZoomSpeed);
  });
}

uint32_t ORVA_LOAD_COMMUNICATION_SERVER_PTZ_LOCAL_PRESET(void* server, uint32_t profile, uint32_t number,
                                                         const char* name) {
  const auto target = Locate<Server>(server);
  target.Log(__func__, "%d, %d", profile, number);
  if (!AreSet(name)) return status::InvalidArgument;
  return Export(target, [&](Server& object) { return object.LoadPreset(profile, number, name); });
}

uint32_t ORVA_LOAD_COMMUNICATION_SERVER_PTZ_LOCAL_TOUR(void* server, uint32_t profile, uint32_t number,
                                                       const char* name, const uint32_t* presets,
                                                       const double* panTiltSpeeds, const double* zoomSpeeds,
                                                       const double* staySeconds, uint32_t spotCount) {
  const auto target = Locate<Server>(server);
  target.Log(__func__, "%d, %d", profile, number);
  return Export(target, [&](Server& object) {
    const auto tour = ToTour(name, presets, panTiltSpeeds, zoomSpeeds, staySeconds, spotCount);
    return tour ? object.LoadTour(profile, number, *tour) : status::InvalidArgument;
  });
}

uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_GET_CUSTOM_PROPERTY_CALLBACK(void* server,
                                                                         ORVA_ONVIF_GET_PROPERTY_CALLBACK callback,
                                                                         void* user) {
  return Register(__func__, server, &Callbacks::getProperty, callback, user);
}

uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_SET_CUSTOM_PROPERTY_CALLBACK(void* server,
                                                                         ORVA_ONVIF_SET_PROPERTY_CALLBACK callback,
                                                                         void* user) {
  return Register(__func__, server, &Callbacks::setProperty, callback, user);
}

uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_PROFILE_VIDEO_SETUP_CALLBACK(void* server,
                                                                         ORVA_ONVIF_VIDEO_SETUP_CALLBACK callback,
                                                                         void* user) {
  return Register(__func__, server, &Callbacks::videoSetup, callback, user);
}

uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_PROFILE_AUDIO_SETUP_CALLBACK(void* server,
                                                                         ORVA_ONVIF_AUDIO_SETUP_CALLBACK callback,
                                                                         void* user) {
  return Register(__func__, server, &Callbacks::audioSetup, callback, user);
}

uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_PTZ_SET_HOME_CALLBACK(void* server, ORVA_ONVIF_NODE_CALLBACK callback,
                                                                  void* user) {
  return Register(__func__, server, &Callbacks::setHome, callback, user);
}

uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_PTZ_SET_PRESET_CALLBACK(void* server,
                                                                    ORVA_ONVIF_SET_PRESET_CALLBACK callback,
                                                                    void* user) {
  return Register(__func__, server, &Callbacks::setPreset, callback, user);
}

uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_PTZ_SET_TOUR_CALLBACK(void* server, ORVA_ONVIF_SET_TOUR_CALLBACK callback,
                                                                  void* user) {
  return Register(__func__, server, &Callbacks::setTour, callback, user);
}

uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_PTZ_GOTO_HOME_CALLBACK(void* server, ORVA_ONVIF_GOTO_HOME_CALLBACK callback,
                                                                   void* user) {
  return Register(__func__, server, &Callbacks::gotoHome, callback, user);
}

uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_PTZ_GOTO_PRESET_CALLBACK(void* server,
                                                                     ORVA_ONVIF_GOTO_PRESET_CALLBACK callback,
                                                                     void* user) {
  return Register(__func__, server, &Callbacks::gotoPreset, callback, user);
}

uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_PTZ_GOTO_TOUR_CALLBACK(void* server, ORVA_ONVIF_GOTO_TOUR_CALLBACK callback,
                                                                   void* user) {
  return Register(__func__, server, &Callbacks::gotoTour, callback, user);
}

uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_PTZ_MOVE_CONTINUOUS_CALLBACK(void* server,
                                                                         ORVA_ONVIF_VELOCITY_CALLBACK callback,
                                                                         void* user) {
  return Register(__func__, server, &Callbacks::moveContinuous, callback, user);
}

uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_PTZ_MOVE_RELATIVE_CALLBACK(void* server, ORVA_ONVIF_MOVE_CALLBACK callback,
                                                                       void* user) {
  return Register(__func__, server, &Callbacks::moveRelative, callback, user);
}

uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_PTZ_MOVE_ABSOLUTE_CALLBACK(void* server, ORVA_ONVIF_MOVE_CALLBACK callback,
                                                                       void* user) {
  return Register(__func__, server, &Callbacks::moveAbsolute, callback, user);
}

uint32_t ORVA_REGISTER_COMMUNICATION_SERVER_PTZ_MOVE_STOP_CALLBACK(void* server, ORVA_ONVIF_NODE_CALLBACK callback,
                                                                   void* user) {
  return Register(__func__, server, &Callbacks::stop, callback, user);
}
