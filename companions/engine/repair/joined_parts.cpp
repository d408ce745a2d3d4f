// People put several recordings together. Each part is read by itself, and goes on in the tracks of those before it.
#include "companions/engine/repair/salvage.h"
#include "companions/log.h"

#include <algorithm>
#include <utility>

namespace orva::repair {
namespace {

using namespace containers;

// A recorder that was stopped never got to the index. Our own recordings can do without, and so can video whose
// parameter sets are known.
std::unique_ptr<Salvage> ReadUnfinished(const InputFilePointer& file, const std::vector<Track>& videos) {
  const std::optional<mp4::Box> media = mp4::ReadLayout(*file).media;
  // Without a media box there is nothing to look for, and ReadParts gets null, as for a part that
  // can't be read.
  if (!media) return nullptr;
  auto noted = ReadNotedSamples(file, *media);
  return noted ? std::move(noted) : ReadBareVideo(file, *media, videos);
}

// The constructor gives each track of all parts its slot before the first packet is read, so the
// output tracks are settled from the start. Next then reads one part after the other. There must
// be at least one part, and none may be null.
class JoinedParts final : public Salvage {
 public:
  explicit JoinedParts(std::vector<std::unique_ptr<Salvage>> parts) : parts(std::move(parts)) {
    // The parameter hides the member and has been moved from, hence `this->`. Only the first part
    // gives its tags.
    tags = this->parts[0]->tags;
    findsIncompleteGroups = true;
    for (const std::unique_ptr<Salvage>& part : this->parts) {
      slots.push_back(MatchTracks(part->tracks));
      isComplete &= part->isComplete;
      files.insert(files.end(), part->files.begin(), part->files.end());
      hasTimes &= part->hasTimes;
      hasSubtitles |= part->hasSubtitles;
      hasOtherData |= part->hasOtherData;
      hasChapters |= part->hasChapters;
      hasUnknownSound |= part->hasUnknownSound;
      // A track that got no slot is left out of the output, so the result isn't complete.
      for (uint32_t track = 0; track < MetadataTrack; ++track)
        isComplete &= !part->tracks[track] || slots.back()[track];
    }
    mainTrack = HasVideo(tracks) ? 0 : FirstAudioTrack;
  }

  std::optional<TrackPacket> Next() override {
    // The last part goes through BeginNextPart as well, so its incomplete groups and flags are not
    // lost. After that, further calls return nothing.
    for (; current < parts.size(); BeginNextPart()) {
      Salvage& part = *parts[current];
      while (std::optional<TrackPacket> packet = part.Next()) {
        const std::optional<uint32_t> slot = slots[current][packet->track];
        if (!slot) continue;
        // Met damage stays noted, while the three below are set anew for each packet.
        hasMetDamage |= part.hasMetDamage;
        isDamaged = part.isDamaged;
        isCut = part.isCut;
        isDoubtful = part.isDoubtful || isBehindSeam;
        packet->track = *slot;
        // The slot and the shift come first, as what follows looks up output tracks and compares
        // output times.
        packet->Shift(shift);
        if (*slot == mainTrack) FollowMainTrack(*packet);
        if (*slot != MetadataTrack) end = std::max(end, packet->presentationTime + DurationOf(*packet));
        return packet;
      }
    }
    return std::nullopt;
  }

 private:
  using Slots = std::array<std::optional<uint32_t>, TrackSlots>;

  // What has another format gets a track of its own.
  Slots MatchTracks(const Tracks& own) {
    const auto formatOf = [](const Track& track) {
      return std::tie(track.kind, track.codec, track.width, track.height, track.channels, track.sampleRate);
    };
    Slots matched;
    // A slot is taken once per part: of two tracks with the same format, the second needs another
    // match or a free slot.
    for (uint32_t track = 0; track < TrackSlots; ++track)
      for (uint32_t slot = 0; slot < TrackSlots && own[track] && !matched[track]; ++slot)
        if (tracks[slot] && formatOf(*tracks[slot]) == formatOf(*own[track]) &&
            !std::ranges::count(matched, std::optional(slot)))
          matched[track] = slot;
    // Asked before new tracks are added, so the video of the first part doesn't count as other
    // video.
    const bool hasVideo = HasVideo(tracks);
    for (uint32_t track = 0; track < TrackSlots; ++track) {
      if (!own[track] || matched[track]) continue;
      hasOtherVideo |= hasVideo && track < FirstAudioTrack;
      matched[track] = FreeSlotFor(track);
      if (matched[track]) tracks[*matched[track]] = own[track];
    }
    return matched;
  }

  std::optional<uint32_t> FreeSlotFor(uint32_t track) const {
    // Only slots of the same kind are searched. If there were 4 streams of a kind, track 6 would
    // look through slots 4 to 7.
    const uint32_t first = track - track % StreamsOfAKind, end = std::min(first + StreamsOfAKind, TrackSlots);
    for (uint32_t slot = first; slot < end; ++slot)
      if (!tracks[slot]) return slot;
    return std::nullopt;
  }

  // Whether what is shown before the first key frame can be decoded, only a decoder knows.
  void FollowMainTrack(const TrackPacket& packet) {
    if (packet.isKeyFrame && !keyFrameTime) keyFrameTime = packet.presentationTime;
    // Next has already set isDoubtful for this packet, so a change here counts from the next one.
    // Frames shown before the key frame leave the mark in place.
    if (keyFrameTime && packet.presentationTime > *keyFrameTime) isBehindSeam = false;
  }

  int64_t DurationOf(const TrackPacket& packet) const {
    const Track& track = *tracks[packet.track];
    // Without a duration of its own, a packet lasts one frame: 0.04 seconds at 25 frames per
    // second.
    return packet.duration                    ? packet.duration
           : track.kind == Track::Kind::Video ? SecondsToTicks(1 / track.frameRate)
                                              : track.AudioDuration(track.CodecFrameSamples());
  }

  // The groups need the old shift, so the new one is set last. With a shift of 1000 and an end of
  // 4000, a group from 500 with an open stop becomes 1500 to 4000. An open headless time stays as
  // it is, since adding to it would overflow.
  void BeginNextPart() {
    for (uint32_t track = 0; track < StreamsOfAKind; ++track)
      for (const auto& [start, stop, headless] : parts[current]->incompleteGroups[track])
        if (const auto slot = slots[current][track])
          incompleteGroups[*slot].push_back({start + shift, stop == INT64_MAX ? end : stop + shift,
                                             headless == INT64_MAX ? headless : headless + shift});
    hasUnknownVideo |= parts[current]->hasUnknownVideo;
    hasUnknownSound |= parts[current]->hasUnknownSound;
    // The part is freed here, so all that is needed of it must have been taken before.
    parts[current++].reset();
    hasMetDamage = isBehindSeam = true;
    keyFrameTime.reset();
    shift = end;
  }

  std::vector<std::unique_ptr<Salvage>> parts;
  std::vector<Slots> slots; // of the output, for the tracks of each part
  size_t current = 0;
  uint32_t mainTrack = 0;
  int64_t shift = 0, end = 0;          // All tracks of a part follow the longest one before them, and so stay in sync.
  std::optional<int64_t> keyFrameTime; // of the first one in the part
  bool isBehindSeam = false;
};

} // namespace

std::unique_ptr<Salvage> ReadParts(const std::string& name, const std::vector<FilePart>& places) {
  constexpr uint64_t MostWithoutMedia = 4096; // Some programs leave a header of this size and nothing else.
  std::vector<std::unique_ptr<Salvage>> parts;
  std::vector<Track> videos;
  for (const FilePart& place : places) {
    // Null is kept for now, so that parts and places share their indexes. Videos are gathered from
    // all places first, and an unfinished part can use the parameters of a later one.
    parts.push_back(ReadDemuxedPackets(name, place));
    if (parts.back() && parts.back()->tracks[0]) videos.push_back(*parts.back()->tracks[0]);
  }
  bool isComplete = true;
  for (size_t part = 0; part < places.size() && places.size() > 1; ++part) {
    if (parts[part]) continue;
    const FilePart& place = places[part];
    const auto file = std::make_shared<platform::InputFile>();
    if (!file->Open(name)) return nullptr;
    file->BridgeUnreadable();
    file->ShowPart(place.start, place.end - place.start);
    if ((parts[part] = ReadUnfinished(file, videos))) continue;
    CompanionLog("Repair: %s: what begins at byte %s can't be read", name.c_str(), std::to_string(place.start).c_str());
    // Only a place that is a file and holds more than those few bytes makes the result incomplete.
    isComplete &= !place.isFile || file->Size() <= MostWithoutMedia;
  }
  std::erase(parts, nullptr);
  if (parts.empty()) return nullptr;
  // A single part is returned as it is, without slots or shifts.
  auto joined = parts.size() < 2 ? std::move(parts[0]) : std::make_unique<JoinedParts>(std::move(parts));
  joined->isComplete &= isComplete;
  return joined;
}

} // namespace orva::repair
