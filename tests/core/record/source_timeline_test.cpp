/*
 * Checks how SourceTimeline turns the times of a source into those of a recording. The tests arm a
 * timeline, feed it packets or bare times together with Pause and Resume, and look at the times it
 * writes back or at the total it has left out. Audio and video must lose the same stretches, even
 * when packets come late, the source starts a new run with another clock, or an outage is left out
 * like a pause.
 */
#include "core/record/source_timeline.h"

#include "core/runtime/clock.h"

#include <map>

#include <gtest/gtest.h>

namespace orva::test {
namespace {

TEST(SourceTimeline, PausesCutTheSameOutOfAudioAndVideo) {
  // Key frames are 400 ms apart, and after a pause the recording can go on only at one of them.
  // The pause from 4 to 4.1 s therefore cuts out everything up to 4.4 s.
  constexpr int64_t Block = 20 * TicksPerMillisecond, Frame = 2 * Block, KeyFrame = 10 * Frame;
  constexpr int64_t LastFrame = 10 * TicksPerSecond, End = 12 * TicksPerSecond;
  const std::pair<int64_t, int64_t> pauses[] = {{2 * TicksPerSecond, 3 * TicksPerSecond},
                                                {4 * TicksPerSecond, 41 * TicksPerSecond / 10},
                                                {5 * TicksPerSecond, 8 * TicksPerSecond}};
  const struct {
    const char* name;
    int64_t audioLate, heldUp; // the latter: what comes after the first second
    int64_t reordering = 0;    // frames are decoded so long before they are shown
  } cases[] = {{"all is on time", 0, 0},
               {"the sound is late", 1200 * TicksPerMillisecond, 0},
               {"the packets of the first pause come late, and all at once", 0, 900 * TicksPerMillisecond},
               {"there are B-frames", 0, 0, 2 * Frame}};
  for (const auto& [name, audioLate, heldUp, reordering] : cases) {
    SCOPED_TRACE(name);
    SourceTimeline timeline(25, /*hasVideo=*/true);
    timeline.Arm();
    std::map<int64_t, int64_t> frames, audio; // their written times by those of the source
    // Begins at a key frame, late enough that no decoding time is negative. End lies 2 s behind
    // the last frame, so that audio that is 1.2 s late is still fed completely.
    for (int64_t time = KeyFrame; time < End; time += Block) {
      for (const auto& [begin, end] : pauses) {
        if (time == begin) timeline.Pause(uint64_t(time));
        // When held up, Resume is told 3.9 s while packets stamped 3 s are next. The cut must
        // still end at the key frame at 3.2 s.
        if (time == end) timeline.Resume(uint64_t(time + (begin == pauses[0].first ? heldUp : 0)));
      }
      Packet frame = {.keyFrame = time % KeyFrame == 0, .pts = uint64_t(time), .dts = uint64_t(time - reordering)};
      if (time % Frame == 0 && time < LastFrame && timeline.RetimeVideo(1, &frame).place)
        frames[time] = int64_t(frame.pts);
      Packet block = {.pts = uint64_t(time - audioLate)};
      if (time >= KeyFrame + audioLate && time - audioLate < LastFrame && timeline.RetimeAudio(1, &block))
        audio[time - audioLate] = int64_t(block.pts);
    }
    // The parts run from 0.4 to 2 s, 3.2 to 4 s, 4.4 to 5 s and 8 to 10 s, at 25 frames a second.
    EXPECT_EQ(frames.size(), 40u + 20u + 15u + 50u) << "all but the pauses, up to a key frame";
    EXPECT_EQ(audio.size(), 2 * frames.size());
    // One frame before the first, so that this one passes the check of distances too.
    int64_t last = frames.begin()->second - Frame;
    for (const auto& [time, written] : frames) {
      EXPECT_NEAR(double(written - last), Frame, Block / 2) << time;
      last = written;
      // Both blocks of a frame must be moved exactly as far as the frame. A block that was dropped
      // reads as 0 from the map and fails here.
      for (const int64_t block : {time, time + Block}) EXPECT_EQ(audio[block] - block, written - time) << block;
    }
  }
}

TEST(SourceTimeline, AnOutageThatTheFileLeavesOutCountsAsAPause) {
  static int64_t now;
  SetClockSource([] { return now; });
  SourceTimeline timeline(25, /*hasVideo=*/true);
  timeline.Arm();
  // Takes the run, the time within it in seconds and the second on the clock, and returns the
  // seconds left out so far.
  const auto take = [&](uint64_t run, double time, int64_t second) {
    now = second * TicksPerSecond;
    EXPECT_TRUE(timeline.PlaceVideo({run, time}, true).place);
    return double(timeline.PausedTotal()) / TicksPerSecond;
  };
  EXPECT_EQ(take(1, 5, 100), 0);
  EXPECT_EQ(take(1, 15, 110), 0);
  // Run 2 starts 60 s after the last frame of run 1 by the clock. One frame of 0.04 s stays in the
  // file, the rest is left out.
  EXPECT_NEAR(take(2, 5, 170), 59.96, 0.001) << "a frame of 40 ms is between";
  timeline.Pause(175 * TicksPerSecond);
  timeline.Resume(180 * TicksPerSecond);
  // The pause adds its 5 s to the 59.96 of the outage.
  EXPECT_NEAR(take(2, 20, 185), 64.96, 0.001);
  // Reached even after a failure, as EXPECT does not leave the test.
  SetClockSource(nullptr);
}

// A peer without a picture has called twice, the second time with an earlier clock.
TEST(SourceTimeline, WhatIsSaidDuringAPauseIsNotRecorded) {
  SourceTimeline timeline(25, /*hasVideo=*/true);
  timeline.Arm();
  const auto records = [&](uint64_t run, uint64_t second) {
    Packet block = {.pts = second * TicksPerSecond};
    return timeline.RetimeAudio(run, &block, /*isAlone=*/true).has_value();
  };
  EXPECT_TRUE(records(1, 1000));
  EXPECT_TRUE(records(2, 10));
  // Time 0 is before all the audio so far, yet the pause must hold for the block at 11 s.
  timeline.Pause(0);
  EXPECT_FALSE(records(2, 11));
}

// The peer is on hold meanwhile, and its last word still waits for a frame.
TEST(SourceTimeline, AudioFromBeforeAPauseLeavesThatCut) {
  SourceTimeline timeline(25, /*hasVideo=*/true);
  timeline.Arm();
  const auto placeFrame = [&](uint64_t milliseconds) {
    Packet frame = {
        .keyFrame = 1, .pts = milliseconds * TicksPerMillisecond, .dts = milliseconds * TicksPerMillisecond};
    EXPECT_TRUE(timeline.RetimeVideo(1, &frame).place);
    return int64_t(frame.pts);
  };
  const int64_t last = placeFrame(1000);
  timeline.Pause(10 * TicksPerSecond);
  timeline.Resume(15 * TicksPerSecond);
  Packet late = {.pts = 1010 * TicksPerMillisecond};
  EXPECT_TRUE(timeline.RetimeAudio(1, &late, /*isAlone=*/true));
  EXPECT_EQ(int64_t(late.pts) - last, 10 * TicksPerMillisecond);
  // The source has moved on by 5040 ms, of which the pause takes 5000. Had the late audio changed
  // the cut, this frame would not follow 40 ms after the last.
  EXPECT_NEAR(double(placeFrame(6040) - last), 40 * TicksPerMillisecond, TicksPerMillisecond);
}

} // namespace
} // namespace orva::test
