// References follows the reference frames of a decoder that joins an H.264 stream at a key frame (sections 8.2.1, 8.2.4
// and 8.2.5 of the standard). It knows how the slices must name them once some frames are left out.
#pragma once

#include "engine/syntax/h264_syntax.h"

namespace orva::h264 {

class References {
 public:
  // This is called for each frame in decode order, with any of its slices. The result is false for what can't be
  // followed: field pictures, long-term references and missing frames.
  bool Begin(const SliceHeader& slice);
  // The changes name each entry of the list, so that all keep their index. The result is empty when the list can't be
  // built.
  std::optional<std::vector<Operation>> ListChanges(const SliceHeader& slice, uint32_t list) const;
  std::vector<Operation> Markings() const;
  void End(bool isLeftOut);

  // number of frames that are left out and had a frame number
  uint32_t LeftOutCount() const { return uint32_t(leftOutCount); }
  // Returns whether the output has all frames to which a later one may refer, with the same distances as in the source.
  bool AreSettled() const;

 private:
  struct Frame {
    int64_t number = 0, order = 0; // Both count from the key frame on, without wrapping.
    int64_t outputNumber = 0;
    bool isLeftOut = false;
  };
  using List = std::vector<const Frame*>; // null for a frame from before the key frame

  const Frame* Find(int64_t number) const;
  bool ChooseReleased(const SliceHeader& slice);
  List InitialList(uint32_t lists, uint32_t list) const;
  std::optional<List> SourceList(const SliceHeader& slice, uint32_t list) const;

  std::vector<Frame> held;
  std::vector<int64_t> overdue; // output numbers of frames that one which was left out would have released
  std::optional<SliceHeader> lastReference;
  Frame lastReferenceFrame;
  int64_t leftOutCount = 0;

  SliceHeader header; // This member and those below belong to the current frame.
  Frame current;
  std::vector<int64_t> released;
};

} // namespace orva::h264
