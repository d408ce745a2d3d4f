// The server object makes the host an ONVIF camera: it keeps the description, hands that to the device at the first
// start, and turns the clients' requests into callbacks.
#pragma once

#include "companions/onvif/server.h"
#include "control/onvif/arguments.h"
#include "control/running_part.h"
#include "include/orva/onvif.h"

namespace orva {

class CAVCommunicationServer final : public CAVCommunicationBase,
                                     public std::enable_shared_from_this<CAVCommunicationServer>,
                                     private onvif::RequestHandler {
 public:
  using COM_AUD_DEC_INFO = COM_AUD_ENC_OPTION;

  struct COM_PTZ_INFO {
    bool isSet = false;
    onvif::Range<double> pan, tilt, zoom, panTiltSpeed, zoomSpeed;
    double defaultPanTiltSpeed = 0, defaultZoomSpeed = 0;
  };

  // The lists never change their sizes.
  struct Records {
    std::vector<COM_VID_SRC_INFO> videoSources;
    std::vector<COM_AUD_SRC_INFO> audioSources;
    std::vector<COM_VID_ENC_OPTION> videoEncoders;
    std::vector<COM_AUD_ENC_OPTION> audioEncoders;
    std::vector<COM_AUD_DEC_INFO> audioDecoders;
    std::vector<COM_PROFILE_INFO> profiles;
    std::vector<COM_PTZ_INFO> ptz; // by profile
  };

  struct Counts {
    uint32_t videoSources, audioSources, videoEncoders, audioEncoders, profiles;
  };

  struct Callbacks : HostCaller<void*> {
    using HostCaller::HostCaller;
    HostCallback<ORVA_ONVIF_GET_PROPERTY_CALLBACK> getProperty;
    HostCallback<ORVA_ONVIF_SET_PROPERTY_CALLBACK> setProperty;
    HostCallback<ORVA_ONVIF_VIDEO_SETUP_CALLBACK> videoSetup;
    HostCallback<ORVA_ONVIF_AUDIO_SETUP_CALLBACK> audioSetup;
    HostCallback<ORVA_ONVIF_NODE_CALLBACK> setHome, stop;
    HostCallback<ORVA_ONVIF_SET_PRESET_CALLBACK> setPreset;
    HostCallback<ORVA_ONVIF_SET_TOUR_CALLBACK> setTour;
    HostCallback<ORVA_ONVIF_GOTO_HOME_CALLBACK> gotoHome;
    HostCallback<ORVA_ONVIF_GOTO_PRESET_CALLBACK> gotoPreset;
    HostCallback<ORVA_ONVIF_GOTO_TOUR_CALLBACK> gotoTour;
    HostCallback<ORVA_ONVIF_VELOCITY_CALLBACK> moveContinuous;
    HostCallback<ORVA_ONVIF_MOVE_CALLBACK> moveRelative, moveAbsolute;
  };

  CAVCommunicationServer(Counts counts, onvif::Identity identity, std::optional<onvif::Account> account,
                         const char* adapter);

  Status Start(uint32_t port);
  void Stop();
  void Destroy();

  // Calls `use` with one record of a list, under the lock.
  template <class Record, class Use>
  Status With(std::vector<Record> Records::*list, uint32_t index, Use use) {
    if (!IsBelow("index", index, (records.*list).size())) return status::InvalidArgument;
    const std::lock_guard guard(lock);
    return StatusOfCall(use, (records.*list)[index]);
  }
  Status SetProfile(uint32_t index, COM_PROFILE_INFO profile);
  Status LoadPreset(uint32_t profile, uint32_t number, const char* name);
  Status LoadTour(uint32_t profile, uint32_t number, onvif::Tour tour);

  Callbacks callbacks{Handle()};

 private:
  void Register();

  std::string GetCustomProperty(const std::string& name) override;
  void SetCustomProperty(const std::string& name, const std::string& value) override;
  void SetVideoEncoder(uint32_t encoder, const onvif::VideoSettings& settings) override;
  void SetAudioEncoder(uint32_t encoder, const onvif::AudioSettings& settings) override;
  void SetHome(uint32_t node) override;
  void SetPreset(uint32_t node, uint32_t preset, const std::string& name) override;
  void SetTour(uint32_t node, uint32_t number, const onvif::Tour& tour) override;
  void GotoHome(uint32_t node, onvif::PtzVector speed) override;
  void GotoPreset(uint32_t node, uint32_t preset, onvif::PtzVector speed) override;
  void StartTour(uint32_t node, uint32_t tour) override;
  void MoveContinuously(uint32_t node, onvif::PtzVector velocity) override;
  void MoveBy(uint32_t node, onvif::PtzVector distance, onvif::PtzVector speed) override;
  void MoveTo(uint32_t node, onvif::PtzVector position, onvif::PtzVector speed) override;
  void StopMoving(uint32_t node) override;

  const std::shared_ptr<onvif::Device> device;

  std::mutex lock; // guards the records' contents, the flag and the port, and orders starts and stops
  Records records;
  bool isRegistered = false;
  uint32_t servedPort = 0;
  RunningPart<onvif::Service> service;
};

} // namespace orva
