// Acts as an ONVIF device, with WS-Discovery and the device, media and PTZ services. It serves no media and moves
// nothing; what clients ask for goes to the handlers. Sources, encoders and profiles have the numbers that the caller
// gives them.
#pragma once

#include "companions/onvif/description.h"

#include <memory>
#include <optional>

namespace orva::onvif {

inline constexpr uint32_t MostPresets = 16, MostTours = 16; // for each PTZ node

// The server calls these one at a time on its thread, without a lock, and only with numbers and values that were
// announced.
class RequestHandler {
 public:
  virtual std::string GetCustomProperty(const std::string& name) = 0;
  virtual void SetCustomProperty(const std::string& name, const std::string& value) = 0;
  virtual void SetVideoEncoder(uint32_t encoder, const VideoSettings& settings) = 0;
  virtual void SetAudioEncoder(uint32_t encoder, const AudioSettings& settings) = 0;
  virtual void SetHome(uint32_t node) = 0;
  virtual void SetPreset(uint32_t node, uint32_t preset, const std::string& name) = 0;
  virtual void SetTour(uint32_t node, uint32_t number, const Tour& tour) = 0;
  virtual void GotoHome(uint32_t node, PtzVector speed) = 0;
  virtual void GotoPreset(uint32_t node, uint32_t preset, PtzVector speed) = 0;
  virtual void StartTour(uint32_t node, uint32_t tour) = 0;
  virtual void MoveContinuously(uint32_t node, PtzVector velocity) = 0;
  virtual void MoveBy(uint32_t node, PtzVector distance, PtzVector speed) = 0;
  virtual void MoveTo(uint32_t node, PtzVector position, PtzVector speed) = 0; // an axis that is NaN stays where it is
  virtual void StopMoving(uint32_t node) = 0; // also when a move times out, and when a tour is stopped or paused

 protected:
  ~RequestHandler() = default;
};

struct ServedProfile {
  std::string streamUri;
  uint32_t videoSource = 0, videoEncoder = 0, audioSource = 0, audioEncoder = 0; // one that was not added is left out
  std::optional<uint32_t> ptzNode;
};

// A device has the description, and what clients have changed of it. Any thread may use it.
class Device;
// A service puts the device on the network. Releasing it stops the server and waits for a running handler, so a handler
// must not release it.
class Service;

std::shared_ptr<Device> OZONVIF_CREATE_SERVER(Identity identity, RequestHandler& handler); // it has the default account
void OZONVIF_MODIFY_USER(Device& device, Account account);
void OZONVIF_SET_ADAPTER(Device& device, std::string adapter); // a name or an address; without one, all adapters

void OZONVIF_ADD_VIDEO_SOURCE(Device& device, uint32_t number, VideoSource source);
void OZONVIF_ADD_AUDIO_SOURCE(Device& device, uint32_t number, AudioSource source);
void OZONVIF_ADD_VIDEO_ENCODER(Device& device, uint32_t number, VideoSettings settings, VideoOptions options);
void OZONVIF_ADD_AUDIO_ENCODER(Device& device, uint32_t number, AudioSettings settings, AudioOptions options);
void OZONVIF_ADD_AUDIO_DECODER(Device& device, uint32_t number, AudioOptions options);
void OZONVIF_ADD_PTZ_NODE(Device& device, uint32_t number, PtzLimits limits);
void OZONVIF_ADD_PROFILES(Device& device, uint32_t number, ServedProfile profile);
// The node need not have been added yet. When the number is in use or too high, these two take the lowest free one, and
// return false when there is none.
bool OZONVIF_LOAD_PTZ_PRESET(Device& device, uint32_t node, uint32_t number, std::string name);
bool OZONVIF_LOAD_PTZ_TOUR(Device& device, uint32_t node, uint32_t number, Tour tour);

// Returns null, with a log line, if the port or the adapter can't be had. A device has one service at a time, and must
// outlive it.
std::shared_ptr<Service> OZONVIF_START_SERVER(Device& device, uint16_t port);

} // namespace orva::onvif
