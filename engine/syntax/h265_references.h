// Every frame of H.265 names the frames that it needs, and those that later ones still need. References compares them
// with the frames that are there.
#pragma once

#include "engine/syntax/h265_syntax.h"

#include <set>

namespace orva::h265 {

class References {
 public:
  // This is called for each packet in decode order, which has a frame or its two fields. Of a key frame the result also
  // tells about the frames that are shown before it. It is true as well where the frame can't be read.
  bool AreThere(Bytes frame);
  // Removes the lost frames from the reference picture set of a frame, so that no decoder asks for them. Call it before
  // Keep.
  void ForgetLost(std::vector<uint8_t>& frame);
  void Keep() { kept.insert(orders.begin(), orders.end()); } // the last packet, for others to refer to

 private:
  void BeginPicture(const SliceHeader& slice, Bytes unit);
  bool AreThere(const SliceHeader& slice, bool isKeyFrame) const;
  int64_t OrderOf(const SliceHeader& slice, Bytes unit);

  SliceParser parser;
  bool IsThere(int64_t order) const;
  static void AppendSlice(Bytes unit, const SliceHeader& slice, bool hasSets, std::vector<uint8_t>& out);

  std::set<int64_t> kept;
  std::vector<int64_t> orders; // of the pictures in the last packet
  int64_t lastOrder = 0;       // of a picture that always stays, also at a lower rate
};

} // namespace orva::h265
