// These exports register the callbacks of a recorder.
#include "core/api/callback_family.h"
#include "include/orva/recording.h"
#include "recording/pool.h"

using namespace orva;

namespace {

Locator<RecorderCallbacks> CallbacksOf(uint32_t record) {
  return RecorderOf(record).Member(&CAVShareRecorder::callbacks);
}

} // namespace

uint32_t ORVA_REGISTER_SHARE_RECORD_SNAPSHOT_STREAM_CALLBACK(uint32_t record,
                                                             ORVA_SHARE_RECORD_PICTURE_CALLBACK callback, void* user) {
  return RegisterCallback(__func__, CallbacksOf(record), &RecorderCallbacks::snapshotStream, callback, user);
}

uint32_t ORVA_REGISTER_SHARE_RECORD_DONE_CALLBACK(uint32_t record, ORVA_SHARE_RECORD_FILE_CALLBACK callback,
                                                  void* user) {
  return RegisterCallback(__func__, CallbacksOf(record), &RecorderCallbacks::done, callback, user);
}

uint32_t ORVA_REGISTER_SHARE_RECORD_FAIL_CALLBACK(uint32_t record, ORVA_SHARE_RECORD_FAIL_CALLBACK callback,
                                                  void* user) {
  return RegisterCallback(__func__, CallbacksOf(record), &RecorderCallbacks::fail, callback, user);
}

uint32_t ORVA_REGISTER_SHARE_RECORD_SNAPSHOT_DONE_CALLBACK(uint32_t record, ORVA_SHARE_RECORD_FILE_CALLBACK callback,
                                                           void* user) {
  return RegisterCallback(__func__, CallbacksOf(record), &RecorderCallbacks::snapshotDone, callback, user);
}

uint32_t ORVA_REGISTER_VIDEO_SHARE_RECORD_CALLBACK(uint32_t record, ORVA_SHARE_RECORD_VIDEO_CALLBACK callback,
                                                   void* user) {
  return RegisterCallback(__func__, CallbacksOf(record), &RecorderCallbacks::video, callback, user);
}

uint32_t ORVA_REGISTER_AUDIO_SHARE_RECORD_CALLBACK(uint32_t record, ORVA_SHARE_RECORD_BUFFER_CALLBACK callback,
                                                   void* user) {
  return RegisterCallback(__func__, CallbacksOf(record), &RecorderCallbacks::audio, callback, user);
}

uint32_t ORVA_REGISTER_AUDIO_MX_SHARE_RECORD_CALLBACK(uint32_t record, ORVA_SHARE_RECORD_TRACK_CALLBACK callback,
                                                      void* user) {
  return RegisterCallback(__func__, CallbacksOf(record), &RecorderCallbacks::audioMx, callback, user);
}

uint32_t ORVA_REGISTER_MEDIA_SHARE_RECORD_CALLBACK(uint32_t record, ORVA_SHARE_RECORD_BUFFER_CALLBACK callback,
                                                   void* user) {
  return RegisterCallback(__func__, CallbacksOf(record), &RecorderCallbacks::media, callback, user);
}

uint32_t ORVA_REGISTER_VIDEO_DECODER_SHARE_RECORD_CALLBACK(uint32_t record, ORVA_SHARE_RECORD_BUFFER_CALLBACK callback,
                                                           void* user) {
  return RegisterCallback("ORVA_REGISTER_VIDEO_SHARE_DECODER_RECORD_CALLBACK", CallbacksOf(record),
                          &RecorderCallbacks::videoDecoder, callback, user);
}

uint32_t ORVA_REGISTER_AUDIO_DECODER_SHARE_RECORD_CALLBACK(uint32_t record, ORVA_SHARE_RECORD_BUFFER_CALLBACK callback,
                                                           void* user) {
  return RegisterCallback(__func__, CallbacksOf(record), &RecorderCallbacks::audioDecoder, callback, user);
}

uint32_t ORVA_REGISTER_AUDIO_DECODER_MX_SHARE_RECORD_CALLBACK(uint32_t record,
                                                              ORVA_SHARE_RECORD_TRACK_CALLBACK callback, void* user) {
  return RegisterCallback(__func__, CallbacksOf(record), &RecorderCallbacks::audioDecoderMx, callback, user);
}

uint32_t ORVA_REGISTER_VIDEO_DISPLAY_SHARE_RECORD_CALLBACK(uint32_t record, ORVA_SHARE_RECORD_BUFFER_CALLBACK callback,
                                                           void* user) {
  return RegisterCallback(__func__, CallbacksOf(record), &RecorderCallbacks::videoDisplay, callback, user);
}

uint32_t ORVA_REGISTER_AUDIO_DISPLAY_SHARE_RECORD_CALLBACK(uint32_t record, ORVA_SHARE_RECORD_BUFFER_CALLBACK callback,
                                                           void* user) {
  return RegisterCallback(__func__, CallbacksOf(record), &RecorderCallbacks::audioDisplay, callback, user);
}

uint32_t ORVA_REGISTER_VIDEO_SHARE_RECORD_MEDIA_TIMER_CALLBACK(uint32_t record,
                                                               ORVA_SHARE_RECORD_TIMER_CALLBACK callback, void* user) {
  return RegisterCallback(__func__, CallbacksOf(record), &RecorderCallbacks::videoTimer, callback, user);
}

uint32_t ORVA_REGISTER_AUDIO_SHARE_RECORD_MEDIA_TIMER_CALLBACK(uint32_t record,
                                                               ORVA_SHARE_RECORD_TIMER_CALLBACK callback, void* user) {
  return RegisterCallback(__func__, CallbacksOf(record), &RecorderCallbacks::audioTimer, callback, user);
}
