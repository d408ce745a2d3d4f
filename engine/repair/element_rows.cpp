#include "engine/repair/element_rows.h"

#include "companions/bytes.h"

extern "C" {
#include <libavutil/intreadwrite.h>
}

#include <algorithm>
#include <bit>
#include <cctype>
#include <numeric>

namespace orva::repair {
namespace {

using Bytes = std::span<const uint8_t>;

constexpr size_t HeadBytes = 282; // Those of an Ogg page are the longest.

struct Element {
  uint64_t step = 0;       // to the next one, or to the first of those that it holds; 0: none begins here
  uint64_t mediaBytes = 0; // its size, where it has media and states one
};

Element ReadAvi(Bytes head) {
  constexpr std::string_view Lists[] = {"movi", "rec "};
  const std::string_view name = AsText(head.first(4)), kind = AsText(head.subspan(8, 4));
  if (name == "RIFF" || (name == "LIST" && std::ranges::count(Lists, kind))) return {12};
  const auto begins = [&](int (*isOfKind)(int)) { return isOfKind(head[0]) && isOfKind(head[1]); };
  const bool isMedia = begins(std::isdigit) && std::isgraph(head[2]) && std::isgraph(head[3]); // "00dc"
  return {isMedia || begins(std::isalpha) ? uint64_t(8) + AV_RL32(&head[4]) : 0};
}

// A tag begins with the size of the one before it. Where the power has failed inside that one, it is 0, like all
// behind.
Element ReadFlv(Bytes head) {
  constexpr uint8_t Audio = 8, Video = 9, Script = 18;
  for (const uint32_t before : {0, 4}) // none, or that of a file to which this one is joined
    if (AsText(head.subspan(before)).starts_with("FLV")) return {before + uint64_t(AV_RB32(&head[before + 5]))};
  const uint8_t kind = head[4] & 31;
  const bool isMedia = kind == Audio || kind == Video;
  if ((!isMedia && kind != Script) || AV_RB24(&head[12])) return {0, AV_RB32(&head[0]) ? 0 : UINT64_MAX};
  const uint64_t bytes = 15 + AV_RB24(&head[5]);
  return {bytes, isMedia ? bytes : 0};
}

Element ReadAsf(Bytes head) {
  constexpr std::string_view Header = "\x30\x26\xB2\x75", Data = "\x36\x26\xB2\x75"; // as their names begin
  const uint64_t bytes = AV_RL64(&head[16]);
  if (AsText(head).starts_with(Data)) return {bytes, bytes};
  return {AsText(head).starts_with(Header) ? bytes : 0};
}

constexpr std::string_view Cluster = "\x1F\x43\xB6\x75"; // of Matroska

Element ReadMatroska(Bytes head) {
  constexpr std::string_view Segment = "\x18\x53\x80\x67", LargeOnes = "\xA3\xA0\xEC"; // blocks and free places
  constexpr uint64_t LargestOther = 1024;
  const size_t nameBytes = size_t(std::countl_zero(head[0])) + 1;
  const size_t sizeBytes = nameBytes <= 4 ? size_t(std::countl_zero(head[nameBytes])) + 1 : 9;
  if (sizeBytes > 8) return {};
  const std::string_view name = AsText(head.first(nameBytes));
  const uint64_t headBytes = nameBytes + sizeBytes, unknown = (1ull << 7 * sizeBytes) - 1,
                 size = ReadBigEndian<uint64_t>(head.subspan(nameBytes, sizeBytes)) & unknown;
  if (name == Segment || name == Cluster) return {headBytes, size == unknown ? 0 : headBytes + size};
  const bool isLarge = LargeOnes.find(name) != LargeOnes.npos;
  return {isLarge || nameBytes == 4 || size <= LargestOther ? headBytes + size : 0, isLarge ? headBytes + size : 0};
}

// The head of a page ends with the sizes of its pieces.
Element ReadOgg(Bytes head) {
  if (!AsText(head).starts_with("OggS")) return {};
  const Bytes sizes = head.subspan(27, head[26]);
  const uint64_t bytes = 27 + sizes.size() + std::accumulate(sizes.begin(), sizes.end(), uint64_t());
  return {bytes, bytes};
}

struct Format {
  std::string_view name, mark; // the latter: of elements with which it goes on behind a break
  Element (*read)(Bytes head);
  uint64_t padding = 0; // at most, behind an element
};
constexpr Format Formats[] = {{"avi", "00", ReadAvi, 1},
                              {"flv", "", ReadFlv},
                              {"matroska", Cluster, ReadMatroska},
                              {"ogg", "OggS", ReadOgg},
                              {"asf", "\x30\x26", ReadAsf}};

} // namespace

std::vector<uint64_t> FindBreaks(const source::FileBytes& bytes, std::string_view formatName) {
  const auto format = std::ranges::find(Formats, formatName, &Format::name);
  if (format == std::end(Formats)) return {};
  uint8_t window[4096];
  std::vector<uint64_t> breaks;
  const uint64_t size = bytes.Size();
  bool isCut = false;
  for (uint64_t position = 0, end = 0, windowEnd = 0; position < size;) { // the end of the last element
    if (position + HeadBytes > windowEnd) {
      std::ranges::fill(window, 0);
      bytes.Read(position, window);
      windowEnd = position + sizeof window;
    }
    const Bytes head = Bytes(window).subspan(position + sizeof window - windowEnd, HeadBytes);
    const bool isNext = position <= end + format->padding;
    const bool mayBegin = isNext || (position + HeadBytes <= size && AsText(head).starts_with(format->mark));
    const Element element = mayBegin ? format->read(head) : Element();
    isCut |= isNext && element.mediaBytes > size - position;
    if (!element.step || element.step > size - position) {
      ++position;
      continue;
    }
    if (!isNext) breaks.insert(breaks.end(), {end, position});
    end = position += element.step;
  }
  if (isCut) breaks.push_back(size);
  return breaks;
}

} // namespace orva::repair
