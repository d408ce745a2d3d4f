/*
 * Patches the header that a muxer has written, in place and without changing its length. For MP4,
 * AVI and ASF, FindChunks and Inside walk the nested chunks and return views into the caller's
 * memory, so that overwriting a name there changes the header itself. Tracks are matched with
 * `isEmpty` by their position among the chunks of one name. FLV has no such nesting, and its tags
 * are walked by a loop of their own.
 */
#include "engine/containers/track_list.h"

#include <algorithm>
#include <cstring>
#include <string_view>

extern "C" {
#include <libavutil/intreadwrite.h>
}

namespace orva::containers {
namespace {

using Chunk = std::span<uint8_t>;
using namespace std::string_view_literals;

// All three containers are made of chunks that begin with their size and name.
struct ChunkLayout {
  size_t headerBytes, nameAt;
  size_t (*size)(const uint8_t* chunk);
};
// The sizes 0 and 1, which stand for "up to the end" and "64 bits follow", are below the 8 header
// bytes and so end the walk.
constexpr ChunkLayout Box = {8, 4, [](const uint8_t* box) -> size_t { return AV_RB32(box); }};
// The stored size leaves out the first 8 bytes and the padding to an even length: 5 gives (5 + 9)
// / 2 * 2 = 14.
constexpr ChunkLayout RiffList = {12, 8, [](const uint8_t* list) { return (size_t(AV_RL32(list + 4)) + 9) / 2 * 2; }};
constexpr ChunkLayout AsfObject = {24, 0, [](const uint8_t* object) -> size_t { return AV_RL64(object + 16); }};

std::vector<Chunk> FindChunks(Chunk rest, const ChunkLayout& layout, std::string_view name) {
  std::vector<Chunk> found;
  while (rest.size() >= layout.headerBytes) {
    const size_t size = layout.size(rest.data());
    // With a size of 0 the walk would never advance, and one beyond the rest would lead out of the
    // header. Chunks found before that still count.
    if (size < layout.headerBytes || size > rest.size()) break;
    if (std::memcmp(&rest[layout.nameAt], name.data(), name.size()) == 0) found.push_back(rest.first(size));
    rest = rest.subspan(size);
  }
  return found;
}

// Returns the content of the first chunk of this name.
Chunk Inside(Chunk parent, const ChunkLayout& layout, std::string_view name) {
  const std::vector<Chunk> chunks = FindChunks(parent, layout, name);
  return chunks.empty() ? Chunk() : chunks[0].subspan(layout.headerBytes);
}

// `nameAt` is separate from the layout because AVI lists are found by their type but renamed at
// their start.
void Rename(const std::vector<Chunk>& tracks, const std::vector<bool>& isEmpty, size_t nameAt, std::string_view name) {
  for (size_t i = 0; i < std::min(tracks.size(), isEmpty.size()); ++i)
    if (isEmpty[i]) std::ranges::copy(name, &tracks[i][nameAt]);
}

} // namespace

void EraseInMp4(Chunk header, const std::vector<bool>& isEmpty) {
  const Chunk movie = Inside(header, Box, "moov");
  Rename(FindChunks(movie, Box, "trak"), isEmpty, Box.nameAt, "free");
  Rename(FindChunks(Inside(movie, Box, "mvex"), Box, "trex"), isEmpty, Box.nameAt, "free");
}

void HideMetadataInMp4(Chunk header) {
  constexpr size_t KindAt = 8; // behind the version and a reserved field
  for (const Chunk track : FindChunks(Inside(header, Box, "moov"), Box, "trak")) {
    // A chunk from FindChunks still has its header, which must be cut off before its children can
    // be walked. Inside does that itself.
    const Chunk handler = Inside(Inside(track.subspan(Box.headerBytes), Box, "mdia"), Box, "hdlr");
    if (handler.size() >= KindAt + 4 && std::memcmp(&handler[KindAt], "meta", 4) == 0)
      std::ranges::copy("hint"sv, &handler[KindAt]);
  }
}

void AllowParameterSetsInMp4(Chunk header) {
  constexpr std::pair<std::string_view, std::string_view> names[] = {{"avc1"sv, "avc3"sv}, {"hvc1"sv, "hev1"sv}};
  constexpr size_t EntriesAt = 8; // behind the version and the count
  for (const Chunk track : FindChunks(Inside(header, Box, "moov"), Box, "trak")) {
    Chunk table = track.subspan(Box.headerBytes);
    for (const std::string_view name : {"mdia"sv, "minf"sv, "stbl"sv, "stsd"sv}) table = Inside(table, Box, name);
    // A box missing on the way leaves the table empty, and subspan must not start beyond its end.
    if (table.size() < EntriesAt) continue;
    for (const auto& [fixed, changing] : names)
      for (const Chunk entry : FindChunks(table.subspan(EntriesAt), Box, fixed))
        std::ranges::copy(changing, &entry[Box.nameAt]);
  }
}

void EraseInAvi(Chunk header, const std::vector<bool>& isEmpty) {
  constexpr size_t StreamCountAt = 32; // in the main header, the first chunk of the list
  const Chunk list = Inside(header.subspan(RiffList.headerBytes), RiffList, "hdrl");
  if (list.size() < StreamCountAt + sizeof(uint32_t)) return;
  // This points behind the last track in use: {false, true, false, true} gives 3, so track 1 stays
  // listed and only track 3 becomes padding.
  const auto endOfUsed = std::find(isEmpty.rbegin(), isEmpty.rend(), false).base();
  std::vector<bool> isLeftOut = isEmpty;
  std::fill_n(isLeftOut.begin(), endOfUsed - isEmpty.begin(), false);
  AV_WL32(&list[StreamCountAt], uint32_t(endOfUsed - isEmpty.begin()));
  Rename(FindChunks(list, RiffList, "strl"), isLeftOut, 0, "JUNK");
}

void EraseInAsf(Chunk header, const std::vector<bool>& isEmpty) {
  constexpr size_t FirstObjectAt = 30;
  // This name contains a zero byte, at which a plain C string would end; the suffix keeps its
  // whole length.
  constexpr auto StreamProperties = "\x91\x07\xDC\xB7\xB7\xA9\xCF\x11\x8E\xE6\x00\xC0\x0C\x20\x53\x65"sv;
  constexpr auto Padding = "\x74\xD4\x06\x18\xDF\xCA\x09\x45\xA4\xBA\x9A\xAB\xCB\x96\xAA\xE8"sv;
  Rename(FindChunks(header.subspan(FirstObjectAt), AsfObject, StreamProperties), isEmpty, AsfObject.nameAt, Padding);
}

// Only the audio can be listed before it comes. The tag that describes it becomes a command, of which video has some
// that mean nothing to players.
void EraseInFlv(Chunk header, const std::vector<bool>& isEmpty) {
  constexpr size_t FlagsAt = 4, FirstTagAt = 13, TagHeaderBytes = 11, TagEndBytes = 4;
  constexpr uint8_t HasAudio = 4, AudioTag = 8, VideoTag = 9, Command[] = {0x57, 2};
  // Only the last entry counts here, so `isEmpty` must have at least one.
  if (!isEmpty.back()) return;
  header[FlagsAt] &= uint8_t(~HasAudio);
  for (size_t at = FirstTagAt; at + TagHeaderBytes + sizeof Command < header.size();) {
    if (header[at] == AudioTag) {
      header[at] = VideoTag;
      std::ranges::copy(Command, &header[at + TagHeaderBytes]);
    }
    // From 13, a tag with 4 bytes of data leads to 13 + 11 + 4 + 4 = 32.
    at += TagHeaderBytes + AV_RB24(&header[at + 1]) + TagEndBytes;
  }
}

} // namespace orva::containers
