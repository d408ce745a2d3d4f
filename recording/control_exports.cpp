// These exports start, stop, pause and segment a recording, and take its metadata and snapshots.
#include "core/api/snapshot_family.h"
#include "core/runtime/clock.h"
#include "include/orva/recording.h"
#include "recording/pool.h"

using namespace orva;

namespace {

FileTarget TargetOf(const char* fileName, const char* key, double videoOffset, double audioOffset) {
  FileTarget target;
  target.file.name = TextOrEmpty(fileName);
  target.file.videoOffset = videoOffset;
  target.file.audioOffset = audioOffset;
  target.key = KeyOrNull(key);
  return target;
}

template <class Character>
Status WriteHeader(uint32_t record, const std::array<const Character*, 6>& texts) {
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) {
    MetadataHeader header;
    for (size_t i = 0; i < texts.size(); ++i) header.values[i] = reinterpret_cast<uintptr_t>(texts[i]);
    recorder.SetMetadataHeader(header, std::is_same_v<Character, char16_t>);
  });
}

} // namespace

uint32_t ORVA_START_SHARE_RECORD(uint32_t record, const char* fileName, uint32_t flags, double videoOffset,
                                 double audioOffset, double segmentSeconds, uint32_t segmentKilobytes,
                                 const char* key) {
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) {
    WriteLog("ORVA_START_SHARE_RECORD( %d, %s, %08X, %f, %f, %f, %d, %08X )", record, fileName, flags, videoOffset,
             audioOffset, segmentSeconds, segmentKilobytes, KeyAddress(key));
    FileTarget target = TargetOf(fileName, key, videoOffset, audioOffset);
    target.file.segmentSeconds = segmentSeconds;
    target.file.segmentKilobytes = segmentKilobytes;
    return recorder.StartRecord(flags, target);
  });
}

uint32_t ORVA_START_TIMESHIFT_SHARE_RECORD(uint32_t record, const char* fileName, void** file, uint32_t flags,
                                           double videoOffset, double audioOffset, const char* key) {
  if (!AreSet(file)) return status::InvalidArgument;
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) {
    WriteLog("ORVA_START_TIMESHIFT_SHARE_RECORD( %d, %s, %08X, %f, %f, %08X )", record, fileName, flags, videoOffset,
             audioOffset, KeyAddress(key));
    FileTarget target = TargetOf(fileName, key, videoOffset, audioOffset);
    target.file.physicalObject = file;
    return recorder.StartRecord(flags, target);
  });
}

uint32_t ORVA_START_FAILSAFE_SHARE_RECORD(uint32_t record, const char* fileName, uint32_t followed, void* file,
                                          double seconds, const char* key) {
  if (!AreSet(file, fileName) || !IsBelow("the followed recorder", followed, ORVA_SHARE_RECORDERS))
    return status::InvalidArgument;
  if (followed == record) return Fail(status::InvalidArgument, "recorder %u can't follow itself", record);
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) {
    WriteLog("ORVA_START_FAILSAFE_SHARE_RECORD( %d, %s, %d, %08X, %f, %08X )", record, fileName, followed, file,
             seconds, KeyAddress(key));
    FileTarget target = TargetOf(fileName, key, 0, 0);
    target.file.failSafe = true;
    target.file.failSafeSeconds = seconds;
    return recorder.StartFailsafeRecord(*FindRecorder(followed), target);
  });
}

uint32_t ORVA_STOP_SHARE_RECORD(uint32_t record, uint32_t noWait, uint32_t milliseconds) {
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) {
    WriteLog("ORVA_STOP_SHARE_RECORD( %d )", record);
    return recorder.StopRecord(noWait, milliseconds);
  });
}

uint32_t ORVA_PAUSE_SHARE_RECORD(uint32_t record) {
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) {
    WriteLog("ORVA_PAUSE_SHARE_RECORD( %d )", record);
    recorder.PauseRecord(ORVA_QUERY_SYSTEM_TIME());
  });
}

uint32_t ORVA_RESUME_SHARE_RECORD(uint32_t record) {
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) {
    WriteLog("ORVA_RESUME_SHARE_RECORD( %d )", record);
    recorder.ResumeRecord(ORVA_QUERY_SYSTEM_TIME());
  });
}

uint32_t ORVA_SEGMENT_SHARE_RECORD(uint32_t record) {
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) {
    WriteLog("ORVA_SEGMENT_SHARE_RECORD( %d )", record);
    recorder.SegmentRecord();
  });
}

uint32_t ORVA_GET_SHARE_RECORD_STATUS(uint32_t record, uint32_t* isStarted) {
  if (!AreSet(isStarted)) return status::InvalidArgument;
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) {
    *isStarted = recorder.IsStartedByHost();
    WriteLog("ORVA_GET_SHARE_RECORD_STATUS( %d, %d )", record, *isStarted);
  });
}

// ---- Metadata

uint32_t ORVA_SET_METADATA_SHARE_RECORD_HEADER(uint32_t record, const char* title, const char* artist,
                                               const char* genre, const char* year, const char* comment,
                                               const char* thumbnailFile) {
  return WriteHeader<char>(record, {title, artist, genre, year, comment, thumbnailFile});
}

uint32_t ORVA_SET_METADATA_SHARE_RECORD_HEADER_W(uint32_t record, const char16_t* title, const char16_t* artist,
                                                 const char16_t* genre, const char16_t* year, const char16_t* comment,
                                                 const char16_t* thumbnailFile) {
  return WriteHeader<char16_t>(record, {title, artist, genre, year, comment, thumbnailFile});
}

uint32_t ORVA_SET_METADATA_SHARE_RECORD_DATA_BUFFER(uint32_t record, const uint8_t* buffer, uint32_t length,
                                                    double time, uint32_t type) {
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) {
    return recorder.SetMetadataDataBuffer(BytesAt(buffer, length), type, time);
  });
}

// ---- Snapshots

uint32_t ORVA_SNAPSHOT_SHARE_RECORD_BMP(uint32_t record, const char* fileName, uint32_t oneAFrame,
                                        uint32_t milliseconds) {
  return snapshot::Bmp(__func__, RecorderOf(record), fileName, {oneAFrame, milliseconds});
}

uint32_t ORVA_SNAPSHOT_SHARE_RECORD_BMP_EX(uint32_t record, const char* fileName, uint32_t cropX, uint32_t cropY,
                                           uint32_t cropWidth, uint32_t cropHeight, uint32_t outputWidth,
                                           uint32_t outputHeight, uint32_t oneAFrame, uint32_t milliseconds) {
  return snapshot::Bmp(__func__, RecorderOf(record), fileName,
                       {{cropX, cropY, cropWidth, cropHeight}, outputWidth, outputHeight}, {oneAFrame, milliseconds});
}

uint32_t ORVA_SNAPSHOT_SHARE_RECORD_JPG(uint32_t record, const char* fileName, uint32_t quality, uint32_t oneAFrame,
                                        uint32_t milliseconds) {
  return snapshot::Jpg(__func__, RecorderOf(record), fileName, quality, {oneAFrame, milliseconds});
}

uint32_t ORVA_SNAPSHOT_SHARE_RECORD_JPG_EX(uint32_t record, const char* fileName, uint32_t cropX, uint32_t cropY,
                                           uint32_t cropWidth, uint32_t cropHeight, uint32_t outputWidth,
                                           uint32_t outputHeight, uint32_t quality, uint32_t oneAFrame,
                                           uint32_t milliseconds) {
  return snapshot::Jpg(__func__, RecorderOf(record), fileName,
                       {{cropX, cropY, cropWidth, cropHeight}, outputWidth, outputHeight}, quality,
                       {oneAFrame, milliseconds});
}
