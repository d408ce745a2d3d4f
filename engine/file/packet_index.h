// A PacketIndex finds the packets of a file by their numbers and times. All times are the container's own, in ticks,
// also those of the packets that it is asked about. Its owner guards it.
#pragma once

#include "engine/containers/growing_files.h"
#include "engine/file/file_input.h"
#include "engine/file/stream_clock.h"

#include <array>

namespace orva::source {

inline constexpr size_t TrackKinds = 3; // the first three of StreamKind

// These streams of a file are played and read.
struct ChosenStreams {
  int video = -1, audio = -1;

  // The metadata of a transport stream may join at any time, so it is recognized by its codec.
  bool Includes(int index, const StreamInfo& stream) const {
    if (stream.kind == StreamKind::Data) return stream.parameters->codec_id == AV_CODEC_ID_BIN_DATA;
    return (stream.kind == StreamKind::Video && index == video) || (stream.kind == StreamKind::Audio && index == audio);
  }
};

struct FileExtent {
  std::array<uint64_t, TrackKinds> packets = {};
  int64_t end = NoTime; // of the last video or audio packet
};

// Takes the extent of an MP4 file from the tables that were read with its header. It is empty when they don't cover
// exactly this file: libavformat reads the tables of later fragments only when it gets there.
std::optional<FileExtent> ExtentOfTables(const Demuxer& demuxer, const ChosenStreams& streams, const FileBytes& bytes);
int64_t EndOfLastFrame(Demuxer& demuxer, int videoStream); // of such a file; reads its last packets
// Reads the file to its end. Returns NoTime when there is no more to come.
int64_t EndOfNextPackets(Demuxer& demuxer, const ChosenStreams& streams);
// Reads the first frame of such a file. Where it begins an open GOP, its PTS is returned: the frames that are shown
// before it refer to others that the file doesn't have. Otherwise the result is NoTime.
int64_t StartOfShownFrames(Demuxer& demuxer, const ChosenStreams& streams);

class PacketIndex {
 public:
  PacketIndex() : PacketIndex(std::make_shared<containers::PacketTimes>()) {}
  explicit PacketIndex(std::shared_ptr<containers::PacketTimes> times) : times(std::move(times)) {} // of a growing file

  // The tables have DTS only: the frames' times are right only where those are the PTS too.
  void ReadTables(const Demuxer& demuxer, const ChosenStreams& streams);
  // Reads the input to its end. `shownFrom` is needed only where that skips the media, and finds it out otherwise.
  void Scan(FileInput& input, const ChosenStreams& streams, const StreamClock& clock, int64_t shownFrom = NoTime);

  FileExtent Extent() const;
  std::optional<int64_t> Dts(StreamKind kind, uint64_t number) const;
  // These tell which packet a reader has got after a seek, and give it the times that it has when the file is read from
  // its start. Many demuxers count otherwise after a seek, or don't land where they say.
  std::optional<uint64_t> NumberOf(StreamKind kind, const SourcePacket& packet) const;
  bool Identify(StreamKind kind, uint64_t number, SourcePacket& packet) const; // false: it is another one

  void SetFrameTimes(const std::vector<int64_t>& rising) { times->frames.assign(rising.begin(), rising.end()); }
  // Frames count in the order in which they are shown.
  std::optional<int64_t> FrameTime(uint64_t number) const; // beyond the last frame, its time
  uint64_t FrameAt(int64_t time) const;

  // Returns the DTS of the last key frame that is shown at or before `time`. It is known once all was scanned.
  std::optional<int64_t> KeyFrameBefore(int64_t time) const;

 private:
  // The tables of an MP4 file have no such details, nor has the writer of a growing file, but their DTS are exact.
  struct Details {
    int64_t pts;
    uint64_t mark; // tells the packet from those around it
  };

  std::shared_ptr<containers::PacketTimes> times;
  std::array<std::vector<Details>, TrackKinds> details;
  std::vector<size_t> keyFrames; // of the video, by their numbers as packets
};

} // namespace orva::source
