// Reads the top-level boxes of an MP4 or QuickTime file.
#pragma once

#include "platform/input_file.h"

#include <optional>

namespace orva::mp4 {

struct Box {
  std::string type;
  uint64_t start = 0, headerBytes = 0, size = 0; // the size includes the header, and may be more than there is

  uint64_t Content() const { return start + headerBytes; }
  uint64_t End() const { return start + size; }
};

// Reads a box from its first bytes. One that states no size has all that is `available`. Returns nothing for what is no
// box.
std::optional<Box> ParseBox(std::span<const uint8_t> head, uint64_t available);

// Reads the box that begins there in a file, of which only Size and Read are used. Returns nothing at its end, too.
template <class File>
std::optional<Box> ReadBox(const File& file, uint64_t position) {
  const uint64_t size = file.Size();
  if (position >= size) return std::nullopt;
  uint8_t head[16];
  std::optional<Box> box = ParseBox({head, file.Read(position, head)}, size - position);
  if (box) box->start = position;
  return box;
}

struct Layout {
  std::optional<Box> index, media; // the first "moov" and the first "mdat"
  bool hasFragments = false;
  bool isWhole = false; // complete boxes fill the file
};
Layout ReadLayout(const platform::InputFile& file);

} // namespace orva::mp4
