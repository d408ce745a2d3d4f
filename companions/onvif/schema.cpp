#include "companions/onvif/schema.h"

#include "companions/net/url.h"

namespace orva::onvif {
namespace {

constexpr std::string_view ScopePrefix = "onvif://www.onvif.org/";

void ReadText(Element element, std::string& text) {
  if (!element.Text().empty()) text = element.Text();
}

// A bit rate that is the same on the wire keeps its last digits.
bool ReadBitrate(Element element, uint32_t& bitrate) {
  uint32_t kilobits = ToKilobits(bitrate);
  if (!element.Read(kilobits)) return false;
  if (kilobits != ToKilobits(bitrate)) bitrate = FromKilobits(kilobits);
  return true;
}

void Read(Element element, Entity& entity) {
  entity.token = element.Token();
  ReadText(element["Name"], entity.name);
  element["UseCount"].Read(entity.useCount);
}

void Read(Element configuration, Delivery& delivery) {
  const Element multicast = configuration["Multicast"], address = multicast["Address"];
  delivery.isIpv6 = address["Type"].Text() == "IPv6";
  ReadText(address[delivery.isIpv6 ? "IPv6Address" : "IPv4Address"], delivery.multicastAddress);
  multicast["Port"].Read(delivery.multicastPort);
  multicast["TTL"].Read(delivery.multicastTtl);
  multicast["AutoStart"].Read(delivery.startsMulticast);
  configuration["SessionTimeout"].Read(delivery.sessionTimeout);
}

void Write(Writer configuration, const Delivery& delivery) {
  const Writer multicast = configuration.Add("tt:Multicast");
  const std::string type = delivery.isIpv6 ? "IPv6" : "IPv4";
  multicast.Add("tt:Address").Put("tt:Type", type).Put("tt:" + type + "Address", delivery.multicastAddress);
  multicast.Put("tt:Port", delivery.multicastPort)
      .Put("tt:TTL", delivery.multicastTtl)
      .Put("tt:AutoStart", delivery.startsMulticast);
  configuration.Put("tt:SessionTimeout", delivery.sessionTimeout);
}

} // namespace

uint32_t ToKilobits(uint32_t bitsPerSecond) { return uint32_t((uint64_t(bitsPerSecond) + 500) / 1000); }

uint32_t FromKilobits(uint32_t kilobitsPerSecond) {
  return uint32_t(std::min<uint64_t>(uint64_t(kilobitsPerSecond) * 1000, UINT32_MAX));
}

void Write(Writer element, const Entity& entity) {
  element.Set("token", entity.token).Put("tt:Name", entity.name).Put("tt:UseCount", entity.useCount);
}

bool Read(Element element, VideoEncoderConfiguration& configuration) {
  VideoSettings& settings = configuration.settings;
  const Element rate = element["RateControl"];
  Read(element, configuration.entity);
  Read(element, configuration.delivery);
  if (element["Encoding"]) settings.encoding = Named<VideoEncoding>(VideoEncodingNames, element["Encoding"].Text());
  rate["EncodingInterval"].Read(configuration.encodingInterval);
  ReadText(element["H264"]["H264Profile"], configuration.h264Profile);
  const Element codec = element[settings.encoding == VideoEncoding::Mpeg4 ? "MPEG4" : "H264"];
  const bool valid[] = {Read(element["Resolution"], settings.resolution), element["Quality"].Read(settings.quality),
                        rate["FrameRateLimit"].Read(settings.frameRate),
                        ReadBitrate(rate["BitrateLimit"], settings.bitrate), codec["GovLength"].Read(settings.gop)};
  return std::ranges::count(valid, false) == 0;
}

bool Read(Element element, AudioEncoderConfiguration& configuration) {
  AudioSettings& settings = configuration.settings;
  Read(element, configuration.entity);
  Read(element, configuration.delivery);
  if (element["Encoding"]) settings.encoding = Named<AudioEncoding>(AudioEncodingNames, element["Encoding"].Text());
  return ReadBitrate(element["Bitrate"], settings.bitrate) && element["SampleRate"].Read(settings.sampleRate);
}

bool Read(Element element, Resolution& resolution) {
  return element["Width"].Read(resolution.width) && element["Height"].Read(resolution.height);
}

bool Read(Element element, PtzVector& vector) {
  const Element panTilt = element["PanTilt"];
  return panTilt.Attribute("x").Read(vector.pan) && panTilt.Attribute("y").Read(vector.tilt) &&
         element["Zoom"].Attribute("x").Read(vector.zoom);
}

// H.264 is the only encoding that the server announces and that the client asks for.
void Write(Writer element, const VideoEncoderConfiguration& configuration) {
  const VideoSettings& settings = configuration.settings;
  Write(element, configuration.entity);
  element.Put("tt:Encoding", "H264");
  Write(element.Add("tt:Resolution"), settings.resolution);
  element.Put("tt:Quality", settings.quality);
  element.Add("tt:RateControl")
      .Put("tt:FrameRateLimit", settings.frameRate)
      .Put("tt:EncodingInterval", configuration.encodingInterval)
      .Put("tt:BitrateLimit", ToKilobits(settings.bitrate));
  element.Add("tt:H264").Put("tt:GovLength", settings.gop).Put("tt:H264Profile", configuration.h264Profile);
  Write(element, configuration.delivery);
}

void Write(Writer element, const AudioEncoderConfiguration& configuration) {
  const AudioSettings& settings = configuration.settings;
  Write(element, configuration.entity);
  element.Put("tt:Encoding", AudioEncodingNames[size_t(settings.encoding)])
      .Put("tt:Bitrate", ToKilobits(settings.bitrate))
      .Put("tt:SampleRate", settings.sampleRate);
  Write(element, configuration.delivery);
}

void Write(Writer element, Resolution resolution) {
  element.Put("tt:Width", resolution.width).Put("tt:Height", resolution.height);
}

void Write(Writer element, PtzVector vector, Axes axes) {
  if (axes.panTilt) element.Add("tt:PanTilt").Set("x", vector.pan).Set("y", vector.tilt);
  if (axes.zoom) element.Add("tt:Zoom").Set("x", vector.zoom);
}

void WriteSpeed(Writer parent, const char* name, PtzVector speed, Axes axes) {
  axes.panTilt &= speed.pan != 0 || speed.tilt != 0;
  axes.zoom &= speed.zoom != 0;
  if (axes.panTilt || axes.zoom) Write(parent.Add(name), speed, axes);
}

bool Read(Element element, TourSpot& spot) {
  const Element speed = element["Speed"];
  Seconds stay(spot.staySeconds);
  const bool isValid = element["StayTime"].Read(stay) && speed["PanTilt"].Attribute("x").Read(spot.panTiltSpeed) &&
                       speed["Zoom"].Attribute("x").Read(spot.zoomSpeed);
  spot.staySeconds = stay.count();
  return isValid;
}

void Write(Writer element, const TourSpot& spot, const std::string& presetToken) {
  element.Add("tt:PresetDetail").Put("tt:PresetToken", presetToken);
  WriteSpeed(element, "tt:Speed", {float(spot.panTiltSpeed), float(spot.panTiltSpeed), float(spot.zoomSpeed)});
  element.Put("tt:StayTime", Seconds(spot.staySeconds));
}

void WriteTourHead(Writer element, const std::string& token, const std::string& name, const char* state) {
  element.Set("token", token).Put("tt:Name", name);
  element.Add("tt:Status").Put("tt:State", state);
  element.Put("tt:AutoStart", false).Add("tt:StartingCondition");
}

std::string MakeScope(std::string_view kind, std::string_view value) {
  return std::string(ScopePrefix).append(kind).append("/").append(net::PercentEncode(value));
}

std::string ScopeValue(const std::vector<std::string>& scopes, std::string_view kind) {
  const std::string start = MakeScope(kind, "");
  for (const std::string& scope : scopes)
    if (scope.starts_with(start)) return net::PercentDecode(std::string_view(scope).substr(start.size()));
  return {};
}

std::string CutText(std::string text) {
  constexpr size_t LongestCharacter = 4, End = TextCapacity - 1;
  if (text.size() <= End) return text;
  size_t end = End;
  while (end > End - LongestCharacter && (text[end] & 0xC0) == 0x80) --end;
  text.resize(end > End - LongestCharacter ? end : End); // a text in another encoding may have no start of a character
  return text;
}

} // namespace orva::onvif
