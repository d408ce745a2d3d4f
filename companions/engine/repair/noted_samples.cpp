/*
 * Gets packets back from a media box in which each sample has a note behind it. ReadNotedSamples
 * reads the track table at the start of the box, or returns null where there is none. Each call of
 * Next then looks for the following notes, checks them against the space since the one before, and
 * reads the sample in front. `searched` only moves forward, so packets come in file order.
 */
#include "companions/bytes.h"
#include "companions/engine/aac_core.h"
#include "companions/engine/containers/sample_notes.h"
#include "companions/engine/repair/salvage.h"
#include "companions/stream_parser/h265_link.h"

#include <cstring>

namespace orva::repair {
namespace {

using namespace containers;

// MP4 has the length of each NAL unit where Annex B has its start code. Returns false when the lengths don't fill the
// sample.
bool ToAnnexB(std::span<uint8_t> sample) {
  constexpr uint8_t StartCode[] = {0, 0, 0, 1};
  while (sample.size() >= sizeof StartCode) {
    // Sixty-four bits keep 4 + 0xFFFFFFFF from wrapping round to 3, which would pass the check
    // below.
    const uint64_t size = sizeof StartCode + ReadBigEndian<uint64_t>(sample.first(sizeof StartCode));
    if (size > sample.size() || size == sizeof StartCode) return false;
    std::ranges::copy(StartCode, sample.begin());
    sample = sample.subspan(size);
  }
  return sample.empty();
}

class NotedSamples final : public Salvage {
 public:
  NotedSamples(const platform::InputFile& file, uint64_t table)
      : file(file), window(file), table(table), searched(table) {}

  std::optional<TrackPacket> Next() override {
    // A note stands behind its sample, so the bytes since the last note's end should be just that
    // sample. Ahead of the first note lies the track table as well, and there the sizes needn't
    // match.
    for (uint64_t previousEnd = searched; const std::optional<SampleNote> note = FindNote(); previousEnd = searched) {
      const uint64_t position = searched - SampleNote::Size, space = position - previousEnd;
      // A note is missing. The damage may reach into this sample, and may have taken a frame that others refer to.
      if (note->sampleBytes != space && previousEnd != table) {
        // The sample of this very note is dropped, too, and every track has to wait for its next
        // key frame.
        hasKeyFrame.fill(false);
        hasMetDamage = true;
        continue;
      }
      if (!tracks[note->slot] || note->sampleBytes > std::min(space, LargestSample)) continue;
      bool& isDecodable = hasKeyFrame[note->slot];
      const bool followsLoss = hasMetDamage && !isDecodable;
      // A sample that can't be read makes its track undecodable again, until a key frame is read
      // whole.
      isDecodable = (isDecodable || note->isKeyFrame) && ReadSample(*note, position - note->sampleBytes);
      if (isDecodable && followsLoss && tracks[note->slot]->codec == color::H265) h265::MarkBrokenLink(sample);
      if (isDecodable)
        return TrackPacket{note->slot, note->isKeyFrame, note->decodeTime, note->presentationTime, 0, sample};
    }
    return std::nullopt;
  }

 private:
  static constexpr uint64_t LargestSample = 256 << 20;

  // Moves `searched` behind the note.
  std::optional<SampleNote> FindNote() {
    constexpr std::string_view Mark = SampleNote::Mark;
    for (Bytes bytes; (bytes = window.From(searched, SampleNote::Size)).size() >= SampleNote::Size;) {
      if (const auto note = ReadSampleNote(bytes.first<SampleNote::Size>(), searched - table)) {
        searched += SampleNote::Size;
        return note;
      }
      // The search begins at the second byte, since a note at the first was just refused. Where no
      // mark is found, the last bytes are looked at again, as a mark may begin in them.
      const auto* mark = static_cast<const uint8_t*>(memmem(&bytes[1], bytes.size() - 1, Mark.data(), Mark.size()));
      searched += mark ? size_t(mark - bytes.data()) : bytes.size() - Mark.size();
    }
    return std::nullopt;
  }

  bool ReadSample(const SampleNote& note, uint64_t position) {
    const Track& track = *tracks[note.slot];
    sample.resize(note.sampleBytes);
    if (file.Read(position, sample) != sample.size()) return false;
    if (track.codec == color::H264 || track.codec == color::H265) return ToAnnexB(sample);
    // The header goes into the same vector, so the data is handed over as a copy.
    if (const std::optional<AacCore> core = AacCore::ReadConfiguration(track.parameterSets))
      core->AddAdtsHeader(std::vector(sample), sample);
    return true;
  }

  const platform::InputFile& file;
  FileWindow window;
  const uint64_t table;
  uint64_t searched;
  std::array<bool, TrackSlots> hasKeyFrame = {};
  std::vector<uint8_t> sample;
};

} // namespace

std::unique_ptr<Salvage> ReadNotedSamples(const platform::InputFile& file, const mp4::Box& media) {
  uint8_t head[LargestTrackTable];
  const std::optional<Tracks> tracks = ReadTrackTable({head, file.Read(media.Content(), head)});
  if (!tracks) return nullptr;
  auto samples = std::make_unique<NotedSamples>(file, media.Content());
  samples->tracks = *tracks;
  return samples;
}

} // namespace orva::repair
