#include "engine/repair/joined_files.h"

#include "companions/bytes.h"
#include "engine/extradata.h"
#include "engine/file/file_input.h"

#include <algorithm>

namespace orva::repair {
namespace {

using namespace source;

// The files of a container begin alike, and have the same text at the same place of their header.
struct Mark {
  std::string_view start, text;
  size_t textAt;
  std::string_view repeatsIn = {}; // in files of this format, by libavformat's name, the mark comes again and again
};
constexpr Mark Marks[] = {
    {{"\0\0\0", 3}, "ftyp", 4},                       // MP4 and QuickTime
    {"", "\x1A\x45\xDF\xA3", 0},                      // Matroska
    {"FLV\1", {"\0\0\0\x09", 4}, 5},                  // FLV
    {"RIFF", "AVI LIST", 8},                          // AVI
    {"RIFF", "WAVEfmt ", 8},                          // WAV
    {"", "\x30\x26\xB2\x75\x8E\x66\xCF\x11", 0},      // ASF
    {"", {"\x47\x40\0\x10\0\0\xB0", 7}, 0, "mpegts"}, // a transport stream: each 16th list of its programs
};
constexpr size_t LongestText = 8;

// Returns what the header says that begins there, or nothing if there is none.
std::vector<StreamInfo> TracksAt(const std::shared_ptr<FileBytes>& bytes, uint64_t place) {
  FileInput input(bytes);
  if (input.Open({.splice = Splice{0, place}})) return {};
  (void)input.demuxer.Analyze(); // what it finds despite an error counts, too
  return input.demuxer.Streams();
}

bool IsSame(const StreamInfo& one, const StreamInfo& other) {
  return one.parameters->codec_id == other.parameters->codec_id && one.width == other.width &&
         one.height == other.height && one.pcm == other.pcm &&
         std::ranges::equal(Extradata(*one.parameters), Extradata(*other.parameters));
}

} // namespace

bool HidesAnother(const std::shared_ptr<FileBytes>& bytes, uint64_t mediaEnd) {
  const auto isHidden = [&](uint64_t place, std::string_view start) {
    uint8_t head[4] = {};
    bytes->Read(place, head);
    if (!AsText(head).starts_with(start)) return false;
    const std::vector<StreamInfo> own = TracksAt(bytes, 0), others = TracksAt(bytes, place);
    return !others.empty() && (place >= mediaEnd || std::ranges::mismatch(others, own, IsSame).in1 != others.end());
  };
  FileInput whole(bytes);
  (void)whole.Open({}); // which finds the format
  std::vector<uint8_t> block(1 << 20);
  for (uint64_t position = 0, count; (count = bytes->Read(position, block)) >= LongestText;
       position += count - LongestText + 1) {
    const std::string_view content = AsText(Bytes(block).first(count));
    for (const Mark& mark : Marks) {
      if (!mark.repeatsIn.empty() && mark.repeatsIn == whole.Format()) continue;
      for (size_t at = content.find(mark.text); at != content.npos; at = content.find(mark.text, at + 1))
        if (position + at > mark.textAt && isHidden(position + at - mark.textAt, mark.start)) return true;
    }
  }
  return false;
}

} // namespace orva::repair
