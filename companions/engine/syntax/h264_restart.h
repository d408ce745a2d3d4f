// Restart makes an H.264 stream begin at the key frame of an open GOP. Such a frame goes on counting from the frames
// before it, and those after it still name them. Behind other video, or behind a gap, a decoder takes that for loss and
// drops frames.
//
// So the key frame becomes an IDR frame, and up to the source's next one the frames are numbered from it. The first few
// also get reference lists and markings without the frames that are gone. Only slice headers change, so the decoded
// frames are the same to the bit.
#pragma once

#include "companions/engine/api/file_tracks.h"
#include "companions/engine/syntax/h264_references.h"

namespace orva::h264 {

class Restart {
 public:
  // This is called for each packet in decode order, from the key frame on. Leading frames are shown before the key
  // frame, and the caller leaves them out. The result is false when the stream can't be restarted here. Once the
  // restart is settled, that no longer happens.
  bool Rewrite(StoredPacket& packet, bool isLeading);
  bool IsSettled() const { return stage != Stage::Settling; }

 private:
  enum class Stage { Settling, Renumbering, Done };

  bool BeginFrame(const SliceHeader& slice, bool isLeading);
  bool AppendSlice(Bytes unit, const SliceHeader& slice, std::vector<uint8_t>& out) const;

  Stage stage = Stage::Settling;
  bool isAtKeyFrame = true;
  SliceParser parser;
  References references;
  uint32_t firstFrameNumber = 0, firstOrderCount = 0;
  std::vector<uint8_t> leadingSets; // Later frames may need the parameter sets of leading frames.
};

} // namespace orva::h264
