// This tests a capture device as the source of a session.
#include "include/orva/overlay.h"
#include "tests/broadcast/server/host.h"
#include "tests/support/virtual_display.h"

namespace orva::test {
namespace {

// The callbacks keep a pointer to this object, so it must stay where it is and outlive the
// session. The tests therefore declare an empty optional before the server and fill it in
// afterwards: the server is then destroyed first.
struct Counts {
  explicit Counts(Server& server) {
    server.On(ORVA_REGISTER_VIDEO_BROADCAST_SERVER_CALLBACK,
              [this](double, uint8_t* data, uint32_t, uint32_t) { frames += data != nullptr; });
    server.On(ORVA_REGISTER_AUDIO_BROADCAST_SERVER_CALLBACK,
              [this](double, uint8_t* data, uint32_t) { blocks += data != nullptr; });
  }
  // The goals are set from the counts at the moment of the call, so a second call after a restart
  // waits for new frames and blocks, not for those already seen. Both media must get there.
  bool GoOn(int count) const {
    const int goal = frames + count, blockGoal = blocks + count;
    return WaitUntil([&] { return frames >= goal && blocks >= blockGoal; });
  }
  std::atomic<int> frames = 0, blocks = 0;
};

// The session must bridge a stop of its source without being restarted, and survive the source's
// end while still attached. The recording is a single file across the restart.
TEST(BroadcastSource, ADeviceIsScaledAndCarriesOnAfterItsRestart) {
  Card card("format 320x180 30");
  std::optional<Counts> counts;
  Server server(Server::Hls, {.flags = Encoded});
  counts.emplace(server);
  ASSERT_EQ(ORVA_SET_SESSION_BROADCAST_SERVER_SOURCE(server, 0, card, 1), 0u);
  card.Run();
  ASSERT_EQ(server.Start(), 0u);
  ASSERT_TRUE(counts->GoOn(45));
  ASSERT_EQ(ORVA_STOP(card), 0u);
  card.Run();
  ASSERT_TRUE(counts->GoOn(20));
  card.Destroy(); // the card is still attached

  const MediaFile file = server.Recorded();
  ASSERT_TRUE(Plays(file, 1, 1));
  const auto& frames = file.video[0].frames;
  EXPECT_EQ(file.video[0].width, int(Width));
  // This is the 45 frames from before the restart and the 20 from after it.
  ASSERT_GE(frames.size(), 65u);
  // The restarted card's first frame may come soon after the last one.
  for (size_t i = 1; i < frames.size(); ++i) ASSERT_GT(frames[i].time - frames[i - 1].time, 0.001) << i;
  EXPECT_NEAR(file.audio[0].endTime, frames.back().time, 1);
}

// The patch is drawn on the device at stage 1, and the crop covers exactly the patch. If both
// settings are respected, the patch fills the whole picture.
TEST(BroadcastSource, TheCropAndTheOverlayStageAreTheAttachments) {
  Card card(Counted);
  RgbFrame seen;
  Server server(Server::Rtsp, {.flags = Lossless | ORVA_BROADCAST_FLAG_DISPLAY});
  server.On(ORVA_REGISTER_VIDEO_DECODER_BROADCAST_SERVER_CALLBACK, [&](double, uint8_t* frame, uint32_t length) {
    if (frame) seen = ReadFrame(Yv12, Width, Height, {frame, length});
  });
  constexpr Color Orange = {240, 130, 20};
  const auto patch = PaintFrame(ORVA_COLOR_BGR24, 40, 24, [&](int, int) { return Orange; });
  ASSERT_EQ(ORVA_SET_OSD_BUFFER(card, 0, 200, 100, 40, 24, ORVA_COLOR_BGR24, patch.data(), 40, 24, 0, 255,
                                ORVA_KEY_NONE, 0, 0, 0, 0, nullptr, /*stage=*/1, 0),
            0u);
  card.Run();
  ASSERT_EQ(server.Start(), 0u);
  // It attaches a device, sends two frames and detaches it again. Afterwards an empty picture
  // means that nothing arrived, and true means that the patch is seen near two opposite corners.
  const auto sendWith = [&](void* device, uint32_t stage) {
    seen = {};
    EXPECT_EQ(
        ORVA_SET_SESSION_BROADCAST_SERVER_SOURCE_EX(server, 0, device, 200, 100, 40, 24, ORVA_SCALE_STRETCH, stage),
        0u);
    card.Send(2);
    // Because this waits, the callback can't be writing the picture while it is read below.
    EXPECT_EQ(ORVA_SET_SESSION_BROADCAST_SERVER_SOURCE(server, 0, nullptr, 0), 0u); // waits for the frame in flight
    return !seen.pixels.empty() && IsNear(seen.AtShare(0.1, 0.1), Orange, 25) &&
           IsNear(seen.AtShare(0.9, 0.9), Orange, 25);
  };
  // At stage 0 a picture must arrive, but without the patch. Checking for an empty one keeps a
  // session that shows nothing from passing.
  EXPECT_FALSE(sendWith(card, 0) || seen.pixels.empty());
  EXPECT_TRUE(sendWith(card, 1));
  EXPECT_FALSE(sendWith(nullptr, 1) || !seen.pixels.empty());
  EXPECT_EQ(ORVA_SET_SESSION_BROADCAST_SERVER_SOURCE(server, 0, server, 0), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(ORVA_SET_SESSION_BROADCAST_SERVER_SOURCE(server, 0, card, 3), ORVA_STATUS_INVALID_ARGUMENT);
}

// HD video is usually read with the BT.709 matrix and smaller video with BT.601. If this green
// were encoded with one and read with the other, its 220 would come out near 190, far beyond the
// tolerance of 6.
TEST(BroadcastSource, ADesktopKeepsItsColorsInHd) {
  constexpr Color Green = {30, 220, 30};
  const VirtualDisplay display(320, 240);
  TestWindow screen(0, 0, 320, 240);
  screen.Fill(0, 0, 320, 240, Green);
  void* desktop = nullptr;
  ASSERT_EQ(ORVA_CREATE("DESKTOP", 0, 0, &desktop, 0, 0), 0u);
  // The owner is declared before the server, so the desktop is destroyed after the session that
  // uses it.
  const std::unique_ptr<void, decltype(&ORVA_DESTROY)> owner(desktop, ORVA_DESTROY);
  std::optional<Counts> counts;
  Server server(Server::Hls, {.flags = Encoded | ORVA_BROADCAST_FLAG_VIDEO_ONLY, .width = 1280, .height = 720});
  counts.emplace(server);
  ASSERT_EQ(ORVA_SET_SESSION_BROADCAST_SERVER_SOURCE(server, 0, desktop, 0) | server.Start() | ORVA_RUN(desktop), 0u);
  ASSERT_TRUE(WaitUntil([&] { return counts->frames >= 3; }));
  const MediaFile file = server.Recorded();
  ASSERT_TRUE(Plays(file, 1, 0));
  EXPECT_TRUE(IsNear(file.video[0].first.At(100, 100), Green, 6));
}

// The session has the size of the card's format, so the card's encoded frames can be used as they
// are and no software encoder should be started.
TEST(BroadcastSource, TheCardsOwnEncoderNeedsNoneOfTheMachine) {
  constexpr uint32_t DevicesEncoder = 1;
  Card card("format 640x360 30", "EJ2461 PCI");
  std::optional<Counts> counts;
  Server server(Server::Hls, {.flags = Encoded, .encoderType = DevicesEncoder, .width = 640, .height = 360});
  counts.emplace(server);
  ASSERT_EQ(ORVA_SET_SESSION_BROADCAST_SERVER_SOURCE(server, 0, card, 0), 0u);
  ASSERT_EQ(server.Start(), 0u);
  card.Run();
  ASSERT_TRUE(counts->GoOn(15));
  // It begins at 1 so that a query that fails and writes nothing doesn't look like a count of 0.
  uint32_t encoders = 1;
  ORVA_QUERY_ENCODER_STATUS(0, ORVA_ENCODER_SOFTWARE, &encoders);
  EXPECT_EQ(encoders, 0u);
  const MediaFile file = server.Recorded();
  ASSERT_TRUE(Plays(file, 1, 1));
  EXPECT_EQ(file.video[0].width, 640);
}

// A crop needs the uncompressed picture, which the card's own encoder bypasses. Attached before
// the start, it makes the session encode by other means.
TEST(BroadcastSource, ACropIsEncodedInSoftwareWhereTheCardsEncoderWasMeant) {
  Card card("format 640x360 30", "EJ2461 PCI");
  std::optional<Counts> counts;
  Server server(Server::Hls, {.flags = Encoded, .encoderType = ORVA_ENCODER_DEVICE});
  counts.emplace(server);
  const auto attach = [&] {
    return ORVA_SET_SESSION_BROADCAST_SERVER_SOURCE_EX(server, 0, card, 0, 0, 320, 180, ORVA_SCALE_STRETCH, 0);
  };
  ASSERT_EQ(attach(), 0u);
  ASSERT_EQ(server.Start(), 0u);
  card.Run();
  ASSERT_TRUE(counts->GoOn(15));
  EXPECT_TRUE(Plays(server.Recorded(), 1, 1));

  ASSERT_EQ(ORVA_SET_SESSION_BROADCAST_SERVER_SOURCE(server, 0, card, 0), 0u);
  ASSERT_EQ(server.Start(), 0u);
  // The session now runs with the whole picture of the card, so the attachment that was accepted
  // before the start is refused.
  EXPECT_EQ(attach(), ORVA_STATUS_INVALID_ARGUMENT);
}

// Both callbacks block, so the session takes nothing more. The card must still go on delivering at
// full speed.
TEST(BroadcastSource, AStuckSessionDoesNotHoldUpTheDevice) {
  Card card("format 320x180 60,speed max");
  std::promise<void> release;
  Server server(Server::Rtsp, {.flags = Encoded});
  // The future is shared because both callbacks wait for it, and the open parameter list lets one
  // lambda serve both signatures.
  const auto wait = [released = release.get_future().share()](auto...) { released.wait(); };
  server.On(ORVA_REGISTER_AUDIO_BROADCAST_SERVER_CALLBACK, wait);
  server.On(ORVA_REGISTER_VIDEO_BROADCAST_SERVER_CALLBACK, wait);
  ASSERT_EQ(ORVA_SET_SESSION_BROADCAST_SERVER_SOURCE(server, 0, card, 0), 0u);
  ASSERT_EQ(server.Start(), 0u);
  card.Run();
  // This is six seconds of sound in bytes. The count of blocks is widened to 64 bits before it is
  // multiplied.
  constexpr uint64_t MoreThanTheBacklog = 6 * SampleRate * 4;
  EXPECT_TRUE(
      WaitUntil([&] { return uint64_t(card.blocks) * card.blockBytes > MoreThanTheBacklog && card.frames > 30; }));
  // Without this the callbacks would stay blocked when the server is destroyed at the end of the
  // test.
  release.set_value();
}

// The callback attaches the card again and then destroys the session and the card, whose thread it
// runs on. None of these calls may wait for that thread, or it would wait for itself.
TEST(BroadcastSource, ACallbackOnTheDevicesThreadMayEndEverything) {
  Card card;
  std::atomic<uint32_t> reattached = 1;
  std::atomic<bool> isDone = false;
  Server server(Server::Rtsp);
  server.On(ORVA_REGISTER_VIDEO_BROADCAST_SERVER_CALLBACK, [&](auto...) {
    reattached = ORVA_SET_SESSION_BROADCAST_SERVER_SOURCE(server, 0, card, 0);
    EXPECT_EQ(ORVA_DESTROY_BROADCAST_SERVER(server), 0u);
    card.Destroy();
    isDone = true;
  });
  ASSERT_EQ(ORVA_SET_SESSION_BROADCAST_SERVER_SOURCE(server, 0, card, 0), 0u);
  ASSERT_EQ(server.Start(), 0u);
  ASSERT_EQ(ORVA_RUN(card), 0u);
  // The callback's return isn't enough, as the session may finish closing after it. The closed
  // port shows that it did.
  ASSERT_TRUE(WaitUntil([&] { return isDone && !IsPortOpen(server.port); }));
  EXPECT_EQ(reattached, 0u);
}

// So does a window's main thread, which a callback on the device's thread waits for.
TEST(BroadcastSource, WhatACallbackWaitsForMayEndEverything) {
  // One round takes things down step by step, the other destroys everything while it is still
  // attached and running.
  for (const bool detaches : {true, false}) {
    Card card;
    std::promise<void> entered, release;
    std::atomic<int> calls = 0;
    Server server(Server::Rtsp);
    server.On(ORVA_REGISTER_VIDEO_BROADCAST_SERVER_CALLBACK, [&, released = release.get_future().share()](auto...) {
      // A promise can be set once, and a second call would throw, so the first callback alone
      // reports.
      if (calls++ == 0) entered.set_value();
      released.wait();
    });
    ASSERT_EQ(ORVA_SET_SESSION_BROADCAST_SERVER_SOURCE(server, 0, card, 0), 0u);
    ASSERT_EQ(server.Start(), 0u);
    ASSERT_EQ(ORVA_RUN(card), 0u);
    // From here on a callback is known to be blocked. It isn't released until everything is
    // destroyed, so a call below that waited for it would hang.
    entered.get_future().wait();
    if (detaches) {
      EXPECT_EQ(ORVA_SET_SESSION_BROADCAST_SERVER_SOURCE(server, 0, nullptr, 0), 0u);
      server.Stop();
      EXPECT_EQ(ORVA_STOP(card), 0u);
    }
    EXPECT_EQ(ORVA_DESTROY_BROADCAST_SERVER(server), 0u);
    card.Destroy();
    // No further callback may begin once the first is stuck, not even while the session is
    // destroyed.
    EXPECT_EQ(calls, 1);
    release.set_value();
    EXPECT_TRUE(WaitUntil([&] { return !IsPortOpen(server.port); }));
  }
}

} // namespace
} // namespace orva::test
