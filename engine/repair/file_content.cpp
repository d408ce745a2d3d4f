// People put the files of several recordings together, byte by byte. A demuxer takes the first and ignores the rest, or
// finds nothing when the first was cut off. So this follows the outermost elements of a container to where another file
// begins, if any does. Where an element is no longer followed by another, its file was cut off, and the next one may
// begin inside it.
#include "companions/bytes.h"
#include "companions/mp4/boxes.h"
#include "engine/repair/salvage.h"
#include "engine/repair/structure.h"
#include "engine/repair/transport_scan.h"
#include "engine/transport_packet.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace orva::repair {
namespace {

constexpr size_t HeadBytes = 128;

Bytes ReadHead(FileWindow& window, uint64_t position) {
  const Bytes bytes = window.From(position, HeadBytes);
  return bytes.first(std::min(bytes.size(), HeadBytes));
}

struct Container {
  std::string_view mark; // of a file's begin, so many bytes behind it
  size_t markAt;
  bool (*beginsFile)(Bytes head);   // which has the mark
  uint64_t (*lengthOf)(Bytes head); // of an element; 0: it is none, or doesn't say
};

bool BeginsMp4(Bytes head) {
  constexpr std::string_view following[] = {"moov", "mdat", "free", "skip", "wide", "uuid", "pdin", "sidx", "styp"};
  const std::optional<mp4::Box> type = mp4::ParseBox(head, 0);
  if (!type || type->size + 8 > head.size()) return false;
  return std::ranges::count(following, AsText(head.subspan(type->size + 4, 4))) > 0;
}

// Cameras have boxes of their own, whose names are letters, too.
uint64_t LengthOfBox(Bytes head) {
  const std::optional<mp4::Box> box = mp4::ParseBox(head, 0);
  const auto isLetter = [](char c) { return (c | 32) >= 'a' && (c | 32) <= 'z'; };
  const bool isNamed = box && std::ranges::count_if(box->type, isLetter) == 4;
  return isNamed ? box->size : 0;
}

bool BeginsMatroska(Bytes head) {
  const std::string_view text = AsText(head);
  return text.find("matroska") != text.npos || text.find("webm") != text.npos;
}

uint64_t LengthOfElement(Bytes head) {
  constexpr uint8_t Void = 0xEC;
  constexpr uint32_t Header = 0x1A45DFA3, Segment = 0x18538067;
  if (head.size() < 4) return 0;
  const uint32_t id = ReadBigEndian(head.first(4));
  if (head[0] != Void && id != Header && id != Segment) return 0;
  const auto widthAt = [&](size_t at) { return size_t(std::countl_zero(head[at])) + 1; };
  const size_t idBytes = widthAt(0), sizeBytes = widthAt(std::min(idBytes, head.size() - 1));
  if (idBytes > 4 || sizeBytes > 8 || idBytes + sizeBytes > head.size()) return 0;
  const uint64_t most = (uint64_t(1) << 7 * sizeBytes) - 1,
                 size = ReadBigEndian<uint64_t>(head.subspan(idBytes, sizeBytes)) & most;
  return size == most ? 0 : idBytes + sizeBytes + size;
}

bool BeginsAvi(Bytes head) { return head.size() > 12 && AsText(head.subspan(8, 4)) == "AVI "; }

uint64_t LengthOfChunk(Bytes head) {
  if (head.size() < 8 || AsText(head.first(4)) != "RIFF") return 0;
  const uint64_t size = uint64_t(head[7]) << 24 | head[6] << 16 | head[5] << 8 | head[4];
  return 8 + size + size % 2;
}

constexpr Container containers[] = {{"ftyp", 4, BeginsMp4, LengthOfBox},
                                    {"\x1A\x45\xDF\xA3", 0, BeginsMatroska, LengthOfElement},
                                    {"RIFF", 0, BeginsAvi, LengthOfChunk}};

bool BeginsFile(const Container& container, Bytes head) {
  return head.size() >= container.markAt + container.mark.size() &&
         AsText(head.subspan(container.markAt, container.mark.size())) == container.mark && container.beginsFile(head);
}

// Returns the end of the file when no other begins behind this position.
uint64_t FindBegin(const Container& container, FileWindow& window, uint64_t from, uint64_t fileSize) {
  constexpr uint64_t Unreadable = 1 << 16;
  while (from < fileSize) {
    const Bytes bytes = window.From(from, HeadBytes);
    if (bytes.empty()) { // A disk takes its time over each sector that it can't read.
      from += Unreadable;
      continue;
    }
    const std::string_view text = AsText(bytes);
    const size_t mark = text.find(container.mark, container.markAt);
    if (mark == text.npos) {
      from += std::max(bytes.size(), HeadBytes) - container.markAt - container.mark.size() + 1;
      continue;
    }
    from += mark - container.markAt;
    if (BeginsFile(container, ReadHead(window, from))) return from;
    ++from;
  }
  return fileSize;
}

struct Begin {
  const Container* container = nullptr; // none: another one, or it is lost
  uint64_t at = 0;
};

// These may have a whole file in them: transport streams, MPEG streams, FLV files, photos and DICOM files.
bool BeginsOther(FileWindow& window) {
  using namespace std::string_view_literals;
  constexpr std::pair<size_t, std::string_view> marks[] = {
      {0, "\0\0\1"sv}, {0, "\0\0\0\1"sv}, {0, "FLV"}, {0, "\xFF\xD8\xFF"}, {128, "DICM"}};
  constexpr size_t TimeBytes = 4, NeededBytes = TimeBytes + 3 * LargestTransportPacketBytes;
  const Bytes bytes = window.From(0, NeededBytes);
  return bytes.size() < NeededBytes || TransportPacketDistance(bytes) ||
         TransportPacketDistance(bytes.subspan(TimeBytes)) || std::ranges::any_of(marks, [&](const auto& mark) {
           return AsText(bytes.subspan(mark.first)).starts_with(mark.second);
         });
}

// An upload that was saved as it came has lines of text in front of the file.
Begin FindFirstFile(FileWindow& window, uint64_t fileSize) {
  constexpr uint64_t MostInFront = 1 << 20;
  const Bytes head = ReadHead(window, 0);
  for (const Container& container : containers)
    if (BeginsFile(container, head)) return {&container};
  const uint64_t box = LengthOfBox(head);
  if (BeginsOther(window) || (box && box <= fileSize)) return {};
  Begin first = {nullptr, std::min(fileSize, MostInFront)};
  for (const Container& container : containers)
    if (const uint64_t at = FindBegin(container, window, 1, first.at); at < first.at) first = {&container, at};
  return first.container ? first : Begin();
}

// A file that has lost its first sectors may have its index at the end. That knows where all frames are, so the lost
// begin is taken for that of the media.
std::vector<source::Patch> CoverLostBegin(FileWindow& window, uint64_t fileSize) {
  constexpr uint64_t LargestIndex = 64 << 20;
  constexpr Container index = {"mvhd", 12, [](Bytes head) { return AsText(head.subspan(4, 4)) == "moov"; },
                               LengthOfBox};
  if (BeginsOther(window) || mp4::ParseBox(ReadHead(window, 0), 0)) return {};
  const uint64_t at = FindBegin(index, window, fileSize - std::min(fileSize, LargestIndex), fileSize);
  const std::string media = BigEndian(1, 4) + "mdat" + BigEndian(at, 8);
  if (at == fileSize || at < media.size()) return {};
  const uint64_t lost = std::max<uint64_t>(window.CountZeros(0), media.size());
  return {{0, lost, {media.begin(), media.end()}, lost - media.size()}};
}

} // namespace

FileContent FindContent(const platform::InputFile& file) {
  FileWindow window(file);
  const auto [container, start] = FindFirstFile(window, file.Size());
  if (!container) {
    TransportScan scan(file);
    FileContent content = {.end = FindEnd(file).value_or(UINT64_MAX),
                           .patches = std::move(scan.surplus),
                           .gaps = std::move(scan.gaps),
                           .hasRepeat = scan.hasRepeat,
                           .isJoined = scan.isJoined};
    if (content.gaps.empty()) content.patches = CoverLostBegin(window, file.Size());
    return content;
  }
  for (uint64_t at = start, previous = start; at < file.Size();) {
    const Bytes head = ReadHead(window, at);
    if (head.empty()) break; // The disk can't be read here.
    if (at > start && BeginsFile(*container, head)) return {.start = start, .end = at, .isJoined = true};
    const uint64_t length = container->lengthOf(head);
    if (length && length <= file.Size() - at)
      previous = std::exchange(at, at + length);
    else
      previous = at = FindBegin(*container, window, previous + 1, file.Size());
  }
  return {.start = start};
}

} // namespace orva::repair
