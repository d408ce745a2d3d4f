// These exports start, control and stop the recordings of a device.
#include "core/runtime/clock.h"
#include "device/exports/device_export.h"
#include "include/orva/device_recording.h"
#include "include/orva/media.h"

using namespace orva;
using namespace orva::device;

namespace {

FileTarget Request(const char* fileName, uint32_t flags, double videoOffset, double audioOffset, const char* key) {
  FileTarget request;
  request.file.name = TextOrEmpty(fileName);
  request.file.flags = flags;
  request.file.videoOffset = videoOffset;
  request.file.audioOffset = audioOffset;
  request.key = KeyOrNull(key);
  return request;
}

// An idle channel has nothing to do, which is a success. `name` is written to the log unless it is null.
template <class Action>
Status OnRecord(const char* name, void* handle, uint32_t channel, Action action) {
  return OnDevice(handle, [&](CAVManager& device) {
    if (name) WriteLog("%s( %08X, %d )", name, handle, channel);
    if (!IsBelow("channel", channel, RecordChannelCount)) return status::InvalidArgument;
    if (const auto recording = device.records.Current(channel)) action(*recording);
    return status::Success;
  });
}

template <class... Characters>
MetadataHeader Header(const Characters*... texts) {
  return {{uintptr_t(texts)...}};
}

} // namespace

uint32_t ORVA_START_RECORD(void* handle, uint32_t channel, const char* fileName, uint32_t flags, double videoOffset,
                           double audioOffset, double segmentSeconds, uint32_t segmentKilobytes, const char* key) {
  return OnDevice(handle, [&](CAVManager& device) {
    WriteLog("ORVA_START_RECORD( %08X, %d, %s, %08X, %f, %f, %f, %d, %08X )", handle, channel, TextOrEmpty(fileName),
             flags, videoOffset, audioOffset, segmentSeconds, segmentKilobytes, KeyAddress(key));
    FileTarget request = Request(fileName, flags, videoOffset, audioOffset, key);
    request.file.segmentSeconds = segmentSeconds;
    request.file.segmentKilobytes = segmentKilobytes;
    return device.StartRecord(channel, request);
  });
}

uint32_t ORVA_START_CLONE_RECORD(void* handle, uint32_t channel, const char* fileName, const char* secondFileName,
                                 uint32_t flags, double videoOffset, double audioOffset, double segmentSeconds,
                                 uint32_t segmentKilobytes, const char* key) {
  if (!(flags & ORVA_RECORD_FILE)) return Fail(status::InvalidArgument, "flags %08X lack ORVA_RECORD_FILE", flags);
  return OnDevice(handle, [&](CAVManager& device) {
    WriteLog("ORVA_START_CLONE_RECORD( %08X, %d, %s, %s, %08X, %f, %f, %f, %d, %08X )", handle, channel,
             TextOrEmpty(fileName), TextOrEmpty(secondFileName), flags, videoOffset, audioOffset, segmentSeconds,
             segmentKilobytes, KeyAddress(key));
    FileTarget request = Request(fileName, flags, videoOffset, audioOffset, key);
    request.secondName = TextOrEmpty(secondFileName);
    request.file.segmentSeconds = segmentSeconds;
    request.file.segmentKilobytes = segmentKilobytes;
    return device.StartRecord(channel, request);
  });
}

uint32_t ORVA_START_TIMESHIFT_RECORD(void* handle, uint32_t channel, const char* fileName, void** growingFile,
                                     uint32_t flags, double videoOffset, double audioOffset, const char* key) {
  if (!AreSet(growingFile)) return status::InvalidArgument;
  return OnDevice(handle, [&](CAVManager& device) {
    WriteLog("ORVA_START_TIMESHIFT_RECORD( %08X, %d, %s, %08X, %f, %f, %08X )", handle, channel, TextOrEmpty(fileName),
             flags, videoOffset, audioOffset, KeyAddress(key));
    FileTarget request = Request(fileName, flags, videoOffset, audioOffset, key);
    request.file.physicalObject = growingFile;
    return device.StartRecord(channel, request);
  });
}

uint32_t ORVA_START_FAILSAFE_RECORD(void* handle, uint32_t channel, const char* fileName, uint32_t sourceChannel,
                                    void** growingFile, double seconds, const char* key) {
  if (!AreSet(growingFile)) return status::InvalidArgument;
  return OnDevice(handle, [&](CAVManager& device) {
    WriteLog("ORVA_START_FAILSAFE_RECORD( %08X, %d, %s, %d, %08X, %f, %08X )", handle, channel, TextOrEmpty(fileName),
             sourceChannel, growingFile, seconds, KeyAddress(key));
    FileTarget request = Request(fileName, 0, 0, 0, key);
    request.file.physicalObject = growingFile;
    request.file.failSafe = true;
    request.file.failSafeSeconds = seconds;
    return device.StartFailsafeRecord(channel, sourceChannel, request);
  });
}

uint32_t ORVA_STOP_RECORD(void* handle, uint32_t channel, uint32_t noWait, uint32_t milliseconds) {
  return OnDevice(handle, [&](CAVManager& device) {
    WriteLog("ORVA_STOP_RECORD( %08X, %d )", handle, channel);
    return device.StopRecord(channel, noWait, milliseconds);
  });
}

uint32_t ORVA_PAUSE_RECORD(void* handle, uint32_t channel) {
  return OnRecord(__func__, handle, channel, [](ChannelRecording& record) { record.Pause(ORVA_QUERY_SYSTEM_TIME()); });
}

uint32_t ORVA_RESUME_RECORD(void* handle, uint32_t channel) {
  return OnRecord(__func__, handle, channel, [](ChannelRecording& record) { record.Resume(ORVA_QUERY_SYSTEM_TIME()); });
}

uint32_t ORVA_SEGMENT_RECORD(void* handle, uint32_t channel) {
  return OnRecord(__func__, handle, channel, [](ChannelRecording& record) { record.Files().RequestSegment(); });
}

uint32_t ORVA_SET_METADATA_RECORD_HEADER(void* handle, uint32_t channel, const char* title, const char* artist,
                                         const char* genre, const char* year, const char* comment,
                                         const char* thumbnailFile) {
  return OnRecord(__func__, handle, channel, [&](ChannelRecording& record) {
    record.Files().SetMetadataHeader(Header(title, artist, genre, year, comment, thumbnailFile), false);
  });
}

uint32_t ORVA_SET_METADATA_RECORD_HEADER_W(void* handle, uint32_t channel, const char16_t* title,
                                           const char16_t* artist, const char16_t* genre, const char16_t* year,
                                           const char16_t* comment, const char16_t* thumbnailFile) {
  return OnRecord(__func__, handle, channel, [&](ChannelRecording& record) {
    record.Files().SetMetadataHeader(Header(title, artist, genre, year, comment, thumbnailFile), true);
  });
}

uint32_t ORVA_SET_METADATA_RECORD_DATA_BUFFER(void* handle, uint32_t channel, const uint8_t* buffer, uint32_t length,
                                              double time, uint32_t) {
  constexpr double LatestTime = 1e11;
  if (!AreSet(buffer, length)) return status::InvalidArgument;
  if (!(time >= 0 && time < LatestTime))
    return Fail(status::InvalidArgument, "time is %f, not 0..%.0f", time, LatestTime);
  return OnRecord(nullptr, handle, channel, [&](ChannelRecording& record) {
    record.TakeMetadata(buffer, length, time ? uint64_t(time * TicksPerSecond) : ORVA_QUERY_SYSTEM_TIME());
  });
}
