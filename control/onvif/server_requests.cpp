// Turns the requests of ONVIF clients into the host's callbacks.
#include "control/onvif/server.h"
#include "include/orva/media.h"
#include "include/orva/onvif.h"

#include <cstring>

namespace orva {

using Server = CAVCommunicationServer;
using onvif::PtzVector;

std::string Server::GetCustomProperty(const std::string& name) {
  WriteLog("on_onvif_get_custom_property( %08X, %s )", Handle(), name);
  // The buffer starts as all zeros, so a host that writes nothing yields an empty string.
  char value[ORVA_ONVIF_TEXT_SIZE] = "";
  callbacks.Call(callbacks.getProperty, name.c_str(), &value[0]);
  // The length is bounded by one less than the buffer's size. A host that fills the buffer to the
  // end without a terminator therefore still gives a string that ends inside it.
  return {value, strnlen(value, sizeof value - 1)};
}

void Server::SetCustomProperty(const std::string& name, const std::string& value) {
  // The log line shows the property's name but leaves out the value.
  WriteLog("on_onvif_set_custom_property( %08X, %s )", Handle(), name);
  callbacks.Call(callbacks.setProperty, name.c_str(), value.c_str());
}

// The host is told ORVA_VIDEO_H264 whatever `settings.encoding` holds; the requested encoding
// appears in the log line alone. The bitrate mode is not part of the request either, so it is
// taken from the server's own record of the encoder.
void Server::SetVideoEncoder(uint32_t encoder, const onvif::VideoSettings& settings) {
  const auto [width, height] = settings.resolution;
  WriteLog("on_onvif_profile_video_setup( %d, %08X, %d, %d, %d, %d, %d, %d )", encoder, settings.encoding, width,
           height, settings.frameRate, settings.quality, settings.bitrate, settings.gop);
  std::unique_lock guard(lock);
  // `at` throws for an encoder without a record, and then the host is not called.
  const uint32_t mode = records.videoEncoders.at(encoder).mode.current;
  // The lock is released before the callback, because the host may take its time there or call
  // back into this server. `mode` is a copy, so it stays valid.
  guard.unlock();
  callbacks.Call(callbacks.videoSetup, encoder, ORVA_VIDEO_H264, width, height, settings.frameRate, mode,
                 settings.quality, settings.bitrate, settings.gop);
}

void Server::SetAudioEncoder(uint32_t encoder, const onvif::AudioSettings& settings) {
  WriteLog("on_onvif_profile_audio_setup( %d, %08X, %d, %d )", encoder, settings.encoding, settings.sampleRate,
           settings.bitrate);
  std::unique_lock guard(lock);
  const COM_AUD_ENC_OPTION& own = records.audioEncoders.at(encoder);
  // An encoder is paired with the audio source of the same index, and falls back on its own
  // channels and sample size if there is none. With one source, encoder 0 takes that source's
  // values and encoder 1 uses its own.
  const COM_AUD_SRC_INFO source = encoder < records.audioSources.size()
                                      ? records.audioSources[encoder]
                                      : COM_AUD_SRC_INFO{own.channels, own.bitsPerSample};
  // `own` refers into `records` and must not be used after this line. `source` is a copy, so the
  // callback can use it without the lock.
  guard.unlock();
  callbacks.Call(callbacks.audioSetup, encoder, ORVA_AUDIO_AAC, source.channels, source.bitsPerSample,
                 settings.sampleRate, settings.bitrate);
}

void Server::SetHome(uint32_t node) {
  WriteLog("on_onvif_ptz_set_home( %08X, %d )", Handle(), node);
  callbacks.Call(callbacks.setHome, node);
}

void Server::SetPreset(uint32_t node, uint32_t preset, const std::string& name) {
  WriteLog("on_onvif_ptz_set_preset( %08X, %d, %d )", Handle(), node, preset);
  callbacks.Call(callbacks.setPreset, node, preset, name.c_str());
}

void Server::SetTour(uint32_t node, uint32_t number, const onvif::Tour& tour) {
  WriteLog("on_onvif_ptz_set_tour( %08X, %d, %d )", Handle(), node, number);
  // The host gets the tour as parallel arrays in which index i describes spot i. They live on this
  // stack frame, so the pointers are valid until the callback returns.
  std::array<uint32_t, onvif::MostTourSpots> presets{};
  std::array<double, onvif::MostTourSpots> panTiltSpeeds{}, zoomSpeeds{}, staySeconds{};
  PutSpots(tour, presets.data(), panTiltSpeeds.data(), zoomSpeeds.data(), staySeconds.data());
  // The count is passed on as it is, so it must not exceed onvif::MostTourSpots, the size of the
  // arrays.
  callbacks.Call(callbacks.setTour, node, number, tour.name.c_str(), presets.data(), panTiltSpeeds.data(),
                 zoomSpeeds.data(), staySeconds.data(), uint32_t(tour.spots.size()));
}

void Server::GotoHome(uint32_t node, PtzVector speed) {
  WriteLog("on_onvif_ptz_goto_home( %08X, %d )", Handle(), node);
  callbacks.Call(callbacks.gotoHome, node, speed.pan, speed.tilt, speed.zoom);
}

void Server::GotoPreset(uint32_t node, uint32_t preset, PtzVector speed) {
  WriteLog("on_onvif_ptz_goto_preset( %08X, %d, %d )", Handle(), node, preset);
  callbacks.Call(callbacks.gotoPreset, node, preset, speed.pan, speed.tilt, speed.zoom);
}

void Server::StartTour(uint32_t node, uint32_t tour) { callbacks.Call(callbacks.gotoTour, node, tour); }

void Server::MoveContinuously(uint32_t node, PtzVector velocity) {
  WriteLog("on_onvif_ptz_continuous_move( %08X, %d )", Handle(), node);
  callbacks.Call(callbacks.moveContinuous, node, velocity.pan, velocity.tilt, velocity.zoom);
}

void Server::MoveBy(uint32_t node, PtzVector distance, PtzVector speed) {
  WriteLog("on_onvif_ptz_relative_move( %08X, %d )", Handle(), node);
  // Six numbers of the same kind follow the node: first the distance, then the speed, each as pan,
  // tilt and zoom. The compiler would not notice a swap. MoveTo keeps the same order with a
  // position in place of the distance.
  callbacks.Call(callbacks.moveRelative, node, distance.pan, distance.tilt, distance.zoom, speed.pan, speed.tilt,
                 speed.zoom);
}

void Server::MoveTo(uint32_t node, PtzVector position, PtzVector speed) {
  callbacks.Call(callbacks.moveAbsolute, node, position.pan, position.tilt, position.zoom, speed.pan, speed.tilt,
                 speed.zoom);
}

void Server::StopMoving(uint32_t node) {
  WriteLog("on_onvif_ptz_stop_move( %08X, %d )", Handle(), node);
  callbacks.Call(callbacks.stop, node);
}

} // namespace orva
