// Describes what an ONVIF device offers, as the server announces it and the client reads it.
#pragma once

#include "companions/net/authentication.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

namespace orva::onvif {

inline constexpr size_t TextCapacity = 1024; // of the hosts' buffers, terminator included
std::string CutText(std::string text);       // to what fits; splits no character
inline constexpr size_t MostTourSpots = 64;

template <class Value>
struct Range {
  Value minimum{}, maximum{};

  bool Contains(Value value) const { return value >= minimum && value <= maximum; }
  Value Clamp(Value value) const { return std::max(minimum, std::min(value, maximum)); }
};

using net::Account;
// Returns the account for a server or client that was given none: ORVA_ONVIF_USER and ORVA_ONVIF_PASSWORD, else the
// built-in values.
Account DefaultAccount();

struct Identity {
  std::string manufacturer, model, firmwareVersion, serialNumber, hardwareId;
  std::string name, location; // as the scopes state them
};

struct Resolution {
  uint32_t width = 0, height = 0;

  bool operator==(const Resolution&) const = default;
};

struct VideoSource {
  Resolution resolution;
  uint32_t frameRate = 0;
};

struct AudioSource {
  uint32_t channels = 0;
};

enum class VideoEncoding { Jpeg, Mpeg4, H264, Other };
enum class AudioEncoding { G711, G726, Aac, Other };

// Bit rates are in bit/s here and in kbit/s on the wire; sample rates are in kHz in both places.
struct VideoSettings {
  VideoEncoding encoding = VideoEncoding::H264;
  Resolution resolution = {};
  uint32_t frameRate = 0, quality = 0, bitrate = 0, gop = 0;
};

struct VideoOptions {
  VideoEncoding encoding = VideoEncoding::H264;
  std::vector<Resolution> resolutions;
  Range<uint32_t> frameRate, quality, bitrate, gop;
};

struct AudioSettings {
  AudioEncoding encoding = AudioEncoding::Aac;
  uint32_t bitrate = 0, sampleRate = 0;
};

struct AudioOptions {
  AudioEncoding encoding = AudioEncoding::Aac;
  std::vector<uint32_t> bitrates, sampleRates;
};

// A vector is a position, a distance, a velocity or three speeds.
struct PtzVector {
  float pan = 0, tilt = 0, zoom = 0;

  bool operator==(const PtzVector&) const = default;
};

struct PtzLimits {
  Range<float> pan, tilt, zoom; // of absolute positions
  Range<float> panTiltSpeed, zoomSpeed;
  PtzVector defaultSpeed;
};

inline constexpr uint32_t NoPreset = UINT32_MAX; // a camera's tour may also stop at home, or at a bare position

struct TourSpot {
  uint32_t preset = NoPreset;
  double panTiltSpeed = 0, zoomSpeed = 0, staySeconds = 0;
};

struct Tour {
  std::string name;
  std::vector<TourSpot> spots;
};

enum class TourOperation : uint32_t { Start, Stop, Pause };

} // namespace orva::onvif
