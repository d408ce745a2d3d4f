// This tests the machine's own sources and windows, as a host meets them.
#include "tests/device/source.h"
#include "tests/support/library_log.h"
#include "tests/support/media_file.h"
#include "tests/support/no_threads.h"
#include "tests/support/process.h"
#include "tests/support/virtual_audio.h"
#include "tests/support/virtual_display.h"

#include <gtest/gtest.h>

#include <set>

namespace orva::test {
namespace {

constexpr Color Black = {0, 0, 0};

// Shows the device in a second window for as long as it is in scope. Declared after its source, it
// is destroyed before it.
struct Clone {
  Clone(void* device, const TestWindow& window, uint32_t stretch) {
    EXPECT_EQ(ORVA_CREATE_CLONE(device, window.Handle(), &view, stretch, 0), 0u);
    ORVA_RUN(view);
  }
  ~Clone() { ORVA_DESTROY(view); }
  void* view = nullptr;
};

// The first array takes video devices and the second audio devices. Each count goes in as the room
// for names, 16, and comes back as the number found, so it also bounds the result.
std::set<std::string> Listed(bool wantsAudio) {
  const char* names[2][16] = {};
  uint32_t counts[] = {16, 16};
  EXPECT_EQ(ORVA_DEVICE_ENUMERATION(names[0], counts, names[1], counts + 1, nullptr, nullptr, nullptr, nullptr, 1), 0u);
  // These are the begin and end of a range, not two names; an empty range gives an empty set.
  return {names[wantsAudio], names[wantsAudio] + counts[wantsAudio]};
}

RgbFrame Part(const RgbFrame& frame, int left, int top, int width, int height) {
  RgbFrame part = {width, height, {}};
  for (int y = top; y < top + height; ++y) {
    // A pixel has 3 bytes: with a width of 300, left 0 and top 75 begin at byte 75 * 300 * 3 =
    // 67500.
    const auto row = frame.pixels.begin() + (y * frame.width + left) * 3;
    part.pixels.insert(part.pixels.end(), row, row + width * 3);
  }
  return part;
}

class RealSources : public testing::Test {
 protected:
  VirtualAudio soundCards; // no test is heard on the machine's speakers
  const TemporaryDirectory directory;
};

class Desktop : public RealSources, public testing::WithParamInterface<bool> {};

TEST_P(Desktop, ThatMovesIsRecordedInItsOrderColorsAndTime) {
  const bool sharesMemory = GetParam();
  const VirtualDisplay display(1280, 720, sharesMemory);
  TestWindow screen(0, 0, 1280, 720);
  screen.ShowNumber(0);
  EXPECT_TRUE(Listed(false).contains("DESKTOP"));
  Source desktop("DESKTOP");
  ORVA_RUN(desktop);
  ASSERT_TRUE(GoesOn(desktop.frames, 1));
  // They begin at 9 so that a call that leaves them untouched fails the check for zeros.
  uint32_t channels = 9, bits = 9, sampleRate = 9;
  EXPECT_EQ(ORVA_GET_AUDIO_CURRENT_INPUT_FORMAT(desktop, &channels, &bits, &sampleRate), 0u);
  EXPECT_EQ(channels + bits + sampleRate, 0u) << "it has no audio";
  ASSERT_TRUE(desktop.Record(directory.File("desktop.mp4")));
  for (uint32_t number = 0; number < 6; ++number) {
    screen.ShowNumber(number);
    ASSERT_TRUE(GoesOn(desktop.frames, 4));
  }
  ASSERT_EQ(ORVA_STOP_RECORD(desktop, 0, 0, LongestWait), 0u);

  const MediaFile file = ReadMediaFile(directory.File("desktop.mp4"));
  EXPECT_EQ(file.errors, std::vector<std::string>{});
  EXPECT_TRUE(file.audio.empty());
  const VideoTrack& video = file.video.at(0);
  EXPECT_EQ(std::pair(video.width, video.height), std::pair(1280, 720));
  EXPECT_TRUE(HasBars(video.last, 8));
  std::vector<int> numbers = video.Numbers();
  // A number is recorded several times while it stands. Only neighbours are merged, so 0 0 1 0
  // becomes 0 1 0 and a frame out of order still shows.
  numbers.erase(std::unique(numbers.begin(), numbers.end()), numbers.end());
  EXPECT_EQ(numbers, Counting(0, 6));
  // At 30 frames a second, 61 frames have 60 gaps and must span at least 1.99 seconds; less would
  // mean that the file plays too fast.
  EXPECT_GE(video.frames.back().time - video.frames.front().time, (video.frames.size() - 1) / 30.0 - 0.01);
}

INSTANTIATE_TEST_SUITE_P(RealSources, Desktop, testing::Bool());

TEST_F(RealSources, ADesktopThatGoesAwayIsReportedAndItsFileIsFinished) {
  VirtualDisplay display(320, 240);
  Source desktop("DESKTOP");
  ORVA_RUN(desktop);
  ASSERT_TRUE(GoesOn(desktop.frames, 1));
  ASSERT_TRUE(desktop.Record(directory.File("desktop.mp4")));
  ASSERT_TRUE(GoesOn(desktop.frames, 6));
  // Nothing stops the recording: the end of the display alone must bring the loss and the finished
  // file.
  display.End();
  ASSERT_TRUE(WaitUntil([&] { return desktop.losses == 1 && desktop.files == 1; }));
  EXPECT_GE(ReadMediaFile(directory.File("desktop.mp4")).video.at(0).frames.size(), 5u);
}

TEST_F(RealSources, AScreenThatChangesItsSizeIsReportedAndRecordedWhole) {
  VirtualDisplay display(640, 480);
  TestWindow screen(0, 0, 640, 480);
  screen.ShowNumber(1);
  Source desktop("DESKTOP");
  ORVA_RUN(desktop);
  // A channel can't start before the format of its device is known, so a frame is awaited first.
  const auto record = [&](const std::string& path) {
    EXPECT_TRUE(GoesOn(desktop.frames, 1) && desktop.Record(path) && GoesOn(desktop.frames, 6));
  };
  record(directory.File("large.mp4"));
  display.Resize(320, 180);
  // The device must have taken the new size before the next recording starts, or that could begin
  // in the old one.
  AwaitFormat(desktop, "320x180 30");
  screen.Resize(320, 180);
  screen.ShowNumber(2);
  record(directory.File("small.mp4"));
  // This ends only the second file; the change of size has ended the first, and the host hears of
  // both.
  ASSERT_EQ(ORVA_STOP_RECORD(desktop, 0, 0, LongestWait), 0u);
  ASSERT_TRUE(WaitUntil([&] { return desktop.files == 2; }));

  // The first file has ended with the last frame of its size.
  for (const auto& [name, size, number] :
       {std::tuple("large.mp4", std::pair(640, 480), 1), {"small.mp4", {320, 180}, 2}}) {
    const VideoTrack video = ReadMediaFile(directory.File(name)).video.at(0);
    EXPECT_EQ(SizeOf(video), size);
    EXPECT_EQ(ReadNumber(video.last), number) << name;
    EXPECT_TRUE(HasBars(video.last, 8)) << name;
  }
}

TEST_F(RealSources, AScreenKeepsItsShapeInARecordingOfAnother) {
  constexpr Color White = {255, 255, 255};
  const auto awaitWhite = [](Source& desktop) { return GoesOn(desktop.frames, 6); };
  const auto edges = [&](const std::string& name) { // how much of the width and height the screen has
    const RgbFrame last = ReadMediaFile(directory.File(name)).video.at(0).last;
    int columns = 0, rows = 0;
    // The pointer is in the middle.
    for (int x = 0; x < last.width; ++x) columns += IsNear(last.At(x, last.height / 3), White);
    for (int y = 0; y < last.height; ++y) rows += IsNear(last.At(last.width / 3, y), White);
    EXPECT_TRUE(columns == last.width || rows == last.height || IsNear(last.At(0, 0), Black));
    return std::tuple(last.width, last.height, columns, rows);
  };
  VirtualDisplay display(640, 400);
  TestWindow screen(0, 0, 640, 400);
  screen.Fill(0, 0, 640, 400, White);
  {
    // The block ends this source before the next one opens the same desktop with other settings.
    Source desktop("DESKTOP");
    ASSERT_EQ(ORVA_SET_VIDEO_DEFAULT_OUTPUT_FORMAT(desktop, ORVA_COLOR_YV12, 640, 360, 0, 30), 0u);
    ORVA_RUN(desktop);
    ASSERT_TRUE(GoesOn(desktop.frames, 1) && desktop.Record(directory.File("wide.mp4")) && awaitWhite(desktop));
    ASSERT_EQ(ORVA_STOP_RECORD(desktop, 0, 0, LongestWait), 0u);
  }
  // 400 rows shrink to 360, so the width becomes 640 * 360 / 400 = 576 and 64 black columns
  // remain.
  EXPECT_EQ(edges("wide.mp4"), std::tuple(640, 360, 576, 360));

  Source desktop("DESKTOP");
  ORVA_RUN(desktop);
  // With this flag the recording outlives the change of size and keeps the 640x400 it began with.
  ASSERT_TRUE(GoesOn(desktop.frames, 1) && desktop.Record(directory.File("kept.mp4"), ORVA_CHANNEL_KEEP));
  ASSERT_TRUE(awaitWhite(desktop));
  display.Resize(640, 200);
  AwaitFormat(desktop, "640x200 30");
  screen.Resize(640, 200);
  screen.Fill(0, 0, 640, 200, White);
  ASSERT_TRUE(awaitWhite(desktop));
  ASSERT_EQ(ORVA_STOP_RECORD(desktop, 0, 0, LongestWait), 0u);
  // The last frame is 640x200 and already fits the width, so it isn't enlarged and 200 of the 400
  // rows stay black.
  EXPECT_EQ(edges("kept.mp4"), std::tuple(640, 400, 640, 200));
}

// The card's frame is twice as wide as high.
TEST_F(RealSources, PreviewAndCloneViewsShowTheFrameEachInItsOwnWay) {
  setenv("ORVA_SIMULATED_DEVICES", "GU3925 PCI=format 512x256 30,pictures 0", 1);
  const VirtualDisplay display(1000, 800);
  TestWindow preview(0, 0, 300, 300), stretched(600, 0, 200, 300), mirrored(0, 500, 256, 128);
  Source card("GU3925 PCI", preview.Handle());
  unsetenv("ORVA_SIMULATED_DEVICES");
  const Clone first(card, stretched, 1), second(card, mirrored, 0);
  ASSERT_EQ(ORVA_SET_VIDEO_MIRROR(second.view, 1, 1), 0u);
  ORVA_RUN(card);
  // The script sends no pictures yet, so audio has to show that the card runs.
  ASSERT_TRUE(GoesOn(card.blocks, 1));
  // These seven are numbered 0 to 6, so each view must end on the 6.
  const std::string command = "pictures 7";
  ASSERT_EQ(ORVA_SET_DEVICE_CUSTOM_PROPERTY_EX(card, 60000, command.data(), uint32_t(command.size())), 0u);

  const auto isLast = [](const RgbFrame& frame) { return ReadNumber(frame) == 6 && HasBars(frame, 8); };
  EXPECT_TRUE(WaitUntil([&] { return isLast(stretched.Screenshot()); }));
  EXPECT_TRUE(WaitUntil([&] {
    RgbFrame turned = mirrored.Screenshot();
    std::ranges::reverse(turned.pixels);
    // Reversing the bytes turned the picture but also made each RGB a BGR, so the outer two are
    // swapped back.
    for (size_t at = 0; at < turned.pixels.size(); at += 3) std::swap(turned.pixels[at], turned.pixels[at + 2]);
    return isLast(turned);
  }));
  EXPECT_TRUE(WaitUntil([&] {
    const RgbFrame shot = preview.Screenshot();
    // At twice as wide as high, the frame fills 300x150 of the 300x300 window, with 75 black rows
    // above and below: row 224 is its last and row 225 is black.
    return isLast(Part(shot, 0, 75, 300, 150)) && IsNear(shot.At(5, 224), BarColors[0]) &&
           IsNear(shot.At(5, 225), Black);
  }));
  preview.Resize(590, 200);
  EXPECT_TRUE(WaitUntil([&] {
    const RgbFrame shot = preview.Screenshot();
    // Now the height is the limit: 400x200 in a width of 590 leaves 95 columns on each side, so
    // column 94 is black and 95 is not.
    return isLast(Part(shot, 95, 0, 400, 200)) && IsNear(shot.At(95, 199), BarColors[0]) &&
           IsNear(shot.At(94, 199), Black);
  }));
}

TEST_F(RealSources, TheChosenSoundCardIsRecordedAndHeard) {
  soundCards.AddCard("default", "Built in");
  soundCards.AddCard("studio", "Studio Desk", Tone(1000, 48000, 2, 0, 48000 * 60));
  EXPECT_TRUE(Listed(true).contains("SOUNDCARD"));
  const char* name;
  ASSERT_EQ(ORVA_SOUNDCARD_ENUMERATION(&name, 1), 0u);
  // The 1 begins the list and the 0 goes on in it, so that name ends as the second card.
  ASSERT_EQ(ORVA_SOUNDCARD_ENUMERATION(&name, 0), 0u);
  ORVA_SET_DEFAULT_SOUNDCARD(name, nullptr);
  {
    Source card("SOUNDCARD");
    ORVA_SET_AUDIO_VOLUME(card, 100);
    ORVA_RUN(card);
    ASSERT_TRUE(GoesOn(card.blocks, 1));
    ASSERT_TRUE(card.Record(directory.File("studio.wav"), ORVA_RECORD_AUDIO_ONLY));
    ASSERT_TRUE(GoesOn(card.blocks, 30));
    ASSERT_TRUE(WaitUntil([&] { return soundCards.Played("default").size() >= 9600; }));
  }
  // The choice takes no device and so outlasts the source; it is replaced here for the tests that
  // follow.
  ORVA_SET_DEFAULT_SOUNDCARD("High", nullptr);
  const AudioTrack audio = ReadMediaFile(directory.File("studio.wav")).audio.at(0);
  EXPECT_GE(audio.Seconds(), 0.5);
  EXPECT_NEAR(AmplitudeAt(audio.samples.at(1), 48000, 1000), 0.5, 0.005);
  // The two channels lie interleaved, so 48000 a second each are read as one track of 96000; 9600
  // values are 0.1 second.
  EXPECT_NEAR(AmplitudeAt(std::span<const int16_t>(soundCards.Played("default")).first(9600), 96000, 1000), 0.5, 0.02);
}

TEST_F(RealSources, ADesktopIsRecordedWithTheAudioOfACard) {
  soundCards.AddCard("default", "Built in", Tone(500, 48000, 2, 0, 48000 * 60));
  const VirtualDisplay display(320, 240);
  Source desktop("DESKTOP");
  ASSERT_EQ(ORVA_SET_AUDIO_INPUT(desktop, ORVA_AUDIO_INPUT_FIRST_SOUNDCARD), 0u);
  ORVA_SET_AUDIO_RECORD_PROPERTY(desktop, 0, ORVA_ENCODER_SOFTWARE, ORVA_AUDIO_AAC);
  ORVA_RUN(desktop);
  ASSERT_TRUE(GoesOn(desktop.frames, 1));
  ASSERT_TRUE(desktop.Record(directory.File("both.mp4")));
  ASSERT_TRUE(GoesOn(desktop.frames, 10) && GoesOn(desktop.blocks, 25));
  ASSERT_EQ(ORVA_STOP_RECORD(desktop, 0, 0, LongestWait), 0u);
  const MediaFile file = ReadMediaFile(directory.File("both.mp4"));
  EXPECT_GE(file.video.at(0).frames.size(), 9u);
  // It passes over the first 0.1 second and measures the next 0.2. AAC is lossy, hence a wider
  // tolerance than for the WAV file.
  EXPECT_NEAR(AmplitudeAt(std::span(file.audio.at(0).samples.at(0)).subspan(4800, 9600), 48000, 500), 0.5, 0.03);
}

TEST_F(RealSources, ASoundServerThatHangsCountsAsNone) {
  soundCards.AddHangingCard("default");
  void* device = nullptr;
  EXPECT_EQ(ORVA_CREATE("SOUNDCARD", 0, 0, &device, 0, 0), ORVA_STATUS_NOT_USABLE);
  EXPECT_TRUE(Listed(true).empty());
  // Only once the card is gone can the thread that hangs in it end; waiting for that keeps it out
  // of the next test.
  soundCards.RemoveCards();
  EXPECT_TRUE(WaitUntil([] { return NamedThreadCount("orva-alsa") == 0; }));
}

TEST_F(RealSources, ADeviceRunsOnceThereAreThreadsForIt) {
  soundCards.AddCard("default", "Card");
  const LibraryLog log;
  Source card("SOUNDCARD");
  {
    const NoThreads limit;
    ORVA_RUN(card);
    ASSERT_TRUE(WaitUntil([&] { return log.Has("orva-monitor FAIL!!"); }));
  }
  // ORVA_RUN isn't called again: the device itself has to try until it gets its thread.
  ASSERT_TRUE(GoesOn(card.blocks, 10));
  {
    // The log still has the lines of the first failure, so only a higher count shows a new one.
    const size_t before = log.Count("orva-monitor FAIL!!");
    const NoThreads limit;
    ASSERT_EQ(ORVA_SET_AUDIO_DEFAULT_OUTPUT_FORMAT(card, 1, 16, 16000), 0u);
    ASSERT_TRUE(WaitUntil([&] { return log.Count("orva-monitor FAIL!!") > before; }));
  }
  EXPECT_TRUE(GoesOn(card.blocks, 10)) << "a change of the format halts it";
}

TEST_F(RealSources, WhatTheMachineLacksIsRefused) {
  unsetenv("DISPLAY");
  ORVA_SET_DEFAULT_CAMERA("No such camera");
  for (const char* name : {"CAMERA", "SOUNDCARD", "DESKTOP", "KVM", "GU3925 PCI"}) {
    void* device = nullptr;
    EXPECT_EQ(ORVA_CREATE(name, 0, 0, &device, 0, 0), ORVA_STATUS_NOT_USABLE) << name;
    EXPECT_EQ(device, nullptr);
  }
  ORVA_SET_DEFAULT_CAMERA("Camera");
  EXPECT_FALSE(Listed(false).contains("DESKTOP"));
  EXPECT_TRUE(Listed(true).empty());
}

} // namespace
} // namespace orva::test
