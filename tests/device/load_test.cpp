// This tests a full load in real time: large channels, two clone views and a preview window at 60 frames a second.
#include "tests/device/host.h"
#include "tests/support/virtual_display.h"

#include <cstdio>

namespace orva::test {
namespace {

struct Load {
  uint32_t channels, scale;
  std::pair<int, int> size;
};
void PrintTo(const Load& load, std::ostream* out) { *out << load.channels << "x" << load.size.second; }
class DeviceLoad : public WithDirectory, public testing::WithParamInterface<Load> {};

// A machine that is too slow or too busy makes the card lose frames, and the card counts them. The library loses none.
TEST_P(DeviceLoad, EveryFrameThatTheCardSendsIsInEveryFile) {
  constexpr int Frames = 600;
  const Load& load = GetParam();
  VirtualDisplay display(1920, 1080);
  ASSERT_TRUE(display.IsRunning());
  TestWindow preview(0, 0, 1280, 720), left(0, 720, 640, 360), right(640, 720, 640, 360);
  Card card("format 1920x1080 60,pictures 0", PlainCard, preview.Handle());
  void* clones[2];
  ASSERT_EQ(ORVA_CREATE_CLONE(card, left.Handle(), &clones[0], 0, 0), 0u);
  ASSERT_EQ(ORVA_CREATE_CLONE(card, right.Handle(), &clones[1], 0, 0), 0u);
  for (void* clone : clones) ORVA_RUN(clone);
  card.Run();
  const auto name = [&](uint32_t channel) { return directory.File(std::to_string(channel) + ".mp4"); };
  for (uint32_t channel = 0; channel < load.channels; ++channel) {
    ASSERT_EQ(SetScale(card, channel, load.scale), 0u);
    ASSERT_EQ(card.Record(channel, name(channel)), 0u);
  }

  const std::clock_t before = std::clock();
  card.Script("pictures " + std::to_string(Frames));
  ASSERT_TRUE(WaitUntil([&] { return card.channels[load.channels - 1].frames == Frames; }, std::chrono::minutes(5)));
  std::printf("%u frames lost at the card, %.1f ms of CPU time per frame\n", card.Property(60002),
              1000.0 * double(std::clock() - before) / CLOCKS_PER_SEC / Frames);
  for (TestWindow* window : {&preview, &left, &right})
    EXPECT_TRUE(WaitUntil([&] { return HasBars(window->Screenshot()); }));
  for (void* clone : clones) ORVA_DESTROY(clone);
  card.Destroy();

  for (uint32_t channel = 0; channel < load.channels; ++channel) {
    const MediaFile file = ReadMediaFile(name(channel));
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_EQ(SizeOf(file.video[0]), load.size);
    EXPECT_EQ(file.video[0].frames.size(), size_t(Frames));
    EXPECT_TRUE(std::ranges::is_sorted(file.video[0].Numbers()));
  }
}

// A thread that waits for a CPU counts as busy, so this holds on a loaded machine too. Threads that took turns
// would all be busy only in the instant of their waking.
TEST_P(DeviceLoad, TheEncodersOfAllChannelsAreBusyAtOnce) {
  const Load& load = GetParam();
  Card card("format " + std::to_string(load.size.first) + "x" + std::to_string(load.size.second) + " 60,speed max");
  card.Run();
  for (uint32_t channel = 0; channel < load.channels; ++channel)
    ASSERT_EQ(card.Record(channel, directory.File(std::to_string(channel) + ".mp4"), ORVA_RECORD_VIDEO_ONLY), 0u);
  ASSERT_TRUE(GoesOn(card.channels[load.channels - 1].frames, 3));
  constexpr int Looks = 500;
  int allBusy = 0;
  for (int look = 0; look < Looks; ++look, std::this_thread::sleep_for(std::chrono::milliseconds(2)))
    allBusy += BusyThreadCount("orva-channel") + BusyThreadCount("orva-video") == load.channels;
  std::printf("all encoders busy at %d of %d looks\n", allBusy, Looks);
  EXPECT_GT(allBusy, Looks / 50);
}

INSTANTIATE_TEST_SUITE_P(Channels, DeviceLoad, testing::Values(Load{2, 0, {1920, 1080}}, Load{4, 1, {1280, 720}}));

} // namespace
} // namespace orva::test
