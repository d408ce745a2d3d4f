// A damaged sector leaves packets that look whole. Their syntax tells most of them, and a decoder the others. So each
// video packet is held back until the decoder has refused it or has returned its frame, which may be marked as damaged.
// That alone counts, and what the container knows for sure: not every packet has a frame of its own, and frames come in
// an order and with times that say nothing about damage.
#include "companions/engine/libav_log.h"
#include "companions/engine/repair/frame_chain.h"
#include "companions/engine/repair/frame_judge.h"
#include "companions/engine/source/decoders.h"
#include "companions/engine/stream_times.h"
#include "companions/engine/syntax/h265_references.h"

#include <deque>

namespace orva::repair {
namespace {

using namespace containers;
using namespace source;

// Cameras write messages (SEI) that break the rules, and a strict decoder then refuses the frame. Some software marks
// its own as the slices of a key frame to which no other may refer, which can't be.
bool IsMisleading(uint32_t codec, Bytes unit) {
  constexpr uint8_t EarlyMessage = 39, LateMessage = 40, UselessKeyFrame = 5;
  const int type = unit[0] >> 1 & 63;
  return codec == color::H265 ? type == EarlyMessage || type == LateMessage : unit[0] == UselessKeyFrame;
}

std::vector<uint8_t> WithoutMisleading(uint32_t codec, Bytes frame) {
  constexpr uint8_t StartCode[] = {0, 0, 0, 1};
  std::vector<uint8_t> rest;
  Bytes units = frame;
  for (Bytes unit = NextUnit(units); !unit.empty(); unit = NextUnit(units)) {
    if (IsMisleading(codec, unit)) continue;
    Append(rest, StartCode);
    Append(rest, unit);
  }
  return rest;
}

SourcePacket ForDecoder(uint32_t codec, const TrackPacket& from) {
  SourcePacket packet;
  if (codec == color::H265 || codec == color::H264)
    packet.SetData(WithoutMisleading(codec, from.data));
  else
    packet.SetData(from.data);
  packet.libav->pts = from.presentationTime;
  packet.libav->dts = from.decodeTime;
  if (from.isKeyFrame) packet.libav->flags |= AV_PKT_FLAG_KEY;
  return packet;
}

// Decoders complain about damage inside a frame, too, which harms no other unless that refers to it.
bool IsAboutReference(std::string_view message) {
  return std::ranges::any_of(std::initializer_list<std::string_view>{"eference", "ref ", "POC", "gap", "short term"},
                             [&](std::string_view word) { return message.find(word) != message.npos; });
}

class CheckedPackets final : public Salvage {
 public:
  CheckedPackets(std::unique_ptr<Salvage> inner, bool isVideoSound, IncompleteGroups groups)
      : inner(std::move(inner)), isVideoSound(isVideoSound), groups(std::move(groups)) {
    tracks = this->inner->tracks;
    tags = this->inner->tags;
    isComplete = this->inner->isComplete;
  }

  std::optional<TrackPacket> Next() override;

 private:
  enum class Verdict { Pending, Good, Broken, HasNoFrame };
  // A packet of another track has no more than these of a frame: its data, and whether it is broken.
  struct Held : CheckedFrame {
    int64_t number = 0; // of a video packet in its lane
    Verdict verdict = Verdict::Good;
    // Its data was followed to the end. What a decoder dislikes inside is a feature that it lacks.
    bool isWhole = false;
  };
  struct Lane {
    std::unique_ptr<VideoDecoder> decoder; // null: what comes here is not checked
    std::unique_ptr<FrameChain> chain;     // null: nothing is lost here
    int64_t sent = 0;
    std::optional<int64_t> firstKeyFrame; // its number
    bool hasUnderstood = false;           // one that complains about everything since then is no judge
    bool isBroken = false;                // the last packet was
    int64_t lastDecodeTime = INT64_MIN;   // of those that were returned
  };

  bool ReadOne();
  const GroupTimes* FindIncompleteGroup(const TrackPacket& packet) const;
  void Open(Lane& lane, uint32_t track);
  void DecodeVideo(Held& held);
  bool IsGoodAudio(const Held& held);
  void TakeFrames(uint32_t track);
  void Settle(uint32_t track, int64_t end);
  bool IsSettled(const Held& held) const;
  bool IsOfUse(Held& held);
  const CheckedFrame* Ahead(uint32_t track, size_t place);
  void KeepDecodeOrder(TrackPacket& packet);

  const std::unique_ptr<Salvage> inner;
  const bool isVideoSound;
  const IncompleteGroups groups;
  std::array<Lane, StreamsOfAKind> lanes;
  struct AudioLane {
    std::unique_ptr<AudioDecoder> decoder;
    bool hasUnderstood = false;
  };
  std::array<AudioLane, StreamsOfAKind> audioDecoders;
  std::deque<Held> queue;
  size_t heldBytes = 0;
  Held current;
  bool isAtEnd = false;
};

void CheckedPackets::Open(Lane& lane, uint32_t number) {
  const Track& track = *tracks[number];
  lane.chain = FrameChain::For(track, inner->hasTimes, [this, number](size_t place) { return Ahead(number, place); });
  // To judge frames of AV1, they have been decoded already.
  if (!track.IsCompressedVideo() || track.codec == color::Av01) return;
  StreamInfo stream = DescribeVideoStream(track.codec, track.frameRate);
  const std::shared_ptr<AVCodecParameters> parameters = CopyParameters(*stream.parameters);
  parameters->video_delay = MostReordered; // the decoder would guess, and drop the frames for which it guesses too low
  stream.parameters = parameters;
  lane.decoder = std::make_unique<VideoDecoder>();
  if (lane.decoder->Open(stream, Vendor::Software, VideoDecoder::Threads::Checking))
    lane.decoder->ShowDamagedFrames();
  else
    lane.decoder.reset();
}

// Returns null for a packet in a group from which nothing is missing.
const GroupTimes* CheckedPackets::FindIncompleteGroup(const TrackPacket& packet) const {
  if (packet.track >= FirstAudioTrack) return nullptr;
  const std::vector<GroupTimes>& own = groups[packet.track];
  const auto later = std::ranges::upper_bound(own, packet.decodeTime, {}, &GroupTimes::start);
  return later != own.begin() && packet.decodeTime < later[-1].end ? &later[-1] : nullptr;
}

// Returns false at the end, when all verdicts are known.
bool CheckedPackets::ReadOne() {
  if (isAtEnd) return false;
  const std::optional<TrackPacket> packet = inner->Next();
  hasMetDamage |= inner->hasMetDamage;
  if (packet) {
    Held& held = queue.emplace_back(Held{{*packet, {packet->data.begin(), packet->data.end()}}});
    held.packet.data = held.bytes;
    const GroupTimes* const group = FindIncompleteGroup(*packet);
    held.isDoubtful = inner->isDoubtful || group;
    held.isBroken = inner->isDamaged || (group && packet->decodeTime >= group->headless);
    held.isWhole = inner->isWhole && tracks[packet->track]->codec == color::H264;
    held.references = inner->references;
    heldBytes += held.bytes.size();
    if (packet->track < FirstAudioTrack) DecodeVideo(held);
    if (tracks[packet->track]->kind == Track::Kind::Audio && !IsGoodAudio(held)) held.verdict = Verdict::Broken;
    return true;
  }
  isAtEnd = true;
  for (uint32_t track = 0; track < lanes.size(); ++track) {
    if (!lanes[track].decoder) continue;
    lanes[track].decoder->Drain();
    TakeFrames(track);
    Settle(track, lanes[track].sent);
  }
  return true;
}

// Audio is decoded at once, and its decoders complain about all that they have to guess.
bool CheckedPackets::IsGoodAudio(const Held& held) {
  const Track& track = *tracks[held.packet.track];
  if (track.IsPcm()) return true;
  auto& [decoder, hasUnderstood] = audioDecoders[held.packet.track - FirstAudioTrack];
  if (!decoder) {
    decoder = std::make_unique<AudioDecoder>();
    decoder->Open(DescribeAudioStream(track.codec, track.Pcm()));
  }
  SourcePacket packet;
  packet.SetData(held.bytes);
  bool isGood = true;
  const LibavMessageTap tap([&](std::string_view) { isGood = false; });
  decoder->Send(packet);
  bool hasSound = false;
  while (decoder->Receive()) hasSound = true;
  isGood &= hasSound;
  hasUnderstood |= isGood;
  return isGood || !hasUnderstood;
}

void CheckedPackets::DecodeVideo(Held& held) {
  constexpr int64_t LongestDelay = 40; // packets: 16 frames that wait to be shown may be of two fields each
  constexpr size_t MostBytes = 512 << 20;
  Lane& lane = lanes[held.packet.track];
  const Track& track = *tracks[held.packet.track];
  if (!isVideoSound && !lane.sent) Open(lane, held.packet.track);
  held.number = lane.sent++;
  if (held.packet.isKeyFrame && !lane.firstKeyFrame) lane.firstKeyFrame = held.number;
  if (!lane.decoder) return;
  // Its garbage would only confuse the decoder.
  if (held.isBroken) return Settle(held.packet.track, lane.sent - LongestDelay);
  held.verdict = Verdict::Pending;
  const SourcePacket packet = ForDecoder(track.codec, held.packet);
  packet.libav->pts = held.number; // which its frame will have, too
  const uint64_t refused = lane.decoder->RefusedPackets();
  bool hasLostSlice = false, hasComplaint = false;
  const LibavMessageTap tap([&](std::string_view message) {
    if (message.starts_with("mmco")) return;
    hasLostSlice |= message.starts_with("decode_slice_header error");
    (IsAboutReference(message) ? held.lacksReference : hasComplaint) = true;
  });
  lane.decoder->Send(packet);
  TakeFrames(held.packet.track);
  const bool countsComplaints = held.isDoubtful && !held.packet.isKeyFrame;
  held.lacksReference = held.lacksReference && countsComplaints;
  if (lane.decoder->RefusedPackets() > refused || hasLostSlice || (hasComplaint && countsComplaints && !held.isWhole))
    held.verdict = Verdict::Broken;
  Settle(held.packet.track, heldBytes > MostBytes ? lane.sent : lane.sent - LongestDelay);
}

void CheckedPackets::TakeFrames(uint32_t track) {
  Lane& lane = lanes[track];
  while (lane.decoder->Receive()) {
    const AVFrame& frame = lane.decoder->Frame();
    lane.hasUnderstood |= !frame.decode_error_flags;
    for (Held& held : queue)
      if (held.packet.track == track && held.number == frame.pts && held.verdict == Verdict::Pending)
        held.verdict = frame.decode_error_flags && !held.isWhole ? Verdict::Broken : Verdict::Good;
  }
}

// The decoder no longer holds frames of the packets before `end`. If it has complained about all from the first key
// frame on, it is no judge.
void CheckedPackets::Settle(uint32_t track, int64_t end) {
  Lane& lane = lanes[track];
  if (end <= 0) return;
  const bool hadItsChance = end == lane.sent || (lane.firstKeyFrame && end > *lane.firstKeyFrame);
  if (!lane.hasUnderstood && hadItsChance) lane.decoder.reset();
  for (Held& held : queue) {
    if (held.packet.track != track) continue;
    if (!lane.decoder) held.verdict = Verdict::Good;
    if (held.verdict == Verdict::Pending && held.number < end) held.verdict = Verdict::HasNoFrame;
  }
}

bool CheckedPackets::IsSettled(const Held& held) const {
  if (held.packet.track >= FirstAudioTrack) return true;
  const Lane& lane = lanes[held.packet.track];
  return held.verdict != Verdict::Pending && (lane.hasUnderstood || !lane.decoder);
}

// Returns the frame of a track that comes so many places behind the current one, or null at the end.
const CheckedFrame* CheckedPackets::Ahead(uint32_t track, size_t place) {
  for (size_t next = 0;; ++next) {
    while ((next >= queue.size() || !IsSettled(queue[next])) && ReadOne()) continue;
    if (next >= queue.size()) return nullptr;
    queue[next].isBroken |= queue[next].verdict == Verdict::Broken;
    if (queue[next].packet.track == track && place-- == 0) return &queue[next];
  }
}

bool CheckedPackets::IsOfUse(Held& held) {
  const uint32_t track = held.packet.track;
  held.isBroken |= held.verdict == Verdict::Broken;
  bool isOfUse = !held.isBroken;
  if (track < FirstAudioTrack && lanes[track].chain) {
    Lane& lane = lanes[track];
    // Behind a gap, a decoder may also think that the next frames are late, and hide them.
    const bool isOfBrokenFrame = lane.isBroken && lane.chain->MayBeField(held.bytes);
    held.isBroken |=
        held.verdict == Verdict::HasNoFrame && (isOfBrokenFrame || !lane.chain->MayHaveNoFrame(held.bytes));
    isOfUse = lane.chain->Take(held);
    lane.isBroken = held.isBroken;
    held.packet.data = held.bytes;
  }
  hasMetDamage |= !isOfUse;
  return isOfUse;
}

// Some transport streams only say when frames are shown. libavformat guesses the rest, behind a loss some too late,
// even later than they are shown. All would be shown later then.
void CheckedPackets::KeepDecodeOrder(TrackPacket& packet) {
  constexpr int64_t LeastStep = TicksPerSecond / 1000;
  const auto latestOf = [](const TrackPacket& each) { return std::min(each.decodeTime, each.presentationTime); };
  int64_t& last = lanes[packet.track].lastDecodeTime;
  int64_t latest = latestOf(packet);
  for (int place = 0; place < MostReordered; ++place) {
    const CheckedFrame* const next = Ahead(packet.track, size_t(place));
    if (!next) break;
    const int64_t before = latestOf(next->packet) - (place + 1) * LeastStep;
    if (!next->isBroken && before > last) latest = std::min(latest, before);
  }
  last = packet.decodeTime = latest;
}

std::optional<TrackPacket> CheckedPackets::Next() {
  const OwnLibavWork work;
  for (;;) {
    while (queue.empty() || !IsSettled(queue.front()))
      if (!ReadOne()) return std::nullopt;
    current = std::move(queue.front());
    queue.pop_front();
    heldBytes -= current.bytes.size();
    if (!IsOfUse(current)) continue;
    // What has no decoder passes at once: raw frames have one order, and are too large to hold several.
    if (current.packet.track < FirstAudioTrack && lanes[current.packet.track].decoder) KeepDecodeOrder(current.packet);
    return current.packet;
  }
}

} // namespace

bool HasSoundVideo(Salvage& salvage) {
  const OwnLibavWork work;
  std::array<VideoDecoder, StreamsOfAKind> decoders;
  std::array<FrameJudge, StreamsOfAKind> judges;
  bool areSuspicious[StreamsOfAKind] = {};
  std::array<h265::References, StreamsOfAKind> references;
  for (uint32_t track = 0; track < FirstAudioTrack; ++track)
    if (const auto& video = salvage.tracks[track];
        video &&
        (video->codec != color::H265 || !decoders[track].Open(DescribeVideoStream(video->codec, video->frameRate),
                                                              Vendor::Software, VideoDecoder::Threads::CheckingAhead)))
      return false;
  const auto isSound = [](VideoDecoder& decoder) {
    while (decoder.Receive()) continue;
    return !decoder.RefusedPackets();
  };
  while (const std::optional<TrackPacket> packet = salvage.Next()) {
    if (salvage.isDoubtful) return false;
    if (packet->track >= FirstAudioTrack) continue;
    // A key frame names the references of others.
    if (!references[packet->track].AreThere(packet->data) && !packet->isKeyFrame) return false;
    references[packet->track].Keep();
    decoders[packet->track].Send(ForDecoder(color::H265, *packet));
    if (!isSound(decoders[packet->track])) return false;
    FrameJudge& judge = judges[packet->track];
    bool& isSuspicious = areSuspicious[packet->track];
    const FrameJudge::Finding finding = judge.Look(color::H265, packet->data);
    isSuspicious |= finding != FrameJudge::Finding::None;
    if (finding == FrameJudge::Finding::Damage || (isSuspicious && judge.HasFoundWhole())) return false;
  }
  for (VideoDecoder& decoder : decoders) decoder.Drain();
  return !salvage.hasMetDamage && std::ranges::all_of(decoders, isSound);
}

std::unique_ptr<Salvage> CheckPackets(std::unique_ptr<Salvage> salvage, bool isVideoSound, IncompleteGroups groups) {
  if (!isVideoSound) salvage = JudgeFrames(std::move(salvage));
  return std::make_unique<CheckedPackets>(std::move(salvage), isVideoSound, std::move(groups));
}

} // namespace orva::repair
