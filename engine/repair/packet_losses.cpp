#include "engine/repair/packet_losses.h"

#include <algorithm>
#include <utility>

namespace orva::repair {

using namespace containers;
using namespace source;

PacketLosses::PacketLosses(const FileBytes& bytes, const FileInput& input, const FileContent& content,
                           PacketsAhead& packets)
    : bytes(bytes), input(input), packets(packets), gaps(content.gaps) {
  if (input.Format() == "mpegts") frameEnds.emplace(bytes);
}

size_t PacketLosses::CountPatches(uint64_t end) const {
  const std::vector<uint64_t>& patches = bytes.PatchPositions();
  return HasPatches() ? size_t(std::ranges::upper_bound(patches, end) - patches.begin()) : 0;
}

// libavformat marks the frame that it is reading when packets are lost. Where frames state their length, it is reading
// none between two of them, so there the gaps that were counted before must tell.
bool PacketLosses::PassGaps(Lane& lane, uint32_t id, uint64_t end) const {
  const auto own = gaps.find(id);
  if (own == gaps.end()) return false;
  const std::vector<uint64_t>& positions = own->second.positions;
  const size_t passed = size_t(std::ranges::upper_bound(positions, end) - positions.begin());
  return passed > std::exchange(lane.gapsPassed, std::max(passed, lane.gapsPassed)) && own->second.AreCounted();
}

uint32_t PacketLosses::IdOf(const SourcePacket& packet) const {
  return uint32_t(input.demuxer.Streams()[size_t(packet.Stream())].id);
}

// Some containers have no times for their video, whose packets then come later than others from the same place.
bool PacketLosses::IsBehindLoss(const SourcePacket& packet) {
  const int64_t position = packet.libav->pos;
  if (position < 0 || (!frameEnds && !HasPatches())) return false;
  Lane& lane = lanes[packet.Stream()];
  const size_t passed = CountPatches(uint64_t(position));
  const bool isBehindLoss = passed > lane.patchesPassed || lane.isBeforeLoss;
  lane.patchesPassed = std::max(lane.patchesPassed, passed);
  // What is lost up to the next packet may be of this one.
  const SourcePacket* const following = packets.NextOf(packet.Stream());
  const uint64_t next = uint64_t(following ? std::max(following->libav->pos, position) : position);
  lane.isBeforeLoss = frameEnds ? PassGaps(lane, IdOf(packet), next) : CountPatches(next) > passed;
  return isBehindLoss;
}

// Returns false for a frame without its end. From others it removes the bytes that belong to the next one.
bool PacketLosses::HasOwnEnd(SourcePacket& packet) {
  if (packet.libav->pos < 0) return true;
  const Bytes data = packet.Data();
  const std::optional<size_t> size = frameEnds->OwnBytes(uint64_t(packet.libav->pos), IdOf(packet), data);
  if (size && *size < data.size()) packet.SetData(data.first(*size));
  return size.has_value();
}

// The mark of a damaged packet passes to each frame that ends in it, and an end shows only where the next frame begins.
// In a transport stream that is the frame before the damaged one; it also has marks where two of its parts were joined
// and nothing is missing.
PacketLosses::Finding PacketLosses::Judge(SourcePacket& packet, const Track& track) {
  Lane& lane = lanes[packet.Stream()];
  const bool isMarked = packet.libav->flags & AV_PKT_FLAG_CORRUPT, wasMarked = std::exchange(lane.wasMarked, isMarked);
  if (input.Format() == "mpeg") return JudgeInProgram(lane, packet, track, isMarked, wasMarked);
  if (!frameEnds) return isMarked ? Finding::Damaged : Finding::Nothing;
  const bool isCompressedVideo = track.IsCompressedVideo();
  if (!isMarked && !wasMarked && !(isCompressedVideo && lane.isBeforeLoss)) return Finding::Nothing;
  const bool isCut = isCompressedVideo ? !HasOwnEnd(packet) : track.IsPcm();
  return isCut ? Finding::Cut : Finding::Nearby;
}

// In a program stream, only the last packet may be marked, because the file was cut in it. All video frames that end
// there are intact, and the cut one follows. Other losses show only in the frames themselves.
PacketLosses::Finding PacketLosses::JudgeInProgram(Lane& lane, const SourcePacket& packet, const Track& track,
                                                   bool isMarked, bool wasMarked) const {
  const bool isVideo = track.kind == Track::Kind::Video;
  if (isVideo && lane.judge.Look(track.codec, packet.Data()) == FrameJudge::Finding::Damaged) return Finding::Damaged;
  return (isVideo ? wasMarked && !isMarked : isMarked) ? Finding::Nearby : Finding::Nothing;
}

} // namespace orva::repair
