// Reads the top-level boxes of an MP4 or QuickTime file.
#pragma once

#include "platform/input_file.h"

#include <algorithm>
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

// Visits the boxes of an index, "moov" or "moof", down to its tables. Returns false where they don't fill it, as in a
// file that ends there.
template <class File, class Visitor>
bool VisitIndex(const File& file, const Box& index, const Visitor& visit) {
  constexpr std::string_view Parents[] = {"trak", "mdia", "minf", "stbl", "traf"};
  constexpr uint64_t LeastBytes = 8;
  for (uint64_t position = index.Content(); position + LeastBytes <= index.End();) {
    const std::optional<Box> box = ReadBox(file, position);
    if (!box || box->End() > index.End()) return false;
    visit(*box);
    position += std::ranges::count(Parents, box->type) ? box->headerBytes : box->size;
  }
  return index.End() <= file.Size();
}

template <class File>
bool IsFilled(const File& file, const Box& index) {
  return VisitIndex(file, index, [](const Box&) {});
}

// Returns whether the media is encrypted, as that of shops and streaming services is. Without its key it looks like
// noise.
template <class File>
bool IsProtected(const File& file) {
  constexpr uint64_t ToEntries = 8; // version, flags and the count
  std::optional<Box> index = ReadBox(file, 0);
  while (index && index->type != "moov") index = ReadBox(file, index->End());
  bool isProtected = false;
  const auto visit = [&](const Box& box) {
    std::optional<Box> entry = box.type == "stsd" ? ReadBox(file, box.Content() + ToEntries) : std::nullopt;
    for (; entry && entry->start < box.End(); entry = ReadBox(file, entry->End()))
      isProtected |= entry->type == "encv" || entry->type == "enca";
  };
  if (index) VisitIndex(file, *index, visit);
  return isProtected;
}

struct Layout {
  std::optional<Box> index, media; // the first "moov" and the first "mdat"
  bool hasFragments = false;
  bool isWhole = false; // complete boxes fill the file
};
Layout ReadLayout(const platform::InputFile& file);

} // namespace orva::mp4
