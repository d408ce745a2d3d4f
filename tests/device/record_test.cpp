// This tests what the record channels of a device write.
#include "include/orva/dicom.h"
#include "include/orva/synchronized_recording.h"
#include "tests/device/host.h"
#include "tests/support/faulty_disk.h"
#include "tests/support/file_size_limit.h"
#include "tests/support/library_log.h"
#include "tests/support/paths.h"

#include <chrono>
#include <ctime>
#include <sys/wait.h>

namespace orva::test {
namespace {

using DeviceRecord = WithDirectory;

TEST_F(DeviceRecord, APlainHostGetsEveryFrameInARenamedFile) {
  const std::time_t now = std::time(nullptr);
  const std::string finished = directory.File("take-" + std::to_string(1900 + std::localtime(&now)->tm_year) + ".mp4");
  const std::string command =
      "env -u DISPLAY ORVA_SIMULATED_DEVICES='GU3925 PCI=format 640x360 30,speed max,pictures 45' " +
      BuildPath("tests/device/plain_device_host ") + directory.File("take-%Y.mp4") + " " + finished + " 45";
  ASSERT_EQ(WEXITSTATUS(std::system(command.c_str())), 0) << "the line of plain_device_host.c";
  const MediaFile file = ReadMediaFile(finished);
  ASSERT_TRUE(file.errors.empty() && file.video.size() == 1);
  EXPECT_EQ(SizeOf(file.video[0]), std::pair(640, 360));
  EXPECT_EQ(file.video[0].Numbers(), Counting(0, 45));
  // The pictures come as fast as they can, but their times must still be those of 30 frames a
  // second.
  EXPECT_NEAR(LongestGap(file.video[0]), 1 / 30.0, 0.001);
  EXPECT_TRUE(HasBars(file.video[0].first));
}

TEST_F(DeviceRecord, AudioAndVideoStayTogetherInEachContainer) {
  Card card(Counted);
  card.Run();
  const Texts names = {"pcm.mp4", "aac.mp4", "a.ts", "a.avi"};
  // Only channel 1 asks for AAC. The others keep the default, which the transport stream has to
  // replace, as the end of the test shows.
  ASSERT_EQ(ORVA_SET_AUDIO_RECORD_PROPERTY(card, 1, 0, ORVA_AUDIO_AAC), 0u);
  // The first format ends every channel, perhaps while the host is still registering its callbacks.
  int ends[4];
  for (uint32_t channel = 0; channel < 4; ++channel) ends[channel] = card.channels[channel].ends;
  card.Send(20); // goes past the first tone
  for (uint32_t channel = 0; channel < 4; ++channel)
    ASSERT_EQ(card.Record(channel, directory.File(names[channel])), 0u);
  card.SendTo(3, 1);
  card.SendTo(3, 59);
  ASSERT_TRUE(WaitUntil([&] { return card.blocks >= 66; }));
  for (uint32_t channel = 0; channel < 4; ++channel) {
    SCOPED_TRACE(names[channel]);
    const MediaFile file = card.Finish(channel, directory.File(names[channel]));
    ASSERT_TRUE(Plays(file, 1, 1));
    // The numbers go on from the 20 frames sent before the start: 20 + 1 + 59 frames end with 79.
    EXPECT_EQ(file.video[0].Numbers().back(), 79);
    EXPECT_NEAR(ToneLag(file.video[0], file.audio[0], 60), 0, 0.03);
    EXPECT_EQ(card.channels[channel].done.Get(), Texts{directory.File(names[channel])});
    EXPECT_EQ(card.channels[channel].ends, ends[channel] + 1);
  }
  uint32_t type, format;
  ASSERT_EQ(ORVA_GET_AUDIO_RECORD_PROPERTY(card, 2, &type, &format), 0u);
  EXPECT_EQ(format, uint32_t(ORVA_AUDIO_AAC_ADTS)) << "what the transport stream has made of PCM";
}

// The host's preview callback holds up the first frame, so that the audio comes first, or it holds up the audio.
TEST_F(DeviceRecord, AudioBeginsWithTheFirstFrameHoweverEarlyOrLateItComes) {
  Card card;
  card.Run();
  std::atomic<bool> isHeldUp = false;
  const auto delay = [](void*, double, uint8_t*, uint32_t, void* isNext) {
    // Taking the flag also clears it, so only the first call after it is set sleeps and the later
    // ones pass at once.
    if (static_cast<std::atomic<bool>*>(isNext)->exchange(false))
      std::this_thread::sleep_for(std::chrono::milliseconds(150));
    return 0u;
  };
  const std::string name = directory.File("a.mov");
  // Both functions have one signature, so the same callback holds up the video in the first round
  // and the audio in the second.
  for (const auto delayed : {ORVA_REGISTER_VIDEO_PREVIEW_CALLBACK, ORVA_REGISTER_AUDIO_PREVIEW_CALLBACK}) {
    SCOPED_TRACE(delayed == ORVA_REGISTER_AUDIO_PREVIEW_CALLBACK);
    delayed(card, delay, &isHeldUp);
    ASSERT_EQ(card.Record(0, name, ORVA_CHANNEL_START_PAUSED), 0u);
    // The paused start lets the flag be set before anything is recorded, so the delay falls at the
    // beginning of the file.
    isHeldUp = true;
    ORVA_RESUME_RECORD(card, 0);
    ASSERT_TRUE(GoesOn(card.channels[0].frames, 5) && GoesOn(card.channels[0].blocks, 5));
    const MediaFile file = card.Finish(0, name);
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_NEAR(file.audio[0].startTime, file.video[0].frames[0].time, 0.03);
    delayed(card, nullptr, nullptr);
  }
}

// One recording writes both files, so its audio has to suit both containers. The first two pairs
// are the same in both orders, since the choice mustn't depend on the first name alone.
TEST_F(DeviceRecord, TwoFilesOfOneRecordingGetAudioThatBothCanHold) {
  Card card(Counted);
  card.Run();
  card.Send(20);
  int last = 19;
  for (const auto& [first, second] :
       {std::pair("a.ts", "a.avi"), std::pair("b.avi", "b.ts"), std::pair("c.flv", "c.mov")}) {
    const Texts paths = {directory.File(first), directory.File(second)};
    ASSERT_EQ(
        ORVA_START_CLONE_RECORD(card, 0, paths[0].c_str(), paths[1].c_str(), ORVA_CHANNEL_DEFAULT, 0, 0, 0, 0, nullptr),
        0u);
    const int before = card.blocks;
    card.SendTo(0, 20);
    // Frames are numbered on through all rounds, so the three pairs of files end with 39, 59 and
    // 79.
    last += 20;
    ASSERT_TRUE(WaitUntil([&] { return card.blocks >= before + 10; })); // of the 16 that go with the frames
    ASSERT_EQ(ORVA_STOP_RECORD(card, 0, 0, LongestWait), 0u);
    for (const std::string& each : paths) {
      const MediaFile file = ReadMediaFile(each);
      ASSERT_TRUE(Plays(file, 1, 1)) << each;
      EXPECT_EQ(file.video[0].Numbers().back(), last) << each;
    }
  }
}

TEST_F(DeviceRecord, FramesThatCameWhileItWasBusyAreCountedAtTheStop) {
  const LibraryLog log;
  Card card;
  card.Run();
  // At 100 ms a frame the callback can't keep up with the card, so some of the frames have to be
  // dropped.
  const auto delay = [](void*, uint32_t, double, uint8_t*, uint32_t, uint32_t, void*) {
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    return 0u;
  };
  ORVA_REGISTER_VIDEO_RECORD_CALLBACK(card, 0, delay, nullptr);
  ASSERT_EQ(card.Record(0, path), 0u);
  ASSERT_TRUE(GoesOn(card.frames, 20));
  card.Finish(0, path);
  EXPECT_EQ(log.Count("frames were left out"), 1u);
}

TEST_F(DeviceRecord, AFullDiskIsReportedByAStopAndAlsoWhenTheDeviceIsDestroyedInstead) {
  Card card(Counted);
  card.Run();
  card.Send(20);
  const FileSizeLimit limit(2000);
  ASSERT_EQ(card.Record(0, directory.File("a.mp4")), 0u);
  card.SendTo(0, 2);
  EXPECT_EQ(ORVA_STOP_RECORD(card, 0, 0, 60000), ORVA_STATUS_FAILED);
  ASSERT_EQ(card.Record(0, directory.File("b.mp4")), 0u);
  card.SendTo(0, 2);
  // The failures of the first recording are cleared, so that those found below are of the second,
  // which no stop ends.
  card.channels[0].failures.Set({});
  card.Destroy();
  EXPECT_TRUE(WaitUntil([&] { return !card.channels[0].failures.Get().empty(); }));
  EXPECT_EQ(card.channels[0].done.Get(), Texts());
}

TEST_F(DeviceRecord, AudioThatEndsEarlyIsCompleteInItsSegment) {
  Card card;
  card.Run();
  ASSERT_TRUE(GoesOn(card.blocks, 5));
  ASSERT_EQ(ORVA_SET_AUDIO_RECORD_PROPERTY(card, 0, 0, ORVA_AUDIO_AAC) | card.Record(0, path, 0, 1), 0u);
  ASSERT_TRUE(GoesOn(card.channels[0].blocks, 30));
  // From here the frames still reach channel 0 but the audio doesn't, so its track ends before the
  // video.
  card.audioSteering = ORVA_PREVIEW_SKIP_CHANNELS(0b1);
  const int heard = card.channels[0].blocks;
  ASSERT_TRUE(WaitUntil([&] { return card.channels[0].blocks >= heard + 3; })) << "the encoder keeps them";
  EXPECT_EQ(ORVA_STOP_RECORD(card, 0, 0, LongestWait), 0u);
  double seconds = 0;
  for (const std::string& name : card.channels[0].done.Get())
    for (const AudioTrack& track : ReadMediaFile(name).audio) seconds += track.Seconds();
  // An AAC packet has 1024 samples: with 35 heard, the files must have at least 36 * 1024 / 48000
  // = 0.768 seconds.
  EXPECT_GE(seconds, (heard + 1) * 1024 / 48000.0) << "the encoder has held two packets";
}

TEST_F(DeviceRecord, ADiskThatHangsHoldsUpNeitherThePreviewNorOtherChannels) {
  FaultyDisk disk;
  if (!disk.IsMounted()) GTEST_SKIP() << "a file system can't be mounted here";
  Card card(Counted);
  card.Run();
  card.Send(1);
  const auto ignore = [](void*, uint32_t, double, uint8_t*, uint32_t, void*) { return 0u; };
  ORVA_REGISTER_MEDIA_RECORD_CALLBACK(card, 0, ignore, nullptr); // the host awaits the file's bytes, too
  // 0.25 seconds are 15 frames at the card's 60 a second, so the first segment is still open when
  // the disk hangs after 10.
  ASSERT_EQ(card.Record(0, disk.File("a.mp4"), 0, 0.25) | card.Record(1, path), 0u);
  card.SendTo(0, 10);
  disk.Hang(disk::All);
  card.SendTo(0, 50); // over several ends of segments
  EXPECT_EQ(card.Finish(1, path).video.at(0).frames.size(), 60u);
  // The stop gives up after 50 ms, but the recording goes on ending; the second stop below waits
  // for it.
  EXPECT_EQ(ORVA_STOP_RECORD(card, 0, 0, 50), ORVA_STATUS_TIMED_OUT);
  disk.Heal();
  EXPECT_EQ(ORVA_STOP_RECORD(card, 0, 0, LongestWait), 0u);
  size_t frames = 0;
  // The files are counted where the disk keeps them, and together they have every frame, those
  // taken while it hung included.
  for (const auto& file : std::filesystem::directory_iterator(disk.Stored("")))
    frames += ReadMediaFile(file.path()).video.at(0).frames.size();
  EXPECT_EQ(frames, 60u);
}

TEST_F(DeviceRecord, ASecondFileThatCannotBeMadeEndsTheStartAlsoWhereTheDiskOfTheFirstHangs) {
  FaultyDisk disk;
  if (!disk.IsMounted()) GTEST_SKIP() << "a file system can't be mounted here";
  Card card(Counted);
  card.Run();
  const std::string missing = directory.File("missing/b.mp4");
  // Opening the first file now hangs and opening the second fails, as its folder doesn't exist.
  // The start must return with that failure and not wait for the first.
  disk.Hang(disk::Open);
  EXPECT_EQ(ORVA_START_CLONE_RECORD(card, 0, disk.File("a.mp4").c_str(), missing.c_str(), ORVA_CHANNEL_DEFAULT, 0, 0, 0,
                                    0, nullptr),
            ORVA_STATUS_NO_WRITER);
  disk.Heal();
  // The channel may still be giving up the hanging file, so the start is tried until it succeeds.
  EXPECT_TRUE(WaitUntil([&] { return card.Record(0, disk.File("a.mp4")) == 0; }));
}

TEST_F(DeviceRecord, FourChannelsEncodeOneSourceEachInItsOwnWay) {
  struct Case {
    uint32_t scale;
    Encoding encoding;
    std::pair<int, int> size;
    size_t frames;
  };
  // The card sends 60 frames of 320x180 in a second. Scaled to 120 rows they would be 213 wide,
  // and 212 is the even number below. A skip of 2 keeps one frame of three, thus 20, and the limit
  // of 25 keeps 25. A crop of 17 rows loses one to become even.
  const Case cases[] = {{1, {}, {212, 120}, 60},
                        {0, {.bFrames = 2, .frameSkip = 2}, {320, 180}, 20},
                        {0, {.maxFrameRate = 25}, {320, 180}, 25},
                        {0, {.cropX = 120, .cropY = 50, .cropWidth = 64, .cropHeight = 17}, {64, 16}, 60}};
  const auto name = [&](uint32_t channel) { return directory.File(std::to_string(channel) + ".mp4"); };
  Card card(Counted);
  card.Run();
  for (uint32_t channel = 0; channel < 4; ++channel) {
    const Case& c = cases[channel];
    ASSERT_EQ(c.scale ? SetScale(card, channel, c.scale) : c.encoding.Apply(card, channel), 0u);
    ASSERT_EQ(card.Record(channel, name(channel), ORVA_RECORD_VIDEO_ONLY), 0u);
  }
  card.SendTo(3, 60);
  for (uint32_t channel = 0; channel < 4; ++channel) {
    SCOPED_TRACE(channel);
    const MediaFile file = card.Finish(channel, name(channel));
    ASSERT_TRUE(Plays(file, 1, 0));
    EXPECT_EQ(SizeOf(file.video[0]), cases[channel].size);
    EXPECT_EQ(file.video[0].frames.size(), cases[channel].frames);
    if (channel == 0) {
      EXPECT_EQ(file.video[0].Numbers(), Counting(0, 60));
    }
    if (channel == 1) {
      EXPECT_EQ(file.video[0].Numbers().back(), 57) << "held back by the encoder";
    }
    if (channel == 3) {
      // Column 32 of the crop is 120 + 32 = 152 of the source, and rows 0 and 15 are 50 and 65.
      // Both ends are checked, since a wrong offset or a damaged edge would show there.
      for (const int row : {0, 15}) EXPECT_TRUE(IsNear(file.video[0].first.At(32, row), BarColors[1], 30)) << row;
    }
  }
}

TEST_F(DeviceRecord, WhatCannotStartSaysWhyAndLeavesNothingOpen) {
  Card card(Counted);
  EXPECT_EQ(card.Record(0, path), ORVA_STATUS_NO_FORMAT);
  card.Run();
  void* growing = nullptr;
  EXPECT_EQ(card.Record(4, path), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(card.Record(0, path, ORVA_RECORD_VIDEO_ONLY | ORVA_RECORD_AUDIO_ONLY), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(card.Record(0, directory.File("no/such/folder.mp4")), ORVA_STATUS_NO_WRITER);
  // The first file could be made here; it must not stay behind when the second can't, as the empty
  // folder shows below.
  EXPECT_EQ(ORVA_START_CLONE_RECORD(card, 0, path.c_str(), directory.File("no/second.mp4").c_str(),
                                    ORVA_CHANNEL_DEFAULT, 0, 0, 0, 0, nullptr),
            ORVA_STATUS_NO_WRITER);
  // A copy needs another channel as its source: channel 1 can't copy itself, and channel 0 isn't
  // recording, so it has no format to copy.
  EXPECT_EQ(ORVA_START_FAILSAFE_RECORD(card, 1, path.c_str(), 1, &growing, 1, nullptr), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(ORVA_START_FAILSAFE_RECORD(card, 1, path.c_str(), 0, &growing, 1, nullptr), ORVA_STATUS_NO_FORMAT);
  // The setting is accepted, though 300 + 64 goes past the width of 320; only the start refuses
  // it.
  ASSERT_EQ((Encoding{.cropX = 300, .cropWidth = 64, .cropHeight = 32}.Apply(card, 2)), 0u);
  EXPECT_EQ(card.Record(2, path), ORVA_STATUS_INVALID_ARGUMENT);
  constexpr uint32_t K = ORVA_KEEP;
  ASSERT_EQ(ORVA_SET_VIDEO_RECORD_PROPERTY(card, 3, ORVA_ENCODER_NVIDIA_CUDA, ORVA_VIDEO_H265, K, K, K, K, K, K, K),
            0u);
  EXPECT_EQ(card.Record(3, path), ORVA_STATUS_NO_ENCODER);

  // It begins at 1, so that the zero has to come from the call: none of the failed starts may keep
  // an encoder open.
  uint32_t encoders = 1;
  ORVA_QUERY_ENCODER_STATUS(0, ORVA_ENCODER_SOFTWARE, &encoders);
  EXPECT_EQ(encoders, 0u);
  EXPECT_EQ(directory.Names(), Texts{});
  const int ends = card.channels[0].ends;
  EXPECT_EQ(ORVA_STOP_RECORD(card, 0, 0, LongestWait), 0u);
  EXPECT_EQ(card.channels[0].ends, ends + 1) << "an idle channel reports its end too";
  EXPECT_EQ(card.channels[0].done.Get(), Texts{});
}

TEST_F(DeviceRecord, ThePreviewCallbackSteersEachFrame) {
  Card card(Counted);
  card.Run();
  ASSERT_EQ(card.Record(0, path, ORVA_RECORD_VIDEO_ONLY), 0u);
  ASSERT_EQ(card.Record(1, secondPath, ORVA_RECORD_VIDEO_ONLY), 0u);
  // One value goes with each of the frames 0 to 5. The end at 1 keeps it from both channels, the
  // skip of bit 0 keeps 2 from channel 0, and bit 1 makes 4 a key frame of channel 1. A frame
  // hidden from the preview, 5, is still recorded.
  for (const uint32_t steering : {0u, ORVA_PREVIEW_END, ORVA_PREVIEW_SKIP_CHANNELS(1), 3u << 16,
                                  ORVA_PREVIEW_KEY_FRAME(2), ORVA_PREVIEW_HIDE | ORVA_PREVIEW_NO_CLONES}) {
    card.videoSteering = steering;
    card.Send(1);
  }
  ASSERT_TRUE(WaitUntil([&] { return card.channels[1].frames == 5; }));
  const MediaFile first = card.Finish(0, path), second = card.Finish(1, secondPath);
  ASSERT_TRUE(Plays(first, 1, 0) && Plays(second, 1, 0));
  ASSERT_EQ(first.video[0].Numbers(), (std::vector{0, 3, 4, 5}));
  ASSERT_EQ(second.video[0].Numbers(), (std::vector{0, 2, 3, 4, 5}));
  // Both indexes mean frame 4: the first file lacks 1 and 2, the second lacks only 1.
  EXPECT_FALSE(first.video[0].frames[2].isKeyFrame);
  EXPECT_TRUE(second.video[0].frames[3].isKeyFrame);
}

TEST_F(DeviceRecord, ARecordCallbackCanKeepSamplesOutOfBothFiles) {
  Card card(Counted);
  card.Run();
  // A result of 1 keeps the block out of the recording, and as this goes for all blocks, the files
  // have no audio track.
  ORVA_REGISTER_AUDIO_RECORD_CALLBACK(
      card, 0, [](void*, uint32_t, double, uint8_t*, uint32_t, void*) { return 1u; }, nullptr);
  const std::string other = directory.File("second.mov");
  ASSERT_EQ(ORVA_START_CLONE_RECORD(card, 0, path.c_str(), other.c_str(), ORVA_CHANNEL_DEFAULT, 0, 0, 0, 0, nullptr),
            0u);
  card.SendTo(0, 30);
  ASSERT_TRUE(WaitUntil([&] { return card.blocks >= 20; }));
  // Elements of a braced list are evaluated from left to right, so Finish comes before the second
  // file is read, which needs the recording to have ended.
  for (const MediaFile& file : {card.Finish(0, path), ReadMediaFile(other)}) {
    ASSERT_TRUE(Plays(file, 1, 0));
    EXPECT_EQ(file.video[0].Numbers(), Counting(0, 30));
  }
  EXPECT_EQ(card.channels[0].done.Get().size(), 2u);
}

TEST_F(DeviceRecord, APauseLeavesNoGapAndAPausedStartWaitsForItsResume) {
  const std::string wave = directory.File("a.wav");
  // This adds up the time between each resume and its pause, which the WAV file is compared with.
  std::chrono::duration<double> recorded{};
  Card card("format 320x180 30");
  card.Run();
  ASSERT_EQ(card.Record(0, path, ORVA_CHANNEL_START_PAUSED), 0u);
  ASSERT_EQ(card.Record(1, wave, ORVA_CHANNEL_START_PAUSED | ORVA_RECORD_AUDIO_ONLY), 0u);
  ASSERT_TRUE(GoesOn(card.frames, 5));
  EXPECT_EQ(card.channels[0].frames + card.channels[0].blocks, 0);
  for (int stretch = 0; stretch < 3; ++stretch) {
    // The first stretch follows the paused start directly; before each of the others 30 frames,
    // one second, go by unrecorded.
    if (stretch) {
      ASSERT_TRUE(GoesOn(card.frames, 30));
    }
    const auto resumed = std::chrono::steady_clock::now();
    for (const uint32_t channel : {0, 1}) ORVA_RESUME_RECORD(card, channel);
    ASSERT_TRUE(GoesOn(card.channels[0].frames, 6));
    for (const uint32_t channel : {0, 1}) ORVA_PAUSE_RECORD(card, channel);
    recorded += std::chrono::steady_clock::now() - resumed;
  }
  const MediaFile file = card.Finish(0, path);
  ASSERT_TRUE(Plays(file, 1, 1));
  const std::vector<int> numbers = file.video[0].Numbers();
  // The numbers count all frames of the card. With 60 missed in two pauses, the last minus the
  // first is the count of recorded ones + 59, and 55 leaves some room.
  EXPECT_GE(numbers.back() - numbers.front(), int(numbers.size()) + 55) << "two pauses of a second";
  EXPECT_GT(LongestGap(file.video[0]), 0);
  EXPECT_LT(LongestGap(file.video[0]), 0.7);
  EXPECT_NEAR(card.Finish(1, wave).seconds, recorded.count(), 0.5);
}

TEST_F(DeviceRecord, SegmentsAndRestartsLoseNoFrame) {
  Card card(Counted);
  card.Run();
  ASSERT_EQ(card.Record(0, path, ORVA_RECORD_VIDEO_ONLY, 1), 0u);
  card.SendTo(0, 70);
  // The cut doesn't come at once: asked for after frame 69, it is made before frame 90, and 70 to
  // 89 stay in the file before.
  ORVA_SEGMENT_RECORD(card, 0);
  card.SendTo(0, 30);
  // There is no stop before it: the new start ends the running recording after frame 99 and goes
  // on with 100.
  ASSERT_EQ(card.Record(0, secondPath, ORVA_RECORD_VIDEO_ONLY), 0u);
  card.SendTo(0, 5);
  card.Destroy();
  const std::pair<const char*, std::vector<int>> files[] = {{"first.mp4", Counting(0, 60)},
                                                            {"first.1.mp4", Counting(60, 30)},
                                                            {"first.2.mp4", Counting(90, 10)},
                                                            {"second.mp4", Counting(100, 5)}};
  for (const auto& [name, numbers] : files) {
    const MediaFile file = ReadMediaFile(directory.File(name));
    ASSERT_TRUE(Plays(file, 1, 0)) << name;
    EXPECT_EQ(file.video[0].Numbers(), numbers) << name;
  }
  EXPECT_EQ(card.channels[0].done.Get().size(), 4u);
}

TEST_F(DeviceRecord, AFailsafeCopyFollowsItsSourceThroughSegmentsAndARestart) {
  Card card(Counted);
  card.Run();
  // B frames leave the encoder in another order than they are shown, which the copy has to keep up
  // with.
  ASSERT_EQ((Encoding{.bFrames = 2, .complexity = 3}.Apply(card, 2)), 0u);
  ASSERT_EQ(card.Record(2, path, 0, 0.5), 0u);
  card.Send(20);
  const std::string copy = directory.File("copy.mp4");
  void* growing = nullptr;
  ASSERT_EQ(ORVA_START_FAILSAFE_RECORD(card, 0, copy.c_str(), 2, &growing, 1, nullptr), 0u);
  EXPECT_NE(growing, nullptr);
  card.Send(60);
  // The source stops and starts anew while the copy goes on, so both recordings have to join in
  // one file without a seam.
  ASSERT_EQ(ORVA_STOP_RECORD(card, 2, 0, LongestWait), 0u);
  ASSERT_EQ(card.Record(2, secondPath), 0u);
  card.Send(20);
  card.Destroy();

  const MediaFile file = ReadMediaFile(copy);
  ASSERT_TRUE(Plays(file, 1, 1));
  const std::vector<int> numbers = file.video[0].Numbers();
  EXPECT_LE(numbers[0], 20) << "it asks for a key frame";
  // 20 + 60 + 20 frames were sent, so from its first frame on the copy must have every number up
  // to 99.
  EXPECT_EQ(numbers, Counting(numbers[0], 100 - numbers[0]));
  EXPECT_GT(LongestGap(file.video[0]), 0);
  EXPECT_NEAR(file.audio[0].startTime, file.video[0].frames[0].time, 0.03) << "also what came before the key frame";
  EXPECT_EQ(card.channels[0].done.Get(), Texts{copy});
}

// Returns the JSON of one attribute.
std::string DicomValue(const std::string& path, const std::string& tag) {
  const char* json = "";
  uint32_t length = 0;
  EXPECT_EQ(ORVA_GET_DICOM_FILE_INFO_100(path.c_str(), &json, &length, nullptr, nullptr), 0u) << path;
  const std::string text(json, length);
  // A tag that isn't found gives the end of the text and thus an empty result; npos itself would
  // make substr throw.
  const size_t begin = std::min(text.find('"' + tag + '"'), text.size());
  // The result runs to the first closing brace after the tag, so of a value with objects in it
  // only the beginning is returned.
  return text.substr(begin, text.find('}', begin) - begin);
}

TEST_F(DeviceRecord, ADicomCopyAndPicturesAreNotOfTwoPatients) {
  Card card(Counted);
  card.Run();
  const std::string first = directory.File("first.dcm"), copy = directory.File("copy.dcm"),
                    next = directory.File("next.dcm"), picture = directory.File("picture.dcm");
  void* growing = nullptr;
  ASSERT_EQ(card.Record(2, first), 0u);
  ASSERT_EQ(ORVA_START_FAILSAFE_RECORD(card, 0, copy.c_str(), 2, &growing, 1, nullptr), 0u);
  // Both files get these 20 frames. Then the next recording begins another study, and its 30
  // frames mustn't enter the copy.
  card.Send(20);
  ASSERT_EQ(ORVA_STOP_RECORD(card, 2, 0, LongestWait), 0u);
  ASSERT_EQ(card.Record(2, next), 0u);
  // The picture is asked for after the second recording has begun, so it belongs to that study.
  ASSERT_EQ(ORVA_SNAPSHOT_BMP(card, picture.c_str(), 0, 0), 0u);
  card.Send(30);
  EXPECT_TRUE(WaitUntil([&] { return std::filesystem::exists(picture); }));
  card.Destroy();

  constexpr char Frames[] = "00280008", Study[] = "0020000D";
  EXPECT_EQ(DicomValue(copy, Frames), DicomValue(first, Frames));
  EXPECT_EQ(DicomValue(copy, Study), DicomValue(first, Study));
  EXPECT_EQ(DicomValue(picture, Study), DicomValue(next, Study));
  EXPECT_NE(DicomValue(next, Study), DicomValue(first, Study));
}

// This is what a media callback has received.
struct Stream {
  std::string bytes;
  std::vector<size_t> ends; // how many bytes had come at each call with a null buffer

  // The library may call this on a thread of its own while the test reads, so the stream is
  // changed only within Update.
  static uint32_t Collect(void*, uint32_t, double, uint8_t* data, uint32_t length, void* user) {
    static_cast<Shared<Stream>*>(user)->Update([&](Stream& heard) {
      // A null buffer must come with a length of 0 here, so that nothing is appended before the
      // end is noted.
      heard.bytes.append(data, data + length);
      if (!data) heard.ends.push_back(heard.bytes.size());
    });
    return 0;
  }
};

TEST_F(DeviceRecord, TheBytesOfAStreamGoToTheHostWithoutAFile) {
  Card card(Counted);
  card.Run();
  Shared<Stream> stream;
  ORVA_REGISTER_MEDIA_RECORD_CALLBACK(card, 1, Stream::Collect, &stream);
  // Without ORVA_RECORD_FILE no file is made; the name still tells the container by its ending.
  ASSERT_EQ(ORVA_START_RECORD(card, 1, directory.File("a.ts").c_str(), ORVA_RECORD_ENCODE | ORVA_RECORD_VIDEO_ONLY, 0,
                              0, 0, 0, nullptr),
            0u);
  card.SendTo(1, 40);
  ASSERT_EQ(ORVA_STOP_RECORD(card, 1, 1, 0), 0u);
  EXPECT_EQ(stream.Get().ends, std::vector{stream.Get().bytes.size()});
  card.Destroy();
  EXPECT_EQ(directory.Names(), Texts{});
  const MediaFile file = ReadMediaFile(directory.Write("heard.ts", stream.Get().bytes));
  ASSERT_TRUE(Plays(file, 1, 0));
  EXPECT_EQ(file.video[0].Numbers(), Counting(0, 40));
}

TEST_F(DeviceRecord, AFileEndsWithoutACallbackThatNeverReturns) {
  constexpr uint32_t Limit = 3000;
  std::mutex host;
  Card card(Counted);
  card.Run();
  ASSERT_EQ(card.Record(0, path, ORVA_RECORD_VIDEO_ONLY), 0u);
  card.SendTo(0, 20);
  const auto waitForHost = [](void*, uint32_t, double, uint8_t*, uint32_t, uint32_t, void* lock) {
    const std::lock_guard wait(*static_cast<std::mutex*>(lock));
    return 0u;
  };
  // The lock is taken before the callback is registered, so frame 20 gets stuck in it. Declared
  // after the card, it is also released before the card is destroyed, whose callback could
  // otherwise never return.
  const std::unique_lock guard(host);
  ORVA_REGISTER_VIDEO_RECORD_CALLBACK(card, 0, waitForHost, &host);
  card.Send(1);
  // The stop reports that it ran out of time, but the file is finished all the same, without the
  // frame that the callback holds.
  EXPECT_EQ(ORVA_STOP_RECORD(card, 0, 0, Limit), ORVA_STATUS_TIMED_OUT);
  EXPECT_TRUE(WaitUntil([&] { return card.channels[0].done.Get().size() == 1; }));
  const MediaFile file = ReadMediaFile(path);
  ASSERT_TRUE(Plays(file, 1, 0));
  EXPECT_EQ(file.video[0].Numbers(), Counting(0, 20));
}

TEST_F(DeviceRecord, ADiskThatHoldsBackBytesHoldsUpNeitherTheNextRecordingNorAChangeOfTheSignal) {
  FaultyDisk disk;
  if (!disk.IsMounted()) GTEST_SKIP() << "a file system can't be mounted here";
  Shared<Stream> stream;
  const auto ends = [&] { return stream.Get().ends.size(); };
  const std::string next = directory.File("next.ts");
  Card card(Counted);
  card.Run();
  ORVA_REGISTER_MEDIA_RECORD_CALLBACK(card, 0, Stream::Collect, &stream);
  ASSERT_EQ(card.Record(0, disk.File("a.ts"), ORVA_RECORD_VIDEO_ONLY), 0u);
  card.SendTo(0, 10);
  disk.Hang(disk::All);
  card.SendTo(0, 20);
  EXPECT_EQ(ORVA_STOP_RECORD(card, 0, 0, 50), ORVA_STATUS_TIMED_OUT);
  EXPECT_EQ(ends(), 0u);
  ASSERT_EQ(card.Record(0, next, ORVA_RECORD_VIDEO_ONLY), 0u);
  // The new start closes the stream of the old recording for the host, so that bytes of two files
  // can't mix.
  EXPECT_EQ(ends(), 1u);
  card.SendTo(0, 10);
  EXPECT_EQ(card.Finish(0, next).video.at(0).frames.size(), 10u);
  EXPECT_EQ(ends(), 2u);
  // The next file is on the hanging disk too, so this count must be unchanged when the new signal
  // is reported.
  const size_t heard = stream.Get().bytes.size();

  ASSERT_EQ(card.Record(0, disk.File("b.ts"), ORVA_RECORD_VIDEO_ONLY), 0u);
  card.SendTo(0, 10);
  card.ListenToSignal();
  card.Script("format 640x360 60"); // which ends the recording
  ASSERT_TRUE(WaitUntil([&] {
    const Texts events = card.events.Get();
    return !events.empty() && events.back().starts_with("640x360");
  }));
  EXPECT_EQ(stream.Get().bytes.size(), heard) << "bytes of the first file have come after those of the second";
  disk.Heal();
  ASSERT_TRUE(WaitUntil([&] { return card.channels[0].done.Get().size() == 3; }));
  EXPECT_EQ(ReadMediaFile(disk.File("a.ts")).video.at(0).frames.size(), 30u);
  EXPECT_EQ(ReadMediaFile(disk.File("b.ts")).video.at(0).frames.size(), 10u);
}

TEST_F(DeviceRecord, MetadataReachesATimeshiftFile) {
  Card card(Counted);
  card.Run();
  void* growing = nullptr;
  constexpr uint32_t Flags = ORVA_CHANNEL_DEFAULT | ORVA_RECORD_VIDEO_ONLY;
  ASSERT_EQ(ORVA_START_TIMESHIFT_RECORD(card, 0, path.c_str(), &growing, Flags, 0, 0, nullptr), 0u);
  EXPECT_NE(growing, nullptr);
  // The header is set while the recording runs and still reaches the file; the text goes in as
  // UTF-16 and is read as UTF-8.
  ASSERT_EQ(ORVA_SET_METADATA_RECORD_HEADER_W(card, 0, u"Tütel", u"Artist", nullptr, nullptr, nullptr, nullptr), 0u);
  card.SendTo(0, 5);
  ASSERT_EQ(ORVA_SET_METADATA_RECORD_DATA_BUFFER(card, 0, reinterpret_cast<const uint8_t*>("mark"), 4, 0, 0), 0u);
  card.SendTo(0, 5);
  MediaFile file = card.Finish(0, path);
  EXPECT_EQ(file.tags["title"], "Tütel");
  EXPECT_EQ(file.tags["artist"], "Artist");
  EXPECT_TRUE(std::ranges::count(file.data, "mark", &DataPacket::bytes));
}

TEST_F(DeviceRecord, AChannelWithoutAnEncoderReportsEveryLostFrame) {
  Card card(Counted);
  card.Run();
  // The flags ask for a file but not for encoding, and this card gives no encoded stream, so
  // nothing can be written for a frame.
  ASSERT_EQ(ORVA_START_RECORD(card, 0, path.c_str(), ORVA_RECORD_FILE | ORVA_RECORD_VIDEO_ONLY, 0, 0, 0, 0, nullptr),
            0u);
  card.Send(3);
  ASSERT_TRUE(WaitUntil([&] { return card.channels[0].failures.Get().size() >= 3; }));
  EXPECT_EQ(card.channels[0].failures.Get(), std::vector<uint32_t>(3, ORVA_RECORD_FAIL_VIDEO_ENCODER));
}

TEST_F(DeviceRecord, ASoundCardRecordsWithoutWaitingForFrames) {
  Card card("audio 44100", "SOUNDCARD");
  // The card gives 44100 and the file must have the mono 16000 set here, so the audio is converted
  // before it is recorded.
  ASSERT_EQ(ORVA_SET_AUDIO_DEFAULT_OUTPUT_FORMAT(card, 1, 16, 16000), 0u);
  card.Run();
  ASSERT_EQ(card.Record(0, directory.File("a.wav")), 0u);
  // Elsewhere the audio of a file begins with its first frame; a sound card has none, so waiting
  // for one would leave the file empty.
  ASSERT_TRUE(GoesOn(card.channels[0].blocks, 15));
  const MediaFile file = card.Finish(0, directory.File("a.wav"));
  ASSERT_TRUE(Plays(file, 0, 1));
  EXPECT_EQ(std::pair(file.audio[0].channels, file.audio[0].sampleRate), std::pair(1, 16000));
  EXPECT_GT(AmplitudeAt(file.audio[0].samples[0], 16000, 250), 0.01);
}

// ---- Synchronized groups

constexpr uint32_t Frames = ORVA_CHANNEL_DEFAULT | ORVA_RECORD_VIDEO_ONLY;

// Each channel is given as a file name, a device and its number. Two equal names make one shared
// file, two different ones make two files. The caller destroys the group.
void* GroupOfTwoChannels(void* device, const std::string& first, const std::string& second) {
  void* group = nullptr;
  EXPECT_EQ(ORVA_CREATE_SYNCHRONIZED_RECORD(&group, 2, first.c_str(), device, 0, second.c_str(), device, 1), 0u);
  return group;
}

TEST_F(DeviceRecord, ChannelsOfAGroupShareOneFile) {
  Card card(Counted);
  card.Run();
  ASSERT_EQ(SetScale(card, 1, 2), 0u);
  void* const group = GroupOfTwoChannels(card, path, path);
  ASSERT_EQ(ORVA_START_SYNCHRONIZED_RECORD(group, ORVA_CHANNEL_DEFAULT, 0, 0, nullptr), 0u);
  card.SendTo(1, 1);
  card.SendTo(1, 19);
  ASSERT_TRUE(WaitUntil([&] { return card.channels[1].blocks > 0; }));
  ASSERT_EQ(ORVA_STOP_SYNCHRONIZED_RECORD(group, 0, LongestWait), 0u);
  EXPECT_EQ(ORVA_DESTROY_SYNCHRONIZED_RECORD(group), 0u);
  card.Send(5);
  const MediaFile file = ReadMediaFile(path);
  ASSERT_TRUE(Plays(file, 2, 2));
  EXPECT_EQ(SizeOf(file.video[1]), std::pair(160, 90));
  for (const VideoTrack& track : file.video) EXPECT_EQ(track.Numbers(), Counting(0, 20));
}

TEST_F(DeviceRecord, ChannelsOfAGroupShowEachFrameTogetherHoweverLongTheirEncodersHoldIt) {
  Card card("format 320x180 20");
  card.Run();
  ASSERT_EQ(Encoding{.bFrames = 3}.Apply(card, 0), 0u);
  void* const group = GroupOfTwoChannels(card, path, path);
  ASSERT_EQ(ORVA_START_SYNCHRONIZED_RECORD(group, Frames, 0, 0, nullptr), 0u);
  ASSERT_TRUE(GoesOn(card.channels[0].frames, 5));
  EXPECT_EQ(ORVA_STOP_SYNCHRONIZED_RECORD(group, 0, LongestWait), 0u);
  EXPECT_EQ(ORVA_DESTROY_SYNCHRONIZED_RECORD(group), 0u);
  const MediaFile file = ReadMediaFile(path);
  ASSERT_TRUE(Plays(file, 2, 0));
  // The last frame may not be the same in both tracks. Taking number / 20 from its time gives the
  // time of frame 0, so a frame 8 at 0.5 seconds gives 0.1, and the tracks can be compared.
  const auto timeOfLast = [](const VideoTrack& track) {
    return track.frames.back().time - track.Numbers().back() / 20.0;
  };
  EXPECT_NEAR(timeOfLast(file.video[0]), timeOfLast(file.video[1]), 0.1);
}

TEST_F(DeviceRecord, TheBytesOfAGroupsFileGoToTheFirstChannelThatAsks) {
  const std::string name = directory.File("group.ts");
  // The round without a file comes first, since the file of the other would still be there and
  // fail the check of its absence.
  for (const uint32_t flags : {Frames & ~ORVA_RECORD_FILE, Frames}) {
    Shared<Stream> first, second;
    Card card(Counted);
    card.Run();
    ORVA_REGISTER_MEDIA_RECORD_CALLBACK(card, 0, Stream::Collect, &first);
    ORVA_REGISTER_MEDIA_RECORD_CALLBACK(card, 1, Stream::Collect, &second);
    void* const group = GroupOfTwoChannels(card, name, name);
    ASSERT_EQ(ORVA_START_SYNCHRONIZED_RECORD(group, flags, 0, 0, nullptr), 0u);
    card.SendTo(1, 20);
    ASSERT_EQ(ORVA_STOP_SYNCHRONIZED_RECORD(group, 0, LongestWait), 0u);
    EXPECT_EQ(ORVA_DESTROY_SYNCHRONIZED_RECORD(group), 0u);

    EXPECT_EQ(first.Get().ends, std::vector{first.Get().bytes.size()}) << "one end, behind the last byte";
    // The channel that doesn't get the bytes is still told the end, after 0 of them.
    EXPECT_EQ(second.Get().ends, std::vector<size_t>{0});
    EXPECT_EQ(std::filesystem::exists(name), bool(flags & ORVA_RECORD_FILE));
    const MediaFile heard = ReadMediaFile(directory.Write("heard.ts", first.Get().bytes));
    ASSERT_TRUE(Plays(heard, 2, 0));
    for (const VideoTrack& track : heard.video) EXPECT_EQ(track.Numbers(), Counting(0, 20));
  }
}

TEST_F(DeviceRecord, AGroupsFileIsOfTheFormatThatTheCardEncodes) {
  constexpr uint32_t K = ORVA_KEEP;
  Card card(Small, "EJ2461 PCI");
  card.Run();
  // The setting asks for H.265, while this card has an encoder of its own, whose stream decides
  // what the file must be declared as.
  for (const uint32_t channel : {0, 1})
    ASSERT_EQ(ORVA_SET_VIDEO_RECORD_PROPERTY(card, channel, 0, ORVA_VIDEO_H265, K, K, K, K, K, K, K), 0u);
  void* const group = GroupOfTwoChannels(card, path, path);
  ASSERT_EQ(ORVA_START_SYNCHRONIZED_RECORD(group, Frames, 0, 0, nullptr), 0u);
  ASSERT_TRUE(GoesOn(card.channels[0].frames, 3) && GoesOn(card.channels[1].frames, 3));
  EXPECT_EQ(ORVA_STOP_SYNCHRONIZED_RECORD(group, 0, LongestWait), 0u);
  EXPECT_EQ(ORVA_DESTROY_SYNCHRONIZED_RECORD(group), 0u);
  EXPECT_TRUE(Plays(ReadMediaFile(path), 2, 0));
}

TEST_F(DeviceRecord, ChannelsOfAGroupWithFilesOfTheirOwnAreWaitedFor) {
  Card card(Counted);
  card.Run();
  void* const group = GroupOfTwoChannels(card, path, secondPath);
  ASSERT_EQ(ORVA_START_SYNCHRONIZED_RECORD(group, Frames, 0, 0, nullptr), 0u);
  card.SendTo(1, 10);
  // The 5 frames that follow come in a pause, so both files keep the numbers 0 to 9.
  ASSERT_EQ(ORVA_PAUSE_SYNCHRONIZED_RECORD(group), 0u);
  card.Send(5);
  ASSERT_EQ(ORVA_STOP_SYNCHRONIZED_RECORD(group, 0, LongestWait), 0u);
  // This is checked without a wait, since the stop of a group must cover channels that write
  // another file than the first.
  EXPECT_EQ(card.channels[1].done.Get(), Texts{secondPath});
  for (const std::string& name : {path, secondPath})
    EXPECT_EQ(ReadMediaFile(name).video.at(0).Numbers(), Counting(0, 10));
  EXPECT_EQ(ORVA_DESTROY_SYNCHRONIZED_RECORD(group), 0u);
}

TEST_F(DeviceRecord, AGroupsFileHasWhatAChannelStillEncodesThatWasStoppedBefore) {
  Card card(Counted);
  card.Run();
  ASSERT_EQ((Encoding{.bFrames = 3, .complexity = 5}.Apply(card, 0)), 0u); // The encoder holds many frames back.
  void* const group = GroupOfTwoChannels(card, path, path);
  ASSERT_EQ(ORVA_START_SYNCHRONIZED_RECORD(group, Frames, 0, 0, nullptr), 0u);
  card.SendTo(1, 20);
  const auto takeTime = [](void*, uint32_t, double, uint8_t*, uint32_t, uint32_t, void*) {
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    return 0u;
  };
  // It is registered only after the 20 frames were sent, so it slows those that the encoder still
  // holds, and the stop with 1 ms runs out of time.
  ORVA_REGISTER_VIDEO_RECORD_CALLBACK(card, 0, takeTime, nullptr);
  EXPECT_EQ(ORVA_STOP_RECORD(card, 0, 0, 1), ORVA_STATUS_TIMED_OUT);
  // The group must wait for what the channel still encodes, though a stop of that channel was
  // already given up.
  EXPECT_EQ(ORVA_STOP_SYNCHRONIZED_RECORD(group, 0, LongestWait), 0u);
  EXPECT_EQ(ORVA_DESTROY_SYNCHRONIZED_RECORD(group), 0u);
  const MediaFile file = ReadMediaFile(path);
  ASSERT_TRUE(Plays(file, 2, 0));
  for (const VideoTrack& track : file.video) EXPECT_EQ(track.Numbers(), Counting(0, 20));
}

TEST_F(DeviceRecord, AGroupOutlivesItsDevice) {
  Card card(Counted);
  card.Run();
  void* const group = GroupOfTwoChannels(card, path, path);
  ASSERT_EQ(ORVA_START_SYNCHRONIZED_RECORD(group, Frames, 0, 0, nullptr), 0u);
  card.SendTo(1, 10);
  card.Destroy();
  // With its device gone the group has nothing to cut, but the call and the stop still succeed,
  // and the file is complete; only a new start is refused.
  EXPECT_EQ(ORVA_SEGMENT_SYNCHRONIZED_RECORD(group), 0u);
  EXPECT_EQ(ORVA_STOP_SYNCHRONIZED_RECORD(group, 0, LongestWait), 0u);
  const MediaFile file = ReadMediaFile(path);
  ASSERT_TRUE(Plays(file, 2, 0));
  EXPECT_EQ(file.video[1].Numbers(), Counting(0, 10));
  EXPECT_NE(ORVA_START_SYNCHRONIZED_RECORD(group, Frames, 0, 0, nullptr), 0u);
  EXPECT_EQ(ORVA_DESTROY_SYNCHRONIZED_RECORD(group), 0u);
}

// The group can't wait there for its recording, which ends once the callback has returned.
TEST_F(DeviceRecord, ACallbackMayDestroyTheDeviceAndThenItsGroup) {
  struct Ending {
    Card& card;
    void* const group;
    std::atomic<bool> isOver = false;
  };
  Card card(Counted);
  card.Run();
  Ending ending{card, GroupOfTwoChannels(card, path, path)};
  ASSERT_EQ(ORVA_START_SYNCHRONIZED_RECORD(ending.group, Frames, 0, 0, nullptr), 0u);
  card.SendTo(1, 10);
  const auto end = [](void*, double, uint8_t*, uint32_t, void* user) {
    Ending& its = *static_cast<Ending*>(user);
    // The callback runs on the device that it destroys, so this can't wait for the callback to
    // return.
    its.card.Destroy();
    EXPECT_EQ(ORVA_START_SYNCHRONIZED_RECORD(its.group, Frames, 0, 0, nullptr), ORVA_STATUS_WRONG_STATE);
    EXPECT_EQ(ORVA_DESTROY_SYNCHRONIZED_RECORD(its.group), 0u);
    its.isOver = true;
    return 0u;
  };
  ASSERT_EQ(ORVA_REGISTER_VIDEO_PREVIEW_CALLBACK(card, end, &ending), 0u);
  card.Script("pictures 1");
  // The file is finished some time after the callback, so it is read until both tracks are there.
  ASSERT_TRUE(WaitUntil([&] { return ending.isOver && ReadMediaFile(path).video.size() == 2; }));
}

// ---- The card's own encoder

struct OnBoard {
  const char* name;
  uint32_t channel;
  std::pair<int, int> size;
};
// GoogleTest prints a parameter through this function, so the first card is shown as KE213R_0.
void PrintTo(const OnBoard& c, std::ostream* out) { *out << std::string(c.name, 6) << "_" << c.channel; }
class OnBoardRecord : public WithDirectory, public testing::WithParamInterface<OnBoard> {};

TEST_P(OnBoardRecord, BeginsWithAKeyFrameAndNeedsNoEncoderOfTheMachine) {
  const auto& [name, channel, size] = GetParam();
  Card card("format 640x360 30,property 214 1,property 273 1", name);
  card.Run();
  // The recording starts amid a running stream, so it can't count on the next frame being a key
  // frame.
  ASSERT_TRUE(GoesOn(card.frames, 3));
  ASSERT_EQ(card.Record(channel, path), 0u);
  uint32_t encoders = 1;
  ORVA_QUERY_ENCODER_STATUS(0, ORVA_ENCODER_SOFTWARE, &encoders);
  EXPECT_EQ(encoders, 0u);
  ASSERT_TRUE(GoesOn(card.channels[channel].frames, 8) && GoesOn(card.channels[channel].blocks, 1));
  const MediaFile file = card.Finish(channel, path);
  ASSERT_TRUE(Plays(file, 1, 1));
  EXPECT_EQ(SizeOf(file.video[0]), size);
  EXPECT_EQ(file.video[0].frames.size(), size_t(card.channels[channel].frames));
  EXPECT_TRUE(HasBars(file.video[0].first));
}

// Where channel 1 is tested, the card gives a smaller stream, half as wide and high as the signal.
INSTANTIATE_TEST_SUITE_P(Cards, OnBoardRecord,
                         testing::Values(OnBoard{"KE213R USB", 0, {640, 360}}, // its frames come in pieces
                                         OnBoard{"DK5917 USB", 0, {640, 360}}, OnBoard{"EJ2461 PCI", 1, {320, 180}},
                                         OnBoard{"OY7125 PCI", 1, {320, 180}}, OnBoard{"NM5342 PCI", 2, {640, 360}}));

TEST_F(DeviceRecord, AStreamFollowsItsSettingsAndTheHostMayClaimIt) {
  constexpr uint32_t K = ORVA_KEEP, Half = 2, Gop = 4;
  Card card("format 640x360 30", "EJ2461 PCI");
  // ORVA_KEEP leaves a setting as it is, so only the key frame distance of 4 and the half size are
  // set.
  ASSERT_EQ(ORVA_SET_VIDEO_HARDWARE_ENCODER_PROPERTY(card, 0, K, K, K, K, Gop, K, K, Half, K, K), 0u);
  std::atomic<int> claimed = 0;
  const auto claim = [](void*, uint32_t, double, uint8_t*, uint32_t, uint32_t, void* count) {
    ++*static_cast<std::atomic<int>*>(count);
    // The 1 claims the frame for the host, so the record channel gets none of them.
    return 1u;
  };
  ASSERT_EQ(ORVA_REGISTER_VIDEO_HARDWARE_ENCODER_CALLBACK(card, 1, claim, &claimed), 0u);
  card.Run();
  ASSERT_EQ(card.Record(0, path), 0u);
  ASSERT_EQ(card.Record(1, secondPath), 0u);
  ASSERT_TRUE(GoesOn(card.channels[0].frames, 10) && GoesOn(claimed, 5));
  card.Destroy();
  EXPECT_EQ(card.channels[1].frames, 0);
  const MediaFile file = ReadMediaFile(path);
  ASSERT_EQ(file.video.size(), 1u);
  EXPECT_EQ(SizeOf(file.video[0]), std::pair(320, 180));
  // With a key frame in every 4, the 10 frames have them at 0, 4 and 8, thus 3 at least.
  EXPECT_GE(std::ranges::count(file.video[0].frames, true, &DecodedFrame::isKeyFrame), 3);
}

TEST_F(DeviceRecord, ACardWhoseEncoderIsSwitchedOffIsEncodedByTheMachine) {
  // With its encoder switched off the card gives only raw pictures, so the recording has to fall
  // back to an encoder of the machine.
  Card card(Counted, "EJ2461 PCI", 0, {.opensEncoders = 0});
  card.Run();
  ASSERT_EQ(card.Record(0, path, ORVA_RECORD_VIDEO_ONLY), 0u);
  card.SendTo(0, 5);
  const MediaFile file = card.Finish(0, path);
  ASSERT_TRUE(Plays(file, 1, 0));
  EXPECT_EQ(file.video[0].Numbers(), Counting(0, 5));
}

} // namespace
} // namespace orva::test
