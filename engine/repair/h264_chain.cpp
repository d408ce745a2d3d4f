#include "engine/repair/frame_chain.h"
#include "engine/repair/reference_count.h"
#include "engine/stream_times.h"
#include "engine/syntax/closed_gop.h"
#include "engine/syntax/h264_restart.h"

#include <algorithm>
#include <utility>

namespace orva::repair {
namespace {

// Returns whether other frames may be predicted from this one.
bool IsReference(Bytes packet) {
  for (Bytes unit = NextUnit(packet); !unit.empty(); unit = NextUnit(packet))
    if (const uint8_t type = h264::TypeOf(unit); type == h264::SliceUnit || type == h264::IdrUnit) return unit[0] >> 5;
  return true;
}

StoredPacket AsStored(const CheckedFrame& frame) { return {.data = frame.bytes, .pts = frame.packet.pts}; }

// Some streams have no key frames, but renew the picture piece by piece. After a loss, the frames of such a refresh
// must be decoded but not seen, so they are shown for an instant.
struct HiddenRefresh {
  int64_t start = 0, end = 0, frames = 1;

  int64_t Place(int64_t time) const {
    return time < start || time >= end ? time : end - (end - time) * frames * HiddenStep / (end - start);
  }
};

// Where the references can't be followed, a lost one costs all frames up to the next key frame.
class H264Chain final : public FrameChain {
 public:
  H264Chain(Ahead ahead, bool hasTimes) : ahead(std::move(ahead)), hasTimes(hasTimes) {}

  bool Follow(CheckedFrame& frame) override {
    constexpr uint32_t MostSkipped = 3; // Some encoders have counted a frame before they skip it.
    const bool isKeyFrame = frame.packet.isKeyFrame;
    times.Add(frame.packet.pts);
    const uint32_t missing = frame.isBroken ? 0 : count.MissingBefore(frame.bytes).value_or(0);
    frame.isDoubtful |= missing > MostSkipped && !count.MayHaveGaps();
    const bool isOneMissing = missing && frame.isDoubtful;
    frame.lacksReference |= isOneMissing && !isKeyFrame;
    const bool lacksReference = !frame.isBroken && !AreReferencesThere(frame);
    frame.isBroken |= lacksReference && !isKeyFrame;
    if (isKeyFrame && !frame.isBroken)
      BeginGroup(frame, awaitsKeyFrame || isOneMissing || (lacksReference && group.time));
    const bool isLeftOut = frame.isBroken || awaitsKeyFrame || group.HasLost(frame);
    if (restart)
      awaitsKeyFrame = awaitsKeyFrame || (isLeftOut && isKeyFrame) || !Rewrite(frame, isLeftOut);
    else if (frame.isBroken && (frame.lacksReference || IsReference(frame.bytes)))
      (group.IsLeading(frame) ? group.hasLostLead : awaitsKeyFrame) = true;
    const bool isKept = !isLeftOut && !awaitsKeyFrame;
    const int64_t time = frame.packet.pts;
    if (time >= latest.time && IsReference(frame.bytes)) latest = {time, !isKept};
    frame.packet.pts = refresh.Place(time);
    return isKept;
  }
  bool MayHaveNoPicture(Bytes packet, bool isBehindBroken) const override {
    return !isBehindBroken || !count.IsField(packet);
  }

 private:
  bool AreReferencesThere(const CheckedFrame& frame) {
    if (!restart) return !frame.lacksReference;
    const auto loss = frame.isDoubtful
                          ? std::optional(h264::References::Loss{times.FindMissing(frame.packet.dts, ahead)})
                          : std::nullopt;
    return restart->AreReferencesThere(AsStored(frame), loss).value_or(!frame.lacksReference);
  }

  void BeginGroup(const CheckedFrame& keyFrame, bool followsLoss) {
    const bool isClosed = BeginsClosedGop(color::H264, keyFrame.bytes), isFirst = !group.time;
    group = {keyFrame.packet.pts};
    awaitsKeyFrame = false;
    const bool beginsAnew = (followsLoss || latest.isLost) && !isClosed && CanBeginAnewAt(keyFrame);
    if (followsLoss) restart.reset();
    if (beginsAnew) restart.emplace();
    group.hasLostLead = beginsAnew || (followsLoss && !isClosed);
    latest = {};
    if (!restart && (isFirst || isClosed)) restart.emplace(/*isBehindOtherVideo=*/false);
    const uint32_t recoveryCount = followsLoss && !isClosed ? h264::ReadRecoveryCount(keyFrame.bytes) : 0;
    if (recoveryCount) awaitsKeyFrame = !Refresh(keyFrame, recoveryCount);
  }

  // Returns false when the refresh is interrupted, so that nothing can be shown up to the next one.
  bool Refresh(const CheckedFrame& first, uint32_t referenceCount) {
    ReferenceCount later = count;
    for (size_t place = 0; referenceCount; ++place) {
      const CheckedFrame* const next = ahead(place);
      if (!next || next->isBroken || later.MissingBefore(next->bytes).value_or(0)) return false;
      if (IsKeyFrame(color::H264, next->bytes)) referenceCount = 1;
      referenceCount -= IsReference(next->bytes);
      refresh = {first.packet.pts, next->packet.pts, int64_t(place) + 1};
    }
    return true;
  }

  // The key frame of an open GOP continues the frame numbers before it. After a loss, a decoder would take the next
  // frames for earlier ones. Whether the stream can be restarted here shows within the next frames.
  bool CanBeginAnewAt(const CheckedFrame& keyFrame) const {
    constexpr size_t MostAhead = 256;
    h264::Restart trial;
    const auto canTake = [&](const CheckedFrame& frame) {
      StoredPacket packet = AsStored(frame);
      return trial.Rewrite(packet, group.IsLeading(frame));
    };
    bool isPossible = canTake(keyFrame);
    for (size_t place = 0; isPossible && !trial.IsSettled(); ++place) {
      const CheckedFrame* const next = ahead(place);
      if (!next) return true;
      isPossible = place < MostAhead && canTake(*next);
    }
    return isPossible;
  }

  // Returns false when the stream can't go on here before the next key frame.
  bool Rewrite(CheckedFrame& frame, bool isLeftOut) {
    StoredPacket packet = AsStored(frame);
    if (!restart->Rewrite(packet, isLeftOut, hasTimes)) return false;
    if (packet.owner) frame.bytes.assign(packet.data.begin(), packet.data.end()); // or else it stays as it is
    return true;
  }

  const Ahead ahead;
  const bool hasTimes;
  RecentTimes times;
  ReferenceCount count;
  Group group;
  // The last reference frame in the order of presentation. The leading frames of the next group need it. Without it,
  // the gap may be so long that the picture order count, of which only a few bits are stored, wraps.
  struct {
    int64_t time = INT64_MIN;
    bool isLost = false;
  } latest;
  HiddenRefresh refresh;
  bool awaitsKeyFrame = false;
  std::optional<h264::Restart> restart; // of what it can follow
};

} // namespace

std::unique_ptr<FrameChain> FollowH264(FrameChain::Ahead ahead, bool hasTimes) {
  return std::make_unique<H264Chain>(std::move(ahead), hasTimes);
}

} // namespace orva::repair
