// Frames of MPEG-2 don't name their references: a P-frame needs the last frame that is no B-frame, and a B-frame the
// last two. References counts whether these are there.
#pragma once

#include "engine/bitstream.h"

namespace orva::mpeg2 {

// This is what the header of a frame says: its place in the order in which its group is shown, and its type.
struct Picture {
  enum Type { Intra = 1, Predicted = 2, Bidirectional = 3 };
  int order = 0, type = Intra;
  bool beginsGroup = false, isField = false;
};
std::optional<Picture> ReadPicture(Bytes packet);
// Returns the time code of the group that begins with this packet, in frames.
std::optional<int> ReadGroupTime(Bytes packet, int frameRate);

class References {
 public:
  explicit References(double frameRate) : frameRate(int(frameRate + 0.5)) {}

  // Call one of these for each frame in decode order, and then Keep. `mayLackFrames`: some may be missing just before
  // it, or it begins another recording.
  bool AreThere(Bytes frame, bool mayLackFrames);
  void PassDamaged(bool isBidirectional); // its header may say anything
  void Keep(bool isThere) {               // the last frame, for others to refer to
    if (picture.type != Picture::Bidirectional) areThere[1] = isThere;
  }

 private:
  void BeginGroup(Bytes unit, bool mayLackFrames);
  void AddReference(int order, bool isThere);
  bool IsOneMissing() const;

  const int frameRate;
  Picture picture;
  bool areThere[2] = {true, true}; // the last two, the newer one behind
  int referencesInGroup = 0;
  int orders[2] = {}, lastShown = -1;                 // in the group: of those, and of all frames
  bool isGroupClosed = false, isBehindDamage = false; // the latter in this group
  int referencesInRow = 0;                            // without a B-frame
  int longestStep = 0;                                // from one reference to the next, in the order of the group
  std::optional<int> timeCode;                        // of the group, in frames
};

} // namespace orva::mpeg2
