// A damaged sector leaves packets that look intact. The syntax shows the damage in most of them, and a decoder in the
// others. So each frame is held back until both have checked it. Frames that refer to a damaged one are left out with
// it.
#include "companions/bytes.h"
#include "companions/log.h"
#include "engine/libav_log.h"
#include "engine/repair/decoder_check.h"
#include "engine/repair/frame_chain.h"
#include "engine/repair/judged_packets.h"
#include "engine/stream_times.h"

#include <algorithm>
#include <utility>

namespace orva::repair {
namespace {

using namespace containers;

class CheckedPackets final : public Salvage {
 public:
  explicit CheckedPackets(std::unique_ptr<Salvage> source);

  std::optional<TrackPacket> Next() override;

 private:
  struct Video {
    VideoCheck check;
    const std::unique_ptr<FrameChain> chain;
    int64_t lastDts = INT64_MIN;                 // of those that were returned
    bool hasFrames = false, hasKeyFrame = false; // the latter: among those
  };

  bool ReadOne();
  void JudgeAudio();
  void JudgeVideo();
  const CheckedFrame* Ahead(uint32_t track, size_t place);
  bool IsOfUse(CheckedFrame& frame);
  void KeepDecodeOrder(TrackPacket& packet, int64_t& last);

  std::array<std::unique_ptr<Video>, StreamsOfAKind> videos;
  std::array<std::unique_ptr<AudioCheck>, StreamsOfAKind> audios;
  std::deque<CheckedFrame> queue;
  CheckedFrame current;
  bool isAtEnd = false;
  std::optional<JudgedPackets> judged;
};

CheckedPackets::CheckedPackets(std::unique_ptr<Salvage> source) : Salvage(*source) {
  for (uint32_t track = 0; track < StreamsOfAKind; ++track) {
    if (const std::optional<Track>& video = tracks[track]; video)
      videos[track].reset(new Video{
          VideoCheck(*video),
          FrameChain::For(*video, source->hasTimes, [this, track](size_t place) { return Ahead(track, place); })});
    if (const std::optional<Track>& audio = tracks[FirstAudioTrack + track])
      audios[track] = std::make_unique<AudioCheck>(*audio);
  }
  judged.emplace(std::move(source));
}

// Returns false at the end, when everything is known.
bool CheckedPackets::ReadOne() {
  if (isAtEnd) return false;
  std::optional<CheckedFrame> next = judged->Next();
  if (!next) {
    isAtEnd = true;
    for (const std::unique_ptr<Video>& video : videos)
      if (video) video->check.End();
    findings.Add(judged->Source().findings);
    JudgeAudio();
    return true;
  }
  CheckedFrame& frame = queue.emplace_back(std::move(*next));
  const uint32_t track = frame.packet.track;
  if (track >= FirstAudioTrack) {
    if (track < MetadataTrack) frame.isBroken |= audios[track - FirstAudioTrack]->IsDamaged(frame.bytes);
    return true;
  }
  videos[track]->hasFrames = true;
  videos[track]->check.Look(frame);
  return true;
}

// Phones store some audio a second time, for their own players, so one track that can be heard is enough.
void CheckedPackets::JudgeAudio() {
  bool isHeard = false;
  bool isLost = findings.Have(Finding::UnknownAudio);
  for (const std::unique_ptr<AudioCheck>& audio : audios) {
    if (!audio) continue;
    if (audio->HasRefusedMost()) CompanionLog("Repair: most of a sound track can't be decoded, and is left out");
    (audio->HasRefusedAlmostAll() ? isLost : isHeard) = true;
  }
  findings.Add(Finding::LostAudio, isLost && !isHeard);
}

// Some files only describe a video, and others have one that nothing describes.
void CheckedPackets::JudgeVideo() {
  bool isLost = false, isShown = false;
  for (const std::unique_ptr<Video>& video : videos) {
    isLost |= video && video->hasFrames && !video->hasKeyFrame;
    isShown |= video && video->hasKeyFrame;
  }
  findings.Add(Finding::LostVideo, isLost || (findings.Have(Finding::UnknownVideo) && !isShown));
}

// Returns the frame of a track that comes so many places behind the current one, or null at the end.
const CheckedFrame* CheckedPackets::Ahead(uint32_t track, size_t place) {
  for (size_t next = 0;; ++next) {
    while ((next >= queue.size() || queue[next].isBeingDecoded) && ReadOne()) continue;
    if (next >= queue.size()) return nullptr;
    if (queue[next].packet.track == track && place-- == 0) return &queue[next];
  }
}

// Some transport streams have PTS only. libavformat guesses the DTS, and after a loss some of them are later than the
// PTS. A muxer would then delay all frames.
void CheckedPackets::KeepDecodeOrder(TrackPacket& packet, int64_t& last) {
  constexpr int64_t LeastStep = TicksPerSecond / 1000;
  const auto latestOf = [](const TrackPacket& each) { return std::min(each.dts, each.pts); };
  int64_t latest = latestOf(packet);
  for (int place = 0; place < MostReordered; ++place) {
    const CheckedFrame* const next = Ahead(packet.track, size_t(place));
    if (!next) break;
    const int64_t before = latestOf(next->packet) - (place + 1) * LeastStep;
    if (!next->isBroken && before > last) latest = std::min(latest, before);
  }
  last = packet.dts = latest;
}

bool CheckedPackets::IsOfUse(CheckedFrame& frame) {
  const uint32_t track = frame.packet.track;
  if (track >= FirstAudioTrack) return !frame.isBroken;
  Video& video = *videos[track];
  if (!video.chain->Take(frame)) return false;
  frame.packet.data = frame.bytes;
  // Raw frames have one order, and are too large to hold several.
  if (tracks[track]->IsCompressedVideo()) KeepDecodeOrder(frame.packet, video.lastDts);
  return true;
}

std::optional<TrackPacket> CheckedPackets::Next() {
  const OwnLibavWork work;
  do {
    while (queue.empty() || queue.front().isBeingDecoded)
      if (!ReadOne()) return JudgeVideo(), std::nullopt;
    current = std::move(queue.front());
    queue.pop_front();
  } while (!IsOfUse(current));
  if (current.packet.track < FirstAudioTrack) videos[current.packet.track]->hasKeyFrame |= current.packet.isKeyFrame;
  return current.packet;
}

} // namespace

std::unique_ptr<Salvage> CheckPackets(std::unique_ptr<Salvage> source) {
  return std::make_unique<CheckedPackets>(std::move(source));
}

} // namespace orva::repair
