// The playlists of HTTP live streaming (RFC 8216). A master playlist names media playlists, and those name segments.
#pragma once

#include "engine/ticks.h"

#include <array>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace orva::source::hls {

// A text of few bytes may compress, or stand for, far more. So these count what it becomes: that of one text, and with
// the segments that it lists, that of a whole stream. Its renditions share it.
constexpr size_t MostPlaylistBytes = 16 << 20, MostStreamBytes = 128 << 20;

struct KeyReference {
  std::string url;
  std::optional<std::array<uint8_t, 16>> start; // of the cipher; none: the segment's number tells it
  bool isSupported = true;                      // METHOD=AES-128 with a plain key
};

struct Resource {
  std::string url;
  uint64_t start = 0, length = 0; // a length of 0: all of it
  std::shared_ptr<const KeyReference> key = nullptr;

  bool IsSameAs(const Resource& other) const {
    return url == other.url && start == other.start && length == other.length;
  }
};

struct Segment {
  Resource media;
  std::shared_ptr<const Resource> header = nullptr; // of MP4
  int64_t start = 0, duration = 0;                  // ticks; the former from the begin of the playlist
  int64_t discontinuity = 0;                        // counts the breaks in the times of the stream
  bool isMissing = false;                           // the server has nothing for this time
};

struct MediaPlaylist {
  std::string url;
  int64_t first = 0;                  // the number of the first segment
  std::vector<Segment> segments = {}; // their URLs are as the text has them, and may begin at that of the playlist
  int64_t targetDuration = 0;
  bool isComplete = false; // nothing will be added

  int64_t End() const { return first + int64_t(segments.size()); }
  const Segment& At(int64_t number) const { return segments[size_t(number - first)]; }
  Segment WithWholeUrls(int64_t number) const;
};

struct RenditionInfo {
  std::string url;
  int program = 0; // the variant that it belongs to, or AllPrograms
};

std::string_view WithoutByteOrderMark(std::string_view text);
bool IsPlaylist(std::string_view start);
bool IsMaster(std::string_view text);
// Returns `most` renditions, those first that are to be played.
std::vector<RenditionInfo> ReadMaster(std::string_view text, const std::string& url, size_t most);
// Returns nothing when it takes more than `mostBytes`.
std::optional<MediaPlaylist> ReadMedia(std::string_view text, const std::string& url, size_t mostBytes);

} // namespace orva::source::hls
