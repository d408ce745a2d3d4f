// Damage also affects frames that refer to the damaged ones. A LossTrail follows one track after damage, up to the
// first frames that can't refer to anything before it.
#pragma once

#include "engine/source/stream_info.h"

namespace orva::repair {

class LossTrail {
 public:
  void MeetDamage(); // somewhere before the next packet
  // `lacksFrame`: at least one is missing just before this packet.
  void Take(const source::SourcePacket& packet, bool isKeyFrame, bool lacksFrame);
  // The last packet may be damaged, or lack a frame that it refers to.
  bool IsDoubtful() const { return isDoubtful; }
  // It does lack one, if it refers to any.
  bool LacksReference() const { return lacksReference; }

 private:
  bool isBehindDamage = false, isDoubtful = false, lacksReference = false;
  int64_t keyFrameTime = source::NoTime; // of the last one since the damage
  int64_t leadEnd = source::NoTime;      // what is shown before this refers to a missing frame
};

} // namespace orva::repair
