/*
 * Tells whether the boxes of a movie fragment can be right, by their structure and their numbers
 * alone. The constructor gathers the track numbers that the index announces. AreSound walks a row
 * of boxes and gives each to IsSound, which calls AreSound again for the content of a track
 * fragment. The first box that doesn't fit makes the whole row unsound.
 */
#include "companions/engine/repair/mp4_fragments.h"

#include "companions/bytes.h"

#include <algorithm>
#include <bit>

namespace orva::repair {
namespace {

constexpr size_t FlagBytes = 4, NumberBytes = 4;

uint64_t NumberAt(Bytes content, size_t at) { return ReadBigEndian<uint64_t>(content.subspan(at, NumberBytes)); }

// Each bit stands for a number that is there.
size_t BytesOf(uint64_t flags) { return size_t(std::popcount(flags)) * NumberBytes; }

// Of some samples, one after the other. None is empty, or larger than what is left of the file.
bool IsSoundRun(Bytes run, uint64_t mostBytes) {
  constexpr uint64_t OfRun = 5, OfSample = 0xF00, HasDuration = 0x100, HasSize = 0x200;
  if (run.size() < FlagBytes + NumberBytes) return false;
  const uint64_t flags = NumberAt(run, 0), samples = NumberAt(run, FlagBytes);
  const size_t first = FlagBytes + NumberBytes + BytesOf(flags & OfRun), sampleBytes = BytesOf(flags & OfSample);
  // This must come before the loop, which reads without further checks. With flags 0x301, the
  // samples start at 12 and take 8 bytes each, so 10 of them need 92 bytes.
  if (first + samples * sampleBytes > run.size()) return false;
  const size_t sizeAt = first + BytesOf(flags & HasDuration);
  for (uint64_t sample = 0; sample < samples && flags & HasSize; ++sample)
    if (const uint64_t size = NumberAt(run, sizeAt + sample * sampleBytes); !size || size > mostBytes) return false;
  return true;
}

} // namespace

// The names are searched as text, without following the boxes. For a name at 100 the number is at
// 108, and the index must reach 112.
Mp4Fragments::Mp4Fragments(Bytes index) {
  constexpr std::string_view Defaults = "trex"; // of each track that may have fragments
  const std::string_view text = AsText(index);
  for (size_t at = 0; (at = text.find(Defaults, at)) != text.npos; at += Defaults.size())
    if (const size_t number = at + Defaults.size() + FlagBytes; number + NumberBytes <= index.size())
      tracks.push_back(NumberAt(index, number));
}

// Only the first box has to be of the given type. An empty row is sound only if none was asked
// for.
bool Mp4Fragments::AreSound(Bytes boxes, std::string_view first, uint64_t mostBytes) const {
  const bool isInTrack = first == "tfhd";
  for (; !boxes.empty(); first = {}) {
    const std::optional<mp4::Box> box = mp4::ParseBox(boxes, boxes.size());
    if (!box || box->size > boxes.size() || (!first.empty() && box->type != first)) return false;
    // This also keeps the recursion to one level.
    if (isInTrack && box->type == "traf") return false;
    if (!IsSound(box->type, boxes.subspan(box->headerBytes, box->size - box->headerBytes), mostBytes)) return false;
    boxes = boxes.subspan(box->size);
  }
  return first.empty();
}

bool Mp4Fragments::IsSound(std::string_view type, Bytes content, uint64_t mostBytes) const {
  constexpr uint64_t HasPosition = 1, OtherDefaults = 0x3A;
  if (type == "traf") return AreSound(content, "tfhd", mostBytes);
  if (type == "trun") return IsSoundRun(content, mostBytes);
  if (type != "tfhd") return true;
  const size_t headBytes = FlagBytes + NumberBytes;
  // Without any announced track, no track fragment passes.
  if (content.size() < headBytes || !std::ranges::count(tracks, NumberAt(content, FlagBytes))) return false;
  const uint64_t flags = NumberAt(content, 0);
  // A position takes 8 bytes and the other fields 4 each: flags 0x3B need 8 + 8 + 16 = 32.
  return headBytes + 2 * BytesOf(flags & HasPosition) + BytesOf(flags & OtherDefaults) <= content.size();
}

} // namespace orva::repair
