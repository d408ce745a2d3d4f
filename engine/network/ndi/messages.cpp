/*
 * Turns the structs of this layer into big-endian bytes and back. A message is a header of 32
 * bytes and a payload: ParseHeader checks type, size and times before anyone has to wait for the
 * payload, and the Parse function of that type then checks the payload itself. The Encode
 * functions check nothing, so a bad struct has to be caught before them, by IsValid or
 * HasValidNames. Each Encode writes its fields in the order in which its Parse reads them, and the
 * two must change together.
 */
#include "engine/network/ndi/messages.h"

#include "engine/api/frame_view.h"
#include "engine/network/stream.h"

#include <algorithm>

namespace orva::ndi {
namespace {

using network::PtzCommand;

// These are five bytes, so the type, session and track after them fill up the first eight of the
// header.
constexpr std::string_view Signature = "ORVN\x01"; // with the version
// An offer starts with a port of 2 bytes, a form of 1 and a name length of 1. A format is nine
// words of 4, and a PTZ command 4 + 3 * 8.
constexpr uint32_t OfferHeadBytes = 4, FormatBytes = 36, PtzBytes = 28;
constexpr uint64_t LatestTime = uint64_t(1) << 60; // sums of times must not overflow
constexpr uint32_t LargestSide = 32768;

struct SizeRule {
  Type type;
  uint32_t least, most;
};
// The bounds are for the payload alone: an offer has 5 to 514 bytes, and a property at least one
// letter and its NUL. ParseHeader refuses a type that has no row here.
constexpr SizeRule sizeRules[] = {
    {Type::Query, 0, 0},
    {Type::Offer, OfferHeadBytes + 1, OfferHeadBytes + 2 * MaxNameBytes},
    {Type::Subscribe, 0, 0},
    {Type::Format, FormatBytes, FormatBytes},
    {Type::Video, 1, MaxFrameBytes},
    {Type::Audio, 1, MaxPacketBytes},
    {Type::Metadata, 1, MaxMetadataBytes},
    {Type::Alive, 0, 0},
    {Type::Ptz, PtzBytes, PtzBytes},
    {Type::GetProperty, 2, MaxTextBytes + 1},
    {Type::SetProperty, 2, 2 * MaxTextBytes + 1},
    {Type::Reply, 0, MaxTextBytes},
};

// Takes a big-endian number off the front. The caller has checked the size.
template <class Number>
Number Take(std::string_view& bytes) {
  // The number is read as unsigned and then narrowed, which gives a negative int64_t its sign
  // back.
  const auto value = ReadBigEndian<uint64_t>(bytes.substr(0, sizeof(Number)));
  bytes.remove_prefix(sizeof(Number));
  return Number(value);
}

// The length must fit the single byte that an offer has for it. The bytes are compared as
// unsigned, since where char is signed, those of UTF-8 above 127 would be negative and pass for
// control characters.
bool IsName(std::string_view text) {
  return text.size() <= MaxNameBytes && std::ranges::none_of(text, [](unsigned char byte) { return byte < ' '; });
}

bool IsText(std::string_view text) { return text.size() <= MaxTextBytes && text.find('\0') == text.npos; }

bool HasValidVideo(const Format& format, Form form) {
  constexpr uint64_t HighestRate = 1000, LongestPeriod = 100;
  // In 64 bits the products can't overflow. The rate must lie between 1/100 and 1000 frames a
  // second: 30000/1001 passes, as 30000 <= 1001000 and 1001 <= 3000000. A denominator of 0 fails,
  // because any numerator exceeds 1000 * 0.
  const uint64_t numerator = format.rateNumerator, denominator = format.rateDenominator;
  if (!numerator || numerator > INT32_MAX || denominator > INT32_MAX || numerator > HighestRate * denominator ||
      denominator > LongestPeriod * numerator)
    return false;
  if (form == Form::Raw)
    return IsPackedFormat(format.videoCode, format.width, format.height) &&
           FrameBytes(format.videoCode, format.width, format.height) <= MaxFrameBytes;
  const network::StreamCodec* codec = network::FindStreamVideoCodec(format.videoCode);
  return codec && codec->carriages & network::NdiCompressed && format.width <= LargestSide && format.height &&
         format.height <= LargestSide;
}

} // namespace

void AppendHeader(std::string& out, const Header& header) {
  out.append(Signature).append({char(header.type), char(header.session), char(header.track)});
  AppendBigEndian(out, header.flags, 4);
  AppendBigEndian(out, header.size, 4);
  AppendBigEndian(out, uint64_t(header.pts), 8);
  AppendBigEndian(out, uint64_t(header.dts), 8);
}

std::string MakeMessage(Header header, std::string_view payload) {
  std::string message;
  message.reserve(HeaderBytes + payload.size());
  header.size = uint32_t(payload.size());
  AppendHeader(message, header);
  message.append(payload);
  return message;
}

std::optional<Header> ParseHeader(std::string_view bytes) {
  if (bytes.size() < HeaderBytes || !bytes.starts_with(Signature)) return std::nullopt;
  bytes.remove_prefix(Signature.size());
  // The order of these calls matters, and is certain: the elements of a braced list are evaluated
  // from left to right.
  const Header header = {Take<Type>(bytes),     Take<uint8_t>(bytes), Take<uint8_t>(bytes), Take<uint32_t>(bytes),
                         Take<uint32_t>(bytes), Take<int64_t>(bytes), Take<int64_t>(bytes)};
  const auto rule = std::ranges::find(sizeRules, header.type, &SizeRule::type);
  if (rule == std::end(sizeRules) || header.size < rule->least || header.size > rule->most) return std::nullopt;
  // As unsigned, a negative time is at least 2^63, so this one comparison refuses it too.
  if (uint64_t(header.pts) > LatestTime || uint64_t(header.dts) > LatestTime) return std::nullopt;
  return header;
}

bool Offer::HasValidNames() const { return !name.empty() && IsName(name) && IsName(group); }

std::string Encode(const Offer& offer) {
  std::string out;
  AppendBigEndian(out, offer.port, 2);
  // The group has no length of its own, and takes all that follows the name.
  return out + char(offer.form) + char(offer.name.size()) + offer.name + offer.group;
}

std::optional<Offer> ParseOffer(std::string_view payload) {
  if (payload.size() < OfferHeadBytes) return std::nullopt;
  const auto port = Take<uint16_t>(payload);
  const auto form = Take<Form>(payload);
  const size_t nameBytes = Take<uint8_t>(payload);
  if (!port || form > Form::Compressed || nameBytes > payload.size()) return std::nullopt;
  Offer offer = {std::string(payload.substr(0, nameBytes)), std::string(payload.substr(nameBytes)), form, port};
  return offer.HasValidNames() ? std::optional(std::move(offer)) : std::nullopt;
}

// A width or a track count of 0 switches that half off, and its other fields are then not looked
// at. One half must be there.
bool Format::IsValid(Form form) const {
  return (width || audioTracks) && (!width || HasValidVideo(*this, form)) &&
         (!audioTracks || (audioTracks <= MaxAudioTracks && pcm.IsValid()));
}

std::string Encode(const Format& format) {
  std::string out;
  for (const uint32_t word :
       {format.videoCode, format.width, format.height, format.rateNumerator, format.rateDenominator, format.audioTracks,
        format.pcm.channels, format.pcm.bitsPerSample, format.pcm.sampleRate})
    AppendBigEndian(out, word, 4);
  return out;
}

std::optional<Format> ParseFormat(std::string_view payload, Form form) {
  if (payload.size() != FormatBytes) return std::nullopt;
  const auto word = [&] { return Take<uint32_t>(payload); };
  const Format format = {word(), word(), word(), word(), word(), word(), {word(), word(), word()}};
  return format.IsValid(form) ? std::optional(format) : std::nullopt;
}

std::string Encode(const PtzCommand& ptz) {
  std::string out;
  AppendBigEndian(out, ptz.number, 4);
  for (const int64_t axis : ptz.millionths) AppendBigEndian(out, uint64_t(axis), 8);
  return out;
}

std::optional<PtzCommand> ParsePtz(std::string_view payload) {
  if (payload.size() != PtzBytes) return std::nullopt;
  return PtzCommand{Take<uint32_t>(payload), {Take<int64_t>(payload), Take<int64_t>(payload), Take<int64_t>(payload)}};
}

bool Property::IsValid() const { return !name.empty() && IsText(name) && IsText(value); }

// The NUL is added as a char; a literal "\0" would add nothing. A query for a value is sent with
// an empty one.
std::string Encode(const Property& property) { return property.name + '\0' + property.value; }

std::optional<Property> ParseProperty(std::string_view payload) {
  // The first NUL splits the two. A second one lands in the value, where IsValid refuses it.
  const size_t end = payload.find('\0');
  if (end == payload.npos) return std::nullopt;
  Property property = {std::string(payload.substr(0, end)), std::string(payload.substr(end + 1))};
  return property.IsValid() ? std::optional(std::move(property)) : std::nullopt;
}

} // namespace orva::ndi
