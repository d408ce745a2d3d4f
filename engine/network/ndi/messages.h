// These are the messages of our NDI layer, a transport between Orva hosts only. docs/formats/ndi.md describes them.
// Every Parse function takes any bytes, and returns nothing for those that break a rule of the format.
#pragma once

#include "engine/api/media_types.h"
#include "engine/network/ptz_command.h"

#include <optional>
#include <string>
#include <string_view>

namespace orva::ndi {

inline constexpr uint16_t DiscoveryPort = 24817;
inline constexpr size_t HeaderBytes = 32;
inline constexpr uint32_t MaxNameBytes = 255, MaxTextBytes = 65535, MaxAudioTracks = 16;
inline constexpr uint32_t MaxFrameBytes = 256 << 20, MaxPacketBytes = 16 << 20, MaxMetadataBytes = 512 << 10;
// The sender answers this property itself, with its server name.
inline constexpr char DescriptionProperty[] = "ndi:description";

enum class Type : uint8_t {
  Query = 1,
  Offer,
  Subscribe,
  Format,
  Video,
  Audio,
  Metadata,
  Alive,
  Ptz,
  GetProperty,
  SetProperty,
  Reply
};
inline constexpr uint32_t KeyFrameFlag = 1, RefusedFlag = 2;

struct Header {
  Type type;
  uint8_t session = 0, track = 0;
  uint32_t flags = 0;
  uint32_t size = 0; // of the payload
  int64_t pts = 0, dts = 0;
};
void AppendHeader(std::string& out, const Header& header);
std::string MakeMessage(Header header, std::string_view payload = {}); // sets the size
std::optional<Header> ParseHeader(std::string_view bytes);             // of the first HeaderBytes

enum class Form : uint8_t { Raw, Compressed };

struct Offer {
  std::string name, group;
  Form form = Form::Raw;
  uint16_t port = 0;

  // Receivers ask for this name. It can't be split again, since both parts may hold dots.
  std::string FullName() const { return name + "." + group; }
  bool HasValidNames() const;
};
std::string Encode(const Offer& offer);
std::optional<Offer> ParseOffer(std::string_view payload);

struct Format {
  uint32_t videoCode = 0;         // a color space, or the FourCC of a codec
  uint32_t width = 0, height = 0; // 0: no video
  uint32_t rateNumerator = 0, rateDenominator = 0;
  uint32_t audioTracks = 0;
  PcmFormat pcm = {};

  bool IsValid(Form form) const;
};
std::string Encode(const Format& format);
std::optional<Format> ParseFormat(std::string_view payload, Form form);

std::string Encode(const network::PtzCommand& ptz);
std::optional<network::PtzCommand> ParsePtz(std::string_view payload);

struct Property {
  std::string name, value;

  bool IsValid() const;
};
std::string Encode(const Property& property);
std::optional<Property> ParseProperty(std::string_view payload);

} // namespace orva::ndi
