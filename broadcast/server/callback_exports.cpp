// These exports register the callbacks of a server and of its sessions.
#include "broadcast/server/server.h"
#include "core/api/callback_family.h"
#include "include/orva/broadcast_server.h"

using namespace orva;
using namespace orva::broadcast;

namespace {

// Leads to the callbacks that belong to the server as a whole. The four exports at the end of the
// file use it, and they take no session number.
Locator<ServerCallbacks> CallbacksOf(void* server) {
  return ServerOf(server).Member(&CAVShareBroadcastManager::callbacks);
}

// The extra session argument selects this overload, and with it SessionCallbacks. RegisterCallback
// gets the locator together with a pointer to a member of the same struct, so a new session
// callback needs a field there and an export that names it.
Locator<SessionCallbacks> CallbacksOf(void* server, uint32_t session) {
  return SessionOf(server, session).Member(&CAVShareBroadcaster::callbacks);
}

} // namespace

// `__func__` is taken here, in the export itself, because in a shared helper it would give the
// name of the helper. The callback and its user pointer are passed on as they came.
uint32_t ORVA_REGISTER_VIDEO_BROADCAST_SERVER_CALLBACK(void* server, uint32_t session,
                                                       ORVA_BROADCAST_SERVER_VIDEO_CALLBACK callback, void* user) {
  return RegisterCallback(__func__, CallbacksOf(server, session), &SessionCallbacks::video, callback, user);
}

// The two decoder exports below share this callback type. The type therefore doesn't tell these
// events apart, and the member pointer alone decides which of them the host gets.
uint32_t ORVA_REGISTER_AUDIO_BROADCAST_SERVER_CALLBACK(void* server, uint32_t session,
                                                       ORVA_BROADCAST_SERVER_BUFFER_CALLBACK callback, void* user) {
  return RegisterCallback(__func__, CallbacksOf(server, session), &SessionCallbacks::audio, callback, user);
}

// This has a field of its own beside `audio`, so a session can hold both callbacks, and setting
// one doesn't replace the other.
uint32_t ORVA_REGISTER_AUDIO_MX_BROADCAST_SERVER_CALLBACK(void* server, uint32_t session,
                                                          ORVA_BROADCAST_SERVER_TRACK_CALLBACK callback, void* user) {
  return RegisterCallback(__func__, CallbacksOf(server, session), &SessionCallbacks::audioMx, callback, user);
}

uint32_t ORVA_REGISTER_VIDEO_DECODER_BROADCAST_SERVER_CALLBACK(void* server, uint32_t session,
                                                               ORVA_BROADCAST_SERVER_BUFFER_CALLBACK callback,
                                                               void* user) {
  return RegisterCallback(__func__, CallbacksOf(server, session), &SessionCallbacks::videoDecoder, callback, user);
}

// This differs from the video decoder export in the field alone, so take care to change the member
// pointer when one is copied from the other.
uint32_t ORVA_REGISTER_AUDIO_DECODER_BROADCAST_SERVER_CALLBACK(void* server, uint32_t session,
                                                               ORVA_BROADCAST_SERVER_BUFFER_CALLBACK callback,
                                                               void* user) {
  return RegisterCallback(__func__, CallbacksOf(server, session), &SessionCallbacks::audioDecoder, callback, user);
}

uint32_t ORVA_REGISTER_AUDIO_DECODER_MX_BROADCAST_SERVER_CALLBACK(void* server, uint32_t session,
                                                                  ORVA_BROADCAST_SERVER_TRACK_CALLBACK callback,
                                                                  void* user) {
  return RegisterCallback(__func__, CallbacksOf(server, session), &SessionCallbacks::audioDecoderMx, callback, user);
}

// The video and audio timers have one callback type but two fields. A host may register the same
// function for both and tell them apart by `user`.
uint32_t ORVA_REGISTER_VIDEO_BROADCAST_SERVER_MEDIA_TIMER_CALLBACK(void* server, uint32_t session,
                                                                   ORVA_BROADCAST_SERVER_TIMER_CALLBACK callback,
                                                                   void* user) {
  return RegisterCallback(__func__, CallbacksOf(server, session), &SessionCallbacks::videoTimer, callback, user);
}

uint32_t ORVA_REGISTER_AUDIO_BROADCAST_SERVER_MEDIA_TIMER_CALLBACK(void* server, uint32_t session,
                                                                   ORVA_BROADCAST_SERVER_TIMER_CALLBACK callback,
                                                                   void* user) {
  return RegisterCallback(__func__, CallbacksOf(server, session), &SessionCallbacks::audioTimer, callback, user);
}

// The snapshot callbacks are independent: this one has the file type, the next one the image type,
// and each fills its own field.
uint32_t ORVA_REGISTER_BROADCAST_SERVER_SNAPSHOT_DONE_CALLBACK(void* server, uint32_t session,
                                                               ORVA_BROADCAST_SERVER_FILE_CALLBACK callback,
                                                               void* user) {
  return RegisterCallback(__func__, CallbacksOf(server, session), &SessionCallbacks::snapshotDone, callback, user);
}

uint32_t ORVA_REGISTER_BROADCAST_SERVER_SNAPSHOT_STREAM_CALLBACK(void* server, uint32_t session,
                                                                 ORVA_BROADCAST_SERVER_IMAGE_CALLBACK callback,
                                                                 void* user) {
  return RegisterCallback(__func__, CallbacksOf(server, session), &SessionCallbacks::snapshotStream, callback, user);
}

// From here on the callbacks belong to the server and not to a session. RegisterCallback gets null
// where the session exports give their name.
uint32_t ORVA_REGISTER_BROADCAST_SERVER_GET_CUSTOM_PROPERTY_CALLBACK(
    void* server, ORVA_BROADCAST_SERVER_GET_PROPERTY_CALLBACK callback, void* user) {
  return RegisterCallback(nullptr, CallbacksOf(server), &ServerCallbacks::getProperty, callback, user);
}

// Getting and setting are registered apart, so a host can provide one without the other.
uint32_t ORVA_REGISTER_BROADCAST_SERVER_SET_CUSTOM_PROPERTY_CALLBACK(
    void* server, ORVA_BROADCAST_SERVER_SET_PROPERTY_CALLBACK callback, void* user) {
  return RegisterCallback(nullptr, CallbacksOf(server), &ServerCallbacks::setProperty, callback, user);
}

uint32_t ORVA_REGISTER_BROADCAST_SERVER_PTZ_COMMAND_CALLBACK(void* server, ORVA_BROADCAST_SERVER_PTZ_CALLBACK callback,
                                                             void* user) {
  return RegisterCallback(nullptr, CallbacksOf(server), &ServerCallbacks::ptz, callback, user);
}

uint32_t ORVA_REGISTER_BROADCAST_SERVER_BACKCHANNEL_CALLBACK(void* server,
                                                             ORVA_BROADCAST_SERVER_BACKCHANNEL_CALLBACK callback,
                                                             void* user) {
  return RegisterCallback(nullptr, CallbacksOf(server), &ServerCallbacks::backChannel, callback, user);
}
