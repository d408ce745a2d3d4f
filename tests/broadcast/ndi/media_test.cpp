// This tests what crosses from an NDI server to a client: frames, audio, side data, properties and PTZ commands.
#include "include/orva/overlay.h"
#include "tests/broadcast/ndi/host.h"
#include "tests/support/playing.h"
#include "tests/support/temporary_directory.h"
#include "tests/support/virtual_display.h"

#include <atomic>

namespace orva::test::ndi {
namespace {

// Sends frames, sound, side data, properties and camera commands from a Server to a Client in one
// process and compares both ends. Raw video has to arrive byte for byte, so it is checked with
// noise. Compressed video changes its bytes, so numbered frames tell which pictures came through
// and from where. Most tests configure and start the server, connect the client, feed one piece at
// a time and then look at a copy of what was received. The later ones cover the control path,
// whose callbacks run against state that the test owns, and the settings that a server must
// refuse.
constexpr uint32_t LongWait = 60000;

// A numbered frame is painted just for its size, so the byte count of each layout need not be
// worked out here. Noise then reveals swapped rows, channels or lost low bits, which flat colors
// could hide.
Bytes NoiseFrame(const Video& video, uint32_t seed) { return Noise(video.Numbered(0).size(), seed); }

TEST_F(Ndi, RawFramesOfEveryColorSpaceArriveUnchanged) {
  // The first is a full HD picture of 8 bytes a pixel, 16588800 bytes in all. The second has odd
  // sides and rows of 67 * 3 = 201 bytes, so padding to a multiple of 4 would show.
  std::vector<Video> videos = {{ORVA_COLOR_Y416, 1920, 1080}, {ORVA_COLOR_RGB24, 67, 17}};
  for (const uint32_t flags : {Lossless, Threaded, Threaded | ORVA_BROADCAST_FLAG_DISPLAY})
    for (const uint32_t colorSpace :
         {ORVA_COLOR_RGB24, ORVA_COLOR_BGR24, ORVA_COLOR_RGBA32, ORVA_COLOR_BGRA32, ORVA_COLOR_YUY2, ORVA_COLOR_UYVY,
          ORVA_COLOR_YV12, ORVA_COLOR_I420, ORVA_COLOR_NV12, ORVA_COLOR_YV24, ORVA_COLOR_Y800, ORVA_COLOR_P010,
          ORVA_COLOR_P210, ORVA_COLOR_Y416})
      videos.push_back({colorSpace, 130, 50, flags});
  for (const Video& video : videos) {
    SCOPED_TRACE(testing::Message() << std::hex << video.colorSpace << ", flags " << video.flags);
    Server server({}, video);
    ASSERT_EQ(server.Start(), 0u);
    Client client;
    ASSERT_TRUE(client.Connect());
    const Bytes first = NoiseFrame(video, 1);
    const std::vector<Bytes> fed = {first, Noise(first.size(), 2)};
    // Frames go one by one, since the flags without the feeding thread could otherwise let one be
    // dropped.
    for (const Bytes& frame : fed) ASSERT_TRUE(Pass(server, client, frame));
    const Received seen = client.Seen();
    // Raw video is not encoded, so packets and frames are the same bytes. The comparison is inside
    // EXPECT_TRUE so that a failure does not print megabytes.
    EXPECT_TRUE(seen.packets == fed);
    EXPECT_TRUE(seen.frames == fed);
    // There must be just one report. Its video format is 0 for raw pictures, and its audio members
    // are 0 because no audio was set.
    EXPECT_EQ(seen.formats, (std::vector<Format>{{0, video.width, video.height, Rate}}));
  }
}

TEST_F(Ndi, AudioIsUnchangedAndInTimeAndSideDataFollowsItsFrame) {
  for (const auto& [channels, bits] : {std::pair(2u, 16u), {1u, 8u}, {6u, 24u}, {8u, 32u}}) {
    Server server({}, {});
    server.SetAudio(channels, bits);
    ASSERT_EQ(server.Start(), 0u);
    Client client;
    ASSERT_TRUE(client.Connect());
    Bytes pcm;
    for (uint32_t number = 0; number < 4; ++number) {
      // The third frame carries the side data. The other frames pass an empty text, which must not
      // produce any metadata.
      ASSERT_TRUE(Pass(server, client, Video().Numbered(number), Server::TimeOf(number), number == 2 ? "tally" : ""));
      // The sound of one frame: 1600 samples * 2 channels * 16 bits / 8 = 6400 bytes, and 28800
      // for 6 channels of 24 bits. Multiplying before the division keeps it exact.
      const Bytes block = Noise(SampleRate / Rate * channels * bits / 8, number);
      ASSERT_EQ(server.FeedAudio(block, Server::TimeOf(number)), 0u);
      pcm.insert(pcm.end(), block.begin(), block.end());
      // Waiting for the sound of this frame before the next is fed keeps the blocks in order and
      // loses none.
      ASSERT_TRUE(client.Gets(&Received::pcm, pcm.size()));
    }
    const Received seen = client.Seen();
    EXPECT_EQ(seen.formats, (std::vector<Format>{{0, 128, 96, Rate, ORVA_AUDIO_PCM, channels, bits, SampleRate}}));
    EXPECT_TRUE(seen.pcm == pcm) << bits;
    // Only distances are compared, because the client may count from another origin. From frame 0
    // to frame 3 it is 3 / 30 = 0.1 seconds.
    EXPECT_NEAR(seen.frameTimes[3] - seen.frameTimes[0], 3.0 / Rate, 0.001);
    EXPECT_NEAR(seen.audioTimes[0], seen.frameTimes[0], 0.001);
    // Three packets, numbers 0 to 2, came before the text, so it follows the frame it was fed
    // with.
    EXPECT_EQ(seen.metadata, (decltype(seen.metadata){{3, "tally"}}));
  }
}

TEST_F(Ndi, AClientPicksOneTrackOfASenderWithoutVideo) {
  Server server({}, {.flags = ORVA_BROADCAST_FLAG_NETWORK | ORVA_BROADCAST_FLAG_AUDIO_ONLY});
  server.SetAudio(1, 16, /*tracks=*/2);
  ASSERT_EQ(server.Start(), 0u);
  Client client;
  ASSERT_TRUE(client.Connect());
  // The client counts tracks from 1 and the feeding call from 0, so 2 here is track 1 in the loop
  // below.
  ASSERT_EQ(ORVA_SET_BROADCAST_CLIENT_OUTPUT_STREAMS(client, 0, ORVA_CLIENT_NO_ID, 2, 0, 0, 0), 0u);
  for (const uint32_t track : {0, 1}) {
    Bytes block = Noise(960, track);
    // A sample of one channel has 2 bytes. Of the 961 bytes fed, 960 whole ones may arrive.
    block.push_back(0); // half a sample too much
    ASSERT_EQ(ORVA_SET_AUDIO_MX_BROADCAST_SERVER_COMPRESSION_BUFFER(server, 0, track, block.data(), 961, 1), 0u);
  }
  ASSERT_TRUE(client.Gets(&Received::pcm, 960));
  // Track 0 is fed first, with other noise, so its bytes would stand in front if the choice had no
  // effect.
  EXPECT_TRUE(client.Seen().pcm == Noise(960, 1));
}

TEST_F(Ndi, RawFramesAreShownSnappedAndRecordedTheRightWayUp) {
  const VirtualDisplay display(320, 240);
  const TemporaryDirectory directory;
  // One RGB and one YUV layout, as RGB pictures are often stored bottom row first and YUV ones are
  // not.
  for (const uint32_t colorSpace : {ORVA_COLOR_RGB24, ORVA_COLOR_YUY2}) {
    // A new window for each layout, so that the picture of the round before cannot pass for this
    // one.
    TestWindow window(0, 0, 128, 96);
    const Video video = {colorSpace};
    Server server({}, video);
    ASSERT_EQ(server.Start(), 0u);
    Client client(Raw, "camera", nullptr, 0, window.Handle());
    const Bytes written = video.Numbered(77);
    // Paints number 77 over each frame in the client's own buffer. This separates the outputs: the
    // window and the snapshot must show 77, the recording the numbers that were sent.
    client.onFrame = [&](uint8_t* frame) { std::ranges::copy(written, frame); };
    ASSERT_TRUE(client.Connect());
    const auto record = [&](const std::string& name) {
      return ORVA_START_BROADCAST_CLIENT_RECORD(client, 0, name.c_str(), 0, 0, 0, 0, 0, 0, nullptr);
    };
    const std::string file = directory.File("raw.avi"), image = directory.File("raw.bmp");
    // The ending picks the container, and mp4 is refused for raw video. The client must still be
    // able to record to another file afterwards.
    EXPECT_EQ(record(directory.File("raw.mp4")), ORVA_STATUS_FAILED);
    ASSERT_EQ(record(file), 0u);
    // Ordered before any frame is fed and with no wait, so the call returns first and the image is
    // written later. That is why it is polled for below.
    ASSERT_EQ(ORVA_SNAPSHOT_BROADCAST_CLIENT_BMP(client, 0, image.c_str(), 0, 0), 0u);
    for (uint32_t number = 0; number < 5; ++number)
      ASSERT_TRUE(Pass(server, client, video.Numbered(number), Server::TimeOf(number)));
    // The file is read right after this, so the stop has to wait until it is finished.
    ASSERT_EQ(ORVA_STOP_BROADCAST_CLIENT_RECORD(client, 0, 0, LongWait), 0u);

    const MediaFile recorded = ReadMediaFile(file);
    ASSERT_TRUE(Plays(recorded, 1, 0));
    // Numbers 0 to 4 prove that the recording holds what was sent and starts with the first frame.
    EXPECT_EQ(recorded.video[0].Numbers(), Counting(0, 5));
    EXPECT_TRUE(HasBars(recorded.video[0].last));
    ASSERT_TRUE(WaitUntil([&] { return !ReadMediaFile(image).video.empty(); }));
    const RgbFrame snapshot = ReadMediaFile(image).video.at(0).first;
    EXPECT_TRUE(HasBars(snapshot) && ReadNumber(snapshot) == 77);
    EXPECT_TRUE(WaitUntil([&] { return HasBars(window.Screenshot()) && ReadNumber(window.Screenshot()) == 77; }));
  }
}

TEST_F(Ndi, AClientDeinterlacesAndOverlaysRawFramesInTheirOwnLayout) {
  for (const uint32_t colorSpace : {ORVA_COLOR_RGB24, ORVA_COLOR_RGBA32, ORVA_COLOR_UYVY, ORVA_COLOR_I420,
                                    ORVA_COLOR_NV12, ORVA_COLOR_P010, ORVA_COLOR_Y416}) {
    SCOPED_TRACE(testing::Message() << std::hex << colorSpace);
    constexpr Color Red = BarColors[0], Green = BarColors[1];
    Server server({}, {colorSpace});
    ASSERT_EQ(server.Start(), 0u);
    Client client;
    ASSERT_TRUE(client.Connect());
    // The patch is always BGR24, so the client has to convert it to the layout of each frame.
    const Bytes patch = PaintFrame(ORVA_COLOR_BGR24, 16, 16, [&](int, int) { return Red; });
    ASSERT_EQ(ORVA_SET_OSD_BROADCAST_CLIENT_BUFFER(client, 0, 0, 0, 0, 16, 16, ORVA_COLOR_BGR24, patch.data(), 16, 16,
                                                   0, 255, ORVA_KEY_NONE, 0, 0, 0, 0, nullptr, 0, 0),
              0u);
    ASSERT_EQ(ORVA_SET_VIDEO_BROADCAST_CLIENT_DEINTERLACE(client, 0, 1), 0u);
    // An evenly green frame looks the same after deinterlacing, so any other color comes from the
    // overlay or from a damaged layout.
    ASSERT_TRUE(Pass(server, client, PaintFrame(colorSpace, 128, 96, [&](int, int) { return Green; })));
    // The frame is read in the layout that was sent, so a client that converted it for the overlay
    // would fail here.
    const RgbFrame seen = ReadFrame(colorSpace, 128, 96, client.Seen().frames[0], /*rgbTopFirst=*/true);
    EXPECT_TRUE(IsNear(seen.At(8, 8), Red, 30));
    // Row 88 is row 8 counted from the bottom. If the patch were drawn upside down, the red would
    // be here.
    EXPECT_TRUE(IsNear(seen.At(8, 88), Green, 30));
  }
}

// Reads the frames as YV12, so it suits only clients that hand out that layout. Of the video just
// the size is used.
std::vector<int> NumbersOf(const Received& seen, const Video& video) {
  std::vector<int> numbers;
  for (const Bytes& frame : seen.frames)
    numbers.push_back(ReadNumber(ReadFrame(ORVA_COLOR_YV12, int(video.width), int(video.height), frame)));
  return numbers;
}

TEST_F(Ndi, CompressedVideoOfEveryCodecBeginsAtTheLastKeyFrame) {
  for (const uint32_t format : {ORVA_VIDEO_H264, ORVA_VIDEO_H265, ORVA_VIDEO_MPEG2, ORVA_VIDEO_AV1}) {
    SCOPED_TRACE(format);
    const Video video = {.format = format};
    Server server({Hx}, video);
    ASSERT_EQ(server.Start(), 0u);
    uint32_t number = 0;
    // The number lives outside the lambda, so a second call goes on where the first one ended.
    const auto feedUntil = [&](uint32_t end) {
      for (; number < end; ++number)
        server.Feed(video.Numbered(number), Server::TimeOf(number), number == 2 * Gop ? "tally" : "");
    };
    // Numbers 0 to 14 go out before anyone listens, with key frames at 0 and 10. The server has to
    // keep what follows the last key frame, so that a late client can begin at 10.
    feedUntil(Gop + Gop / 2);
    Client client(Hx, "camera", nullptr, /*flag=*/1); // there is no second session, so it gets the first
    ASSERT_TRUE(client.Connect());
    feedUntil(3 * Gop);
    // Eleven frames are numbers 10 to 20, enough to include the one with side data. More may have
    // come by then, so the check below uses the real count.
    ASSERT_TRUE(client.Gets(&Received::frames, Gop + 1));
    const Received seen = client.Seen();
    EXPECT_EQ(seen.formats, (std::vector<Format>{{format, 128, 96, Rate}}));
    EXPECT_EQ(NumbersOf(seen, video), Counting(Gop, int(seen.frames.size())));
    // Number 20 is the eleventh packet this client gets, which makes the count before the text Gop
    // + 1.
    EXPECT_EQ(seen.metadata, (decltype(seen.metadata){{Gop + 1, "tally"}}));
  }
}

TEST_F(Ndi, TheSecondSessionHasItsOwnVideoAndTheAudioOfTheFirst) {
  const Video large = {.width = 256, .height = 192}, small;
  Server server({.kind = Hx, .flag = 1}, large);
  server.SetVideo(1, small);
  server.SetAudio(1, 16);
  ASSERT_EQ(server.Start(), 0u);
  const Bytes pcm = Noise(960, 1);
  // Sound is fed to the first session only, and both clients receive it from there.
  EXPECT_EQ(server.FeedAudio(pcm, 0, /*session=*/1), ORVA_STATUS_INVALID_ARGUMENT);
  Client first(Hx), second(Hx, "camera", nullptr, /*flag=*/1);
  const auto begin = std::chrono::steady_clock::now();
  ASSERT_EQ(server.Feed(large.Numbered(1)), 0u);
  ASSERT_TRUE(first.Connect());
  std::this_thread::sleep_for(std::chrono::seconds(1)); // the sessions begin at different times
  ASSERT_EQ(server.Feed(small.Numbered(2), 0, "", /*session=*/1), 0u);
  ASSERT_TRUE(second.Connect());
  ASSERT_EQ(server.FeedAudio(pcm), 0u);
  // Taken after the sound is fed, so it covers the pause and all delays on a slow machine.
  const std::chrono::duration<double> elapsed = std::chrono::steady_clock::now() - begin;
  for (const Client* client : {&first, &second})
    ASSERT_TRUE(client->Gets(&Received::frames, 1) && client->Gets(&Received::pcm, pcm.size()));
  EXPECT_EQ(NumbersOf(first.Seen(), large), std::vector{1});
  EXPECT_EQ(NumbersOf(second.Seen(), small), std::vector{2});
  EXPECT_TRUE(second.Seen().pcm == pcm);
  // If each session kept its own origin, the pause would lie between the two as well.
  EXPECT_LT(second.Seen().audioTimes[0] - second.Seen().frameTimes[0], elapsed.count() - 0.9);

  // Starts at 9, which is no session, so a callback that does not run cannot pass for a right
  // answer.
  std::atomic<uint32_t> askedSession = 9;
  const auto onSet = [](void*, uint32_t session, const char*, const char*, void* user) {
    *static_cast<std::atomic<uint32_t>*>(user) = session;
  };
  ORVA_REGISTER_BROADCAST_SERVER_SET_CUSTOM_PROPERTY_CALLBACK(server, onSet, &askedSession);
  EXPECT_EQ(ORVA_SET_BROADCAST_CLIENT_CUSTOM_PROPERTY(second, "a", "b"), 0u);
  // Read without waiting, so the property call must not return before the callback of the server
  // has run.
  EXPECT_EQ(askedSession, 1u);

  uint32_t mode, quality, bitRate, gop;
  // Changes one value of the second session and keeps the other three. The 30 given here reads
  // back as 3.
  EXPECT_EQ(ORVA_SET_VIDEO_BROADCAST_SERVER_DYNAMIC_PROPERTY_EX(server, 1, ORVA_KEEP, ORVA_KEEP, ORVA_KEEP, 30), 0u);
  EXPECT_EQ(ORVA_GET_VIDEO_BROADCAST_SERVER_DYNAMIC_PROPERTY_EX(server, 1, &mode, &quality, &bitRate, &gop), 0u);
  EXPECT_EQ(gop, 3u);
}

TEST_F(Ndi, PropertiesAndPtzReachTheHostAlsoFromInsideACallback) {
  // Shared by callbacks and the test body, hence the lock. It is declared before the server and so
  // outlives it, as the server holds its address.
  struct Camera {
    std::mutex lock;
    std::string value;
    std::vector<double> ptz;
  } camera;
  const auto onSet = [](void*, uint32_t, const char* name, const char* value, void* user) {
    const std::lock_guard guard(static_cast<Camera*>(user)->lock);
    // The name has a colon and a blank, and the value below has a line break. Text that is sent as
    // lines of names and values could be split at any of these.
    if (name == std::string("a: b")) static_cast<Camera*>(user)->value = value;
  };
  const auto onGet = [](void*, uint32_t, const char* name, char* reply, void* user) {
    const std::lock_guard guard(static_cast<Camera*>(user)->lock);
    // Copies the characters without an ending zero, so it counts on a reply buffer that is filled
    // with zeros.
    if (name == std::string("a: b")) std::ranges::copy(static_cast<Camera*>(user)->value, reply);
  };
  const auto onPtz = [](void*, uint32_t, uint32_t command, double pan, double tilt, double zoom, void* user) {
    const std::lock_guard guard(static_cast<Camera*>(user)->lock);
    static_cast<Camera*>(user)->ptz = {double(command), pan, tilt, zoom};
  };
  Server server({}, {});
  ORVA_REGISTER_BROADCAST_SERVER_SET_CUSTOM_PROPERTY_CALLBACK(server, onSet, &camera);
  ORVA_REGISTER_BROADCAST_SERVER_GET_CUSTOM_PROPERTY_CALLBACK(server, onGet, &camera);
  ORVA_REGISTER_BROADCAST_SERVER_PTZ_COMMAND_CALLBACK(server, onPtz, &camera);
  ASSERT_EQ(server.Start(), 0u);
  Client client;
  // Calls the client from within its own packet callback, which would hang if the client held a
  // lock there.
  client.onPacket = [&] { EXPECT_EQ(ORVA_SET_BROADCAST_CLIENT_PTZ_COMMAND(client, 0, 3, 0.5, -0.25, 1), 0u); };
  ASSERT_TRUE(client.Connect());

  // 9 characters and ORVA_CLIENT_PROPERTY_BYTES - 10 more leave one byte for the ending zero. One
  // further character must be refused.
  const std::string longest = "two\nlines" + std::string(ORVA_CLIENT_PROPERTY_BYTES - 10, 'x');
  EXPECT_EQ(ORVA_SET_BROADCAST_CLIENT_CUSTOM_PROPERTY(client, "a: b", longest.c_str()), 0u);
  EXPECT_EQ(ORVA_SET_BROADCAST_CLIENT_CUSTOM_PROPERTY(client, "a: b", (longest + "x").c_str()), ORVA_STATUS_FAILED);
  // Gives the longest value back whole, which also shows that the refused one did not replace it.
  EXPECT_TRUE(GetProperty(client, "a: b") == longest);
  ASSERT_TRUE(Pass(server, client, Video().Numbered(0)));
  ORVA_STOP_BROADCAST_SERVER(server);
  // With the server stopped nobody can take the value, so the set has to fail and not report
  // success.
  EXPECT_EQ(ORVA_SET_BROADCAST_CLIENT_CUSTOM_PROPERTY(client, "a: b", ""), ORVA_STATUS_FAILED);
  // The guard is the last local and is released first, so the client and the server are destroyed
  // without it.
  const std::lock_guard guard(camera.lock);
  EXPECT_EQ(camera.ptz, (std::vector<double>{3, 0.5, -0.25, 1}));
}

TEST_F(Ndi, TheDescriptionFollowsFromTheArgumentsOfTheCreate) {
  // Each text is only the beginning of the expected answer. A description of one's own replaces
  // the default, and with PTZ the capabilities are put in front of it.
  const std::pair<Server::Options, std::string> cases[] = {
      {{.kind = Hx},
       R"(<ndi_product long_name="Custom NDI-HX Server"  short_name="Custom NDI-HX Server"  )"
       R"(manufacturer="Manufacturer"  version="4, 5, 2, 0"  session_name="Custom NDI-HX Session"  )"
       R"(model_name="Custom NDI-HX Model"  serial="00000000"/>)"},
      {{}, R"(<ndi_product long_name="Custom NDI Server" )"},
      {{.description = "<own/>"}, "<own/>"},
      {{.hasPtz = 1, .description = "<own/>"}, R"(<ndi_capabilities ntk_ptz="true" )"}};
  for (const auto& [options, beginning] : cases) {
    Server server(options, {});
    ASSERT_EQ(server.Start(), 0u);
    ASSERT_EQ(server.Feed(Video().Numbered(0)), 0u);
    Client client(options.kind);
    ASSERT_TRUE(client.Connect());
    EXPECT_EQ(GetProperty(client, ORVA_NDI_DESCRIPTION_PROPERTY).substr(0, beginning.size()), beginning);
  }
}

TEST_F(Ndi, WhatCannotBeSentIsRefused) {
  void* handle = nullptr;
  const char* text = nullptr;
  for (const uint32_t status : {ORVA_CREATE_BROADCAST_NDI_SERVER(64, "a", "", &handle, 0, 0, ""),
                                ORVA_CREATE_BROADCAST_NDI_HX_SERVER(0, nullptr, "", &handle, 0, 0, ""),
                                ORVA_CREATE_BROADCAST_NDI_CLIENT(512, "a", "", &handle, 0, 0, 0, 0, 0),
                                ORVA_CREATE_BROADCAST_NDI_HX_CLIENT(0, nullptr, "", &handle, 0, 0, 0, 0, 0),
                                ORVA_BROADCAST_NDI_CLIENT_ENUMERATION(&text, nullptr, 0)})
    EXPECT_EQ(status, ORVA_STATUS_INVALID_ARGUMENT);

  // As long as the whole buffer for a name, so there is no room left for the ending zero.
  const std::string tooLong(ORVA_NDI_NAME_BYTES, 'a');
  // These pass the create and fail only at the start, as the constructor of Server expects a
  // success. The last two are mismatches: HX needs a compressed format, and without the encode
  // flag a plain server cannot be set to H.264.
  const std::pair<Server::Options, Video> cases[] = {{{.name = ""}, {}},
                                                     {{.group = tooLong.c_str()}, {}},
                                                     {{.name = "a\nb"}, {}},
                                                     {{Hx}, {.format = ORVA_VIDEO_RAW}},
                                                     {{}, {.flags = ORVA_BROADCAST_FLAG_NETWORK}}};
  for (const auto& [options, video] : cases) EXPECT_EQ(Server(options, video).Start(), ORVA_STATUS_REFUSED);

  // The counterpart of the last case above: without the encode flag a plain server does start when
  // its format is raw.
  Server server({}, {.flags = ORVA_BROADCAST_FLAG_NETWORK, .format = ORVA_VIDEO_RAW});
  ASSERT_EQ(server.Start(), 0u);
  const Bytes frame = Video().Numbered(0);
  // One byte too few is tried first and the full size after it, so the refusal must also leave the
  // server able to send.
  for (const uint32_t missing : {1, 0})
    EXPECT_EQ(ORVA_SET_VIDEO_BROADCAST_SERVER_COMPRESSION_BUFFER(server, 0, frame.data(),
                                                                 uint32_t(frame.size()) - missing, 1, 0),
              missing ? ORVA_STATUS_REFUSED : ORVA_STATUS_SUCCESS);
  EXPECT_EQ(ORVA_START_BROADCAST_SERVER(server, "nothing is encrypted"), ORVA_STATUS_REFUSED);
}

} // namespace
} // namespace orva::test::ndi
