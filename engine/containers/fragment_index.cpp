#include "engine/containers/fragment_index.h"

#include "companions/bytes.h"
#include "companions/mp4/boxes.h"

extern "C" {
#include <libavformat/avformat.h>
#include <libavutil/mathematics.h>
}

#include <cmath>
#include <ranges>

namespace orva::containers {
namespace {

constexpr size_t BoxHeaderBytes = 8;
constexpr uint64_t Version1 = 1 << 24; // of a box: its times have 64 bits

std::string BoxOf(std::string_view type, const std::string& content) {
  return BigEndian(BoxHeaderBytes + content.size(), 4).append(type) + content;
}

std::optional<mp4::Box> FindBox(Bytes bytes, const std::optional<mp4::Box>& parent, std::string_view type) {
  uint64_t at = parent ? parent->Content() : 0;
  while (std::optional<mp4::Box> box = mp4::ParseBox(bytes.subspan(at), bytes.size() - at)) {
    box->start = at;
    if (box->End() > bytes.size()) break;
    if (box->type == type) return box;
    at = box->End();
  }
  return std::nullopt;
}

// Puts the length into the list of tracks. `header` has no room behind it.
std::string WithLength(Bytes header, double seconds) {
  std::string text(AsText(header));
  const auto movie = FindBox(header, {}, "moov");
  const auto times = movie ? FindBox(header, movie, "mvhd") : std::nullopt;
  const auto fragments = movie ? FindBox(header, movie, "mvex") : std::nullopt;
  if (!times || !fragments) return text;
  const bool isLong = header[times->Content()] > 0; // its times have 64 bits
  const double unitsPerSecond = ReadBigEndian(header.subspan(times->Content() + (isLong ? 20 : 12), 4));
  const std::string length =
      BoxOf("mehd", BigEndian(Version1, 4) + BigEndian(uint64_t(std::llround(seconds * unitsPerSecond)), 8));
  text.insert(fragments->Content(), length);
  for (const mp4::Box& box : {*movie, *fragments}) text.replace(box.start, 4, BigEndian(box.size + length.size(), 4));
  return text;
}

} // namespace

void FragmentIndex::BeginFragment() {
  if (tracks.empty() || !ends.empty()) return;
  const std::string room = BoxOf("free", std::string(RoomBytes - BoxHeaderBytes, '\0'));
  avio_write(&io, AsBytes(room).data(), int(room.size()));
  ends = {uint64_t(avio_tell(&io))};
}

void FragmentIndex::Note(const AVStream& stream, bool isKeyFrame, int64_t dts, int64_t pts, int64_t duration) {
  Track& track = tracks[stream.index];
  track.unitsPerSecond = stream.time_base.den;
  const size_t fragments = std::max<size_t>(ends.size(), 1);
  if (track.parts.size() < fragments) {
    track.parts.resize(fragments, {std::nullopt, track.EndAfter(fragments)});
    if (isKeyFrame) track.parts.back().start = {dts, pts};
  }
  track.parts.back().end = std::max(track.parts.back().end, pts + duration);
}

int64_t FragmentIndex::Track::EndAfter(size_t fragments) const {
  const size_t count = std::min(fragments, parts.size());
  return count ? parts[count - 1].end : 0;
}

void FragmentIndex::EndFragment() {
  const uint64_t position = uint64_t(avio_tell(&io));
  if (!ends.empty() && position > ends.back()) ends.push_back(position);
}

// libavformat, and so Chromium, seeks to what begins last before the wanted time, and loses its way where that is no
// key frame, or is another fragment for another track. It also skips fragments that aren't listed. So all tracks have
// one list, and what has no key frame is in it as if it took no time, at the start of the next one that has one.
std::string FragmentIndex::References(const Track& track, size_t fragments, uint64_t distance) const {
  constexpr uint64_t BeginsWithKeyFrame = 0x90000000;
  const Track& first = tracks.begin()->second;
  const auto find = [&](size_t fragment) {
    return fragment < first.parts.size() ? first.parts[fragment].start : std::nullopt;
  };
  const int64_t end = track.EndAfter(fragments) + 1; // which is sought in the last key frame
  std::vector<int64_t> starts(fragments + 1, end);
  for (size_t i = fragments; i--;) {
    starts[i] = starts[i + 1];
    if (const std::optional<Start> start = find(i)) {
      const int64_t time =
          &track == &first ? start->pts : av_rescale(start->dts, track.unitsPerSecond, first.unitsPerSecond);
      starts[i] = std::clamp(time, starts[i + 1] - UINT32_MAX, starts[i + 1]);
    }
  }
  std::string list = BigEndian(uint64_t(track.unitsPerSecond), 4) + BigEndian(uint64_t(starts[0]), 8) +
                     BigEndian(distance, 8) + BigEndian(fragments, 4);
  for (size_t i = 0; i < fragments; ++i) {
    AppendBigEndian(list, ends[i + 1] - ends[i], 4);
    AppendBigEndian(list, uint64_t(starts[i + 1] - starts[i]), 4);
    AppendBigEndian(list, find(i) ? BeginsWithKeyFrame : 0, 4);
  }
  return list;
}

size_t FragmentIndex::Fill(std::span<uint8_t> header, uint64_t fileEnd) const {
  if (ends.empty()) return 0;
  const size_t fragments = size_t(std::ranges::upper_bound(ends, fileEnd) - ends.begin()) - 1;
  double seconds = 0;
  for (const auto& [stream, track] : tracks)
    seconds = std::max(seconds, double(track.EndAfter(fragments)) / double(track.unitsPerSecond));
  const std::string front = WithLength(header.first(header.size() - RoomBytes), seconds);
  std::string index; // behind the padding: with some in between, Chromium ignores it
  for (const auto& [stream, track] : tracks | std::views::reverse)
    index = BoxOf("sidx", BigEndian(Version1, 4) + BigEndian(uint64_t(stream) + 1, 4) +
                              References(track, fragments, /*distance=*/index.size())) +
            index;
  const size_t room = header.size() - front.size() - BoxHeaderBytes;
  if (!fragments || index.size() > room) index.clear();
  const std::string all = front + BoxOf("free", std::string(room - index.size(), '\0')) + index;
  std::ranges::copy(AsBytes(all), header.begin());
  return front.size() + BoxHeaderBytes;
}

} // namespace orva::containers
