// Which packet goes into which file, without any file.
#include "core/record/segmenter.h"

#include "core/runtime/clock.h"

#include <algorithm>

#include <gtest/gtest.h>

namespace orva::test {
namespace {

// A frame lasts 40 ms and a block of audio 20 ms, so two blocks go with each frame.
constexpr int64_t Frame = TicksPerSecond / 25, Block = TicksPerSecond / 50;
constexpr uint32_t Audio = stream_index::FirstAudio;
constexpr PcmFormat Pcm = {1, 8, 1000}; // a byte is a millisecond

// Global because the clock source is a lambda without captures. It stands still unless a test
// advances it.
int64_t now; // by the media clock

// Notes each file as a text, with K for a key frame and v for another one, and the milliseconds of its audio.
class Files : public SegmentOutput {
 public:
  // A packet counts for the file begun last, so the order of the calls to PutIntoFile and
  // BeginFile decides what the tests see.
  bool PutIntoFile(uint32_t index, const Packet& packet, bool) override {
    if (index >= Audio)
      audio.back() += packet.length;
    else
      texts.back() += packet.keyFrame ? 'K' : 'v';
    return true;
  }
  // A refusal leaves the three lists as they are, so they stay equally long and packets go on into
  // the file before.
  bool BeginFile(uint32_t, int64_t time) override {
    if (!canBegin) return false;
    starts.push_back(time);
    texts.emplace_back();
    audio.push_back(0);
    return true;
  }
  bool CanBeginFile() const override { return true; }

  // The first file is there from the start, without a call to BeginFile. Hence the entry at index
  // 1 belongs to the first file that was begun by a cut.
  std::vector<std::string> texts = {""};
  std::vector<uint32_t> audio = {0};
  std::vector<int64_t> starts = {0};
  bool canBegin = true;
};

class SegmenterTest : public testing::Test {
 protected:
  SegmenterTest() {
    now = 0;
    SetClockSource([] { return now; });
  }
  // Otherwise the clock would go on reading this file's variable after the test.
  ~SegmenterTest() override { SetClockSource(nullptr); }

  void Start(SegmentRules rules) {
    // Stream 0 is a video in each test that starts through here. A test without video has to call
    // segmenter.Start itself.
    rules.video[0] = {true, Frame};
    segmenter.Start(rules);
  }
  void PutFrame(int number, int gop, int64_t shift = 0, uint32_t stream = 0) {
    // Frame 0 stays at 0, since a negative shift would wrap around in the unsigned time.
    const uint64_t time = uint64_t(number * Frame + (number ? shift : 0));
    uint8_t byte = 0;
    segmenter.Assign(stream, {&byte, 1, number % gop == 0, time, time});
  }
  void PutAudio(int64_t time) {
    // 20 bytes, which are 20 ms in the Pcm format. The size is the same whatever format a test
    // sets, so Files counts 20 for each packet.
    std::vector<uint8_t> block(Block / (TicksPerSecond / 1000));
    segmenter.Assign(Audio, {block.data(), uint32_t(block.size()), 1, uint64_t(time), uint64_t(time)});
  }

  // Has to be declared before the segmenter, which is constructed with a reference to it.
  Files files;
  Segmenter segmenter{files};
};

TEST_F(SegmenterTest, KeyFramesThatWereRoundedDownBeginTheirFile) {
  const int64_t shifts[] = {0, -100, -5000, 5000}; // 10 us of a 90 kHz clock, half a millisecond
  for (const int64_t shift : shifts) {
    // Assigned in place, because the segmenter keeps referring to this object. Start then begins
    // anew with the next shift.
    files = {};
    Start({.duration = TicksPerSecond});
    // With a shift of -100 the key frame 25 comes 10 us before the full second and must still
    // begin the second file, not leave it to frame 50.
    for (int number = 0; number < 75; ++number) PutFrame(number, 25, shift);
    EXPECT_EQ(files.texts, std::vector<std::string>(3, "K" + std::string(24, 'v'))) << shift;
  }
}

// The first frame is decoded before time 0 then.
TEST_F(SegmenterTest, FilesWithBFramesAreNoShorter) {
  Start({.duration = TicksPerSecond});
  uint8_t byte = 0;
  for (int number = 0; number < 50; ++number)
    segmenter.Assign(0, {&byte, 1, number % 24 == 0, uint64_t(number * Frame), uint64_t((number - 2) * Frame)});
  // Key frame 24 is shown at 0.96 s, too early for a cut. Counted from the first decoding time,
  // -0.08 s, it would seem to be at 1.04 s and end the file after 24 frames.
  EXPECT_EQ(files.texts.front().size(), 48u);
}

TEST_F(SegmenterTest, AudioIsDividedWhereTheVideoIsHoweverLateEitherComes) {
  // The audio is fed 800 ms or 20 ms behind the video, or 1.2 s ahead of it, where it arrives
  // before the key frame that divides it.
  for (const int64_t lead : {-20 * Frame, -Frame / 2, 30 * Frame}) {
    files = {};
    SegmentRules rules = {.duration = TicksPerSecond};
    rules.audioFormats[0] = Pcm;
    Start(rules);
    int64_t heard = 0;
    for (int number = 0; number < 125; ++number) {
      for (; heard < std::min(number * Frame + lead, 125 * Frame); heard += Block) PutAudio(heard);
      PutFrame(number, 25);
    }
    for (; heard < 125 * Frame; heard += Block) PutAudio(heard);
    // Hands out what the segmenter still holds back, without which the last file could be
    // incomplete.
    segmenter.AssignWaiting();
    EXPECT_EQ(files.audio, std::vector<uint32_t>(5, 1000)) << lead;
  }
}

// Else the file before would last as long as the gap.
TEST_F(SegmenterTest, AudioBehindAGapGoesIntoTheFileOfItsKeyFrame) {
  constexpr int64_t Gap = 60 * TicksPerSecond;
  for (const int64_t early : {int64_t(0), 5 * TicksPerMillisecond, 30 * TicksPerMillisecond}) {
    files = {};
    SegmentRules rules = {.duration = TicksPerSecond};
    rules.audioFormats[0] = Pcm;
    Start(rules);
    for (int number = 0; number < 50; ++number) {
      const int64_t gap = number < 25 ? 0 : Gap;
      // With 30 ms the first block behind the gap runs from 60.97 to 60.99 s and so ends before
      // the key frame at 61 s. It still has to go into that key frame's file.
      for (int block = 0; block < 2; ++block) PutAudio(number * Frame + block * Block + gap - (gap ? early : 0));
      PutFrame(number, 25, gap);
    }
    segmenter.AssignWaiting();
    EXPECT_EQ(files.audio, std::vector<uint32_t>(2, 1000)) << early;
  }
}

// Of several cameras one is fed later than the others.
TEST_F(SegmenterTest, AnEarlyCutWaitsForAVideoThatComesLate) {
  constexpr int Delay = 15, Frames = 60, Gop = 10;
  SegmentRules rules;
  rules.video[1] = {true, Frame};
  Start(rules);
  // The rules set no duration, so this request is the only reason for a second file.
  segmenter.RequestCut();
  for (int number = 0; number < Frames + Delay; ++number) {
    if (number < Frames) PutFrame(number, Gop);
    // Stream 1 has the same times as stream 0 but is fed 15 frames, or 600 ms, later.
    if (number >= Delay) PutFrame(number - Delay, Gop, 0, /*stream=*/1);
  }
  ASSERT_EQ(files.texts.size(), 2u);
  // If the cut is at 800 ms, for example, the first file must hold the key frames 0 and 10 of both
  // videos, which makes 4.
  EXPECT_EQ(std::ranges::count(files.texts[0], 'K'), 2 * files.starts[1] / (Gop * Frame)) << "as many of each";
}

TEST_F(SegmenterTest, AFileStaysOpenForTheAudioThatAnEncoderHolds) {
  SegmentRules rules = {.duration = TicksPerSecond, .audioCodec = audio::Aac};
  rules.audioFormats[0] = {1, 16, 48000};
  Start(rules);
  constexpr int Ended = 45, Noticed = Ended + 55; // 2.2 s later
  for (int number = 0; number < 200; ++number, now += Frame) {
    // Blocks come on time for frames 0 to 43. Those of frame 44 follow only at frame 100, when the
    // video is far beyond their file.
    const int heard = number == Noticed ? Ended - 1 : number; // the last of it comes late
    if (heard < Ended - 1 || number == Noticed)
      for (int block = 0; block < 2; ++block) PutAudio(heard * Frame + block * Block);
    PutFrame(number, 25);
  }
  // The 90 blocks make 1800 in all. One block more than 50 falls into the first file, and the late
  // two are among the 780 of the second, which therefore was still open.
  EXPECT_EQ(files.audio, (std::vector<uint32_t>{1020, 780, 0, 0, 0, 0})) << "a packet is heard before its time";
  EXPECT_EQ(files.starts[3], 3 * TicksPerSecond);
}

TEST_F(SegmenterTest, FilesStayShortOnceTheSoundHasEndedHoweverFastAHostFeeds) {
  for (const int speed : {1, 4, 20}) {
    files = {};
    SegmentRules rules = {.duration = 2 * TicksPerSecond};
    rules.audioFormats[0] = Pcm;
    Start(rules);
    // At speed 20 the 30 s of video take only 1.5 s of the clock, so the wait for sound that ended
    // after 5.2 s can't depend on the clock alone.
    for (int number = 0; number < 750; ++number, now += Frame / speed) {
      for (int block = 0; block < 2 && number < 130; ++block) PutAudio(number * Frame + block * Block);
      PutFrame(number, 25);
    }
    segmenter.AssignWaiting();
    EXPECT_EQ(files.texts.size(), 15u) << speed;
  }
}

// The host feeds all frames of the backlog first.
TEST_F(SegmenterTest, AFileStaysOpenForTheAudioOfAStall) {
  SegmentRules rules = {.duration = TicksPerSecond};
  rules.audioFormats[0] = Pcm;
  Start(rules);
  for (int number = 0; number < 125; ++number) PutFrame(number, 25);
  // The clock has not moved since the start, so all five seconds of frames came at one moment and
  // none of them may have closed a file.
  for (int64_t heard = 0; heard < 125 * Frame; heard += Block) PutAudio(heard);
  segmenter.AssignWaiting();
  EXPECT_EQ(files.audio, std::vector<uint32_t>(5, 1000));
}

// The host has stood still while its audio began.
TEST_F(SegmenterTest, AFileStaysOpenForTheFirstAudioHoweverLateThatBegins) {
  SegmentRules rules = {.duration = 3 * TicksPerSecond};
  rules.audioFormats[0] = Pcm;
  Start(rules);
  constexpr int Begins = 60, Arrives = 90;
  for (int number = 0; number < 125; ++number) {
    PutFrame(number, 25);
    // Frame 90 brings the audio of frames 60 to 90 at once, each later frame just its own.
    for (int heard = number == Arrives ? Begins : number; number >= Arrives && heard <= number; ++heard)
      for (int block = 0; block < 2; ++block) PutAudio(heard * Frame + block * Block);
  }
  segmenter.AssignWaiting();
  // The audio begins at 2.4 s, which leaves 600 ms before the cut at 3 s and 2 s behind it.
  EXPECT_EQ(files.audio, (std::vector<uint32_t>{600, 2000}));
}

TEST_F(SegmenterTest, WithoutVideoTheNextAudioBeginsTheFile) {
  SegmentRules rules;
  rules.audioFormats[0] = Pcm;
  segmenter.Start(rules);
  PutAudio(0);
  segmenter.RequestCut();
  PutAudio(TicksPerSecond);
  PutAudio(2 * TicksPerSecond);
  // One request gives one cut: the audio at 2 s begins no further file.
  EXPECT_EQ(files.starts, (std::vector<int64_t>{0, TicksPerSecond}));
}

TEST_F(SegmenterTest, AFileGoesOnUntilAnotherCanBegin) {
  SegmentRules rules = {.duration = TicksPerSecond};
  rules.audioFormats[0] = Pcm;
  Start(rules);
  for (int number = 0; number < 100; ++number) {
    // The key frame at 50 falls into the time of refusal, the ones at 25 and 75 do not. So the
    // second file lasts for two groups of frames, and its audio for 2 s.
    files.canBegin = number < 30 || number > 60;
    for (int block = 0; block < 2; ++block) PutAudio(number * Frame + block * Block);
    PutFrame(number, 25);
  }
  segmenter.AssignWaiting();
  const std::string second = "K" + std::string(24, 'v');
  EXPECT_EQ(files.texts, (std::vector<std::string>{second, second + second, second}));
  EXPECT_EQ(files.audio, (std::vector<uint32_t>{1000, 2000, 1000}));
}

TEST_F(SegmenterTest, AFileThatCannotBeOpenedIsFollowedAtTheNextKeyFrame) {
  Start({});
  for (int number = 0; number < 30; ++number) {
    PutFrame(number, 10);
    if (number == 12) segmenter.GiveUpFile();
  }
  // Frames 13 to 19 still go to the old file, as a new one can begin only with the key frame 20.
  EXPECT_EQ(files.texts, (std::vector<std::string>{"KvvvvvvvvvKvvvvvvvvv", "Kvvvvvvvvv"}));
}

} // namespace
} // namespace orva::test
