#include "control/onvif/arguments.h"

#include "include/orva/onvif.h"

#include <cmath>
#include <limits>

namespace orva {

static_assert(ORVA_ONVIF_TEXT_SIZE == onvif::TextCapacity && ORVA_ONVIF_MAX_TOUR_SPOTS == onvif::MostTourSpots &&
              ORVA_ONVIF_NO_PRESET == onvif::NoPreset);

bool AreUsable(std::initializer_list<double> values) {
  const bool areUsable =
      std::ranges::all_of(values, [](double value) { return std::abs(value) <= std::numeric_limits<float>::max(); });
  return areUsable || Reject("a PTZ value is not a finite number");
}

std::optional<onvif::Tour> ToTour(const char* name, const uint32_t* presets, const double* panTiltSpeeds,
                                  const double* zoomSpeeds, const double* staySeconds, uint32_t spotCount) {
  if (!AreSet(name) || !IsInRange("spotCount", spotCount, 0, ORVA_ONVIF_MAX_TOUR_SPOTS) ||
      (spotCount && !AreSet(presets, panTiltSpeeds, zoomSpeeds, staySeconds)))
    return std::nullopt;
  onvif::Tour tour{name, {}};
  for (uint32_t i = 0; i < spotCount; ++i) {
    if (!AreUsable({panTiltSpeeds[i], zoomSpeeds[i], staySeconds[i]})) return std::nullopt;
    tour.spots.push_back({presets[i], panTiltSpeeds[i], zoomSpeeds[i], staySeconds[i]});
  }
  return tour;
}

void PutSpots(const onvif::Tour& tour, uint32_t* presets, double* panTiltSpeeds, double* zoomSpeeds,
              double* staySeconds) {
  if (presets) std::ranges::transform(tour.spots, presets, &onvif::TourSpot::preset);
  if (panTiltSpeeds) std::ranges::transform(tour.spots, panTiltSpeeds, &onvif::TourSpot::panTiltSpeed);
  if (zoomSpeeds) std::ranges::transform(tour.spots, zoomSpeeds, &onvif::TourSpot::zoomSpeed);
  if (staySeconds) std::ranges::transform(tour.spots, staySeconds, &onvif::TourSpot::staySeconds);
}

void PutText(char* buffer, std::string_view text) {
  if (buffer) buffer[onvif::CutText(std::string(text)).copy(buffer, ORVA_ONVIF_TEXT_SIZE - 1)] = '\0';
}

void PutSetting(SettingResult result, const CAVCommunicationBase::Setting& setting) {
  Put(result.minimum, setting.minimum);
  Put(result.maximum, setting.maximum);
  Put(result.current, setting.current);
}

void PutSettings(const std::array<SettingResult, 5>& results, const CAVCommunicationBase::COM_VID_ENC_OPTION& option) {
  const std::array settings = {option.frameRate, option.mode, option.quality, option.bitrate, option.gop};
  for (size_t i = 0; i < settings.size(); ++i) PutSetting(results[i], settings[i]);
}

void PutProfile(const CAVCommunicationBase::COM_PROFILE_INFO& profile, const char** streamUri, uint32_t* videoSource,
                uint32_t* audioSource, uint32_t* videoEncoder, uint32_t* audioEncoder) {
  Put(streamUri, profile.streamUri ? profile.streamUri->c_str() : nullptr);
  Put(videoSource, profile.videoSource);
  Put(audioSource, profile.audioSource);
  Put(videoEncoder, profile.videoEncoder);
  Put(audioEncoder, profile.audioEncoder);
}

} // namespace orva
