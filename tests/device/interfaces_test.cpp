// This tests a device as other modules, displays and the host's window see it.
#include "core/source_attachments.h"
#include "engine/output/surface.h"
#include "include/orva/overlay.h"
#include "tests/device/host.h"
#include "tests/support/virtual_display.h"

namespace orva::test {
namespace {

// Runs a device with everything that receives its frames at once: attached sessions, a sprite, a
// clone, a recording, a snapshot and two windows. A white mark is laid over the picture for each
// of three overlay stages, and counting the marks in a frame tells at which stage a receiver got
// it. Consumer stores what its callbacks get in atomics and a shared buffer, which the tests wait
// on or read once the device is done. The display comes before its windows, so it exists before
// them and goes after them.
class DeviceInterfaces : public WithDirectory {
 protected:
  const VirtualDisplay display{640, 180};
  const TestWindow left{0, 0, 320, 180}, right{320, 0, 320, 180};
  const uintptr_t window = left.Handle(), cloneWindow = right.Handle();
};

// Each stage gets a white mark of its own on the red bar.
constexpr int MarkY = 150, MarkSide = 8;
// Stages 0, 1 and 2 start at 8, 24 and 40. With marks 8 wide, gaps of 8 keep one from bleeding
// into the next.
constexpr int MarkX(int stage) { return 8 + 16 * stage; }

void MarkStages(void* device) {
  // Every byte is 255, alpha included, so the marks are opaque white.
  const std::vector<uint8_t> white(MarkSide * MarkSide * 4, 255);
  for (int stage = 0; stage < 3; ++stage)
    ASSERT_EQ(
        ORVA_SET_OSD_BUFFER(device, stage, MarkX(stage), MarkY, MarkSide, MarkSide, ORVA_COLOR_BGRA32, white.data(),
                            MarkSide, MarkSide, MarkSide * 4, 255, 0xFFFFFFFF, 0, 0, 0, 0, nullptr, stage, 0),
        0u);
}

// Returns how many stages a frame shows, by its green at each mark.
template <class Green>
int StagesIn(Green green) {
  // Counting stops at the first mark that is absent, so marks 0 and 2 without 1 count as 1. The
  // samples are mark centers, such as (28, 154) for stage 1, away from blurred edges.
  int stages = 0;
  while (stages < 3 && green(MarkX(stages) + MarkSide / 2, MarkY + MarkSide / 2) > 200) ++stages;
  return stages;
}
int StagesIn(const RgbFrame& frame) {
  return StagesIn([&](int x, int y) { return frame.At(x, y).green; });
}
int StagesIn(const SourceFrame& frame) {
  return StagesIn(ReadFrame(frame.colorSpace, int(frame.width), int(frame.height),
                            std::vector(frame.data, frame.data + frame.length)));
}
// Returns -1 while the window has shown nothing.
int StagesInWindow(uintptr_t window) {
  SurfaceFrame surface;
  if (!ReadWindowSurface(window, 0, 0, &surface)) return -1;
  // Byte 1 of a surface pixel is green, between blue and red.
  return StagesIn([&](int x, int y) { return surface.At(x, y)[1]; });
}

struct Consumer : SpriteClip, BroadcastSession {
  // The stages are stored before the count goes up, so whoever sees the new count also finds the
  // stages of that frame.
  void SetSpriteBuffer(const AV_SPRITE_INFO&, const SourceFrame& frame) override { stages = StagesIn(frame), ++frames; }
  void ClearSprite(uint32_t index) override { cleared = int(index); }
  void SetVideoUncompressionBuffer(const AV_BROADCASTER_INFO&, const SourceFrame& frame) override {
    stages = StagesIn(frame), ++frames;
  }
  void SetVideoCompressionBuffer(const uint8_t* data, uint32_t length, uint32_t keyFrame, double) override {
    stream.Update([&](std::string& bytes) { bytes.append(data, data + length); });
    keyFrames += int(keyFrame), ++units;
  }
  void SetAudioUncompressionBuffer(const uint8_t*, uint32_t, const PcmFormat& format, double) override {
    sampleRate = int(format.sampleRate);
  }

  // Zero is a real result for stages and cleared, so -1 stands for nothing received.
  std::atomic<int> frames = 0, stages = -1, cleared = -1, units = 0, keyFrames = 0, sampleRate = 0;
  Shared<std::string> stream;
};

// This shared pointer owns nothing and deletes nothing. The consumer must therefore outlive its
// use by the lists.
std::shared_ptr<BroadcastSession> Unowned(Consumer& consumer) { return {std::shared_ptr<void>(), &consumer}; }

TEST_F(DeviceInterfaces, EachConsumerSeesTheOverlayStagesUpToItsOwn) {
  Consumer sessions[3], sprite;
  Card card(Counted, PlainCard, window);
  const auto lists = findDeviceAttachments(card);
  for (uint32_t stage = 0; stage < 3; ++stage)
    lists->AddBroadcasterInfo({.session = Unowned(sessions[stage]), .stage = stage});
  lists->AddSpriteInfo({.clip = &sprite, .spriteIndex = 5, .stage = 1});
  void* clone = nullptr;
  ASSERT_EQ(ORVA_CREATE_CLONE(card, cloneWindow, &clone, 0, 0), 0u);
  ASSERT_EQ(ORVA_RUN(clone), 0u);
  card.Run();
  // The marks are set through the clone, yet the checks below expect them in what the card itself
  // hands out.
  MarkStages(clone);
  ASSERT_EQ(card.Record(0, path), 0u);
  ASSERT_EQ(ORVA_SNAPSHOT_BMP(card, directory.File("a.bmp").c_str(), 0, 0), 0u);
  // Marks, recording and snapshot are all in place before this send, so every receiver is judged
  // by the same input.
  card.Send(1);
  ASSERT_TRUE(WaitUntil([&] { return StagesInWindow(window) >= 0 && StagesInWindow(cloneWindow) >= 0; }));

  ASSERT_TRUE(WaitUntil([&] { return !ReadMediaFile(directory.File("a.bmp")).video.empty(); }));
  EXPECT_EQ(StagesIn(ReadMediaFile(directory.File("a.bmp")).video.at(0).first), 1);
  EXPECT_EQ(StagesIn(card.Finish(0, path).video.at(0).first), 2);
  EXPECT_EQ(std::pair(StagesInWindow(window), StagesInWindow(cloneWindow)), std::pair(3, 3));
  for (int stage = 0; stage < 3; ++stage) EXPECT_EQ(sessions[stage].stages, stage + 1);
  EXPECT_EQ(sprite.stages, 2);
  EXPECT_TRUE(WaitUntil([&] { return sessions[2].sampleRate == 48000; }));

  // Forgets any earlier clearing, so that only one caused by the stop can satisfy the wait.
  sprite.cleared = -1;
  ORVA_STOP(card);
  EXPECT_TRUE(WaitUntil([&] { return sprite.cleared == 5; }));
  ORVA_DESTROY(clone);
  card.Destroy();
  lists->RemoveSpriteInfo(&sprite, 5); // the lists outlive the device
}

TEST_F(DeviceInterfaces, SteeringAndRemovalKeepFramesFromConsumers) {
  Consumer twice, late;
  Card card(Counted, PlainCard, window);
  const auto lists = findDeviceAttachments(card);
  lists->AddBroadcasterInfo({.session = Unowned(twice)});
  lists->AddBroadcasterInfo({.session = Unowned(twice)});
  lists->AddBroadcasterInfo({.session = Unowned(late), .stage = 2});
  void* clone = nullptr;
  card.Run();
  ASSERT_EQ(ORVA_CREATE_CLONE(card, cloneWindow, &clone, 0, 0), 0u);
  ORVA_RUN(clone);
  for (const uint32_t steering :
       {ORVA_PREVIEW_HIDE, ORVA_PREVIEW_HIDE, ORVA_PREVIEW_END, ORVA_PREVIEW_HIDE | ORVA_PREVIEW_NO_CLONES}) {
    card.videoSteering = steering;
    card.Send(1);
  }
  // One removal takes one of the two entries. Four sends to two entries make 8, and the last send
  // to the one left makes the 9 expected below.
  lists->RemoveBroadcasterInfo(&twice);
  card.videoSteering = ORVA_PREVIEW_NO_CLONES;
  card.Send(1);

  SurfaceFrame own, cloned;
  // The steerings before the last keep frames from the host's own window, so its first surface
  // marks the end of the work. The clone's window is then read without waiting.
  ASSERT_TRUE(WaitUntil([&] { return ReadWindowSurface(window, 0, 0, &own); }));
  ASSERT_TRUE(ReadWindowSurface(cloneWindow, 0, 0, &cloned));
  EXPECT_EQ(std::pair(own.number, cloned.number), std::pair(uint64_t(1), uint64_t(2)));
  EXPECT_EQ(std::pair(twice.frames.load(), late.frames.load()), std::pair(9, 3));
  ORVA_DESTROY(clone);
}

TEST_F(DeviceInterfaces, ACloneViewFollowsAChangeOfSizeAndLayout) {
  Card card;
  void* clone = nullptr;
  ASSERT_EQ(ORVA_CREATE_CLONE(card, cloneWindow, &clone, 0, 0), 0u);
  ORVA_RUN(clone);
  card.Run();
  SurfaceFrame surface;
  const auto shows = [&](uint32_t width) {
    return WaitUntil([&] { return ReadWindowSurface(cloneWindow, 0, 0, &surface) && surface.width == width; });
  };
  ASSERT_TRUE(shows(320));
  ASSERT_EQ(ORVA_SET_VIDEO_DEFAULT_OUTPUT_FORMAT(card, ORVA_COLOR_NV12, 640, 360, 0, 0), 0u);
  ASSERT_TRUE(shows(640));
  // Reads the surface that the last successful wait left behind, in its middle column. The bytes
  // lie as blue, green, red, so they are turned round for the comparison.
  const uint8_t* pixel = surface.At(320, 100);
  EXPECT_TRUE(IsNear({pixel[2], pixel[1], pixel[0]}, BarColors[1], 30));
  ORVA_DESTROY(clone);
}

TEST_F(DeviceInterfaces, ASessionGetsWholeAccessUnitsOfAStreamThatComesInPieces) {
  Consumer session;
  Card card(Small, "KE213R USB");
  findDeviceAttachments(card)->AddBroadcasterInfo({.session = Unowned(session), .compressedFeed = 1});
  card.Run();
  ASSERT_TRUE(GoesOn(session.units, 10));
  // Ends the device first, so no callback changes the stream or the counts while they are
  // compared.
  card.Destroy();
  EXPECT_EQ(session.frames, 0);
  const MediaFile file = ReadMediaFile(directory.Write("heard.h264", session.stream.Get()));
  ASSERT_TRUE(Plays(file, 1, 0));
  // A unit cut in two, or two joined in one call, would make the calls differ from the decoded
  // frames.
  EXPECT_EQ(file.video[0].frames.size(), size_t(session.units));
  EXPECT_EQ(std::ranges::count(file.video[0].frames, true, &DecodedFrame::isKeyFrame), session.keyFrames);
}

} // namespace
} // namespace orva::test
