#include "engine/containers/playlist.h"

#include "companions/bytes.h"
#include "engine/containers/byte_sink.h"
#include "platform/utf8.h"

#include <algorithm>
#include <cctype>
#include <cinttypes>
#include <cstdio>
#include <utility>

namespace orva::containers {
namespace {

// A line of the list is an address: it must hold nothing that a player takes for a scheme, a query or a remark.
bool MeansSomethingInAddress(char letter) { return uint8_t(letter) < 128 && !std::isalnum(letter) && letter != '-'; }

} // namespace

SegmentLocation::SegmentLocation(const std::string& playlist, const std::string& wantedDirectory,
                                 const std::string& wantedStem) {
  std::error_code ignored;
  const std::filesystem::path path = std::filesystem::absolute(playlist, ignored);
  directory = path.parent_path() / wantedDirectory;
  listedDirectory = directory.lexically_proximate(path.parent_path()).string();
  listedDirectory = listedDirectory == "." ? "" : (std::filesystem::path(listedDirectory) / "").string();
  constexpr size_t LongestEnding = 24; // of a key or a piece
  stem = wantedStem.empty() ? path.stem().string() : wantedStem;
  stem.resize(platform::CutBetweenCharacters(stem, platform::LongestFileName - LongestEnding).size());
  std::ranges::replace_if(stem, MeansSomethingInAddress, '_');
}

Playlist::Playlist(platform::OutputFile file, SegmentLocation location, const std::string& keyFile)
    : file(std::move(file)), location(std::move(location)), directory(this->location.directory) {
  if (!keyFile.empty()) unwritten = "#EXT-X-KEY:METHOD=AES-128,URI=\"" + keyFile + "\"\n";
}

bool Playlist::WriteHead() {
  char head[128]; // always of one length, so that it can be written again in place
  std::snprintf(head, sizeof head,
                "#EXTM3U\n#EXT-X-VERSION:3\n#EXT-X-TARGETDURATION:%04" PRId64
                "\n#EXT-X-MEDIA-SEQUENCE:0\n#EXT-X-PLAYLIST-TYPE:EVENT\n",
                longestSeconds);
  if (!file.Write(0, AsBytes(head))) return false;
  size = std::max<uint64_t>(size, AsBytes(head).size());
  return true;
}

bool Playlist::Flush() {
  if (!isHeadWritten && !(isHeadWritten = WriteHead())) return false;
  if (!file.Write(size, AsBytes(unwritten))) {
    file.Truncate(size); // no half line
    return false;
  }
  size += std::exchange(unwritten, {}).size();
  return true;
}

// On a full disk the head is written together with the first segment that is listed.
bool Playlist::Begin() {
  return RetryBriefly([this] { return file.Empty(); }) &&
         (RetryBriefly([this] { return Flush(); }) || file.HasMetFullDisk());
}

platform::OutputFile Playlist::OpenSegment() {
  platform::OutputFile segment;
  const auto isDecided = [&] {
    return segment.OpenNew(directory.File(NameOf(nextNumber))) || !segment.HasPassingError();
  };
  while (RetryBriefly(isDecided) && !segment.IsOpen() && IsTaken(nextNumber)) nextNumber = FreeNumberBehind(nextNumber);
  if (segment.IsOpen()) segment.SyncWhileWriting();
  segmentName = NameOf(nextNumber++);
  return segment;
}

std::string Playlist::NameOf(uint64_t number) const { return location.stem + "_" + std::to_string(number) + ".ts"; }

bool Playlist::IsTaken(uint64_t number) const {
  std::error_code ignored;
  return std::filesystem::exists(directory.File(NameOf(number)), ignored);
}

// A recording that is started again each day leaves 43,000 segments, and a network share takes a millisecond to look
// for one. So this is a binary search, which may pass over a free number between taken ones.
uint64_t Playlist::FreeNumberBehind(uint64_t taken) const {
  uint64_t free = taken + 1;
  for (uint64_t step = 2; IsTaken(free); step *= 2) {
    taken = free;
    free += step;
  }
  while (free - taken > 1) {
    const uint64_t middle = taken + (free - taken) / 2;
    (IsTaken(middle) ? taken : free) = middle;
  }
  return free;
}

bool Playlist::ListSegment(int64_t duration) {
  constexpr int64_t MostSeconds = 9999;
  const int64_t seconds =
      std::min((duration + TicksPerSecond - 1) / TicksPerSecond, MostSeconds); // not all players round a length
  if (seconds > longestSeconds) {
    longestSeconds = seconds;
    isHeadWritten = false;
  }
  char length[64]; // not by %f: the host's locale may write a comma
  const int64_t milliseconds = (duration + TicksPerMillisecond / 2) / TicksPerMillisecond;
  std::snprintf(length, sizeof length, "#EXTINF:%" PRId64 ".%03" PRId64 ",\n", milliseconds / 1000,
                milliseconds % 1000);
  if (std::exchange(hasGap, false)) unwritten += "#EXT-X-DISCONTINUITY\n";
  unwritten += length + location.listedDirectory + segmentName + "\n";
  ++listed;
  return Flush();
}

void Playlist::RemoveSegment() {
  std::error_code ignored;
  std::filesystem::remove(directory.File(segmentName), ignored);
}

void Playlist::End() {
  unwritten += "#EXT-X-ENDLIST\n";
  platform::SyncDirectory(directory.File(""));
}

} // namespace orva::containers
