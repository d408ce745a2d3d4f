// SourceTimeline decides which samples of a live source (a capture device, a network stream) are recorded, and at which
// times. Those are the source's own, less the pauses; after the source was restarted they continue from the last one.
// It is thread-safe.
//
// The media clock measures the pauses of what is captured. Packets may come seconds late, all at once, and go on only
// with a key frame, so after a pause they follow the last one, too.
#pragma once

#include "engine/api/media_types.h"

#include <mutex>
#include <optional>
#include <vector>

namespace orva {

// A source's times start over whenever it is run, so a time means something only together with its run.
struct SampleTime {
  uint64_t run = 0; // rises from run to run
  double seconds = 0;
};

class SourceTimeline {
 public:
  struct Place {
    uint64_t time;        // 100 ns
    uint32_t section;     // counts from 1, and on with each pause or interruption
    bool isFirst = false; // frame of its section
  };
  struct VideoPlacement {
    std::optional<Place> place;
    bool wantsKeyFrame = false; // set once for each wait
  };

  SourceTimeline(double frameRate, bool hasVideo)
      : framePeriod(frameRate > 0 ? 1 / frameRate : 0), hasVideo(hasVideo) {}

  void SetHasVideo(bool value); // for a source whose video comes or goes
  void Arm();
  bool IsArmed() const;
  // `now` is a time of the media clock.
  void Pause(uint64_t now);
  void Resume(uint64_t now);
  uint64_t PausedTotal() const; // with the time between two runs

  // A recording starts and resumes only at a key frame; audio waits for video. Packets come with their DTS and
  // are presented `shownLater` seconds after it.
  VideoPlacement PlaceVideo(SampleTime sample, bool canBegin, double shownLater = 0);
  std::optional<Place> PlaceAudio(SampleTime sample, double seconds);
  // The time of the source at which the section's first frame is shown. It is empty until that has come, and in a
  // pause.
  std::optional<double> SectionStart(uint64_t run) const;
  double SectionEnd() const; // where its latest one ends

  // These do the same for packets, and replace their times. Drop the packet when there is no place. Audio may come
  // after the video of its time, also when the recording has been paused meanwhile. It has a place from the key frame
  // on with which a section begins, and up to the end of the last frame. Audio that is alone may begin a section, too.
  VideoPlacement RetimeVideo(uint64_t run, Packet* packet);
  std::optional<Place> RetimeAudio(uint64_t run, Packet* packet, bool isAlone = false);

 private:
  enum class Mode { Unarmed, Armed, KeyFrameRequested, Writing };

  struct PausedSection {
    uint64_t run;
    double begin, end; // on the source's clock
    double shift;
    uint32_t section;
  };

  bool Admit(uint64_t sampleRun);
  void Interrupt();
  VideoPlacement PlaceFrame(SampleTime sample, bool canBegin, double shownLater, bool isPacket);
  std::optional<Place> PlaceAudioFrom(SampleTime sample, double seconds, double earliest, bool isPacket);
  std::optional<Place> PlaceLateAudio(SampleTime sample, double seconds);
  double Written(double seconds, double shownLater, bool isPacket);
  double Joint(double shownLater) const;

  const double framePeriod;

  mutable std::mutex lock; // guards the rest
  bool hasVideo;
  Mode mode = Mode::Unarmed;
  std::optional<uint64_t> pauseTime;
  int64_t pausedTotal = 0;
  std::optional<int64_t> lag;                // of the written times behind the media clock, without the pauses
  bool isAfterPause = false;                 // and nothing has been placed since
  std::vector<PausedSection> pausedSections; // the latest ones
  uint64_t run = 0;
  std::optional<double> shift = 0; // from sample times to written ones; empty: the next sample goes to `end`
  std::optional<double> lastVideoTime, end;
  bool hasSectionBegun = false;           // with a frame, or with audio that is alone
  double sectionShown = 0, framesEnd = 0; // on the source's clock
  uint32_t section = 0;
};

} // namespace orva
