// A damaged sector leaves packets that look whole, and only a decoder finds out. So each video packet is held back
// until its frame has been decoded. Frames come in the order in which they are shown: one that is passed over is lost.
#include "companions/engine/libav_log.h"
#include "companions/engine/repair/salvage.h"
#include "companions/engine/source/decoders.h"

#include <deque>

namespace orva::repair {
namespace {

using namespace containers;
using namespace source;

// Cameras write messages (SEI) that break the rules, and a strict decoder then refuses the frame.
std::vector<uint8_t> WithoutMessages(const std::vector<uint8_t>& frame) {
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

class CheckedPackets final : public Salvage {
 public:
  explicit CheckedPackets(std::unique_ptr<Salvage> inner) : inner(std::move(inner)) {
    tracks = this->inner->tracks;
    tags = this->inner->tags;
    isComplete = this->inner->isComplete;
  }

  std::optional<TrackPacket> Next() override;

 private:
  enum class Verdict { Pending, Good, Broken };
  struct Held {
    TrackPacket packet;
    std::vector<uint8_t> bytes;
    Verdict verdict = Verdict::Good;
  };
  struct Lane {
    std::unique_ptr<VideoDecoder> decoder; // null: what comes here is not checked
    size_t pending = 0, good = 0;
    std::optional<int64_t> keyFrameTime; // of the last key frame that was passed on
    bool awaitsKeyFrame = false, followsLoss = false;
  };

  bool ReadOne();
  static void Open(Lane& lane, const Track& track);
  void DecodeVideo(Held& held);
  bool IsGoodAudio(const Held& held);
  void TakeFrames(uint32_t track);
  void Trust(uint32_t track);
  bool IsOfUse(const Held& held);

  const std::unique_ptr<Salvage> inner;
  std::array<Lane, StreamsOfAKind> lanes;
  struct AudioLane {
    std::unique_ptr<AudioDecoder> decoder;
    bool hasUnderstood = false; // one that complains about everything is no judge
  };
  std::array<AudioLane, StreamsOfAKind> audioDecoders;
  std::deque<Held> queue;
  size_t heldBytes = 0;
  Held current;
  bool isAtEnd = false;
};

// H.264 has reliable marks for damage, unless several frames are decoded at once. H.265 has none, but loses the frame.
void CheckedPackets::Open(Lane& lane, const Track& track) {
  using Threads = VideoDecoder::Threads;
  lane.decoder = std::make_unique<VideoDecoder>();
  if (lane.decoder->Open(DescribeVideoStream(track.codec, track.frameRate), Vendor::Software,
                         track.codec == color::H265 ? Threads::Checking : Threads::Slices))
    lane.decoder->ShowDamagedFrames();
  else
    lane.decoder.reset();
}

// Returns false at the end, when all verdicts are known.
bool CheckedPackets::ReadOne() {
  if (isAtEnd) return false;
  const std::optional<TrackPacket> packet = inner->Next();
  hasMetDamage |= inner->hasMetDamage;
  if (packet) {
    Held& held = queue.emplace_back(Held{*packet, {packet->data.begin(), packet->data.end()}});
    held.packet.data = held.bytes;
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
    if (!lanes[track].good) Trust(track);
  }
  for (Held& held : queue)
    if (held.verdict == Verdict::Pending) held.verdict = Verdict::Broken;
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
  constexpr size_t MostPending = 300, MostBytes = 256 << 20;
  Lane& lane = lanes[held.packet.track];
  const Track& track = *tracks[held.packet.track];
  if (track.IsCompressedVideo() && !lane.decoder && !lane.good && !lane.pending) Open(lane, track);
  if (!lane.decoder) return;
  held.verdict = Verdict::Pending;
  ++lane.pending;
  SourcePacket packet;
  packet.SetData(track.codec == color::H265 ? WithoutMessages(held.bytes) : held.bytes);
  packet.libav->pts = held.packet.presentationTime;
  packet.libav->dts = held.packet.decodeTime;
  if (held.packet.isKeyFrame) packet.libav->flags |= AV_PKT_FLAG_KEY;
  lane.decoder->Send(packet);
  TakeFrames(held.packet.track);
  if (lane.pending > MostPending || heldBytes > MostBytes) Trust(held.packet.track);
}

void CheckedPackets::TakeFrames(uint32_t track) {
  Lane& lane = lanes[track];
  while (lane.decoder->Receive()) {
    const int64_t time = lane.decoder->Frame().pts;
    const bool isDamaged = lane.decoder->Frame().decode_error_flags;
    lane.good += !isDamaged;
    if (!lane.good) continue; // a decoder that complains about everything is no judge
    for (Held& held : queue) {
      if (held.packet.track != track || held.verdict != Verdict::Pending || held.packet.presentationTime > time)
        continue;
      const bool isShown = held.packet.presentationTime == time;
      held.verdict = isShown && !isDamaged ? Verdict::Good : Verdict::Broken;
      --lane.pending;
    }
  }
}

// This decoder is of no help: it can't read the stream, or its frames have other times than their packets.
void CheckedPackets::Trust(uint32_t track) {
  lanes[track].decoder.reset();
  lanes[track].good = 1;
  for (Held& held : queue)
    if (held.packet.track == track && held.verdict == Verdict::Pending) held.verdict = Verdict::Good;
}

// Frames that are shown before their key frame need the ones before it, and their loss costs no others.
bool CheckedPackets::IsOfUse(const Held& held) {
  const TrackPacket& packet = held.packet;
  const bool isBroken = held.verdict == Verdict::Broken;
  hasMetDamage |= isBroken;
  if (packet.track >= FirstAudioTrack) return !isBroken;
  Lane& lane = lanes[packet.track];
  const bool isLeading = lane.keyFrameTime && packet.presentationTime < *lane.keyFrameTime;
  if (isBroken) {
    lane.awaitsKeyFrame |= !isLeading;
    return false;
  }
  if (packet.isKeyFrame) {
    lane.keyFrameTime = packet.presentationTime;
    lane.followsLoss = std::exchange(lane.awaitsKeyFrame, false);
  }
  return !lane.awaitsKeyFrame && !(isLeading && !packet.isKeyFrame && lane.followsLoss);
}

std::optional<TrackPacket> CheckedPackets::Next() {
  const OwnLibavWork work;
  for (;;) {
    while (queue.empty() || queue.front().verdict == Verdict::Pending)
      if (!ReadOne()) return std::nullopt;
    current = std::move(queue.front());
    queue.pop_front();
    heldBytes -= current.bytes.size();
    if (IsOfUse(current)) return current.packet;
  }
}

} // namespace

std::unique_ptr<Salvage> CheckPackets(std::unique_ptr<Salvage> salvage) {
  return std::make_unique<CheckedPackets>(std::move(salvage));
}

} // namespace orva::repair
