// Transport and program streams lose frames without a mark. That a group lacks one shows only where it ends, and then
// concerns all of its packets.
#include "engine/repair/salvage.h"

#include <deque>
#include <utility>

namespace orva::repair {
namespace {

using namespace containers;

class WholeGroups final : public Salvage {
 public:
  WholeGroups(std::unique_ptr<Salvage> from, const IncompleteGroups& incomplete)
      : Salvage(*from), source(std::move(from)), incomplete(incomplete) {}

  std::optional<TrackPacket> Next() override {
    while (!HasSettled() && Read()) continue;
    findings.Add(source->findings);
    if (held.empty()) return std::nullopt;
    current = std::move(held.front());
    held.pop_front();
    heldBytes -= current.bytes.size();
    const TrackPacket& packet = current.packet;
    if (packet.track < FirstAudioTrack) keyFrames[packet.track] -= packet.isKeyFrame;
    condition = current.condition;
    if (const GroupTimes* const group = FindIncompleteGroup(packet)) {
      condition.isDoubtful = true;
      condition.isDamaged |= packet.dts >= group->headless;
    }
    return packet;
  }

 private:
  struct Held {
    TrackPacket packet;
    std::vector<uint8_t> bytes;
    decltype(Salvage::condition) condition;
  };

  // A group ends where the next one begins.
  bool HasSettled() const {
    constexpr size_t MostBytes = 256 << 20;
    if (held.empty()) return false;
    const TrackPacket& next = held.front().packet;
    return next.track >= FirstAudioTrack || heldBytes > MostBytes || keyFrames[next.track] > size_t(next.isKeyFrame);
  }

  bool Read() {
    const std::optional<TrackPacket> packet = hasEnded ? std::nullopt : source->Next();
    hasEnded = !packet;
    if (hasEnded) return false;
    Held& last = held.emplace_back(Held{*packet, {packet->data.begin(), packet->data.end()}, source->condition});
    last.packet.data = last.bytes;
    heldBytes += last.bytes.size();
    if (packet->track < FirstAudioTrack) keyFrames[packet->track] += packet->isKeyFrame;
    return true;
  }

  // Returns null for a packet in a group from which nothing is missing.
  const GroupTimes* FindIncompleteGroup(const TrackPacket& packet) const {
    if (packet.track >= FirstAudioTrack) return nullptr;
    const std::vector<GroupTimes>& own = incomplete[packet.track];
    const auto later = std::ranges::upper_bound(own, packet.dts, {}, &GroupTimes::start);
    return later != own.begin() && packet.dts < later[-1].end ? &later[-1] : nullptr;
  }

  const std::unique_ptr<Salvage> source;
  const IncompleteGroups& incomplete;
  bool hasEnded = false;
  std::deque<Held> held;
  Held current;
  size_t heldBytes = 0;
  std::array<size_t, StreamsOfAKind> keyFrames = {}; // of each video that are held
};

} // namespace

std::unique_ptr<Salvage> AwaitGroups(std::unique_ptr<Salvage> source, const IncompleteGroups& incomplete) {
  return std::make_unique<WholeGroups>(std::move(source), incomplete);
}

} // namespace orva::repair
