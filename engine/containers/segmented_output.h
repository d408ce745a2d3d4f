// SegmentedOutput writes the files of an HLS recording, one segment after the other, and lists each in the playlist
// once it is complete.
#pragma once

#include "engine/containers/byte_sink.h"
#include "engine/containers/playlist.h"

#include <filesystem>
#include <functional>
#include <optional>

namespace orva::containers {

class SegmentedOutput {
 public:
  // Takes note of a file's failure, and returns `succeeded`.
  using Check = std::function<bool(bool succeeded, const platform::OutputFile& file)>;

  // Returns once the disk has stored all of the file, or false.
  using Store = std::function<bool(platform::OutputFile& file)>;

  SegmentedOutput(platform::OutputFile list, const SegmentLocation& location, const std::string& password, Check check,
                  Store store);
  // The calls below write into `bytes`, and return false after a failure. A key goes into the directory.
  void Attach(ByteSink& bytes, const std::filesystem::path& keyDirectory);

  bool OpenSegment(int64_t time);
  // A segment ends before a key frame if one comes in time.
  bool IsChangeDue(int64_t time, bool isEntryPoint) const;
  bool ChangeSegment(int64_t time);           // once the muxer has been cut
  bool Resume(int64_t lastEnd, int64_t time); // after an interruption
  void Finish(int64_t end);                   // The list is left to be flushed and closed.
  bool IsEmpty() const { return !playlist.ListedSegments(); }

  bool FlushList() { return playlist.Flush(); }
  bool HasList() const { return playlist.HasContent(); } // the disk has taken it
  platform::OutputFile& List() { return playlist.File(); }

 private:
  bool EndSegment(int64_t time);

  const Check check;
  const Store store;
  const std::optional<SegmentKey> key;
  Playlist playlist;
  ByteSink* output = nullptr;
  std::filesystem::path directory; // of the key
  bool hasKey = false;             // it is there, or none is needed
  int64_t start = 0;               // of the segment
};

} // namespace orva::containers
