// Converts groups of arguments that the server's and the client's exports have in common.
#pragma once

#include "control/onvif/records.h"

#include <array>

namespace orva {

// Returns whether the values are finite, also in single precision, and logs if not.
bool AreUsable(std::initializer_list<double> values);
inline onvif::PtzVector ToVector(double pan, double tilt, double zoom) {
  return {float(pan), float(tilt), float(zoom)};
}

// Returns nothing, with a log line, for a missing name or list, too many spots, or a number that is not usable.
std::optional<onvif::Tour> ToTour(const char* name, const uint32_t* presets, const double* panTiltSpeeds,
                                  const double* zoomSpeeds, const double* staySeconds, uint32_t spotCount);
// Any list may be null.
void PutSpots(const onvif::Tour& tour, uint32_t* presets, double* panTiltSpeeds, double* zoomSpeeds,
              double* staySeconds);

// Copies the text into ORVA_ONVIF_TEXT_SIZE bytes; `buffer` may be null. A cut never splits a character.
void PutText(char* buffer, std::string_view text);

template <class Number>
void PutRange(double* minimum, double* maximum, onvif::Range<Number> range) {
  Put(minimum, range.minimum);
  Put(maximum, range.maximum);
}

struct SettingResult {
  uint32_t *minimum, *maximum, *current;
};
void PutSetting(SettingResult result, const CAVCommunicationBase::Setting& setting);
// The results are for frame rate, mode, quality, bit rate and GOP, in this order.
void PutSettings(const std::array<SettingResult, 5>& results, const CAVCommunicationBase::COM_VID_ENC_OPTION& option);

void PutProfile(const CAVCommunicationBase::COM_PROFILE_INFO& profile, const char** streamUri, uint32_t* videoSource,
                uint32_t* audioSource, uint32_t* videoEncoder, uint32_t* audioEncoder);

} // namespace orva
