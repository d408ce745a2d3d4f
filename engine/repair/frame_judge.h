#pragma once

#include "engine/syntax/frame_check.h"

namespace orva::repair {

// A FrameJudge finds frames of H.264, H.265, AV1 and MPEG-2 that are certainly damaged. In H.264 it finds only the
// worst ones, since the decoder notices the others.
class FrameJudge {
 public:
  // Some streams have features that it can't parse. So `Suspicious` counts only once it has found any frame of the
  // stream intact, even a later one.
  enum class Finding { Unknown, Whole, Suspicious, Damaged };
  // This is called for each packet of a video in decode order.
  Finding Look(uint32_t codec, Bytes packet);

 private:
  std::unique_ptr<FrameCheck> check;
  bool hasFoundWhole = false;
};

std::unique_ptr<FrameCheck> CheckAv1Frames();

} // namespace orva::repair
