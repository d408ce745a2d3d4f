// References follows the reference frames of a decoder that joins an H.264 stream at a key frame (sections 8.2.1, 8.2.4
// and 8.2.5 of the standard). It knows how the slices must name them once some frames are left out.
#pragma once

#include "engine/syntax/h264_syntax.h"

namespace orva::h264 {

class References {
 public:
  // Frames that are missing in the source.
  struct Loss {
    std::optional<int64_t> time = std::nullopt; // at which it would be shown, of a single one
    bool isCertain = false;
  };

  // This is called for each frame in decode order, with any of its slices, and may be repeated. The result is false for
  // what can't be followed: field pictures, long-term references, and a gap in the numbers of frames without a loss.
  // Frames that are missing in a loss count as left out.
  bool Begin(const SliceHeader& slice, int64_t time, const std::optional<Loss>& loss = std::nullopt);
  // Returns whether none of the frames that the slice names is left out, and so few that its order is still clear.
  bool AreThere(const SliceHeader& slice) const;
  // The changes name each entry of the list, so that all keep their index. The result is empty when the list can't be
  // built.
  std::optional<std::vector<Operation>> ListChanges(const SliceHeader& slice, uint32_t list) const;
  std::vector<Operation> Markings() const;
  void End(bool isLeftOut);

  // number of frames that are left out and had a frame number
  uint32_t LeftOutCount() const { return uint32_t(leftOutCount); }
  // Returns whether the output has all frames to which a later one may refer, with the same distances as in the source.
  bool AreWhole() const;
  // The same for those from before the key frame.
  bool AreSettled() const;

 private:
  struct Frame {
    int64_t number = 0, order = 0; // Both count from the key frame on, without wrapping.
    int64_t outputNumber = 0;
    std::optional<int64_t> time = std::nullopt;
    bool isLeftOut = false, hasOrder = true;
  };
  using List = std::vector<const Frame*>; // null for a frame from before the key frame

  const Frame* Find(int64_t number) const;
  void AddLost(const SliceHeader& next, std::optional<int64_t> time);
  bool ChooseReleased(const SliceHeader& slice);
  bool IsInOrder(const Frame& frame) const;
  List InitialList(uint32_t lists, uint32_t list) const;
  std::optional<List> SourceList(const SliceHeader& slice, uint32_t list) const;

  std::vector<Frame> held;
  std::vector<int64_t> overdue;      // output numbers of frames that one which was left out would have released
  int64_t firstNumber = 0;           // as the slices of the key frame say
  std::optional<int64_t> lastNumber; // of a reference frame
  struct Place {
    SliceHeader slice;
    int64_t order;

    int64_t OrderOf(const SliceHeader& next) const;
  };
  std::optional<Place> lastPlace, lastKept; // of the last reference frame, and of the last that is not left out
  int64_t leftOutCount = 0;

  SliceHeader header; // This member and those below belong to the current frame.
  Frame current;
  std::vector<int64_t> released;
};

} // namespace orva::h264
