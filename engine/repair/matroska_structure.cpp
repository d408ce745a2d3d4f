#include "companions/bytes.h"
#include "engine/repair/salvage.h"
#include "engine/repair/structure.h"

#include <algorithm>
#include <bit>
#include <map>

namespace orva::repair {
namespace {

using source::FileBytes;
using source::Patch;

enum ElementId : uint32_t {
  Header = 0x1A45DFA3,
  Segment = 0x18538067,
  Cluster = 0x1F43B675,
  ClusterTime = 0xE7,
  SimpleBlock = 0xA3,
  BlockGroup = 0xA0,
  Void = 0xEC
};

// These are the elements of a file down to the blocks. Those that contain others are entered, so that all form one row.
enum class Kind { Entered, Small, Block, Group, Other };
constexpr std::pair<uint32_t, Kind> kinds[] = {
    {Segment, Kind::Entered},   {Cluster, Kind::Entered},  {ClusterTime, Kind::Small}, {0xA7, Kind::Small}, // Position
    {0xAB, Kind::Small},                                                                                    // PrevSize
    {0xBF, Kind::Small},                                                                                    // CRC-32
    {SimpleBlock, Kind::Block}, {BlockGroup, Kind::Group}, {Void, Kind::Other},        {Header, Kind::Other},
    {0x114D9B74, Kind::Other}, // SeekHead
    {0x1549A966, Kind::Other}, // Info
    {0x1654AE6B, Kind::Other}, // Tracks
    {0x1C53BB6B, Kind::Other}, // Cues
    {0x1941A469, Kind::Other}, // Attachments
    {0x1043A770, Kind::Other}, // Chapters
    {0x1254C367, Kind::Other}, // Tags
};

constexpr int64_t FarthestBack = 500; // ms that a block may be shown before an earlier one

// Those of the upper levels have long names.
bool EndsCluster(uint32_t id) { return id > 0xFFFFFF; }

struct Element {
  uint32_t id = 0;
  uint64_t start = 0, sizeAt = 0, content = 0, end = 0;
  bool isEntered = false, hasSize = true;
  uint64_t track = 0; // of a block, like the next one
  int16_t time = 0;   // since that of its cluster

  uint64_t Next() const { return isEntered ? content : end; }
};

struct Number {
  uint64_t value = 0;
  size_t bytes = 0; // 0: there is none
  bool isUnknown = false;
};

Number ReadNumber(Bytes head) {
  if (head.empty() || !head[0]) return {};
  const size_t bytes = size_t(std::countl_zero(head[0])) + 1;
  if (head.size() < bytes) return {};
  const uint64_t most = (uint64_t(1) << 7 * bytes) - 1, value = ReadBigEndian<uint64_t>(head.first(bytes)) & most;
  return {value, bytes, value == most};
}

// A block begins with its track, its time and flags, of which some are always 0.
bool ReadBlock(Bytes head, Element& element) {
  constexpr uint8_t ReservedFlags = 0x70;
  const Number track = ReadNumber(head);
  if (!track.bytes || !track.value || head.size() < track.bytes + 3) return false;
  const Bytes rest = head.subspan(track.bytes);
  if (rest[2] & ReservedFlags) return false;
  element.track = track.value;
  element.time = int16_t(rest[0] << 8 | rest[1]);
  return true;
}

bool ReadGroup(Bytes head, Element& element) {
  constexpr uint8_t Block = 0xA1;
  if (head.empty() || head[0] != Block) return !head.empty();
  const Number size = ReadNumber(head.subspan(1));
  return size.bytes && ReadBlock(head.subspan(1 + size.bytes), element);
}

class ElementReader {
 public:
  explicit ElementReader(const FileBytes& bytes) : fileSize(bytes.Size()), window(bytes) {}

  std::optional<Element> At(uint64_t start);
  // Readers skip what they don't know. It leads to an element that is known, or to the end of the file. A block whose
  // name is damaged does, too.
  std::optional<Element> UnknownAt(uint64_t start);
  std::optional<Element> FollowedAt(uint64_t start); // by others
  // Returns the first element from here on that others follow.
  std::optional<Element> FindNext(uint64_t start);
  uint64_t NumberIn(const Element& element) {
    return ReadBigEndian<uint64_t>(Read(element.content, element.end - element.content));
  }

  const uint64_t fileSize;

 private:
  // Returns less at the end of the file, and where the disk can't be read.
  Bytes Read(uint64_t start, size_t bytes) {
    const Bytes found = window.From(start, bytes);
    return found.first(std::min(bytes, found.size()));
  }

  FileWindow window;
};

std::optional<Element> ElementReader::At(uint64_t start) {
  constexpr uint8_t LongestId = 0x10;
  constexpr size_t HeadBytes = 32, MostOfSmall = 8;
  const Bytes head = Read(start, HeadBytes);
  if (head.empty() || head[0] < LongestId) return std::nullopt;
  const size_t idBytes = size_t(std::countl_zero(head[0])) + 1;
  if (head.size() <= idBytes) return std::nullopt;
  const uint32_t id = ReadBigEndian(head.first(idBytes));
  const auto kind = std::ranges::find(kinds, id, &std::pair<uint32_t, Kind>::first);
  const Number size = ReadNumber(head.subspan(idBytes));
  if (kind == std::end(kinds) || !size.bytes) return std::nullopt;
  Element element = {.id = id, .start = start, .sizeAt = start + idBytes, .content = start + idBytes + size.bytes};
  element.end = element.content + size.value;
  element.hasSize = !size.isUnknown;
  element.isEntered = kind->second == Kind::Entered;
  if (element.isEntered) return element;
  const Bytes content = head.subspan(idBytes + size.bytes);
  const bool isIntact = kind->second == Kind::Small   ? size.value <= MostOfSmall
                        : kind->second == Kind::Block ? ReadBlock(content, element)
                        : kind->second == Kind::Group ? ReadGroup(content, element)
                                                      : true;
  return isIntact && element.hasSize && element.end <= fileSize ? std::optional(element) : std::nullopt;
}

std::optional<Element> ElementReader::UnknownAt(uint64_t start) {
  constexpr int MostInARow = 8;
  constexpr size_t LongestIdBytes = 4, HeadBytes = 16;
  std::optional<Element> first;
  for (int count = 0; count < MostInARow; ++count) {
    const Bytes head = Read(start, HeadBytes);
    const Number id = ReadNumber(head);
    const Number size = id.bytes && id.bytes < head.size() ? ReadNumber(head.subspan(id.bytes)) : Number();
    if (id.bytes > LongestIdBytes || !size.bytes || size.isUnknown) break;
    const uint64_t content = start + id.bytes + size.bytes, end = content + size.value;
    Element block;
    if (end > fileSize || (id.bytes == 1 && ReadBlock(head.subspan(content - start), block))) break;
    if (!first) first = {.id = Void, .start = start, .sizeAt = start + id.bytes, .content = content};
    first->end = start = end;
    if (end == fileSize || FollowedAt(end)) return first;
  }
  return std::nullopt;
}

std::optional<Element> ElementReader::FollowedAt(uint64_t start) {
  constexpr int EnoughToTell = 3;
  const std::optional<Element> first = At(start);
  std::optional<Element> last = first;
  for (int count = 1; last && count < EnoughToTell && last->Next() < fileSize; ++count) last = At(last->Next());
  return last ? first : std::nullopt;
}

std::optional<Element> ElementReader::FindNext(uint64_t start) {
  std::optional<Element> found;
  while (start < fileSize && !(found = FollowedAt(start))) ++start;
  return found;
}

// These are the times of the blocks in a cluster, by their track.
struct ClusterContents {
  int64_t time = 0;
  std::map<uint64_t, std::vector<int64_t>> blocks = {};

  // Returns where the next block of this track belongs, in an even rate.
  std::optional<int64_t> EndOf(uint64_t track) const {
    const auto found = blocks.find(track);
    if (found == blocks.end()) return std::nullopt;
    std::vector<int64_t> times = found->second;
    std::ranges::sort(times);
    int64_t step = 0;
    for (size_t i = 1; i < times.size(); ++i)
      if (const int64_t own = times[i] - times[i - 1]; own && (!step || own < step)) step = own;
    return times.back() + step;
  }
  // Audio is more frequent than video, and has no pauses. 0: there are no blocks.
  uint64_t MostFrequent() const {
    const auto found = std::ranges::max_element(blocks, {}, [](const auto& track) { return track.second.size(); });
    return found == blocks.end() ? 0 : found->first;
  }
};

std::vector<uint8_t> MakeSize(uint64_t size, size_t bytes) {
  const std::string text = BigEndian(size | uint64_t(1) << 7 * bytes, bytes);
  return {text.begin(), text.end()};
}

// All bits of an unknown size are 1, but for those that tell its length.
std::vector<uint8_t> MakeUnknownSize(size_t bytes) { return MakeSize((uint64_t(1) << 7 * bytes) - 1, bytes); }

std::vector<uint8_t> MakeClusterHeader(int64_t time) {
  constexpr uint8_t UnknownSize = 0xFF, TimeBytes = 8;
  const std::string text = BigEndian(Cluster, 4) + char(UnknownSize) + char(ClusterTime) + char(0x80 | TimeBytes) +
                           BigEndian(uint64_t(std::max<int64_t>(time, 0)), TimeBytes);
  return {text.begin(), text.end()};
}

class MatroskaMender {
 public:
  explicit MatroskaMender(const FileBytes& bytes) : bytes(bytes), reader(bytes) {}
  std::vector<Patch> Mend();

 private:
  // After damage, blocks may be of another cluster, whose header isn't there.
  struct Piece {
    uint64_t start = 0;
    bool lacksHeader = false;        // for sure
    int64_t stated = 0, guessed = 0; // the cluster's time: that of the last header, and what is more likely
    std::optional<ClusterContents> contents = std::nullopt; // once it has ended
  };

  void Pass(const Element& element);
  void ForgetSize(const Element& element);
  void Bridge(const Element& last, const Element& next);
  void Cover(uint64_t start, uint64_t end);
  bool IsHeaderLost(const Element& last, const Element& next) const;
  void BeginPiece(const Element& last, const Element& next);
  void EndPiece(int64_t time);

  const FileBytes& bytes;
  ElementReader reader;
  std::vector<Patch> patches;
  std::optional<Element> segment, cluster; // the headers of the first one, and of the present one
  ClusterContents contents;
  std::optional<Piece> piece; // the last one, until its time is known
};

std::vector<Patch> MatroskaMender::Mend() {
  std::optional<Element> last;
  bool isIntact = true;
  for (uint64_t at = 0; at < reader.fileSize; at = last->Next()) {
    std::optional<Element> element = reader.At(at);
    if (!element) element = reader.UnknownAt(at);
    if (!element) {
      element = last ? reader.FindNext(last->content) : std::nullopt;
      if (!element) break; // the file was cut off here
      isIntact = false;
      if (const std::optional<Patch> repeat = FindRepeat(bytes, element->start)) {
        patches.push_back(*repeat);
        if (!(element = reader.FindNext(repeat->end))) break;
      } else {
        Bridge(*last, *element);
      }
    }
    Pass(*element);
    last = element;
  }
  if (isIntact) return {};
  if (piece) EndPiece(piece->guessed);
  // In a segment with a size, libavformat takes no cluster without one.
  if (segment && segment->hasSize) ForgetSize(*segment);
  return InOrder(std::move(patches));
}

void MatroskaMender::Pass(const Element& element) {
  if (EndsCluster(element.id)) {
    // Where bytes are missing, the cluster would end too late.
    if (cluster && cluster->hasSize && cluster->end != element.start) ForgetSize(*cluster);
    if (piece && !piece->contents) piece->contents = std::move(contents);
    contents = {};
    cluster.reset();
  }
  if (element.id == Segment && !segment) segment = element;
  if (element.id == Cluster) cluster = element;
  if (element.id == ClusterTime) contents.time = int64_t(reader.NumberIn(element));
  if (!element.track) return;
  // The time of the cluster that a piece belongs to is only known at its end, where the next one goes on.
  if (piece && piece->contents && piece->contents->MostFrequent() == element.track)
    EndPiece(contents.time + element.time - *piece->contents->EndOf(element.track));
  contents.blocks[element.track].push_back(element.time);
}

void MatroskaMender::ForgetSize(const Element& element) {
  patches.push_back({element.sizeAt, element.content, MakeUnknownSize(element.content - element.sizeAt)});
}

void MatroskaMender::Bridge(const Element& last, const Element& next) {
  constexpr uint64_t LeastInBlock = 4;
  const bool isCut = next.start < last.Next();
  if (isCut && last.id == SimpleBlock && next.start >= last.content + LeastInBlock)
    // A decoder finds out about it, and then about what refers to it.
    patches.push_back({last.sizeAt, last.content, MakeSize(next.start - last.content, last.content - last.sizeAt)});
  else
    Cover(isCut ? last.start : last.Next(), next.start);
  if (!EndsCluster(next.id)) BeginPiece(last, next);
}

void MatroskaMender::Cover(uint64_t start, uint64_t end) {
  constexpr size_t LongHead = 9, LeastBytes = 2, MostInShort = 100;
  const uint64_t bytes = std::max(end - start, LeastBytes);
  const size_t head = bytes < MostInShort ? LeastBytes : LongHead;
  Patch patch = {start, end, {Void}, bytes - head};
  Append(patch.bytes, MakeSize(bytes - head, head - 1));
  patches.push_back(std::move(patch));
}

// Times in a cluster begin at about 0 again.
bool MatroskaMender::IsHeaderLost(const Element& last, const Element& next) const {
  const bool hasEnded = cluster && cluster->hasSize && cluster->end > last.Next() && cluster->end <= next.start;
  const auto blocks = contents.blocks.find(next.track);
  return hasEnded || (next.id == ClusterTime && !contents.blocks.empty()) ||
         (blocks != contents.blocks.end() && next.time + FarthestBack < std::ranges::max(blocks->second));
}

void MatroskaMender::BeginPiece(const Element& last, const Element& next) {
  if (piece) EndPiece(piece->guessed);
  const int64_t stated = contents.time, end = stated + contents.EndOf(next.track).value_or(0);
  const bool lacksHeader = IsHeaderLost(last, next);
  piece = {next.start, lacksHeader, stated, lacksHeader ? end - next.time : stated};
  contents = {piece->guessed};
  if (cluster && cluster->hasSize) ForgetSize(*cluster);
  cluster.reset();
}

void MatroskaMender::EndPiece(int64_t time) {
  if (piece->lacksHeader || std::abs(time - piece->stated) > FarthestBack)
    patches.push_back({piece->start, piece->start, MakeClusterHeader(time)});
  piece.reset();
}

} // namespace

std::vector<Patch> MendMatroska(const FileBytes& bytes) { return MatroskaMender(bytes).Mend(); }

bool IsMatroskaCutOff(const platform::InputFile& file) {
  constexpr size_t IdBytes = 4, MostSizeBytes = 8;
  uint64_t position = 0;
  for (const uint32_t id : {Header, Segment}) {
    uint8_t head[IdBytes + MostSizeBytes];
    if (file.Read(position, head) < sizeof head || ReadBigEndian(Bytes(head).first(IdBytes)) != id) return false;
    const Number size = ReadNumber(Bytes(head).subspan(IdBytes));
    if (!size.bytes || size.isUnknown) return false;
    position += IdBytes + size.bytes + size.value;
  }
  return position > file.Size();
}

} // namespace orva::repair
