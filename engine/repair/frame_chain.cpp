/*
 * Decides which frames of a track can still be decoded behind a loss. The chains for MPEG-2, AV1
 * and H.265 ask whether all that a frame refers to is there, and record which frames stay, so that
 * a loss spreads to whatever refers to it. The chain for other codecs goes by key frames alone,
 * and H.264 is handed to FollowH264. This works only if each frame is given, in decode order,
 * including the broken ones.
 */
#include "engine/repair/frame_chain.h"

#include "engine/stream_times.h"
#include "engine/syntax/av1_references.h"
#include "engine/syntax/closed_gop.h"
#include "engine/syntax/h265_link.h"
#include "engine/syntax/h265_references.h"
#include "engine/syntax/mpeg2_references.h"

#include <algorithm>
#include <utility>

namespace orva::repair {

void RecentTimes::Add(int64_t time) {
  constexpr size_t MostTimes = 16;
  times.push_back(time);
  if (times.size() > MostTimes) times.pop_front();
}

// Behind a frame at 120 ms, one at 40 ms is early. One at 900 ms wouldn't make it so, being more
// than half a second ahead.
bool RecentTimes::IsEarly(int64_t time) const {
  return std::ranges::any_of(times, [&](int64_t other) { return other > time && other - time < TicksPerSecond / 2; });
}

// Sorts the times around the place and looks for one step that is twice as long as the shortest.
// Fewer than two times have no step, so nothing is found.
std::optional<int64_t> RecentTimes::FindMissing(int64_t dts, const FrameChain::Ahead& ahead) const {
  constexpr size_t MostTimes = 32;
  std::vector<int64_t> around(times.begin(), times.end());
  int64_t knownUntil = dts; // What is shown earlier has been decoded by then.
  for (size_t place = 0; around.size() < MostTimes; ++place) {
    const CheckedFrame* const next = ahead(place);
    knownUntil = next ? next->packet.dts : INT64_MAX;
    if (!next) break;
    around.push_back(next->packet.pts);
  }
  std::ranges::sort(around);
  int64_t usual = INT64_MAX;
  for (size_t i = 1; i < around.size(); ++i) usual = std::min(usual, around[i] - around[i - 1]);
  std::optional<int64_t> missing;
  for (size_t i = 1; i < around.size() && around[i - 1] + usual < knownUntil; ++i) {
    // For 0, 40, 80 and 160, the usual step is 40. The last one reaches 60, so 120 is missing,
    // provided that 160 is more than 20 behind the DTS. A second such step, or one above 100,
    // means that more than one frame is gone.
    if (around[i] - around[i - 1] < usual + usual / 2 || around[i] <= dts + usual / 2) continue;
    if (missing || around[i] - around[i - 1] > 2 * usual + usual / 2) return std::nullopt;
    missing = around[i - 1] + usual;
  }
  return missing;
}

namespace {

// For most codecs it is only known that decoding can begin at a key frame. With a lost leading frame, the other leading
// frames are lost, too.
class GroupChain final : public FrameChain {
 public:
  explicit GroupChain(uint32_t codec) : codec(codec) {}

  bool Follow(CheckedFrame& frame) override {
    frame.isBroken |= frame.lacksReference;
    if (frame.packet.isKeyFrame && !frame.isBroken) {
      const bool followsLoss = std::exchange(awaitsKeyFrame, false);
      // The leading frames of a closed group need nothing from before the key frame, so they
      // survive the loss.
      group = {frame.packet.pts, followsLoss && !BeginsClosedGop(codec, frame.bytes)};
    }
    const bool isLeftOut = frame.isBroken || awaitsKeyFrame || group.HasLost(frame);
    // A broken leading frame only costs the leading frames behind it; any other, a key frame
    // included, costs all up to the next intact key frame.
    if (frame.isBroken) (group.IsLeading(frame) ? group.hasLostLead : awaitsKeyFrame) = true;
    return !isLeftOut;
  }

 private:
  const uint32_t codec;
  Group group;
  bool awaitsKeyFrame = false;
};

class Mpeg2Chain final : public FrameChain {
 public:
  explicit Mpeg2Chain(double frameRate) : references(frameRate) {}

  bool Follow(CheckedFrame& frame) override {
    const int64_t time = frame.packet.pts;
    times.Add(time);
    // The bytes of a damaged frame can't be relied on to tell its type, so its time has to: one
    // that is shown early is taken for a B-frame.
    if (frame.isBroken)
      references.PassDamaged(times.IsEarly(time));
    else
      frame.isBroken = !references.AreThere(frame.bytes, frame.isDoubtful);
    references.Keep(!frame.isBroken);
    return !frame.isBroken;
  }
  // A packet with a single field may give no picture until the other field has come.
  bool MayHaveNoPicture(Bytes packet, bool isBehindBroken) const override {
    return !isBehindBroken && mpeg2::ReadPicture(packet).value_or(mpeg2::Picture()).isField;
  }

 private:
  mpeg2::References references;
  RecentTimes times;
};

class Av1Chain final : public FrameChain {
 public:
  bool Follow(CheckedFrame& frame) override {
    // This has its own line so that it also runs for a frame that is already broken; behind the ||
    // it could be skipped.
    const bool areThere = references.AreThere(frame.bytes);
    frame.isBroken |= frame.lacksReference || !areThere;
    references.Keep(!frame.isBroken);
    return !frame.isBroken;
  }

 private:
  av1::References references;
};

class H265Chain final : public FrameChain {
 public:
  bool Follow(CheckedFrame& frame) override {
    const bool lacksReference = !frame.isBroken && !references.AreThere(frame.bytes);
    // A key frame that lacks references is kept, because decoding can begin at it. It only tells
    // that its leading frames may be lost.
    frame.isBroken |= lacksReference && !frame.packet.isKeyFrame;
    if (frame.packet.isKeyFrame && !frame.isBroken) {
      // Nothing counts as lost before the first key frame, as `group` has no time yet.
      const bool followsLoss = lacksReference && group.time;
      group = {frame.packet.pts, followsLoss && !BeginsClosedGop(color::H265, frame.bytes)};
      if (followsLoss) h265::MarkBrokenLink(frame.bytes);
    }
    const bool isLeftOut = frame.isBroken || group.HasLost(frame);
    hasLost |= isLeftOut || frame.isDoubtful;
    // Returning before Keep leaves this frame out of the references, so later frames that need it
    // will lack it.
    if (isLeftOut) return false;
    if (hasLost) references.ForgetLost(frame.bytes);
    references.Keep();
    return true;
  }

 private:
  h265::References references;
  Group group;
  bool hasLost = false; // any frame, perhaps
};

} // namespace

// Only the H.264 chain uses `ahead` and `hasTimes`.
std::unique_ptr<FrameChain> FrameChain::For(const containers::Track& track, bool hasTimes, Ahead ahead) {
  if (track.codec == color::H264) return FollowH264(std::move(ahead), hasTimes);
  if (track.codec == color::H265) return std::make_unique<H265Chain>();
  if (track.codec == color::Av01) return std::make_unique<Av1Chain>();
  if (track.codec == color::Mpg2) return std::make_unique<Mpeg2Chain>(track.frameRate);
  return std::make_unique<GroupChain>(track.codec);
}

} // namespace orva::repair
