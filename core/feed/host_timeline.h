// HostTimeline is the Stamper for input that a host feeds.
//
// The host stamps its input by a clock of its own, or passes 0 for the media clock, and may mix the two. Either way the
// input lands on one timeline, which begins at the media clock's reading for the first input. It has the pauses cut
// out, and goes on when the host's clock is set. One stream leads: the video, or the first audio track when there
// is none. Each section between two pauses begins with input of that stream; what comes before it is for the preview
// only. Audio that comes later than the video of its time still goes to the section that it belongs to.
#pragma once

#include "core/feed/feed_parts.h"
#include "core/feed/feed_settings.h"
#include "core/feed/sync_line.h"
#include "core/group_clock.h"

#include <limits>
#include <memory>
#include <mutex>
#include <vector>

namespace orva {

class HostTimeline : public Stamper {
 public:
  // A member of a synchronized group shares a clock with the others.
  explicit HostTimeline(const FeedSettings& settings, std::shared_ptr<GroupClock> group = nullptr);

  void Arm(); // nothing goes to the output before
  void Pause(uint64_t now);
  void Resume(uint64_t now);

  std::optional<Stamp> StampVideo(double hostTime, bool canBegin) override;
  std::optional<Stamp> StampAudio(uint32_t track, double hostTime, int64_t duration) override;
  std::optional<Stamp> StampData(double hostTime);
  void NoteReturn() override;
  uint64_t SectionStart(uint32_t wanted) const override;
  std::optional<Stamp> StampEarlyAudio(uint32_t track, uint64_t time, uint64_t first) const override;
  std::optional<double> ReportedTime(double hostTime) const override;
  bool IsPaused() const override;
  std::optional<int64_t> TimeBehindClock() const override;
  bool HasBegun() const override;

 private:
  static constexpr uint32_t Video = SyncLine::Video;

  struct Reading {
    int64_t time;
    bool isHostClock;
    int64_t now;
  };
  static Reading Read(double hostTime);

  // A HostClock is what one stream shows of the host's own clock.
  struct HostClock {
    int64_t stamp = 0;     // the latest that was accepted
    bool isVideos = false; // the frames are stamped by the same clock
    bool isUsed = false;
  };

  // This is what a pause has cut out of the host's clock, between two frames, and what was true before it.
  struct PauseSpan {
    int64_t begin, end; // there is no end yet until the next frame
    int64_t pausedAt;   // on the media clock
    int64_t pausedTime;
    uint32_t section;
    int64_t sectionStamp, sectionTime; // of its first frame, on the host's clock and on the line
  };
  static constexpr int64_t NoEnd = std::numeric_limits<int64_t>::max();

  std::optional<Stamp> Place(uint32_t stream, double hostTime, int64_t duration, bool canBegin);
  void ForgetPausesOfOldClock(uint32_t stream, int64_t time);
  const PauseSpan* FindPauseAfter(uint32_t stream, int64_t time, int64_t duration) const;
  std::optional<Stamp> PlaceBefore(const PauseSpan& pause, uint32_t stream, const Reading& reading, int64_t duration);
  void LogPlace(const char* medium, double hostTime, int64_t duration, const std::optional<Stamp>& stamp) const;
  void BeginSection(const Reading& reading);
  int64_t ToOutputTime(const Reading& reading);
  int64_t JoinSecondClock(const Reading& reading); // returns its offset
  bool MayMeanZero(uint32_t stream, const Reading& reading) const;
  bool IsFedAhead(uint32_t stream, const Reading& reading) const;
  void CheckStep(int64_t step);

  const uint32_t logNumber;
  const bool videoLeads;
  const int64_t framePeriod;
  const double idealRate; // of the frames in a file that goes by their count; else 0
  const std::shared_ptr<GroupClock> group;
  // The first input after a pause may be this far from the end of the last one before the gap is closed by force. The
  // value is empty where a timer sets the pace, and pauses are cut by the clock alone.
  std::optional<int64_t> seamTolerance;

  mutable std::mutex lock; // guards what follows
  bool isArmed = false, awaitsLeader = true;
  bool awaitsKeyFrame = false; // after a pause; every raw frame counts as one
  uint32_t section = 0;
  std::optional<uint64_t> pauseStart;
  int64_t pausedTime = 0;            // on the clock that stamps the leading stream
  int64_t behindClock = 0;           // of the line, at its latest start or pause
  std::vector<PauseSpan> pauses;     // the latest ones
  int64_t framesEnd = 0;             // on the host's clock; 0: it has not stamped the latest frame
  std::optional<int64_t> offsets[2]; // from the media clock and from the host's clock to the line
  HostClock clocks[SyncLine::Streams];
  std::optional<Reading> firstStamps[SyncLine::Streams]; // since their clock was set, also before the first frame
  SyncLine line;
  int64_t firstTime = 0, sectionTime = 0; // of the first leading input: of all, and of this section
  int64_t sectionStamp = 0;               // of the latter, as the host has given it
  int64_t firstReturn = 0;                // on the media clock, from the call with the first leading input
  bool hostCountsFromZero = false;
  uint64_t leadingSamples = 0, countedFrames = 0;
  int wrongSteps = 0; // so many frames in a row had times that can't be meant
};

} // namespace orva
