/*
 * Reads samples from the media box of an MP4 without using its index, by the notes that lie
 * between them. A track table at the start of the box must be readable first. Each call of Next
 * then searches forward for a note, reads the sample that ends where the note begins, and converts
 * it according to its track. The position `searched` only grows, so packets come in a single pass,
 * in file order.
 */
#include "companions/bytes.h"
#include "engine/api/aac_core.h"
#include "engine/api/color_space.h"
#include "engine/containers/sample_notes.h"
#include "engine/repair/mp4_repair.h"
#include "engine/repair/stored_packets.h"

#include <cstring>

namespace orva::repair {
namespace {

using namespace containers;

// MP4 has the length of each NAL unit where Annex B has its start code. Returns false when the lengths don't fill the
// sample.
bool ToAnnexB(std::span<uint8_t> sample) {
  while (sample.size() >= sizeof StartCode) {
    // The sum has 64 bits, so even the largest length can't wrap around and pass the check.
    const uint64_t size = sizeof StartCode + ReadBigEndian<uint64_t>(sample.first(sizeof StartCode));
    if (size > sample.size() || size == sizeof StartCode) return false;
    std::ranges::copy(StartCode, sample.begin());
    sample = sample.subspan(size);
  }
  return sample.empty();
}

class NotedPackets final : public StoredPackets {
 public:
  NotedPackets(std::shared_ptr<const source::FileBytes> bytes, uint64_t table)
      : file(std::move(bytes)), table(table), searched(table) {}

  // Where a sample and its note don't fill the place up to the next note, something is lost, maybe of another track.
  std::optional<Packet> Next() override {
    constexpr uint64_t LargestSample = 256 << 20;
    bool isBehindLoss = false;
    for (uint64_t previousEnd = searched; const std::optional<SampleNote> note = FindNote(); previousEnd = searched) {
      const uint64_t position = searched - SampleNote::Size, space = position - previousEnd;
      // The first space also holds the track table, so it proves nothing. The flag outlasts
      // skipped notes: one that claims 150 bytes where only 100 lie is passed over, and the next
      // packet is marked.
      isBehindLoss |= note->sampleBytes != space && previousEnd != table;
      const bool isWhole = note->sampleBytes <= std::min(space, LargestSample);
      if (!tracks[note->slot] || !isWhole) continue;
      const bool isDamaged = !ReadSample(*note, position - note->sampleBytes);
      mediaEnd = searched;
      return Packet{{note->slot, note->isKeyFrame, note->dts, note->pts, 0, sample}, isDamaged, isBehindLoss};
    }
    return std::nullopt;
  }

 private:
  // Moves `searched` behind the note.
  std::optional<SampleNote> FindNote() {
    constexpr std::string_view Mark = SampleNote::Mark;
    for (Bytes bytes; (bytes = Ahead()).size() >= SampleNote::Size;) {
      if (const auto note = ReadSampleNote(bytes.first<SampleNote::Size>(), searched - table)) {
        searched += SampleNote::Size;
        return note;
      }
      // The search starts at the second byte, so a false mark at the first can't stall it. Without
      // a hit, the last few bytes are kept, as a mark may continue behind the window.
      const auto* mark = static_cast<const uint8_t*>(memmem(&bytes[1], bytes.size() - 1, Mark.data(), Mark.size()));
      searched += mark ? size_t(mark - bytes.data()) : bytes.size() - Mark.size();
    }
    return std::nullopt;
  }

  // Returns what is known of the file from `searched` on: at least a note, unless the file ends before.
  Bytes Ahead() {
    constexpr size_t WindowBytes = 1 << 20;
    // A new window begins at `searched`, so its edge cuts no note in two unless the file ends
    // there.
    if (searched + SampleNote::Size > windowStart + window.size()) {
      window.resize(WindowBytes);
      windowStart = searched;
      window.resize(file->Read(windowStart, window));
    }
    return Bytes(window).subspan(searched - windowStart);
  }

  bool ReadSample(const SampleNote& note, uint64_t position) {
    const Track& track = *tracks[note.slot];
    sample.resize(note.sampleBytes);
    if (file->Read(position, sample) != sample.size()) return false;
    if (track.codec == color::H264 || track.codec == color::H265) return ToAnnexB(sample);
    // The input is a copy because the output goes into `sample` itself.
    if (const std::optional<AacCore> core = AacCore::ReadConfiguration(track.parameterSets))
      core->AddAdtsHeader(std::vector(sample), sample);
    return true;
  }

  const std::shared_ptr<const source::FileBytes> file;
  const uint64_t table;
  uint64_t searched;
  std::vector<uint8_t> window, sample;
  uint64_t windowStart = 0;
};

} // namespace

std::unique_ptr<StoredPackets> ReadNotedPackets(std::shared_ptr<const source::FileBytes> bytes) {
  const std::optional<mp4::Box> media = FindMp4Boxes(*bytes).media;
  uint8_t head[LargestTrackTable];
  // Only the bytes that were really read are parsed, as the rest of `head` is uninitialized.
  const std::optional<Tracks> tracks =
      media ? ReadTrackTable({head, bytes->Read(media->Content(), head)}) : std::nullopt;
  if (!tracks) return nullptr;
  auto packets = std::make_unique<NotedPackets>(std::move(bytes), media->Content());
  packets->tracks = *tracks;
  packets->hasVideo = HasVideo(*tracks);
  return packets;
}

} // namespace orva::repair
