// The file source plays one file, or several on one clock, and reads their packets. It is shown and heard through
// display.h, where each file is a stream.
//
// Times count from the start of the file, whatever its first timestamp is. A new source is stopped; it opens no
// decoder, window or audio device until it is run or positioned. LUMSDK_STOP also returns to the start. No call but
// LUMSDK_DESTROY and LUMSDK_FILE_IS_STILL_SEEKING waits for a callback.
#pragma once

#include "engine/api/aac_core.h"
#include "engine/api/handles.h"
#include "engine/api/picture_tags.h"
#include "engine/origin_tags.h"

#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace orva {

struct FileLocation {
  std::string path = {};
  // This object of a recording is followed while it grows. Once the file is finished, the path counts, if there is one.
  void* growingFile = nullptr;
  std::string key = {}; // of an encrypted recording
  // A playlist may name only files in or below its own directory and this one.
  std::string segmentDirectory = {};
};

void* FindGrowingFile(const std::string& path); // null: no time shift or .JUX recording of this process writes it
bool IsGrowing(void* growingFile);

struct FileSourceRecord {
  struct File {
    FileLocation location;
    SourceWindow window = {};
  };
  std::vector<File> files;
  EngineHandle sharedSource = NoComponent; // its first file is played, in place of the location of the only one
  SourceWindow rightEyeWindow = {};        // of a 3D source
  // The callbacks get tightly packed YV12 and interleaved PCM. `flags` is the index of the file, or the eye for the
  // video of a 3D source. The results are ignored. Audio comes a tenth of a second ahead of its time, which is the
  // delay of the audio device.
  SampleCallback videoCallback = nullptr, audioCallback = nullptr;
  std::shared_ptr<void> context = nullptr; // kept as long as a callback may run
};

// LUMSDK_CREATE returns this when a file is missing or no media file, or when the key is wrong.
inline constexpr EngineHandle SourceRefused = INT32_MIN + 1;

// The name is a FileSourceName. Any number of sources may have the same index.
EngineHandle LUMSDK_CREATE(const char* name, uint32_t index, const FileSourceRecord& record);

// ---- What a file holds

// The formats are those of the first video and the first audio that goes with it, and zeros for a stream that the file
// doesn't have.
struct FileDescription {
  FrameFormat video; // with the FourCC of the codec, and the even size of the decoded frames
  uint32_t audioFormat = 0;
  PcmFormat audio;                     // what it decodes to
  std::optional<AacCore> aacCore = {}; // what the ADTS headers of its packets say, where it is not plain AAC
  // These are false for a codec that has no code in our API: it plays, but its packets are of no use to anybody.
  bool isVideoCopyable = true, isAudioCopyable = true;
  bool isHdr = false;
  bool hasSecondView = false; // a transport stream that lists one
  double pixelAspect = 1;     // width by height, of the frames that a source delivers
  bool isTurned = false;      // by a quarter, to deliver them upright
};
// A source delivers its frames upright, and this says their size. The packets of the file have them as they are stored,
// and so has a host that decodes these itself.
bool LUMSDK_FILE_GET_STREAM_FORMATS(EngineHandle handle, uint32_t file, FileDescription* description);

// The length is the duration of the longest file, or a count of the first one's packets. Where the container has no
// index, the first call reads the whole file. For a growing one, its writer tells.
enum class MediaLength { Duration, VideoPackets, AudioPackets, MetadataPackets };
bool LUMSDK_FILE_GET_MEDIA_LENGTH(EngineHandle handle, int64_t* length, MediaLength kind);

struct FileHeader {
  std::string texts[5];  // title, artist, genre, year, comment
  std::string thumbnail; // the content of a JPEG or PNG file
  PictureTags picture;   // of the video
  OriginTags origin;
  uint32_t aspectX = 0, aspectY = 0; // the proportions of the whole frame; zeros where nothing says them
};
bool LUMSDK_FILE_GET_METADATA_HEADER_EX(EngineHandle handle, FileHeader* header);

// ---- Packets of the first file, numbered from 0 in decode order. Independent of playback, and fastest in order.

struct FilePacket {
  std::vector<uint8_t> bytes;
  bool isKeyFrame = false;
  int64_t pts = 0, dts = 0, duration = 0;
};
bool LUMSDK_FILE_GET_VIDEO_STREAM_BUFFER(EngineHandle handle, uint64_t number, FilePacket* packet);
bool LUMSDK_FILE_GET_AUDIO_STREAM_BUFFER(EngineHandle handle, uint64_t number, FilePacket* packet);
bool LUMSDK_FILE_GET_METADATA(EngineHandle handle, uint64_t number, FilePacket* packet);

// ---- Playback

struct PlayRange {
  int64_t start = 0, stop = 0; // the frame at `start` is the first, the one at `stop` is left out
};
// Runs a range from its start and pauses at its stop. LUMSDK_RUN goes on from the position to the end of the file, and
// stays running there until a seek pauses it. Both start the count of loops anew.
bool LUMSDK_FILE_RUN_RANGE(EngineHandle handle, const PlayRange& range);
bool LUMSDK_PAUSE(EngineHandle handle);
bool LUMSDK_FILE_IS_RUNNING(EngineHandle handle);

inline constexpr int32_t LoopEndlessly = -1;
bool LUMSDK_FILE_SET_LOOP_COUNT(EngineHandle handle, int32_t count); // jumps back from the end of the range or file

enum class PositionUnit { Ticks, Frames };
// At the end of the file the position is the duration, and right after a seek the target.
bool LUMSDK_FILE_GET_MEDIA_POSITION(EngineHandle handle, int64_t* position, PositionUnit unit);
// The source delivers the frame that is visible at that position, also when it is not running.
bool LUMSDK_FILE_SET_MEDIA_POSITION(EngineHandle handle, int64_t position, PositionUnit unit);
// Waits until the video callback has had the frame that was sought last, if any was. True: it takes longer than that.
bool LUMSDK_FILE_IS_STILL_SEEKING(EngineHandle handle, std::chrono::milliseconds patience);

inline constexpr double SlowestPlayback = 0.001, FastestPlayback = 1000;
// No frame is skipped: the clock waits for the slowest decoder. Audio is heard from half to double speed,
// higher or lower in pitch.
bool LUMSDK_FILE_SET_MEDIA_PLAYBACK_RATE(EngineHandle handle, double rate);
bool LUMSDK_FILE_GET_MEDIA_PLAYBACK_RATE(EngineHandle handle, double* rate);

} // namespace orva
