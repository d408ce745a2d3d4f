// These are the client's exports, apart from PTZ.
#include "control/onvif/client.h"
#include "include/orva/media.h"
#include "include/orva/onvif.h"

using namespace orva;

namespace {

using Client = CAVCommunicationClient;
using Records = Client::Records;

// The records and the camera's requests count sample rates in kHz, the host in Hz: getters
// multiply by this, the audio setter divides.
constexpr uint32_t HertzPerKilohertz = 1000;

// ONVIF tells no sample size; hosts get the bits of an 8-bit sample of all channels.
uint32_t BitsOf(uint32_t channels) { return 8 * channels; }

// The caller passes its own `__func__`, since in here that would name this helper. The index is
// logged before it is checked.
Locator<Client> LoggedClient(const char* name, void* client, int32_t index) {
  auto target = Locate<Client>(client);
  target.Log(name, "%d", index);
  return target;
}

// Serves the getters that need only the records. With holds the current set through a shared
// pointer while `use` runs, so a set that is replaced meanwhile stays valid until the call ends.
// Before the first start the lists are there but empty, so even index 0 is then InvalidArgument,
// not WrongState.
template <class Record, class Use>
Status WithRecord(const Locator<Client>& client, Records::List<Record> Records::*list, int32_t index, Use use) {
  return Export(client, [&](const Client& object) { return object.With(list, index, use); });
}

// Tells how many option sets an encoder has; the option exports take 0 up to that count less one.
// A listed encoder can still lack its options, which is WrongState, while an empty list gives 0.
template <class Encoder>
Status GetOptionCount(const Locator<Client>& client, Records::List<Encoder> Records::*list, int32_t index,
                      int32_t* optionCount, uint32_t* reserved) {
  return WithRecord(client, list, index, [&](const Encoder& encoder) {
    if (!encoder.options) return Fail(status::WrongState, "the camera has not reported the encoder's options");
    Put(optionCount, int32_t(encoder.options->size()));
    Put(reserved, 0u);
    return status::Success;
  });
}

// Two lookups in a row, each with its own check: `index` picks the encoder in the records, then
// `option` picks the set in that encoder. With two encoders of one option each, 1 and 0 succeed,
// while 1 and 1 is InvalidArgument from the second lookup.
template <class Encoder, class Use>
Status WithOption(const Locator<Client>& client, Records::List<Encoder> Records::*list, int32_t index, int32_t option,
                  Use use) {
  return WithRecord(client, list, index,
                    [&](const Encoder& encoder) { return Client::WithItem(encoder.options, option, use); });
}

// Fills outputs made for several choices with the one value there is. For 16000 that is the list
// {16000}, the count 1 and the current value 16000.
void PutListOfOne(uint32_t* list, int32_t* count, uint32_t* current, uint32_t value) {
  Put(list, value);
  Put(count, 1);
  Put(current, value);
}

// `ask` gets the camera, the token of the profile's encoder, and the profile.
template <class Ask>
Status AskEncoder(const Locator<Client>& client, int32_t profile, std::string onvif::RemoteProfile::*encoder, Ask ask) {
  return AskCamera(client, profile, [&](onvif::Client& camera, const Client::Profile& record) {
    const std::string& token = record.remote.*encoder;
    // A profile without that encoder has an empty token; it ends here with Failed, before the
    // camera is asked.
    return token.empty() ? Fail(status::Failed, "profile %d has no such encoder", profile) : ask(camera, token, record);
  });
}

} // namespace

// The handle is written only once the client has been made; after a failure `*client` still has
// its old content.
uint32_t ORVA_CREATE_COMMUNICATION_ONVIF_CLIENT(const char* address, void** client, const char* user,
                                                const char* password) {
  if (!AreSet(address, client)) return status::InvalidArgument;
  return Export([&] {
    const onvif::Account fallback = onvif::DefaultAccount();
    // Each missing half is filled on its own: a user with a null password gets the default
    // password. An empty string is not null, so it is passed on as given.
    const auto camera =
        onvif::EKONVIF_CREATE_CLIENT(address, {user ? user : fallback.user, password ? password : fallback.password});
    // End, not InvalidArgument, sets an unusable URL apart from a null argument.
    if (!camera) return Fail(status::End, "the address is no usable URL of a camera");
    if (!user || !password) WriteLog("[ONVIF] the client logs in with the default account");
    *client = Handles<Client>().Add(std::make_shared<Client>(camera));
    return Logged(status::Success, "ORVA_CREATE_COMMUNICATION_ONVIF_CLIENT( %08X )", *client);
  });
}

uint32_t ORVA_DESTROY_COMMUNICATION_CLIENT(void* client) {
  return LoggedExport(__func__, Withdraw<Client>(client), &Client::Destroy);
}

uint32_t ORVA_START_COMMUNICATION_CLIENT(void* client) {
  return LoggedExport(__func__, Locate<Client>(client), &Client::Start);
}

uint32_t ORVA_STOP_COMMUNICATION_CLIENT(void* client) {
  return LoggedExport(__func__, Locate<Client>(client), &Client::Stop);
}

uint32_t ORVA_REGISTER_COMMUNICATION_CLIENT_CONNECTED_CALLBACK(void* client, ORVA_ONVIF_CONNECTED_CALLBACK callback,
                                                               void* user) {
  return LoggedExport(__func__, Locate<Client>(client),
                      [&](Client& object) { object.callbacks.connected.Set(callback, user); });
}

uint32_t ORVA_GET_COMMUNICATION_CLIENT_VIDEO_SOURCE_INFO(void* client, int32_t index, uint32_t* width, uint32_t* height,
                                                         uint32_t* frameRate) {
  return WithRecord(LoggedClient(__func__, client, index), &Records::videoSources, index, [&](const auto& source) {
    Put(width, source.width);
    Put(height, source.height);
    Put(frameRate, source.frameRate);
  });
}

uint32_t ORVA_GET_COMMUNICATION_CLIENT_AUDIO_SOURCE_INFO(void* client, int32_t index, uint32_t* channels,
                                                         uint32_t* bitsPerSample, uint32_t* sampleRate) {
  // The record's own `bitsPerSample` is not read; the number is worked out from the channels. A
  // source of 2 channels at 8 kHz gives 2, 16 and 8000.
  return WithRecord(LoggedClient(__func__, client, index), &Records::audioSources, index, [&](const auto& source) {
    Put(channels, source.channels);
    Put(bitsPerSample, BitsOf(source.channels));
    Put(sampleRate, source.sampleRate * HertzPerKilohertz);
  });
}

uint32_t ORVA_GET_COMMUNICATION_CLIENT_VIDEO_ENCODER_INFO(void* client, int32_t index, int32_t* optionCount,
                                                          uint32_t* reserved) {
  return GetOptionCount(LoggedClient(__func__, client, index), &Records::videoEncoders, index, optionCount, reserved);
}

uint32_t ORVA_GET_COMMUNICATION_CLIENT_AUDIO_ENCODER_INFO(void* client, int32_t index, int32_t* optionCount,
                                                          uint32_t* reserved) {
  return GetOptionCount(LoggedClient(__func__, client, index), &Records::audioEncoders, index, optionCount, reserved);
}

uint32_t ORVA_GET_COMMUNICATION_CLIENT_VIDEO_ENCODER_OPTION_INFO(
    void* client, int32_t index, int32_t option, uint32_t* encoding, uint32_t* widths, int32_t* widthCount,
    uint32_t* width, uint32_t* heights, int32_t* heightCount, uint32_t* height, uint32_t* minFrameRate,
    uint32_t* maxFrameRate, uint32_t* frameRate, uint32_t* minMode, uint32_t* maxMode, uint32_t* mode,
    uint32_t* minQuality, uint32_t* maxQuality, uint32_t* quality, uint32_t* minBitrate, uint32_t* maxBitrate,
    uint32_t* bitrate, uint32_t* minGop, uint32_t* maxGop, uint32_t* gop) {
  const auto target = Locate<Client>(client);
  target.Log(__func__, "%d, %d", index, option);
  return WithOption(target, &Records::videoEncoders, index, option, [&](const Client::COM_VID_ENC_OPTION& set) {
    Put(encoding, set.encoding);
    // Each array gets one entry per resolution in the same order, so equal positions belong
    // together: 1920x1080 and 1280x720 give {1920, 1280}, {1080, 720} and 2 for both counts. A
    // null array is skipped while the counts are still written, so a host can first ask how many
    // entries there will be.
    if (widths) std::ranges::transform(set.resolutions, widths, &onvif::Resolution::width);
    if (heights) std::ranges::transform(set.resolutions, heights, &onvif::Resolution::height);
    Put(widthCount, int32_t(set.resolutions.size()));
    Put(heightCount, int32_t(set.resolutions.size()));
    Put(width, set.resolution.width);
    Put(height, set.resolution.height);
    // The five triples stand in the order of the Setting members of COM_VID_ENC_OPTION. All are
    // uint32_t pointers, so the compiler will not notice two swapped rows.
    PutSettings({{{minFrameRate, maxFrameRate, frameRate},
                  {minMode, maxMode, mode},
                  {minQuality, maxQuality, quality},
                  {minBitrate, maxBitrate, bitrate},
                  {minGop, maxGop, gop}}},
                set);
  });
}

uint32_t ORVA_GET_COMMUNICATION_CLIENT_AUDIO_ENCODER_OPTION_INFO(
    void* client, int32_t index, int32_t option, uint32_t* encoding, uint32_t* channelList, int32_t* channelCount,
    uint32_t* channels, uint32_t* bitsList, int32_t* bitsCount, uint32_t* bitsPerSample, uint32_t* sampleRateList,
    int32_t* sampleRateCount, uint32_t* sampleRate, uint32_t* minBitrate, uint32_t* maxBitrate, uint32_t* bitrate) {
  return WithOption(Locate<Client>(client), &Records::audioEncoders, index, option,
                    [&](const Client::COM_AUD_ENC_OPTION& set) {
                      Put(encoding, set.encoding);
                      // The option holds a single value for channels, bits and sample rate, so
                      // these three lists have one entry; only the bitrate has a range. One
                      // channel at 16 kHz gives {1}, {8} and {16000}.
                      PutListOfOne(channelList, channelCount, channels, set.channels);
                      PutListOfOne(bitsList, bitsCount, bitsPerSample, BitsOf(set.channels));
                      PutListOfOne(sampleRateList, sampleRateCount, sampleRate, set.sampleRate * HertzPerKilohertz);
                      PutSetting({minBitrate, maxBitrate, bitrate}, set.bitrate);
                    });
}

uint32_t ORVA_GET_COMMUNICATION_CLIENT_PROFILE_INFO(void* client, int32_t profile, const char** streamUri,
                                                    uint32_t* videoSource, uint32_t* audioSource,
                                                    uint32_t* videoEncoder, uint32_t* audioEncoder) {
  return WithRecord(LoggedClient(__func__, client, profile), &Records::profiles, profile, [&](const auto& record) {
    PutProfile(record, streamUri, videoSource, audioSource, videoEncoder, audioEncoder);
  });
}

// Asks the camera at each call, unlike the profile info above, so it also shows a change made
// since the start. The encoder's token still comes from the records of that start.
uint32_t ORVA_GET_COMMUNICATION_CLIENT_PROFILE_VIDEO_PROPERTY(void* client, int32_t profile, uint32_t* encoding,
                                                              uint32_t* width, uint32_t* height, uint32_t* frameRate,
                                                              uint32_t* mode, uint32_t* quality, uint32_t* bitrate,
                                                              uint32_t* gop) {
  const auto ask = [&](onvif::Client& camera, const std::string& encoder, const Client::Profile&) {
    const auto settings = EKONVIF_GET_VIDEO_ENCODE(camera, encoder);
    if (!settings) return Fail(status::Failed, "the camera has not reported its video encoder");
    // Not taken from the answer: the video is given as H.264, which is also what the setter below
    // sends.
    Put(encoding, ORVA_VIDEO_H264);
    Put(width, settings->resolution.width);
    Put(height, settings->resolution.height);
    Put(frameRate, settings->frameRate);
    Put(mode, Client::Mode.current);
    Put(quality, settings->quality);
    Put(bitrate, settings->bitrate);
    Put(gop, settings->gop);
    return status::Success;
  };
  return AskEncoder(LoggedClient(__func__, client, profile), profile, &onvif::RemoteProfile::videoEncoder, ask);
}

// `encoding` and `mode` have no effect: the request names H.264 and carries no mode. The other
// values are sent together, without reading the present ones, so a host that wants to change one
// should get the property first and pass the rest back.
uint32_t ORVA_SET_COMMUNICATION_CLIENT_PROFILE_VIDEO_PROPERTY(void* client, int32_t profile,
                                                              [[maybe_unused]] uint32_t encoding, uint32_t width,
                                                              uint32_t height, uint32_t frameRate,
                                                              [[maybe_unused]] uint32_t mode, uint32_t quality,
                                                              uint32_t bitrate, uint32_t gop) {
  const auto ask = [&](onvif::Client& camera, const std::string& encoder, const Client::Profile&) {
    // The values go by position. `frameRate`, `quality`, `bitrate` and `gop` are all uint32_t, so
    // two swapped ones would still compile and set the wrong thing.
    return StatusOf(EKONVIF_SET_VIDEO_ENCODE(
        camera, encoder, {onvif::VideoEncoding::H264, {width, height}, frameRate, quality, bitrate, gop}));
  };
  return AskEncoder(LoggedClient(__func__, client, profile), profile, &onvif::RemoteProfile::videoEncoder, ask);
}

uint32_t ORVA_GET_COMMUNICATION_CLIENT_PROFILE_AUDIO_PROPERTY(void* client, int32_t profile, uint32_t* encoding,
                                                              uint32_t* channels, uint32_t* bitsPerSample,
                                                              uint32_t* sampleRate, uint32_t* bitrate) {
  const auto ask = [&](onvif::Client& camera, const std::string& encoder, const Client::Profile& record) {
    const auto settings = EKONVIF_GET_AUDIO_ENCODE(camera, encoder);
    if (!settings) return Fail(status::Failed, "the camera has not reported its audio encoder");
    Put(encoding, ORVA_AUDIO_AAC);
    // The channels, and with them the bits, come from the profile's record of the last start; only
    // the sample rate and the bitrate are asked now.
    Put(channels, record.audioChannels);
    Put(bitsPerSample, BitsOf(record.audioChannels));
    Put(sampleRate, settings->sampleRate * HertzPerKilohertz);
    Put(bitrate, settings->bitrate);
    return status::Success;
  };
  return AskEncoder(LoggedClient(__func__, client, profile), profile, &onvif::RemoteProfile::audioEncoder, ask);
}

uint32_t ORVA_SET_COMMUNICATION_CLIENT_PROFILE_AUDIO_PROPERTY(void* client, int32_t profile,
                                                              [[maybe_unused]] uint32_t encoding,
                                                              [[maybe_unused]] uint32_t channels,
                                                              [[maybe_unused]] uint32_t bitsPerSample,
                                                              uint32_t sampleRate, uint32_t bitrate) {
  const auto ask = [&](onvif::Client& camera, const std::string& encoder, const Client::Profile&) {
    // The bitrate goes before the sample rate here, the other way round than in the parameters.
    // The division drops what is below a full kHz: 16000 becomes 16, 44100 becomes 44, and a rate
    // under 1000 becomes 0.
    return StatusOf(EKONVIF_SET_AUDIO_ENCODE(camera, encoder,
                                             {onvif::AudioEncoding::Aac, bitrate, sampleRate / HertzPerKilohertz}));
  };
  return AskEncoder(LoggedClient(__func__, client, profile), profile, &onvif::RemoteProfile::audioEncoder, ask);
}

uint32_t ORVA_GET_COMMUNICATION_CLIENT_CUSTOM_PROPERTY(void* client, const char* name,
                                                       char value[ORVA_ONVIF_TEXT_SIZE]) {
  // Emptied first, so that the host finds an empty text after the failures below, a missing name
  // included.
  PutText(value, "");
  if (!AreSet(name)) return status::InvalidArgument;
  return LoggedExport(__func__, Locate<Client>(client), [&](const Client& object) {
    const auto text = EKONVIF_GET_CUSTOM_PROPERTY(*object.camera, name);
    PutText(value, text.value_or(""));
    // An unreported property and an empty one both leave `value` empty, but only the first is a
    // failure.
    return SuccessIf(text.has_value(), "the camera has not reported the property \"%s\"", name);
  });
}

uint32_t ORVA_SET_COMMUNICATION_CLIENT_CUSTOM_PROPERTY(void* client, const char* name, const char* value) {
  if (!AreSet(name, value)) return status::InvalidArgument;
  return LoggedExport(__func__, Locate<Client>(client), [&](const Client& object) {
    return StatusOf(EKONVIF_SET_CUSTOM_PROPERTY(*object.camera, name, value));
  });
}
