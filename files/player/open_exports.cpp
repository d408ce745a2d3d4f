// These exports open and close players, and return what they know about their files.
#include "core/api/export.h"
#include "files/player/file_reader.h"
#include "include/orva/player.h"

#include <cstdarg>

using namespace orva;

namespace {

// The host wants the formats and the length at these addresses. Any of them may be null.
struct OpenResults {
  uint32_t *videoFormat, *width, *height;
  double* frameRate;
  uint32_t *audioFormat, *channels, *bits, *sampleRate;
  double* seconds = nullptr;
  uint32_t *videoPackets = nullptr, *audioPackets = nullptr, *metadataPackets = nullptr;

  void PutFormats(const FileDescription& file, uint32_t videoCode) const {
    Put(videoFormat, videoCode);
    Put(width, file.video.width);
    Put(height, file.video.height);
    Put(frameRate, file.video.frameRate);
    Put(audioFormat, file.audioFormat);
    Put(channels, file.audio.channels);
    Put(bits, file.audio.bitsPerSample);
    Put(sampleRate, file.audio.sampleRate);
  }
};

Status Open(const PlayerRequest& request, void** file, const OpenResults& results) {
  std::shared_ptr<CAVFileReader> player;
  if (const Status failure = CAVFileReader::Create(request, &player)) return failure;
  results.PutFormats(player->Description(), player->VideoFormat());
  player->RefreshFileInfo(results.seconds, results.videoPackets, results.audioPackets, results.metadataPackets);
  *file = player->Handle();
  return status::Success;
}

bool IsStereoFile(const char* fileName) {
  if (HasExtension(fileName, ".ts") || HasExtension(fileName, ".m3u8")) return TsIs3D(fileName);
  return HasExtension(fileName, ".mp4");
}

// The result is false when a name is missing.
bool ReadFilesOfSet(uint32_t count, va_list arguments, PlayerRequest* request) {
  for (uint32_t index = 0; index < count; ++index) {
    const char* const name = va_arg(arguments, const char*);
    if (!AreSet(name)) return false;
    const uintptr_t window = va_arg(arguments, uintptr_t);
    const uint32_t stretch = va_arg(arguments, uint32_t);
    const uint32_t displayMode = va_arg(arguments, uint32_t);
    WriteLog("ORVA_OPEN_SYNCHRONIZED_FILE.BEGIN( %d, %s, %08X, %d, %d )", index, name, window, stretch, displayMode);
    request->files.push_back({{name}, {window, stretch, displayMode}});
  }
  return true;
}

} // namespace

uint32_t ORVA_OPEN_FILE(const char* fileName, void** file, uint32_t decoderType, uint32_t* videoFormat, uint32_t* width,
                        uint32_t* height, double* frameRate, uint32_t* audioFormat, uint32_t* channels, uint32_t* bits,
                        uint32_t* sampleRate, double* seconds, uint32_t* videoPackets, uint32_t* audioPackets,
                        uint32_t* metadataPackets, uintptr_t window, uint32_t stretch, uint32_t displayMode,
                        uint32_t reserved) {
  if (!AreSet(fileName, file)) return status::InvalidArgument;
  return Export([&] {
    const PlayerRequest request = {{{{fileName}, {window, stretch, displayMode}}}, decoderType};
    if (const Status failure = Open(request, file,
                                    {videoFormat, width, height, frameRate, audioFormat, channels, bits, sampleRate,
                                     seconds, videoPackets, audioPackets, metadataPackets}))
      return failure;
    return Logged(status::Success, "ORVA_OPEN_FILE( %s, %08X, %08X, %08X, %d, %d, E:%d )", fileName, *file, decoderType,
                  window, stretch, displayMode, reserved);
  });
}

uint32_t ORVA_OPEN_FILE_EX(const char* fileName, void** file, uint32_t decoderType, uint32_t* videoFormat,
                           uint32_t* width, uint32_t* height, double* frameRate, uint32_t* audioFormat,
                           uint32_t* channels, uint32_t* bits, uint32_t* sampleRate, double* seconds,
                           uint32_t* videoPackets, uint32_t* audioPackets, uint32_t* metadataPackets, uintptr_t window,
                           uint32_t stretch, uint32_t displayMode, const char* key, uint32_t reserved) {
  if (!AreSet(fileName, file)) return status::InvalidArgument;
  return Export([&] {
    const FileLocation location = {.path = fileName, .key = TextOrEmpty(key)};
    const PlayerRequest request = {{{location, {window, stretch, displayMode}}}, decoderType};
    if (const Status failure = Open(request, file,
                                    {videoFormat, width, height, frameRate, audioFormat, channels, bits, sampleRate,
                                     seconds, videoPackets, audioPackets, metadataPackets}))
      return failure;
    return Logged(status::Success, "ORVA_OPEN_FILE_EX( %s, %08X, %08X, %08X, %d, %d, %08X, %d )", fileName, *file,
                  decoderType, window, stretch, displayMode, KeyAddress(key), reserved);
  });
}

uint32_t ORVA_OPEN_TIMESHIFT_FILE_EX(void* physicalObject, void** file, uint32_t decoderType, uint32_t* videoFormat,
                                     uint32_t* width, uint32_t* height, double* frameRate, uint32_t* audioFormat,
                                     uint32_t* channels, uint32_t* bits, uint32_t* sampleRate, double* seconds,
                                     uint32_t* videoPackets, uint32_t* audioPackets, uint32_t* metadataPackets,
                                     uintptr_t window, uint32_t stretch, uint32_t displayMode, const char* key,
                                     uint32_t reserved) {
  if (!AreSet(physicalObject, file)) return status::InvalidArgument;
  return Export([&] {
    const FileLocation location = {.growingFile = physicalObject, .key = TextOrEmpty(key)};
    const PlayerRequest request = {{{location, {window, stretch, displayMode}}}, decoderType};
    if (const Status failure = Open(request, file,
                                    {videoFormat, width, height, frameRate, audioFormat, channels, bits, sampleRate,
                                     seconds, videoPackets, audioPackets, metadataPackets}))
      return failure;
    return Logged(status::Success, "ORVA_OPEN_TIMESHIFT_FILE_EX( %08X, %08X, %08X, %08X, %d, %d, %08X, %d )",
                  physicalObject, *file, decoderType, window, stretch, displayMode, KeyAddress(key), reserved);
  });
}

uint32_t ORVA_OPEN_3D_FILE(const char* fileName, void** file, uint32_t* is3d, uint32_t decoderType,
                           uint32_t* videoFormat, uint32_t* width, uint32_t* height, double* frameRate,
                           uint32_t* audioFormat, uint32_t* channels, uint32_t* bits, uint32_t* sampleRate,
                           double* seconds, uint32_t* videoPackets, uint32_t* audioPackets, uint32_t* metadataPackets,
                           uintptr_t window, uint32_t stretch, uint32_t displayMode, uintptr_t rightWindow,
                           uint32_t rightStretch, uint32_t rightDisplayMode, uint32_t reserved) {
  if (!AreSet(fileName, file, is3d)) return status::InvalidArgument;
  return Export([&] {
    *is3d = IsStereoFile(fileName);
    const PlayerRequest request = {{{{fileName}, {window, stretch, displayMode}}},
                                   decoderType,
                                   *is3d != 0,
                                   {rightWindow, rightStretch, rightDisplayMode}};
    if (const Status failure = Open(request, file,
                                    {videoFormat, width, height, frameRate, audioFormat, channels, bits, sampleRate,
                                     seconds, videoPackets, audioPackets, metadataPackets}))
      return failure;
    return Logged(status::Success, "ORVA_OPEN_3D_FILE( %s, %08X, %d, %08X, %08X, %d, %d, %08X, %d, %d, E:%d )",
                  fileName, *file, *is3d, decoderType, window, stretch, displayMode, rightWindow, rightStretch,
                  rightDisplayMode, reserved);
  });
}

uint32_t ORVA_OPEN_3D_FILE_EX(const char* fileName, void** file, uint32_t* is3d, uint32_t decoderType,
                              uint32_t* videoFormat, uint32_t* width, uint32_t* height, double* frameRate,
                              uint32_t* audioFormat, uint32_t* channels, uint32_t* bits, uint32_t* sampleRate,
                              double* seconds, uint32_t* videoPackets, uint32_t* audioPackets,
                              uint32_t* metadataPackets, uintptr_t window, uint32_t stretch, uint32_t displayMode,
                              uintptr_t rightWindow, uint32_t rightStretch, uint32_t rightDisplayMode, const char* key,
                              uint32_t reserved) {
  if (!AreSet(fileName, file, is3d)) return status::InvalidArgument;
  return Export([&] {
    *is3d = 1;
    const FileLocation location = {.path = fileName, .key = TextOrEmpty(key)};
    const PlayerRequest request = {{{location, {window, stretch, displayMode}}},
                                   decoderType,
                                   *is3d != 0,
                                   {rightWindow, rightStretch, rightDisplayMode}};
    if (const Status failure = Open(request, file,
                                    {videoFormat, width, height, frameRate, audioFormat, channels, bits, sampleRate,
                                     seconds, videoPackets, audioPackets, metadataPackets}))
      return failure;
    return Logged(status::Success, "ORVA_OPEN_3D_FILE_EX( %s, %08X, %d, %08X, %08X, %d, %d, %08X, %d, %d, %08X, %d )",
                  fileName, *file, *is3d, decoderType, window, stretch, displayMode, rightWindow, rightStretch,
                  rightDisplayMode, KeyAddress(key), reserved);
  });
}

uint32_t ORVA_OPEN_SYNCHRONIZED_FILE(void** file, uint32_t count, uint32_t decoderType, uint32_t* videoFormat,
                                     uint32_t* width, uint32_t* height, double* frameRate, uint32_t* audioFormat,
                                     uint32_t* channels, uint32_t* bits, uint32_t* sampleRate, double* seconds, ...) {
  if (!AreSet(file) || !IsInRange("count", count, 2, CAVFileReader::MostFiles)) return status::InvalidArgument;
  va_list arguments;
  va_start(arguments, seconds);
  const Status result = Export([&] {
    PlayerRequest request = {.files = {}, .decoderType = decoderType};
    if (!ReadFilesOfSet(count, arguments, &request)) return status::InvalidArgument;
    if (const Status failure = Open(
            request, file, {videoFormat, width, height, frameRate, audioFormat, channels, bits, sampleRate, seconds}))
      return failure;
    return Logged(status::Success, "ORVA_OPEN_SYNCHRONIZED_FILE.END( %08X, %08X )", *file, decoderType);
  });
  va_end(arguments);
  return result;
}

uint32_t ORVA_DESTROY_FILE(void* file) {
  return LoggedExport(__func__, Withdraw<CAVFileReader>(file), &CAVFileReader::Destroy);
}

uint32_t ORVA_GET_SYNCHRONIZED_FILE_INFO(void* file, uint32_t index, uint32_t* videoFourCc, uint32_t* width,
                                         uint32_t* height, double* frameRate, uint32_t* audioFormat, uint32_t* channels,
                                         uint32_t* bits, uint32_t* sampleRate) {
  const OpenResults results = {videoFourCc, width, height, frameRate, audioFormat, channels, bits, sampleRate};
  return Export(PlayerOf(file).Child(index, &CAVFileReader::GetSynchronizedFileInfo, "the set has no file %u"),
                [&](const FileDescription& found) { results.PutFormats(found, found.video.colorSpace); });
}

uint32_t ORVA_GET_FILE_INFO_EX(void* file, uint32_t* isHdr, uint32_t* is3d) {
  return Export(PlayerOf(file), [&](CAVFileReader& player) {
    Put(isHdr, player.IsHdr());
    Put(is3d, player.IsStereo());
    WriteLog("ORVA_GET_FILE_INFO_EX( %08X, %d, %d )", file, uint32_t(player.IsHdr()), uint32_t(player.IsStereo()));
  });
}

uint32_t ORVA_REFRESH_TIMESHIFT_FILE_INFO(void* file, double* seconds, uint32_t* videoPackets, uint32_t* audioPackets,
                                          uint32_t* metadataPackets) {
  return Export(PlayerOf(file), [&](CAVFileReader& player) {
    player.RefreshFileInfo(seconds, videoPackets, audioPackets, metadataPackets);
  });
}
