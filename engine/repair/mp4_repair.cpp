#include "engine/repair/mp4_repair.h"

#include "companions/bytes.h"

#include <algorithm>

namespace orva::repair {
namespace {

constexpr size_t HeadBytes = 16;

// The index of a film or of a fragment begins with a header that has a name, too.
std::optional<uint64_t> FindIndex(const source::FileBytes& bytes, uint64_t position) {
  constexpr size_t NameAt = 4, NextNameAt = 12;
  std::vector<uint8_t> block(1 << 20);
  for (size_t count; (count = bytes.Read(position, block)) >= HeadBytes; position += count - HeadBytes + 1) {
    const std::string_view text = AsText(Bytes(block).first(count));
    for (size_t at = text.find("moo", NameAt); at <= count - HeadBytes + NameAt; at = text.find("moo", at + 1)) {
      const std::string_view name = text.substr(at, 4), next = text.substr(at - NameAt + NextNameAt, 4);
      if ((name == "moov" && next == "mvhd") || (name == "moof" && next == "mfhd")) return position + at - NameAt;
    }
  }
  return std::nullopt;
}

// Only the first sectors of such a file may be lost.
bool MayBeMp4(const source::FileBytes& bytes) {
  uint8_t head[HeadBytes] = {};
  bytes.Read(0, head);
  return mp4::ReadBox(bytes, 0) || std::ranges::count(head, 0) == HeadBytes;
}

} // namespace

Mp4Boxes FindMp4Boxes(const source::FileBytes& bytes) {
  Mp4Boxes boxes;
  const uint64_t size = bytes.Size();
  bool awaitsMedia = false; // of a fragment
  for (uint64_t position = 0; position < size && MayBeMp4(bytes);) {
    std::optional<mp4::Box> box = mp4::ReadBox(bytes, position);
    const bool isCut = box && box->End() > size;
    const bool isBroken = box && (box->type == "moov" || box->type == "moof") && !mp4::IsFilled(bytes, *box);
    // A wrong size is overwritten, but an index stays as it is: what is broken then begins behind it. Only the index of
    // a fragment that can't be read may hide others.
    const bool stays = box && (box->type == "moov" || (box->type == "moof" && !isBroken));
    if (!box || isCut || (!stays && box->End() < size && !mp4::ReadBox(bytes, box->End()))) {
      const std::optional<uint64_t> index = FindIndex(bytes, position + 1);
      // Cameras and tools put other data behind the last box.
      if (isCut && box->type == "mdat") boxes.isWhole = false;
      if (index && *index - position >= HeadBytes) {
        const uint64_t length = *index - position;
        const std::string media =
            length <= UINT32_MAX ? BigEndian(length, 4) + "mdat" : BigEndian(1, 4) + "mdat" + BigEndian(length, 8);
        boxes.patches.push_back({position, {media.begin(), media.end()}});
        boxes.isWhole = false;
        box = mp4::Box{"mdat", position, media.size(), length};
      }
    }
    if (!box) break;
    if (box->type == "moov" && !boxes.index) boxes.index = box;
    if (box->type == "mdat" && !boxes.media) boxes.media = box;
    if (box->type == "moof" || box->type == "mdat") awaitsMedia = box->type == "moof";
    boxes.isWhole &= !isBroken;
    if (isBroken && box->type == "moof") boxes.patches.push_back(source::ToPadding(*box));
    position = box->End();
  }
  boxes.isWhole &= !awaitsMedia;
  return boxes;
}

} // namespace orva::repair
