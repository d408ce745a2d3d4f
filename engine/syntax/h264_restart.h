// Restart lets an H.264 stream go on where frames are left out. Frames are numbered, and name their references by the
// distance. So a decoder takes every gap for a loss, and predicts from the wrong frames.
//
// After other video and behind a gap, the key frame of an open GOP becomes an IDR frame, and the frames up to the
// source's next one are numbered from it. The next few also get reference lists and markings without those that are
// left out. Only slice headers change, so the decoded frames are the same to the bit.
#pragma once

#include "engine/api/file_tracks.h"
#include "engine/syntax/h264_references.h"

namespace orva::h264 {

class Restart {
 public:
  // This is called for each packet in decode order, from the key frame on, also for those that the caller leaves out:
  // the leading frames, which are shown before the key frame. The result is false when the stream can't be restarted
  // here; it then stays as it is. Once the restart is settled, that no longer happens.
  bool Rewrite(StoredPacket& packet, bool isLeftOut);
  bool IsSettled() const { return stage != Stage::Settling; }

 private:
  enum class Stage { Settling, Renumbering, Done };

  bool Follow(const StoredPacket& packet, bool isLeftOut);
  bool RewriteUnits(StoredPacket& packet);
  bool AppendSlice(Bytes unit, const SliceHeader& slice, std::vector<uint8_t>& out) const;

  Stage stage = Stage::Settling;
  bool isAtKeyFrame = true;
  SliceParser parser;
  References references;
  uint32_t firstFrameNumber = 0, firstOrderCount = 0;
  std::vector<uint8_t> leftSets; // Later frames may need the parameter sets of those that are left out.
};

} // namespace orva::h264
