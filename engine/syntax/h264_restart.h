// Restart lets an H.264 stream go on where frames are left out. Frames are numbered, and name their references by the
// distance. So a decoder takes every gap for a loss, and predicts from the wrong frames.
//
// After other video, the key frame of an open GOP becomes an IDR frame, and the frames up to the source's next one are
// numbered from it. After frames that were left out, the next few get reference lists and markings without these. Only
// slice headers change, so the decoded frames are the same to the bit.
#pragma once

#include "engine/api/file_tracks.h"
#include "engine/syntax/h264_references.h"

namespace orva::h264 {

class Restart {
 public:
  // Either way it begins at a key frame. One that follows the frames before it stays as it is.
  explicit Restart(bool isBehindOtherVideo = true)
      : stage(isBehindOtherVideo ? Stage::Settling : Stage::Whole), isAtKeyFrame(isBehindOtherVideo) {}

  // Returns whether all references of this frame are there, or nothing where that isn't known. There may be a loss just
  // before it.
  std::optional<bool> AreReferencesThere(const StoredPacket& packet, const std::optional<References::Loss>& possible);
  // This is called for each packet in decode order, from the key frame on, also for those that the caller leaves out:
  // at first the leading frames, which are shown before the key frame. The result is false when the stream can't be
  // restarted here. Once the restart is settled, that only happens behind further frames that are left out.
  // `hasTime`: it is certain when the frame is shown, even if the packet is damaged.
  bool Rewrite(StoredPacket& packet, bool isLeftOut, bool hasTime = true);
  bool IsSettled() const { return stage != Stage::Settling; }

 private:
  enum class Stage {
    Whole, // nothing has to be changed
    Settling,
    Renumbering,
    Lost // until the next IDR frame
  };

  void BeginAnew(bool canFollow);
  std::optional<bool> Follow(const StoredPacket& packet, const std::optional<References::Loss>& loss);
  bool LeaveOut(const StoredPacket& packet, bool isFollowed, bool hasTime);
  bool TakeNext(StoredPacket& packet, bool isLeftOut, bool hasTime);
  bool RewriteUnits(StoredPacket& packet);
  bool AppendSlice(Bytes unit, const SliceHeader& slice, std::vector<uint8_t>& out) const;

  Stage stage;
  bool isAtKeyFrame;                        // and that has to become an IDR frame
  bool isFollowing = true;                  // `references` knows the last frame
  std::optional<References::Loss> lastLoss; // just before the next frame, perhaps
  SliceParser parser;
  References references;
  uint32_t firstFrameNumber = 0, firstOrderCount = 0;
  std::vector<uint8_t> leftSets; // Later frames may need the parameter sets of those that are left out.
};

} // namespace orva::h264
