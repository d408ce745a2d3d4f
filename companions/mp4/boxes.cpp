/*
 * Walks the top-level boxes of an MP4 file by their heads alone, to find the first index and media
 * data and to tell whether the file is complete.
 */
#include "companions/mp4/boxes.h"

#include "companions/bytes.h"

#include <algorithm>

namespace orva::mp4 {

std::optional<Box> ParseBox(std::span<const uint8_t> head, uint64_t available) {
  constexpr uint64_t ToTheEnd = 0, LongSizeFollows = 1;
  if (head.size() < 8) return std::nullopt;
  Box box = {{&head[4], &head[4] + 4}, 0, 8, ReadBigEndian<uint64_t>(head.first(4))};
  if (box.size == ToTheEnd) {
    // The box reaches to the end of what is available.
    box.size = available;
  } else if (box.size == LongSizeFollows && head.size() >= 16) {
    box.headerBytes = 16;
    box.size = ReadBigEndian<uint64_t>(head.subspan(8, 8));
  }
  const bool isNamed = std::ranges::all_of(box.type, [](char letter) { return uint8_t(letter) >= ' '; });
  // If the size is 1 but fewer than 16 bytes came, it stays 1, which is less than the 8 header
  // bytes, and the box is rejected.
  return isNamed && box.size >= box.headerBytes && box.size <= INT64_MAX ? std::optional(box) : std::nullopt;
}

Layout ReadLayout(const platform::InputFile& file) {
  const uint64_t size = file.Size();
  Layout layout;
  bool awaitsMedia = false; // a fragment's "moof" has come, but not its "mdat"
  uint64_t position = 0;
  while (const std::optional<Box> box = ReadBox(file, position)) {
    position = box->End();
    if (box->type == "moov" && !layout.index) layout.index = box;
    if (box->type == "mdat" && !layout.media) layout.media = box;
    if (box->type == "mdat") awaitsMedia = false;
    if (box->type == "moof") layout.hasFragments = awaitsMedia = true;
  }
  // A box that can't be read ends the walk early, so the position differs from the size.
  layout.isWhole = position == size && !awaitsMedia;
  return layout;
}

} // namespace orva::mp4
