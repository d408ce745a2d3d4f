// These read the packets of a damaged file, from the most exact way to the last resort.
#pragma once

#include "companions/mp4/boxes.h"
#include "engine/containers/track.h"
#include "engine/file/file_bytes.h"

#include <algorithm>
#include <functional>
#include <map>
#include <memory>

namespace orva::repair {

// What is found out about a file, in part only when all packets have been read.
enum class Finding {
  Damage,      // Something had to be left out or moved.
  OtherTrack,  // It has video or audio that can't be saved.
  HiddenVideo, // Its index leads to none of it, like the next one.
  HiddenAudio,
  UnknownVideo, // Nothing describes it, or it is encrypted.
  UnknownAudio, // the same, beside some that can be saved
  LostVideo,    // Hardly anything of it can be decoded, like the next one.
  LostAudio,
  Subtitles, // left out, like the next ones
  OtherData,
  Chapters
};

class Findings {
 public:
  bool Have(Finding finding) const { return std::ranges::count(list, finding) > 0; }
  void Add(Finding finding, bool isThere = true) {
    if (isThere && !Have(finding)) list.push_back(finding);
  }
  void Add(const Findings& others) {
    for (const Finding finding : others.list) Add(finding);
  }

 private:
  std::vector<Finding> list;
};

// These are groups of frames, from a key frame to the next, that lack a frame without a mark. A group is known by its
// DTS.
struct GroupTimes {
  int64_t start, end;
  int64_t headless = INT64_MAX; // From here on its frames belong to a key frame that is lost.
};
using IncompleteGroups = std::array<std::vector<GroupTimes>, containers::StreamsOfAKind>; // of each video track

using InputFilePointer = std::shared_ptr<const platform::InputFile>;

class Salvage {
 public:
  Salvage() = default;
  virtual ~Salvage() = default;

  // Returns the next packet in the library's form and with the times of a file, from which priming is taken off. It is
  // valid until the next call.
  virtual std::optional<containers::TrackPacket> Next() = 0;

  containers::Tracks tracks;
  containers::FileTags tags;
  Findings findings; // so far
  // This is about the last packet.
  struct {
    // There is damage nearby. The packet may be intact all the same, or refer to a lost frame, which a decoder notices.
    bool isDoubtful = false;
    bool isDamaged = false; // whatever a decoder makes of it
    bool isCut = false;     // It lacks a part, which may be only an SEI message.
  } condition;
  // False: the container has no PTS. They follow from the frames, so that of a damaged frame is wrong.
  bool hasTimes = true;
  std::vector<std::shared_ptr<const source::FileBytes>> files; // which it reads

 protected:
  Salvage(const Salvage& source) = default; // for one that reads another
};

// The gaps in the continuity counter of one PID.
struct PacketGaps {
  uint64_t packets = 0;
  std::vector<uint64_t> positions = {}; // where it goes on after each gap

  bool AreCounted() const { return 8 * positions.size() <= packets; } // some recorders don't set the counter
};

// This is where a file has its media. Others may stand around it.
struct FileContent {
  uint64_t start = 0, end = UINT64_MAX;
  // In a transport stream, these take out packets that it has twice, which is no damage. In other files they make up
  // for a lost begin.
  std::vector<source::Patch> patches = {};
  std::map<uint32_t, PacketGaps> gaps = {}; // only in a transport stream, whose positions are those behind the patches
  bool hasRepeat = false;                   // A longer piece is there twice, by careless copying.
  bool isJoined = false;                    // Several recordings were put together.
};
FileContent FindContent(const platform::InputFile& file);

// Each returns null for a file that it can do nothing with.

// This reads an MP4 or QuickTime file with the notes of our own muxer: every sample that reached the disk.
std::unique_ptr<Salvage> ReadNotedSamples(InputFilePointer file, const mp4::Box& media);
// This reads whatever libavformat opens, without the packets that are damaged and the jumps in its timestamps.
std::unique_ptr<Salvage> ReadDemuxedPackets(const std::string& name, const FileContent& content);
// This reads the H.264 or H.265 video in a media box that nothing describes, if it carries its parameter sets, or those
// of one of the `relatives` fit. The audio is lost, and the frame rate is the one that the stream states.
std::unique_ptr<Salvage> ReadBareVideo(InputFilePointer file, const mp4::Box& media,
                                       const std::vector<containers::Track>& relatives = {});

// Holds each group of frames back until it has ended. `incomplete` then says whether it lacks one, and belongs to the
// source.
std::unique_ptr<Salvage> AwaitGroups(std::unique_ptr<Salvage> source, const IncompleteGroups& incomplete);

// Leaves out the video and the audio that is damaged, and what refers to it.
std::unique_ptr<Salvage> CheckPackets(std::unique_ptr<Salvage> salvage);

// A FileWindow is a part of a file that moves forward, for searches that look at every byte.
class FileWindow {
 public:
  // The source is a platform::InputFile or a source::FileBytes, and outlives this.
  template <typename Source>
  explicit FileWindow(const Source& source)
      : read([&source](uint64_t position, std::span<uint8_t> to) { return source.Read(position, to); }),
        fileSize(source.Size()) {}

  // Returns all that the window holds from this position on: at least `count` bytes, unless the file ends before.
  Bytes From(uint64_t position, size_t count);
  uint64_t CountZeros(uint64_t position); // from there on

 private:
  const std::function<size_t(uint64_t position, std::span<uint8_t> to)> read;
  const uint64_t fileSize;
  std::vector<uint8_t> bytes;
  uint64_t start = 0;
};

} // namespace orva::repair
