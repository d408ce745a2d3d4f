// This tests what becomes of decoded frames and audio: overlays, snapshots, the window, 3D and the sound card.
#include "include/orva/overlay.h"
#include "tests/files/player/player.h"
#include "tests/support/child_process.h"
#include "tests/support/no_threads.h"
#include "tests/support/process.h"
#include "tests/support/virtual_audio.h"
#include "tests/support/virtual_display.h"

namespace orva::test {
namespace {

constexpr Color White = {255, 255, 255};

// Each test gets its own clip of 50 frames at 25 per second. The path is made from the directory,
// so the directory must be declared before it.
class PlayerView : public testing::Test {
 protected:
  // The snapshots that nobody waits for are encoded beside the player.
  RgbFrame ImageOf(const std::string& name) const {
    MediaFile file;
    // Tries again until the file gives a picture, since one that is still being written may not be
    // readable yet.
    EXPECT_TRUE(WaitUntil([&] { return !(file = ReadMediaFile(directory.File(name))).video.empty(); })) << name;
    return file.video.at(0).first;
  }

  const TemporaryDirectory directory;
  const std::string path = NumberedClip{H264WithBFrames}.Write(directory.File("clip.mp4"));
};

// Two white boxes stand for the two stages. The first stage is drawn before the host and the
// snapshots get the frame, the second one only for the window.
TEST_F(PlayerView, OverlayStagesReachCallbackSnapshotAndWindowInTurn) {
  const VirtualDisplay display(400, 300);
  TestWindow window(0, 0, 128, 96);
  EXPECT_EQ(Player().Open(path, nullptr, window.Handle() + 1000), ORVA_STATUS_INVALID_ARGUMENT) << "no such window";
  Player player(path, Player::Fast, window.Handle());
  const std::vector<uint8_t> white(16 * 16 * 3, 255);
  // The stage also sets the place: box 1 covers x from 32 to 47 and box 2 from 64 to 79, both at a
  // height of 64 to 79.
  for (const uint32_t stage : {1u, 2u})
    ASSERT_EQ(ORVA_SET_OSD_FILE_BUFFER(player, stage, int32_t(32 * stage), 64, 16, 16, ORVA_COLOR_BGR24, white.data(),
                                       16, 16, 0, 255, 0xFFFFFFFF, 0, 0, 0, 0, nullptr, stage, 0),
              0u);
  // Looks at the middle of each box, which is x = 40 and x = 72 of 128 and y = 72 of 96, as shares
  // so that it works at any size.
  const auto whiteBoxes = [](const RgbFrame& image) {
    return std::pair(IsNear(image.AtShare(40 / 128.0, 0.75), White), IsNear(image.AtShare(72 / 128.0, 0.75), White));
  };
  player.onFrame = [&](int, std::span<uint8_t> frame) {
    EXPECT_EQ(whiteBoxes(ReadFrame(ORVA_COLOR_YV12, 128, 96, frame)), std::pair(true, false));
  };
  // No frame has been decoded yet. This asynchronous request stays open until the seek below
  // brings one.
  ASSERT_EQ(ORVA_SNAPSHOT_FILE_JPG(player, directory.File("queued.png").c_str(), 90, 1, 0), 0u);
  ORVA_SET_FILE_POSITION_EX(player, 21, ORVA_POSITION_FRAMES);
  ASSERT_TRUE(WaitUntil([&] { return ReadNumber(window.Screenshot()) == 21; }));
  EXPECT_EQ(whiteBoxes(window.Screenshot()), std::pair(true, true));
  EXPECT_EQ(whiteBoxes(ImageOf("queued.png")), std::pair(true, false));
  ASSERT_EQ(ORVA_SNAPSHOT_FILE_BMP(player, directory.File("shown.bmp").c_str(), 0, 0), 0u);
  EXPECT_EQ(whiteBoxes(ImageOf("shown.bmp")), std::pair(true, false));

  // No new frame comes by itself now, so the player has to draw the last one again, first for the
  // new size and then for the mirroring.
  window.Resize(256, 192); // the player is paused
  EXPECT_TRUE(WaitUntil([&] {
    return IsNear(window.Screenshot().AtShare(0.9, 0.9), BarColors[2], 30) && ReadNumber(window.Screenshot()) == 21;
  }));
  ASSERT_EQ(ORVA_SET_VIDEO_FILE_MIRROR(player, 1, 0), 0u);
  // The right bar must now appear on the left.
  EXPECT_TRUE(WaitUntil([&] { return IsNear(window.Screenshot().AtShare(0.1, 0.5), BarColors[2], 30); }));
  uint32_t brightness = 0;
  // A value out of range is refused and must leave the former brightness in place.
  EXPECT_EQ(ORVA_SET_VIDEO_FILE_BRIGHTNESS(player, 300), ORVA_STATUS_FAILED);
  EXPECT_EQ(ORVA_GET_VIDEO_FILE_BRIGHTNESS(player, &brightness), 0u);
  EXPECT_EQ(brightness, 128u);
}

// The judge is ffmpeg, which turns decoded frames by itself.
TEST_F(PlayerView, PhoneVideoIsUprightForTheWindowTheHostAndSnapshots) {
  const VirtualDisplay display(400, 300);
  TestWindow window(0, 0, 120, 120);
  // The clip is 128 x 96. At 90 and 270 degrees the upright picture is 96 x 128, so the size that
  // the player reports has to change along with the pixels.
  for (const int degrees : {0, 90, 180, 270}) {
    SCOPED_TRACE(degrees);
    const std::string turned = directory.File("turned.mp4"), image = directory.File("turned.png");
    // Each turn begins with a fresh copy, so the rotations don't add up.
    std::filesystem::copy_file(path, turned, std::filesystem::copy_options::overwrite_existing);
    SetRotation(turned, degrees);
    ASSERT_EQ(ChildProcess("ffmpeg -v error -y -i " + turned + " -frames:v 1 " + image).Wait(), 0);
    const RgbFrame upright = ReadMediaFile(image).video.at(0).first;
    ASSERT_EQ(upright.width, degrees % 180 ? 96 : 128);
    // Nine points spread over the picture are enough to tell the four directions apart, and shares
    // let pictures of different sizes be compared.
    const auto isUpright = [&](const RgbFrame& shown) {
      for (const double x : {0.1, 0.5, 0.9})
        for (const double y : {0.1, 0.5, 0.9})
          if (!IsNear(shown.AtShare(x, y), upright.AtShare(x, y), 40)) return false;
      return true;
    };
    Player player(turned, Player::Fast, window.Handle());
    EXPECT_EQ(std::pair(int(player.width), int(player.height)), std::pair(upright.width, upright.height));
    // The buffer is read with the upright size. The host must get turned pixels and not just a
    // note about the rotation.
    player.onFrame = [&](int, std::span<uint8_t> frame) {
      EXPECT_TRUE(isUpright(ReadFrame(ORVA_COLOR_YV12, upright.width, upright.height, frame)));
    };
    ORVA_SET_FILE_POSITION(player, 0);
    ASSERT_TRUE(player.AwaitFrames(1));
    EXPECT_EQ(ORVA_SNAPSHOT_FILE_JPG(player, directory.File("upright.png").c_str(), 90, 0, 0), 0u);
    EXPECT_EQ(ImageOf("upright.png").width, upright.width);
    EXPECT_TRUE(isUpright(ImageOf("upright.png")));
    EXPECT_TRUE(WaitUntil([&] { return isUpright(window.Screenshot()); }));
    ORVA_DESTROY_FILE(player);
  }
}

// Pixels twice as wide as high turn the stored 128 x 96 into a picture of 256 x 96.
TEST_F(PlayerView, WidePixelsAreWideInTheWindowAndInSnapshots) {
  const VirtualDisplay display(400, 300);
  TestWindow window(0, 0, 256, 256);
  const std::string wide = NumberedClip{H264WithBFrames + "-vf setsar=2"}.Write(directory.File("wide.mp4"));
  void* player = nullptr;
  ASSERT_EQ(ORVA_OPEN_FILE(wide.c_str(), &player, 0, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                           nullptr, nullptr, nullptr, nullptr, nullptr, window.Handle(), 0, 0, 0),
            0u);
  ORVA_SET_FILE_POSITION(player, 0);
  const Color black = {0, 0, 0};
  EXPECT_TRUE(WaitUntil([&] {
    const RgbFrame shown = window.Screenshot(); // 256 x 96 of it
    return IsNear(shown.At(10, 170), BarColors[0], 30) && IsNear(shown.At(10, 180), black) &&
           IsNear(shown.At(245, 170), BarColors[2], 30);
  }));
  struct Case {
    uint32_t cropWidth, outputWidth, outputHeight;
    std::pair<int, int> size;
  };
  const std::string image = directory.File("wide.png");
  // The crop of 64 x 48 stored pixels is 128 x 48 in its true shape. If both output sides are
  // given, they hold as they are. If one is 0, it follows from the shape: a width of 64 gives 64 *
  // 48 / 128 = 24. A crop width of 0 takes the whole picture, so a height of 24 gives 64.
  for (const Case& c : {Case{0, 0, 0, {256, 96}},
                        {64, 0, 0, {128, 48}},
                        {64, 50, 40, {50, 40}},
                        {64, 64, 0, {64, 24}},
                        {0, 0, 24, {64, 24}}}) {
    EXPECT_EQ(ORVA_SNAPSHOT_FILE_JPG_EX(player, image.c_str(), 0, 0, c.cropWidth, 48, c.outputWidth, c.outputHeight, 90,
                                        0, 0),
              0u);
    EXPECT_EQ(std::pair(ImageOf("wide.png").width, ImageOf("wide.png").height), c.size);
  }
  ORVA_DESTROY_FILE(player);
}

// Both files look alike once their pixels have their shape, and so do the title and the logo.
TEST_F(PlayerView, TitlesKeepTheirShapeWherePixelsAreWide) {
  const std::string logo = directory.File("logo.png");
  ASSERT_EQ(ChildProcess("ffmpeg -v error -f lavfi -i color=white:s=32x32 -frames:v 1 " + logo).Wait(), 0);
  std::vector<RgbFrame> shown;
  // The first clip has 256 x 96 square pixels, the second 128 x 96 wide ones. Snapshots of both
  // are 256 x 96 and can be compared point by point.
  for (const char* const shape : {"-vf scale=256:96,setsar=1", "-vf setsar=2"}) {
    Player player(NumberedClip{H264WithBFrames + shape}.Write(directory.File("titled.mp4")));
    uint32_t width = 0, height = 0;
    ASSERT_EQ(ORVA_GET_OSD_FILE_TEXT_BOUNDARY(player, 0, "Mm", "DejaVu Sans", 0, 24, &width, &height), 0u);
    // The boundary must be measured in the file's own pixels for this to work. On the clip with
    // wide pixels, the same title takes about half as many of them.
    const int32_t right = int32_t(player.width - width); // in the corner, as hosts place them
    ASSERT_EQ(ORVA_SET_OSD_FILE_TEXT_EX(player, 0, right, 0, 0, 0, "Mm", "DejaVu Sans", 0, 24, 0xFFFFFFFF, 0xFF000000,
                                        0, 0, 255, 0, 0, 0, 0, 0),
              0u);
    ASSERT_EQ(ORVA_SET_OSD_FILE_PICTURE(player, 1, 0, 0, 0, 0, logo.c_str(), 255, 0, 0), 0u);
    ORVA_SET_FILE_POSITION(player, 0);
    ASSERT_TRUE(player.AwaitFrames(1));
    ASSERT_EQ(ORVA_SNAPSHOT_FILE_JPG(player, directory.File("titled.png").c_str(), 90, 0, 0), 0u);
    shown.push_back(ImageOf("titled.png"));
    ORVA_DESTROY_FILE(player);
  }
  ASSERT_EQ(shown[1].width, shown[0].width);
  int different = 0;
  // The upper 40 lines hold the title, which is 24 high, and the logo, which is 32 high. Only
  // strong differences count.
  for (int y = 0; y < 40; ++y)
    for (int x = 0; x < 256; ++x) different += !IsNear(shown[1].At(x, y), shown[0].At(x, y), 100);
  EXPECT_LT(different, 600); // at the edges of the letters; another width changes thousands
}

TEST_F(PlayerView, ColorsGoByTheMatrixAndTheRangeThatTheFileNames) {
  constexpr int Tolerance = 8; // another matrix or range is twice as far off
  const std::string fullRange = "-vf scale=out_range=pc -color_range pc ";
  // The first clip is converted to BT.709 and marked so. The others use the full range, with 8
  // bits, with 10 bits and in VP9. Low quantizers keep the compression from shifting the colors by
  // more than the tolerance.
  for (const std::string& options :
       {H264WithBFrames + "-qp 5 -vf scale=in_color_matrix=bt601:out_color_matrix=bt709,setparams=colorspace=bt709",
        H264WithBFrames + "-qp 5 -pix_fmt yuvj420p " + fullRange,
        H264WithBFrames + "-qp 5 -pix_fmt yuv420p10 " + fullRange,
        "-c:v libvpx-vp9 -deadline realtime -crf 5 -c:a libopus " + fullRange}) {
    SCOPED_TRACE(options);
    Player player(NumberedClip{options}.Write(directory.File("named.mp4")));
    // The host's frames and the snapshots are checked separately, as both must show the bars in
    // the same colors.
    player.onFrame = [&](int, std::span<uint8_t> frame) {
      EXPECT_TRUE(HasBars(ReadFrame(ORVA_COLOR_YV12, 128, 96, frame), Tolerance));
    };
    ORVA_SET_FILE_POSITION(player, 0);
    ASSERT_TRUE(player.AwaitFrames(1));
    for (const char* const name : {"colors.png", "colors.jpg"}) {
      EXPECT_EQ(ORVA_SNAPSHOT_FILE_JPG(player, directory.File(name).c_str(), 100, 0, 0), 0u);
      EXPECT_TRUE(HasBars(ImageOf(name), Tolerance)) << name;
    }
    ORVA_DESTROY_FILE(player);
  }
}

TEST_F(PlayerView, HdrIsAsBrightAsOrdinaryVideo) {
  // The two transfer curves put this white at different codes, 572 and 721 of 10 bits, yet both
  // must come out as the same gray of 194.
  constexpr Color WhitePaper = {194, 194, 194}; // and above it, room for what shines
  for (const char* const signal : {"smpte2084,lutyuv=y=572", "arib-std-b67,lutyuv=y=721"}) {
    SCOPED_TRACE(signal);
    const std::string file = directory.File("hdr.mp4");
    ASSERT_EQ(ChildProcess("ffmpeg -v error -y -f lavfi -i color=gray:s=128x96:r=25:d=0.2 -c:v libx264 -vf format="
                           "yuv420p10,setparams=colorspace=bt2020nc:color_primaries=bt2020:color_trc=" +
                           std::string(signal) + " " + file)
                  .Wait(),
              0);
    Player player(file);
    // The callback gets 8-bit YV12 although the file has 10 bits, so the brightness must have been
    // mapped before.
    player.onFrame = [&](int, std::span<uint8_t> frame) {
      EXPECT_TRUE(IsNear(ReadFrame(ORVA_COLOR_YV12, 128, 96, frame).AtShare(0.5, 0.5), WhitePaper, 4));
    };
    ORVA_SET_FILE_POSITION(player, 0);
    ASSERT_TRUE(player.AwaitFrames(1));
    ASSERT_EQ(ORVA_SNAPSHOT_FILE_BMP(player, directory.File("hdr.bmp").c_str(), 0, 0), 0u);
    EXPECT_TRUE(IsNear(ImageOf("hdr.bmp").AtShare(0.5, 0.5), WhitePaper, 4));
  }
}

// Phones are turned while they record, and television goes from 4:3 to 16:9.
TEST_F(PlayerView, APictureThatChangesItsShapeGetsBlackEdges) {
  // Makes one second of white as a transport stream and returns its bytes. Such streams can be
  // joined by simply appending one to the other.
  const auto part = [&](const std::string& shape, int start) {
    const std::string file = directory.File("part.ts");
    // The second part starts at 1 s, so that the times go on where the first part ends.
    const std::string times = " -output_ts_offset " + std::to_string(start) + " ";
    EXPECT_EQ(
        ChildProcess("ffmpeg -v error -y -f lavfi -i color=white:r=25:d=1:s=" + shape + " -c:v libx264" + times + file)
            .Wait(),
        0);
    const std::vector<uint8_t> bytes = ReadFile(file);
    return std::string(bytes.begin(), bytes.end());
  };
  const auto isWhite = [](const RgbFrame& frame, double x, double y) { return IsNear(frame.AtShare(x, y), White, 30); };
  // The output stays 128 x 96. An upright 96 x 128 shrinks to 72 x 96 and leaves 28 columns on
  // either side. A 16:9 picture becomes 128 x 72 with 12 lines above and below. 64 x 48 has the
  // same shape and fills everything.
  for (const auto& [shape, hasSides, hasTop] :
       {std::tuple("96x128", true, false), {"128x96,setsar=4/3", false, true}, {"64x48", false, false}}) {
    SCOPED_TRACE(shape);
    const std::string file = directory.Write("joined.ts", part("128x96,setsar=1", 0) + part(shape, 1));
    Player player(file);
    for (const double time : {1.5, 0.5}) { // the later one first: the decoder then sees no frame of the old shape
      // The expectation is bound to the time that is sought: at 0.5 s the first part is still
      // shown, and it has no edges.
      player.onFrame = [&, isChanged = time > 1](int, std::span<uint8_t> bytes) {
        const RgbFrame frame = ReadFrame(ORVA_COLOR_YV12, 128, 96, bytes);
        EXPECT_TRUE(isWhite(frame, 0.5, 0.5));
        EXPECT_EQ(isWhite(frame, 0.05, 0.5), !(isChanged && hasSides)) << time;
        EXPECT_EQ(isWhite(frame, 0.5, 0.05), !(isChanged && hasTop)) << time;
      };
      const size_t before = player.frames.Count();
      ASSERT_EQ(ORVA_SET_FILE_POSITION(player, time), 0u);
      ASSERT_TRUE(player.AwaitFrames(before + 1));
    }
  }
}

TEST_F(PlayerView, SnapshotsTakeTheNewestFrameOrOneFrameEach) {
  Player player(path);
  Collected<std::vector<uint8_t>> images;
  // The callback gets the finished image, byte for byte the same as the file, and a failed
  // snapshot must not reach it.
  ORVA_REGISTER_FILE_SNAPSHOT_STREAM_CALLBACK(
      player,
      [](void*, const char*, uint8_t* image, uint32_t length, void* user) {
        static_cast<decltype(images)*>(user)->Add({image, image + length});
        return 0u;
      },
      &images);
  const auto snap = [&](const char* name, uint32_t asynchronous) {
    return ORVA_SNAPSHOT_FILE_BMP(player, directory.File(name).c_str(), asynchronous, 0);
  };
  // An unknown extension is refused as an argument, while a directory that doesn't exist only
  // shows when the file is written, so the two results differ.
  EXPECT_EQ(snap("wrong.gif", 0), ORVA_STATUS_INVALID_ARGUMENT);
  ORVA_SET_FILE_POSITION_EX(player, 7, ORVA_POSITION_FRAMES);
  ASSERT_TRUE(player.AwaitFrames(1));
  EXPECT_EQ(snap("missing/now.bmp", 0), ORVA_STATUS_FAILED);
  EXPECT_EQ(images.Count(), 0u);
  // Takes the 32 x 48 pixels at the lower left and halves them to 16 x 24. That area lies inside
  // the left bar.
  EXPECT_EQ(ORVA_SNAPSHOT_FILE_JPG_EX(player, directory.File("part.jpg").c_str(), 0, 48, 32, 48, 16, 24, 90, 0, 0), 0u);
  EXPECT_EQ(images.All().at(0), ReadFile(directory.File("part.jpg")));
  EXPECT_EQ(ImageOf("part.jpg").width, 16);
  EXPECT_TRUE(IsNear(ImageOf("part.jpg").AtShare(0.5, 0.5), BarColors[0], 30));

  // The three requests are queued while frame 7 is shown. The first takes that frame, and the
  // others wait their turn, so they end up with frames that follow one another.
  for (const char* name : {"a.bmp", "b.bmp", "c.bmp"}) EXPECT_EQ(snap(name, 1), 0u);
  ASSERT_TRUE(player.PlayToEnd());
  const int first = ReadNumber(ImageOf("a.bmp")), second = ReadNumber(ImageOf("b.bmp"));
  EXPECT_EQ(first, 7);
  EXPECT_LE(second, 8); // the paused frame may still have been on its way through the queue
  EXPECT_EQ(ReadNumber(ImageOf("c.bmp")), second + 1);
  EXPECT_EQ(snap("d.bmp", 1), 0u); // takes the last frame
  // The last frame has gone to d.bmp. The next requests therefore must wait for the frame that
  // each seek brings and not save the old one again.
  for (const auto& [name, next] : {std::pair("e.bmp", 20), {"f.bmp", 30}}) {
    EXPECT_EQ(snap(name, 1), 0u);
    ORVA_SET_FILE_POSITION_EX(player, next, ORVA_POSITION_FRAMES);
    EXPECT_EQ(ReadNumber(ImageOf(name)), next);
  }
  ORVA_DESTROY_FILE(player);
}

TEST_F(PlayerView, ASnapshotDoesNotWaitForThePlaybackAndCostsItNoFrame) {
  for (const int first : {0, 5}) { // not playing, playing from there
    // At this speed one frame lasts 40 s, so a snapshot that waited for the playback would run
    // into the time limit.
    Player player(path, 0.001);
    // Starts at 5 / 25 = 0.2 s. The end of 9 s lies behind the clip's 2 s, so it doesn't limit
    // anything.
    if (first) ORVA_PLAY_FILE_EX(player, double(first) / NumberedClip::FrameRate, 9);
    ASSERT_EQ(ORVA_SNAPSHOT_FILE_JPG(player, directory.File("first.png").c_str(), 90, 0, 0), 0u);
    EXPECT_EQ(ReadNumber(ImageOf("first.png")), first);
    ORVA_SET_FILE_PLAYBACK_SPEED(player, Player::Fast);
    ASSERT_TRUE(player.PlayToEnd());
    const std::vector<int> played = player.Numbers();
    // The frame in the snapshot must still be delivered to the host: from frame 5 on, 45 frames
    // have to come, with 5 as the first.
    EXPECT_EQ(played.front(), first);
    EXPECT_EQ(played.size(), size_t(50 - first));
  }
}

// Thumbnails are made like this.
TEST_F(PlayerView, ASnapshotRightAfterASeekShowsTheFrameThatWasSought) {
  for (const double stop : {0.0, 0.1, 9.0}) { // not playing, playing frames 0 to 2, playing all
    Player player(path, 0.001);
    if (stop) ORVA_PLAY_FILE_EX(player, 0, stop);
    // The numbers go back and forth, and some lie outside the range being played. All images share
    // one file name, so a stale frame would show as a wrong number.
    for (const int number : {7, 2, 9, 0, 5}) {
      ASSERT_EQ(ORVA_SET_FILE_POSITION_EX(player, number, ORVA_POSITION_FRAMES), 0u);
      ASSERT_EQ(ORVA_SNAPSHOT_FILE_JPG(player, directory.File("thumbnail.png").c_str(), 90, 0, 0), 0u);
      EXPECT_EQ(ReadNumber(ImageOf("thumbnail.png")), number);
    }
  }
}

TEST_F(PlayerView, DeinterlacingRemovesTheComb) {
  // Odd lines have a brightness of 200 and even ones of 40. Lossless encoding keeps the difference
  // at exactly 160.
  const std::string lossless = "-an -c:v libx264 -qp 0 -vf \"geq='if(mod(Y,2),200,40)':128:128\"";
  const std::string combed = NumberedClip{.options = lossless, .frames = 2}.Write(directory.File("combed.mp4")),
                    turned = directory.File("turned.mp4");
  std::filesystem::copy_file(combed, turned);
  SetRotation(turned, 90);
  // The lines of the comb lie in columns once the frame is upright.
  for (const auto& [file, distance] : {std::pair(combed, size_t(128)), {turned, size_t(1)}}) {
    Player player(file);
    Collected<int> contrasts;
    player.onFrame = [&, distance = distance](int, std::span<uint8_t> frame) {
      contrasts.Add(std::abs(frame[distance * 10] - frame[distance * 11]));
    };
    // The setting is changed between two frames of one player, so it has to take effect without
    // opening the file again.
    for (const uint32_t on : {0u, 1u}) {
      ORVA_SET_VIDEO_FILE_DEINTERLACE(player, on);
      ORVA_SET_FILE_POSITION_EX(player, on, ORVA_POSITION_FRAMES);
      ASSERT_TRUE(player.AwaitFrames(on + 1));
    }
    // First the full comb of 200 - 40 = 160 without the filter, then no difference at all with it.
    EXPECT_EQ(contrasts.All(), (std::vector{160, 0})) << file;
    ORVA_DESTROY_FILE(player);
  }
}

TEST_F(PlayerView, A3dPlayerDeliversAndSavesBothEyes) {
  // The right half shows the frame that comes 25 later.
  const std::string halves =
      "-an -filter_complex \"[0:v]split[a][b];[b]trim=start=1,setpts=PTS-STARTPTS[c];[a][c]hstack=shortest=1\" "
      "-c:v libx264 ";
  // Here the H.264 stream itself says that the halves lie side by side. The second file has that
  // note in its container instead, and the player must understand both.
  const std::string byEncoder = NumberedClip{halves + "-x264opts frame-packing=3"}.Write(directory.File("stereo.mp4"));
  const std::string byContainer = // as cameras and phones do
      NumberedClip{halves + "-metadata:s:v stereo_mode=left_right"}.Write(directory.File("stereo.mkv"));
  struct Case {
    std::string path;
    int width, rightNumber;
  };
  // Frame 4 is sought. Its right half shows 4 + 25 = 29, while the plain clip has no halves and
  // gives both eyes frame 4.
  for (const Case& c : {Case{byEncoder, 256, 29}, Case{byContainer, 256, 29}, Case{path, 128, 4}}) {
    Player player;
    uint32_t is3d = 0;
    ASSERT_EQ(ORVA_OPEN_3D_FILE_EX(c.path.c_str(), &player.handle, &is3d, 0, nullptr, &player.width, &player.height,
                                   nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0,
                                   0, 0, 0, 0, 0, nullptr, 0),
              0u);
    EXPECT_EQ(is3d, 1u);
    // Takes the place of the usual callback and stores the eye as the stream, so that Numbers can
    // list each eye by itself. The call without a frame is noted as -1.
    ORVA_REGISTER_VIDEO_DECODER_3D_FILE_CALLBACK(
        player,
        [](void*, uint32_t eye, double time, uint8_t* frame, uint32_t length, void* user) {
          Player& own = *static_cast<Player*>(user);
          own.frames.Add(
              {frame ? ReadNumber(ReadFrame(ORVA_COLOR_YV12, int(own.width), int(own.height), {frame, length})) : -1,
               time, eye});
          return 0u;
        },
        &player);
    ASSERT_EQ(ORVA_SNAPSHOT_FILE_JPG(player, directory.File("pair.png").c_str(), 90, 1, 0), 0u);
    ORVA_SET_FILE_POSITION_EX(player, 4, ORVA_POSITION_FRAMES);
    ASSERT_TRUE(player.AwaitFrames(2));
    ORVA_SET_FILE_POSITION_EX(player, 4, ORVA_POSITION_FRAMES); // once it is here, the first pair has been saved
    ASSERT_TRUE(player.AwaitFrames(4));
    ORVA_DESTROY_FILE(player);
    // Two seeks to the same frame give it twice, and the destroy adds the final call for each eye.
    EXPECT_EQ(player.Numbers(0, 0), (std::vector{4, 4, -1}));
    EXPECT_EQ(player.Numbers(0, 1), (std::vector{c.rightNumber, c.rightNumber, -1}));
    // One request saves two files. The library puts the eye behind the name and writes the
    // extension in capitals.
    EXPECT_EQ(ReadNumber(ImageOf("pair_L.PNG")), 4);
    EXPECT_EQ(ReadNumber(ImageOf("pair_R.PNG")), c.rightNumber);
  }
}

// In the first case the callback itself takes it, and in the other one another thread does meanwhile.
TEST_F(PlayerView, ASnapshotOfA3dFileShowsBothEyesOfOneFrame) {
  for (const bool isInCallback : {true, false}) {
    struct Host {
      Player player;
      std::function<void()> snap;
      std::atomic<bool> isBetweenEyes = false;
    } host;
    Player& player = host.player;
    uint32_t is3d = 0;
    ASSERT_EQ(ORVA_OPEN_3D_FILE(path.c_str(), &player.handle, &is3d, 0, nullptr, nullptr, nullptr, nullptr, nullptr,
                                nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0, 0, 0, 0, 0, 0, 0),
              0u);
    const std::string name = isInCallback ? "inside" : "beside";
    host.snap = [&] { EXPECT_EQ(ORVA_SNAPSHOT_FILE_BMP(player, directory.File(name + ".bmp").c_str(), 0, 0), 0u); };
    ORVA_REGISTER_VIDEO_DECODER_3D_FILE_CALLBACK(
        player,
        [](void*, uint32_t eye, double time, uint8_t*, uint32_t, void* user) {
          Host& own = *static_cast<Host*>(user);
          // Lets through one left eye, the first at 0.2 s or later. The exchange comes last in the
          // condition, so earlier frames don't use up the flag.
          if (eye != 0 || time < 0.2 || own.isBetweenEyes.exchange(true)) return 0u;
          if (own.snap) own.snap();
          // Holds the playback between the two eyes, long enough for the other thread's snapshot
          // to fall into that gap.
          std::this_thread::sleep_for(std::chrono::milliseconds(200));
          return 0u;
        },
        &host);
    // In the second case the function is taken out of the host before playback starts. The
    // callback then finds nothing to call, and the test's thread takes the snapshot itself.
    const auto beside = isInCallback ? nullptr : std::exchange(host.snap, nullptr);
    ORVA_PLAY_FILE(player);
    ASSERT_TRUE(WaitUntil([&] { return host.isBetweenEyes.load(); }));
    if (beside) beside();
    // The clip isn't stereo, so both eyes show the same number as long as they belong to the same
    // frame.
    EXPECT_EQ(ReadNumber(ImageOf(name + "_L.BMP")), ReadNumber(ImageOf(name + "_R.BMP"))) << name;
  }
}

TEST_F(PlayerView, APaused3dPlayerChangesItsLayoutAtOnce) {
  const VirtualDisplay display(400, 300);
  constexpr int Width = 130; // one that has no even halves
  const std::string path = NumberedClip{H264WithBFrames, 5, Width}.Write(directory.File("odd halves.mp4"));
  const TestWindow window(0, 0, Width, 96);
  Player player;
  uint32_t is3d = 0;
  ASSERT_EQ(
      ORVA_OPEN_3D_FILE(path.c_str(), &player.handle, &is3d, 0, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                        nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, window.Handle(), 1, 0, 0, 0, 0, 0),
      0u);
  ASSERT_EQ(ORVA_SET_VIDEO_3D_FILE_DISPLAY_MODE(player, ORVA_STEREO_SIDE_BY_SIDE, 0), 0u);
  ORVA_SET_FILE_POSITION_EX(player, 4, ORVA_POSITION_FRAMES);
  const auto shows = [&](double x, const Color& color) {
    return WaitUntil([&] { return IsNear(window.Screenshot().AtShare(x, 0.9), color, 30); });
  };
  // Side by side, the window's left half ends with the right bar of one eye, and its right half
  // begins with the left bar of the other.
  ASSERT_TRUE(shows(0.45, BarColors[2]) && shows(0.55, BarColors[0])) << "both eyes have the same frame";
  // With an odd half width of 65, the very last column must still be covered.
  EXPECT_TRUE(shows(0.999, BarColors[2]));
  // No new frame arrives after this call, so the player must draw the shown pair again. With
  // alternating rows, each eye has the full width, and the three bars appear once across the
  // window.
  ASSERT_EQ(ORVA_SET_VIDEO_3D_FILE_DISPLAY_MODE(player, ORVA_STEREO_ALTERNATE_ROWS, 0), 0u);
  EXPECT_TRUE(shows(0.9, BarColors[2]) && shows(0.1, BarColors[0]) && shows(0.5, BarColors[1]));
}

TEST_F(PlayerView, TheFileTellsWhetherItIs3dOrHdr) {
  const std::string plain = NumberedClip{.options = H264WithBFrames, .frames = 5}.Write(directory.File("plain.ts"));
  const std::string hdr =
      NumberedClip{.options = H264WithBFrames + "-vf setparams=color_trc=smpte2084 -f mp4", .frames = 5}.Write(
          directory.File("hdr.MP4"));
  // Neither answer can be 2, so a value that wasn't written would be noticed.
  uint32_t isHdr = 2, is3d = 2;
  Player player;
  ASSERT_EQ(ORVA_OPEN_3D_FILE(plain.c_str(), &player.handle, &is3d, 0, nullptr, nullptr, nullptr, nullptr, nullptr,
                              nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0, 0, 0, 0, 0, 0, 0),
            0u);
  EXPECT_EQ(is3d, 0u);
  // The temporary Player lives until the end of the statement, which is long enough for the query.
  ORVA_GET_FILE_INFO_EX(Player(hdr), &isHdr, &is3d);
  EXPECT_EQ(std::pair(isHdr, is3d), std::pair(1u, 0u));
  ORVA_GET_FILE_INFO_EX(Player(path), &isHdr, nullptr);
  EXPECT_EQ(isHdr, 0u);
}

TEST_F(PlayerView, TheSoundCardPlaysAtTheVolumeUnlessTheCallbackSilencesIt) {
  struct Case {
    int32_t volume;
    uint32_t callbackResult;
    double amplitude;
  };
  // Full volume leaves the tone's amplitude at 0.5, and 84 brings it down to about half of that. A
  // callback result of 4 silences the card, while 2 doesn't.
  for (const Case& c : {Case{100, 2, 0.5}, Case{84, 0, 0.24}, Case{100, 4, 0}}) {
    VirtualAudio audio;
    audio.AddCard("card", "Card");
    Player player(path, 1);
    player.audioResult = c.callbackResult;
    ORVA_SET_AUDIO_FILE_SOUND_RENDERER(player, 1);
    ORVA_SET_AUDIO_FILE_VOLUME(player, c.volume);
    ORVA_PLAY_FILE(player);
    // The samples of both channels alternate, so this waits for 9600 of each, or 0.2 s at 48000
    // Hz.
    ASSERT_TRUE(WaitUntil([&] { return audio.Played("card").size() > 2 * 9600; }));
    uint32_t number = 0;
    // Changing the sound card is ignored during playback, and the same call takes effect below
    // once the end is reached.
    ORVA_SET_AUDIO_FILE_SOUND_RENDERER(player, 0);
    ORVA_GET_AUDIO_FILE_SOUND_RENDERER(player, &number);
    EXPECT_EQ(number, 1u) << "not while it plays";
    std::vector<int16_t> left;
    const std::vector<int16_t> played = audio.Played("card");
    // Takes every second sample, which is the left channel, and skips the first 0.1 s so that the
    // start of the output doesn't disturb the measurement.
    for (size_t i = 4800; i < 9600; ++i) left.push_back(played[2 * i]);
    EXPECT_NEAR(AmplitudeAt(left, 48000, NumberedClip::ToneHertz), c.amplitude, 0.02);
    ASSERT_TRUE(player.AwaitEnd());
    ORVA_SET_AUDIO_FILE_SOUND_RENDERER(player, 0);
    ORVA_GET_AUDIO_FILE_SOUND_RENDERER(player, &number);
    EXPECT_EQ(number, 0u);
  }
}

TEST_F(PlayerView, ASoundServerThatHangsHoldsUpNeitherThePlayerNorItsDestroy) {
  {
    VirtualAudio audio;
    audio.AddHangingCard("default");
    // Declared after the audio server, so it is destroyed first, while the server still hangs. The
    // destroy must return all the same.
    Player player(path, 1);
    ORVA_PLAY_FILE(player);
    EXPECT_TRUE(player.AwaitFrames(10) && WaitUntil([&] { return player.AudioSeconds() > 0.2; }));
  }
  // The thread that talks to the server may outlast the player, but it has to end some time after
  // the server is gone.
  EXPECT_TRUE(WaitUntil([] { return NamedThreadCount("orva-speaker") == 0; }));
}

TEST_F(PlayerView, WithoutAThreadForItsOutputsAFileStillPlaysForTheHost) {
  const VirtualDisplay display(64, 64);
  const TestWindow window(0, 0, 64, 64);
  VirtualAudio audio;
  audio.AddCard("default", "Card");
  Player player(path, 1, window.Handle());
  // Nothing goes to the sound card at first, so its output isn't needed until the volume is raised
  // below.
  ORVA_SET_AUDIO_FILE_VOLUME(player, ORVA_VOLUME_OFF);
  ORVA_PLAY_FILE(player);
  // Makes sure that playback is running before threads become unavailable, so the limit hits only
  // what is started later.
  ASSERT_TRUE(player.AwaitFrames(2) && WaitUntil([&] { return player.AudioSeconds() > 0; }));
  const double before = player.AudioSeconds();
  const NoThreads limit;
  ORVA_SET_AUDIO_FILE_VOLUME(player, 100);
  // The card's output can't get its thread now, and still the host must receive another 0.3 s of
  // sound.
  EXPECT_TRUE(WaitUntil([&] { return player.AudioSeconds() > before + 0.3; }));
}

} // namespace
} // namespace orva::test
