#include "files/editing/video_cut.h"

#include "engine/api/color_space.h"
#include "engine/syntax/closed_gop.h"
#include "engine/syntax/h264_restart.h"
#include "engine/syntax/h265_link.h"

namespace orva::editing {
namespace {

constexpr size_t MostAhead = 32; // packets: enough for any reordering

void MarkBrokenLink(StoredPacket& keyFrame) {
  const auto bytes = std::make_shared<std::vector<uint8_t>>(keyFrame.data.begin(), keyFrame.data.end());
  h265::MarkBrokenLink(*bytes);
  keyFrame.data = *bytes;
  keyFrame.owner = bytes;
}

} // namespace

VideoCut::VideoCut(PacketReader& reader, const FrameFormat& format, const TimeRange& range, CutEnd cutEnd)
    : reader(reader),
      codec(format.colorSpace),
      period(SecondsToTicks(1 / format.frameRate)),
      range(range),
      cutEnd(cutEnd),
      limit(range.stop - Rounding) {
  reader.Seek(range.start);
  if (!FindKeyFrame()) return;
  start = ahead.front().pts;
  hasHiddenFrames = start < -Rounding;
  if (codec == color::H265) MarkBrokenLink(ahead.front());
  if (codec == color::H264) canFollowOtherVideo = RestartH264();
}

void VideoCut::IncludeLeadingFrames() {
  if (IsEmpty() || !BeginsClosedGop(codec, ahead.front().data)) return;
  while (ahead.size() < MostAhead && ReadAhead() && ahead.back().pts < *start) continue;
  const int64_t first = std::ranges::min(ahead, {}, &StoredPacket::pts).pts;
  if (first >= Earliest() && first >= ahead.front().dts) start = first;
}

// Whether a restart works shows within the first frames. They are read now, so that they can stay as they are if it
// doesn't.
bool VideoCut::RestartH264() {
  constexpr size_t MostFrames = 256;
  if (IsKeyFrame(color::H264, ahead.front().data)) return true; // It is an IDR frame.
  h264::Restart trial;
  std::deque<StoredPacket> rewritten;
  for (size_t index = 0; !trial.IsSettled() && (index < ahead.size() || ReadAhead()); ++index) {
    StoredPacket packet = ahead[index];
    const bool isLeading = packet.pts < *start && !packet.isKeyFrame;
    if (index == MostFrames || !trial.Rewrite(packet, isLeading)) return false;
    if (!isLeading) rewritten.push_back(std::move(packet));
  }
  ahead = std::move(rewritten);
  restart = std::make_shared<h264::Restart>(std::move(trial));
  return true;
}

bool VideoCut::ReadAhead() {
  std::optional<StoredPacket> packet = reader.Read();
  if (packet && restart) restart->Rewrite(*packet, /*isLeading=*/false);
  if (packet) ahead.push_back(std::move(*packet));
  return packet.has_value();
}

int64_t VideoCut::Earliest() const { return range.start > 0 ? range.start - Rounding : -Forever; }

bool VideoCut::FindKeyFrame() {
  for (; ReadAhead() && ahead.front().dts < limit; ahead.pop_front())
    if (ahead.front().isKeyFrame && ahead.front().pts >= Earliest()) return ahead.front().pts < limit;
  return false;
}

// The next frame is needed when a frame inside the limit follows it. No frame is shown before it is decoded, so the
// search soon ends.
bool VideoCut::IsNextFrameNeeded() {
  while (ahead.size() < MostAhead && ahead.back().dts < limit && ReadAhead()) continue;
  return std::ranges::any_of(ahead, [&](const StoredPacket& packet) { return packet.pts < limit; });
}

std::optional<StoredPacket> VideoCut::Next() {
  while (start && (!ahead.empty() || ReadAhead())) {
    if (const int64_t time = ahead.front().pts; time >= limit) {
      if (!IsNextFrameNeeded() || cutEnd == CutEnd::Early) break;
      limit = time + 1;
    }
    StoredPacket packet = std::move(ahead.front());
    ahead.pop_front();
    // The leading frames of an open GOP need the GOP before it.
    if (packet.pts < *start && lastPts == *start && !packet.isKeyFrame) continue;
    if (packet.pts > lastPts) {
      lastPts = packet.pts;
      lastDuration = packet.duration;
      isLastShownKeyFrame = packet.isKeyFrame;
    }
    return packet;
  }
  return std::nullopt;
}

bool VideoCut::ContinueWith(const TimeRange& next) {
  const bool beginsWithLastFrame = next.start >= range.stop - Rounding && next.start - Rounding <= lastPts;
  if (!isLastShownKeyFrame || !beginsWithLastFrame || next.stop - Rounding <= lastPts) return false;
  canFollowOtherVideo = true; // There is no seam, so nothing has to be restarted.
  range.stop = next.stop;
  limit = next.stop - Rounding;
  return true;
}

// At a variable rate a frame stands until the next one, or until the stop. For the file's last frame only its duration
// is known, which containers round.
int64_t VideoCut::End() const {
  const int64_t shortest = lastPts + period;
  if (ahead.empty())
    return lastDuration > period + Rounding ? std::clamp(range.stop, shortest, lastPts + lastDuration) : shortest;
  const int64_t next = std::ranges::min(ahead, {}, &StoredPacket::pts).pts;
  return std::max(lastPts + Rounding, std::min(next, std::max(range.stop, shortest)));
}

} // namespace orva::editing
