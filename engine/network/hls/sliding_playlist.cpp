/*
 * Keeps a live HLS playlist on the disk, along with the segments that the caller writes. Begin
 * comes first: it takes the lock, goes through what an earlier run has left and makes the key.
 * Then, for each segment, the caller fills the file that NextSegment names, encrypted if
 * BeginCipher returns a cipher, and calls List, which adds it, deletes old ones and writes the
 * playlist anew. The shared state is `segments`, oldest first. The playlist file carries it to the
 * next run, so Write and ReadOldList must agree on the form of the lines.
 */
#include "engine/network/hls/sliding_playlist.h"

#include "companions/log.h"
#include "companions/net/encoding.h"
#include "companions/net/url.h"
#include "engine/network/stream.h"
#include "platform/output_file.h"
#include "platform/whole_file.h"

#include <algorithm>
#include <chrono>
#include <utility>

namespace orva::network {
namespace {

using std::to_string;

constexpr std::chrono::minutes LongestRestart{1}; // after it, what a playlist has is no longer live

constexpr std::string_view AnyKeyTag = "#EXT-X-KEY:", KeyTag = "#EXT-X-KEY:METHOD=AES-128,URI=\"",
                           NoKeyTag = "#EXT-X-KEY:METHOD=NONE";
// Players skip this line. It is for the next run, which deletes the key's file with the segment: "#KEY-OF:7,NAME".
constexpr std::string_view UnlistedKeyMark = "#KEY-OF:";

// Rounds to the nearest second, but never below 1: 2499 gives 2, 2500 gives 3 and 300 gives 1.
int64_t WholeSeconds(int64_t milliseconds) { return std::max<int64_t>((milliseconds + 500) / 1000, 1); }

bool TakePrefix(std::string_view& line, std::string_view prefix) {
  const bool hasPrefix = line.starts_with(prefix);
  if (hasPrefix) line.remove_prefix(prefix.size());
  return hasPrefix;
}

// Reads "2.000,", as it is written below.
int64_t ReadMilliseconds(std::string_view text) {
  // In "2.000," the point is at 1, so "2" and "000" give 2000. Without a point the second part is
  // empty. The result is at least 1, because a length of 0 marks a segment that isn't listed.
  const size_t point = text.find('.');
  const auto seconds = net::ParseNumber<uint32_t>(text.substr(0, point));
  const auto rest = net::ParseNumber<uint32_t>(text.substr(std::min(point, text.size() - 1) + 1, 3));
  return seconds && rest ? std::max<int64_t>(int64_t(*seconds) * 1000 + *rest, 1) : 1;
}

// Returns the name of the key's file, which is empty without encryption, or nothing when this isn't a line that is
// written below. Others may have written to the directory, and the file will be deleted.
std::optional<std::string> ReadKeyFile(std::string_view line, const std::string& stem) {
  if (line == NoKeyTag) return "";
  if (!TakePrefix(line, KeyTag) || !line.ends_with('"')) return std::nullopt;
  line.remove_suffix(1);
  std::string name = net::PercentDecode(line);
  return containers::SegmentKey::IsFileName(name, stem) ? std::optional(std::move(name)) : std::nullopt;
}

} // namespace

SlidingPlaylist::SlidingPlaylist(std::filesystem::path directory, std::string stem, size_t length, int64_t segmentMs)
    : directory(std::move(directory)), stem(std::move(stem)), length(length), targetSeconds(WholeSeconds(segmentMs)) {}

std::filesystem::path SlidingPlaylist::SegmentPath(uint64_t number) const {
  return directory / (stem + "-" + to_string(number) + ".ts");
}

bool SlidingPlaylist::Begin(const std::string& password) {
  // A player that loads the playlist between two runs takes the stream for ended. So the list is continued before
  // anything else.
  return TakeOver() && (password.empty() || MakeKey(password));
}

bool SlidingPlaylist::TakeOver() {
  if (!platform::MakeWritableDirectory(directory)) {
    CompanionLog("[NETWORK] HLS: can't write to the directory %s", directory.c_str());
    return false;
  }
  const std::filesystem::path path = directory / (stem + ".m3u8");
  // The lock comes before the old list is read, so that no other holder of it changes the files in
  // between.
  if (!lock.Take(path)) {
    CompanionLog("[NETWORK] HLS: another server or a recording writes %s", path.c_str());
    return false;
  }
  std::string old;
  platform::ReadWholeFile(path, 1 << 20, &old);
  ReadOldList(old);
  // The old list names no segment of this stem, so the numbers start at 0 and no gap is marked.
  if (!nextNumber) return true;
  hasGap = true;
  std::error_code ignored;
  const bool isFresh = std::filesystem::file_time_type::clock::now() - last_write_time(path, ignored) < LongestRestart;
  FindOldSegments();
  // Write relies on a last segment that has a length. Writing at once also drops the end tag that
  // the earlier run's Finish has left.
  if (isFresh && !segments.empty() && segments.back().milliseconds) return Write(/*hasEnded=*/false);
  while (!segments.empty()) RemoveOldest();
  remove(path, ignored);
  return true;
}

bool SlidingPlaylist::MakeKey(const std::string& password) {
  const containers::SegmentKey key(password, stem);
  keyFile = key.fileName;
  cipher.emplace(key);
  if (key.Write(directory)) return true;
  CompanionLog("[NETWORK] HLS: can't write the key file %s", (directory / keyFile).c_str());
  return false;
}

void SlidingPlaylist::ReadOldList(std::string_view text) {
  const std::string prefix = net::PercentEncode(stem) + "-";
  // Empty means no encryption, and nothing means a key line that Write doesn't produce. Each key
  // line holds for the segments after it until the next one.
  std::optional<std::string> oldKeyFile = "";
  Segment next{};
  for (std::string_view line : net::Split(text, '\n')) {
    if (line.starts_with(AnyKeyTag)) oldKeyFile = ReadKeyFile(line, stem);
    if (TakePrefix(line, UnlistedKeyMark)) {
      const size_t comma = std::min(line.find(','), line.size() - 1);
      std::string name = net::PercentDecode(line.substr(comma + 1));
      const auto number = net::ParseNumber<uint32_t>(line.substr(0, comma));
      if (number && containers::SegmentKey::IsFileName(name, stem)) unlistedKeys[*number] = std::move(name);
      continue;
    }
    if (line == "#EXT-X-DISCONTINUITY") next.followsGap = true;
    if (TakePrefix(line, "#EXT-X-DISCONTINUITY-SEQUENCE:")) gaps = net::ParseNumber<uint32_t>(line).value_or(0);
    if (TakePrefix(line, "#EXTINF:")) next.milliseconds = ReadMilliseconds(line);
    if (!TakePrefix(line, prefix) || !line.ends_with(".ts")) continue;
    line.remove_suffix(3);
    const auto number = net::ParseNumber<uint32_t>(line);
    if (!number) continue;
    // This is kept even if the entry is refused below, so that its number isn't used again.
    nextNumber = uint64_t(*number) + 1;
    if (!oldKeyFile || !next.milliseconds) { // somebody else has written this, so the list can't go on with it
      segments.clear();
      next = {};
      continue;
    }
    next.number = *number;
    // The segment's own gap isn't counted yet: if `gaps` is 3 and this one follows a gap, it gets
    // 3 and the next one 4.
    next.gapsBefore = gaps;
    next.keyFile = *oldKeyFile;
    gaps += next.followsGap;
    targetSeconds = std::max(targetSeconds, WholeSeconds(next.milliseconds));
    segments.push_back(std::exchange(next, {}));
  }
}

// Keeps the last ones that are there without a break in the numbers, and adds those that were listed before them.
void SlidingPlaylist::FindOldSegments() {
  std::error_code ignored;
  const auto isThere = [&](uint64_t number) { return exists(SegmentPath(number), ignored); };
  // Walks back from the newest number while the file exists and the list has the same number. With
  // 5 to 8 listed and the file of 6 missing, 7 and 8 stay. If the newest file is missing, none
  // does.
  auto first = segments.end();
  for (uint64_t number = nextNumber; first != segments.begin() && isThere(--number); --first)
    if (std::prev(first)->number != number) break;
  segments.erase(segments.begin(), first);
  // These get a length of 0, so they are never listed again, only deleted in their turn. Testing
  // `number` first keeps 0 from wrapping around.
  for (uint64_t number = segments.empty() ? nextNumber : segments.front().number; number && isThere(--number);)
    segments.push_front({.number = number, .keyFile = unlistedKeys[number]});
}

containers::SegmentCipher* SlidingPlaylist::BeginCipher() {
  if (!cipher) return nullptr;
  // The key line states no IV, so players derive it from the segment's number in the playlist. The
  // cipher has to begin with that same number.
  cipher->Begin(nextNumber);
  return &*cipher;
}

// With a `length` of 3, up to seven segments stay on the disk: three that are listed and four
// older ones.
bool SlidingPlaylist::List(int64_t milliseconds) {
  // The number goes up only here, so NextSegment and BeginCipher mean the same segment until it is
  // listed.
  segments.push_back({nextNumber++, milliseconds, hasGap, gaps, keyFile});
  gaps += hasGap;
  hasGap = false;
  targetSeconds = std::max(targetSeconds, WholeSeconds(milliseconds));
  // A player may still ask for a segment one playlist's length after it was last listed.
  while (segments.size() > 2 * length + 1) RemoveOldest();
  return Write(/*hasEnded=*/false);
}

// Write needs at least one segment, and without any there is no list to end.
bool SlidingPlaylist::Finish() { return segments.empty() || Write(/*hasEnded=*/true); }

void SlidingPlaylist::RemoveOldest() {
  std::error_code ignored;
  remove(SegmentPath(segments.front().number), ignored);
  const std::string usedKey = std::move(segments.front().keyFile);
  segments.pop_front();
  // Segments with the same key are neighbours, so only the new front can still need it. This run's
  // key stays in any case, for the segments to come.
  const bool isNeeded = usedKey == keyFile || (!segments.empty() && segments.front().keyFile == usedKey);
  if (!usedKey.empty() && !isNeeded) remove(directory / usedKey, ignored);
}

bool SlidingPlaylist::Write(bool hasEnded) const {
  // Entries without a length are only at the front, so the search for the first listed one ends at
  // the last segment at the latest.
  auto first = segments.end() - std::ptrdiff_t(std::min(length, segments.size()));
  while (!first->milliseconds) ++first;
  std::string text = "#EXTM3U\n#EXT-X-VERSION:3\n#EXT-X-TARGETDURATION:" + to_string(targetSeconds) +
                     "\n#EXT-X-MEDIA-SEQUENCE:" + to_string(first->number) + "\n";
  // Only the last unlisted segment of each key gets a mark. If 5 and 6 share a key and 7, the
  // first listed one, has another, the mark names 6. The next run then deletes the key with 6, not
  // with 5.
  for (auto unlisted = segments.begin(); unlisted != first; ++unlisted)
    if (!unlisted->keyFile.empty() && unlisted->keyFile != std::next(unlisted)->keyFile)
      text += std::string(UnlistedKeyMark) + to_string(unlisted->number) + "," + net::PercentEncode(unlisted->keyFile) +
              "\n";
  if (first->gapsBefore) text += "#EXT-X-DISCONTINUITY-SEQUENCE:" + to_string(first->gapsBefore) + "\n";
  for (auto segment = first; segment != segments.end(); ++segment) {
    // Players don't see the keys of unlisted segments, so the first listed one states its own
    // again.
    const std::string_view keyBefore = segment == first ? "" : std::string_view(std::prev(segment)->keyFile);
    if (segment->keyFile != keyBefore)
      text += segment->keyFile.empty() ? std::string(NoKeyTag) + "\n"
                                       : std::string(KeyTag) + net::PercentEncode(segment->keyFile) + "\"\n";
    if (segment->followsGap) text += "#EXT-X-DISCONTINUITY\n";
    // Adding 1000 and dropping the first digit keeps the zeros: 2005 becomes "2.005,".
    text += "#EXTINF:" + to_string(segment->milliseconds / 1000) + "." +
            to_string(1000 + segment->milliseconds % 1000).substr(1) + ",\n" +
            net::PercentEncode(SegmentPath(segment->number).filename().string()) + "\n";
  }
  if (hasEnded) text += "#EXT-X-ENDLIST\n";

  const std::filesystem::path path = directory / (stem + ".m3u8"), draft = directory / (stem + ".m3u8.tmp");
  platform::OutputFile file;
  std::error_code error;
  const bool isWritten = file.Open(draft) && file.Empty() && file.Write(0, AsBytes(text)) && file.Close();
  // The draft replaces the list only once it is written and closed, so a failure before that
  // leaves the old list in place.
  if (isWritten) rename(draft, path, error);
  if (isWritten && !error) return true;
  CompanionLog("[NETWORK] HLS: can't write %s: %s", path.c_str(), (error ? error.message() : file.ErrorText()).c_str());
  // This overwrites `error`, so it has to come after the message.
  remove(draft, error);
  return false;
}

} // namespace orva::network
