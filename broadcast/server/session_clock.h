// SessionClock is the Stamper of a broadcast session. It adds ideal timestamps to those of a HostTimeline.
#pragma once

#include "core/feed/host_timeline.h"

namespace orva::broadcast {

class SessionClock final : public Stamper {
 public:
  explicit SessionClock(const FeedSettings& settings);

  std::optional<Stamp> StampVideo(double hostTime, bool canBegin) override;
  std::optional<Stamp> StampAudio(uint32_t track, double hostTime, int64_t duration) override;
  void NoteReturn() override { timeline.NoteReturn(); }
  std::optional<double> ReportedTime(double hostTime) const override { return timeline.ReportedTime(hostTime); }
  bool IsPaused() const override { return false; }
  bool HasBegun() const override { return timeline.HasBegun(); }

 private:
  struct Stream {
    std::optional<double> origin; // time on the media clock of the first input without a time
    double idealTime = 0;         // time of the next such input, in seconds from the origin
  };

  static void MakeIdeal(Stream& stream, Medium medium, double seconds, Stamp* stamp);

  const FeedFlags flags;
  const double frameRate;
  HostTimeline timeline;

  std::mutex lock; // It guards the members below.
  Stream video, tracks[MaxTracks];
};

} // namespace orva::broadcast
