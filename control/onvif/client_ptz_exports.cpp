/*
 * Turns the host's PTZ calls on one profile into requests to its camera. Nearly all go through
 * AskPtz, which logs the call, finds the profile in the client's records, hands its token to the
 * request and makes a status of the result. The PTZ info goes to AskCamera itself, since its
 * answer is a description and not a result. Numbers and names are checked before that, so a
 * refused argument does not reach the camera. Nothing is kept here, and a profile can be used only
 * after a start has read it into the records.
 */
#include "control/onvif/client.h"
#include "include/orva/onvif.h"

using namespace orva;

namespace {

using Client = CAVCommunicationClient;

// Logs the call, with the preset, tour or operation if there is one. `ask` gets the camera and the profile's token.
template <class Ask>
Status AskPtz(const char* name, void* client, int32_t profile, std::optional<uint32_t> number, Ask ask) {
  const auto target = Locate<Client>(client);
  // The number is optional because 0 is a real one: tour operation 0 passes its range check and
  // has to show in the log.
  if (number)
    target.Log(name, "%d, %d", profile, *number);
  else
    target.Log(name, "%d", profile);
  // StatusOf gives InvalidArgument for a preset or tour number that the camera does not know, so
  // the host can tell that from a refusal or a missing answer.
  return AskCamera(target, profile, [&](onvif::Client& camera, const Client::Profile& record) {
    return StatusOf(ask(camera, record.remote.token));
  });
}

using MoveRequest = onvif::Result (*)(onvif::Client&, const std::string&, onvif::PtzVector, onvif::PtzVector);

// Shared by the relative and absolute moves, whose requests have the same shape: first the vector
// of the move, then that of its speeds. One unusable number among the six refuses the whole move.
Status Move(const char* name, MoveRequest request, void* client, int32_t profile, double pan, double tilt, double zoom,
            double panSpeed, double tiltSpeed, double zoomSpeed) {
  if (!AreUsable({pan, tilt, zoom, panSpeed, tiltSpeed, zoomSpeed})) return status::InvalidArgument;
  return AskPtz(name, client, profile, std::nullopt, [&](onvif::Client& camera, const std::string& token) {
    return request(camera, token, ToVector(pan, tilt, zoom), ToVector(panSpeed, tiltSpeed, zoomSpeed));
  });
}

} // namespace

uint32_t ORVA_GET_COMMUNICATION_CLIENT_PTZ_INFO(void* client, int32_t profile, int32_t* presetCount, int32_t* tourCount,
                                                double* minPan, double* maxPan, double* minTilt, double* maxTilt,
                                                double* minZoom, double* maxZoom, double* minPanSpeed,
                                                double* maxPanSpeed, double* defaultPanSpeed, double* minTiltSpeed,
                                                double* maxTiltSpeed, double* defaultTiltSpeed, double* minZoomSpeed,
                                                double* maxZoomSpeed, double* defaultZoomSpeed) {
  const auto target = Locate<Client>(client);
  target.Log(__func__, "%d", profile);
  return AskCamera(target, profile, [&](onvif::Client& camera, const Client::Profile& record) {
    // This request takes the whole remote profile, where the others take its token.
    const auto description = EKONVIF_PTZ_GET_CONFIGURE(camera, record.remote);
    if (!description)
      return Fail(status::Failed, "the camera has not reported a PTZ configuration for profile %d", profile);
    const onvif::PtzLimits& limits = description->limits;
    Put(presetCount, int32_t(description->presetCount));
    Put(tourCount, int32_t(description->tourCount));
    // Without absolute moves there are no position ranges to tell. The six position outputs then
    // stay as the host passed them, and the call still succeeds, so a host should set them
    // beforehand.
    if (description->hasAbsoluteMoves) {
      PutRange(minPan, maxPan, limits.pan);
      PutRange(minTilt, maxTilt, limits.tilt);
      PutRange(minZoom, maxZoom, limits.zoom);
    }
    // Pan and tilt share one speed range, so the host gets the same two numbers for both; only
    // their default speeds are told apart.
    PutRange(minPanSpeed, maxPanSpeed, limits.panTiltSpeed);
    PutRange(minTiltSpeed, maxTiltSpeed, limits.panTiltSpeed);
    PutRange(minZoomSpeed, maxZoomSpeed, limits.zoomSpeed);
    Put(defaultPanSpeed, limits.defaultSpeed.pan);
    Put(defaultTiltSpeed, limits.defaultSpeed.tilt);
    Put(defaultZoomSpeed, limits.defaultSpeed.zoom);
    return status::Success;
  });
}

uint32_t ORVA_SET_COMMUNICATION_CLIENT_PTZ_HOME(void* client, int32_t profile) {
  // The request itself serves as `ask`, since it already takes just the camera and the token.
  return AskPtz(__func__, client, profile, std::nullopt, onvif::EKONVIF_PTZ_SET_HOME_POSITION);
}

uint32_t ORVA_SET_COMMUNICATION_CLIENT_PTZ_PRESET(void* client, int32_t profile, uint32_t preset, const char* name) {
  if (!AreSet(name)) return status::InvalidArgument;
  return AskPtz(__func__, client, profile, preset, [&](onvif::Client& camera, const std::string& token) {
    return EKONVIF_PTZ_SET_PRESET(camera, token, preset, name);
  });
}

uint32_t ORVA_GET_COMMUNICATION_CLIENT_PTZ_PRESET(void* client, int32_t profile, uint32_t preset,
                                                  char name[ORVA_ONVIF_TEXT_SIZE]) {
  PutText(name, ""); // also when nobody is asked
  return AskPtz(__func__, client, profile, preset, [&](onvif::Client& camera, const std::string& token) {
    std::string text;
    const onvif::Result result = EKONVIF_PTZ_GET_PRESET(camera, token, preset, text);
    // Done whatever the result is: `text` starts empty, so a request that fills nothing leaves an
    // empty name.
    PutText(name, text);
    return result;
  });
}

uint32_t ORVA_SET_COMMUNICATION_CLIENT_PTZ_TOUR(void* client, int32_t profile, uint32_t tour, const char* name,
                                                const uint32_t* presets, const double* panTiltSpeeds,
                                                const double* zoomSpeeds, const double* staySeconds,
                                                uint32_t spotCount) {
  // `__func__` is captured here because inside the lambda it would name the lambda's call
  // operator, and the log would show that.
  return Export([&, function = __func__] {
    // The host's arrays become one tour before the profile is looked up; if they make none, the
    // camera is not asked. `given` outlives the request, as AskPtz returns only when that is done.
    const auto given = ToTour(name, presets, panTiltSpeeds, zoomSpeeds, staySeconds, spotCount);
    if (!given) return status::InvalidArgument;
    return AskPtz(function, client, profile, tour, [&](onvif::Client& camera, const std::string& token) {
      return EKONVIF_PTZ_SET_PRESET_TOUR(camera, token, tour, *given);
    });
  });
}

uint32_t ORVA_GET_COMMUNICATION_CLIENT_PTZ_TOUR(void* client, int32_t profile, uint32_t tour,
                                                char name[ORVA_ONVIF_TEXT_SIZE], uint32_t* presets,
                                                double* panTiltSpeeds, double* zoomSpeeds, double* staySeconds,
                                                uint32_t* spotCount) {
  // An empty name and a count of 0 come first, so a call that fails before the request reads as a
  // tour without spots.
  PutText(name, "");
  Put(spotCount, 0u);
  return AskPtz(__func__, client, profile, tour, [&](onvif::Client& camera, const std::string& token) {
    onvif::Tour read;
    const onvif::Result result = EKONVIF_PTZ_GET_PRESET_TOUR(camera, token, tour, read);
    PutText(name, read.name);
    PutSpots(read, presets, panTiltSpeeds, zoomSpeeds, staySeconds);
    Put(spotCount, uint32_t(read.spots.size()));
    return result;
  });
}

uint32_t ORVA_GOTO_COMMUNICATION_CLIENT_PTZ_HOME(void* client, int32_t profile, double panSpeed, double tiltSpeed,
                                                 double zoomSpeed) {
  if (!AreUsable({panSpeed, tiltSpeed, zoomSpeed})) return status::InvalidArgument;
  return AskPtz(__func__, client, profile, std::nullopt, [&](onvif::Client& camera, const std::string& token) {
    return EKONVIF_PTZ_GOTO_HOME_POSITION(camera, token, ToVector(panSpeed, tiltSpeed, zoomSpeed));
  });
}

uint32_t ORVA_GOTO_COMMUNICATION_CLIENT_PTZ_PRESET(void* client, int32_t profile, uint32_t preset, double panSpeed,
                                                   double tiltSpeed, double zoomSpeed) {
  if (!AreUsable({panSpeed, tiltSpeed, zoomSpeed})) return status::InvalidArgument;
  return AskPtz(__func__, client, profile, preset, [&](onvif::Client& camera, const std::string& token) {
    return EKONVIF_PTZ_GOTO_PRESET(camera, token, preset, ToVector(panSpeed, tiltSpeed, zoomSpeed));
  });
}

uint32_t ORVA_GOTO_COMMUNICATION_CLIENT_PTZ_TOUR(void* client, int32_t profile, uint32_t operation) {
  // The check comes before the cast to TourOperation below, so no number above the pause operation
  // becomes one. AskPtz logs the operation where other calls log a preset or tour; this export
  // takes no tour number.
  if (!IsInRange("operation", operation, 0, ORVA_ONVIF_TOUR_PAUSE)) return status::InvalidArgument;
  return AskPtz(__func__, client, profile, operation, [&](onvif::Client& camera, const std::string& token) {
    return EKONVIF_PTZ_OPERATOR_PRESET_TOUR(camera, token, onvif::TourOperation(operation));
  });
}

uint32_t ORVA_MOVE_COMMUNICATION_CLIENT_PTZ_CONTINUOUS(void* client, int32_t profile, double pan, double tilt,
                                                       double zoom) {
  if (!AreUsable({pan, tilt, zoom})) return status::InvalidArgument;
  return AskPtz(__func__, client, profile, std::nullopt, [&](onvif::Client& camera, const std::string& token) {
    // In ONVIF a continuous move is given by its velocity, so the one vector is the speed itself
    // and no second one follows.
    return EKONVIF_PTZ_CONTINUOUS_MOVE(camera, token, ToVector(pan, tilt, zoom));
  });
}

uint32_t ORVA_MOVE_COMMUNICATION_CLIENT_PTZ_RELATIVE(void* client, int32_t profile, double pan, double tilt,
                                                     double zoom, double panSpeed, double tiltSpeed, double zoomSpeed) {
  return Move(__func__, onvif::EKONVIF_PTZ_RELATIVE_MOVE, client, profile, pan, tilt, zoom, panSpeed, tiltSpeed,
              zoomSpeed);
}

uint32_t ORVA_MOVE_COMMUNICATION_CLIENT_PTZ_ABSOLUTE(void* client, int32_t profile, double pan, double tilt,
                                                     double zoom, double panSpeed, double tiltSpeed, double zoomSpeed) {
  // Whether the profile has absolute moves is not asked here; the PTZ info tells it by filling the
  // position ranges.
  return Move(__func__, onvif::EKONVIF_PTZ_ABSOLUTE_MOVE, client, profile, pan, tilt, zoom, panSpeed, tiltSpeed,
              zoomSpeed);
}

uint32_t ORVA_MOVE_COMMUNICATION_CLIENT_PTZ_STOP(void* client, int32_t profile) {
  return AskPtz(__func__, client, profile, std::nullopt, onvif::EKONVIF_PTZ_STOP);
}
