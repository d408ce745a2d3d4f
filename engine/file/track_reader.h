// These read one track of a file. Times count from the file's origin. Only one thread at a time may use each.
#pragma once

#include "engine/file/source_file.h"
#include "engine/source/decoders.h"

namespace orva::source {

class TrackReader {
 public:
  // Of `waiting`, only the two functions are used. The file is opened at the first call.
  TrackReader(std::shared_ptr<SourceFile> file, StreamKind kind, FileInput::Request waiting = {});

  // The next packet is a key frame that is shown at or before `time`, or else the track's first.
  void Seek(int64_t time);
  void Rewind();
  bool Read(SourcePacket& packet); // false at the end and when interrupted
  // Reads on until the decoder has a frame, and calls `prepare` before each packet that it sends. Returns false at the
  // end and when interrupted.
  bool Decode(Decoder& decoder, const std::function<void(const SourcePacket&)>& prepare = nullptr);
  // Whether a segment isn't there, of those that it has come to since the last Seek, or the disk can't read the file.
  bool HasMissedPart() const { return input.MissingSegments() > missingBefore || file->Bytes()->HasMetUnreadable(); }
  bool IsKeyFrameBehind(
      int64_t time) const; // reading on gets to `time` without another key frame, so a seek gains nothing

 private:
  bool Open(int64_t time);
  bool Jump(int64_t time);
  void ReadToKeyFrameOf(int64_t time);
  bool ReadDecodable(SourcePacket& packet);
  bool IsInterrupted() const { return waiting.isInterrupted && waiting.isInterrupted(); }

  const std::shared_ptr<SourceFile> file;
  const StreamKind kind;
  const FileInput::Request waiting;
  FileInput input;
  uint32_t missingBefore = 0; // segments
  bool hasEnded = false;
  int64_t lastDts = NoTime, lastPosition = 0;
  std::optional<SourcePacket> found; // by Seek
  bool hasBegun = false;             // decoding
  bool beginsPiece = false;          // the packet that was read last: see EditedPieces

  enum class Draining { No, BeforePiece, AtEnd };
  Draining draining = Draining::No; // the decoder
  SourcePacket sent;                // to it, or to be sent when it is drained
};

// NumberedPackets finds packets by their number.
class NumberedPackets {
 public:
  NumberedPackets(const std::shared_ptr<SourceFile>& file, StreamKind kind)
      : file(file), kind(kind), reader(file, kind) {}

  const SourcePacket* Get(uint64_t number); // valid until the next call; null: there is none

 private:
  bool ReadUpTo(uint64_t number);
  void Rewind();
  void JumpBefore(uint64_t number, int64_t dts);

  const std::shared_ptr<SourceFile> file;
  const StreamKind kind;
  TrackReader reader;
  SourcePacket packet;
  uint64_t next = 0; // `packet` is the one before it
  bool hasJumped = false;
};

} // namespace orva::source
