#pragma once

#include "companions/engine/syntax/frame_check.h"

namespace orva::repair {

// A FrameJudge finds frames of H.264 and H.265 that are damaged for sure. A stream whose frames a check never finds
// whole is beyond it.
class FrameJudge {
 public:
  // This is called for each packet of a video in decode order.
  bool IsDamaged(uint32_t codec, Bytes packet);
  const std::vector<UsedReferences>& References() const { return references; } // of the last packet, if it is whole

 private:
  std::unique_ptr<FrameCheck> check;
  bool hasFoundWhole = false;
  std::vector<UsedReferences> references;
};

} // namespace orva::repair
