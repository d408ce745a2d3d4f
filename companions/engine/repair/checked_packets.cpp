// A damaged sector leaves packets that look whole. Their syntax tells most of them, and a decoder the others. So each
// video packet is held back until the decoder has refused it or has returned its frame, which may be marked as damaged.
// That alone counts, and what the container knows for sure: not every packet has a frame of its own, and frames come in
// an order and with times that say nothing about damage.
#include "companions/engine/libav_log.h"
#include "companions/engine/repair/frame_judge.h"
#include "companions/engine/repair/salvage.h"
#include "companions/engine/source/decoders.h"
#include "companions/engine/stream_times.h"
#include "companions/engine/syntax/closed_gop.h"
#include "companions/engine/syntax/h264_restart.h"
#include "companions/engine/syntax/h265_link.h"
#include "companions/engine/syntax/h265_references.h"
#include "companions/engine/syntax/mpeg2_references.h"

#include <deque>

namespace orva::repair {
namespace {

using namespace containers;
using namespace source;

// Cameras write messages (SEI) that break the rules, and a strict decoder then refuses the frame.
std::vector<uint8_t> WithoutMessages(Bytes frame) {
  constexpr uint8_t StartCode[] = {0, 0, 0, 1}, EarlyMessage = 39, LateMessage = 40;
  std::vector<uint8_t> rest;
  Bytes units = frame;
  for (Bytes unit = NextUnit(units); !unit.empty(); unit = NextUnit(units)) {
    const int type = unit[0] >> 1 & 63;
    if (type == EarlyMessage || type == LateMessage) continue;
    Append(rest, StartCode);
    Append(rest, unit);
  }
  return rest;
}

SourcePacket ForDecoder(uint32_t codec, const TrackPacket& from) {
  SourcePacket packet;
  if (codec == color::H265)
    packet.SetData(WithoutMessages(from.data));
  else
    packet.SetData(from.data);
  packet.libav->pts = from.presentationTime;
  packet.libav->dts = from.decodeTime;
  if (from.isKeyFrame) packet.libav->flags |= AV_PKT_FLAG_KEY;
  return packet;
}

// Returns whether other frames may be predicted from this one.
bool IsReference(uint32_t codec, Bytes packet) {
  for (Bytes unit = NextUnit(packet); codec == color::H264 && !unit.empty(); unit = NextUnit(packet))
    if (const uint8_t type = h264::TypeOf(unit); type == h264::SliceUnit || type == h264::IdrUnit) return unit[0] >> 5;
  return true;
}

// Decoders complain about damage inside a frame, too, which harms no other unless that refers to it.
bool IsAboutReference(std::string_view message) {
  return std::ranges::any_of(std::initializer_list<std::string_view>{"eference", "ref ", "POC", "gap", "short term"},
                             [&](std::string_view word) { return message.find(word) != message.npos; });
}

// Each reference frame of H.264 raises the frame number by 1. A decoder just makes up for one that is missing.
class ReferenceCount {
 public:
  bool IsOneMissingBefore(Bytes packet) {
    for (Bytes unit = NextUnit(packet); !unit.empty(); unit = NextUnit(packet)) {
      const uint8_t type = h264::TypeOf(unit);
      if (type == h264::SequenceSetUnit || type == h264::PictureSetUnit) parser.AddParameterSet(unit);
      if (type == h264::IdrUnit) return last = 0, false;
      if (type != h264::SliceUnit) continue;
      const std::optional<h264::SliceHeader> slice = parser.Read(unit);
      if (!slice) break;
      const uint32_t range = 1u << slice->sequence.frameNumberBits, number = slice->frameNumber;
      const bool isNext = !last || number == *last || number == (*last + 1) % range;
      if (slice->isReference) last = number;
      return !isNext;
    }
    return false;
  }

 private:
  h264::SliceParser parser;
  std::optional<uint32_t> last;
};

// Returns whether a frame is shown before one that came earlier, as B-frames are. Near damage a time may be far off.
bool IsShownEarly(int64_t time, const std::deque<int64_t>& recentTimes) {
  return std::ranges::any_of(recentTimes,
                             [&](int64_t other) { return other > time && other - time < TicksPerSecond / 2; });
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
  struct Held {
    TrackPacket packet;
    std::vector<uint8_t> bytes;
    int64_t number = 0; // of a video packet in its lane
    Verdict verdict = Verdict::Good;
    bool isDoubtful = false, isDamaged = false, lacksReference = false;
    bool followsLoss = false; // by the count of reference frames, of which a key frame needs none
    std::vector<UsedReferences> references = {};
  };
  struct Lane {
    std::unique_ptr<VideoDecoder> decoder; // null: what comes here is not checked
    ReferenceCount references;
    h265::References named;
    std::optional<mpeg2::References> counted; // of MPEG-2
    int64_t sent = 0;
    std::optional<int64_t> firstKeyFrame; // its number
    bool hasUnderstood = false;           // one that complains about everything since then is no judge
    std::optional<int64_t> keyFrameTime;  // of the last key frame that was passed on
    bool isBroken = false;                // the last packet was
    bool awaitsKeyFrame = false, hasLostLead = false;
    std::optional<h264::Restart> restart; // of H.264 that it can follow
    std::deque<int64_t> recentTimes;      // at which the last frames are shown

    void NoteTime(int64_t time) {
      constexpr size_t MostTimes = 16;
      recentTimes.push_back(time);
      if (recentTimes.size() > MostTimes) recentTimes.pop_front();
    }
  };

  bool ReadOne();
  bool IsInIncompleteGroup(const TrackPacket& packet) const;
  static void Open(Lane& lane, const Track& track);
  void DecodeVideo(Held& held);
  bool IsGoodAudio(const Held& held);
  void TakeFrames(uint32_t track);
  void Settle(uint32_t track, int64_t end);
  bool IsSettled(const Held& held) const;
  bool IsOfUse(Held& held);
  bool AreReferencesThere(Lane& lane, const Held& held);
  void Follow(Lane& lane, Held& held, bool isLeftOut, bool isLeading);
  std::optional<int64_t> MissingTime(const Held& held) const;
  void BeginGroup(Lane& lane, Held& keyFrame, bool lacksNamed);
  static StoredPacket AsStored(const Held& held);
  static bool Rewrite(Lane& lane, Held& held, bool isLeftOut);
  void BeginAnewAt(Held& keyFrame);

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

void CheckedPackets::Open(Lane& lane, const Track& track) {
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

bool CheckedPackets::IsInIncompleteGroup(const TrackPacket& packet) const {
  if (packet.track >= FirstAudioTrack) return false;
  const std::vector<GroupTimes>& own = groups[packet.track];
  const auto later = std::ranges::upper_bound(own, packet.decodeTime, {}, &GroupTimes::start);
  return later != own.begin() && packet.decodeTime < later[-1].end;
}

// Returns false at the end, when all verdicts are known.
bool CheckedPackets::ReadOne() {
  if (isAtEnd) return false;
  const std::optional<TrackPacket> packet = inner->Next();
  hasMetDamage |= inner->hasMetDamage;
  if (packet) {
    Held& held = queue.emplace_back(Held{*packet, {packet->data.begin(), packet->data.end()}});
    held.packet.data = held.bytes;
    held.isDoubtful = inner->isDoubtful || IsInIncompleteGroup(*packet);
    held.isDamaged = inner->isDamaged;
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
  if (track.IsCompressedVideo() && !isVideoSound && !lane.sent) Open(lane, track);
  held.number = lane.sent++;
  if (held.packet.isKeyFrame && !lane.firstKeyFrame) lane.firstKeyFrame = held.number;
  if (!lane.decoder) return;
  if (held.isDamaged) { // Its garbage would only confuse the decoder.
    held.verdict = Verdict::Broken;
    return Settle(held.packet.track, lane.sent - LongestDelay);
  }
  held.verdict = Verdict::Pending;
  const SourcePacket packet = ForDecoder(track.codec, held.packet);
  packet.libav->pts = held.number; // which its frame will have, too
  const uint64_t refused = lane.decoder->RefusedPackets();
  bool hasLostSlice = false, hasComplaint = false;
  const LibavMessageTap tap([&](std::string_view message) {
    const bool isAboutReference = IsAboutReference(message);
    if (message.starts_with("mmco") || (track.codec == color::H265 && isAboutReference)) return;
    hasLostSlice |= message.starts_with("decode_slice_header error");
    (isAboutReference ? held.lacksReference : hasComplaint) = true;
  });
  if (track.codec == color::H264) held.lacksReference = lane.references.IsOneMissingBefore(held.bytes);
  held.followsLoss = held.lacksReference && held.isDoubtful;
  lane.decoder->Send(packet);
  TakeFrames(held.packet.track);
  const bool countsComplaints = held.isDoubtful && !held.packet.isKeyFrame;
  held.lacksReference = held.lacksReference && countsComplaints;
  if (lane.decoder->RefusedPackets() > refused || hasLostSlice || (hasComplaint && countsComplaints))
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
        held.verdict = frame.decode_error_flags ? Verdict::Broken : Verdict::Good;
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

// A lost frame takes those with it that refer to it. H.265 names them, and H.264 and MPEG-2 count them. In other codecs
// they go up to the next key frame, and of those that are shown before it all that are decoded behind it, unless they
// need nothing older.
bool CheckedPackets::IsOfUse(Held& held) {
  const TrackPacket& packet = held.packet;
  if (packet.track >= FirstAudioTrack) {
    hasMetDamage |= held.verdict == Verdict::Broken;
    return held.verdict != Verdict::Broken;
  }
  Lane& lane = lanes[packet.track];
  lane.NoteTime(packet.presentationTime);
  // The second field of a frame shares its fate.
  const bool mustHaveFrame =
      tracks[packet.track]->codec == color::Mpg2 && !mpeg2::ReadPicture(held.bytes).value_or(mpeg2::Picture()).isField;
  lane.isBroken = held.isDamaged || held.verdict == Verdict::Broken ||
                  (held.verdict == Verdict::HasNoFrame && (lane.isBroken || mustHaveFrame));
  const bool lacksNamed = !AreReferencesThere(lane, held) && !lane.isBroken;
  lane.isBroken |= lacksNamed && !packet.isKeyFrame;
  hasMetDamage |= lane.isBroken;
  if (packet.isKeyFrame && !lane.isBroken) BeginGroup(lane, held, lacksNamed);
  const bool isLeading = lane.keyFrameTime && packet.presentationTime < *lane.keyFrameTime && !packet.isKeyFrame;
  const bool isLeftOut = lane.isBroken || lane.awaitsKeyFrame || (isLeading && lane.hasLostLead);
  Follow(lane, held, isLeftOut, isLeading);
  return !isLeftOut && !lane.awaitsKeyFrame;
}

// Tells those that know the references what becomes of the frame.
void CheckedPackets::Follow(Lane& lane, Held& held, bool isLeftOut, bool isLeading) {
  const uint32_t codec = tracks[held.packet.track]->codec;
  if (lane.counted) {
    lane.counted->Keep(!isLeftOut);
  } else if (codec == color::H265 && !isVideoSound) {
    if (!isLeftOut) lane.named.Keep();
  } else if (lane.restart) {
    if (!lane.awaitsKeyFrame)
      lane.awaitsKeyFrame = (isLeftOut && held.packet.isKeyFrame) || !Rewrite(lane, held, isLeftOut);
  } else if (lane.isBroken && (held.lacksReference || IsReference(codec, held.bytes))) {
    (isLeading ? lane.hasLostLead : lane.awaitsKeyFrame) = true;
  }
}

bool CheckedPackets::AreReferencesThere(Lane& lane, const Held& held) {
  const Track& track = *tracks[held.packet.track];
  if (track.codec == color::Mpg2) {
    if (!lane.counted) lane.counted.emplace(track.frameRate);
    if (!lane.isBroken) return lane.counted->AreThere(held.bytes, held.isDoubtful);
    lane.counted->PassDamaged(IsShownEarly(held.packet.presentationTime, lane.recentTimes));
    return false;
  }
  if (lane.isBroken) return true; // Who knows what it says?
  if (track.codec == color::H265) return isVideoSound || lane.named.AreThere(held.bytes);
  if (!lane.restart) return !held.lacksReference;
  const auto loss = held.isDoubtful ? std::optional(h264::References::Loss{MissingTime(held)}) : std::nullopt;
  return lane.restart->AreReferencesThere(AsStored(held), held.references, loss).value_or(!held.lacksReference);
}

// Returns when a frame that has vanished would be shown, if it is a single one. The packets around it are in the queue.
std::optional<int64_t> CheckedPackets::MissingTime(const Held& held) const {
  constexpr size_t MostTimes = 32;
  const uint32_t track = held.packet.track;
  std::vector<int64_t> times(lanes[track].recentTimes.begin(), lanes[track].recentTimes.end());
  for (const Held& next : queue)
    if (next.packet.track == track && times.size() < MostTimes) times.push_back(next.packet.presentationTime);
  std::ranges::sort(times);
  int64_t usual = INT64_MAX;
  for (size_t i = 1; i < times.size(); ++i) usual = std::min(usual, times[i] - times[i - 1]);
  std::optional<int64_t> missing;
  for (size_t i = 1; i < times.size(); ++i) {
    if (times[i] - times[i - 1] < usual + usual / 2) continue;
    if (missing || times[i] - times[i - 1] > 2 * usual + usual / 2) return std::nullopt;
    missing = times[i - 1] + usual;
  }
  return missing;
}

void CheckedPackets::BeginGroup(Lane& lane, Held& keyFrame, bool lacksNamed) {
  const uint32_t codec = tracks[keyFrame.packet.track]->codec;
  const bool isFirst = !std::exchange(lane.keyFrameTime, keyFrame.packet.presentationTime);
  const bool followsLoss =
      std::exchange(lane.awaitsKeyFrame, false) || keyFrame.followsLoss || (lacksNamed && !isFirst);
  const bool isClosed = BeginsClosedGop(codec, keyFrame.bytes);
  lane.hasLostLead = followsLoss && !isClosed;
  if (followsLoss) BeginAnewAt(keyFrame);
  if (codec == color::H264 && !lane.restart && (isFirst || isClosed))
    lane.restart.emplace(/*isBehindOtherVideo=*/false);
}

StoredPacket CheckedPackets::AsStored(const Held& held) {
  return {.data = held.bytes, .presentationTime = held.packet.presentationTime};
}

// Returns false when the stream can't go on here before the next key frame.
bool CheckedPackets::Rewrite(Lane& lane, Held& held, bool isLeftOut) {
  StoredPacket packet = AsStored(held);
  if (!lane.restart->Rewrite(packet, isLeftOut)) return false;
  if (!packet.owner) return true; // it stays as it is
  held.bytes.assign(packet.data.begin(), packet.data.end());
  held.packet.data = held.bytes;
  return true;
}

// The key frame of an open GOP goes on counting from the frames before it. Behind a loss a decoder would take what
// follows for earlier frames. Whether H.264 can begin anew here shows within the next frames.
void CheckedPackets::BeginAnewAt(Held& keyFrame) {
  const uint32_t track = keyFrame.packet.track, codec = tracks[track]->codec;
  if (codec == color::H265) h265::MarkBrokenLink(keyFrame.bytes);
  lanes[track].restart.reset();
  if (codec != color::H264 || IsKeyFrame(codec, keyFrame.bytes)) return; // An IDR frame begins anew by itself.
  h264::Restart trial;
  const auto canTake = [&](const Held& held) {
    StoredPacket packet = AsStored(held);
    const bool isLeading = held.packet.presentationTime < keyFrame.packet.presentationTime && !held.packet.isKeyFrame;
    return trial.Rewrite(packet, isLeading);
  };
  bool isPossible = canTake(keyFrame);
  constexpr size_t MostAhead = 1024; // packets of all tracks
  for (size_t next = 0; isPossible && !trial.IsSettled() && next < MostAhead; ++next) {
    while (next >= queue.size() && ReadOne()) continue;
    if (next >= queue.size()) break;
    if (queue[next].packet.track == track) isPossible = canTake(queue[next]);
  }
  if (isPossible && (trial.IsSettled() || isAtEnd)) lanes[track].restart.emplace();
}

std::optional<TrackPacket> CheckedPackets::Next() {
  const OwnLibavWork work;
  for (;;) {
    while (queue.empty() || !IsSettled(queue.front()))
      if (!ReadOne()) return std::nullopt;
    current = std::move(queue.front());
    queue.pop_front();
    heldBytes -= current.bytes.size();
    if (IsOfUse(current)) return current.packet;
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
