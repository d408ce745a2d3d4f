// This tests input that comes late, drops out or carries wrong times.
#include "tests/recording/host.h"
#include "tests/support/library_log.h"

#include <filesystem>
#include <map>

namespace orva::test {
namespace {

TEST(Timestamps, AsfTakesAudioThatComesLateOrDropsOut) {
  const TemporaryDirectory directory;
  const std::string path = directory.File("a.wmv");
  for (const uint32_t audio : {ORVA_AUDIO_AAC, ORVA_AUDIO_PCM}) {
    SCOPED_TRACE(audio);
    Recorder recorder(7, {.audio = audio});
    ASSERT_EQ(recorder.Start(path), 0u);
    recorder.FeedFrame(0, 1), recorder.FeedAudio(0, 1);
    // The second block is stamped 1.1 when the video is already at 2.6. This short recording asks
    // just that the pictures survive; the longer one below also checks the sound.
    recorder.FeedFrame(1, 2.5), recorder.FeedFrame(2, 2.6), recorder.FeedAudio(1, 1.1);
    recorder.Stop();
    EXPECT_EQ(ReadMediaFile(path).video.at(0).Numbers(), Counting(0, 3));

    // From frame 10 on the audio stays a second and a half behind. It is not moved by that much for good.
    constexpr int Behind = 45, Frames = 240;
    // The same recorder writes to the same path again, so the first file has to be read before
    // this.
    ASSERT_EQ(recorder.Start(path), 0u);
    recorder.Feed(0, 10);
    // Blocks 10 to 239 are fed at frames 55 to 284, each with its own time. Between frames 10 and
    // 54 no audio comes, and the last 45 rounds feed audio alone.
    for (int frame = 10; frame < Frames + Behind; ++frame) {
      if (frame < Frames) recorder.FeedFrame(frame);
      if (frame - Behind >= 10) recorder.FeedAudio(frame - Behind);
    }
    recorder.Stop();
    const MediaFile file = ReadMediaFile(path);
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_EQ(file.video[0].Numbers(), Counting(0, Frames));
    // 240 frames are 8 seconds. Had the delay been filled with silence and the late blocks added
    // behind it, the track would last 9.5.
    EXPECT_NEAR(file.audio[0].Seconds(), Frames / 30.0, 0.1);
    EXPECT_NEAR(file.audio[0].endTime, file.video[0].frames.back().time, 0.1);
  }
}

// AVI knows no times, so that each frame that is owed then would delay all later ones.
TEST(Timestamps, AStandstillLeavesNoFrameLateWhereFramesAreCounted) {
  constexpr int Before = 15, Standstill = 45, Frames = 90;
  const TemporaryDirectory directory;
  const std::string path = directory.File("a.avi");
  Recorder recorder;
  ASSERT_EQ(recorder.Start(path, Direct | ORVA_RECORD_VIDEO_ONLY), 0u);
  const auto start = std::chrono::steady_clock::now();
  for (int frame = 0; frame < Frames; ++frame) {
    // Frames 0 to 14 come on time. Frames 15 to 60 are due together at tick 60, and from 61 on
    // each is on time again.
    const int due = frame < Before ? frame : std::max(frame, Before + Standstill);
    // Waiting for a moment counted from the start keeps small delays of single sleeps from adding
    // up.
    std::this_thread::sleep_until(start + due * std::chrono::microseconds(33333));
    // The time 0 stands for "now", so the recorder has to stamp each frame by the moment of the
    // call.
    ASSERT_EQ(recorder.FeedFrame(frame, 0), 0u);
  }
  recorder.Stop();
  const std::vector<DecodedFrame> frames = ReadMediaFile(path).video.at(0).frames;
  // 46 frames arrive at one tick, so the numbers between are not compared. The last frame has to
  // be there, and the whole must last about 2.97 seconds, not 1.5 seconds more.
  EXPECT_EQ(frames.back().number, Frames - 1);
  EXPECT_NEAR(frames.back().time - frames.front().time, (Frames - 1) / 30.0, 0.1);
}

TEST(Timestamps, AJumpCostsNeitherSpaceNorSync) {
  struct Jump {
    const char* name;
    int videoFrames, audioBlocks; // the times of so many are 50 minutes ahead
  };
  // A count of 99 is more than the 40 frames left after the jump, so those stamps stay ahead to
  // the end. With a count of 1 a single stamp is wrong and the next is right again.
  constexpr Jump jumps[] = {{"audio.avi", 0, 1}, {"video.avi", 1, 0}, {"both.avi", 1, 1},   {"clock.avi", 99, 99},
                            {"own.avi", 0, 99},  {"video.mp4", 1, 0}, {"clock.mov", 99, 99}};
  const TemporaryDirectory directory;
  Recorder recorder(7, {.audio = ORVA_AUDIO_PCM});
  recorder.toneFrame = 50;
  for (const Jump& jump : jumps) {
    SCOPED_TRACE(jump.name);
    // The log is opened before the start and is new for each file, so a jump reported for an
    // earlier file does not count for this one.
    const LibraryLog log;
    ASSERT_EQ(recorder.Start(directory.File(jump.name)), 0u);
    for (int frame = 0; frame < 60; ++frame) {
      const auto timeOf = [&](int count) {
        // The comparison counts as 0 or 1, so from frame 20 on, count frames are moved by 3000
        // seconds and the others by nothing.
        return recorder.TimeOf(frame) + (frame >= 20 && frame < 20 + count) * 3000;
      };
      recorder.FeedFrame(frame, timeOf(jump.videoFrames));
      recorder.FeedAudio(frame, timeOf(jump.audioBlocks));
    }
    recorder.Stop();
    EXPECT_GE(log.Count("jump by"), 1u);
    // Filling 3000 seconds with silence would take about 576 MB of 16-bit stereo PCM at 48000
    // samples per second. The size is checked first, so such a file is not decoded.
    ASSERT_LT(std::filesystem::file_size(directory.File(jump.name)), 1u << 20);
    const MediaFile file = ReadMediaFile(directory.File(jump.name));
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_EQ(file.video[0].Numbers(), Counting(0, 60));
    EXPECT_TRUE(IsEvenlySpaced(file.video[0], 30));
    // The tone begins at frame 50, well after the jump at 20, so the lag tells whether both media
    // are together again behind it.
    EXPECT_NEAR(ToneLag(file.video[0], file.audio[0], 50), 0, 0.005);
  }
}

// The clock of a host is set, the clip that it feeds begins again, or its camera restarts.
TEST(Timestamps, ARecordingGoesOnWhenTheClockIsSet) {
  struct Step {
    const char* name;
    Formats formats;
    double seconds;
    int wrongFrames = 99; // of so many, the stamps go back and then return
  };
  constexpr uint32_t Medium = 5;
  // In the first case frame 41 gets the stamp of frame 0 again. The others go back or ahead by
  // half a second up to more than an hour; in the last two the stamps return to the old clock
  // after 30 and 2 frames.
  const Step steps[] = {{"clip.mp4", {.bFrames = 3, .complexity = Medium}, -41 / 30.0},
                        {"network_time.mov", {.audio = ORVA_AUDIO_PCM}, -0.5},
                        {"hour.ts", {.bFrames = 2}, -3600},
                        {"summer_time.mp4", {.bFrames = 2}, 3600},
                        {"least_jump.mov", {.audio = ORVA_AUDIO_PCM}, 10},
                        {"ahead.mp4", {.bFrames = 3, .complexity = Medium, .audio = ORVA_AUDIO_PCM}, 5000},
                        {"ahead.avi", {.bFrames = 3, .complexity = Medium}, 5000},
                        {"ahead_and_back.mov", {.bFrames = 3, .complexity = Medium}, 3600, 30},
                        {"two_stamps.mp4", {}, -5, 2}};
  constexpr int First = 41, Frames = 120;
  const TemporaryDirectory directory;
  for (const Step& step : steps) {
    SCOPED_TRACE(step.name);
    Recorder recorder(7, step.formats);
    // Frame 80 comes after the step at 41 and also after the return at 71, so the lag covers both.
    recorder.toneFrame = 80;
    // At this size a double still resolves less than a microsecond, far finer than the distance
    // between frames.
    recorder.firstTime = 1.8e9;
    ASSERT_EQ(recorder.Start(directory.File(step.name)), 0u);
    for (int frame = 0; frame < Frames; ++frame) {
      const bool isSet = frame >= First && frame < First + step.wrongFrames;
      recorder.FeedFrame(frame, recorder.TimeOf(frame) + (isSet ? step.seconds : 0));
      // Where just two stamps are wrong, the audio keeps the right ones, so the video has to come
      // back to it without help from a step in the sound.
      recorder.FeedAudio(frame, recorder.TimeOf(frame) + (isSet && step.wrongFrames > 2 ? step.seconds : 0));
    }
    recorder.Stop();
    const MediaFile file = ReadMediaFile(directory.File(step.name));
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_EQ(file.video[0].Numbers(), Counting(0, Frames));
    // The spacing runs across the step: frame 41 has to follow 40 by one frame's duration,
    // whatever the stamps say.
    EXPECT_TRUE(IsEvenlySpaced(file.video[0], 30));
    EXPECT_NEAR(ToneLag(file.video[0], file.audio[0], recorder.toneFrame), 0, 0.005);
    EXPECT_NEAR(file.audio[0].Seconds(), Frames / 30.0, 0.1);
  }
}

// A camera sends packets, and the clock of their host is corrected by a moment.
TEST(Timestamps, PacketsStayTogetherWhenTheClockIsSet) {
  constexpr int Frames = 120;
  const TemporaryDirectory directory;
  using Steps = std::map<int, double>; // seconds, from these frames on
  // The steps add up. In the last set the clock is an hour ahead from frame 20, right from 41 and
  // an hour behind from 60.
  for (const Steps& steps : {Steps{{41, -0.5}}, {{41, -0.2}}, {{41, -3600}}, {{20, 3600}, {41, -3600}, {60, -3600}}}) {
    SCOPED_TRACE(testing::PrintToString(steps));
    // The camera encodes without a file and hands its packets to the recorder with number 7, which
    // writes them as they are.
    Recorder camera(8), recorder(7);
    const auto timeOf = [&](double time) {
      double stamp = 1.8e9 + time;
      // Each step that has begun by this time is added. The margin of 0.01 seconds, under a third
      // of a frame, keeps rounding from placing the packet of the step's own frame before it.
      for (const auto& [frame, seconds] : steps) stamp += time > camera.TimeOf(frame) - 0.01 ? seconds : 0;
      return stamp;
    };
    // The callback can come without a packet, and such a call is not passed on. The stamp is
    // changed here, between encoder and writer, so the encoder itself sees an even clock.
    camera.On(ORVA_REGISTER_VIDEO_SHARE_RECORD_CALLBACK,
              [&](double time, uint8_t* packet, uint32_t length, uint32_t key) {
                if (packet) ORVA_SET_VIDEO_SHARE_RECORD_COMPRESSION_BUFFER(7, packet, length, key, timeOf(time));
              });
    camera.On(ORVA_REGISTER_AUDIO_SHARE_RECORD_CALLBACK, [&](double time, uint8_t* packet, uint32_t length) {
      if (packet) ORVA_SET_AUDIO_SHARE_RECORD_COMPRESSION_BUFFER(7, packet, length, timeOf(time));
    });
    camera.toneFrame = 80;
    // The writer starts before the camera, so that it can take the first packet, with which
    // decoding has to begin.
    ASSERT_EQ(recorder.Start(directory.File("a.mp4"), ORVA_RECORD_FILE), 0u);
    ASSERT_EQ(camera.Start("", ORVA_RECORD_ENCODE | ORVA_RECORD_ON_FEEDING_THREAD), 0u);
    camera.Feed(0, Frames);
    // The camera stops first, because packets that its encoders still hold have to reach the
    // recorder before the file is closed.
    camera.Stop();
    recorder.Stop();
    const MediaFile file = ReadMediaFile(directory.File("a.mp4"));
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_EQ(file.video[0].Numbers(), Counting(0, Frames));
    // Finished packets can be moved but not cut at a chosen sample, so the tolerance is a little
    // over one frame.
    EXPECT_NEAR(ToneLag(file.video[0], file.audio[0], camera.toneFrame), 0, 0.04);
  }
}

// The first frame behind the step is encoded before the audio shows it.
TEST(Timestamps, FramesKeepTheirOrderWhenTheClockGoesBackALittle) {
  constexpr int Frames = 80;
  const TemporaryDirectory directory;
  // Two B-frames make a pattern of three frames, so four starts in a row put the step at each
  // place of it.
  for (const int first : {40, 41, 42, 43}) {
    SCOPED_TRACE(first);
    Recorder recorder(7, {.bFrames = 2});
    ASSERT_EQ(recorder.Start(directory.File("a.mp4")), 0u);
    for (int frame = 0; frame < Frames; ++frame) {
      // The step goes back by six frames: with a first of 40, frame 40 is stamped like frame 34,
      // which was fed long before.
      const double time = recorder.TimeOf(frame) - (frame < first ? 0 : 0.2);
      recorder.FeedFrame(frame, time);
      recorder.FeedAudio(frame, time);
    }
    recorder.Stop();
    const VideoTrack video = ReadMediaFile(directory.File("a.mp4")).video.at(0);
    EXPECT_EQ(video.Numbers(), Counting(0, Frames));
    // The numbers have shown that the frames are in order and complete. Their times must not fall
    // either, though two may be equal.
    EXPECT_TRUE(std::ranges::is_sorted(video.frames, {}, &DecodedFrame::time));
  }
}

// Devices count from 0.0 again after each loss of signal, and 0.0 also means "now".
TEST(Timestamps, AnOutageCountsOnceWhereTheSourceStartsOverAtZero) {
  constexpr int Frames = 20;
  const auto outage = std::chrono::milliseconds(1500);
  const TemporaryDirectory directory;
  Recorder recorder;
  ASSERT_EQ(recorder.Start(directory.File("a.mp4")), 0u);
  std::chrono::steady_clock::time_point starts[3];
  for (int run = 0; run < 3; ++run) {
    if (run) std::this_thread::sleep_for(outage);
    // The real start of each run is noted, since the stamps begin at 0.0 each time and say nothing
    // about the outage between them.
    starts[run] = std::chrono::steady_clock::now();
    for (int frame = 0; frame < Frames; ++frame) {
      // The numbers run on from run to run while the stamps start over, so a frame can be found in
      // the file whatever time it was given.
      recorder.FeedFrame(run * Frames + frame, frame / 30.0);
      recorder.FeedAudio(run * Frames + frame, frame / 30.0);
    }
  }
  recorder.Stop();
  const MediaFile file = ReadMediaFile(directory.File("a.mp4"));
  ASSERT_TRUE(Plays(file, 1, 1));
  EXPECT_EQ(file.video[0].Numbers(), Counting(0, 3 * Frames));
  const std::chrono::duration<double> passed = starts[2] - starts[0];
  // Two outages lie between the starts, about 3 seconds, and neither may be missing or counted
  // twice. The frames are fed faster than they play, which the tolerance allows for.
  EXPECT_NEAR(file.video[0].frames[2 * Frames].time - file.video[0].frames[0].time, passed.count(), 0.3);
  EXPECT_NEAR(file.audio[0].endTime, file.video[0].frames.back().time, 0.1);
}

// A host feeds its clips one behind the other, faster than they play.
TEST(Timestamps, ClipsThatStartAtZeroFollowEachOther) {
  constexpr int Clips = 6, Frames = 20;
  const TemporaryDirectory directory;
  for (const char* name : {"a.avi", "a.mp4"}) {
    SCOPED_TRACE(name);
    Recorder recorder;
    // Frame 110 is in the last clip, so a small error at each of the five joins would have added
    // up by then.
    recorder.toneFrame = 110;
    ASSERT_EQ(recorder.Start(directory.File(name)), 0u);
    for (int frame = 0; frame < Clips * Frames; ++frame) {
      // The remainder is taken first: frame 19 is stamped 0.633 and frame 20 is at 0 again. Almost
      // no real time passes, so the clock cannot tell how long a clip was.
      recorder.FeedFrame(frame, frame % Frames / 30.0);
      recorder.FeedAudio(frame, frame % Frames / 30.0);
    }
    recorder.Stop();
    const MediaFile file = ReadMediaFile(directory.File(name));
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_EQ(file.video[0].Numbers(), Counting(0, Clips * Frames));
    // The joins must not show: the first frame of a clip follows the last of the one before by a
    // normal frame's duration.
    EXPECT_TRUE(IsEvenlySpaced(file.video[0], 30));
    EXPECT_NEAR(ToneLag(file.video[0], file.audio[0], recorder.toneFrame), 0, 0.04);
  }
}

TEST(Timestamps, VideoAndAudioOfTwoClocksGoTogether) {
  constexpr int Frames = 60;
  const TemporaryDirectory directory;
  // The stamps of the two media are more than 11 hours apart, once with the audio ahead and once
  // with the video. In the first pair the video begins at 0.0, which can also mean "now".
  for (const auto& [video, audio] : {std::pair(0.0, 40000.0), {40000.0, 1.0}}) {
    SCOPED_TRACE(video);
    Recorder recorder;
    recorder.toneFrame = 50;
    ASSERT_EQ(recorder.Start(directory.File("a.mp4")), 0u);
    for (int frame = 0; frame < Frames; ++frame) {
      recorder.FeedFrame(frame, video + frame / 30.0);
      recorder.FeedAudio(frame, audio + frame / 30.0);
    }
    recorder.Stop();
    const MediaFile file = ReadMediaFile(directory.File("a.mp4"));
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_EQ(file.video[0].Numbers(), Counting(0, Frames));
    // The distance between the clocks must not turn into silence or cut sound away: 60 blocks
    // remain 2 seconds.
    EXPECT_NEAR(file.audio[0].Seconds(), Frames / 30.0, 0.1);
    EXPECT_NEAR(ToneLag(file.video[0], file.audio[0], recorder.toneFrame), 0, 0.1);
  }
}

// A host without times of its own is stamped by the clock, and its first call is often held up.
TEST(Timestamps, AFirstBlockThatComesLateDoesNotKeepTheAudioLate) {
  const TemporaryDirectory directory;
  for (const char* name : {"a.mov", "a.mp4", "a.avi", "a.wmv"})
    for (const uint32_t audio : {ORVA_AUDIO_PCM, ORVA_AUDIO_AAC}) {
      SCOPED_TRACE(std::string(name) + " " + std::to_string(audio));
      Recorder recorder(7, {.audio = audio});
      ASSERT_EQ(recorder.Start(directory.File(name)), 0u);
      for (int frame = 0; frame < 60; ++frame) {
        recorder.FeedFrame(frame);
        // The first stamp is 25 ms late and the second is right, so they are 8 ms apart although
        // the first block lasts 33. Whoever trusts the first one puts all later sound 25 ms late,
        // five times the tolerance.
        recorder.FeedAudio(frame, recorder.TimeOf(frame) + (frame ? 0 : 0.025));
      }
      recorder.Stop();
      const MediaFile file = ReadMediaFile(directory.File(name));
      ASSERT_TRUE(Plays(file, 1, 1));
      EXPECT_NEAR(ToneLag(file.video[0], file.audio[0], recorder.toneFrame), 0, 0.005);
    }
}

// A host without times of its own is held up, and then feeds at once what it has captured meanwhile. Where it has
// captured nothing, there is a gap.
TEST(Timestamps, AudioThatWasHeldUpLiesWhereItWouldHaveBeenAndAGapStays) {
  constexpr int From = 20, Frames = 90;
  struct Stall {
    uint32_t audio;
    // The first frame at which audio is fed again.
    int to;
    bool isCaptured;
  };
  constexpr Stall stalls[] = {{ORVA_AUDIO_AAC, 24, true}, {ORVA_AUDIO_AAC, 45, true},  {ORVA_AUDIO_PCM, 24, true},
                              {ORVA_AUDIO_PCM, 45, true}, {ORVA_AUDIO_PCM, 45, false}, {ORVA_AUDIO_PCM, 89, false}};
  const TemporaryDirectory directory;
  for (const auto& [audio, to, isCaptured] : stalls) {
    SCOPED_TRACE(std::to_string(audio) + " " + std::to_string(to) + (isCaptured ? "" : " not captured"));
    Recorder recorder(7, {.audio = audio});
    // The tone begins after the stall, where a wrong length of the filled or empty stretch shows
    // as a lag. The minimum keeps it within the recording for the stall up to 89.
    recorder.toneFrame = std::min(to + 5, Frames - 1);
    ASSERT_EQ(recorder.Start(directory.File("a.mov")), 0u);
    for (int frame = 0, captured = 0; frame < Frames; ++frame) {
      recorder.FeedFrame(frame);
      if (frame >= From && frame < to) continue;
      // Without captured sound the blocks of the stall are skipped, so one block comes at this
      // frame and the gap before it remains.
      if (!isCaptured && frame == to) captured = frame;
      // After a stall up to 24, blocks 20 to 24 are fed in one go, all with the time of frame 24.
      // The recorder has to work out from their length that the first belongs at 20.
      for (; captured <= frame; ++captured) recorder.FeedAudio(captured, recorder.TimeOf(frame));
    }
    recorder.Stop();
    const MediaFile file = ReadMediaFile(directory.File("a.mov"));
    ASSERT_TRUE(Plays(file, 1, 1));
    // Both kinds of stall end in 3 seconds of sound: captured blocks fill their place, and a gap
    // keeps its length.
    EXPECT_NEAR(file.audio[0].Seconds(), Frames / 30.0, 0.03);
    EXPECT_NEAR(ToneLag(file.video[0], file.audio[0], recorder.toneFrame), 0, 0.005);
  }
}

TEST(Timestamps, AShortAudioThatIsFedAtOnceBeginsThen) {
  constexpr int Begin = 60, Blocks = 10;
  const TemporaryDirectory directory;
  Recorder recorder(7, {.audio = ORVA_AUDIO_PCM});
  recorder.toneFrame = Begin;
  ASSERT_EQ(recorder.Start(directory.File("a.mov")), 0u);
  recorder.Feed(0, 10);
  for (int frame = 10; frame < 90; ++frame) {
    recorder.FeedFrame(frame);
    // The ten blocks bear one time, like those after a stall, but they are far too short for the
    // 50 frames without sound before them. They must start at frame 60 and not be moved back.
    for (int block = 0; frame == Begin && block < Blocks; ++block)
      recorder.FeedAudio(Begin + block, recorder.TimeOf(Begin));
  }
  recorder.Stop();
  const MediaFile file = ReadMediaFile(directory.File("a.mov"));
  ASSERT_TRUE(Plays(file, 1, 1));
  EXPECT_NEAR(ToneLag(file.video[0], file.audio[0], Begin), 0, 0.005);
}

// This is much for a sound card, and shows within minutes what others do in hours.
TEST(Timestamps, AudioOfACardThatRunsFastOrSlowStaysWithThePictureAlsoWhereSamplesAreCounted) {
  constexpr int Tail = 30;
  struct Case {
    uint32_t audio;
    const char* name;
    double surplus; // samples in each block
    int frames;
  };
  // Three samples more in each of 1800 blocks are 5400, or 0.11 seconds at 48000 per second; one
  // in each of 3600 is 0.075. Both are beyond the tolerance of 0.04 if nothing is done about them.
  constexpr Case cases[] = {{ORVA_AUDIO_PCM, "a.avi", 3, 1800},
                            {ORVA_AUDIO_PCM, "a.avi", -3, 1800},
                            {ORVA_AUDIO_AAC, "a.mp4", 1, 3600},
                            {ORVA_AUDIO_AAC, "a.mp4", -1, 3600}};
  const TemporaryDirectory directory;
  for (const auto& [audio, name, surplus, frames] : cases) {
    SCOPED_TRACE(name + std::to_string(surplus));
    Recorder recorder(7, {.audio = audio});
    ASSERT_EQ(recorder.Start(directory.File(name)), 0u);
    size_t fed = 0;
    for (int frame = 0; frame < frames; ++frame) {
      recorder.FeedFrame(frame);
      // The length is the total due by now less what was fed, so that fractions of samples would
      // not be lost. At 48000 and a surplus of -3, a block has 1597 samples instead of 1600.
      const size_t length = size_t((SampleRate / 30 + surplus) * (frame + 1)) - fed;
      // The sound is silent up to the last 30 frames and then a tone, so the lag is measured where
      // the drift is greatest. Starting at fed lets the wave run on across the blocks.
      const auto block = Tone(1000, SampleRate, 2, fed, length, frame < frames - Tail ? 0 : 0.5);
      fed += length;
      ORVA_SET_AUDIO_SHARE_RECORD_UNCOMPRESSION_BUFFER(recorder.number, BytesOf(block), LengthOf(block),
                                                       recorder.TimeOf(frame));
    }
    recorder.Stop();
    const MediaFile file = ReadMediaFile(directory.File(name));
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_NEAR(ToneLag(file.video[0], file.audio[0], frames - Tail), 0, 0.04);
  }
}

// A host that counts from 0 feeds its first block with the time 0.0, which may also mean "now".
TEST(Timestamps, ASlowFirstFrameDoesNotDelayTheAudioOfAHostThatCountsFromZero) {
  const TemporaryDirectory directory;
  Recorder recorder;
  recorder.firstTime = 0;
  // Just the first call sleeps, since std::exchange clears the flag as it reads it. The lambda has
  // to be mutable to change its own copy.
  recorder.On(ORVA_REGISTER_VIDEO_SHARE_RECORD_CALLBACK, [isFirst = true](auto...) mutable {
    if (std::exchange(isFirst, false)) std::this_thread::sleep_for(std::chrono::milliseconds(2500));
  });
  ASSERT_EQ(recorder.Start(directory.File("a.mp4")), 0u);
  recorder.Feed(0, 45);
  recorder.Stop();
  const MediaFile file = ReadMediaFile(directory.File("a.mp4"));
  ASSERT_TRUE(Plays(file, 1, 1));
  // If the first 0.0 were read as "now" after such a wait, the sound would be seconds late. Here
  // it has to be the start of a count.
  EXPECT_NEAR(ToneLag(file.video[0], file.audio[0], recorder.toneFrame), 0, 0.005);
}

// What takes longer on its way to the recorder comes later, with the time at which it was captured.
TEST(Timestamps, AMediumThatIsFedLateIsHeardAndSeenInItsPlace) {
  struct Delay {
    const char* name;
    int video, audio; // in frames
    int firstFrame;   // the audio begins before it
    double firstTime = 100;
  };
  // In sound.mp4 the first picture, frame 36, is fed at step 36 and the first sound at step 45,
  // although that sound was captured earlier. In video.mp4, 25 blocks of sound are fed before the
  // first picture.
  constexpr Delay delays[] = {{"video.mp4", 25, 0, 0},
                              {"video.ts", 10, 0, 15},
                              {"sound.mp4", 0, 45, 36},
                              {"from_zero.mov", 0, 0, 0, 0}, // the audio is fed first
                              {"from_zero.mp4", 15, 0, 0, 0}};
  constexpr int Frames = 100;
  const TemporaryDirectory directory;
  for (const uint32_t audio : {ORVA_AUDIO_PCM, ORVA_AUDIO_AAC})
    for (const auto& [name, videoDelay, audioDelay, firstFrame, firstTime] : delays) {
      SCOPED_TRACE(std::string(name) + " " + std::to_string(audio));
      Recorder recorder(7, {.bFrames = 2, .audio = audio});
      recorder.toneFrame = 60;
      recorder.firstTime = firstTime;
      ASSERT_EQ(recorder.Start(directory.File(name)), 0u);
      // The rounds go on by the longer delay, so the late medium is fed to its end while the other
      // has already finished.
      for (int step = 0; step < Frames + std::max(videoDelay, audioDelay); ++step) {
        const int frame = step - videoDelay, block = step - audioDelay;
        // The audio goes first in each step. With a first time of 0, its opening block thus brings
        // the 0.0 before any picture has come.
        if (block >= 0 && block < Frames) recorder.FeedAudio(block);
        if (frame >= firstFrame && frame < Frames) recorder.FeedFrame(frame);
      }
      recorder.Stop();
      const MediaFile file = ReadMediaFile(directory.File(name));
      ASSERT_TRUE(Plays(file, 1, 1));
      EXPECT_EQ(file.video[0].Numbers(), Counting(firstFrame, Frames - firstFrame));
      EXPECT_NEAR(file.audio[0].startTime, file.video[0].frames[0].time, 0.03);
      // Sound from before the first picture is left out. With a first frame of 36, 64 frames
      // remain, and the audio lasts 2.13 seconds with them.
      EXPECT_NEAR(file.audio[0].Seconds(), (Frames - firstFrame) / 30.0, 0.03);
      EXPECT_NEAR(ToneLag(file.video[0], file.audio[0], recorder.toneFrame), 0, 0.005);
    }
}

// A program decodes both as fast as it can, and one is far ahead of the other.
TEST(Timestamps, AMediumThatIsFedFarAheadLiesWithTheOther) {
  struct Film {
    const char* name;
    double firstTime;
    int soundFrom;                // the film is silent before this frame
    int soundFirst, pictureFirst; // so much is fed before the other begins
  };
  constexpr int Frames = 2100;
  // 2100 frames are 70 seconds, and one medium may be fed whole before the other begins. In the
  // last film one picture goes ahead, and the first sound is stamped 12.5 seconds after it.
  constexpr Film films[] = {{"sound.mp4", 0, 0, Frames, 0},           {"most_of_sound.mp4", 0, 0, 2000, 0},
                            {"most_of_sound.mov", 100, 0, 2000, 0},   {"picture.mp4", 0, 0, 0, Frames},
                            {"most_of_picture.mp4", 100, 0, 0, 2000}, {"late_sound.mp4", 100, 375, 400, 0},
                            {"late_sound_soon.mov", 0, 375, 0, 1}};
  const TemporaryDirectory directory;
  for (const auto& [name, firstTime, soundFrom, soundFirst, pictureFirst] : films) {
    SCOPED_TRACE(name);
    Recorder recorder(7, {.audio = std::string_view(name).ends_with("mov") ? ORVA_AUDIO_PCM : ORVA_AUDIO_AAC});
    // Frame 2050 lies beyond the 2000 that are fed ahead in some films, so there the tone comes in
    // the part where both take turns.
    recorder.toneFrame = 2050;
    recorder.firstTime = firstTime;
    ASSERT_EQ(recorder.Start(directory.File(name)), 0u);
    int block = soundFrom, frame = 0;
    while (block < soundFirst) recorder.FeedAudio(block++);
    while (frame < pictureFirst) recorder.FeedFrame(frame++);
    // From here the two alternate until both are finished, and the one that was fed ahead ends
    // earlier.
    while (block < Frames || frame < Frames) {
      if (frame < Frames) recorder.FeedFrame(frame++);
      if (block < Frames) recorder.FeedAudio(block++);
    }
    recorder.Stop();
    const MediaFile file = ReadMediaFile(directory.File(name));
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_EQ(file.video[0].Numbers(), Counting(0, Frames));
    // The end is compared and not the length, since two of the films have no sound for the first
    // 12.5 seconds.
    EXPECT_NEAR(file.audio[0].endTime, Frames / 30.0, 0.1);
    EXPECT_NEAR(ToneLag(file.video[0], file.audio[0], recorder.toneFrame), 0, 0.005);
  }
}

// An encoder holds the last of the sound until more comes. A file of a fast host doesn't stay open for as long.
TEST(Timestamps, TheLastSoundOfAFilmThatIsFedFastIsInItsFile) {
  constexpr int Speed = 20, Frames = 900, Ends = 170; // within the third file
  const TemporaryDirectory directory;
  Recorder recorder(7, {});
  recorder.toneFrame = 0;
  ASSERT_EQ(recorder.Start(directory.File("a.mp4"), Direct, /*segmentSeconds=*/2), 0u);
  const auto start = std::chrono::steady_clock::now();
  for (int frame = 0; frame < Frames; ++frame) {
    // A frame comes every 1666 microseconds, so 900 frames take 1.5 seconds and a file of 2
    // seconds is complete after a tenth of one. That leaves little real time for sound that is
    // still in the encoder.
    std::this_thread::sleep_until(start + frame * std::chrono::microseconds(33333 / Speed));
    recorder.FeedFrame(frame);
    if (frame < Ends) recorder.FeedAudio(frame);
  }
  recorder.Stop();
  double heard = 0;
  for (const auto& entry : std::filesystem::directory_iterator(directory.Path())) {
    const MediaFile file = ReadMediaFile(entry.path().string());
    // Files after the end of the sound may have no audio track. The order in which the directory
    // lists them doesn't matter, as the lengths are just added up.
    if (!file.audio.empty()) heard += file.audio[0].Seconds();
  }
  // 170 blocks are 5.67 seconds over all files. A packet left in the encoder or written to no file
  // would be missing from the sum.
  EXPECT_NEAR(heard, Ends / 30.0, 0.03);
}

TEST(Timestamps, ATimerMakesUpForNoClockThatIsSetInAPause) {
  const TemporaryDirectory directory;
  for (const double step : {-3600, 3600}) {
    Recorder recorder(7, {.audio = ORVA_AUDIO_PCM});
    recorder.toneFrame = 0;
    // It is atomic because the recorder calls back on a thread of its own while the test waits for
    // the count.
    std::atomic<int> blocks = 0;
    recorder.On(ORVA_REGISTER_AUDIO_SHARE_RECORD_CALLBACK, [&](auto...) { ++blocks; });
    ASSERT_EQ(recorder.Start(directory.File("a.mov"), Threaded | ORVA_RECORD_AUDIO_TIMER), 0u);
    recorder.firstTime = 1e6;
    recorder.Feed(0, 15);
    ASSERT_TRUE(WaitUntil([&] { return blocks > 10; }));
    ORVA_PAUSE_SHARE_RECORD(recorder.number);
    ORVA_RESUME_SHARE_RECORD(recorder.number);
    // The clock is set after the pause has ended and before the next block, so the recorder meets
    // the new time with its first input.
    recorder.firstTime += step;
    recorder.Feed(15, 15);
    // The count is taken when the lambda is made. After a step back, a timer that waited for the
    // old time to return would add no blocks for an hour, and the wait would fail.
    ASSERT_TRUE(WaitUntil([&, before = blocks.load()] { return blocks > before + 10; })) << step;
    recorder.Stop();
    // After a step ahead, a timer that made up for the hour would write 3600 seconds of sound. The
    // limit is wide because the real length depends on how long the waits took.
    EXPECT_LT(ReadMediaFile(directory.File("a.mov")).audio.at(0).Seconds(), 60) << step;
  }
}

// A host that sends the packets on knows nothing but their times.
TEST(Timestamps, PacketsOfATimerAreOnTheClockOfTheOtherMedium) {
  const TemporaryDirectory directory;
  for (const uint32_t timer : {ORVA_RECORD_VIDEO_TIMER, ORVA_RECORD_AUDIO_TIMER}) {
    Recorder recorder(7, {.audio = ORVA_AUDIO_PCM});
    recorder.firstTime = 1000;
    // 0 means that no packet has come. This works because the expected times are near 1000.
    std::atomic<double> video = 0, audio = 0; // of the first packets
    // The first time is kept and later ones are ignored. Behind the comma, 0 is what the callback
    // returns.
    recorder.On(ORVA_REGISTER_VIDEO_SHARE_RECORD_CALLBACK,
                [&](double time, auto...) { return video = video ? video.load() : time, 0u; });
    recorder.On(ORVA_REGISTER_AUDIO_SHARE_RECORD_CALLBACK,
                [&](double time, auto...) { return audio = audio ? audio.load() : time, 0u; });
    ASSERT_EQ(recorder.Start(directory.File("a.mov"), Threaded | timer), 0u);
    // Just one frame is fed but many blocks, so with the video timer the later pictures come from
    // the timer alone.
    recorder.FeedFrame(0);
    for (int block = 0; block < 30; ++block) recorder.FeedAudio(block);
    EXPECT_TRUE(WaitUntil([&] { return video && audio; }));
    recorder.Stop();
    // Whichever medium the timer drives, its first packet has to bear the host's time near 1000
    // and not one counted from the start of the recording.
    EXPECT_NEAR(video, recorder.firstTime, 0.05) << timer;
    EXPECT_NEAR(audio, recorder.firstTime, 0.05) << timer;
  }
}

// The process stands still for a second. Some ticks that are due by then come before the host feeds what it owes.
TEST(Timestamps, ATimerLeavesNoAudioOutThatIsFedAfterAStandstill) {
  constexpr int Standstill = 40, FirstFed = 60, Last = 120; // ticks
  const TemporaryDirectory directory;
  Recorder recorder(7, {.audio = ORVA_AUDIO_PCM});
  recorder.toneFrame = 0;
  std::atomic<int> ticks = 0;
  // The host feeds from within the timer's callback. The frame number lives in the lambda and is
  // kept from tick to tick, hence mutable.
  recorder.On(ORVA_REGISTER_AUDIO_SHARE_RECORD_MEDIA_TIMER_CALLBACK, [&, frame = 0](double, double now) mutable {
    const int tick = ticks++;
    if (tick == Standstill) std::this_thread::sleep_for(std::chrono::seconds(1));
    // From tick 40 to 59 nothing is fed, so the recorder has to get through twenty ticks for which
    // the sound is still owed.
    if (tick >= Standstill && tick < FirstFed) return;
    // This feeds whatever is due by now: one frame or none at a normal tick, and at tick 60 the
    // whole backlog with its own earlier times.
    for (; recorder.TimeOf(frame) <= recorder.firstTime + now; ++frame) recorder.Feed(frame, 1);
  });
  ASSERT_EQ(recorder.Start(directory.File("a.mov"), Threaded | ORVA_RECORD_AUDIO_TIMER), 0u);
  ASSERT_TRUE(WaitUntil([&] { return ticks > Last; }));
  recorder.Stop();
  const MediaFile file = ReadMediaFile(directory.File("a.mov"));
  ASSERT_TRUE(Plays(file, 1, 1));
  const std::span<const int16_t> audio = file.audio[0].samples[0];
  // The tone sounds from frame 0, so silence put in for the late blocks would lower the amplitude
  // over these two seconds below the 0.5 that it was made with.
  EXPECT_NEAR(AmplitudeAt(audio.first(2 * SampleRate), SampleRate, 1000), 0.5, 0.01);
}

TEST(Timestamps, AGapInAudioWithoutVideoIsSilence) {
  const TemporaryDirectory directory;
  Recorder recorder(7, {});
  constexpr double AFrame = 0.05;
  // PCM can be cut at a sample, so a millisecond is enough there. MP3 and AAC consist of whole
  // packets, which makes their length coarser.
  for (const auto& [name, codec, tolerance] : {std::tuple("a.wav", ORVA_AUDIO_PCM, 0.001),
                                               {"a.avi", ORVA_AUDIO_PCM, 0.001},
                                               {"a.mp4", ORVA_AUDIO_PCM, 0.001},
                                               {"a.mp3", ORVA_AUDIO_MP3, AFrame},
                                               {"b.avi", ORVA_AUDIO_AAC, AFrame}}) {
    recorder.Set({.audio = uint32_t(codec)});
    ASSERT_EQ(recorder.Start(directory.File(name), Direct | ORVA_RECORD_AUDIO_ONLY), 0u);
    // Blocks 0 to 29 fill the first second, and block 30 is stamped 4 seconds after the start. One
    // second, 3 of silence and another second make the 5 expected below.
    for (int block = 0; block < 60; ++block) recorder.FeedAudio(block, recorder.TimeOf(block) + (block < 30 ? 0 : 3));
    recorder.Stop();
    EXPECT_NEAR(ReadMediaFile(directory.File(name)).audio.at(0).Seconds(), 5, tolerance) << name;
  }
}

// A host that records a stream it receives knows only when each frame is shown. Some give the DTS instead, which suits
// an AVI file.
TEST(Timestamps, FedPacketsWithBFramesAreShownEvenlyAndWithTheirSound) {
  constexpr int Frames = 90, Reordered = 2;
  const struct {
    uint32_t codec;
    const char* name;
    bool givesDts = false;
  } cases[] = {{ORVA_VIDEO_H264, "a.mp4"},      {ORVA_VIDEO_H264, "a.ts"},  {ORVA_VIDEO_H264, "a.avi"},
               {ORVA_VIDEO_H265, "a.mp4"},      {ORVA_VIDEO_H265, "a.ts"},  {ORVA_VIDEO_H265, "a.avi"},
               {ORVA_VIDEO_MPEG2, "a.mp4"},     {ORVA_VIDEO_MPEG2, "a.ts"}, {ORVA_VIDEO_MPEG2, "a.avi"},
               {ORVA_VIDEO_H264, "a.avi", true}};
  const TemporaryDirectory directory;
  for (const auto& [codec, name, givesDts] : cases) {
    SCOPED_TRACE(testing::Message() << codec << " " << name << " " << givesDts);
    const Formats formats = {.video = codec, .bFrames = 2};
    Recorder encoder(7, formats), writer(8, formats);
    int packets = 0;
    encoder.On(ORVA_REGISTER_VIDEO_SHARE_RECORD_CALLBACK,
               [&](double pts, uint8_t* packet, uint32_t length, uint32_t isKeyFrame) {
                 // Packets leave the encoder in decoding order. As DTS, the first gets a time two
                 // frames before the first picture and each later one a frame more; the PTS jump
                 // back and forth, as a B-frame comes after the later frame it refers to.
                 const double time = givesDts ? encoder.TimeOf(packets++ - Reordered) : pts;
                 if (packet) ORVA_SET_VIDEO_SHARE_RECORD_COMPRESSION_BUFFER(8, packet, length, isKeyFrame, time);
               });
    encoder.On(ORVA_REGISTER_AUDIO_SHARE_RECORD_CALLBACK, [&](double time, uint8_t* packet, uint32_t length) {
      if (packet) ORVA_SET_AUDIO_SHARE_RECORD_COMPRESSION_BUFFER(8, packet, length, time);
    });
    // The writer has to run before the encoder gives out its first packet, and it stops after the
    // encoder, which still hands over the frames it held back.
    ASSERT_EQ(writer.Start(directory.File(name), ORVA_RECORD_FILE), 0u);
    ASSERT_EQ(encoder.Start("", ORVA_RECORD_ENCODE | ORVA_RECORD_ON_FEEDING_THREAD), 0u);
    encoder.Feed(0, Frames);
    encoder.Stop();
    writer.Stop();
    const MediaFile file = ReadMediaFile(directory.File(name));
    ASSERT_TRUE(Plays(file, 1, 1));
    const auto& frames = file.video[0].frames;
    ASSERT_EQ(file.video[0].Numbers(), Counting(0, Frames));
    // Each distance is checked singly, to a tenth of a frame. A frame shown in decoding order, or
    // two with swapped times, would fail at once.
    for (int index = 1; index < Frames; ++index)
      ASSERT_NEAR(frames[index].time - frames[index - 1].time, 1 / 30.0, 0.003) << index;
    EXPECT_NEAR(ToneLag(file.video[0], file.audio[0], encoder.toneFrame), 0, 0.03);
  }
}

TEST(Timestamps, AGapThatCostsNothingIsKept) {
  const TemporaryDirectory directory;
  Recorder recorder;
  ASSERT_EQ(recorder.Start(directory.File("a.mp4")), 0u);
  recorder.Feed(0, 20);
  // Frame 20 is now stamped 10 minutes later than it would have been. In MP4 a long wait is just a
  // larger duration for one frame, so the gap takes no space and stays.
  recorder.firstTime += 600;
  recorder.Feed(20, 20);
  recorder.Stop();
  const VideoTrack video = ReadMediaFile(directory.File("a.mp4")).video.at(0);
  // The expected distance is the gap plus the 20 frames before it, 600.667 seconds.
  EXPECT_NEAR(video.frames.at(20).time - video.frames[0].time, 600 + 20 / 30.0, 0.002);
}

} // namespace
} // namespace orva::test
