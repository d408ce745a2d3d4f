#include "core/record/frame_count.h"

#include <algorithm>
#include <utility>

namespace orva {

void FrameCount::Add(const Packet& packet) {
  constexpr size_t MostRemembered = 256; // far more than any encoder reorders
  const int64_t stamp = int64_t(packet.presentationTime);
  latestDecodeTime = int64_t(packet.decodeTime);
  reorders |= stamp > latestDecodeTime;
  if (!earlier && shown.empty()) firstStamp = stamp;
  if (shown.size() == MostRemembered) {
    shown.erase(shown.begin(), shown.begin() + MostRemembered / 2);
    earlier += MostRemembered / 2;
  }
  // Without B-frames the order of the packets counts, however the clock behaves.
  shown.insert(reorders ? std::ranges::upper_bound(shown, stamp) : shown.end(), stamp);
  Held& frame = held.emplace_back(Held{packet, {}});
  if (!reorders) return;
  frame.bytes.assign(packet.data, packet.data + packet.length);
  frame.packet.data = frame.bytes.data();
}

std::optional<Packet> FrameCount::Take(double frameRate, bool isAtEnd) {
  if (held.empty()) return std::nullopt;
  // All frames that are shown before this one have come when decoding has reached its time.
  const int64_t stamp = int64_t(held.front().packet.presentationTime);
  if (reorders && latestDecodeTime < stamp && !isAtEnd) return std::nullopt;
  taken = std::move(held.front());
  held.erase(held.begin());
  const auto timeOf = [&](double place) { return uint64_t(firstStamp + int64_t(place / frameRate * TicksPerSecond)); };
  Packet packet = taken.packet;
  const double place = reorders ? PlaceOf(stamp) : double(earlier + shown.size() - 1);
  packet.presentationTime = timeOf(place);
  packet.decodeTime = reorders ? timeOf(PlaceOf(int64_t(packet.decodeTime))) : packet.presentationTime;
  return packet;
}

// Returns how many frames are shown before this time. Between two frames it has a fraction.
double FrameCount::PlaceOf(int64_t stamp) const {
  const auto next = std::ranges::upper_bound(shown, stamp);
  if (next == shown.begin()) return double(earlier);
  const int64_t latest = next[-1];
  const double place = double(earlier + (next - shown.begin()) - 1);
  return next == shown.end() ? place : place + double(stamp - latest) / double(*next - latest);
}

} // namespace orva
