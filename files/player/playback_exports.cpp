// These exports control a player, and register its callbacks.
#include "core/api/callback_family.h"
#include "files/player/file_reader.h"
#include "include/orva/player.h"

using namespace orva;

namespace {

Locator<PlayerCallbacks> CallbacksOf(void* file) { return PlayerOf(file).Member(&CAVFileReader::callbacks); }

} // namespace

uint32_t ORVA_PLAY_FILE(void* file) { return LoggedExport(__func__, PlayerOf(file), &CAVFileReader::Play); }

uint32_t ORVA_PLAY_FILE_EX(void* file, double start, double stop) {
  return Export(PlayerOf(file), [&](CAVFileReader& player) {
    WriteLog("ORVA_PLAY_FILE_EX( %08X, %f, %f )", file, start, stop);
    return player.PlayRange(start, stop);
  });
}

uint32_t ORVA_PAUSE_FILE(void* file) { return LoggedExport(__func__, PlayerOf(file), &CAVFileReader::Pause); }

uint32_t ORVA_STOP_FILE(void* file) { return LoggedExport(__func__, PlayerOf(file), &CAVFileReader::Stop); }

uint32_t ORVA_GET_FILE_POSITION(void* file, double* seconds) {
  return ORVA_GET_FILE_POSITION_EX(file, seconds, ORVA_POSITION_SECONDS);
}

uint32_t ORVA_SET_FILE_POSITION(void* file, double seconds) {
  return ORVA_SET_FILE_POSITION_EX(file, seconds, ORVA_POSITION_SECONDS);
}

uint32_t ORVA_GET_FILE_POSITION_EX(void* file, double* position, uint32_t unit) {
  if (!AreSet(position)) return status::InvalidArgument;
  return Export(PlayerOf(file), [&](CAVFileReader& player) { return player.GetPosition(unit, position); });
}

uint32_t ORVA_SET_FILE_POSITION_EX(void* file, double position, uint32_t unit) {
  return Export(PlayerOf(file), [&](CAVFileReader& player) { return player.SetPosition(unit, position); });
}

uint32_t ORVA_GET_FILE_PLAYBACK_PROPERTY(void* file, int32_t* loopCount) {
  if (!AreSet(loopCount)) return status::InvalidArgument;
  return Export(PlayerOf(file), [&](CAVFileReader& player) { *loopCount = player.LoopCount(); });
}

uint32_t ORVA_SET_FILE_PLAYBACK_PROPERTY(void* file, int32_t loopCount) {
  return Export(PlayerOf(file), [&](CAVFileReader& player) { return player.SetLoopCount(loopCount); });
}

uint32_t ORVA_GET_FILE_PLAYBACK_SPEED(void* file, double* speed) {
  if (!AreSet(speed)) return status::InvalidArgument;
  return Export(PlayerOf(file), [&](CAVFileReader& player) {
    return SuccessIf(LUMSDK_FILE_GET_MEDIA_PLAYBACK_RATE(player.Source(), speed),
                     "the file has been destroyed meanwhile");
  });
}

uint32_t ORVA_SET_FILE_PLAYBACK_SPEED(void* file, double speed) {
  if (!(speed >= SlowestPlayback && speed <= FastestPlayback))
    return Fail(status::InvalidArgument, "speed is %f, not %f..%f", speed, SlowestPlayback, FastestPlayback);
  return Export(PlayerOf(file), [&](CAVFileReader& player) {
    return SuccessIf(LUMSDK_FILE_SET_MEDIA_PLAYBACK_RATE(player.Source(), speed),
                     "the file can't be played at speed %f", speed);
  });
}

// ---- Callbacks

uint32_t ORVA_REGISTER_VIDEO_DECODER_FILE_CALLBACK(void* file, ORVA_FILE_DECODER_CALLBACK callback, void* user) {
  return RegisterCallback(__func__, CallbacksOf(file), &PlayerCallbacks::video, callback, user);
}

uint32_t ORVA_REGISTER_VIDEO_DECODER_FILE_CALLBACK_EX(void* file, ORVA_FILE_DECODER_CALLBACK_EX callback, void* user) {
  return RegisterCallback(__func__, CallbacksOf(file), &PlayerCallbacks::videoEx, callback, user);
}

uint32_t ORVA_REGISTER_VIDEO_DECODER_3D_FILE_CALLBACK(void* file, ORVA_FILE_3D_DECODER_CALLBACK callback, void* user) {
  return RegisterCallback(__func__, CallbacksOf(file), &PlayerCallbacks::stereo, callback, user);
}

uint32_t ORVA_REGISTER_VIDEO_DECODER_3D_FILE_CALLBACK_EX(void* file, ORVA_FILE_3D_DECODER_CALLBACK_EX callback,
                                                         void* user) {
  return RegisterCallback(__func__, CallbacksOf(file), &PlayerCallbacks::stereoEx, callback, user);
}

uint32_t ORVA_REGISTER_AUDIO_DECODER_FILE_CALLBACK(void* file, ORVA_FILE_DECODER_CALLBACK callback, void* user) {
  return RegisterCallback(__func__, CallbacksOf(file), &PlayerCallbacks::audio, callback, user);
}

uint32_t ORVA_REGISTER_AUDIO_DECODER_FILE_CALLBACK_EX(void* file, ORVA_FILE_DECODER_CALLBACK_EX callback, void* user) {
  return RegisterCallback(__func__, CallbacksOf(file), &PlayerCallbacks::audioEx, callback, user);
}

uint32_t ORVA_REGISTER_FILE_SNAPSHOT_DONE_CALLBACK(void* file, ORVA_FILE_SNAPSHOT_DONE_CALLBACK callback, void* user) {
  return RegisterCallback(__func__, CallbacksOf(file), &PlayerCallbacks::snapshotDone, callback, user);
}

uint32_t ORVA_REGISTER_FILE_SNAPSHOT_STREAM_CALLBACK(void* file, ORVA_FILE_SNAPSHOT_STREAM_CALLBACK callback,
                                                     void* user) {
  return RegisterCallback(__func__, CallbacksOf(file), &PlayerCallbacks::snapshotStream, callback, user);
}
