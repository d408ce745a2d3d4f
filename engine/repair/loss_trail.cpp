#include "engine/repair/loss_trail.h"

namespace orva::repair {

void LossTrail::MeetDamage() {
  isBehindDamage = true;
  keyFrameTime = source::NoTime;
}

// The trail ends with the next key frame, for all that is shown after it.
void LossTrail::Take(const source::SourcePacket& packet, bool isKeyFrame, bool lacksFrame) {
  const int64_t time = packet.Pts();
  if (isKeyFrame) {
    keyFrameTime = isBehindDamage ? time : source::NoTime;
    leadEnd = lacksFrame ? time : source::NoTime;
  }
  isDoubtful = isBehindDamage;
  lacksReference = !isKeyFrame && (lacksFrame || time < leadEnd);
  if (keyFrameTime != source::NoTime && time > keyFrameTime) isBehindDamage = false;
}

} // namespace orva::repair
