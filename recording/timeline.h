// Timeline: decides at feeding time whether a frame or block belongs to the recording, and assigns its timestamp.
//
// The host stamps its inputs by a clock of its own, or leaves that to the media clock by passing 0. Either way they
// land on one line, which begins at the media clock's reading for the first input and from which the pauses are cut.
// One stream leads, the frames unless there are none: a stretch of the recording begins with one of its inputs, and
// what comes before is for the preview only. Safe from any thread.
#pragma once

#include "core/stamp.h"
#include "core/feed/feed_settings.h"

#include <bitset>
#include <mutex>

namespace orva {

class Timeline {
 public:
  Timeline(const RecordSettings& settings, bool isGroupMember);

  void Arm(); // nothing is recorded before
  void Pause(uint64_t now);
  void Resume(uint64_t now);
  bool IsPaused() const;
  bool HasBegun() const;

  // All four: nothing during a pause.
  std::optional<double> WithoutPauses(double hostTime) const; // the time as reported to callbacks
  std::optional<Stamp> StampVideo(double hostTime, bool canBegin);
  std::optional<Stamp> StampAudio(uint32_t track, double hostTime, int64_t duration); // 0: as long as the last block
  std::optional<Stamp> StampData(double hostTime);

 private:
  static constexpr uint32_t Video = MaxTracks, Data = MaxTracks + 1, Streams = MaxTracks + 2; // after the tracks

  struct Reading {
    int64_t time;
    bool isHostClock;
    int64_t now;
  };
  static Reading Read(double hostTime);

  std::optional<Stamp> Place(uint32_t stream, double hostTime, int64_t duration, bool canBegin);
  void BeginStretch(const Reading& reading);
  int64_t OnLine(const Reading& reading);
  int64_t OffsetOfSecondClock(const Reading& reading);
  bool MayMeanZero(uint32_t stream, const Reading& reading) const;
  int64_t EndOfRecorded() const;

  const bool videoLeads;
  const int64_t framePeriod;
  // How far the first input after a pause may lie from the end of the last one before the line is closed up by force.
  // None: a timer records, and pauses are cut by the clock alone.
  std::optional<int64_t> seamTolerance;

  mutable std::mutex lock; // guards what follows
  bool isArmed = false, awaitsLeader = true;
  bool awaitsKeyFrame = false; // after a pause; every raw frame counts as one
  uint32_t stretch = 0;
  std::optional<uint64_t> pauseStart;
  int64_t pausedTime = 0;
  std::optional<int64_t> offsets[2]; // from the media clock and from the host's clock to the line
  int64_t firstTime = 0;
  bool hostCountsFromZero = false;
  uint64_t leadingSamples = 0;
  int64_t leadOverClock = 0; // of the latest leading input
  std::bitset<Streams> hasSamples;
  int64_t latest[Streams] = {}, ends[Streams] = {};
};

} // namespace orva
