/*
 * Keeps a live HLS playlist of the latest segments and deletes old segment files. Begin comes
 * first: it reads the playlist of an earlier run to go on with its numbers, and removes its files.
 * List then adds a segment under the next number and rewrites the playlist, and Finish marks its
 * end. Segments that have left the playlist stay on disk for a while, for players that are behind.
 */
#include "companions/engine/network/hls/sliding_playlist.h"

#include "companions/engine/network/stream.h"
#include "companions/log.h"
#include "companions/net/encoding.h"
#include "companions/net/url.h"
#include "platform/output_file.h"
#include "platform/whole_file.h"

namespace orva::network {
namespace {

using std::to_string;

// Rounds to the nearest second but never to 0: 1499 gives 1, 1500 gives 2 and 200 gives 1.
int64_t WholeSeconds(int64_t milliseconds) { return std::max<int64_t>((milliseconds + 500) / 1000, 1); }

} // namespace

SlidingPlaylist::SlidingPlaylist(std::filesystem::path directory, std::string stem, size_t length, int64_t segmentMs)
    : directory(std::move(directory)), stem(std::move(stem)), length(length), targetSeconds(WholeSeconds(segmentMs)) {}

std::filesystem::path SlidingPlaylist::SegmentPath(uint64_t number) const {
  return directory / (stem + "-" + to_string(number) + ".ts");
}

bool SlidingPlaylist::Begin() {
  if (!platform::MakeWritableDirectory(directory)) {
    CompanionLog("[NETWORK] HLS: can't write to the directory %s", directory.c_str());
    return false;
  }
  const std::filesystem::path path = directory / (stem + ".m3u8");
  const std::string prefix = net::PercentEncode(stem) + "-";
  std::string old;
  // The last segment listed decides: after "cam-41.ts" the next number is 42. Without an old
  // playlist the text stays empty and the number unchanged.
  platform::ReadWholeFile(path, 1 << 20, &old);
  for (const std::string_view line : net::Split(old, '\n'))
    if (line.starts_with(prefix) && line.ends_with(".ts"))
      if (const auto number = net::ParseNumber<uint32_t>(line.substr(prefix.size(), line.size() - prefix.size() - 3)))
        nextNumber = uint64_t(*number) + 1;
  std::error_code ignored;
  // Goes back from the last listed segment and stops at the first file that can't be removed.
  for (uint64_t number = nextNumber; number > 0 && remove(SegmentPath(number - 1), ignored);) --number;
  if (nextNumber) remove(path, ignored);
  // The numbers go on but the media starts afresh, so the first new segment is marked as a
  // discontinuity.
  hasGap = nextNumber > 0;
  return true;
}

bool SlidingPlaylist::List(int64_t milliseconds) {
  segments.push_back({nextNumber++, milliseconds, hasGap, gaps});
  // A segment's own gap counts only for those after it. If 42 follows the first gap, it stores 0
  // and 43 stores 1, which is the discontinuity sequence once 42 is no longer listed.
  gaps += hasGap;
  hasGap = false;
  targetSeconds = std::max(targetSeconds, WholeSeconds(milliseconds));
  // A player may still ask for a segment one playlist's length after it was last listed.
  while (segments.size() > 2 * length + 1) RemoveOldest();
  return Write(/*hasEnded=*/false);
}

bool SlidingPlaylist::Finish() { return segments.empty() || Write(/*hasEnded=*/true); }

// With a length of 5, up to 11 files are kept while 5 are listed.
void SlidingPlaylist::RemoveOldest() {
  std::error_code ignored;
  remove(SegmentPath(segments.front().number), ignored);
  segments.pop_front();
}

bool SlidingPlaylist::Write(bool hasEnded) const {
  // There must be a segment, and length must be at least 1, as first is dereferenced below.
  const auto first = segments.end() - std::ptrdiff_t(std::min(length, segments.size()));
  std::string text = "#EXTM3U\n#EXT-X-VERSION:3\n#EXT-X-TARGETDURATION:" + to_string(targetSeconds) +
                     "\n#EXT-X-MEDIA-SEQUENCE:" + to_string(first->number) + "\n";
  if (first->gapsBefore) text += "#EXT-X-DISCONTINUITY-SEQUENCE:" + to_string(first->gapsBefore) + "\n";
  for (auto segment = first; segment != segments.end(); ++segment) {
    if (segment->followsGap) text += "#EXT-X-DISCONTINUITY\n";
    // Adding 1000 and cutting off the first digit keeps the leading zeros: 6040 ms becomes 6.040.
    text += "#EXTINF:" + to_string(segment->milliseconds / 1000) + "." +
            to_string(1000 + segment->milliseconds % 1000).substr(1) + ",\n" +
            net::PercentEncode(SegmentPath(segment->number).filename().string()) + "\n";
  }
  if (hasEnded) text += "#EXT-X-ENDLIST\n";

  const std::filesystem::path path = directory / (stem + ".m3u8"), draft = directory / (stem + ".m3u8.tmp");
  platform::OutputFile file;
  std::error_code error;
  const bool isWritten = file.Open(draft) && file.Empty() && file.Write(0, AsBytes(text)) && file.Close();
  // Renaming replaces the old playlist in one step, so that a player never reads half of one.
  if (isWritten) rename(draft, path, error);
  if (isWritten && !error) return true;
  CompanionLog("[NETWORK] HLS: can't write %s: %s", path.c_str(), (error ? error.message() : file.ErrorText()).c_str());
  remove(draft, error);
  return false;
}

} // namespace orva::network
