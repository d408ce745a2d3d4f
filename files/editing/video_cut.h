// A VideoCut has the packets of a video track that show a range of PTS and can be decoded by themselves.
// It begins with the first key frame in the range.
#pragma once

#include "engine/api/file_tracks.h"

#include <deque>

namespace orva::h264 {
class Restart;
}

namespace orva::editing {

// Containers round times, some to milliseconds. So a frame that is this close to a time counts as the frame of that
// time.
inline constexpr int64_t Rounding = TicksPerSecond / 1000;
inline constexpr int64_t Forever = int64_t(1) << 60; // This is later than every time, and can still be added to one.

struct TimeRange {
  int64_t start = 0, stop = Forever; // The frame at `stop` is left out.
};

// B-frames just before the stop need a frame behind it.
enum class CutEnd {
  Late,  // All frames up to that one are added.
  Early, // Those B-frames are left out.
};

class VideoCut {
 public:
  // A start of 0 includes the frames that an edit list hides before it, since those that follow need them.
  VideoCut(PacketReader& reader, const FrameFormat& format, const TimeRange& range, CutEnd cutEnd);

  // This adds the frames of a closed GOP that are shown before its key frame, if all are in the range. Many cameras
  // begin each file with such frames. It must be called before the first packet, and not for the start of an output,
  // where MP4 would hide them.
  void IncludeLeadingFrames();

  bool IsEmpty() const { return !start; }
  int64_t Start() const { return *start; }
  bool HasHiddenFrames() const { return hasHiddenFrames; } // before time 0, where an edit list hides them
  std::optional<StoredPacket> Next();                      // in decode order
  // These say when the last frame is over, and whether it stands longer than the frame rate says. They are known once
  // Next has returned nothing.
  int64_t End() const;
  bool HasEnded() const { return ahead.empty(); } // the source has no frame behind the last one
  bool IsLastFrameLong() const { return End() > lastPts + period + Rounding; }
  // The result is false for H.264 that h264::Restart can't handle, because that decodes only at the start of a file.
  bool CanFollowOtherVideo() const { return canFollowOtherVideo; }
  // A cut that stops at an open GOP ends with the key frame of that GOP. If `next` begins with that frame, this cut
  // goes on to the stop of `next`.
  bool ContinueWith(const TimeRange& next);

 private:
  int64_t Earliest() const;
  bool RestartH264();
  bool ReadAhead();
  bool FindKeyFrame();
  bool IsNextFrameNeeded();

  PacketReader& reader;
  const uint32_t codec;
  const int64_t period;
  TimeRange range;
  const CutEnd cutEnd;
  std::deque<StoredPacket> ahead;
  std::optional<int64_t> start;
  int64_t limit; // Frames from here on are outside.
  int64_t lastPts = -Forever, lastDuration = 0;
  bool hasHiddenFrames = false, isLastShownKeyFrame = false, canFollowOtherVideo = true;
  std::shared_ptr<h264::Restart> restart;
};

} // namespace orva::editing
