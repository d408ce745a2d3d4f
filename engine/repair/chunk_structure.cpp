// FLV and AVI files are rows of chunks. What AVI puts into lists is entered, so that all chunks with media form one
// row.
#include "companions/bytes.h"
#include "engine/repair/avi_indexes.h"
#include "engine/repair/structure.h"

extern "C" {
#include <libavutil/intreadwrite.h>
}

#include <algorithm>

namespace orva::repair {
namespace {

using source::FileBytes;
using source::Patch;

struct Chunk {
  uint64_t start = 0, content = 0, end = 0;
};

class ChunkRow {
 public:
  explicit ChunkRow(const FileBytes& bytes) : fileSize(bytes.Size()), window(bytes), bytes(bytes) {}
  virtual ~ChunkRow() = default;

  virtual uint64_t Start() = 0; // 0: it is another container
  virtual uint64_t End() { return fileSize; }
  virtual std::optional<Chunk> At(uint64_t start) = 0;
  virtual std::optional<Chunk> UnknownAt(uint64_t) { return std::nullopt; } // of a kind that only its writer knows
  virtual bool LacksChunks(uint64_t) { return false; } // From here on the file has no more, though it should.
  virtual void Pass(const Chunk&) {}                   // Each chunk of the row comes here once, in their order.
  // These return a patch for the damage up to `end`: behind the last chunk, or inside it.
  virtual Patch Cover(uint64_t start, uint64_t end) const = 0;
  virtual Patch Shorten(const Chunk& chunk, uint64_t end) const = 0;

  std::vector<Patch> Mend();

 protected:
  const uint8_t* Read(uint64_t position, size_t bytes) {
    const Bytes read = window.From(position, bytes);
    return read.size() < bytes ? nullptr : read.data();
  }

  const uint64_t fileSize;
  FileWindow window;

 private:
  std::optional<Chunk> FindNext(uint64_t start);

  const FileBytes& bytes;
};

// Returns the first chunk from here on that others follow.
std::optional<Chunk> ChunkRow::FindNext(uint64_t start) {
  constexpr int EnoughToTell = 3;
  for (; start < fileSize; ++start) {
    const std::optional<Chunk> first = At(start);
    std::optional<Chunk> last = first;
    for (int count = 1; last && count < EnoughToTell && last->end < fileSize; ++count) last = At(last->end);
    if (last) return first;
  }
  return std::nullopt;
}

std::vector<Patch> ChunkRow::Mend() {
  std::vector<Patch> patches;
  Chunk last = {.content = Start(), .end = Start()};
  for (const uint64_t end = End(); last.end && last.end < end;) {
    std::optional<Chunk> chunk = At(last.end);
    if (!chunk) chunk = UnknownAt(last.end);
    if (!chunk) {
      if (!(chunk = FindNext(last.content))) { // the file was cut off here
        if (LacksChunks(last.end)) patches.push_back({last.end, fileSize});
        break;
      }
      if (const std::optional<Patch> repeat = FindRepeat(bytes, chunk->start)) {
        patches.push_back(*repeat);
        if (!(chunk = FindNext(repeat->end))) break;
      } else {
        patches.push_back(chunk->start < last.end ? Shorten(last, chunk->start) : Cover(last.end, chunk->start));
      }
    }
    last = *chunk;
    Pass(last);
  }
  return InOrder(std::move(patches));
}

// A chunk of FLV has its size before and behind it.
class FlvRow final : public ChunkRow {
 public:
  using ChunkRow::ChunkRow;

  uint64_t Start() override {
    constexpr size_t HeaderBytes = 9;
    const uint8_t* const head = Read(0, HeaderBytes);
    return head && head[0] == 'F' && head[1] == 'L' && head[2] == 'V' ? AV_RB32(head + 5) + SizeBytes : 0;
  }
  std::optional<Chunk> At(uint64_t start) override {
    constexpr uint8_t Audio = 8, Video = 9, Script = 18, Encrypted = 0x20;
    const uint8_t* const head = Read(start, HeadBytes);
    if (!head) return std::nullopt;
    const uint8_t type = head[0] & ~Encrypted;
    const uint32_t bytes = AV_RB24(head + 1);
    if ((type != Audio && type != Video && type != Script) || AV_RB24(head + 8)) return std::nullopt;
    const uint8_t* const tail = Read(start + HeadBytes + bytes, SizeBytes);
    if (!tail || AV_RB32(tail) != HeadBytes + bytes) return std::nullopt;
    return Chunk{start, start + HeadBytes, start + HeadBytes + bytes + SizeBytes};
  }
  // A writer that was stopped may not have got to the size behind the last chunk, which is whole all the same.
  bool LacksChunks(uint64_t start) override {
    const uint8_t* const head = Read(start, HeadBytes);
    const uint64_t end = head ? start + HeadBytes + AV_RB24(head + 1) : fileSize;
    return end > fileSize || fileSize - end >= SizeBytes;
  }
  Patch Cover(uint64_t start, uint64_t end) const override {
    constexpr char Unused = 15;
    constexpr uint64_t MostBytes = 0xFFFFFF; // What is more is left out.
    const uint64_t bytes = std::min(std::max(end - start, HeadBytes + SizeBytes) - HeadBytes - SizeBytes, MostBytes);
    const std::string text = Unused + BigEndian(bytes, 3) + std::string(HeadBytes - 4 + bytes, '\0') +
                             BigEndian(HeadBytes + bytes, SizeBytes);
    return {start, end, {text.begin(), text.end()}};
  }
  Patch Shorten(const Chunk& chunk, uint64_t end) const override { return Cover(chunk.start, end); }

 private:
  static constexpr uint64_t HeadBytes = 11, SizeBytes = 4;
};

constexpr size_t ChunkHeadBytes = 8; // of RIFF: AVI and WAV

bool HasName(const uint8_t* chunk) {
  return std::all_of(chunk, chunk + 4, [](uint8_t letter) { return letter >= ' ' && letter <= '~'; });
}

class AviRow final : public ChunkRow {
 public:
  using ChunkRow::ChunkRow;

  std::vector<Patch> HideFalseIndexes() { return indexes.HideFalseOnes(window); }

  uint64_t Start() override {
    constexpr size_t HeaderBytes = 12;
    const uint8_t* const head = Read(0, HeaderBytes);
    return head && AV_RL32(head) == FourCc("RIFF") && AV_RL32(head + 8) == FourCc("AVI ") ? HeaderBytes : 0;
  }
  // Some writers fill the last sector with whatever their buffer holds.
  uint64_t End() override {
    constexpr uint64_t SectorBytes = 512;
    const uint64_t stated = StatedEnd();
    return stated <= fileSize && fileSize - stated < SectorBytes ? stated : fileSize;
  }
  std::optional<Chunk> At(uint64_t start) override {
    const uint8_t* const head = Read(start, HeadBytes);
    if (!head) return std::nullopt;
    const uint32_t name = AV_RL32(head), bytes = AV_RL32(head + 4);
    const uint8_t* const type = name == FourCc("LIST") || name == FourCc("RIFF") ? Read(start, HeadBytes + 4) : nullptr;
    const uint32_t list = type ? AV_RL32(type + HeadBytes) : 0;
    if (list == FourCc("movi") || list == FourCc("rec ") || list == FourCc("AVIX"))
      return Chunk{start, start + HeadBytes + 4, start + HeadBytes + 4};
    const bool isKnown = list || IsMedia(name) || std::ranges::count(Others, name);
    return isKnown ? WholeChunk(start, bytes) : std::nullopt;
  }
  // It leads to a chunk that is known, or to the end of the file.
  std::optional<Chunk> UnknownAt(uint64_t start) override {
    constexpr int MostInARow = 8;
    std::optional<Chunk> first;
    for (int count = 0; count < MostInARow; ++count) {
      const uint8_t* const head = Read(start, HeadBytes);
      const std::optional<Chunk> chunk = head && HasName(head) ? WholeChunk(start, AV_RL32(head + 4)) : std::nullopt;
      if (!chunk) break;
      if (!first) first = chunk;
      start = chunk->end;
      if (start >= fileSize || At(start)) return first;
    }
    return std::nullopt;
  }
  bool LacksChunks(uint64_t start) override {
    const uint64_t end = StatedEnd();
    return start + HeadBytes <= end && end <= fileSize;
  }
  void Pass(const Chunk& chunk) override {
    const uint8_t* const head = Read(chunk.start, HeadBytes);
    if (!head) return;
    const uint32_t name = AV_RL32(head);
    if (name == FourCc("idx1") || IsMedia(name)) indexes.Pass(chunk.start, name, AV_RL32(head + 4));
  }
  Patch Cover(uint64_t start, uint64_t end) const override {
    const uint64_t bytes = std::max(end - start, HeadBytes) - HeadBytes;
    const std::string text = "JUNK" + LittleEndian(bytes);
    return {start, end, {text.begin(), text.end()}, bytes + bytes % 2};
  }
  // The frame keeps its place, from which its time follows, and a decoder notices the damage.
  Patch Shorten(const Chunk& chunk, uint64_t end) const override {
    const std::string text = LittleEndian(end - chunk.content);
    return {chunk.start + 4, chunk.content, {text.begin(), text.end()}};
  }

 private:
  static constexpr uint64_t HeadBytes = ChunkHeadBytes;
  static constexpr uint32_t Others[] = {FourCc("JUNK"), FourCc("idx1")};

  AviIndexes indexes;

  uint64_t StatedEnd() {
    uint64_t end = 0;
    for (const uint8_t* head; (head = Read(end, HeadBytes)) && AV_RL32(head) == FourCc("RIFF");)
      end += HeadBytes + AV_RL32(head + 4);
    return end;
  }
  std::optional<Chunk> WholeChunk(uint64_t start, uint32_t bytes) const {
    const Chunk chunk = {start, start + HeadBytes, start + HeadBytes + bytes + bytes % 2};
    return chunk.end <= fileSize + 1 ? std::optional(chunk) : std::nullopt;
  }
  static std::string LittleEndian(uint64_t number) {
    const std::string text = BigEndian(number, 4);
    return {text.rbegin(), text.rend()};
  }
  // The names begin with the number of the stream, those of indexes end with it.
  static bool IsMedia(uint32_t name) {
    const auto isDigit = [](uint32_t letter) { return letter >= '0' && letter <= '9'; };
    constexpr std::string_view Kinds[] = {"dc", "db", "wb", "tx", "pc", "__"}; // the last: DV with its audio
    const char kind[] = {char(name >> 16), char(name >> 24)};
    if (isDigit(name & 0xFF) && isDigit(name >> 8 & 0xFF)) return std::ranges::count(Kinds, std::string_view(kind, 2));
    return (name & 0xFFFF) == ('i' | 'x' << 8) && isDigit(name >> 16 & 0xFF);
  }
};

} // namespace

std::vector<Patch> MendFlv(const FileBytes& bytes) { return FlvRow(bytes).Mend(); }
std::vector<Patch> MendAvi(const FileBytes& bytes) {
  AviRow row(bytes);
  std::vector<Patch> patches = row.Mend();
  std::ranges::move(row.HideFalseIndexes(), std::back_inserter(patches));
  return InOrder(std::move(patches));
}

// Recorders write the size of the audio now and then, and a power cut leaves an old one. What follows then is no chunk.
std::vector<Patch> MendWav(const FileBytes& bytes) {
  constexpr uint32_t UpToTheEnd = UINT32_MAX;
  FileWindow window(bytes);
  const auto read = [&](uint64_t position) {
    const Bytes head = window.From(position, ChunkHeadBytes + 4);
    return head.size() < ChunkHeadBytes + 4 ? nullptr : head.data();
  };
  const uint8_t* head = read(0);
  if (!head || AV_RL32(head) != FourCc("RIFF") || AV_RL32(head + ChunkHeadBytes) != FourCc("WAVE")) return {};
  for (uint64_t start = ChunkHeadBytes + 4; (head = read(start));) {
    const uint32_t name = AV_RL32(head), size = AV_RL32(head + 4);
    const uint64_t end = start + ChunkHeadBytes + size + size % 2;
    if (name != FourCc("data")) {
      start = end;
      continue;
    }
    const uint8_t* const next = size && size != UpToTheEnd ? read(end) : nullptr;
    constexpr uint64_t MostNotes = 4096; // that some writers leave behind the audio, as for MP3
    const bool isFollowed = !next || bytes.Size() - end < MostNotes ||
                            (HasName(next) && end + ChunkHeadBytes + AV_RL32(next + 4) <= bytes.Size()) ||
                            end + window.CountZeros(end) >= bytes.Size();
    return isFollowed ? std::vector<Patch>()
                      : std::vector<Patch>{{start + 4, start + 8, std::vector<uint8_t>(4, 0xFF)}};
  }
  return {};
}

} // namespace orva::repair
