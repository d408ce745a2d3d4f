// These exports list numbered recordings, and control their players and the clock that those follow.
#include "core/api/export.h"
#include "core/video_format.h"
#include "engine/records/records.h"
#include "files/jux/global_playback.h"
#include "files/player/file_reader.h"
#include "include/orva/jux.h"

#include <cmath>

using namespace orva;

namespace {

int64_t StopTime(double seconds) { return seconds == 0 ? INT64_MAX : SecondsToTicks(seconds); }

} // namespace

uint32_t ORVA_JUX_FILE_ENUMERATION(uint32_t index, double from, double to, uint32_t* number, uint32_t* isBeingWritten,
                                   double* start, double* stop, double* videoStart, double* videoStop,
                                   double* audioStart, double* audioStop, uint32_t* videoFormat, uint32_t* width,
                                   uint32_t* height, double* frameRate, uint32_t* audioFormat, uint32_t* channels,
                                   uint32_t* bits, uint32_t* sampleRate, double* seconds, uint32_t* videoStreams,
                                   uint32_t* audioStreams, uint32_t* reservedResult, uint32_t reserved) {
  return Export([&] {
    OpenDatabaseWithoutServices();
    const std::optional<RecordEntry> entry = TYJUX_ENUM_FILE_INFO_LIST(index, SecondsToTicks(from), StopTime(to));
    WriteLog("ORVA_JUX_FILE_ENUMERATION( %d, %f, %f, %d, %s )", index, from, to, reserved, entry ? entry->path : "END");
    if (!entry) return status::End;
    const auto putTimes = [&](bool isPresent, double* first, double* last) {
      Put(first, isPresent ? TicksToSeconds(entry->start) : 0);
      Put(last, isPresent ? TicksToSeconds(entry->stop) : 0);
    };
    Put(number, entry->number);
    Put(isBeingWritten, entry->isBeingWritten);
    putTimes(true, start, stop);
    putTimes(entry->videoStreams, videoStart, videoStop);
    putTimes(entry->audioStreams, audioStart, audioStop);
    Put(videoFormat, VideoFormatOf(entry->video.colorSpace));
    Put(width, entry->video.width);
    Put(height, entry->video.height);
    Put(frameRate, entry->video.frameRate);
    Put(audioFormat, entry->audioFormat);
    Put(channels, entry->audio.channels);
    Put(bits, entry->audio.bitsPerSample);
    Put(sampleRate, entry->audio.sampleRate);
    Put(seconds, TicksToSeconds(entry->stop - entry->start));
    Put(videoStreams, entry->videoStreams);
    Put(audioStreams, entry->audioStreams);
    Put(reservedResult, 0u);
    return status::Success;
  });
}

uint32_t ORVA_OPEN_JUX_FILE(uint32_t number, void** file, uint32_t decoderType, uintptr_t window, uint32_t stretch,
                            uint32_t displayMode, double start, double stop) {
  if (!AreSet(file)) return status::InvalidArgument;
  if (std::isnan(start) || std::isnan(stop))
    return Fail(status::InvalidArgument, "start %f, stop %f: not a number", start, stop);
  return Export([&] {
    const LibraryServices database;
    const std::optional<RecordEntry> entry = FindRecordEntry(number);
    if (!entry) return Fail(status::InvalidArgument, "%u.JUX is in no database", number);
    std::shared_ptr<CAVFileReader> player;
    const FileLocation location = {.path = entry->path, .growingFile = FindGrowingFile(entry->path)};
    const PlayerRequest request = {{{location, {window, stretch, displayMode}}}, decoderType};
    if (const Status failure = CAVFileReader::Create(request, &player)) return failure;
    std::unique_ptr<void, decltype(&ORVA_DESTROY_FILE)> opened(player->Handle(), ORVA_DESTROY_FILE);
    const PlayRange part = {std::max(entry->start, SecondsToTicks(start)), StopTime(stop)};
    GlobalPlayback::Instance().Add({player->Source(), location.growingFile, entry->start, part});
    *file = opened.release();
    return Logged(status::Success, "ORVA_OPEN_JUX_FILE( %d, %08X, %08X, %08X, %d, %d, %f, %f )", number, *file,
                  decoderType, window, stretch, displayMode, start, stop);
  });
}

uint32_t ORVA_SET_JUX_FILE_TIMER(uint32_t numerator, uint32_t denominator) {
  WriteLog("ORVA_SET_JUX_FILE_TIMER( %d, %d )", numerator, denominator);
  return Export([&] {
    if (denominator && GlobalPlayback::Instance().SetRate(double(numerator) / denominator)) return status::Success;
    return Fail(status::Failed, "the speed %u / %u is out of range", numerator, denominator);
  });
}

uint32_t ORVA_PLAY_GLOBAL_JUX_FILE() {
  WriteLog("ORVA_PLAY_GLOBAL_JUX_FILE()");
  return Export([] {
    if (GlobalPlayback::Instance().Play()) return status::Success;
    return Fail(status::Failed, "no position is set and no .JUX file is open");
  });
}

uint32_t ORVA_PAUSE_GLOBAL_JUX_FILE() {
  WriteLog("ORVA_PAUSE_GLOBAL_JUX_FILE()");
  return Export([] { GlobalPlayback::Instance().Pause(); });
}

uint32_t ORVA_STOP_GLOBAL_JUX_FILE() {
  WriteLog("ORVA_STOP_GLOBAL_JUX_FILE()");
  return Export([] { GlobalPlayback::Instance().Stop(); });
}

uint32_t ORVA_GET_GLOBAL_JUX_FILE_POSITION(double* position) {
  if (!AreSet(position)) return status::InvalidArgument;
  return Export([&] {
    *position = TicksToSeconds(GlobalPlayback::Instance().Position());
    WriteLog("ORVA_GET_GLOBAL_JUX_FILE_POSITION( %f )", *position);
  });
}

uint32_t ORVA_SET_GLOBAL_JUX_FILE_POSITION(double position) {
  WriteLog("ORVA_SET_GLOBAL_JUX_FILE_POSITION( %f )", position);
  if (!std::isfinite(position)) return Fail(status::Failed, "the position is %f", position);
  return Export([&] { GlobalPlayback::Instance().SetPosition(SecondsToTicks(position)); });
}
