// The file writer muxes packets into a file, on a thread of its own. It takes packets as soon as the stream formats
// are set, and queues them. LUMSDK_DESTROY finishes the file, and fails when it could not be written to its end.
//
// With a FilePlace nobody but that thread ever waits for the disk: LUMSDK_CREATE only checks the name, LUMSDK_RUN has
// the file opened once the formats are set, and LUMSDK_DESTROY returns at once.
#pragma once

#include "engine/api/aac_core.h"
#include "engine/api/handles.h"
#include "engine/api/picture_tags.h"
#include "engine/origin_tags.h"
#include "platform/output_file.h"

#include <chrono>
#include <memory>
#include <string>
#include <vector>

namespace orva {
namespace medical {
class Examination;
}

// A FilePlace knows where a file lies. It is called on the thread that writes the file.
class FilePlace {
 public:
  virtual ~FilePlace() = default;

  // Opens the file and sets its path. Both stay as they are where the muxed bytes go to a callback alone. False: there
  // can be no file, and the log says why.
  virtual bool Open(platform::OutputFile* file, std::string* path) = 0;
  // The file is written now, in place of an older one: nobody refuses or discards it any more. It doesn't wait for the
  // disk.
  virtual void Begin() = 0;
  // Nobody waits for the end of the file: its recording goes on in another.
  virtual bool HasTime() const = 0;
  // Nothing more is written: the file is finished and closed. This call comes last, and always after an Open.
  virtual void Leave(bool isComplete) = 0;
};

struct FileWriterRecord {
  SampleCallback callback = nullptr; // receives the muxed bytes in order
  void* context = nullptr;
  const char* playlistDirectory = nullptr; // the two strings of the global configuration for playlists
  const char* playlistName = nullptr;
  uint32_t failSafe = 0;
  bool isReadWhileItGrows = false; // else there may be an index at its end, without which it can't be read
  bool isLaterSegment = false;     // its audio goes on from another file: none of it is an encoder's priming
  // The file is made from stored data and is of use only once it is complete. Packets are written in large batches, and
  // feeding waits for the disk as long as that takes.
  bool isOffline = false;
  int64_t start = 0;                                           // the time of a packet that lies at 0 in the file
  std::shared_ptr<FilePlace> place = nullptr;                  // null: LUMSDK_CREATE opens the file that its name says
  std::shared_ptr<medical::Examination> examination = nullptr; // of a DICOM file; null: its own
};

EngineHandle LUMSDK_CREATE(const char* name, uint32_t index, const FileWriterRecord& record);

enum class FileOpening { UnderWay, Done, Failed };
FileOpening WaitForFile(EngineHandle handle, std::chrono::milliseconds limit = {}); // after LUMSDK_RUN

// Tells whether the file has nearly the size at which its file system allows no more.
bool IsFileFull(EngineHandle handle);

// Call this before the first packet. The file is not written then, and the directory becomes what it was.
bool DiscardFile(EngineHandle handle);

// A packet that runs ahead of real time waits for a disk that hangs. Call this between two packets, without a lock: it
// then waits here.
void AwaitRoom(EngineHandle handle);

// The whole file is encrypted as containers/file_cipher.h says. A playlist refuses a key.
bool LUMSDK_FILE_SET_ENCRYPT_KEY(EngineHandle handle, const char* key);
bool LUMSDK_FILE_SET_VIDEO_STREAM_FORMAT_EX(EngineHandle handle, uint32_t stream, uint32_t fourCc, uint32_t width,
                                            uint32_t height, double frameRate);
// These are the proportions of the whole frame, as 16 and 9; 0 stands for square pixels. The file says them where its
// codec doesn't. The call follows the one for the stream's format.
bool LUMSDK_FILE_SET_VIDEO_ASPECT(EngineHandle handle, uint32_t stream, uint32_t x, uint32_t y);
bool LUMSDK_FILE_SET_AUDIO_STREAM_FORMAT_EX(EngineHandle handle, uint32_t stream, uint32_t audioFormat,
                                            uint32_t channels, uint32_t bitsPerSample, uint32_t sampleRate);
// HE-AAC is described by its first packet. Where that may come after the head of the file, this call does it.
bool LUMSDK_FILE_SET_AAC_CORE(EngineHandle handle, uint32_t stream, const AacCore& core);
// Time shift needs this, and FileWriterRecord::isReadWhileItGrows. `object` represents the file.
bool LUMSDK_FILE_GET_PHYSICAL_OBJECT(EngineHandle handle, void** object);
// A fail-safe file can be read at every moment and is forced onto the disk each time `duration` has passed.
bool LUMSDK_FILE_SET_FAILSAFE_DURATION(EngineHandle handle, uint64_t duration);
// All streams count their times from one moment; FileWriterRecord::start says which of them begins the file. Times
// below 0 are in two's complement. The last frame of a file stands as long as the frame rate says. Behind one that
// stands longer, an offline file takes a packet without data that has the time when it ends.
bool LUMSDK_FILE_SET_VIDEO_STREAM_BUFFER_EX(EngineHandle handle, uint32_t stream, const Packet& packet);
bool LUMSDK_FILE_SET_AUDIO_STREAM_BUFFER_EX(EngineHandle handle, uint32_t stream, const Packet& packet);
bool LUMSDK_FILE_SET_METADATA(EngineHandle handle, const uint8_t* data, uint32_t length, uint64_t time);
struct MetadataHeader { // texts or null: title, artist, genre, year, comment, name of a JPEG or PNG file as thumbnail
  uintptr_t values[6] = {};
  PictureTags picture = {}; // of the first video stream; only MP4 and MOV hold them
  // Of copies. A thumbnail is there itself, and not the name of its file.
  OriginTags origin = {};
  std::string thumbnail = {};
};
bool LUMSDK_FILE_SET_METADATA_HEADER(EngineHandle handle, const MetadataHeader& header);   // texts in UTF-8
bool LUMSDK_FILE_SET_METADATA_HEADER_W(EngineHandle handle, const MetadataHeader& header); // texts in UTF-16

} // namespace orva
