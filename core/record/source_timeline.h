// RecordTimeline: which samples a recording takes, and at which times it writes them. Written times are the source's
// own, less the pauses; where the source has been run anew they go on from the last one. Safe from any thread.
#pragma once

#include "device/formats.h"

#include <mutex>
#include <optional>

namespace orva::device {

class RecordTimeline {
 public:
  struct Place {
    uint64_t time;        // 100 ns
    uint32_t stretch;     // counts from 1, and on with each pause or interruption
    bool isFirst = false; // frame of its stretch
  };
  struct VideoPlacement {
    std::optional<Place> place;
    bool wantsKeyFrame = false; // set once for each wait
  };

  RecordTimeline(double frameRate, bool hasVideo)
      : framePeriod(frameRate > 0 ? 1 / frameRate : 0), hasVideo(hasVideo) {}

  void Arm();
  bool IsArmed() const;
  // Times of the media clock.
  void Pause(uint64_t now);
  void Resume(uint64_t now);
  uint64_t PausedTotal() const;

  // A recording starts and resumes only at a key frame; audio waits for video. Packets come with their decode time and
  // are presented `shownLater` seconds after it.
  VideoPlacement PlaceVideo(SampleTime sample, bool canBegin, double shownLater = 0);
  std::optional<Place> PlaceAudio(SampleTime sample, double seconds);

 private:
  enum class Mode { Unarmed, Armed, KeyFrameRequested, Writing };

  bool Admits(uint64_t sampleRun);
  void Interrupt();
  double Written(double seconds);

  const double framePeriod;
  const bool hasVideo;

  mutable std::mutex lock; // guards the rest
  Mode mode = Mode::Unarmed;
  std::optional<uint64_t> pauseTime;
  uint64_t pausedTotal = 0;
  uint64_t run = 0;
  std::optional<double> shift = 0; // from sample times to written ones; empty: the next sample goes to `end`
  std::optional<double> lastVideoTime, end;
  uint32_t stretch = 0;
};

} // namespace orva::device
