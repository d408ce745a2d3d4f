// How a loss in a file shows depends on the container. A transport stream has continuity counters. In others, the
// patches that complete their structure lie where something was lost. In a program stream, only the frames show it.
#pragma once

#include "engine/containers/track.h"
#include "engine/repair/frame_ends.h"
#include "engine/repair/frame_judge.h"
#include "engine/repair/packets_ahead.h"

namespace orva::repair {

class PacketLosses {
 public:
  // All of these outlive this.
  PacketLosses(const source::FileBytes& bytes, const source::FileInput& input, const FileContent& content,
               PacketsAhead& packets);

  // Call this for each packet, and Judge for each that is returned.
  bool IsBehindLoss(const source::SourcePacket& packet);
  enum class Finding {
    Nothing,
    Nearby, // The packet is whole, or only a decoder knows.
    Cut,    // It lacks a part.
    Damaged
  };
  // Removes the bytes that belong to the next packet.
  Finding Judge(source::SourcePacket& packet, const containers::Track& track);

  // In a transport stream, patches only take out what it may have twice.
  bool HasPatches() const { return !frameEnds && !bytes.PatchPositions().empty(); }

 private:
  struct Lane {
    FrameJudge judge = {}; // of video in a program stream
    size_t patchesPassed = 0, gapsPassed = 0;
    bool wasMarked = false, isBeforeLoss = false; // the last packet
  };

  size_t CountPatches(uint64_t end) const;
  bool PassGaps(Lane& lane, uint32_t id, uint64_t end) const;
  uint32_t IdOf(const source::SourcePacket& packet) const;
  Finding JudgeInProgram(Lane& lane, const source::SourcePacket& packet, const containers::Track& track, bool isMarked,
                         bool wasMarked) const;
  bool HasOwnEnd(source::SourcePacket& packet);

  const source::FileBytes& bytes;
  const source::FileInput& input;
  PacketsAhead& packets;
  const std::map<uint32_t, PacketGaps>& gaps;
  std::optional<FrameEnds> frameEnds; // of a transport stream
  std::map<int, Lane> lanes;          // of each stream
};

} // namespace orva::repair
