// The registration of a recorder's callbacks.
#include "recording/pool.h"

using namespace orva;

namespace {

template <class Function>
uint32_t Register(const char* logName, uint32_t record, HostCallback<Function> RecorderCallbacks::*slot,
                  Function callback, void* user) {
  return RecorderExport(record, [&](CAVShareRecorder& recorder) {
    (recorder.callbacks.*slot).Set(callback, user);
    WriteLog("%s( %d, %08X, %08X )", logName, record, callback, user);
  });
}

} // namespace

uint32_t ORVA_REGISTER_SHARE_RECORD_SNAPSHOT_STREAM_CALLBACK(uint32_t record,
                                                             ORVA_SHARE_RECORD_PICTURE_CALLBACK callback, void* user) {
  return RecorderExport(record, [&](CAVShareRecorder& recorder) {
    recorder.RegisterSnapshotStreamCallback(callback, user);
    WriteLog("ORVA_REGISTER_SHARE_RECORD_SNAPSHOT_STREAM_CALLBACK( %d, %08X, %08X )", record, callback, user);
  });
}

uint32_t ORVA_REGISTER_SHARE_RECORD_DONE_CALLBACK(uint32_t record, ORVA_SHARE_RECORD_FILE_CALLBACK callback,
                                                  void* user) {
  return Register(__func__, record, &RecorderCallbacks::done, callback, user);
}

uint32_t ORVA_REGISTER_SHARE_RECORD_FAIL_CALLBACK(uint32_t record, ORVA_SHARE_RECORD_FAIL_CALLBACK callback,
                                                  void* user) {
  return Register(__func__, record, &RecorderCallbacks::fail, callback, user);
}

uint32_t ORVA_REGISTER_SHARE_RECORD_SNAPSHOT_DONE_CALLBACK(uint32_t record, ORVA_SHARE_RECORD_FILE_CALLBACK callback,
                                                           void* user) {
  return Register(__func__, record, &RecorderCallbacks::snapshotDone, callback, user);
}

uint32_t ORVA_REGISTER_VIDEO_SHARE_RECORD_CALLBACK(uint32_t record, ORVA_SHARE_RECORD_VIDEO_CALLBACK callback,
                                                   void* user) {
  return Register(__func__, record, &RecorderCallbacks::video, callback, user);
}

uint32_t ORVA_REGISTER_AUDIO_SHARE_RECORD_CALLBACK(uint32_t record, ORVA_SHARE_RECORD_BUFFER_CALLBACK callback,
                                                   void* user) {
  return Register(__func__, record, &RecorderCallbacks::audio, callback, user);
}

uint32_t ORVA_REGISTER_AUDIO_MX_SHARE_RECORD_CALLBACK(uint32_t record, ORVA_SHARE_RECORD_TRACK_CALLBACK callback,
                                                      void* user) {
  return Register(__func__, record, &RecorderCallbacks::audioMx, callback, user);
}

uint32_t ORVA_REGISTER_MEDIA_SHARE_RECORD_CALLBACK(uint32_t record, ORVA_SHARE_RECORD_BUFFER_CALLBACK callback,
                                                   void* user) {
  return Register(__func__, record, &RecorderCallbacks::media, callback, user);
}

uint32_t ORVA_REGISTER_VIDEO_DECODER_SHARE_RECORD_CALLBACK(uint32_t record, ORVA_SHARE_RECORD_BUFFER_CALLBACK callback,
                                                           void* user) {
  return Register("ORVA_REGISTER_VIDEO_SHARE_DECODER_RECORD_CALLBACK", record, &RecorderCallbacks::videoDecoder,
                  callback, user);
}

uint32_t ORVA_REGISTER_AUDIO_DECODER_SHARE_RECORD_CALLBACK(uint32_t record, ORVA_SHARE_RECORD_BUFFER_CALLBACK callback,
                                                           void* user) {
  return Register(__func__, record, &RecorderCallbacks::audioDecoder, callback, user);
}

uint32_t ORVA_REGISTER_AUDIO_DECODER_MX_SHARE_RECORD_CALLBACK(uint32_t record,
                                                              ORVA_SHARE_RECORD_TRACK_CALLBACK callback, void* user) {
  return Register(__func__, record, &RecorderCallbacks::audioDecoderMx, callback, user);
}

uint32_t ORVA_REGISTER_VIDEO_DISPLAY_SHARE_RECORD_CALLBACK(uint32_t record, ORVA_SHARE_RECORD_BUFFER_CALLBACK callback,
                                                           void* user) {
  return Register(__func__, record, &RecorderCallbacks::videoDisplay, callback, user);
}

uint32_t ORVA_REGISTER_AUDIO_DISPLAY_SHARE_RECORD_CALLBACK(uint32_t record, ORVA_SHARE_RECORD_BUFFER_CALLBACK callback,
                                                           void* user) {
  return Register(__func__, record, &RecorderCallbacks::audioDisplay, callback, user);
}

uint32_t ORVA_REGISTER_VIDEO_SHARE_RECORD_MEDIA_TIMER_CALLBACK(uint32_t record,
                                                               ORVA_SHARE_RECORD_TIMER_CALLBACK callback, void* user) {
  return Register(__func__, record, &RecorderCallbacks::videoTimer, callback, user);
}

uint32_t ORVA_REGISTER_AUDIO_SHARE_RECORD_MEDIA_TIMER_CALLBACK(uint32_t record,
                                                               ORVA_SHARE_RECORD_TIMER_CALLBACK callback, void* user) {
  return Register(__func__, record, &RecorderCallbacks::audioTimer, callback, user);
}
