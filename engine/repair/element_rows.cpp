#include "engine/repair/element_rows.h"

#include "companions/bytes.h"

extern "C" {
#include <libavutil/intreadwrite.h>
}

#include <algorithm>
#include <bit>
#include <cctype>

namespace orva::repair {
namespace {

using Bytes = std::span<const uint8_t>;

constexpr size_t HeadBytes = 16;

// Each of these returns how far it is from an element to the next one, or to the first of those that it holds. Where no
// element begins, that is 0.

uint64_t StepInAvi(Bytes head) {
  constexpr std::string_view Lists[] = {"movi", "rec "};
  const std::string_view name = AsText(head.first(4)), kind = AsText(head.subspan(8, 4));
  if (name == "RIFF" || (name == "LIST" && std::ranges::count(Lists, kind))) return 12;
  const auto begins = [&](int (*isOfKind)(int)) { return isOfKind(head[0]) && isOfKind(head[1]); };
  const bool isMedia = begins(std::isdigit) && std::isgraph(head[2]) && std::isgraph(head[3]); // "00dc"
  return isMedia || begins(std::isalpha) ? uint64_t(8) + AV_RL32(&head[4]) : 0;
}

uint64_t StepInFlv(Bytes head) {
  constexpr std::string_view Kinds = "\x08\x09\x12"; // audio, video, script
  if (AsText(head).starts_with("FLV")) return uint64_t(4) + AV_RB32(&head[5]);
  const bool isTag = Kinds.find(char(head[0] & 31)) != Kinds.npos && !AV_RB24(&head[8]);
  return isTag ? 11 + AV_RB24(&head[1]) + 4 : 0;
}

constexpr std::string_view Cluster = "\x1F\x43\xB6\x75"; // of Matroska

uint64_t StepInMatroska(Bytes head) {
  constexpr std::string_view Segment = "\x18\x53\x80\x67", LargeOnes = "\xA3\xA0\xEC"; // blocks and free places
  constexpr uint64_t LargestOther = 1024;
  const size_t nameBytes = size_t(std::countl_zero(head[0])) + 1;
  const size_t sizeBytes = nameBytes <= 4 ? size_t(std::countl_zero(head[nameBytes])) + 1 : 9;
  if (sizeBytes > 8) return 0;
  const std::string_view name = AsText(head.first(nameBytes));
  const uint64_t headBytes = nameBytes + sizeBytes,
                 size = ReadBigEndian<uint64_t>(head.subspan(nameBytes, sizeBytes)) & ((1ull << 7 * sizeBytes) - 1);
  if (name == Segment || name == Cluster) return headBytes;
  const bool isKnown = nameBytes == 4 || LargeOnes.find(name) != LargeOnes.npos;
  return isKnown || size <= LargestOther ? headBytes + size : 0;
}

struct Format {
  std::string_view name, mark; // the latter: of elements with which it goes on behind a break
  uint64_t (*step)(Bytes head);
  uint64_t padding = 0; // at most, behind an element
};
constexpr Format Formats[] = {
    {"avi", "00", StepInAvi, 1}, {"flv", "", StepInFlv}, {"matroska", Cluster, StepInMatroska}};

} // namespace

std::vector<uint64_t> FindBreaks(const source::FileBytes& bytes, std::string_view formatName) {
  const auto format = std::ranges::find(Formats, formatName, &Format::name);
  if (format == std::end(Formats)) return {};
  uint8_t window[4096] = {};
  bytes.Read(0, window);
  std::vector<uint64_t> breaks;
  const uint64_t size = bytes.Size();
  for (uint64_t position = 0, end = 0, windowStart = 0; position + HeadBytes <= size;) { // the end of the last element
    if (position + HeadBytes > windowStart + sizeof window) bytes.Read(windowStart = position, window);
    const Bytes head = Bytes(window).subspan(position - windowStart, HeadBytes);
    const bool mayBegin = position <= end + format->padding || AsText(head).starts_with(format->mark);
    const uint64_t length = mayBegin ? format->step(head) : 0;
    if (!length || length > size - position) {
      ++position;
      continue;
    }
    if (position > end + format->padding) breaks.insert(breaks.end(), {end, position});
    end = position += length;
  }
  return breaks;
}

} // namespace orva::repair
