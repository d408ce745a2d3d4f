/*
 * Takes the size of an image from the session's description, and patches it into the frame header
 * of a JPEG that has a zero there.
 */
#include "engine/network/source/jpeg_size.h"

#include "companions/bytes.h"
#include "companions/net/encoding.h"

#include <algorithm>

namespace orva::source {

// "a=x-dimensions:2592,1944" or "a=framesize:26 2592-1944"
std::optional<JpegSize> FindJpegSize(const SdpMedium& medium) {
  for (const std::string_view each : net::Split(medium.lines, '\n')) {
    const std::string_view line = net::Trim(each);
    if (!line.starts_with("a=x-dimensions:") && !line.starts_with("a=framesize:")) continue;
    // What follows the last colon or space is the size, so "26 2592-1944" leaves "2592-1944".
    const std::string_view size = line.substr(line.find_last_of(": ") + 1);
    const size_t mark = std::min(size.find_first_of(",-"), size.size());
    const auto width = net::ParseNumber<uint16_t>(size.substr(0, mark));
    // Without a mark, the min keeps substr within the text, which would throw beyond its end.
    const auto height = net::ParseNumber<uint16_t>(size.substr(std::min(mark + 1, size.size())));
    if (width && height) return JpegSize{*width, *height};
  }
  return std::nullopt;
}

void WriteMissingSize(std::vector<uint8_t>& image, JpegSize size) {
  // The length is given because the text holds a zero byte, at which it would end otherwise.
  constexpr std::string_view Header("\xFF\xC0\0\x11\x08", 5); // of a baseline image; its height and width follow
  const size_t header = AsText(image).find(Header), place = header + Header.size();
  // Height comes first: 2592 x 1944 becomes 07 98 0A 20.
  const std::string known = BigEndian(size.height, 2) + BigEndian(size.width, 2);
  if (header == std::string_view::npos || place + known.size() > image.size()) return;
  const std::string_view written = AsText(image).substr(place, known.size());
  // One zero side is enough for both to be replaced.
  if (!ReadBigEndian(written.substr(0, 2)) || !ReadBigEndian(written.substr(2)))
    std::ranges::copy(known, image.begin() + ptrdiff_t(place));
}

} // namespace orva::source
