/*
 * Checks the boxes of a fragment for damage without reading its media. The constructor collects
 * the track numbers that the index declares, and later checks look them up. AreIntact walks a row
 * of boxes and hands each to IsIntact, which calls AreIntact again for what is in a "traf", so one
 * failure anywhere makes the whole answer false. Boxes of other types pass as long as they fit.
 */
#include "engine/repair/mp4_fragments.h"

#include "companions/bytes.h"

#include <algorithm>
#include <bit>
#include <functional>

namespace orva::repair {
namespace {

constexpr size_t FlagBytes = 4, NumberBytes = 4;

uint64_t NumberAt(Bytes content, size_t at) { return ReadBigEndian<uint64_t>(content.subspan(at, NumberBytes)); }

// Each bit stands for a number that is there.
size_t BytesOf(uint64_t flags) { return size_t(std::popcount(flags)) * NumberBytes; }

// Of some samples, one after the other. None is larger than what is left of the file. A frame that was dropped may be
// empty, but only a lost sector leaves nothing but zeros.
bool IsIntactRun(Bytes run, uint64_t mostBytes) {
  constexpr uint64_t OfRun = 5, OfSample = 0xF00, HasDuration = 0x100, HasSize = 0x200;
  if (run.size() < FlagBytes + NumberBytes) return false;
  const uint64_t flags = NumberAt(run, 0), samples = NumberAt(run, FlagBytes);
  // With flags 0x301, one number follows the count and each sample has two, so 10 samples need 12
  // + 10 * 8 = 92 bytes.
  const size_t first = FlagBytes + NumberBytes + BytesOf(flags & OfRun), sampleBytes = BytesOf(flags & OfSample);
  if (first + samples * sampleBytes > run.size()) return false;
  // A duration, if there is one, stands before the size.
  const size_t sizeAt = BytesOf(flags & HasDuration);
  for (uint64_t sample = 0; sample < samples && flags & HasSize; ++sample) {
    const Bytes numbers = run.subspan(first + sample * sampleBytes, sampleBytes);
    if (NumberAt(numbers, sizeAt) > mostBytes || std::ranges::none_of(numbers, std::identity())) return false;
  }
  return true;
}

} // namespace

Mp4Fragments::Mp4Fragments(Bytes index) {
  constexpr std::string_view Defaults = "trex"; // of each track that may have fragments
  const std::string_view text = AsText(index);
  for (size_t at = 0; (at = text.find(Defaults, at)) != text.npos; at += Defaults.size())
    if (const size_t number = at + Defaults.size() + FlagBytes; number + NumberBytes <= index.size())
      tracks.push_back(NumberAt(index, number));
  // IsIntact does a binary search in them.
  std::ranges::sort(tracks);
}

bool Mp4Fragments::AreIntact(Bytes boxes, std::string_view first, uint64_t mostBytes) const {
  // This is taken before the loop, which clears `first` after one box.
  const bool isInTrack = first == "tfhd";
  for (; !boxes.empty(); first = {}) {
    const std::optional<mp4::Box> box = mp4::ParseBox(boxes, boxes.size());
    if (!box || box->size > boxes.size() || (!first.empty() && box->type != first)) return false;
    if (isInTrack && box->type == "traf") return false;
    if (!IsIntact(box->type, boxes.subspan(box->headerBytes, box->size - box->headerBytes), mostBytes)) return false;
    boxes = boxes.subspan(box->size);
  }
  // An empty row leaves `first` set, so a missing header counts as damage.
  return first.empty();
}

bool Mp4Fragments::IsIntact(std::string_view type, Bytes content, uint64_t mostBytes) const {
  constexpr uint64_t HasPosition = 1, OtherDefaults = 0x3A;
  if (type == "traf") return AreIntact(content, "tfhd", mostBytes);
  if (type == "trun") return IsIntactRun(content, mostBytes);
  if (type != "tfhd") return true;
  const size_t headBytes = FlagBytes + NumberBytes;
  if (content.size() < headBytes || !std::ranges::binary_search(tracks, NumberAt(content, FlagBytes))) return false;
  const uint64_t flags = NumberAt(content, 0);
  // The position takes 8 bytes, the others 4 each: flags 0x39 need 8 + 8 + 12 = 28.
  return headBytes + 2 * BytesOf(flags & HasPosition) + BytesOf(flags & OtherDefaults) <= content.size();
}

} // namespace orva::repair
