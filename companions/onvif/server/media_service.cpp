// Implements the media service: profiles, sources, and five kinds of configuration with four operations each.
#include "companions/onvif/server/model.h"

namespace orva::onvif {
namespace {

// Answers media requests from the model, and lets clients change encoder settings within the
// host's options. Each kind of configuration is a struct without state that names its token prefix
// and its map in the model, and knows how to write, describe and set one item. The templates below
// turn such a struct into operations, so a new kind needs only a struct and a line in
// MakeOperations. A request's token is resolved to a number first, which then serves as the key in
// the maps. Setting an encoder updates the model at once and queues a notice for the host.
constexpr TokenKind VideoSourceToken{"VideoSource_", "NoVideoSource"}, AudioSourceToken{"AudioSource_", "NoSource"};

Fault CannotModify() { return InvalidValue("ConfigModify", "The configuration is outside the options"); }

// Without a converter the items are written as they are. Bit rates pass ToKilobits here, while
// sample rates go out unconverted.
void WriteItems(Writer element, const std::vector<uint32_t>& items, uint32_t (*convert)(uint32_t) = nullptr) {
  for (const uint32_t item : items) element.Put("tt:Items", convert ? convert(item) : item);
}

// A client may always hand back the current value, even if the host gave a range that lacks it.
bool IsAllowed(uint32_t value, uint32_t current, Range<uint32_t> range) {
  // With a range of 1 to 30 and a current value of 50, 50 is accepted and 40 is not.
  return value == current || range.Contains(value);
}

Range<uint32_t> InKilobits(Range<uint32_t> range) { return {ToKilobits(range.minimum), ToKilobits(range.maximum)}; }

// The range is announced in whole kbit/s, so its ends may come back a little outside it.
uint32_t AcceptBitrate(uint32_t bitrate, uint32_t current, Range<uint32_t> range) {
  // An unchanged rate is returned before any check or clamping, so handing back the current
  // settings cannot alter them, even if they lie outside the range.
  if (bitrate == current) return current;
  // Both sides are compared in kbit/s, then the result is clamped in the host's own unit. If a
  // minimum of 64500 is announced as 64, a client sends 64000; that is within the announced range,
  // and the host gets 64500.
  if (!InKilobits(range).Contains(ToKilobits(bitrate))) throw CannotModify();
  return range.Clamp(bitrate);
}

struct VideoSourceKind {
  static constexpr const char* Name = "VideoSourceConfiguration";
  static constexpr TokenKind Token{"VideoSourceConfiguration_", "NoConfig"};
  // Pointers to members let the templates pick the right map of any model, and the right field of
  // any profile, without a switch over the kinds.
  static constexpr auto Items = &Model::videoSources;
  static constexpr auto OfProfile = &ServedProfile::videoSource;

  static void WriteConfiguration(Writer element, const Entity& entity, uint32_t number, const VideoSource& source) {
    Write(element, entity);
    // A source and its configuration share one number, so the source token follows from it without
    // a lookup.
    element.Put("tt:SourceToken", VideoSourceToken(number));
    element.Add("tt:Bounds")
        .Set("x", 0)
        .Set("y", 0)
        .Set("width", source.resolution.width)
        .Set("height", source.resolution.height);
  }

  static void WriteOptions(Writer options, uint32_t number, const VideoSource& source) {
    const Writer bounds = options.Add("tt:BoundsRange");
    // A range whose ends are equal tells the client that the value cannot be changed.
    const auto fixed = [&](const char* name, uint32_t value) {
      Write(bounds.Add(name), Range<uint32_t>{value, value});
    };
    fixed("tt:XRange", 0);
    fixed("tt:YRange", 0);
    fixed("tt:WidthRange", source.resolution.width);
    fixed("tt:HeightRange", source.resolution.height);
    options.Put("tt:VideoSourceTokensAvailable", VideoSourceToken(number));
  }

  // Accepts only what WriteConfiguration would give: the same source and the whole picture. For a
  // source of 1920 by 1080, a width of 1280 faults. As nothing but the name can differ, the host
  // gets no notice.
  static void Set(Call&, Element element, uint32_t number, const VideoSource& source) {
    const auto has = [&](const char* name, double value) {
      // A missing attribute reads as -1, which equals none of the expected values, so it is
      // refused and not taken for 0.
      return element["Bounds"].Attribute(name).Or(-1.0) == value;
    };
    if (element["SourceToken"].Text() != VideoSourceToken(number) || !has("x", 0) || !has("y", 0) ||
        !has("width", source.resolution.width) || !has("height", source.resolution.height))
      throw CannotModify();
  }
};

struct AudioSourceKind {
  static constexpr const char* Name = "AudioSourceConfiguration";
  static constexpr TokenKind Token{"AudioSourceConfiguration_", "NoConfig"};
  static constexpr auto Items = &Model::audioSources;
  static constexpr auto OfProfile = &ServedProfile::audioSource;

  static void WriteConfiguration(Writer element, const Entity& entity, uint32_t number, const AudioSource&) {
    Write(element, entity);
    element.Put("tt:SourceToken", AudioSourceToken(number));
  }

  static void WriteOptions(Writer options, uint32_t number, const AudioSource&) {
    options.Put("tt:InputTokensAvailable", AudioSourceToken(number));
  }

  // The source is the only thing to check here, and it cannot be swapped for another one.
  static void Set(Call&, Element element, uint32_t number, const AudioSource&) {
    if (element["SourceToken"].Text() != AudioSourceToken(number)) throw CannotModify();
  }
};

struct VideoEncoderKind {
  using Encoder = ServedEncoder<VideoSettings, VideoOptions>;
  static constexpr const char* Name = "VideoEncoderConfiguration";
  static constexpr TokenKind Token{"VideoEncoder_", "NoConfig"};
  static constexpr auto Items = &Model::videoEncoders;
  static constexpr auto OfProfile = &ServedProfile::videoEncoder;

  static void WriteConfiguration(Writer element, const Entity& entity, uint32_t, const Encoder& encoder) {
    Write(element, VideoEncoderConfiguration{entity, encoder.settings});
  }

  // Returns the element it has filled, so that WriteOptions can append the bit rate range to the
  // second copy.
  static Writer WriteH264Options(Writer h264, const VideoOptions& options) {
    for (const Resolution resolution : options.resolutions) Write(h264.Add("tt:ResolutionsAvailable"), resolution);
    Write(h264.Add("tt:GovLengthRange"), options.gop);
    Write(h264.Add("tt:FrameRateRange"), options.frameRate);
    // The interval can only be 1, and Set does not take it from the request into the settings.
    Write(h264.Add("tt:EncodingIntervalRange"), Range<uint32_t>{1, 1});
    return h264.Put("tt:H264ProfilesSupported", "Baseline");
  }

  // The bit rates have their place in an extension, which repeats all the rest.
  static void WriteOptions(Writer options, uint32_t, const Encoder& encoder) {
    Write(options.Add("tt:QualityRange"), encoder.options.quality);
    WriteH264Options(options.Add("tt:H264"), encoder.options);
    const Writer extended = WriteH264Options(options.Add("tt:Extension").Add("tt:H264"), encoder.options);
    Write(extended.Add("tt:BitrateRange"), InKilobits(encoder.options.bitrate));
  }

  static void Set(Call& call, Element element, uint32_t number, Encoder& encoder) {
    const auto& [current, options] = encoder;
    // Reading starts from a copy of the current settings, so the model stays untouched until every
    // check has passed, and a field that Read leaves alone keeps its value.
    VideoEncoderConfiguration configuration{{}, current};
    VideoSettings& asked = configuration.settings;
    // Read has to come first, as the other checks look at what it filled in. The encoding and
    // resolution must be among the options; the frame rate, quality and GOP length may also be the
    // current ones.
    if (!Read(element, configuration) || asked.encoding != options.encoding ||
        !std::ranges::count(options.resolutions, asked.resolution) ||
        !IsAllowed(asked.frameRate, current.frameRate, options.frameRate) ||
        !IsAllowed(asked.quality, current.quality, options.quality) || !IsAllowed(asked.gop, current.gop, options.gop))
      throw CannotModify();
    // This can still fault, so it precedes the assignment. It also needs the old bit rate, and
    // "current" refers to the encoder's own settings, which the next line overwrites.
    asked.bitrate = AcceptBitrate(asked.bitrate, current.bitrate, options.bitrate);
    encoder.settings = asked;
    // The notice takes copies, because it runs after the model is unlocked, when another request
    // may have changed the encoder.
    call.notices.push_back([number, asked](RequestHandler& host) { host.SetVideoEncoder(number, asked); });
  }
};

struct AudioEncoderKind {
  using Encoder = ServedEncoder<AudioSettings, AudioOptions>;
  static constexpr const char* Name = "AudioEncoderConfiguration";
  static constexpr TokenKind Token{"AudioEncoder_", "NoConfig"};
  static constexpr auto Items = &Model::audioEncoders;
  static constexpr auto OfProfile = &ServedProfile::audioEncoder;

  static void WriteConfiguration(Writer element, const Entity& entity, uint32_t, const Encoder& encoder) {
    Write(element, AudioEncoderConfiguration{entity, encoder.settings});
  }

  static void WriteOptions(Writer options, uint32_t, const Encoder& encoder) {
    const Writer option = options.Add("tt:Options");
    // The enumerator serves as the index, so the table of names must keep the order of the
    // enumeration.
    option.Put("tt:Encoding", AudioEncodingNames[size_t(encoder.options.encoding)]);
    WriteItems(option.Add("tt:BitrateList"), encoder.options.bitrates, ToKilobits);
    WriteItems(option.Add("tt:SampleRateList"), encoder.options.sampleRates);
  }

  // The listed bit rates are the ends of the host's range, and any rate between them will do.
  static void Set(Call& call, Element element, uint32_t number, Encoder& encoder) {
    const auto& [current, options] = encoder;
    AudioEncoderConfiguration configuration{{}, current};
    AudioSettings& asked = configuration.settings;
    // The check for an empty list protects minmax below, which is undefined for one.
    if (!Read(element, configuration) || asked.encoding != options.encoding ||
        !std::ranges::count(options.sampleRates, asked.sampleRate) || options.bitrates.empty())
      throw CannotModify();
    // The list need not be sorted: 64000 and 16000 give a range of 16000 to 64000, in which 32000
    // is accepted though it is not listed.
    const auto [lowest, highest] = std::ranges::minmax(options.bitrates);
    asked.bitrate = AcceptBitrate(asked.bitrate, current.bitrate, {lowest, highest});
    encoder.settings = asked;
    call.notices.push_back([number, asked](RequestHandler& host) { host.SetAudioEncoder(number, asked); });
  }
};

struct AudioDecoderKind { // belongs to no profile
  static constexpr const char* Name = "AudioDecoderConfiguration";
  static constexpr TokenKind Token{"AudioDecoder_", "NoConfig"};
  static constexpr auto Items = &Model::audioDecoders;

  static void WriteConfiguration(Writer element, const Entity& entity, uint32_t, const AudioOptions&) {
    Write(element, entity);
  }

  static void WriteOptions(Writer options, uint32_t, const AudioOptions& decoder) {
    // The element's name depends on the encoding: one named "G711" gives G711DecOptions.
    const Writer option = options.Add(ns::Schema(AudioEncodingNames[size_t(decoder.encoding)]) + "DecOptions");
    WriteItems(option.Add("tt:Bitrate"), decoder.bitrates, ToKilobits);
    WriteItems(option.Add("tt:SampleRateRange"), decoder.sampleRates);
  }

  // A decoder has no settings to take over. SetConfiguration still stores the name after this
  // returns.
  static void Set(Call&, Element, uint32_t, const AudioOptions&) {}
};

// True for kinds with an OfProfile member. Code that uses the member sits behind "if constexpr",
// so it is never compiled for the audio decoder.
template <class Kind>
concept PartOfProfiles = requires {
  Kind::OfProfile;
};

template <class Kind>
void WriteConfiguration(Writer element, const Model& model, uint32_t number) {
  // Each profile that refers to this number adds one: if three profiles refer to 0, 0 and 1, the
  // count for 0 is 2. For a kind outside the profiles it stays 0.
  uint32_t useCount = 0;
  if constexpr (PartOfProfiles<Kind>)
    for (const auto& profile : model.profiles) useCount += profile.second.*Kind::OfProfile == number;
  // The number must exist in the kind's map, or at() throws something that is not a Fault. The
  // callers take it from the map itself, from Find, or after a check with contains.
  Kind::WriteConfiguration(element, model.EntityOf(Kind::Token(number), useCount), number,
                           (model.*Kind::Items).at(number));
}

template <class Kind>
void GetConfigurations(Call& call) {
  for (const auto& item : call.model.*Kind::Items)
    WriteConfiguration<Kind>(call.response.Add("trt:Configurations"), call.model, item.first);
}

template <class Kind>
void GetConfiguration(Call& call) {
  // An unknown or missing token faults here, before anything is added to the response.
  const uint32_t number = Kind::Token.Find(call.model.*Kind::Items, call.request["ConfigurationToken"].Text());
  WriteConfiguration<Kind>(call.response.Add("trt:Configuration"), call.model, number);
}

const ServedProfile& ProfileOf(const Call& call) {
  // Find returns only numbers that are in the map, so at() cannot fail.
  return call.model.profiles.at(ProfileToken.Find(call.model.profiles, call.request["ProfileToken"].Text()));
}

// Answers for the named configuration, else for the named profile's, else for the first.
template <class Kind>
void GetOptions(Call& call) {
  const auto& items = call.model.*Kind::Items;
  // With no items the token stays empty and Find below faults, whatever the request names.
  std::string token = items.empty() ? "" : Kind::Token(items.begin()->first);
  if (!call.request["ProfileToken"].Text().empty()) {
    // Looked up for every kind, so an unknown profile faults even for decoders, which then keep
    // the first item's token.
    const ServedProfile& profile = ProfileOf(call);
    if constexpr (PartOfProfiles<Kind>) token = Kind::Token(profile.*Kind::OfProfile);
  }
  // Comes last, so a named configuration wins over a named profile. The profile must exist all the
  // same.
  if (!call.request["ConfigurationToken"].Text().empty()) token = call.request["ConfigurationToken"].Text();
  // Also catches a profile whose number has no item behind it, such as one without audio.
  const uint32_t number = Kind::Token.Find(items, token);
  Kind::WriteOptions(call.response.Add("trt:Options"), number, items.at(number));
}

template <class Kind>
void SetConfiguration(Call& call) {
  auto& items = call.model.*Kind::Items;
  const Element element = call.request["Configuration"];
  const uint32_t number = Kind::Token.Find(items, element.Token());
  // A name that is too long must fault before Kind::Set, which may already change the model and
  // queue a notice.
  const std::string name = ReadName(element["Name"]);
  Kind::Set(call, element, number, items.at(number));
  // Stored only after Set has accepted the rest, so a refused request does not rename anything.
  call.model.names[Kind::Token(number)] = name;
}

template <class Kind>
void AddOperations(Operations& operations) {
  // For VideoSourceKind this yields GetVideoSourceConfiguration, the same with "s" and with
  // "Options", and SetVideoSourceConfiguration. They all need a login, which is the default.
  const std::string getter = std::string("Get") + Kind::Name;
  operations[getter] = {GetConfiguration<Kind>};
  operations[getter + "s"] = {GetConfigurations<Kind>};
  operations[getter + "Options"] = {GetOptions<Kind>};
  operations[std::string("Set") + Kind::Name] = {SetConfiguration<Kind>};
}

template <class Kind>
void AddToProfile(Writer element, const Model& model, const ServedProfile& profile) {
  const uint32_t number = profile.*Kind::OfProfile;
  // A number without an item means that the profile lacks this part, which is then left out
  // without a fault.
  if ((model.*Kind::Items).contains(number))
    WriteConfiguration<Kind>(element.Add(ns::Schema(Kind::Name)), model, number);
}

// The model is not const only because WritePtzConfiguration takes it so.
void WriteProfile(Writer element, Model& model, uint32_t number) {
  const ServedProfile& profile = model.profiles.at(number);
  // A fixed profile is one that clients cannot delete. Its token doubles as its name.
  element.Set("token", ProfileToken(number)).Set("fixed", true).Put("tt:Name", ProfileToken(number));
  // The order of the parts is that of the schema, with PTZ after the encoders.
  AddToProfile<VideoSourceKind>(element, model, profile);
  AddToProfile<AudioSourceKind>(element, model, profile);
  AddToProfile<VideoEncoderKind>(element, model, profile);
  AddToProfile<AudioEncoderKind>(element, model, profile);
  if (profile.ptzNode) WritePtzConfiguration(element.Add("tt:PTZConfiguration"), model, *profile.ptzNode);
}

void GetProfiles(Call& call) {
  for (const auto& profile : call.model.profiles)
    WriteProfile(call.response.Add("trt:Profiles"), call.model, profile.first);
}

void GetProfile(Call& call) {
  const uint32_t number = ProfileToken.Find(call.model.profiles, call.request["ProfileToken"].Text());
  WriteProfile(call.response.Add("trt:Profile"), call.model, number);
}

void GetStreamUri(Call& call) {
  const ServedProfile& profile = ProfileOf(call);
  // An empty URI means that the host serves no stream for this profile.
  if (profile.streamUri.empty()) throw Impossible("IncompleteConfiguration", "The profile has no stream");
  // With both flags false, a timeout of zero says that the URI stays valid indefinitely.
  call.response.Add("trt:MediaUri")
      .Put("tt:Uri", profile.streamUri)
      .Put("tt:InvalidAfterConnect", false)
      .Put("tt:InvalidAfterReboot", false)
      .Put("tt:Timeout", Seconds(0));
}

void GetVideoSources(Call& call) {
  for (const auto& [number, source] : call.model.videoSources) {
    const Writer element = call.response.Add("trt:VideoSources").Set("token", VideoSourceToken(number));
    // Put returns the source's element, so the resolution becomes its child, after the frame rate.
    Write(element.Put("tt:Framerate", source.frameRate).Add("tt:Resolution"), source.resolution);
  }
}

void GetAudioSources(Call& call) {
  for (const auto& [number, source] : call.model.audioSources)
    call.response.Add("trt:AudioSources").Set("token", AudioSourceToken(number)).Put("tt:Channels", source.channels);
}

void GetServiceCapabilities(Call& call) { WriteMediaCapabilities(call.response, call.model); }

// The six entries listed here are joined by four for each kind. Only GetServiceCapabilities is
// open without a login.
Operations MakeOperations() {
  Operations operations = {
      {"GetServiceCapabilities", {.run = GetServiceCapabilities, .needsLogin = false}},
      {"GetProfiles", {GetProfiles}},
      {"GetProfile", {GetProfile}},
      {"GetStreamUri", {GetStreamUri}},
      {"GetVideoSources", {GetVideoSources}},
      {"GetAudioSources", {GetAudioSources}},
  };
  AddOperations<VideoSourceKind>(operations);
  AddOperations<AudioSourceKind>(operations);
  AddOperations<VideoEncoderKind>(operations);
  AddOperations<AudioEncoderKind>(operations);
  AddOperations<AudioDecoderKind>(operations);
  return operations;
}

} // namespace

// Visible outside this file because the device service passes it to its GetServices. What it says
// of streaming must agree with the StreamingCapabilities in that service's GetCapabilities.
void WriteMediaCapabilities(Writer parent, const Model& model) {
  const Writer capabilities = parent.Add("trt:Capabilities").Set("SnapshotUri", false);
  // Profiles are fixed, so the maximum is simply the number there are.
  capabilities.Add("trt:ProfileCapabilities").Set("MaximumNumberOfProfiles", model.profiles.size());
  capabilities.Add("trt:StreamingCapabilities").Set("RTPMulticast", false).Set("RTP_RTSP_TCP", true);
}

const Operations& MediaOperations() {
  static const auto& operations = *new Operations(MakeOperations());
  return operations;
}

} // namespace orva::onvif
