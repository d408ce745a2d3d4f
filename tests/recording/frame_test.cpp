// This tests what becomes of a fed frame: conversion, crop, scaling, flips, stereo, overlays, snapshots and the window.
#include "include/orva/overlay.h"
#include "tests/recording/host.h"
#include "tests/support/child_process.h"
#include "tests/support/virtual_display.h"

namespace orva::test {
namespace {

constexpr uint32_t P210 = ORVA_FOURCC('P', '2', '1', '0'), Y416 = ORVA_FOURCC('Y', '4', '1', '6');
// The conversion test takes these both as source and as target: 12 * 12 pairs with 14 cases each
// make 2016 frames. A new entry is thus tested against all the others.
constexpr uint32_t colorSpaces[] = {ORVA_COLOR_RGB24,
                                    ORVA_COLOR_BGR24,
                                    ORVA_COLOR_RGBA32,
                                    ORVA_COLOR_BGRA32,
                                    ORVA_COLOR_YUY2,
                                    ORVA_COLOR_YV12,
                                    ORVA_COLOR_I420,
                                    ORVA_COLOR_NV12,
                                    ORVA_COLOR_YV24,
                                    ORVA_COLOR_P010,
                                    P210,
                                    Y416};

// Frames are drawn as rows of letters, one for each of equal cells.
using Drawing = std::vector<std::string>;
// The grey is the mean of white and black, 230 / 2 = 115, which is what thin lines of both must
// become when they are scaled down. A letter that isn't listed makes at() throw.
const std::map<char, Color> palette = {{'R', {200, 40, 40}},   {'G', {40, 200, 40}},   {'B', {40, 40, 200}},
                                       {'W', {230, 230, 230}}, {'-', {115, 115, 115}}, {'.', {0, 0, 0}}};

std::vector<uint8_t> Paint(uint32_t colorSpace, int width, int height, const Drawing& drawing) {
  const auto colorAt = [&](int x, int y) {
    // Integer division finds the cell of a pixel: with two columns in a width of 64, x = 31 gives
    // 31 * 2 / 64 = 0 and x = 32 gives 1.
    return palette.at(drawing[y * drawing.size() / height][x * drawing[0].size() / width]);
  };
  return PaintFrame(colorSpace, width, height, colorAt, true);
}

// Looks at the middle of each cell, and at the very corners of the frame.
testing::AssertionResult Shows(const RgbFrame& frame, const Drawing& drawing) {
  if (frame.pixels.empty()) return testing::AssertionFailure() << "no frame";
  const int rows = int(drawing.size()), columns = int(drawing[0].size());
  // The corners reveal a picture that is shifted a little or has a thin border, which the middles
  // of the cells would miss.
  std::vector<std::pair<int, int>> places = {{0, 0}, {frame.width - 1, frame.height - 1}};
  for (int cell = 0; cell < rows * columns; ++cell)
    places.emplace_back((cell % columns + 0.5) * frame.width / columns, (cell / columns + 0.5) * frame.height / rows);
  for (const auto& [x, y] : places) {
    const char letter = drawing[y * rows / frame.height][x * columns / frame.width];
    const Color found = frame.At(x, y);
    if (!IsNear(found, palette.at(letter), 30))
      return testing::AssertionFailure() << "no " << letter << " at " << x << "," << y << " but " << found.red << " "
                                         << found.green << " " << found.blue;
  }
  return testing::AssertionSuccess();
}

// The preview callback turns the bytes it gets into shown, which a test with a direct preview can
// compare with a drawing as soon as the feed returns. The recorder is the last member and so the
// first to be destroyed, before the frame that its callback writes to.
class Frames : public testing::Test {
 protected:
  explicit Frames(uint32_t number = 7) : recorder(number) {
    recorder.On(ORVA_REGISTER_VIDEO_DISPLAY_SHARE_RECORD_CALLBACK, [this](double, uint8_t* data, uint32_t length) {
      const Formats& formats = recorder.formats;
      // The preview of an I420 recording is read as YV12, which has the two chroma planes the
      // other way round; the wrong order would turn red into blue.
      const uint32_t colorSpace = formats.colorSpace == ORVA_COLOR_I420 ? ORVA_COLOR_YV12 : formats.colorSpace;
      if (data) shown = ReadFrame(colorSpace, formats.width, formats.height, {data, length}, true);
    });
  }
  // A negative width mirrors the frame and a negative height turns it upside down. The crop is
  // left, top, width and height in pixels of the fed frame, and four zeros leave it whole.
  uint32_t Feed(uint32_t colorSpace, int width, int height, const std::vector<uint8_t>& frame,
                std::array<uint32_t, 4> crop = {}, uint32_t scaleMode = ORVA_SCALE_STRETCH) {
    return ORVA_SET_VIDEO_SHARE_RECORD_UNCOMPRESSION_BUFFER_EX(recorder.number, colorSpace, width, height, frame.data(),
                                                               LengthOf(frame), crop[0], crop[1], crop[2], crop[3],
                                                               scaleMode, 0, 0);
  }

  TemporaryDirectory directory;
  const std::string path = directory.File("record.mp4");
  RgbFrame shown;
  Recorder recorder;
};

TEST_F(Frames, EveryColorSpaceIsCroppedScaledAndTurnedIntoEveryOther) {
  // Each letter becomes one column of pixels. Halved, W..W gives the pairs W. and .W, each with a
  // mean of 115, while a scaler that just took every second column would show white and black by
  // turns.
  const auto thinLines = [](size_t width, const char* pattern = "W..W") {
    std::string lines;
    while (lines.size() < width) lines += pattern;
    return lines;
  };
  const struct {
    const char* what;
    int width, height;
    Drawing fed, expected;
    // The cropped case has cells of 32 x 16, so {33, 16, 63, 32} takes columns 33 to 95 and rows
    // 16 to 47: the four cells at the lower right, from an odd column, where formats with halved
    // chroma have no sample of their own.
    std::array<uint32_t, 4> crop = {};
    // The target has 64 x 32. A fit makes 32 x 32 out of 48 x 48, with 16 black columns at each
    // side, hence .RG. in four columns of 16. A fill makes it 64 x 64 and cuts off 16 rows above
    // and below, which leaves R and G.
    uint32_t scaleMode = ORVA_SCALE_STRETCH;
  } cases[] = {
      {"as it is", 64, 32, {"RG", "BW"}, {"RG", "BW"}},
      {"larger", 44, 22, {"RG", "BW"}, {"RG", "BW"}},
      {"smaller", 98, 60, {"RG", "BW"}, {"RG", "BW"}},
      {"a third smaller", 96, 48, {"--" + thinLines(92, "W.") + "--"}, {"--", "--"}},
      {"half as large", 128, 64, {thinLines(128)}, {"--", "--"}},
      {"a third as large", 192, 96, {thinLines(192)}, {"--", "--"}},
      {"upside down", 64, -32, {"RG", "BW"}, {"BW", "RG"}},
      {"mirrored", -64, 32, {"RG", "BW"}, {"GR", "WB"}},
      {"both, and scaled", -80, -48, {"RG", "BW"}, {"WB", "GR"}},
      {"cropped at an odd place", 96, 48, {"RRR", "RGB", "RWG"}, {"GB", "WG"}, {33, 16, 63, 32}},
      {"borders at the sides", 48, 48, {"RG", "BW"}, {".RG.", ".BW."}, {}, ORVA_SCALE_FIT},
      {"borders above and below", 96, -24, {"RG", "BW"}, {"..", "BW", "RG", ".."}, {}, ORVA_SCALE_FIT},
      {"sides cut off", 128, 32, {"WRGB"}, {"RG"}, {}, ORVA_SCALE_FILL},
      {"top and bottom cut off", 48, 48, {"W", "R", "G", "B"}, {"R", "G"}, {}, ORVA_SCALE_FILL},
  };
  for (const uint32_t target : colorSpaces) {
    recorder.Set({.colorSpace = target, .width = 64, .height = 32});
    ASSERT_EQ(recorder.Start("", DirectPreview), 0u);
    for (const uint32_t source : colorSpaces)
      for (const auto& [what, width, height, fed, expected, crop, scaleMode] : cases) {
        // Without this, a feed that shows nothing would be judged by the frame of the case before.
        shown = {};
        // A drawing says how the frame lies in memory, so it is painted with positive sizes; the
        // signs go to the call alone.
        ASSERT_EQ(Feed(source, width, height, Paint(source, std::abs(width), std::abs(height), fed), crop, scaleMode),
                  0u);
        EXPECT_TRUE(Shows(shown, expected)) << what << std::hex << " from " << source << " to " << target;
      }
    recorder.Stop();
  }
}

TEST_F(Frames, PaddedRowsReachTheFileUprightOnEveryPath) {
  for (const uint32_t colorSpace : colorSpaces)
    for (const uint32_t flags : {Direct, Direct | ORVA_RECORD_DISPLAY, Threaded}) {
      recorder.Set({.colorSpace = colorSpace, .width = 64, .height = 32});
      ASSERT_EQ(recorder.Start(path, flags), 0u);
      // The call is told a width of 64 but gets rows of 96, whose last third is black padding.
      // Just the length gives that away: with RGB24, 96 * 3 * 32 = 9216 bytes in 32 rows make 288
      // a row and not 192. With the wrong stride the picture would be sheared.
      ASSERT_EQ(Feed(colorSpace, 64, 32, Paint(colorSpace, 96, 32, {"RG.", "BW."})), 0u);
      recorder.Stop();
      EXPECT_TRUE(Shows(ReadMediaFile(path).video.at(0).first, {"RG", "BW"})) << std::hex << colorSpace << " " << flags;
    }
}

// The chroma rows then have more than half the stride of the luma.
TEST_F(Frames, EachPlaneMayBePaddedOnItsOwn) {
  constexpr int Width = 44, Height = 32;
  for (const uint32_t colorSpace : {ORVA_COLOR_I420, ORVA_COLOR_YV12})
    for (const int alignment : {4, 16}) {
      const std::vector<uint8_t> packed = Paint(colorSpace, Width, Height, {"RG", "BW"});
      std::vector<uint8_t> padded;
      for (auto row = packed.begin(); row != packed.end();) {
        // The first 44 * 32 = 1408 bytes are luma, in rows of 44; the two chroma planes follow in
        // rows of 22.
        const int width = row - packed.begin() < Width * Height ? Width : Width / 2;
        padded.insert(padded.end(), row, row + width);
        // The outer remainder adds nothing to a row that fits already. With an alignment of 4, a
        // luma row stays at 44 and a chroma row grows from 22 to 24; with 16 they become 48 and
        // 32.
        padded.resize(padded.size() + size_t((alignment - width % alignment) % alignment));
        row += width;
      }
      recorder.Set({.colorSpace = colorSpace, .width = Width, .height = Height});
      ASSERT_EQ(recorder.Start("", DirectPreview), 0u);
      ASSERT_EQ(Feed(colorSpace, Width, Height, padded), 0u);
      EXPECT_TRUE(Shows(shown, {"RG", "BW"})) << std::hex << colorSpace << " " << alignment;
      // The crop begins in the middle of the rows, at chroma column 11, so a wrong stride or start
      // of a plane would show in its color.
      ASSERT_EQ(Feed(colorSpace, Width, Height, padded, {22, 0, 22, 16}), 0u);
      EXPECT_TRUE(Shows(shown, {"G"})) << std::hex << colorSpace << " " << alignment;
      recorder.Stop();
    }
}

TEST_F(Frames, RgbKeepsItsColorsInAnHdRecording) {
  recorder.Set({.width = 1280, .height = 720});
  ASSERT_EQ(recorder.Start(path), 0u);
  Feed(ORVA_COLOR_BGR24, 64, 32, Paint(ORVA_COLOR_BGR24, 64, 32, {"G"}));
  recorder.Stop();
  // Green that is encoded by BT.601 and decoded by BT.709 comes out near 175 instead of 200. The
  // 30 that Shows allows would let this pass; the 6 here doesn't.
  EXPECT_TRUE(IsNear(ReadMediaFile(path).video.at(0).first.At(600, 300), palette.at('G'), 6));
}

TEST_F(Frames, StereoPairsAreTakenApartAndShownTogether) {
  const struct {
    uint32_t fedLayout;
    Drawing fed; // as it lies in memory
    // A negative height turns the whole buffer upside down, and the eyes are taken from the
    // result. With top and bottom, R over G becomes G over R, so the left eye is G; with alternate
    // rows, R G R G becomes G R G R, so the right eye is R.
    int32_t height;
    uint32_t shownLayout, swapEyes;
    Drawing expected;
  } cases[] = {{ORVA_STEREO_SIDE_BY_SIDE, {"RB"}, 4, ORVA_STEREO_TOP_AND_BOTTOM, 0, {"R", "B"}},
               {ORVA_STEREO_TOP_AND_BOTTOM, {"G", "W"}, 4, ORVA_STEREO_SIDE_BY_SIDE, 1, {"WG"}},
               {ORVA_STEREO_ALTERNATE_ROWS, {"R", "G", "R", "G"}, 4, ORVA_STEREO_RIGHT_ONLY, 0, {"G"}},
               {ORVA_STEREO_SIDE_BY_SIDE, {"BW"}, 4, ORVA_STEREO_ALTERNATE_ROWS, 0, {"B", "W", "B", "W"}},
               {ORVA_STEREO_SIDE_BY_SIDE, {"RB", "GW"}, -4, ORVA_STEREO_LEFT_ONLY, 0, {"G", "R"}},
               {ORVA_STEREO_TOP_AND_BOTTOM, {"R", "G"}, -4, ORVA_STEREO_LEFT_ONLY, 0, {"G"}},
               {ORVA_STEREO_ALTERNATE_ROWS, {"R", "G", "R", "G"}, -4, ORVA_STEREO_RIGHT_ONLY, 0, {"R"}}};
  recorder.Set({.colorSpace = ORVA_COLOR_YUY2,
                .width = 32,
                .height = 4,
                .video = ORVA_VIDEO_H264_3D,
                .vendor = ORVA_ENCODER_INTEL});
  for (const uint32_t flags : {DirectPreview, uint32_t(ORVA_RECORD_DISPLAY)})
    for (const auto& [fedLayout, fed, height, shownLayout, swapEyes, expected] : cases) {
      const auto frame = Paint(ORVA_COLOR_YUY2, 32, 4, fed);
      shown = {};
      ASSERT_EQ(recorder.Start("", flags), 0u);
      ORVA_SET_VIDEO_3D_SHARE_RECORD_L_UNCOMPRESSION_BUFFER(recorder.number, ORVA_COLOR_YUY2, 32, 4, frame.data(),
                                                            LengthOf(frame));
      ORVA_SET_VIDEO_3D_SHARE_RECORD_UNCOMPRESSION_BUFFER(recorder.number, shownLayout, swapEyes, 0, 0);
      EXPECT_TRUE(shown.pixels.empty()) << "one eye is no pair";
      ASSERT_EQ(ORVA_SET_VIDEO_3D_SHARE_RECORD_STEREO_UNCOMPRESSION_BUFFER(recorder.number, ORVA_COLOR_YUY2, 32, height,
                                                                           frame.data(), LengthOf(frame), fedLayout),
                0u);
      ORVA_SET_VIDEO_3D_SHARE_RECORD_UNCOMPRESSION_BUFFER(recorder.number, shownLayout, swapEyes, 0, 0);
      recorder.Stop();
      EXPECT_TRUE(Shows(shown, expected)) << fedLayout << " shown as " << shownLayout;
    }
}

TEST_F(Frames, StereoPairsAreRecordedSideBySideAndSaySo) {
  recorder.Set({.colorSpace = ORVA_COLOR_YV12,
                .width = 128,
                .height = 64,
                .video = ORVA_VIDEO_H264_3D,
                .vendor = ORVA_ENCODER_INTEL});
  const auto left = Paint(ORVA_COLOR_YV12, 128, 64, {"RG"}), right = Paint(ORVA_COLOR_YV12, 128, 64, {"BW"});
  for (const uint32_t flags : {Direct, Threaded}) {
    const std::string path = directory.File("stereo" + std::to_string(flags) + ".mp4");
    ASSERT_EQ(recorder.Start(path, flags | ORVA_RECORD_VIDEO_ONLY), 0u);
    for (int number = 0; number < 5; ++number) {
      ORVA_SET_VIDEO_3D_SHARE_RECORD_L_UNCOMPRESSION_BUFFER(recorder.number, ORVA_COLOR_YV12, 128, 64, left.data(),
                                                            LengthOf(left));
      ORVA_SET_VIDEO_3D_SHARE_RECORD_R_UNCOMPRESSION_BUFFER(recorder.number, ORVA_COLOR_YV12, 128, 64, right.data(),
                                                            LengthOf(right));
      // How the preview shows the pair is no matter of the file's.
      ASSERT_EQ(ORVA_SET_VIDEO_3D_SHARE_RECORD_UNCOMPRESSION_BUFFER(recorder.number, ORVA_STEREO_TOP_AND_BOTTOM, 1, 0,
                                                                    recorder.TimeOf(number)),
                0u);
    }
    recorder.Stop();
    const MediaFile file = ReadMediaFile(path);
    ASSERT_TRUE(Plays(file, 1, 0));
    // The count is checked for the direct recording alone; the threaded one just has to play and
    // show the pair.
    EXPECT_TRUE(flags != Direct || file.video[0].frames.size() == 5) << "one frame for each pair";
    // Each eye is squeezed into half of the frame's width: RG of the left one comes first, then BW
    // of the right one.
    EXPECT_TRUE(Shows(file.video[0].first, {"RGBW"}));
    // The picture can't tell that it is meant as a pair, so ffprobe is asked for the stereo mode
    // that the frames themselves carry.
    ChildProcess ffprobe("ffprobe -v error -show_entries frame_tags=stereo_mode " + path);
    ffprobe.Wait();
    EXPECT_NE(ffprobe.Output().find("stereo_mode=left_right"), std::string::npos) << ffprobe.Output();
  }
}

// Overlays outlive a stop, so they get a recorder that no other test uses.
class Overlaid : public Frames {
 protected:
  Overlaid() : Frames(40) {}
};

TEST_F(Overlaid, OverlaysOfTheLastStageStayOutOfTheFileAndAllOutOfTheHostsBuffer) {
  // Puts a patch of 32 x 16 into the upper half of a frame of 64 x 32, so it covers one of the
  // four cells of the drawings below. Stage 1 is expected in the preview and in the file, stage 2
  // in the preview alone.
  const auto put = [&](uint32_t object, int x, const char* color, uint32_t stage) {
    constexpr uint32_t Opaque = 255, NoKey = 0xFFFFFFFF;
    const auto patch = Paint(ORVA_COLOR_YV12, 32, 16, {color});
    return ORVA_SET_OSD_SHARE_RECORD_BUFFER(recorder.number, object, x, 0, 32, 16, ORVA_COLOR_YV12, patch.data(), 32,
                                            16, 32, Opaque, NoKey, 0, 0, 0, 0, nullptr, stage, 0);
  };
  std::atomic<int> encoded = 0;
  recorder.On(ORVA_REGISTER_VIDEO_SHARE_RECORD_CALLBACK, [&](auto...) { ++encoded; });
  for (const uint32_t colorSpace : {ORVA_COLOR_YV12, ORVA_COLOR_RGB24})
    for (const uint32_t pace : {Direct, Threaded | ORVA_RECORD_VIDEO_TIMER}) {
      SCOPED_TRACE(testing::Message() << std::hex << colorSpace << " " << pace);
      encoded = 0;
      recorder.Set({.colorSpace = colorSpace, .width = 64, .height = 32});
      ASSERT_EQ(recorder.Start(path, pace | ORVA_RECORD_DISPLAY), 0u);
      ASSERT_EQ(put(0, 0, "R", 1) | put(1, 32, "B", 2), 0u);
      const auto frame = Paint(colorSpace, 64, 32, {"G"}), untouched = frame;
      Feed(colorSpace, 64, 32, frame);
      ASSERT_TRUE(WaitUntil([&] { return pace == Direct || encoded > 2; })); // the timer takes the frame again
      recorder.Stop();
      EXPECT_EQ(frame, untouched);
      EXPECT_TRUE(Shows(shown, {"RB", "GG"}));
      // The last frame is read because the timer encodes the one fed frame repeatedly, and what
      // was drawn for the preview must not turn up in a later repetition.
      EXPECT_TRUE(Shows(ReadMediaFile(path).video.at(0).last, {"RG", "GG"}));
    }
}

TEST_F(Frames, Snapshots) {
  const uint32_t number = recorder.number;
  const auto file = [&](const char* name) { return directory.File(name); };
  std::vector<std::string> done;
  std::map<std::string, std::vector<uint8_t>> streamed;
  recorder.On(ORVA_REGISTER_SHARE_RECORD_SNAPSHOT_DONE_CALLBACK, [&](const char* name) { done.push_back(name); });
  recorder.On(ORVA_REGISTER_SHARE_RECORD_SNAPSHOT_STREAM_CALLBACK,
              [&](const char* name, uint8_t* bytes, uint32_t length) {
                streamed[name] = {bytes, bytes + length};
              });
  recorder.Set({.colorSpace = ORVA_COLOR_RGB24});
  EXPECT_EQ(ORVA_SNAPSHOT_SHARE_RECORD_BMP(number, "a.bmp", 0, 0), ORVA_STATUS_NOT_USABLE);
  ASSERT_EQ(recorder.Start("", DirectPreview), 0u);
  EXPECT_EQ(ORVA_SNAPSHOT_SHARE_RECORD_JPG(number, "a.gif", 80, 0, 0), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(ORVA_SNAPSHOT_SHARE_RECORD_JPG(number, "a.jpg", 101, 0, 0), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(ORVA_SNAPSHOT_SHARE_RECORD_BMP(number, nullptr, 0, 0), ORVA_STATUS_INVALID_ARGUMENT);

  // No frame has been fed, so this order runs out after its limit. It must leave neither a file
  // nor a report: the four expected below are those of part, wide, first and second.
  EXPECT_EQ(ORVA_SNAPSHOT_SHARE_RECORD_BMP(number, file("late.bmp").c_str(), 0, 10), ORVA_STATUS_TIMED_OUT);
  ORVA_SNAPSHOT_SHARE_RECORD_BMP_EX(number, file("part.bmp").c_str(), 0, 32, 32, 16, 400, 300, 0, 0);
  ORVA_SNAPSHOT_SHARE_RECORD_BMP_EX(number, file("wide.bmp").c_str(), 0, 0, 0, 0, 32768, 64, 0, 0);
  // The 1 asks for one snapshot a frame, so this order and the next have to take frames 1 and 2 in
  // turn instead of sharing the first.
  ORVA_SNAPSHOT_SHARE_RECORD_JPG(number, file("first.jpg").c_str(), 90, 1, 0);
  ORVA_SNAPSHOT_SHARE_RECORD_JPG(number, file("second.png").c_str(), 90, 1, 0);
  recorder.FeedFrame(1);
  recorder.FeedFrame(2);
  recorder.Stop();

  const auto read = [&](const char* name) { return ReadMediaFile(file(name)).video.at(0).first; };
  EXPECT_FALSE(std::filesystem::exists(file("late.bmp")));
  EXPECT_EQ(ReadNumber(read("first.jpg")), 1);
  EXPECT_EQ(ReadNumber(read("second.png")), 2);
  EXPECT_EQ(read("part.bmp").width, 400);
  EXPECT_TRUE(Shows(read("part.bmp"), {"R"}));
  ASSERT_EQ(done.size(), 4u);
  for (const std::string& name : done) EXPECT_EQ(streamed[name], ReadFile(name)) << name;
}

TEST_F(Frames, AFrameThatACallbackHoldsServesNoSnapshotOfTheNextRecording) {
  // Both recordings may show a frame at once.
  recorder.On(ORVA_REGISTER_VIDEO_DISPLAY_SHARE_RECORD_CALLBACK, [](double, uint8_t*, uint32_t) {});
  std::atomic<bool> isHeld = false, mayGoOn = false;
  recorder.On(ORVA_REGISTER_VIDEO_DECODER_SHARE_RECORD_CALLBACK, [&](double, uint8_t*, uint32_t) {
    isHeld = true;
    EXPECT_TRUE(WaitUntil([&] { return mayGoOn.load(); }));
    return 0u;
  });
  ASSERT_EQ(recorder.Start(directory.File("first.mp4"), Threaded | ORVA_RECORD_DISPLAY), 0u);
  recorder.FeedFrame(1);
  ASSERT_TRUE(WaitUntil([&] { return isHeld.load(); }));
  // A stop that waited would wait for the very callback that is held, while the test needs the
  // first recording to be still busy when the second starts.
  ORVA_STOP_SHARE_RECORD(recorder.number, 1, 0);
  ASSERT_EQ(recorder.Start(directory.File("second.mp4"), Threaded | ORVA_RECORD_DISPLAY), 0u);
  const std::string still = directory.File("second.bmp");
  // Ordered while frame 1 is still held, so that this frame comes free with an order open. The
  // order belongs to the second recording and has to be met by frame 2.
  ASSERT_EQ(ORVA_SNAPSHOT_SHARE_RECORD_BMP(recorder.number, still.c_str(), 0, 0), 0u);
  mayGoOn = true;
  recorder.FeedFrame(2);
  ASSERT_TRUE(WaitUntil([&] { return std::filesystem::exists(still); }));
  recorder.Stop();
  EXPECT_EQ(ReadNumber(ReadMediaFile(still).video.at(0).first), 2);
}

TEST_F(Frames, AStopThatWaitsDoesSoForALongSeriesOfSnapshots) {
  constexpr int Count = 9;
  std::atomic<int> reported = 0;
  ASSERT_EQ(recorder.Start("", DirectPreview), 0u);
  recorder.OrderSlowSnapshots(Count, directory, reported);
  for (int number = 0; number < Count; ++number) recorder.FeedFrame(number);
  recorder.Stop();
  // Compared right after the stop, without a wait of its own, so the stop must have waited for all
  // nine reports.
  EXPECT_EQ(reported, Count);
}

// To encode one takes as long as many frames, and so may its callback.
TEST_F(Frames, ASnapshotHoldsUpNoRecording) {
  std::atomic<int> fed = 0;
  std::atomic<bool> wasInTime = false;
  // The callback doesn't return until 20 frames are fed. If the feeding waited for the snapshot,
  // the two would block each other until WaitUntil gives up, and wasInTime would stay false.
  recorder.On(ORVA_REGISTER_SHARE_RECORD_SNAPSHOT_DONE_CALLBACK,
              [&](const char*) { wasInTime = WaitUntil([&] { return fed == 20; }); });
  ASSERT_EQ(recorder.Start(path, Direct | ORVA_RECORD_DISPLAY), 0u);
  ASSERT_EQ(ORVA_SNAPSHOT_SHARE_RECORD_JPG(recorder.number, directory.File("a.png").c_str(), 90, 0, 0), 0u);
  for (int number = 0; number < 20; ++number) {
    recorder.Feed(number, 1);
    ++fed;
  }
  recorder.Stop();
  EXPECT_TRUE(wasInTime);
  EXPECT_EQ(ReadMediaFile(path).video.at(0).Numbers(), Counting(0, 20));
}

TEST_F(Frames, TheWindowShowsThePreviewAtEverySize) {
  VirtualDisplay display(400, 300);
  ASSERT_TRUE(display.IsRunning());
  TestWindow window(0, 0, 128, 64);
  int frameNumber = 0;
  for (const uint32_t colorSpace : {ORVA_COLOR_YUY2, ORVA_COLOR_RGB24, ORVA_COLOR_I420}) {
    // Each round has a frame number of its own, so a picture left over from the round before isn't
    // taken for the new one.
    const auto showsImage = [&] {
      const RgbFrame screenshot = window.Screenshot();
      return ReadNumber(screenshot) == frameNumber && HasBars(screenshot);
    };
    recorder.Set({.colorSpace = colorSpace, .window = window.Handle()});
    ASSERT_EQ(recorder.Start("", DirectPreview | ORVA_RECORD_VIDEO_ONLY), 0u);
    recorder.FeedFrame(++frameNumber);
    EXPECT_TRUE(WaitUntil(showsImage));
    // No frame is fed after the change of size, so the last one has to be drawn anew. The widths
    // are 192, 256 and 320, which fit into the 400 of the display.
    window.Resize(128 + 64 * frameNumber, 200);
    EXPECT_TRUE(WaitUntil(showsImage));
    uint32_t hue = 0;
    ORVA_SET_VIDEO_SHARE_RECORD_HUE(recorder.number, 77);
    ORVA_GET_VIDEO_SHARE_RECORD_HUE(recorder.number, &hue);
    EXPECT_EQ(hue, 77u);
    recorder.Stop();
  }
  // Without a window there is nothing to set, and nothing to read.
  recorder.Set({});
  ASSERT_EQ(recorder.Start("", DirectPreview | ORVA_RECORD_VIDEO_ONLY), 0u);
  // Both calls return zero without a window, so the status can't tell whether a hue was read. This
  // value shows that nothing was written.
  uint32_t untouched = 12345;
  EXPECT_EQ(ORVA_SET_VIDEO_SHARE_RECORD_HUE(recorder.number, 77), 0u);
  EXPECT_EQ(ORVA_GET_VIDEO_SHARE_RECORD_HUE(recorder.number, &untouched), 0u);
  EXPECT_EQ(untouched, 12345u);
  recorder.Stop();
  recorder.Set({.colorSpace = ORVA_FOURCC('N', 'O', 'N', 'E'), .window = window.Handle()});
  EXPECT_EQ(recorder.Start("", DirectPreview), ORVA_STATUS_END);
}

} // namespace
} // namespace orva::test
