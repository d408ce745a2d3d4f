// These exports read packets, metadata blocks and the file's tags, without decoding.
#include "companions/bytes.h"
#include "core/api/export.h"
#include "files/player/file_reader.h"
#include "include/orva/player.h"
#include "platform/program.h"
#include "platform/staged_file.h"

using namespace orva;

namespace {

using PacketReader = bool (*)(EngineHandle, uint64_t, FilePacket*);

struct PacketResults {
  uint8_t* buffer;
  uint32_t* size;
  double* time;
  uint32_t* isKeyFrame = nullptr;
};

Status GetPacket(const CAVFileReader& player, PacketReader read, bool isCopyable, uint32_t number,
                 const PacketResults& results) {
  const uint32_t capacity = std::exchange(*results.size, 0);
  if (!isCopyable)
    return Fail(status::NotSupported, "the packets of this codec can't be read: it has no format number");
  FilePacket packet;
  if (!read(player.Source(), number, &packet)) return Fail(status::Failed, "the stream has no packet %u", number);
  *results.size = uint32_t(packet.bytes.size());
  Put(results.time, TicksToSeconds(packet.pts));
  Put(results.isKeyFrame, packet.isKeyFrame);
  if (!results.buffer) return status::Success;
  if (capacity < packet.bytes.size()) return TooSmall(results.buffer, capacity, *results.size);
  std::copy(packet.bytes.begin(), packet.bytes.end(), results.buffer);
  return status::Success;
}

Status SaveThumbnail(const std::string& image, const std::string& stem) {
  if (image.empty() || stem.empty()) return status::Success;
  const std::string name = stem + (image.starts_with("\x89PNG") ? ".png" : ".jpg");
  const std::string failure = platform::ReplaceFile(name, AsBytes(image));
  return SuccessIf(failure.empty(), "the thumbnail %s can't be written: %s", name, failure);
}

} // namespace

uint32_t ORVA_GET_VIDEO_FILE_STREAM_BUFFER(void* file, uint32_t number, uint8_t* buffer, uint32_t* size,
                                           uint32_t* isKeyFrame, double* time) {
  if (!AreSet(size)) return status::InvalidArgument;
  return Export(PlayerOf(file), [&](CAVFileReader& player) {
    return GetPacket(player, LUMSDK_FILE_GET_VIDEO_STREAM_BUFFER, player.Description().isVideoCopyable, number,
                     {buffer, size, time, isKeyFrame});
  });
}

uint32_t ORVA_GET_AUDIO_FILE_STREAM_BUFFER(void* file, uint32_t number, uint8_t* buffer, uint32_t* size, double* time) {
  if (!AreSet(size)) return status::InvalidArgument;
  return Export(PlayerOf(file), [&](CAVFileReader& player) {
    return GetPacket(player, LUMSDK_FILE_GET_AUDIO_STREAM_BUFFER, player.Description().isAudioCopyable, number,
                     {buffer, size, time});
  });
}

uint32_t ORVA_GET_METADATA_FILE_DATA_BUFFER(void* file, uint32_t number, uint8_t* buffer, uint32_t* size,
                                            double* time) {
  if (!AreSet(size)) return status::InvalidArgument;
  return Export(PlayerOf(file), [&](CAVFileReader& player) {
    return GetPacket(player, LUMSDK_FILE_GET_METADATA, /*isCopyable=*/true, number, {buffer, size, time});
  });
}

uint32_t ORVA_GET_METADATA_FILE_HEADER(void* file, const char** title, const char** artist, const char** genre,
                                       const char** year, const char** comment, const char* thumbnailName) {
  return Export(PlayerOf(file), [&](CAVFileReader& player) {
    size_t index = 0;
    for (const char** text : {title, artist, genre, year, comment}) Put(text, player.Header().texts[index++].c_str());
    return SaveThumbnail(player.Header().thumbnail, TextOrEmpty(thumbnailName));
  });
}

uint32_t ORVA_GET_METADATA_FILE_HEADER_W(void* file, const char16_t** title, const char16_t** artist,
                                         const char16_t** genre, const char16_t** year, const char16_t** comment,
                                         const char16_t* thumbnailName) {
  return Export(PlayerOf(file), [&](CAVFileReader& player) {
    size_t index = 0;
    for (const char16_t** text : {title, artist, genre, year, comment})
      Put(text, player.WideHeaderText(index++).c_str());
    return SaveThumbnail(player.Header().thumbnail, thumbnailName ? platform::Utf8(thumbnailName) : "");
  });
}
