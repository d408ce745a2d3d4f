// A decoder of AV1 holds eight reference frames. Each frame names those to which it refers, and those that it replaces.
// References knows which of them are lost.
#pragma once

#include "engine/syntax/bit_reader.h"

namespace orva::av1 {

// These are the fields of a sequence header (section 5.5 of the standard) on which the headers of frames depend.
struct Sequence {
  bool isStillPicture = false, hasTimes = false, hasOrder = false;
  bool mayRemoveBuffers = false; // of the decoder model, at a time that frames state
  uint32_t timeBits = 0, removalBits = 0, modelCount = 0;
  uint32_t idBits = 0, idStepBits = 0, orderBits = 0;
  uint32_t screenTools = 0, wholeMotion = 0; // 2: each frame says it
};

using Places = uint8_t; // a bit for each

struct FrameUse {
  bool beginsAnew = false, isKeyFrame = false;
  bool isRepeated = false; // It only shows one of the frames that are held.
  Places used = 0, kept = 0;
};

class References {
 public:
  // For each packet in decode order AreThere is called, and then Keep.
  bool AreThere(Bytes packet);
  void Keep(bool isThere);                       // the frames of this packet, for others to refer to
  bool BeginsAnew() const { return beginsAnew; } // It has a key frame, behind which nothing older is needed.

 private:
  bool ReadSequence(Bytes header); // returns false when it is too large
  void Take(const FrameUse& frame);

  std::optional<Sequence> sequence; // none: only key frames are known to need no other
  Places lost = UINT8_MAX, keyFrames = 0;
  Places after = 0; // what is lost when the packet is there
  Places taken = 0; // by its frames
  bool areThere = true, beginsAnew = false;
};

} // namespace orva::av1
