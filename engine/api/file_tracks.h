// These classes read the video and the audio of a stored file, in order and as fast as the caller takes them, which is
// what editing and transcoding need of the file source. Times count from the start of the file.
//
// Readers disturb neither each other nor playback, and may outlive their FileTracks. Only one thread at a time may use
// each.
#pragma once

#include "engine/api/file_source.h"

namespace orva {

namespace source {
class SourceFile;
}

// Frames that an edit list hides may be needed to decode later ones. Where an output can't hide them, they pass within
// an instant: this is the time from one to the next, which every container can tell.
inline constexpr int64_t HiddenStep = 2 * TicksPerMillisecond;

// A recorder without input may leave such a gap. Where times go further ahead, they are damaged.
inline constexpr int64_t LongestPause = 3600 * TicksPerSecond;

struct StoredPacket {
  Bytes data = {};
  bool isKeyFrame = false;
  int64_t pts = 0, dts = 0;
  int64_t duration = 0;                        // 0: not known
  std::shared_ptr<const void> owner = nullptr; // of the data
};

class PacketReader {
 public:
  virtual ~PacketReader() = default;
  // The next packet is a key frame that is shown at or before `time`, or else the track's first.
  virtual void Seek(int64_t time) = 0;
  virtual std::optional<StoredPacket> Read() = 0; // in decode order; none at the end
  // Whether a segment isn't there, of those that it has come to since the last Seek, or the disk can't read the file.
  virtual bool HasMissedPart() const = 0;
};

// A DecodingReader gives decoded video or audio, in the order of presentation. A damaged packet costs its own frame and
// no more.
class DecodingReader {
 public:
  virtual ~DecodingReader() = default;
  virtual std::optional<int64_t> NextTime() = 0; // of the frame that Take returns; none at the end
  // Returns a tightly packed frame or interleaved PCM, as described, which is valid until the next Take and may be
  // written. The result is empty on failure.
  virtual std::span<uint8_t> Take() = 0;
  virtual bool HasMissedPart() const = 0; // as for a PacketReader

  // ---- These are for video only

  // Returns the color space of all frames, and has to be called before the first Take. They are in P010 if the source
  // has more than 8 bits and the caller can take ten, and else in YV12. HDR becomes ordinary video for callers that
  // can't. `tags` gets what the codec says of the picture, and loses what isn't true of the frames.
  virtual uint32_t ChooseColors(bool /*takesTenBits*/, PictureTags&) { return 0; }
  virtual bool IsInterlaced() const { return false; } // the frame that Take has returned
};

class FileTracks {
 public:
  // Returns nothing, with a log line, for what the file source refuses.
  static std::optional<FileTracks> Open(const FileLocation& location);
  static std::optional<FileTracks> OfSource(EngineHandle source); // its first file

  const std::string& Path() const;
  const FileDescription& Description() const;
  const FileHeader& Header() const;
  bool HasSameRotation(const FileHeader& other) const;
  // Whether frames of the same size have pixels of the same shape, and colors that mean the same.
  bool HasSameLook(const FileHeader& other) const;
  bool HasQuarterTurn() const; // players exchange width and height
  bool HasVideo() const { return Description().video.width; }
  bool HasAudio() const { return Description().audio.IsSet(); }
  int64_t Length(MediaLength kind) const;
  // The rate at which a container without times can hold what ReadVideo returns. Without an index, this reads the whole
  // file.
  double EvenFrameRate() const;
  std::optional<int64_t> FrameTime(uint64_t number) const; // in the order of presentation; none past the last frame
  // An edit list may cut out the middle of a file. Hidden frames then take a moment in what ReadVideo and ReadAudio
  // return, and so its times are later than those of a player. This leads from one to the other.
  int64_t PacketTime(int64_t time) const;
  std::optional<int64_t> HiddenFrom() const; // where an edit list ends the video before its packets end

  // Returns null for a track that the file doesn't have.
  std::unique_ptr<PacketReader> ReadVideo() const;
  std::unique_ptr<PacketReader> ReadAudio() const;
  // Returns null also without a decoder, with a log line. `decoderType` is numbered as for encoders. The frames come as
  // they are stored, or upright as players show them.
  std::unique_ptr<DecodingReader> DecodeVideo(uint32_t decoderType, bool isUpright = false) const;
  std::unique_ptr<DecodingReader> DecodeAudio() const;

  bool operator==(const FileTracks&) const = default;

 private:
  explicit FileTracks(std::shared_ptr<source::SourceFile> file) : file(std::move(file)) {}

  std::shared_ptr<source::SourceFile> file;
};

} // namespace orva
