/*
 * Turns the text of an HLS playlist into the list of renditions or segments that the engine loads.
 * ReadMaster and ReadMedia both walk the text with ForEachLine, peel off tags with TakeTag and
 * bound the numbers they read. A value that can't be read becomes a default instead of an error;
 * ReadMedia refuses a text only for its size. ReadMaster resolves its URLs at once, while those of
 * a media playlist stay as written until WithWholeUrls resolves them for one segment.
 */
#include "engine/network/source/hls/playlist.h"

#include "companions/http_client/download.h"
#include "companions/net/encoding.h"
#include "engine/api/network_source.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <map>
#include <set>
#include <utility>

namespace orva::source::hls {
namespace {

constexpr std::string_view Mark = "#EXTM3U";
constexpr std::string_view VariantTag = "#EXT-X-STREAM-INF:";
constexpr double LongestSegment = 86400;
// Keeps sums of a start and a length far from overflow: two such values make at most 2^61.
constexpr uint64_t MostResourceBytes = uint64_t(1) << 60;

// Calls `handle` for each line that isn't empty.
void ForEachLine(std::string_view text, const auto& handle) {
  while (!text.empty()) {
    // The last line may have no line feed. Then find gives npos, which becomes the end of the
    // text.
    const size_t end = std::min(text.find('\n'), text.size());
    if (const std::string_view line = net::Trim(text.substr(0, end)); !line.empty()) handle(line);
    text.remove_prefix(std::min(end + 1, text.size()));
  }
}

// Removes the tag, and returns true, if the line begins with it.
bool TakeTag(std::string_view& line, std::string_view tag) {
  // A line that doesn't match stays untouched, so a chain of calls can try one tag after another.
  if (!line.starts_with(tag)) return false;
  line.remove_prefix(tag.size());
  return true;
}

template <class Number>
Number ReadNumber(std::string_view text, Number fallback = 0) {
  // from_chars leaves this as it is when it fails or the number doesn't fit. It stops at the first
  // character that doesn't belong, so "9.5,title" gives 9.5.
  Number number = fallback;
  std::from_chars(text.data(), text.data() + text.size(), number);
  return number;
}

int64_t ReadSeconds(std::string_view text) {
  const double seconds = ReadNumber<double>(text);
  // from_chars also accepts "inf" and "nan". Converting those, or a number that is too large, to
  // an integer would be undefined.
  return std::isfinite(seconds) ? int64_t(std::clamp(seconds, 0.0, LongestSegment) * double(TicksPerSecond)) : 0;
}

// A list like METHOD=AES-128,URI="key,1.bin". The values come without their quotation marks.
using Attributes = std::map<std::string_view, std::string_view>;
// Names and values are views into the text, which must outlive the map. The first of two equal
// names wins, and operator[] gives an empty value for a name that is absent.
Attributes ReadAttributes(std::string_view text) {
  Attributes attributes;
  while (!text.empty()) {
    const size_t equals = text.find('=');
    if (equals == text.npos) break;
    const std::string_view name = net::Trim(text.substr(0, equals));
    text.remove_prefix(equals + 1);
    const bool isQuoted = text.starts_with('"');
    // With a quotation mark the search begins behind it, at 1. For "key,1.bin" in quotes the
    // closing one is at 10, so the value is the 9 characters from 1 on, comma included.
    const size_t end = std::min(text.find(isQuoted ? '"' : ',', isQuoted), text.size());
    attributes.emplace(name, net::Trim(text.substr(isQuoted, end - isQuoted)));
    // Without another comma this removes everything. If nothing follows the equals sign, size() -
    // 1 wraps to the largest value, and adding 1 gives 0, which removes nothing.
    text.remove_prefix(std::min(text.find(',', end), text.size() - 1) + 1);
  }
  return attributes;
}

// "100@200" are the 100 bytes from place 200 on; without a place they follow the part before.
void ReadRange(std::string_view text, const Resource& before, Resource& out) {
  const size_t at = text.find('@');
  out.length = std::min(ReadNumber<uint64_t>(text), MostResourceBytes);
  // Needs out.url to be set already. After "100@200", a plain "50" of the same URL starts at 300;
  // of another URL it starts at 0.
  const uint64_t next = before.url == out.url ? before.start + before.length : 0;
  out.start = std::min(at == text.npos ? next : ReadNumber<uint64_t>(text.substr(at + 1)), MostResourceBytes);
}

std::shared_ptr<const KeyReference> ReadKey(std::string_view line) {
  Attributes attributes = ReadAttributes(line);
  const std::string_view method = attributes["METHOD"];
  // No key at all: the segments after this line are not encrypted.
  if (method == "NONE") return nullptr;
  KeyReference key = {.url = std::string(attributes["URI"]), .start = std::nullopt};
  const std::string_view format = attributes["KEYFORMAT"];
  key.isSupported = method == "AES-128" && (format.empty() || format == "identity");
  std::string_view digits = attributes["IV"];
  if (digits.starts_with("0x") || digits.starts_with("0X")) {
    // Fills up short numbers with zeros on the left: "0x1F" becomes 30 zeros and "1F", so the last
    // byte is 0x1F. Digits after the 32nd are dropped.
    const std::string padded =
        std::string(32 - std::min<size_t>(digits.size() - 2, 32), '0') + std::string(digits.substr(2, 32));
    key.start.emplace();
    for (size_t byte = 0; byte < key.start->size(); ++byte)
      (*key.start)[byte] = net::ParseNumber<uint8_t>(std::string_view(padded).substr(2 * byte, 2), 16).value_or(0);
  }
  return std::make_shared<const KeyReference>(std::move(key));
}

Resource WithWholeUrls(Resource resource, const std::string& base) {
  resource.url = http_client::ResolveUrl(base, resource.url);
  if (!resource.key) return resource;
  // Other segments share this key, so the change is made to a copy.
  KeyReference key = *resource.key;
  key.url = http_client::ResolveUrl(base, key.url);
  resource.key = std::make_shared<const KeyReference>(std::move(key));
  return resource;
}

} // namespace

Segment MediaPlaylist::WithWholeUrls(int64_t number) const {
  // At doesn't check the number, which must be from first up to, but not including, End().
  Segment segment = At(number);
  segment.media = hls::WithWholeUrls(std::move(segment.media), url);
  if (segment.header) segment.header = std::make_shared<const Resource>(hls::WithWholeUrls(*segment.header, url));
  return segment;
}

std::string_view WithoutByteOrderMark(std::string_view text) {
  constexpr std::string_view ByteOrderMark = "\xEF\xBB\xBF";
  return text.starts_with(ByteOrderMark) ? text.substr(ByteOrderMark.size()) : text;
}

bool IsPlaylist(std::string_view start) { return WithoutByteOrderMark(start).starts_with(Mark); }

bool IsMaster(std::string_view text) { return text.find(VariantTag) != text.npos; }

// Players take the first of a kind. So what the variants have themselves comes before the alternatives to it, and only
// a default comes before that.
std::vector<RenditionInfo> ReadMaster(std::string_view text, const std::string& url, size_t most) {
  // A pass of its own, since a group may be described before the variants that use it. try_emplace
  // keeps the lowest variant number.
  std::map<std::pair<std::string_view, std::string_view>, int> users; // the first variant that refers to each group
  int variants = 0;
  ForEachLine(text, [&](std::string_view line) {
    if (!TakeTag(line, VariantTag)) return;
    Attributes attributes = ReadAttributes(line);
    for (const char* type : {"AUDIO", "VIDEO"}) users.try_emplace({type, attributes[type]}, variants);
    ++variants;
  });

  // The order of these names is the sort order. If variants 0 and 1 share a group with a default
  // and an AUTOSELECT entry, the result is default, variant 0, variant 1, AUTOSELECT.
  enum class Rank { Default, Variant, AutoSelect, Other };
  struct Entry {
    std::pair<Rank, int> place; // the latter is the number of a variant
    int program;
    std::string_view reference;
  };
  std::vector<Entry> entries;
  int variant = -1;
  bool isAwaited = false; // the URL of the variant
  ForEachLine(text, [&](std::string_view line) {
    if (TakeTag(line, "#EXT-X-MEDIA:")) {
      Attributes attributes = ReadAttributes(line);
      const std::string_view type = attributes["TYPE"], reference = attributes["URI"];
      if (reference.empty() || (type != "AUDIO" && type != "VIDEO")) return; // the variants have it, or it is a text
      const auto user = users.find({type, attributes["GROUP-ID"]});
      const Rank rank = user == users.end()                 ? Rank::Other
                        : attributes["DEFAULT"] == "YES"    ? Rank::Default
                        : attributes["AUTOSELECT"] == "YES" ? Rank::AutoSelect
                                                            : Rank::Other;
      // A group that no variant uses gets the number after the last variant, and so comes at the
      // very end.
      entries.push_back({{rank, user == users.end() ? variants : user->second}, AllPrograms, reference});
    } else if (TakeTag(line, VariantTag)) {
      ++variant;
      isAwaited = true;
    } else if (line[0] != '#' && std::exchange(isAwaited, false)) {
      entries.push_back({{Rank::Variant, variant}, variant, line});
    }
  });
  std::ranges::stable_sort(entries, {}, &Entry::place);

  // Compares the references as written. The first in sorted order stays, and repeated ones don't
  // count towards `most`.
  std::set<std::string_view> known; // many lists name a playlist for each of its combinations with others
  std::vector<RenditionInfo> found;
  for (const Entry& entry : entries)
    if (found.size() < most && known.insert(entry.reference).second)
      found.push_back({http_client::ResolveUrl(url, std::string(entry.reference)), entry.program});
  return found;
}

std::optional<MediaPlaylist> ReadMedia(std::string_view text, const std::string& url, size_t mostBytes) {
  MediaPlaylist playlist = {.url = url};
  // An estimate of the memory used: the text, which bounds the URLs, plus the size of each
  // structure made from it.
  size_t bytes = text.size();
  // Carries over from segment to segment: the header, the count of breaks and even the duration
  // hold until a line changes them.
  Segment next;
  std::string_view range;
  std::shared_ptr<const KeyReference> key;
  ForEachLine(text, [&](std::string_view line) {
    if (bytes > mostBytes) return;
    if (TakeTag(line, "#EXTINF:")) {
      next.duration = ReadSeconds(line);
    } else if (TakeTag(line, "#EXT-X-BYTERANGE:")) {
      range = line;
    } else if (TakeTag(line, "#EXT-X-KEY:")) {
      key = ReadKey(line);
      // sizeof doesn't evaluate its operand, so this holds for a null key too.
      bytes += sizeof *key;
    } else if (TakeTag(line, "#EXT-X-MAP:")) {
      Attributes attributes = ReadAttributes(line);
      // The header takes the key in force at this line; a later key line doesn't change it.
      Resource header = {.url = std::string(attributes["URI"]), .key = key};
      if (const std::string_view part = attributes["BYTERANGE"]; !part.empty()) ReadRange(part, {}, header);
      next.header = std::make_shared<const Resource>(std::move(header));
      bytes += sizeof header;
    } else if (TakeTag(line, "#EXT-X-DISCONTINUITY-SEQUENCE:")) {
      next.discontinuity = ReadNumber<uint32_t>(line);
    } else if (line == "#EXT-X-DISCONTINUITY") {
      ++next.discontinuity;
    } else if (line == "#EXT-X-GAP") {
      next.isMissing = true;
    } else if (TakeTag(line, "#EXT-X-TARGETDURATION:")) {
      playlist.targetDuration = ReadSeconds(line);
    } else if (TakeTag(line, "#EXT-X-MEDIA-SEQUENCE:")) {
      // The upper bound leaves room for End() to add the number of segments.
      playlist.first = std::clamp<int64_t>(ReadNumber<int64_t>(line), 0, int64_t(1) << 60);
    } else if (line == "#EXT-X-ENDLIST") {
      playlist.isComplete = true;
    } else if (line[0] != '#') {
      // A new Resource, so a range of the segment before doesn't stay: start and length are 0
      // again, which means all of it.
      next.media = {.url = std::string(line), .key = key};
      if (!range.empty())
        ReadRange(range, playlist.segments.empty() ? Resource() : playlist.segments.back().media, next.media);
      // A copy, because `next` goes on to describe the following segment.
      playlist.segments.push_back(next);
      bytes += sizeof next;
      range = {};
      // Missing segments take up time as well: after 6 and 4 seconds the third starts at 10, even
      // if the second is a gap.
      next.start += next.duration;
      next.isMissing = false;
    }
  });
  // Checked once more, since the last line may have gone over the limit. SegmentFeed reports an
  // empty result for a loaded text as too much data.
  return bytes > mostBytes ? std::nullopt : std::optional(std::move(playlist));
}

} // namespace orva::source::hls
