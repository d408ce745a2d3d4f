#include "engine/component_names.h"

#include "companions/net/encoding.h"
#include "engine/api/color_space.h"

#include <array>

namespace orva {
namespace {

// These are the names, with a '%' for each part that varies.
constexpr std::string_view Encoder = "Tolvek Brisan %Encoder (%)";
constexpr std::string_view Decoder = "Tolvek Brisan %Decoder (%)";
constexpr std::string_view FileSource = "Tolvek Brisan File %Source %";
constexpr std::string_view FileWriter = "Tolvek Brisan File Renderer %";
constexpr std::string_view NetworkSource = "Tolvek Brisan Network %Source url=%";
constexpr std::string_view NetworkServer = "Tolvek Brisan Network Renderer streams=%";
constexpr std::string_view NetworkPortal = "Tolvek Brisan Network Portal url=%";
constexpr std::string_view NetworkPortalWithLogin = "Tolvek Brisan Network Portal url=% ?% ?%";
constexpr std::string_view captures[] = {"Tolvek Brisan Video Capture (%)", "Tolvek Brisan Audio Capture (%)", "%",
                                         "%, Brisan WaveIn", "%, Brisan Encoder"}; // by CaptureName::Part

constexpr std::string_view AdapterMark = " adp=";

using Parts = std::array<std::string_view, 3>;

std::string Write(std::string_view pattern, const Parts& parts) {
  std::string text;
  auto part = parts.begin();
  for (const char letter : pattern) {
    if (letter == '%')
      text += *part++;
    else
      text += letter;
  }
  return text;
}

// A part ends where the text behind it in the pattern first appears. The last one goes on to the end of the name.
std::optional<Parts> Match(std::string_view pattern, std::string_view text) {
  Parts parts;
  size_t mark = pattern.find('%');
  if (!text.starts_with(pattern.substr(0, mark))) return std::nullopt;
  text.remove_prefix(mark);
  for (std::string_view& part : parts) {
    const size_t nextMark = pattern.find('%', mark + 1);
    const std::string_view behind = pattern.substr(mark + 1, nextMark - mark - 1);
    const bool isLast = nextMark == pattern.npos;
    if (isLast && !text.ends_with(behind)) return std::nullopt;
    const size_t end = isLast ? text.size() - behind.size() : text.find(behind);
    if (end == text.npos) return std::nullopt;
    part = text.substr(0, end);
    if (isLast) break;
    text.remove_prefix(end + behind.size());
    mark = nextMark;
  }
  return parts;
}

// ---- The words that stand for a value

template <class Value>
struct Word {
  Value value;
  std::string_view text;
};
constexpr Word<EncoderType> encoderTypes[] = {{EncoderType::Software, ""},
                                              {EncoderType::Intel, "Intel "},
                                              {EncoderType::Amd, "Amd Vce "},
                                              {EncoderType::NvidiaCuda, "Nvidia Cuda "},
                                              {EncoderType::NvidiaNvEnc, "Nvidia NvEnc "}};
constexpr Word<Vendor> vendors[] = {
    {Vendor::Software, ""}, {Vendor::Intel, "Intel "}, {Vendor::Amd, "Amd "}, {Vendor::Nvidia, "Nvidia "}};
constexpr std::string_view Stereo = "3D ";
constexpr Word<Codec> codecs[] = {
    {{Codec::Video, video::H264}, "H.264"},
    {{Codec::Video, video::Mpeg2}, "MPEG2"},
    {{Codec::Video, video::H264Stereo}, "H.264 3D"},
    {{Codec::Video, video::H264Vc}, "H.264 VC"},
    {{Codec::Video, video::H265}, "H.265"},
    {{Codec::Video, video::Av1}, "AV1"},
    {{Codec::Audio, audio::Pcm}, "PCM"},
    {{Codec::Audio, audio::Aac}, "AAC"},
    {{Codec::Audio, audio::AacAdts}, "AAC.ADTS"},
    {{Codec::Audio, audio::Mp2}, "MP2"},
    {{Codec::Audio, audio::Mp3}, "MP3"},
    {{Codec::Audio, audio::Opus}, "OPUS"},
    {{Codec::Audio, audio::Ac3}, "AC3"},
    {{Codec::Audio, audio::G711ALaw}, "G711.ALAW"},
    {{Codec::Audio, audio::G711ULaw}, "G711.ULAW"},
    {{Codec::Audio, audio::G722}, "G722"},
    {{Codec::Audio, audio::G726}, "G726"},
};

template <class Value, size_t Count>
std::string_view TextOf(const Word<Value> (&words)[Count], const Value& value) {
  for (const Word<Value>& word : words)
    if (word.value == value) return word.text;
  return {};
}

template <class Value, size_t Count>
std::optional<Value> ValueOf(const Word<Value> (&words)[Count], std::string_view text) {
  for (const Word<Value>& word : words)
    if (word.text == text) return word.value;
  return std::nullopt;
}

std::string_view TextOf(const Codec& codec) {
  if (codec.medium != Codec::RawVideo) return TextOf(codecs, codec);
  const ColorSpaceLayout* layout = FindColorSpace(codec.code);
  return layout ? layout->name : "";
}

// The names of packed RGB say the order in a little-endian word: "RGB24" is B, G, R in memory.
std::optional<Codec> CodecOf(std::string_view text) {
  for (const ColorSpaceLayout& layout : colorSpaceLayouts)
    if (layout.name == text) return Codec{Codec::RawVideo, BlueFirst(layout.code)};
  return ValueOf(codecs, text);
}

std::string_view TextOf(const SourceVariant& variant) {
  return variant.isStereo ? Stereo : TextOf(vendors, variant.vendor);
}

std::optional<SourceVariant> VariantOf(std::string_view text) {
  if (text == Stereo) return SourceVariant{.isStereo = true};
  const std::optional<Vendor> vendor = ValueOf(vendors, text);
  return vendor ? std::optional(SourceVariant{*vendor}) : std::nullopt;
}

template <class Name, class Value, size_t Count>
std::optional<Name> ReadCodecName(std::string_view pattern, const Word<Value> (&workers)[Count],
                                  std::string_view text) {
  const std::optional<Parts> parts = Match(pattern, text);
  if (!parts) return std::nullopt;
  const std::optional<Value> worker = ValueOf(workers, parts->at(0));
  const std::optional<Codec> codec = CodecOf(parts->at(1));
  return worker && codec ? std::optional(Name{*worker, *codec}) : std::nullopt;
}

} // namespace

std::string EncoderName::Text() const {
  const std::string_view codecText = TextOf(codec);
  return codecText.empty() ? "" : Write(Encoder, {TextOf(encoderTypes, type), codecText});
}
std::optional<EncoderName> EncoderName::Read(std::string_view text) {
  return ReadCodecName<EncoderName>(Encoder, encoderTypes, text);
}

std::string DecoderName::Text() const {
  const std::string_view codecText = TextOf(codec);
  return codecText.empty() ? "" : Write(Decoder, {TextOf(vendors, vendor), codecText});
}
std::optional<DecoderName> DecoderName::Read(std::string_view text) {
  return ReadCodecName<DecoderName>(Decoder, vendors, text);
}

std::string FileSourceName::Text() const { return Write(FileSource, {TextOf(variant), file}); }
std::optional<FileSourceName> FileSourceName::Read(std::string_view text) {
  const std::optional<Parts> parts = Match(FileSource, text);
  const std::optional<SourceVariant> variant = parts ? VariantOf(parts->at(0)) : std::nullopt;
  return variant ? std::optional(FileSourceName{*variant, std::string(parts->at(1))}) : std::nullopt;
}

std::string NetworkSourceName::Text() const {
  const std::string text = Write(NetworkSource, {TextOf(variant), url});
  return adapter ? text + std::string(AdapterMark) + *adapter : text;
}
std::optional<NetworkSourceName> NetworkSourceName::Read(std::string_view text, bool hasAdapter) {
  const std::optional<Parts> parts = Match(NetworkSource, text);
  const std::optional<SourceVariant> variant = parts ? VariantOf(parts->at(0)) : std::nullopt;
  if (!variant) return std::nullopt;
  const std::string_view url = parts->at(1);
  const size_t mark = hasAdapter ? url.rfind(AdapterMark) : url.npos;
  if (mark == url.npos) return NetworkSourceName{*variant, std::string(url)};
  return NetworkSourceName{*variant, std::string(url.substr(0, mark)),
                           std::string(url.substr(mark + AdapterMark.size()))};
}

std::string FileWriterName::Text() const { return Write(FileWriter, {path}); }
std::optional<FileWriterName> FileWriterName::Read(std::string_view text) {
  const std::optional<Parts> parts = Match(FileWriter, text);
  if (!parts || parts->at(0).empty()) return std::nullopt;
  return FileWriterName{std::string(parts->at(0))};
}

std::string NetworkServerName::Text() const { return Write(NetworkServer, {std::to_string(sessions)}); }
std::optional<NetworkServerName> NetworkServerName::Read(std::string_view text) {
  const std::optional<Parts> parts = Match(NetworkServer, text);
  const std::optional<uint32_t> sessions = parts ? net::ParseNumber<uint32_t>(parts->at(0)) : std::nullopt;
  return sessions ? std::optional(NetworkServerName{*sessions}) : std::nullopt;
}

std::string NetworkPortalName::Text() const {
  return Write(account.empty() ? NetworkPortal : NetworkPortalWithLogin, {url, account, password});
}
std::optional<NetworkPortalName> NetworkPortalName::Read(std::string_view text) {
  std::optional<Parts> parts = Match(NetworkPortalWithLogin, text);
  if (!parts) parts = Match(NetworkPortal, text);
  if (!parts) return std::nullopt;
  const auto& [url, account, password] = *parts;
  return NetworkPortalName{std::string(url), std::string(account), std::string(password)};
}

std::string CaptureName::Text() const { return Write(captures[part], {device}); }
std::optional<CaptureName> CaptureName::Read(std::string_view text) {
  for (const Part part : {Video, Audio, CardAudio, CardEncoder, CardVideo}) // any text may be a card's name
    if (const std::optional<Parts> parts = Match(captures[part], text); parts && !parts->at(0).empty())
      return CaptureName{part, std::string(parts->at(0))};
  return std::nullopt;
}

} // namespace orva
