// Reads and writes the types of the ONVIF schema that the server and the client have in common.
#pragma once

#include "companions/onvif/description.h"
#include "companions/onvif/xml.h"

namespace orva::onvif {

inline constexpr const char* VideoEncodingNames[] = {"JPEG", "MPEG4", "H264"};
inline constexpr const char* AudioEncodingNames[] = {"G711", "G726", "AAC"};
inline constexpr const char* TourOperationNames[] = {"Start", "Stop", "Pause"};

// Returns the enumerator of that name, or the one after the last that has a name.
template <class Enumeration, size_t Count>
Enumeration Named(const char* const (&names)[Count], std::string_view name) {
  return Enumeration(std::ranges::find(names, name) - std::begin(names));
}

uint32_t ToKilobits(uint32_t bitsPerSecond);
uint32_t FromKilobits(uint32_t kilobitsPerSecond);

struct Entity {
  std::string token, name;
  uint32_t useCount = 0;
};
void Write(Writer element, const Entity& entity);

// A setter must hand these values back as they were, beside the settings.
struct Delivery {
  bool isIpv6 = false;
  std::string multicastAddress = "0.0.0.0";
  uint32_t multicastPort = 0, multicastTtl = 0;
  bool startsMulticast = false;
  Seconds sessionTimeout{60};
};

struct VideoEncoderConfiguration {
  Entity entity;
  VideoSettings settings;
  uint32_t encodingInterval = 1;
  std::string h264Profile = "Baseline";
  Delivery delivery = {};
};

struct AudioEncoderConfiguration {
  Entity entity;
  AudioSettings settings;
  Delivery delivery = {};
};

// Each Read keeps the values that the element lacks, and returns false if a setting is malformed.
bool Read(Element element, VideoEncoderConfiguration& configuration);
bool Read(Element element, AudioEncoderConfiguration& configuration);
bool Read(Element element, Resolution& resolution);
bool Read(Element element, PtzVector& vector);
void Write(Writer element, const VideoEncoderConfiguration& configuration);
void Write(Writer element, const AudioEncoderConfiguration& configuration);
void Write(Writer element, Resolution resolution);

struct Axes {
  bool panTilt = true, zoom = true;
};
void Write(Writer element, PtzVector vector, Axes axes = {}); // leaves out the others
// Nothing would ever arrive at speed 0. So that stands for none, and the camera takes its default.
void WriteSpeed(Writer parent, const char* name, PtzVector speed, Axes axes = {});

template <class Number>
Range<Number> ReadRange(Element element, Range<Number> fallback = {}) {
  return {element["Min"].Or(fallback.minimum), element["Max"].Or(fallback.maximum)};
}

template <class Number>
void Write(Writer element, Range<Number> range) {
  element.Put("tt:Min", range.minimum).Put("tt:Max", range.maximum);
}

// These cover all of a tour spot but the preset, which the two sides name differently.
bool Read(Element element, TourSpot& spot);
void Write(Writer element, const TourSpot& spot, const std::string& presetToken);
void WriteTourHead(Writer element, const std::string& token, const std::string& name, const char* state);

// A scope is "onvif://www.onvif.org/<kind>/<value>", percent-encoded.
std::string MakeScope(std::string_view kind, std::string_view value);
std::string ScopeValue(const std::vector<std::string>& scopes, std::string_view kind); // the first, or empty

} // namespace orva::onvif
