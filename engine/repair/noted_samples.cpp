#include "companions/bytes.h"
#include "engine/api/aac_core.h"
#include "engine/containers/sample_notes.h"
#include "engine/repair/salvage.h"
#include "engine/syntax/h265_link.h"

#include <cstring>
#include <utility>

namespace orva::repair {
namespace {

using namespace containers;

// MP4 has the length of each NAL unit where Annex B has its start code. Returns false when the lengths don't fill the
// sample.
bool ToAnnexB(std::span<uint8_t> sample) {
  constexpr uint8_t StartCode[] = {0, 0, 0, 1};
  while (sample.size() >= sizeof StartCode) {
    const uint64_t size = sizeof StartCode + ReadBigEndian<uint64_t>(sample.first(sizeof StartCode));
    if (size > sample.size() || size == sizeof StartCode) return false;
    std::ranges::copy(StartCode, sample.begin());
    sample = sample.subspan(size);
  }
  return sample.empty();
}

class NotedSamples final : public Salvage {
 public:
  NotedSamples(InputFilePointer input, uint64_t table)
      : file(std::move(input)), window(*file), table(table), searched(table) {}

  std::optional<TrackPacket> Next() override {
    for (uint64_t previousEnd = searched; const std::optional<SampleNote> note = FindNote(); previousEnd = searched) {
      const uint64_t position = searched - SampleNote::Size, space = position - previousEnd;
      const bool isBehindLoss = note->sampleBytes != space && previousEnd != table;
      if (isBehindLoss) MeetLoss(space - std::min<uint64_t>(space, note->sampleBytes));
      const std::optional<Track>& track = tracks[note->slot];
      if (!track || note->sampleBytes > std::min(space, LargestSample)) continue;
      if (isBehindLoss && !HasJudge(*track)) continue; // The damage may reach into it.
      Lane& lane = lanes[note->slot];
      const bool beginsAnew = findings.Have(Finding::Damage) && !lane.isDecodable;
      if (!Admit(*note, *track, lane)) continue;
      if (!ReadSample(*note, position - note->sampleBytes)) {
        MeetLoss(*track, lane, note->sampleBytes);
        continue;
      }
      if (beginsAnew && track->codec == color::H265) h265::MarkBrokenLink(sample);
      return TrackPacket{note->slot, note->isKeyFrame, note->dts, note->pts, 0, sample};
    }
    return std::nullopt;
  }

 private:
  static constexpr uint64_t LargestSample = 256 << 20;

  struct Lane {
    bool isDecodable = false;
    uint64_t smallestKeyFrame = 0; // 0: there was none yet
    int64_t lastTime = 0;
    int doubtfulGroups = 0; // the current one, and the next, whose first frames may refer to it
  };

  // These decoders tell when a sample is damaged or refers to a lost one.
  static bool HasJudge(const Track& track) {
    return track.codec == color::H264 || (track.kind == Track::Kind::Audio && !track.IsPcm());
  }

  // Where a note is missing, the lost sample may be of any track.
  void MeetLoss(uint64_t bytes) {
    for (uint32_t slot = 0; slot < TrackSlots; ++slot)
      if (tracks[slot]) MeetLoss(*tracks[slot], lanes[slot], bytes);
  }

  // A lost key frame could mislead the decoder. So the group goes on only if the gap is too small for one.
  void MeetLoss(const Track& track, Lane& lane, uint64_t bytes) {
    findings.Add(Finding::Damage);
    lane.isDecodable = lane.isDecodable && HasJudge(track) && 2 * bytes < lane.smallestKeyFrame;
    lane.doubtfulGroups = 2;
  }

  // Returns whether the sample can be decoded, as far as the notes tell.
  bool Admit(const SampleNote& note, const Track& track, Lane& lane) {
    constexpr double MostLost = 8; // frames: H.264 may count them only up to 16
    const int64_t step = note.dts - std::exchange(lane.lastTime, note.dts);
    if (lane.doubtfulGroups && track.frameRate > 0 && step > SecondsToTicks(MostLost / track.frameRate))
      lane.isDecodable = false;
    if (note.isKeyFrame) {
      lane.isDecodable = true;
      if (!lane.smallestKeyFrame || note.sampleBytes < lane.smallestKeyFrame) lane.smallestKeyFrame = note.sampleBytes;
      lane.doubtfulGroups = std::max(lane.doubtfulGroups - 1, 0);
    }
    condition.isDoubtful = lane.doubtfulGroups > 0;
    return lane.isDecodable;
  }

  // Moves `searched` behind the note.
  std::optional<SampleNote> FindNote() {
    constexpr std::string_view Mark = SampleNote::Mark;
    for (Bytes bytes; (bytes = window.From(searched, SampleNote::Size)).size() >= SampleNote::Size;) {
      if (const auto note = ReadSampleNote(bytes.first<SampleNote::Size>(), searched - table)) {
        searched += SampleNote::Size;
        return note;
      }
      const auto* mark = static_cast<const uint8_t*>(memmem(&bytes[1], bytes.size() - 1, Mark.data(), Mark.size()));
      searched += mark ? size_t(mark - bytes.data()) : bytes.size() - Mark.size();
    }
    return std::nullopt;
  }

  bool ReadSample(const SampleNote& note, uint64_t position) {
    const Track& track = *tracks[note.slot];
    sample.resize(note.sampleBytes);
    if (file->Read(position, sample) != sample.size()) return false;
    if (track.codec == color::H264 || track.codec == color::H265) return ToAnnexB(sample);
    if (const std::optional<AacCore> core = AacCore::ReadConfiguration(track.parameterSets))
      core->AddAdtsHeader(std::vector(sample), sample);
    return true;
  }

  const InputFilePointer file;
  FileWindow window;
  const uint64_t table;
  uint64_t searched;
  std::array<Lane, TrackSlots> lanes;
  std::vector<uint8_t> sample;
};

} // namespace

std::unique_ptr<Salvage> ReadNotedSamples(InputFilePointer file, const mp4::Box& media) {
  uint8_t head[LargestTrackTable];
  const std::optional<Tracks> tracks = ReadTrackTable({head, file->Read(media.Content(), head)});
  if (!tracks) return nullptr;
  auto samples = std::make_unique<NotedSamples>(std::move(file), media.Content());
  samples->tracks = *tracks;
  return samples;
}

} // namespace orva::repair
