// Reads what a device has, when the client connects to it.
#include "companions/log.h"
#include "companions/onvif/client/client_state.h"
#include "companions/onvif/schema.h"

namespace orva::onvif {
namespace {

using Outcome = Reply::Outcome;

constexpr std::chrono::seconds InventoryLimit{120};
constexpr size_t MostItems = 1024; // limits every list

// `read` turns one element into an item.
template <class Read>
auto ReadList(Element parent, const char* name, Read read) -> Reported<std::invoke_result_t<Read, Element>> {
  if (!parent) return std::nullopt;
  std::vector<std::invoke_result_t<Read, Element>> items;
  for (const Element element : parent.All(name))
    if (items.size() < MostItems) items.push_back(read(element));
  return items;
}

Resolution ReadResolution(Element element) {
  Resolution resolution;
  Read(element, resolution);
  return resolution;
}

Reported<VideoOptions> ReadVideoOptions(Element options) {
  if (!options) return std::nullopt;
  std::vector<VideoOptions> sets;
  for (const char* name : VideoEncodingNames) {
    const Element extended = options["Extension"][name], codec = options[name] ? options[name] : extended;
    if (!codec) continue;
    const auto kilobits = ReadRange<uint32_t>(extended["BitrateRange"]);
    sets.push_back({.encoding = Named<VideoEncoding>(VideoEncodingNames, name),
                    .resolutions = *ReadList(codec, "ResolutionsAvailable", ReadResolution),
                    .frameRate = ReadRange<uint32_t>(codec["FrameRateRange"]),
                    .quality = ReadRange<uint32_t>(options["QualityRange"]),
                    .bitrate = {FromKilobits(kilobits.minimum), FromKilobits(kilobits.maximum)},
                    .gop = ReadRange<uint32_t>(codec["GovLengthRange"])});
  }
  return sets;
}

// One element for each number is right, but several numbers in one element occur too.
std::vector<uint32_t> ReadNumbers(Element list) {
  std::vector<uint32_t> numbers;
  for (const Element item : list.All("Items"))
    for (const std::string& word : SplitList(item.Text()))
      if (uint32_t number = 0; Value(word.c_str()).Read(number)) numbers.push_back(number);
  return numbers;
}

AudioOptions ReadAudioOption(Element element) {
  AudioOptions options{Named<AudioEncoding>(AudioEncodingNames, element["Encoding"].Text()),
                       ReadNumbers(element["BitrateList"]), ReadNumbers(element["SampleRateList"])};
  for (uint32_t& bitrate : options.bitrates) bitrate = FromKilobits(bitrate);
  return options;
}

// Some cameras leave out one of the two levels that are both called "Options".
Reported<AudioOptions> ReadAudioOptions(Element response) {
  return ReadList(response["Options"]["Encoding"] ? response : response["Options"], "Options", ReadAudioOption);
}

class InventoryReader {
 public:
  InventoryReader(Connection& connection, const Connection::IsCanceled& isCanceled)
      : connection(connection), isCanceled([&isCanceled, end = std::chrono::steady_clock::now() + InventoryLimit] {
          return isCanceled() || std::chrono::steady_clock::now() > end;
        }) {}

  Inventory Run() {
    if (const Reply clock = connection.ReadClock(isCanceled); clock.outcome == Outcome::NoContact) {
      CompanionLog("[ONVIF] the device does not answer: %s", clock.reason.c_str());
      return {};
    }
    FindServices();
    Inventory inventory;
    inventory.profiles = ReadProfiles();
    inventory.identity = ReadIdentity();
    ReadSources(inventory);
    ReadEncoders(inventory);
    return isGivenUp ? Inventory() : inventory;
  }

 private:
  Reply Ask(XmlNamespace service, const char* operation, const Connection::Fill& fill = {}) {
    if (isGivenUp) return {};
    Reply reply = connection.Send(service, operation, fill, isCanceled);
    // Once the login has worked, a refusal only means that this account lacks a right.
    isGivenUp = reply.outcome == Outcome::NoContact || (reply.outcome == Outcome::Unauthorized && !hasProfiles);
    return reply;
  }

  void FindServices() {
    const Reply reply = Ask(ns::Device, "GetCapabilities", [](Writer request) { request.Put("tds:Category", "All"); });
    const Element capabilities = reply.Payload()["Capabilities"];
    std::map<std::string, std::string> reported = {{ns::Device.uri, capabilities["Device"]["XAddr"].Text()},
                                                   {ns::Media.uri, capabilities["Media"]["XAddr"].Text()},
                                                   {ns::Ptz.uri, capabilities["PTZ"]["XAddr"].Text()}};
    if (reported[ns::Media.uri].empty()) {
      const Reply services =
          Ask(ns::Device, "GetServices", [](Writer request) { request.Put("tds:IncludeCapability", false); });
      for (const Element service : services.Payload().All("Service"))
        reported[service["Namespace"].Text()] = service["XAddr"].Text();
    }
    for (const XmlNamespace service : {ns::Media, ns::Ptz})
      connection.SetAddress(service, reported[service.uri], reported[ns::Device.uri]);
  }

  Identity ReadIdentity() {
    const Reply reply = Ask(ns::Device, "GetDeviceInformation"), scopeReply = Ask(ns::Device, "GetScopes");
    const auto text = [&](const char* name) { return reply.Payload()[name].Text(); };
    std::vector<std::string> scopes;
    for (const Element scope : scopeReply.Payload().All("Scopes")) scopes.push_back(scope["ScopeItem"].Text());
    return {text("Manufacturer"),          text("Model"),      text("FirmwareVersion"),
            text("SerialNumber"),          text("HardwareId"), ScopeValue(scopes, "name"),
            ScopeValue(scopes, "location")};
  }

  std::optional<std::string> ReadStreamUri(const std::string& profile) {
    const Reply reply = Ask(ns::Media, "GetStreamUri", [&](Writer request) {
      request.Add("trt:StreamSetup").Put("tt:Stream", "RTP-Unicast").Add("tt:Transport").Put("tt:Protocol", "RTSP");
      request.Put("trt:ProfileToken", profile);
    });
    const std::string uri = reply.Payload()["MediaUri"]["Uri"].Text();
    return uri.empty() ? std::nullopt : std::optional(uri);
  }

  Reported<RemoteProfile> ReadProfiles() {
    const Reply reply = Ask(ns::Media, "GetProfiles");
    hasProfiles = bool(reply);
    return ReadList(reply.Payload(), "Profiles", [&](Element profile) {
      return RemoteProfile{.token = profile.Token(),
                           .videoSource = profile["VideoSourceConfiguration"]["SourceToken"].Text(),
                           .audioSource = profile["AudioSourceConfiguration"]["SourceToken"].Text(),
                           .videoEncoder = profile["VideoEncoderConfiguration"].Token(),
                           .audioEncoder = profile["AudioEncoderConfiguration"].Token(),
                           .ptzConfiguration = profile["PTZConfiguration"].Token(),
                           .streamUri = ReadStreamUri(profile.Token())};
    });
  }

  void ReadSources(Inventory& inventory) {
    inventory.videoSources = ReadList(Ask(ns::Media, "GetVideoSources").Payload(), "VideoSources", [](Element source) {
      return RemoteSource<VideoSource>{source.Token(),
                                       {ReadResolution(source["Resolution"]), source["Framerate"].Or(0u)}};
    });
    inventory.audioSources = ReadList(Ask(ns::Media, "GetAudioSources").Payload(), "AudioSources", [](Element source) {
      return RemoteSource<AudioSource>{source.Token(), {source["Channels"].Or(0u)}};
    });
  }

  Reply AskOptions(const char* operation, Element configuration) {
    return Ask(ns::Media, operation,
               [&](Writer request) { request.Put("trt:ConfigurationToken", configuration.Token()); });
  }

  void ReadEncoders(Inventory& inventory) {
    const Reply video = Ask(ns::Media, "GetVideoEncoderConfigurations");
    inventory.videoEncoders = ReadList(video.Payload(), "Configurations", [&](Element element) {
      VideoEncoderConfiguration configuration;
      Read(element, configuration);
      return RemoteEncoder<VideoSettings, VideoOptions>{
          element.Token(), configuration.settings,
          ReadVideoOptions(AskOptions("GetVideoEncoderConfigurationOptions", element).Payload()["Options"])};
    });
    const Reply audio = Ask(ns::Media, "GetAudioEncoderConfigurations");
    inventory.audioEncoders = ReadList(audio.Payload(), "Configurations", [&](Element element) {
      AudioEncoderConfiguration configuration;
      Read(element, configuration);
      return RemoteEncoder<AudioSettings, AudioOptions>{
          element.Token(), configuration.settings,
          ReadAudioOptions(AskOptions("GetAudioEncoderConfigurationOptions", element).Payload())};
    });
  }

  Connection& connection;
  const Connection::IsCanceled isCanceled;
  bool hasProfiles = false, isGivenUp = false;
};

} // namespace

Inventory ReadInventory(Connection& connection, const Connection::IsCanceled& isCanceled) {
  return InventoryReader(connection, isCanceled).Run();
}

} // namespace orva::onvif
