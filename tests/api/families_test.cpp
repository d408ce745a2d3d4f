// Several kinds of object have these exports in common. Each module tests what a family does; here every kind of object
// must pass its arguments on to it.
#include "include/orva.h"
#include "tests/broadcast/server/host.h"
#include "tests/support/numbered_clip.h"

namespace orva::test {
namespace {

using Owned = std::unique_ptr<void, uint32_t (*)(void*)>;

// Returns a caller of exports that puts the handle in front, and the session or stream where the kind has one.
template <class... Address>
auto CallerOf(Address... address) {
  // The address is copied into the lambda, so the caller may outlive this function.
  // CallerOf(handle, 1) called with an export and 5 runs export(handle, 1, 5). Arguments are taken
  // by value, which turns string literals into the pointers that the exports expect.
  return [=](auto function, auto... arguments) { return function(address..., arguments...); };
}

// The order must match the parameters of ExpectOverlaysInSnapshot after call, from text to
// snapshot. All of those are auto, so their names give no protection against a wrong order.
#define OVERLAY_EXPORTS(KIND)                                                                                    \
  ORVA_SET_OSD_##KIND##_TEXT, ORVA_SET_OSD_##KIND##_TEXT_W, ORVA_SET_OSD_##KIND##_TEXT_EX,                       \
      ORVA_SET_OSD_##KIND##_TEXT_EX_W, ORVA_SET_OSD_##KIND##_PICTURE, ORVA_SET_OSD_##KIND##_BUFFER_EX,           \
      ORVA_MOVE_OSD_##KIND##_OBJECT, ORVA_GET_OSD_##KIND##_TEXT_BOUNDARY, ORVA_GET_OSD_##KIND##_TEXT_BOUNDARY_W, \
      ORVA_SNAPSHOT_##KIND##_BMP_EX

// Each overlay fills one cell in the middle two rows of a 4 x 4 grid, and a snapshot of these rows shows them.
constexpr int CellWidth = Width / 4, CellHeight = Height / 4;
// Seven colours for eight cells; the last cell stays free and is not checked. Entry 4 must equal
// the 0xF01482 of the logo, which is 240, 20, 130.
constexpr Color CellColors[] = {{240, 130, 20}, {20, 130, 240}, {130, 20, 240}, {240, 240, 20},
                                {240, 20, 130}, {20, 240, 240}, {130, 130, 130}};
// Cell 5 lies in column 1 of the second of the two rows, so Left gives CellWidth and Top gives 2 *
// CellHeight.
constexpr int Left(int cell) { return cell % 4 * CellWidth; }
constexpr int Top(int cell) { return (1 + cell / 4) * CellHeight; }
// Cell 0 with 240, 130, 20 gives 0xFFF08214.
constexpr uint32_t Opaque(int cell) {
  return 0xFF000000 | uint32_t(CellColors[cell].red << 16 | CellColors[cell].green << 8 | CellColors[cell].blue);
}

testing::AssertionResult ShowsAllCells(const MediaFile& image) {
  // The snapshot covers the full width and two rows of cells and is asked for at half size, hence
  // Width / 2 by one CellHeight.
  if (image.video.size() != 1 || SizeOf(image.video[0]) != std::pair<int, int>(Width / 2, CellHeight))
    return testing::AssertionFailure() << "no image of the size that was asked for";
  for (int cell = 0; cell < std::ssize(CellColors); ++cell) {
    // Cell 5 is read at 0.425 of the width and 0.8 of the height. At 0.7 of a cell the point would
    // fall on column 22 of the uncropped 32 of the buffer overlay, which is black, so a lost crop
    // shows.
    const Color seen = image.video[0].first.AtShare((cell % 4 + 0.7) / 4, (cell / 4 + 0.6) / 2);
    if (!IsNear(seen, CellColors[cell], 25)) return testing::AssertionFailure() << "cell " << cell;
  }
  return testing::AssertionSuccess();
}

// Frames must be flowing when this is called.
void ExpectOverlaysInSnapshot(auto call, auto text, auto wideText, auto outlinedText, auto wideOutlinedText, auto image,
                              auto buffer, auto move, auto measure, auto measureWide, auto snapshot) {
  constexpr uint32_t Black = 0xFF000000, Stage = ORVA_OSD_STAGE_EARLY, W = CellWidth, H = CellHeight;
  const TemporaryDirectory directory;
  const std::string logo = directory.File("logo.png"), shot = directory.File("shot.bmp");
  ASSERT_EQ(ChildProcess("ffmpeg -v error -f lavfi -i color=0xF01482:s=8x8 -frames 1 " + logo).Wait(), 0);
  // The left 16 columns have the colour of cell 5, the right 16 are black. The overlay below crops
  // to 16 x 8, so only the left half may appear.
  const auto halves = PaintFrame(ORVA_COLOR_BGR24, 32, 8, [](int x, int) {
    return x < 16 ? CellColors[5] : Color{0, 0, 0};
  });

  // The text is a single dot, so the cell shows mostly the background, whose colour is the one
  // that ShowsAllCells looks for.
  EXPECT_EQ(call(text, 0, Left(0), Top(0), W, H, ".", "", 0, 6, Black, Opaque(0), 255, 0, 0, Stage, 0), 0u);
  EXPECT_EQ(call(wideText, 1, Left(1), Top(1), W, H, u".", u"", 0, 6, Black, Opaque(1), 255, 0, 0, Stage, 0), 0u);
  EXPECT_EQ(
      call(outlinedText, 2, Left(2), Top(2), W, H, ".", "", 0, 6, Black, Opaque(2), Black, 1, 255, 0, 0, 0, Stage, 0),
      0u);
  EXPECT_EQ(call(wideOutlinedText, 3, Left(3), Top(3), W, H, u".", u"", 0, 6, Black, Opaque(3), Black, 1, 255, 0, 0, 0,
                 Stage, 0),
            0u);
  EXPECT_EQ(call(image, 4, Left(4), Top(4), W, H, logo.c_str(), 255, Stage, 0), 0u);
  EXPECT_EQ(call(buffer, 5, Left(5), Top(5), W, H, ORVA_COLOR_BGR24, halves.data(), 32, 8, 0, /*crop*/ 0, 0, 16, 8, 0,
                 0, 255, ORVA_KEY_NONE, 0, 0, 0, 0, nullptr, Stage, 0),
            0u);
  // Put into cell 0 first and then moved to cell 6: if the move did nothing, cell 6 would lack its
  // colour.
  EXPECT_EQ(call(text, 6, Left(0), Top(0), W, H, ".", "", 0, 6, Black, Opaque(6), 255, 0, 0, Stage, 0), 0u);
  EXPECT_EQ(call(move, 6, Left(6), Top(6), Stage, 0), 0u);

  std::pair<uint32_t, uint32_t> size, wideSize;
  EXPECT_EQ(call(measure, 7, "Größenmaß", "", 0, 20, &size.first, &size.second), 0u);
  // The word has 9 characters but 12 bytes in UTF-8, so the two sizes agree only if the narrow
  // export decodes its text.
  EXPECT_EQ(call(measureWide, 7, u"Größenmaß", u"", 0, 20, &wideSize.first, &wideSize.second), 0u);
  EXPECT_GT(size.first, 2 * size.second);
  EXPECT_EQ(size, wideSize);

  // A frame that was under way has not all of them yet.
  testing::AssertionResult result = testing::AssertionFailure();
  const bool isSeen = WaitUntil([&] {
    // A failed snapshot counts as not yet and is tried again; result keeps the finding of the last
    // image for the message below.
    if (call(snapshot, shot.c_str(), 0, H, Width, 2 * H, Width / 2, H, 0, LongestWait)) return false;
    return bool(result = ShowsAllCells(ReadMediaFile(shot)));
  });
  EXPECT_TRUE(isSeen) << result.message();
}

// The many values that the export reports are of no interest, so they share two variables. Callers
// declare the directory before the file, which closes the file before its directory goes.
Owned OpenClip(const TemporaryDirectory& directory) {
  const NumberedClip clip = {.options = "-c:v libx264 -preset ultrafast -c:a aac", .width = Width, .height = Height};
  void* file = nullptr;
  uint32_t number;
  double real;
  EXPECT_EQ(
      ORVA_OPEN_FILE(clip.Write(directory.File("clip.mp4")).c_str(), &file, ORVA_ENCODER_SOFTWARE, &number, &number,
                     &number, &real, &number, &number, &number, &number, &real, &number, &number, &number, 0, 0, 0, 0),
      0u);
  return {file, ORVA_DESTROY_FILE};
}

// Starts the server itself, so a test must not do it before. The server has to be declared ahead
// of the returned client, to be still there when the client is destroyed.
Owned Watch(Server& server) {
  EXPECT_EQ(server.Start(), 0u);
  server.FeedLive();
  void* client = nullptr;
  EXPECT_EQ(ORVA_CREATE_BROADCAST_CLIENT_EX(0, server.Expand("rtsp://127.0.0.1:PORT/0").c_str(), &client,
                                            ORVA_ENCODER_SOFTWARE, "", 0, 0, 0),
            0u);
  EXPECT_EQ(ORVA_START_BROADCAST_CLIENT(client, ORVA_RTSP_TCP, 0, 0), 0u);
  return {client, ORVA_DESTROY_BROADCAST_CLIENT};
}

TEST(OverlayFamily, Session) {
  Server server(Server::Rtsp);
  server.Configure(1, {.flags = Lossless | ORVA_BROADCAST_FLAG_DISPLAY});
  ASSERT_EQ(server.Start(), 0u);
  server.FeedLive(1);
  ExpectOverlaysInSnapshot(CallerOf(server.handle, 1), OVERLAY_EXPORTS(BROADCAST_SERVER));
}

TEST(OverlayFamily, Client) {
  Server server(Server::Rtsp);
  const Owned client = Watch(server);
  ExpectOverlaysInSnapshot(CallerOf(client.get(), 0), OVERLAY_EXPORTS(BROADCAST_CLIENT));
}

TEST(OverlayFamily, Player) {
  const TemporaryDirectory directory;
  const Owned file = OpenClip(directory);
  // The two statuses are joined with |, so the sum is 0 only if both calls succeeded. Endless
  // playback keeps frames coming for as long as the snapshot is awaited.
  ASSERT_EQ(ORVA_SET_FILE_PLAYBACK_PROPERTY(file.get(), ORVA_LOOP_ENDLESSLY) | ORVA_PLAY_FILE(file.get()), 0u);
  ExpectOverlaysInSnapshot(CallerOf(file.get()), OVERLAY_EXPORTS(FILE));
}

TEST(OverlayFamily, VirtualCamera) {
  void* camera = nullptr;
  ASSERT_EQ(ORVA_CREATE_VIRTUAL_CAMERA(29, &camera), 0u);
  const Owned owner(camera, ORVA_DESTROY_VIRTUAL_CAMERA);
  ASSERT_EQ(ORVA_SET_VIDEO_VIRTUAL_CAMERA_PROPERTY(camera, Yv12, Width, Height, Rate), 0u);
  ASSERT_EQ(ORVA_START_VIRTUAL_CAMERA(camera), 0u);
  // Declared after the owner, so the thread is stopped and joined before the camera that it feeds
  // is destroyed.
  const std::jthread feeder([camera](std::stop_token stop) {
    for (; !stop.stop_requested(); std::this_thread::sleep_for(std::chrono::milliseconds(20))) {
      const auto frame = NumberedFrame(Yv12, Width, Height, 0);
      ORVA_SET_VIDEO_VIRTUAL_CAMERA_UNCOMPRESSION_BUFFER(camera, Yv12, Width, Height, frame.data(),
                                                         uint32_t(frame.size()), 0);
    }
  });
  ExpectOverlaysInSnapshot(CallerOf(camera), OVERLAY_EXPORTS(VIRTUAL_CAMERA));
}

// All are set before any is read, so that a pair of exports that reaches another setting shows.
template <class Caller>
class Settings {
 public:
  explicit Settings(Caller call) : call(call) {}
  // The readings run here, at the end of the test, so the object behind the handle must be
  // declared before the Settings and live longer.
  ~Settings() {
    for (const auto& read : readings) read();
  }

  // The types of the values also fix the types of the pointers for the getter, so each must be
  // exactly that of the export: 11u for uint32_t, 55 for int, 1.5 for double.
  template <class... Values>
  void Set(const char* name, auto set, auto get, Values... values) {
    EXPECT_EQ(call(set, values...), 0u) << name;
    // Captures copies, since the reading runs long after Set has returned.
    readings.push_back([=, this] {
      std::tuple<Values...> read;
      EXPECT_EQ(std::apply([&](auto&... value) { return call(get, &value...); }, read), 0u) << name;
      EXPECT_EQ(read, std::tuple(values...)) << name;
    });
  }

 private:
  const Caller call;
  std::vector<std::function<void()>> readings;
};
// Expands to three arguments of Set: the name for messages, the setter and the getter.
#define SETTING(NAME) #NAME, ORVA_SET_##NAME, ORVA_GET_##NAME

// Brightness, contrast, hue and saturation get different numbers, so a getter that reaches its
// neighbour's value fails.
#define SET_VIEW(settings, KIND)                                                         \
  settings.Set(SETTING(VIDEO_##KIND##_BRIGHTNESS), 11u);                                 \
  settings.Set(SETTING(VIDEO_##KIND##_CONTRAST), 22u);                                   \
  settings.Set(SETTING(VIDEO_##KIND##_HUE), 33u);                                        \
  settings.Set(SETTING(VIDEO_##KIND##_SATURATION), 44u);                                 \
  settings.Set(SETTING(VIDEO_##KIND##_MIRROR), 0u, 1u);                                  \
  settings.Set(SETTING(VIDEO_##KIND##_REGION_DISPLAY), 2u, 4u, 60u, 40u);                \
  settings.Set(SETTING(VIDEO_##KIND##_ASPECT_RATIO), uint32_t(ORVA_ASPECT_RATIO(4, 3))); \
  settings.Set(SETTING(VIDEO_##KIND##_DEINTERLACE), 1u);                                 \
  settings.Set(SETTING(VIDEO_##KIND##_DEINTERLACE_TYPE), 2u);                            \
  settings.Set(SETTING(AUDIO_##KIND##_VOLUME), 55)

TEST(SettingsFamily, Player) {
  const TemporaryDirectory directory;
  const Owned file = OpenClip(directory);
  Settings settings(CallerOf(file.get()));
  SET_VIEW(settings, FILE);
  settings.Set(SETTING(VIDEO_3D_FILE_DISPLAY_MODE), 2u, 1u);
  settings.Set(SETTING(FILE_PLAYBACK_SPEED), 1.5);
}

TEST(SettingsFamily, Client) {
  Server server(Server::Rtsp);
  const Owned client = Watch(server);
  // The client may not accept settings right after its start, so one is repeated until it
  // succeeds. The hue of 1 is replaced by 33 afterwards.
  ASSERT_TRUE(WaitUntil([&] { return ORVA_SET_VIDEO_BROADCAST_CLIENT_HUE(client.get(), 0, 1) == 0; }));
  Settings settings(CallerOf(client.get(), 0));
  SET_VIEW(settings, BROADCAST_CLIENT);
}

TEST(SettingsFamily, Device) {
  Card card;
  card.Run();
  // CallerOf copies what it is given; the cast makes that the handle and not the Card itself.
  Settings settings(CallerOf(static_cast<void*>(card)));
  settings.Set(SETTING(VIDEO_BRIGHTNESS), 11u);
  settings.Set(SETTING(VIDEO_CONTRAST), 22u);
  settings.Set(SETTING(VIDEO_HUE), 33u);
  settings.Set(SETTING(VIDEO_SATURATION), 44u);
  settings.Set(SETTING(VIDEO_SHARPNESS), 55u);
  settings.Set(SETTING(VIDEO_MIRROR), 0u, 1u);
  settings.Set(SETTING(VIDEO_REGION_DISPLAY), 2u, 4u, 60u, 40u);
  settings.Set(SETTING(VIDEO_DEINTERLACE_TYPE), 2u);
  settings.Set(SETTING(AUDIO_NOISE_REMOVAL), 1u);
}

// Neither the server nor the recorder is started, so these settings must be kept before anything
// runs. Session 1 and recorder 9 get different values for the same properties.
TEST(SettingsFamily, AudioOfSessionsAndRecorders) {
  constexpr uint32_t Mp3 = ORVA_AUDIO_MP3;
  const Server server(Server::Rtsp);
  Settings session(CallerOf(server.handle, 1));
  session.Set(SETTING(AUDIO_BROADCAST_SERVER_PROPERTY_EX), 0u, Mp3, 1u, 16u, 44100u, 96000u);
  session.Set(SETTING(AUDIO_BROADCAST_SERVER_NOISE_REMOVAL), 1u);
  session.Set(SETTING(AUDIO_BROADCAST_SERVER_SOUND_RENDERER), 3u);
  Settings recorder(CallerOf(9));
  recorder.Set(SETTING(AUDIO_SHARE_RECORD_PROPERTY_EX), 0u, Mp3, 2u, 16u, 32000u, 64000u);
  recorder.Set(SETTING(AUDIO_SHARE_RECORD_NOISE_REMOVAL), 1u);
  recorder.Set(SETTING(AUDIO_SHARE_RECORD_SOUND_RENDERER), 2u);
}

} // namespace
} // namespace orva::test
