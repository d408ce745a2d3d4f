// A FileInput is a Demuxer over FileBytes. libavformat never opens the file itself, and opens others only for a
// playlist, beside it. Only one thread at a time may use it.
#pragma once

#include "engine/file/file_bytes.h"
#include "engine/source/byte_source.h"
#include "engine/source/demuxer.h"
#include "platform/output_file.h"

namespace orva::source {

// A growing file is read as a stream that cannot seek: its header, and then everything from an entry point on.
struct Splice {
  uint64_t headerBytes = 0, entry = 0;

  uint64_t InFile(uint64_t position) const {
    return position < headerBytes ? position : position - headerBytes + entry;
  }
};

class FileInput {
 public:
  struct Request {
    std::string format = {};                     // libav's name of the demuxer; empty: found by probing
    std::optional<Splice> splice = std::nullopt; // none: the file is complete
    // The times of an MP4 file's packets are in its headers. Only those are read, and the packets' bytes are zeros.
    bool skipsMedia = false;
    // The tracks of an MP4 file that have this box give no packets, and cost no memory: "vmhd" is in those of video,
    // "smhd" in those of audio.
    std::string_view hiddenTracks = {};
    bool readsBehindEnd = false; // There are zeros where the damaged index of an MP4 file leads there.
    TimeFaults faults = {};      // see Demuxer
    int64_t start = NoTime;      // see Demuxer
    std::function<bool()> isInterrupted = nullptr;
    // This is called at the end of what has been written so far. It waits a moment, and returns false to give up.
    // Without it, that is the end of the file.
    std::function<bool()> waitForMore = nullptr;
  };

  explicit FileInput(std::shared_ptr<FileBytes> bytes) : bytes(std::move(bytes)) {}
  ~FileInput() { Close(); }

  int Open(Request wanted); // 0 or an error of libav
  void Close();
  bool IsOpen() const { return io.has_value(); }
  const std::string& Format() const { return request.format; }
  bool SkipsMedia() const { return request.skipsMedia; }
  const std::vector<Patch>& Broken() const { return broken; }

  uint32_t MissingSegments() const { return missingSegments; } // to which a playlist has led so far

  Demuxer demuxer;

 private:
  void OpenIo();
  int OpenOnce();
  int Probe();
  std::string Url();
  int OpenDemuxer();
  bool AdmitUrl(std::string& url);
  std::string PlaylistAt(std::string_view url);
  bool IsBeside(std::string_view url) const; // the file, or in the directory of its segments
  int Read(std::span<uint8_t> buffer);
  size_t ReadGrowing(std::span<uint8_t> buffer);
  size_t ReadHeaders(std::span<uint8_t> buffer);
  void FindMedia(uint64_t end);
  uint64_t FindFragments();
  void HideTables(const mp4::Box& index);
  bool HideFragment();
  int64_t Seek(int64_t offset, int whence);

  const std::shared_ptr<FileBytes> bytes;
  Request request;
  std::optional<ByteSource> io;
  std::optional<platform::HeldDirectory> directory;
  uint64_t position = 0;
  uint32_t missingSegments = 0;
  std::vector<mp4::Box> mediaBoxes; // up to `nextBox`
  uint64_t nextBox = 0;
  std::vector<Patch> hidden, broken; // boxes that look like padding; the latter are damaged fragments
};

// Returns false at the end of the file, when interrupted, and where the damage does not end.
bool ReadPastErrors(Demuxer& demuxer, SourcePacket& packet);

} // namespace orva::source
