#include "files/editing/video_cut.h"

namespace orva::editing {
namespace {

int64_t PeriodOf(double frameRate) {
  constexpr double SlowestRate = 0.01, FastestRate = 1000, RateWhenUnknown = 30;
  return SecondsToTicks(1 / (frameRate >= SlowestRate && frameRate <= FastestRate ? frameRate : RateWhenUnknown));
}

// In the middle of a stream, an H.265 "clean random access" frame goes on counting from the frames before it. Behind a
// cut it has to be a "broken link" frame, which differs in nothing but its type.
void MarkBrokenLink(StoredPacket& keyFrame) {
  constexpr uint8_t TypeMask = 63 << 1, CleanRandomAccess = 21 << 1, BrokenLink = 16 << 1;
  const auto bytes = std::make_shared<std::vector<uint8_t>>(keyFrame.data.begin(), keyFrame.data.end());
  Bytes rest = *bytes;
  for (Bytes unit = NextUnit(rest); !unit.empty(); unit = NextUnit(rest)) {
    uint8_t& header = (*bytes)[size_t(unit.data() - bytes->data())];
    if ((header & TypeMask) == CleanRandomAccess) header = (header & ~TypeMask) | BrokenLink;
  }
  keyFrame.data = *bytes;
  keyFrame.owner = bytes;
}

} // namespace

VideoCut::VideoCut(PacketReader& reader, const FrameFormat& format, const TimeRange& range, CutEnd cutEnd)
    : reader(reader), period(PeriodOf(format.frameRate)), range(range), cutEnd(cutEnd), limit(range.stop - Rounding) {
  reader.Seek(range.start);
  if (!FindKeyFrame()) return;
  start = ahead.front().presentationTime;
  if (format.colorSpace == color::H265) MarkBrokenLink(ahead.front());
}

bool VideoCut::ReadAhead() {
  std::optional<StoredPacket> packet = reader.Read();
  if (packet) ahead.push_back(std::move(*packet));
  return packet.has_value();
}

bool VideoCut::FindKeyFrame() {
  const int64_t earliest = range.start > 0 ? range.start - Rounding : -Forever;
  for (; ReadAhead() && ahead.front().decodeTime < limit; ahead.pop_front())
    if (ahead.front().isKeyFrame && ahead.front().presentationTime >= earliest)
      return ahead.front().presentationTime < limit;
  return false;
}

// Whether a frame inside the limit follows it. No frame is shown before it is decoded, so the search soon ends.
bool VideoCut::IsNextFrameNeeded() {
  constexpr size_t MostReordered = 32;
  while (ahead.size() < MostReordered && ahead.back().decodeTime < limit && ReadAhead()) continue;
  return std::ranges::any_of(ahead, [&](const StoredPacket& packet) { return packet.presentationTime < limit; });
}

std::optional<StoredPacket> VideoCut::Next() {
  while (start && (!ahead.empty() || ReadAhead())) {
    if (const int64_t time = ahead.front().presentationTime; time >= limit) {
      if (!IsNextFrameNeeded() || cutEnd == CutEnd::Early) break;
      limit = time + 1;
    }
    StoredPacket packet = std::move(ahead.front());
    ahead.pop_front();
    // The leading frames of an open GOP need the GOP before it.
    if (packet.presentationTime < *start && lastShown == *start && !packet.isKeyFrame) continue;
    if (packet.presentationTime > lastShown) {
      lastShown = packet.presentationTime;
      lastDuration = packet.duration;
    }
    return packet;
  }
  return std::nullopt;
}

// At a variable rate a frame stands until the next one, or until the stop. The file's last frame has only its duration
// to go by, which containers round.
int64_t VideoCut::End() const {
  if (ahead.empty()) return lastShown + (lastDuration > period + Rounding ? lastDuration : period);
  const int64_t next = std::ranges::min(ahead, {}, &StoredPacket::presentationTime).presentationTime;
  return std::max(lastShown + Rounding, std::min(next, std::max(range.stop, lastShown + period)));
}

} // namespace orva::editing
