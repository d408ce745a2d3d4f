/*
 * Finds audio and video tags from any byte of a file, by testing offset after offset until the
 * size that a header states is repeated behind its data. HasRisingFlvTags samples this search at
 * places all over the file. FindFlvTagBefore bisects the file with it, which works only as far as
 * times rise with the position.
 */
#include "engine/file/flv_tags.h"

#include "companions/bytes.h"
#include "engine/api/media_types.h"

#include <algorithm>
#include <array>

namespace orva::source {
namespace {

constexpr size_t HeaderBytes = 11;

// A tag begins with its type and the size of its data. The time in milliseconds follows, with its highest byte last,
// and a zero of three bytes. Behind the data stands the size of all this.
std::optional<FlvPlace> ReadTag(const FileBytes& bytes, uint64_t position, std::span<const uint8_t> header) {
  constexpr uint8_t TypeBits = 0x1f, Audio = 8, Video = 9;
  const uint8_t type = header[0] & TypeBits;
  if ((type != Audio && type != Video) || ReadBigEndian(header.subspan(8, 3))) return std::nullopt;
  // With 100 bytes of data, `size` is 111, and the four bytes at position + 111 must say 111 too.
  // Bytes inside of media hardly pass that by chance.
  const uint32_t size = ReadBigEndian(header.subspan(1, 3)) + HeaderBytes;
  std::array<uint8_t, 4> stated = {};
  if (bytes.Read(position + size, stated) < stated.size() || ReadBigEndian(stated) != size) return std::nullopt;
  const uint32_t time = uint32_t(header[7]) << 24 | ReadBigEndian(header.subspan(4, 3));
  return FlvPlace{position, time * TicksPerMillisecond};
}

std::optional<FlvPlace> FindTag(const FileBytes& bytes, uint64_t from, uint64_t end = UINT64_MAX) {
  constexpr uint64_t LargestTag = 16 << 20;
  std::array<uint8_t, 16 << 10> block;
  end = std::min(end, from + LargestTag);
  // Successive blocks overlap by a header, so one that crosses their border is seen whole: a full
  // block of 16384 bytes moves `from` by 16373. `end` is tested once per block, so the tag may lie
  // a little behind it.
  for (size_t size; from < end && (size = bytes.Read(from, block)) > HeaderBytes; from += size - HeaderBytes)
    for (size_t at = 0; at + HeaderBytes < size; ++at)
      if (const auto tag = ReadTag(bytes, from + at, std::span(block).subspan(at, HeaderBytes))) return tag;
  return std::nullopt;
}

} // namespace

bool HasRisingFlvTags(const FileBytes& bytes) {
  constexpr uint64_t Places = 16;
  int64_t last = 0;
  for (uint64_t number = 0; number < Places; ++number) {
    const std::optional<FlvPlace> tag = FindTag(bytes, bytes.Size() / Places * number);
    if (!tag || tag->time < last) return false;
    last = tag->time;
  }
  return FindFlvTagBefore(bytes, INT64_MAX).time >= last;
}

FlvPlace FindFlvTagBefore(const FileBytes& bytes, int64_t time) {
  constexpr uint64_t Closest = 64 << 10;
  FlvPlace before = FindTag(bytes, 0).value_or(FlvPlace());
  // `before` is the first tag or one that isn't later than `time`, so a time before all tags gives
  // the first. A half without a tag is dropped like one that is too late.
  for (uint64_t end = bytes.Size(); end > before.position + Closest;) {
    const uint64_t middle = before.position + (end - before.position) / 2;
    const std::optional<FlvPlace> tag = FindTag(bytes, middle, end);
    if (tag && tag->time <= time)
      before = *tag;
    else
      end = middle;
  }
  return before;
}

} // namespace orva::source
