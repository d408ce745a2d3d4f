// Reads what a device has, when the client connects to it.
#include "companions/log.h"
#include "companions/onvif/client/client_state.h"
#include "companions/onvif/schema.h"

#include <span>

namespace orva::onvif {
namespace {

using Outcome = Reply::Outcome;

constexpr std::chrono::seconds LongestSilence{40}; // a few requests that get no answer; half before the first answer
constexpr std::chrono::seconds OptionsLimit{120};  // from the start; then the host learns of the rest
constexpr size_t MostItems = 1024;                 // limits every list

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

template <class Configuration, class Settings, class Options>
RemoteEncoder<Settings, Options> ReadEncoder(Element element) {
  Configuration configuration;
  Read(element, configuration);
  return {element.Token(), configuration.settings, std::nullopt};
}

class InventoryReader {
 public:
  InventoryReader(Connection& connection, const Connection::IsCanceled& isCanceled)
      : connection(connection),
        isCanceled([this, &isCanceled] { return isCanceled() || Clock::now() > lastAnswer + LongestSilence; }) {}

  // What the device does not answer stays unreported, and all that follows once it has been silent for too long. So the
  // streams come first, and at the end the options, for which a recorder takes long and which few hosts need.
  Inventory Run() {
    const Reply clock = connection.ReadClock(isCanceled);
    if (clock.outcome != Outcome::Unanswered) lastAnswer = Clock::now();
    isGivenUp = clock.outcome == Outcome::NoContact;
    if (isGivenUp) CompanionLog("[ONVIF] the device does not answer: %s", clock.reason.c_str());
    Inventory inventory;
    inventory.profiles = ReadProfiles();
    for (RemoteProfile& profile : ItemsOf(inventory.profiles)) profile.streamUri = ReadStreamUri(profile.token);
    if (!IsMedia2() || Offers(ns::Media)) ReadSourcesAndEncoders(inventory);
    inventory.identity = ReadIdentity();
    for (auto& encoder : ItemsOf(inventory.videoEncoders))
      encoder.options =
          ReadVideoOptions(AskOptions("GetVideoEncoderConfigurationOptions", encoder.token).Payload()["Options"]);
    for (auto& encoder : ItemsOf(inventory.audioEncoders))
      encoder.options = ReadAudioOptions(AskOptions("GetAudioEncoderConfigurationOptions", encoder.token).Payload());
    return inventory;
  }

 private:
  using Clock = std::chrono::steady_clock;

  template <class Item>
  static std::span<Item> ItemsOf(Reported<Item>& list) {
    return list ? std::span(*list) : std::span<Item>();
  }

  Reply Ask(XmlNamespace service, const char* operation, const Connection::Fill& fill = {}) {
    if (isGivenUp) return {};
    Reply reply = connection.Send(service, operation, fill, isCanceled);
    if (reply.outcome != Outcome::Unanswered) lastAnswer = Clock::now();
    // Once the login has worked, a refusal only means that this account lacks a right.
    isGivenUp = reply.outcome == Outcome::NoContact || (reply.outcome == Outcome::Unauthorized && !hasLogin);
    return reply;
  }

  // The oldest cameras know only GetCapabilities, which doesn't name Media2. New ones may have that alone, or keep
  // there the profiles that the older service can't describe.
  Reported<RemoteProfile> ReadProfiles() {
    AskForCapabilities();
    if (!Offers(ns::Media)) AskForServices();
    Reported<RemoteProfile> profiles;
    if (Offers(ns::Media) || !Offers(ns::Media2)) profiles = AskForProfiles();
    if (profiles && !profiles->empty()) return profiles;
    AskForServices();
    if (!Offers(ns::Media2)) return profiles;
    media = ns::Media2;
    return AskForProfiles();
  }

  void AskForCapabilities() {
    const Reply reply = Ask(ns::Device, "GetCapabilities", [](Writer request) { request.Put("tds:Category", "All"); });
    const Element capabilities = reply.Payload()["Capabilities"];
    SetAddresses({{ns::Device.uri, capabilities["Device"]["XAddr"].Text()},
                  {ns::Media.uri, capabilities["Media"]["XAddr"].Text()},
                  {ns::Ptz.uri, capabilities["PTZ"]["XAddr"].Text()}});
  }

  void AskForServices() {
    const Reply reply =
        Ask(ns::Device, "GetServices", [](Writer request) { request.Put("tds:IncludeCapability", false); });
    std::map<std::string, std::string> found;
    for (const Element service : reply.Payload().All("Service"))
      found[service["Namespace"].Text()] = service["XAddr"].Text();
    SetAddresses(std::move(found));
  }

  void SetAddresses(std::map<std::string, std::string> found) {
    std::erase_if(found, [](const auto& entry) { return entry.second.empty(); });
    found.merge(addresses);
    addresses = std::move(found);
    for (const XmlNamespace service : {ns::Media, ns::Media2, ns::Ptz})
      connection.SetAddress(service, addresses[service.uri], addresses[ns::Device.uri]);
  }

  bool Offers(XmlNamespace service) { return !addresses[service.uri].empty(); }

  // In Media2 the parts of a profile have a common parent.
  Reported<RemoteProfile> AskForProfiles() {
    const Reply reply = Ask(media, "GetProfiles", [&](Writer request) {
      if (IsMedia2()) request.Put("tr2:Type", "All"); // else they come without their parts
    });
    hasLogin |= bool(reply);
    return ReadList(reply.Payload(), "Profiles", [&](Element profile) {
      const auto part = [&](const char* name, const char* nameInMedia2) {
        return IsMedia2() ? profile["Configurations"][nameInMedia2] : profile[name];
      };
      return RemoteProfile{.token = profile.Token(),
                           .videoSource = part("VideoSourceConfiguration", "VideoSource")["SourceToken"].Text(),
                           .audioSource = part("AudioSourceConfiguration", "AudioSource")["SourceToken"].Text(),
                           .videoEncoder = part("VideoEncoderConfiguration", "VideoEncoder").Token(),
                           .audioEncoder = part("AudioEncoderConfiguration", "AudioEncoder").Token(),
                           .ptzConfiguration = part("PTZConfiguration", "PTZ").Token(),
                           .streamUri = {}};
    });
  }

  std::optional<std::string> ReadStreamUri(const std::string& profile) {
    const Reply reply = Ask(media, "GetStreamUri", [&](Writer request) {
      if (IsMedia2())
        request.Put("tr2:Protocol", "RtspUnicast");
      else
        request.Add("trt:StreamSetup").Put("tt:Stream", "RTP-Unicast").Add("tt:Transport").Put("tt:Protocol", "RTSP");
      request.Put(media("ProfileToken"), profile);
    });
    const Element answer = reply.Payload();
    const std::string uri = (IsMedia2() ? answer : answer["MediaUri"])["Uri"].Text();
    return uri.empty() ? std::nullopt : std::optional(connection.ReachableStream(uri));
  }

  void ReadSourcesAndEncoders(Inventory& inventory) {
    inventory.videoSources = ReadList(Ask(ns::Media, "GetVideoSources").Payload(), "VideoSources", [](Element source) {
      return RemoteSource<VideoSource>{source.Token(),
                                       {ReadResolution(source["Resolution"]), source["Framerate"].Or(0u)}};
    });
    inventory.audioSources = ReadList(Ask(ns::Media, "GetAudioSources").Payload(), "AudioSources", [](Element source) {
      return RemoteSource<AudioSource>{source.Token(), {source["Channels"].Or(0u)}};
    });
    inventory.videoEncoders = ReadList(Ask(ns::Media, "GetVideoEncoderConfigurations").Payload(), "Configurations",
                                       ReadEncoder<VideoEncoderConfiguration, VideoSettings, VideoOptions>);
    inventory.audioEncoders = ReadList(Ask(ns::Media, "GetAudioEncoderConfigurations").Payload(), "Configurations",
                                       ReadEncoder<AudioEncoderConfiguration, AudioSettings, AudioOptions>);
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

  Reply AskOptions(const char* operation, const std::string& encoder) {
    if (Clock::now() > start + OptionsLimit) return {};
    return Ask(ns::Media, operation, [&](Writer request) { request.Put("trt:ConfigurationToken", encoder); });
  }

  bool IsMedia2() const { return media.uri == ns::Media2.uri; }

  Connection& connection;
  const Connection::IsCanceled isCanceled;
  const Clock::time_point start = Clock::now();
  Clock::time_point lastAnswer = start - LongestSilence / 2;
  std::map<std::string, std::string> addresses; // by namespace, as the device reports them
  XmlNamespace media = ns::Media;
  bool hasLogin = false, isGivenUp = false;
};

} // namespace

Inventory ReadInventory(Connection& connection, const Connection::IsCanceled& isCanceled) {
  return InventoryReader(connection, isCanceled).Run();
}

} // namespace orva::onvif
