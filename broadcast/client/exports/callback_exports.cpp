// These exports register the callbacks of a client.
#include "broadcast/client/share_receiver.h"
#include "core/api/callback_family.h"
#include "include/orva/broadcast_client.h"

using namespace orva;
using namespace orva::client;

namespace {

Locator<ClientCallbacks> CallbacksOf(void* client) {
  return ClientOf(client).Member([](CAVShareReceiver & receiver) -> auto& { return *receiver.callbacks; });
}

} // namespace

uint32_t ORVA_REGISTER_BROADCAST_CLIENT_MEDIAINFO_CALLBACK(void* client, ORVA_CLIENT_MEDIA_INFO_CALLBACK callback,
                                                           void* user) {
  return RegisterCallback(__func__, CallbacksOf(client), &ClientCallbacks::mediaInfo, callback, user);
}

uint32_t ORVA_REGISTER_BROADCAST_CLIENT_CONNECTED_CALLBACK(void* client, ORVA_CLIENT_CONNECTED_CALLBACK callback,
                                                           void* user) {
  return RegisterCallback(__func__, CallbacksOf(client), &ClientCallbacks::connected, callback, user);
}

uint32_t ORVA_REGISTER_BROADCAST_CLIENT_FAIL_CALLBACK(void* client, ORVA_CLIENT_FAIL_CALLBACK callback, void* user) {
  return RegisterCallback(__func__, CallbacksOf(client), &ClientCallbacks::failed, callback, user);
}

uint32_t ORVA_REGISTER_BROADCAST_CLIENT_RECORD_DONE_CALLBACK(void* client, ORVA_CLIENT_FILE_CALLBACK callback,
                                                             void* user) {
  return RegisterCallback(__func__, CallbacksOf(client), &ClientCallbacks::recordDone, callback, user);
}

uint32_t ORVA_REGISTER_BROADCAST_CLIENT_RECORD_FAIL_CALLBACK(void* client, ORVA_CLIENT_RECORD_FAIL_CALLBACK callback,
                                                             void* user) {
  return RegisterCallback(__func__, CallbacksOf(client), &ClientCallbacks::recordFailed, callback, user);
}

uint32_t ORVA_REGISTER_BROADCAST_CLIENT_VISCA_COMMAND_CALLBACK(void* client, ORVA_CLIENT_REPLY_CALLBACK callback,
                                                               void* user) {
  return RegisterCallback(__func__, CallbacksOf(client), &ClientCallbacks::visca, callback, user);
}

uint32_t ORVA_REGISTER_BROADCAST_CLIENT_PELCO_COMMAND_CALLBACK(void* client, ORVA_CLIENT_REPLY_CALLBACK callback,
                                                               void* user) {
  return RegisterCallback(__func__, CallbacksOf(client), &ClientCallbacks::pelco, callback, user);
}

uint32_t ORVA_REGISTER_BROADCAST_CLIENT_SNAPSHOT_DONE_CALLBACK(void* client, ORVA_CLIENT_FILE_CALLBACK callback,
                                                               void* user) {
  return RegisterCallback(__func__, CallbacksOf(client), &ClientCallbacks::snapshotDone, callback, user);
}

uint32_t ORVA_REGISTER_BROADCAST_CLIENT_SNAPSHOT_STREAM_CALLBACK(void* client, ORVA_CLIENT_IMAGE_CALLBACK callback,
                                                                 void* user) {
  return RegisterCallback(__func__, CallbacksOf(client), &ClientCallbacks::snapshotStream, callback, user);
}

uint32_t ORVA_REGISTER_VIDEO_BROADCAST_CLIENT_CALLBACK(void* client, ORVA_CLIENT_VIDEO_CALLBACK callback, void* user) {
  return RegisterCallback(__func__, CallbacksOf(client), &ClientCallbacks::video, callback, user);
}

uint32_t ORVA_REGISTER_AUDIO_BROADCAST_CLIENT_CALLBACK(void* client, ORVA_CLIENT_BUFFER_CALLBACK callback, void* user) {
  return RegisterCallback(__func__, CallbacksOf(client), &ClientCallbacks::audio, callback, user);
}

uint32_t ORVA_REGISTER_VIDEO_DECODER_BROADCAST_CLIENT_CALLBACK(void* client, ORVA_CLIENT_BUFFER_CALLBACK callback,
                                                               void* user) {
  return RegisterCallback(__func__, CallbacksOf(client), &ClientCallbacks::videoDecoder, callback, user);
}

uint32_t ORVA_REGISTER_VIDEO_DECODER_3D_BROADCAST_CLIENT_CALLBACK(void* client, ORVA_CLIENT_3D_CALLBACK callback,
                                                                  void* user) {
  return RegisterCallback(__func__, CallbacksOf(client), &ClientCallbacks::stereoDecoder, callback, user);
}

uint32_t ORVA_REGISTER_AUDIO_DECODER_BROADCAST_CLIENT_CALLBACK(void* client, ORVA_CLIENT_BUFFER_CALLBACK callback,
                                                               void* user) {
  return RegisterCallback(__func__, CallbacksOf(client), &ClientCallbacks::audioDecoder, callback, user);
}

uint32_t ORVA_REGISTER_VIDEO_METADATA_BROADCAST_CLIENT_CALLBACK(void* client, ORVA_CLIENT_BUFFER_CALLBACK callback,
                                                                void* user) {
  return RegisterCallback(__func__, CallbacksOf(client), &ClientCallbacks::videoMetadata, callback, user);
}

uint32_t ORVA_REGISTER_AUDIO_METADATA_BROADCAST_CLIENT_CALLBACK(void* client, ORVA_CLIENT_BUFFER_CALLBACK callback,
                                                                void* user) {
  return RegisterCallback(__func__, CallbacksOf(client), &ClientCallbacks::audioMetadata, callback, user);
}
