/*
 * Copies an MP4 file so that its index, the "moov", lies in front of the media, and corrects the
 * chunk offsets that this shifts. The layout of the source decides which parts are copied and
 * where they land, and from these places the index is rebuilt in memory before any output is
 * created. A fragmented source first has its scattered index joined into one whose offsets still
 * refer to the source, so both kinds then take the same path. The output is the head, the new
 * index and the media, in this order.
 */
#include "companions/mp4/fast_start.h"

#include "companions/bytes.h"
#include "companions/log.h"
#include "companions/mp4/boxes.h"
#include "companions/mp4/fragments.h"
#include "platform/output_file.h"
#include "platform/staged_file.h"

#include <utility>
#include <vector>

namespace orva::mp4 {
namespace {

using Bytes = std::span<const uint8_t>;

// A larger index is refused before memory is set aside for it. Wider offsets at most double one of
// 1 GiB, so its box size still fits into four bytes.
constexpr uint64_t LargestIndex = 1 << 30;
constexpr std::string_view PathToOffsets[] = {"moov", "trak", "mdia", "minf", "stbl"};

// The parts of the source that are copied: the head, behind which the index comes, and the media in its order.
class CopiedParts {
 public:
  struct Part {
    uint64_t start = 0, end = 0, place = 0; // the place doesn't count the index
  };

  // Next hands out places in the order of its calls, so the head comes first and the media follows
  // in file order. With media from 40, an index from 1040 to 1240 and 1300 bytes in all, the parts
  // are 0 to 40 at place 0, 40 to 1040 at place 40 and 1240 to 1300 at place 1040.
  CopiedParts(const platform::InputFile& file, const Layout& layout) {
    if (!layout.hasFragments) {
      head = Next(0, layout.media->start);
      media = {Next(layout.media->start, layout.index->start), Next(layout.index->End(), file.Size())};
      return;
    }
    // A recorder that has lost its connection may begin again in the same file, with another "ftyp".
    for (std::optional<Box> box = ReadBox(file, 0); box; box = ReadBox(file, box->End())) {
      if (box->type == "ftyp" && !bytes) head = Next(box->start, box->End());
      if (box->type == "mdat") media.push_back(Next(box->start, std::min(box->End(), file.Size())));
    }
  }

  const Part& Head() const { return head; }
  const std::vector<Part>& Media() const { return media; }
  uint64_t Bytes() const { return bytes; }
  // Looks for the last part that starts at or before the offset, which needs the media sorted by
  // start. With the parts above and a new index of 200 bytes, offset 100 becomes 300, while 1250
  // stays 1250, since an index was in front of it before, too. An offset in front of the media is
  // kept.
  uint64_t PlaceOf(uint64_t offset, uint64_t indexBytes) const {
    const auto next = std::ranges::upper_bound(media, offset, {}, &Part::start);
    if (next == media.begin()) return offset;
    const Part& part = *std::prev(next);
    return offset - part.start + part.place + indexBytes;
  }

 private:
  Part Next(uint64_t start, uint64_t end) { return {start, end, std::exchange(bytes, bytes + end - start)}; }

  Part head;
  std::vector<Part> media;
  uint64_t bytes = 0;
};

// Builds the index anew, with the offsets that its chunks have once it lies in front of them.
class MovedIndex {
 public:
  MovedIndex(const CopiedParts& parts, Bytes old) : parts(parts), old(old) {}

  // The offsets depend on the size of the index, which depends on whether they fit into 32 bits.
  bool Build() {
    // Repeats until a pass yields the size that it assumed. This ends because isWide can only turn
    // true, and for a given isWide the size is fixed. Four offsets that grow from four to eight
    // bytes add 16 bytes, which shifts the media once more.
    for (size_t assumedSize = old.size();; assumedSize = bytes.size()) {
      const bool wasWide = isWide;
      size = assumedSize;
      bytes.clear();
      if (!CopyBoxes(old, 0)) return false;
      if (bytes.size() == assumedSize && isWide == wasWide) return true;
    }
  }

  std::vector<uint8_t> bytes;

 private:
  void Store(size_t at, uint64_t number, size_t width) {
    for (size_t i = 0; i < width; ++i) bytes[at + i] = uint8_t(number >> 8 * (width - 1 - i));
  }
  void Append(Bytes more) { bytes.insert(bytes.end(), more.begin(), more.end()); }

  bool CopyBoxes(Bytes rest, size_t depth) {
    while (const std::optional<Box> box = ParseBox(rest, rest.size())) {
      if (box->size > rest.size() ||
          !CopyBox(*box, rest.subspan(box->headerBytes, box->size - box->headerBytes), depth))
        return false;
      rest = rest.subspan(box->size);
    }
    return rest.size() < 8; // QuickTime may end a list with four zeros
  }

  bool CopyBox(const Box& box, Bytes content, size_t depth) {
    if (box.type == "cmov" || box.type == "saio") return false; // compressed, encrypted: offsets out of reach
    // The depth counts the parents passed on the path, so tables are rewritten only inside "stbl",
    // at depth 5. Once one offset is too large, all "stco" tables become "co64".
    const bool isTable = depth == std::size(PathToOffsets) && (box.type == "stco" || box.type == "co64");
    const std::string type = isTable && isWide ? "co64" : box.type;
    const size_t start = bytes.size();
    // Leaves room for the size, which is known only after the content has been copied.
    bytes.resize(start + 4);
    bytes.insert(bytes.end(), type.begin(), type.end());
    if (isTable) {
      if (!CopyOffsets(content, box.type == "co64" ? 8 : 4, type == "co64" ? 8 : 4)) return false;
    } else if (depth < std::size(PathToOffsets) && box.type == PathToOffsets[depth]) {
      if (!CopyBoxes(content, depth + 1)) return false;
    } else {
      Append(content);
    }
    Store(start, bytes.size() - start, 4);
    return true;
  }

  bool CopyOffsets(Bytes table, size_t oldWidth, size_t width) {
    constexpr size_t HeadBytes = 8; // version, flags and the count
    if (table.size() < HeadBytes) return false;
    const uint64_t count = ReadBigEndian<uint64_t>(table.subspan(4, 4));
    if (count > (table.size() - HeadBytes) / oldWidth) return false;
    Append(table.first(HeadBytes));
    for (uint64_t i = 0; i < count; ++i) {
      uint64_t offset = ReadBigEndian<uint64_t>(table.subspan(HeadBytes + i * oldWidth, oldWidth));
      offset = parts.PlaceOf(offset, size);
      // The number is cut off in this pass, but the change of isWide makes Build start another.
      if (offset > UINT32_MAX && width == 4) isWide = true;
      bytes.resize(bytes.size() + width);
      Store(bytes.size() - width, offset, width);
    }
    return true;
  }

  const CopiedParts& parts;
  const Bytes old;
  size_t size = 0;
  bool isWide = false;
};

bool WriteCopy(const platform::InputFile& in, const CopiedParts& parts, Bytes index, platform::OutputFile& out,
               const std::function<void(double)>& report) {
  const uint64_t size = parts.Bytes() + index.size();
  std::vector<uint8_t> buffer(1 << 20);
  uint64_t written = 0;
  const auto write = [&](Bytes bytes) {
    report(double(written) / double(size));
    return out.Write(std::exchange(written, written + bytes.size()), bytes);
  };
  const auto copy = [&](const CopiedParts::Part& part) {
    for (uint64_t from = part.start; from < part.end; from += buffer.size()) {
      const std::span block = std::span(buffer).first(std::min<uint64_t>(buffer.size(), part.end - from));
      if (in.Read(from, block) != block.size() || !write(block)) return false;
    }
    return true;
  };
  out.SyncWhileWriting();
  // The order must match the places given out by CopiedParts, with the index right behind the
  // head. The first failure ends the chain.
  return out.Reserve(size) && copy(parts.Head()) && write(index) && std::ranges::all_of(parts.Media(), copy) &&
         out.Close();
}

bool HasIndexInFront(const Layout& layout) {
  return layout.index && !layout.hasFragments && (!layout.media || layout.index->start < layout.media->start);
}

bool Refuse(const std::string& name, const char* reason) {
  CompanionLog("Fast start: %s: %s", name.c_str(), reason);
  return false;
}

} // namespace

bool QvMP4IsBoxMoved(const std::string& source) {
  platform::InputFile file;
  return file.Open(source) && HasIndexInFront(ReadLayout(file));
}

bool QvMP4MoveBox(const std::string& source, const std::string& output, const std::function<void(double)>& report) {
  platform::InputFile in;
  if (!in.Open(source)) return Refuse(source, "no file that can be read");
  const Layout layout = ReadLayout(in);
  if (!layout.index || !layout.media || layout.index->End() > in.Size() || layout.index->size > LargestIndex ||
      HasIndexInFront(layout))
    return Refuse(source, "no MP4 file with its index behind its media");
  std::string old(layout.index->size, 0);
  const bool isRead = in.Read(layout.index->start, {reinterpret_cast<uint8_t*>(old.data()), old.size()}) == old.size();
  // The joined index holds positions in the source, as a plain one does, so MovedIndex can treat
  // both alike. It is empty if joining failed.
  if (isRead && layout.hasFragments) old = JoinFragments(in, old);
  const CopiedParts parts(in, layout);
  // The new index keeps a view of these bytes and a reference to the parts, so neither may change
  // from here on.
  MovedIndex index(parts, AsBytes(old));
  if (!isRead || old.empty() || !index.Build()) return Refuse(source, "its index can't be moved");

  platform::StagedFile staged;
  platform::OutputFile out;
  if (staged.Create(output) && out.Open(staged.Path()) && WriteCopy(in, parts, index.bytes, out, report) &&
      staged.Commit())
    return true;
  return Refuse(output, "the file could not be written");
}

} // namespace orva::mp4
