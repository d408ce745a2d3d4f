// This tests windows, overlays, snapshots and audio output.
#include "include/orva/utilities.h"
#include "tests/broadcast/client/host.h"
#include "tests/broadcast/client/peers.h"
#include "tests/support/virtual_audio.h"
#include "tests/support/virtual_display.h"

#include <atomic>
#include <filesystem>

#include <csignal>

namespace orva::test::client {
namespace {

// Plays generated clips into a broadcast client and checks what a viewer gets: pictures in a
// window on a virtual display, overlays, snapshot files and sound on virtual cards. Peers run
// ffmpeg, either as a listening source that the client connects to (Serve) or as a sender to a
// client that listens itself. Results appear some time after a call, so the tests poll with
// WaitUntil until a color, packet count or file turns up. Frames carry a number and three colored
// bars, so one pixel tells which part of the picture is seen and one frame tells its place in the
// clip.
constexpr Color Red = BarColors[0], Green = BarColors[1], Blue = BarColors[2], White = {255, 255, 255};

// Gtest builds this fixture anew for each test, and the locals of a test body are destroyed before
// its members. So a client is gone before the peers that feed it.
class ClientView : public testing::Test {
 protected:
  // The clip lasts for as long as any test may take.
  std::string Serve(const std::string& options = "") {
    // The options land between the encoder settings and the audio codec, so they can extend the
    // video encoding but must not end the command.
    const std::string clip =
        NumberedClip{.options = H264 + options + " -c:a aac", .frames = 100}.Write(peers.File("clip.ts"));
    // The clip is looped without end and sent at its own speed (-re). With ?listen ffmpeg is the
    // side that waits for a connection, and the quotes keep the shell from reading the question
    // mark as a pattern.
    peers.Listen("ffmpeg -v error -re -stream_loop -1 -i " + clip + " -c copy -f mpegts 'tcp://" + peers.Address() +
                 "?listen'");
    return "tcp://" + peers.Address();
  }
  // Takes a new screenshot on each try, because the window changes only when a later frame is
  // drawn. The tolerance of 30 allows for what lossy encoding does to the colors.
  static bool Shows(TestWindow& window, double x, double y, const Color& color) {
    return WaitUntil([&] { return IsNear(window.Screenshot().AtShare(x, y), color, 30); });
  }
  // A file without video makes at(0) throw, which gtest reports as a failure of the test.
  static RgbFrame Image(const std::string& name) { return ReadMediaFile(name).video.at(0).first; }

  Peers peers;
};

TEST_F(ClientView, SettingsMadeBeforeTheStartShapeTheWindowAndOverlayStagesGoWhereTheyBelong) {
  const VirtualDisplay display(320, 240);
  // The display comes first and the client last, so that on leaving the test the client stops
  // drawing before its window and the display go.
  TestWindow window(0, 0, 128, 96);
  Client client(Serve(), window.Handle());
  // Before the start the call answers that it is not usable, yet the setting has to be kept: the
  // window later shows blue at its left edge, where the unmirrored picture is red.
  EXPECT_EQ(ORVA_SET_VIDEO_BROADCAST_CLIENT_MIRROR(client, 0, 1, 0), ORVA_STATUS_NOT_USABLE);
  const std::vector<uint8_t> white(16 * 16 * 3, 255);
  // Both patches are 16 x 16 at x = 56. Stage 1 lies at y = 32 and stage 2 at y = 64, so their
  // centers are (64, 40) and (64, 72), the points read below.
  for (const uint32_t stage : {1, 2})
    ASSERT_EQ(
        ORVA_SET_OSD_BROADCAST_CLIENT_BUFFER(client, 0, stage, 56, int(stage) * 32, 16, 16, ORVA_COLOR_BGR24,
                                             white.data(), 16, 16, 48, 255, 0xFFFFFFFF, 0, 0, 0, 0, nullptr, stage, 0),
        0u);
  // The callback can only turn this to false, so one wrong frame anywhere in the run is enough to
  // fail.
  std::atomic<bool> hasOnlyStageOne = true;
  client.onFrame = [&](int, const RgbFrame& frame) {
    if (!IsNear(frame.At(64, 40), White) || !IsNear(frame.At(64, 72), Green, 30)) hasOnlyStageOne = false;
    return 0;
  };
  client.Start();
  EXPECT_TRUE(Shows(window, 0.1, 0.9, Blue));
  // Half of 128 and three quarters of 96 give (64, 72), the center of the stage 2 patch. It is
  // white here but green in the callback, so stage 2 belongs to the window alone.
  EXPECT_TRUE(Shows(window, 0.5, 0.75, White));
  EXPECT_TRUE(hasOnlyStageOne);

  const std::string name = peers.File("part.png");
  // The cut starts at (48, 32), so (16, 8) in the file is (64, 40) in the frame and (16, 40) is
  // (64, 72). A snapshot thus holds stage 1 but not stage 2. The ending of the name decides the
  // format: .png is written, .gif is refused.
  ASSERT_EQ(ORVA_SNAPSHOT_BROADCAST_CLIENT_JPG_EX(client, 0, name.c_str(), 48, 32, 32, 64, 0, 0, 90, 0, LongWait), 0u);
  EXPECT_TRUE(IsNear(Image(name).At(16, 8), White));
  EXPECT_TRUE(IsNear(Image(name).At(16, 40), Green, 30));
  EXPECT_EQ(ORVA_SNAPSHOT_BROADCAST_CLIENT_JPG(client, 0, "part.gif", 90, 0, 0), ORVA_STATUS_INVALID_ARGUMENT);

  // The region is 32 pixels wide from the left edge and lies wholly in the first bar, which is 128
  // / 3 or about 42 pixels wide. So the window turns red even where mirroring had put blue.
  EXPECT_EQ(ORVA_SET_VIDEO_BROADCAST_CLIENT_REGION_DISPLAY(client, 0, 0, 32, 32, 32), 0u);
  uint32_t top = 0;
  EXPECT_EQ(ORVA_GET_VIDEO_BROADCAST_CLIENT_REGION_DISPLAY(client, 0, nullptr, &top, nullptr, nullptr), 0u);
  EXPECT_EQ(top, 32u);
  EXPECT_TRUE(Shows(window, 0.1, 0.9, Red));
  uint32_t saturation = 0;
  EXPECT_EQ(ORVA_GET_VIDEO_BROADCAST_CLIENT_SATURATION(client, 0, &saturation), 0u);
  EXPECT_EQ(saturation, 128u);
  // Without saturation only the brightness of the red bar is left, hence three equal channels.
  EXPECT_EQ(ORVA_SET_VIDEO_BROADCAST_CLIENT_SATURATION(client, 0, 0), 0u);
  EXPECT_TRUE(Shows(window, 0.1, 0.9, {88, 88, 88}));
}

// Television sends 16:9 and 4:3 in one size.
TEST_F(ClientView, WidePixelsAreWideInTheWindowAndInSnapshotsAndLeaveTitlesTheirShape) {
  const VirtualDisplay display(400, 300);
  TestWindow window(0, 0, 256, 256);
  Client client("tcpps://" + peers.Address(), window.Handle());
  // As with the mirror above, the status says not usable, but the shapes checked below depend on
  // the setting being kept.
  ASSERT_EQ(ORVA_SET_VIDEO_BROADCAST_CLIENT_ASPECT_RATIO(client, 0, ORVA_ASPECT_FRAME), ORVA_STATUS_NOT_USABLE);
  client.Start();
  uint32_t titleWidths[2] = {};
  // The wide sender comes first, so the same running client must also follow the change back to
  // square pixels.
  for (const int width : {2, 1}) { // of a pixel, by its height
    const NumberedClip clip = {.options = H264 + "-an -vf setsar=" + std::to_string(width), .frames = 250};
    const std::string file = clip.Write(peers.File("clip.ts")), image = peers.File("shape.png");
    // Here the client is the listener. In the second round this waits until it listens again after
    // the first sender was killed.
    ASSERT_TRUE(WaitUntil([&] { return IsPortOpen(peers.port); }));
    peers.Run(Peers::FfmpegSends(file, "-f mpegts tcp://" + peers.Address()));
    EXPECT_TRUE(Shows(window, 0.04, 0.66, Red)); // 256 x 96 or 256 x 192 of it
    // A frame of 128 x 96 with double width pixels fills rows 80 to 175 of the 256, with square
    // ones rows 32 to 223. Row 184 (0.72) is therefore outside the first picture and inside the
    // second, while row 169 (0.66) is inside both.
    EXPECT_TRUE(Shows(window, 0.04, 0.72, width == 2 ? Color{} : Red));
    ASSERT_EQ(ORVA_SNAPSHOT_BROADCAST_CLIENT_JPG(client, 0, image.c_str(), 90, 0, LongWait), 0u);
    EXPECT_EQ(std::pair(Image(image).width, Image(image).height), std::pair(128 * width, 96));
    ORVA_GET_OSD_BROADCAST_CLIENT_TEXT_BOUNDARY(client, 0, 0, "Mm", "DejaVu Sans", 0, 24, &titleWidths[width - 1],
                                                nullptr);
    peers.KillAll();
  }
  // Where a pixel is twice as wide, a title needs half as many of them to look the same. The slack
  // of 1 is for rounding.
  EXPECT_NEAR(titleWidths[1], titleWidths[0] / 2.0, 1);
}

TEST_F(ClientView, AWindowThatDoesNotExistFailsTheStart) {
  const VirtualDisplay display(320, 240);
  Client client("udp://" + peers.Address(), 0x7654321);
  // The raw call is used because its status is what the test is about.
  EXPECT_EQ(ORVA_START_BROADCAST_CLIENT(client, 0, 0, 0), ORVA_STATUS_INVALID_ARGUMENT);
}

TEST_F(ClientView, ASnapshotNeedsNoWindowAndNoCallback) {
  Client client(Serve());
  // This takes away the frame callback, so that nothing but a snapshot asks for decoded pictures.
  ORVA_REGISTER_VIDEO_DECODER_BROADCAST_CLIENT_CALLBACK(client, nullptr, nullptr);
  client.Start();
  for (const char* name : {"first.bmp", "second.bmp"}) {
    const int before = client.Seen().videoPackets;
    // Thirteen or more packets pass before each snapshot, more than the ten from one key frame to
    // the next. If decoding simply ran on after the first snapshot, the second could show any
    // number, not just a multiple of ten.
    ASSERT_TRUE(WaitUntil([&] { return client.Seen().videoPackets > before + 12; }));
    ASSERT_EQ(ORVA_SNAPSHOT_BROADCAST_CLIENT_BMP(client, 0, peers.File(name).c_str(), 0, LongWait), 0u);
    EXPECT_EQ(ReadNumber(Image(peers.File(name))) % 10, 0) << "decoding begins with a key frame";
  }
}

TEST_F(ClientView, ASnapshotThatACallbackOrdersDoesNotWaitForItself) {
  const std::string path = peers.File("ordered.bmp");
  Client client(Serve());
  client.onVideoPacket = [&](int count, bool) {
    // The order is given from the first packet callback. The client cannot go on while that
    // callback runs, so the call has to return at once in spite of LongWait, and the file appears
    // later.
    const uint32_t status = count ? 0 : ORVA_SNAPSHOT_BROADCAST_CLIENT_BMP(client, 0, path.c_str(), 0, LongWait);
    EXPECT_EQ(status, 0u) << "no frame comes while this waits";
    return 0;
  };
  client.Start();
  EXPECT_TRUE(WaitUntil([&] { return std::filesystem::exists(path); }));
}

TEST_F(ClientView, AStereoClientSplitsAFramePackedStream) {
  const VirtualDisplay display(320, 240);
  TestWindow window(0, 0, 128, 96);
  void* handle = nullptr;
  // Value 3 of frame-packing is side by side in x264: the left eye has columns 0 to 63 and the
  // right eye 64 to 127. The left eye thus sees red and green, the right one green and blue.
  ASSERT_EQ(ORVA_CREATE_3D_BROADCAST_CLIENT(0, Serve("-x264-params frame-packing=3").c_str(), &handle, 0,
                                            window.Handle(), 1, 0, 0, 0, 0),
            0u);
  Client client(handle);
  ASSERT_EQ(ORVA_SET_VIDEO_3D_BROADCAST_CLIENT_DISPLAY_MODE(client, 0, ORVA_STEREO_TOP_AND_BOTTOM, 1), 0u);
  client.Start();
  // Top and bottom with swapped eyes puts the right eye above, so blue is at the upper right.
  // Unswapped, that point would be green.
  EXPECT_TRUE(Shows(window, 0.9, 0.4, Blue)); // the eyes are swapped
  EXPECT_TRUE(Shows(window, 0.1, 0.9, Red));
  uint32_t layout = 0, swapsEyes = 0;
  // A refused mode must leave both earlier values alone, including the swap, which this call
  // passes as 0.
  EXPECT_EQ(ORVA_SET_VIDEO_3D_BROADCAST_CLIENT_DISPLAY_MODE(client, 0, 99, 0), ORVA_STATUS_FAILED);
  ORVA_GET_VIDEO_3D_BROADCAST_CLIENT_DISPLAY_MODE(client, 0, &layout, &swapsEyes);
  EXPECT_EQ(std::pair(layout, swapsEyes), std::pair(uint32_t(ORVA_STEREO_TOP_AND_BOTTOM), 1u));
  for (int count = 0; count < 3; ++count) { // only key frames carry the mark
    // One order writes two files. The name gets _L or _R before its ending, and the ending is
    // written in capitals whatever its case was.
    ASSERT_EQ(ORVA_SNAPSHOT_BROADCAST_CLIENT_BMP(client, 0, peers.File("eye.bMp").c_str(), 0, LongWait), 0u);
    const RgbFrame left = Image(peers.File("eye_L.BMP")), right = Image(peers.File("eye_R.BMP"));
    EXPECT_TRUE(IsNear(left.AtShare(0.5, 0.8), Red, 30) && IsNear(left.AtShare(0.9, 0.8), Green, 30));
    EXPECT_TRUE(IsNear(right.AtShare(0.1, 0.8), Green, 30) && IsNear(right.AtShare(0.5, 0.8), Blue, 30));
  }
  EXPECT_TRUE(client.Seen().numbers.empty());
}

TEST_F(ClientView, AudioIsPlayedOnTheChosenCardAndMeasured) {
  VirtualAudio cards;
  cards.AddCard("first", "First");
  cards.AddCard("second", "Second");
  Client client(Serve());
  // Number 2 is the second card of the list at this moment. The choice must stick to that card and
  // not to its number, which is 3 after the list is rebuilt.
  ASSERT_EQ(ORVA_SET_AUDIO_BROADCAST_CLIENT_SOUND_RENDERER(client, 0, 2), 0u);
  cards.RemoveCards(); // In the next list the chosen card has another number.
  for (const char* const id : {"another", "first", "second"}) cards.AddCard(id, id);
  const char* name = nullptr;
  ASSERT_EQ(ORVA_SOUNDRENDERER_ENUMERATION(&name, 0), 0u);
  ASSERT_EQ(ORVA_SET_AUDIO_BROADCAST_CLIENT_VOLUME(client, 0, 200), 0u);
  client.Start();
  ASSERT_TRUE(WaitUntil([&] { return cards.Played("second").size() > 48000; }));
  EXPECT_NEAR(std::ranges::max(cards.Played("second")), 16384, 3000);
  double left = 0;
  EXPECT_EQ(ORVA_DIAGNOSE_AUDIO_BROADCAST_CLIENT_STREAM_STATUS(client, 0, &left, nullptr), 0u);
  EXPECT_GT(left, -100);
  ORVA_STOP_BROADCAST_CLIENT(client);
  EXPECT_EQ(ORVA_DIAGNOSE_AUDIO_BROADCAST_CLIENT_STREAM_STATUS(client, 0, &left, nullptr), 0u);
  // The level reads -100 when nothing plays, so the stop must reset it and not keep the last one
  // measured.
  EXPECT_EQ(left, -100);
}

TEST_F(ClientView, AStillFrameIsDiagnosedInTheSizeOfEachSenderAndNotAfterTheStop) {
  constexpr uint32_t Unwritten = 7, Threshold = 1;
  Client client("tcpps://" + peers.Address());
  const auto diagnose = [&] {
    // The call succeeds even when it has nothing to tell and then leaves the variable alone. The 7
    // is neither of the real answers 0 and 1, so it shows that nothing was written.
    uint32_t isStill = Unwritten;
    EXPECT_EQ(ORVA_DIAGNOSE_VIDEO_BROADCAST_CLIENT_STREAM_STATUS(client, 0, &isStill, Threshold), 0u);
    return isStill;
  };
  client.Start();
  EXPECT_EQ(diagnose(), Unwritten);
  for (const int width : {128, 512}) {
    // The numbers start at 512 and at 2048. The first clip ends at 761, so waiting for frame 2049
    // cannot be satisfied by what the first sender left.
    const NumberedClip clip = {.options = H264 + "-an", .frames = 250, .width = width, .firstNumber = width * 4};
    const std::string file = clip.Write(peers.File("clip.ts"));
    ASSERT_TRUE(WaitUntil([&] { return IsPortOpen(peers.port); }));
    ChildProcess& sender = peers.Run(Peers::FfmpegSends(file, "-f mpegts tcp://" + peers.Address()));
    ASSERT_TRUE(client.WaitForFrame(clip.firstNumber + 1));
    // This result is ignored, since the call only gives the next one an earlier frame to compare
    // with. Three more frames then make sure that the picture has changed.
    diagnose();
    ASSERT_TRUE(client.WaitForFrame(client.Seen().numbers.back() + 3));
    EXPECT_EQ(diagnose(), 0u);
    // A stopped process keeps its connection open, so the client sees a picture that stands still
    // and not the end of the stream.
    sender.Signal(SIGSTOP);
    EXPECT_TRUE(WaitUntil([&] { return diagnose() == 1; }));
    peers.KillAll();
  }
  ORVA_STOP_BROADCAST_CLIENT(client);
  EXPECT_EQ(diagnose(), Unwritten);
}

TEST_F(ClientView, ThePlayoutDelayHoldsBackFramesButNotPackets) {
  Client client(Serve());
  // -1 means that no frame has come yet, so only the first frame stores the count.
  std::atomic<int> packetsBeforeFirstFrame = -1;
  client.onFrame = [&](int, const RgbFrame&) {
    if (packetsBeforeFirstFrame < 0) packetsBeforeFirstFrame = client.Seen().videoPackets;
    return 0;
  };
  ASSERT_EQ(ORVA_START_BROADCAST_CLIENT(client, 0, 0, 2500), 0u);
  ASSERT_TRUE(client.WaitForFrame(5));
  // 62 packets in the 2.5 seconds of delay are about 25 a second. The bound is half of that, to
  // leave room for a busy machine.
  EXPECT_GT(packetsBeforeFirstFrame, 30); // 62 on an idle machine
  EXPECT_TRUE(IsUnbroken(client.Seen().numbers, 5));
}

} // namespace
} // namespace orva::test::client
