// This tests the library's own recordings: encrypted, growing, with tags and metadata, and as synchronized sets.
#include "include/orva/editing.h"
#include "include/orva/overlay.h"
#include "tests/files/player/player.h"

#include <future>

namespace orva::test {
namespace {

using namespace std::chrono_literals;

// The directory is declared first and so is destroyed last, after the recorder that writes into
// it.
class Recordings : public testing::Test {
 protected:
  const TemporaryDirectory directory;
  Recorder recorder{7, {.bFrames = 2}};
};

TEST_F(Recordings, PlayInEveryContainer) {
  // The names also choose the settings: those that begin with "a.a" are recorded without B frames,
  // and the one that begins with "secret" gets a key.
  for (const char* name : {"a.mp4", "a.fmp4", "a.mov", "a.ts", "a.flv", "a.m3u8", "secret.m3u8", "a.asf", "a.avi"}) {
    SCOPED_TRACE(name);
    // AVI and ASF store no PTS.
    recorder.Set({.bFrames = std::string_view(name).starts_with("a.a") ? 0u : 2u});
    const char* key = std::string_view(name).starts_with("secret") ? "sesame" : nullptr; // the player finds its file
    ASSERT_EQ(ORVA_START_SHARE_RECORD(recorder.number, directory.File(name).c_str(), Direct, 0, 0, 0, 0, key), 0u);
    recorder.Feed(0, 90);
    recorder.Stop();
    Player player(directory.File(name));
    ASSERT_TRUE(player.PlayToEnd());
    ASSERT_EQ(player.Numbers(), Counting(0, 90));
    // The number of the tone's frame can serve as an index because the check above has shown that
    // the frames are 0 to 89 without a gap.
    EXPECT_NEAR(player.toneStart, player.frames.All()[size_t(recorder.toneFrame)].time, 0.02);
    ORVA_SET_FILE_POSITION_EX(player, 70, ORVA_POSITION_FRAMES);
    ASSERT_TRUE(player.PlayToEnd());
    // The first run left 90 frames in the list. What follows them must be 70 to 89, which shows
    // that the seek hit its frame and that playing went on from there.
    EXPECT_EQ(player.Numbers(90), Counting(70, 20));
  }
}

TEST_F(Recordings, AnEncryptedOneNeedsItsKeyAndHasItsTagsAndMetadata) {
  const std::string path = directory.File("secret.mp4"), thumbnail = directory.Write("in.png", "\x89PNG and so on");
  ASSERT_EQ(ORVA_START_SHARE_RECORD(recorder.number, path.c_str(), Direct, 0, 0, 0, 0, "sesame"), 0u);
  ORVA_SET_METADATA_SHARE_RECORD_HEADER(recorder.number, "T\u00EDtulo", "Artist", nullptr, "2024", nullptr,
                                        thumbnail.c_str());
  recorder.Feed(0, 15);
  const std::vector<uint8_t> block = {1, 2, 3};
  // The block carries the time of frame 15, which is 15 / 30 = 0.5 s and is checked at the end.
  ORVA_SET_METADATA_SHARE_RECORD_DATA_BUFFER(recorder.number, block.data(), 3, recorder.TimeOf(15), 0);
  recorder.Feed(15, 15);
  recorder.Stop();

  for (const char* wrong : {static_cast<const char*>(nullptr), "", "barley"})
    EXPECT_EQ(Player().Open(path, wrong), ORVA_STATUS_INVALID_ARGUMENT);
  Player player;
  ASSERT_EQ(player.Open(path, "sesame"), 0u);
  // A default-constructed Player has no speed set, unlike one that gets its path in the
  // constructor.
  ORVA_SET_FILE_PLAYBACK_SPEED(player, Player::Fast);
  ASSERT_TRUE(player.PlayToEnd());
  EXPECT_EQ(player.Numbers(), Counting(0, 30));

  const char *artist = nullptr, *genre = nullptr, *year = nullptr;
  const char16_t* title = nullptr;
  // The picture's path is given without an extension, and the library adds the one that suits the
  // picture, so the test reads out.png.
  ASSERT_EQ(
      ORVA_GET_METADATA_FILE_HEADER(player, nullptr, &artist, &genre, &year, nullptr, directory.File("out").c_str()),
      0u);
  // The title went in as UTF-8 and is asked for as UTF-16 here, so this also checks the conversion
  // of the accented letter.
  ASSERT_EQ(ORVA_GET_METADATA_FILE_HEADER_W(player, &title, nullptr, nullptr, nullptr, nullptr, nullptr), 0u);
  // The genre was passed as null when recording and must come back as an empty string, because a
  // null pointer couldn't be appended here.
  EXPECT_EQ(std::string(artist) + "," + genre + "," + year, "Artist,,2024");
  EXPECT_TRUE(std::u16string(title) == u"T\u00EDtulo");
  EXPECT_EQ(ReadFile(directory.File("out.png")), ReadFile(thumbnail));

  // Must stop the test when there is no block, since the unsigned metadataPackets - 1 would then
  // wrap around to a huge index.
  ASSERT_GE(player.metadataPackets, 1u);
  std::vector<uint8_t> read(3);
  uint32_t size = 3;
  double time = 0;
  ASSERT_EQ(ORVA_GET_METADATA_FILE_DATA_BUFFER(player, player.metadataPackets - 1, read.data(), &size, &time), 0u);
  EXPECT_EQ(read, block);
  EXPECT_NEAR(time, 0.5, 0.01);
}

TEST_F(Recordings, ALargeBlockOfTimedDataStaysInOnePiece) {
  for (const char* name : {"a.ts", "a.m3u8", "a.mp4"}) {
    SCOPED_TRACE(name);
    ASSERT_EQ(recorder.Start(directory.File(name)), 0u);
    recorder.Feed(0, 15);
    std::vector<uint8_t> large(3 << 20);
    // The value changes every 1000 bytes, so a piece lost or put in the wrong place shifts the
    // pattern and the comparison finds it.
    for (size_t at = 0; at < large.size(); ++at) large[at] = uint8_t(at / 1000);
    // Frames up to 14 have been fed, so the time of frame 10 lies behind the newest picture. The
    // block has to be kept all the same.
    ORVA_SET_METADATA_SHARE_RECORD_DATA_BUFFER(recorder.number, large.data(), LengthOf(large), recorder.TimeOf(10), 0);
    recorder.Feed(15, 15);
    recorder.Stop();
    Player player(directory.File(name));
    ASSERT_GE(player.metadataPackets, 1u);
    std::vector<uint8_t> read(large.size());
    uint32_t size = LengthOf(read);
    ASSERT_EQ(ORVA_GET_METADATA_FILE_DATA_BUFFER(player, player.metadataPackets - 1, read.data(), &size, nullptr), 0u);
    // Compares inside EXPECT_TRUE so that a failure prints the size instead of three million
    // bytes.
    EXPECT_TRUE(read == large) << size;
  }
}

// A microphone may be switched on long after the camera, and what stands behind it must not come too early.
TEST_F(Recordings, AudioThatBeginsLateStaysWithItsFramesInPlayersAndCopies) {
  for (const char* name : {"a.ts", "a.flv", "a.mp4"}) {
    for (const int lateness : {3, 12}) { // seconds
      SCOPED_TRACE(std::string(name) + " " + std::to_string(lateness));
      // For a lateness of 3 s the sound sets in at frame 90, the tone follows at frame 135, or 4.5
      // s, and the recording ends after 180 frames.
      const int firstHeard = lateness * 30, frames = firstHeard + 90;
      const double tone = (firstHeard + 45) / 30.0;
      recorder.toneFrame = firstHeard + 45;
      ASSERT_EQ(recorder.Start(directory.File(name)), 0u);
      for (int frame = 0; frame < frames; ++frame) {
        recorder.FeedFrame(frame);
        // Until then the recorder gets pictures alone, though its file is meant to have sound as
        // well.
        if (frame >= firstHeard) recorder.FeedAudio(frame);
      }
      recorder.Stop();
      Player player(directory.File(name));
      // The format of the sound has to be known once the file is open, although the first audio
      // comes seconds into it.
      ASSERT_EQ(player.sampleRate, SampleRate);
      ASSERT_TRUE(player.PlayToEnd());
      EXPECT_NEAR(player.toneStart, tone, 0.03);
      uint32_t diagnosis = 99;
      EXPECT_EQ(ORVA_DIAGNOSE_FILE(directory.File(name).c_str(), &diagnosis), 0u);
      EXPECT_EQ(diagnosis, ORVA_DIAGNOSIS_INTACT);
      const std::string exported = directory.File("exported.mp4"), repaired = directory.File("repaired.mp4");
      // The end of 99 s lies far behind that of the recording, which has at most 15 s, so the
      // whole file is exported.
      ASSERT_EQ(ORVA_EXPORT_FILE(player, 0, 99, exported.c_str(), 0), 0u);
      ASSERT_EQ(ORVA_REPAIR_FILE(directory.File(name).c_str(), repaired.c_str()), 0u);
      for (const std::string& path : {exported, repaired}) {
        const MediaFile copy = ReadMediaFile(path);
        ASSERT_TRUE(Plays(copy, 1, 1));
        EXPECT_EQ(copy.video[0].frames.size(), size_t(frames));
        // A copy may start its clock elsewhere, so the tone is measured from the first picture
        // rather than from zero.
        EXPECT_NEAR(ToneStart(copy.audio[0]) - copy.video[0].frames[0].time, tone, 0.03);
      }
    }
  }
}

// Nothing came in for a while, as where a cable was pulled. That time has passed.
TEST_F(Recordings, AnOutageCostsItsOwnLength) {
  for (const char* name : {"a.ts", "a.mp4", "a.flv"}) {
    for (const double outage : {20.0, 100.0}) {
      SCOPED_TRACE(std::string(name) + " " + std::to_string(outage));
      ASSERT_EQ(recorder.Start(directory.File(name)), 0u);
      for (int frame = 0; frame < 300; ++frame) {
        // Frames 0 to 149 keep their times, and those from 150 on come later by the outage. Frame
        // 150 thus moves from 5 s to 25 s for an outage of 20 s.
        const double time = recorder.TimeOf(frame) + (frame < 150 ? 0 : outage);
        recorder.FeedFrame(frame, time);
        recorder.FeedAudio(frame, time);
      }
      recorder.Stop();
      // At 50 times the speed, 100 s without a frame would take two seconds to pass. At 1000 times
      // it is a tenth of a second.
      Player player(directory.File(name), 1000);
      EXPECT_NEAR(player.seconds, 10 + outage, 0.2);
      ASSERT_TRUE(player.PlayToEnd());
      ASSERT_EQ(player.Numbers(), Counting(0, 300));
      EXPECT_NEAR(player.frames.All()[150].time, 5 + outage, 0.1);
      // Without the outage this is 7.03 s. Frame 210 starts at 7.0 s and the next one at 7.033 s,
      // so the seek must show 210 and needs the gap counted in full.
      ASSERT_EQ(ORVA_SET_FILE_POSITION(player, 7.03 + outage), 0u);
      ASSERT_TRUE(player.AwaitFrames(301));
      EXPECT_EQ(player.Numbers(300), std::vector{210});
      uint32_t diagnosis = 99;
      EXPECT_EQ(ORVA_DIAGNOSE_FILE(directory.File(name).c_str(), &diagnosis), 0u);
      EXPECT_EQ(diagnosis, ORVA_DIAGNOSIS_INTACT);
      const std::string repaired = directory.File("repaired.mp4");
      ASSERT_EQ(ORVA_REPAIR_FILE(directory.File(name).c_str(), repaired.c_str()), 0u);
      const std::vector<DecodedFrame> frames = ReadMediaFile(repaired).video.at(0).frames;
      ASSERT_EQ(frames.size(), 300u);
      // The repair must not close the gap either, so frame 150 still has to be 5 s and the outage
      // behind the first one.
      EXPECT_NEAR(frames[150].time - frames[0].time, 5 + outage, 0.1);
    }
  }
}

TEST_F(Recordings, ATransportStreamHasItsTitle) {
  ASSERT_EQ(recorder.Start(directory.File("a.ts")), 0u);
  // The title comes after the start but before the first frame, and holds letters outside ASCII
  // that must survive the way through the stream.
  ORVA_SET_METADATA_SHARE_RECORD_HEADER(recorder.number, "Gr\u00FC\u00DFe", nullptr, nullptr, nullptr, nullptr,
                                        nullptr);
  recorder.Feed(0, 30);
  recorder.Stop();
  const char* title = nullptr;
  const Player player(directory.File("a.ts"));
  ASSERT_EQ(ORVA_GET_METADATA_FILE_HEADER(player, &title, nullptr, nullptr, nullptr, nullptr, nullptr), 0u);
  EXPECT_EQ(std::string(title), "Gr\u00FC\u00DFe");
}

struct GrowingCase {
  const char* name;
  const char* key;
  uint32_t video = ORVA_VIDEO_H264;
};

// The text becomes part of the test's name, and such names must differ. Two cases are called "ts",
// so the MPEG-2 one gets a suffix.
void PrintTo(const GrowingCase& growing, std::ostream* out) {
  *out << growing.name << (growing.video == ORVA_VIDEO_MPEG2 ? "Mpeg2" : "");
}

class TimeShift : public Recordings, public testing::WithParamInterface<GrowingCase> {};
INSTANTIATE_TEST_SUITE_P(Player, TimeShift,
                         testing::Values(GrowingCase{"mp4", nullptr}, GrowingCase{"mov", "sesame"},
                                         GrowingCase{"ts", nullptr}, GrowingCase{"ts", nullptr, ORVA_VIDEO_MPEG2},
                                         GrowingCase{"flv", nullptr}),
                         testing::PrintToStringParamName());

// The recorder feeds 90, 120 and 30 frames, 240 in all or 8 s at 30 per second. In between, one
// player follows from the start and a second one joins late at the growing end.
TEST_P(TimeShift, FollowsTheRecordingSeeksInItAndEndsWithIt) {
  const std::string path = directory.File("growing.") + GetParam().name;
  // Its frames are numbered from 900, so if the player read anything of the old file, the numbers
  // at the end would show it.
  NumberedClip{.options = H264WithBFrames, .firstNumber = 900}.Write(path); // an older file of that name
  recorder.Set({.video = GetParam().video, .bFrames = 2});
  void* growing = nullptr;
  ASSERT_EQ(ORVA_START_TIMESHIFT_SHARE_RECORD(recorder.number, path.c_str(), &growing, Direct, 0, 0, GetParam().key),
            0u);
  Player player;
  {
    // Opening waits for recorded data, so the frames have to come from another thread. The jthread
    // is joined at the end of the block, and all 90 frames are in before playback starts.
    const std::jthread feeding([&] {
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
      recorder.Feed(0, 90);
    });
    ASSERT_EQ(player.OpenTimeShift(growing, GetParam().key), 0u);
  }
  ORVA_SET_FILE_PLAYBACK_SPEED(player, Player::Fast);
  ORVA_PLAY_FILE_EX(player, 0, 4); // a second more than there is yet
  // Playback must get going with what is there, before the next frames are fed.
  ASSERT_TRUE(player.AwaitFrames(45));
  recorder.Feed(90, 120);
  // The position must stop exactly at the end that was asked for. At 30 frames per second, 4 s are
  // about 120 frames, although 210 have been fed by now.
  ASSERT_TRUE(WaitUntil([&] { return player.Position() == 4; }));
  EXPECT_NEAR(double(player.frames.Count()), 120, 2);
  ORVA_PLAY_FILE(player);
  ASSERT_TRUE(player.AwaitFrames(165));

  // Writes the new duration into the player's own field, because AwaitEnd compares the position
  // with it. Without the refresh after the stop, it would wait for an outdated end.
  const auto refresh = [&] {
    return ORVA_REFRESH_TIMESHIFT_FILE_INFO(player, &player.seconds, &player.videoPackets, nullptr, nullptr);
  };
  ASSERT_EQ(refresh(), 0u);
  EXPECT_GE(player.videoPackets, 165u);
  EXPECT_NEAR(player.seconds, player.videoPackets / 30.0, 0.3);
  uint32_t size = 0;
  double time = 0;
  // Asks for the size and the time without a buffer. Packet 150 belongs at about 150 / 30 = 5 s,
  // and the tolerance leaves room for B frames, whose packets are stored out of display order.
  EXPECT_EQ(ORVA_GET_VIDEO_FILE_STREAM_BUFFER(player, 150, nullptr, &size, nullptr, &time), 0u);
  EXPECT_NEAR(time, 5, 0.2);

  Player late;
  ASSERT_EQ(late.OpenTimeShift(growing, GetParam().key), 0u);
  for (const double time : {late.seconds, 1.0}) ORVA_SET_FILE_POSITION(late, time);
  EXPECT_TRUE(late.AwaitFrames(1)) << "the first seek waits for a frame that isn't there yet";
  {
    // The seek to the very end and the snapshot behind it need a frame that doesn't exist yet, so
    // the feeding goes on beside them. The picture must then be one from around frame 210.
    const std::jthread feeding([&] {
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
      recorder.Feed(210, 30);
    });
    ORVA_SET_FILE_POSITION(late, late.seconds);
    EXPECT_EQ(ORVA_SNAPSHOT_FILE_BMP(late, directory.File("live.bmp").c_str(), 0, 0), 0u);
  }
  EXPECT_NEAR(ReadNumber(ReadMediaFile(directory.File("live.bmp")).video.at(0).first), 210, 15);
  recorder.Stop();
  ASSERT_EQ(refresh(), 0u);
  EXPECT_EQ(player.videoPackets, 240u);
  ASSERT_TRUE(player.AwaitFrames(240) && player.AwaitEnd());
  EXPECT_EQ(player.Numbers(), Counting(0, 240));
  EXPECT_NEAR(player.toneStart, player.frames.All()[size_t(recorder.toneFrame)].time, 0.02);
  EXPECT_NEAR(player.AudioSeconds(), 8, 0.1);

  const double audioBefore = player.AudioSeconds();
  ORVA_SET_FILE_POSITION_EX(player, 155, ORVA_POSITION_FRAMES);
  ASSERT_TRUE(player.PlayToEnd());
  EXPECT_EQ(player.Numbers(240), Counting(155, 85));
  // The 85 frames from 155 on last 2.83 s, and the seek must bring just as much sound.
  EXPECT_NEAR(player.AudioSeconds() - audioBefore, 85 / 30.0, 0.05);
  EXPECT_EQ(Player().OpenTimeShift(growing), ORVA_STATUS_INVALID_ARGUMENT) << "the recording is over";
}

// The recording is so long that the counter of a transport stream, which has 26.5 hours, wraps before its end.
TEST_F(Recordings, TimeShiftReadsLittleOfALongFile) {
  constexpr size_t Little = 4 << 20;
  const std::vector<uint8_t> block(1 << 20, 7);
  // One frame lasts 100 s, so 1000 frames make 100000 s, or 27.8 hours, without much to encode.
  recorder.Set({.frameRate = 0.01});
  for (const char* name : {"a.ts", "a.mp4"}) {
    SCOPED_TRACE(name);
    const std::string path = directory.File(name);
    void* growing = nullptr;
    ASSERT_EQ(ORVA_START_TIMESHIFT_SHARE_RECORD(recorder.number, path.c_str(), &growing,
                                                Direct | ORVA_RECORD_VIDEO_ONLY, 0, 0, nullptr),
              0u);
    for (int frame = 0; frame < 1000; ++frame) {
      ASSERT_EQ(recorder.FeedFrame(frame), 0u);
      // This holds for 20 of the 1000 frames, so the file has at least 20 MiB. Whoever read all of
      // it would exceed both limits below.
      if (frame % 50 == 49)
        ORVA_SET_METADATA_SHARE_RECORD_DATA_BUFFER(recorder.number, block.data(), LengthOf(block),
                                                   recorder.TimeOf(frame), 0);
    }
    Player player;
    const auto hasAll = [&] {
      // The newest frames may not have reached the file yet, so a few of the 1000 may lack.
      return ORVA_REFRESH_TIMESHIFT_FILE_INFO(player, nullptr, &player.videoPackets, nullptr, nullptr) == 0 &&
             player.videoPackets > 990;
    };
    ASSERT_TRUE(player.OpenTimeShift(growing) == 0u && WaitUntil(hasAll));
    // Counting starts once the first player has caught up. From here on, a second opening may cost
    // 4 MiB, and with the seek to frame 970 it may be 12 MiB.
    const size_t before = BytesRead();
    ASSERT_EQ(Player().OpenTimeShift(growing), 0u);
    EXPECT_LT(BytesRead() - before, Little);
    ASSERT_EQ(ORVA_SET_FILE_POSITION_EX(player, 970, ORVA_POSITION_FRAMES), 0u);
    ASSERT_TRUE(player.AwaitFrames(1));
    EXPECT_EQ(player.Numbers(), std::vector{970});
    EXPECT_NEAR(player.frames.All()[0].time, 97000, 0.1);
    EXPECT_LT(BytesRead() - before, 3 * Little);
    recorder.Stop();
  }
}

TEST_F(Recordings, APlaylistIsPlayedAsFarAsItWentWhenItWasOpened) {
  void* growing = nullptr;
  ASSERT_EQ(ORVA_START_TIMESHIFT_SHARE_RECORD(recorder.number, directory.File("a.m3u8").c_str(), &growing, Direct, 0, 0,
                                              nullptr),
            0u);
  recorder.Feed(0, 15);
  Player player;
  // Opening waits for a segment, so it runs beside the test. The future is declared after the
  // Player and waits in its destructor, so an early return can't destroy the Player while it is
  // being opened.
  std::future opened =
      std::async([&] { return player.OpenTimeShift(growing); }); // before the first segment is complete
  ASSERT_TRUE(WaitUntil([&] { return std::filesystem::exists(directory.File("a.m3u8")); }));
  std::this_thread::sleep_for(100ms);
  recorder.Feed(15, 285);
  // Both openings must finish while the recording still runs, since the stop comes later.
  EXPECT_EQ(opened.wait_for(10s), std::future_status::ready);
  std::filesystem::create_symlink("a.m3u8", directory.File("a.txt")); // Playlists have names of any kind.
  // A master playlist whose one variant is the growing list, reached here through the link that
  // ends in .txt.
  const std::string list = directory.Write("all.m3u8", "#EXTM3U\n#EXT-X-STREAM-INF:BANDWIDTH=99999\na.txt\n");
  Player listed;
  std::future listOpened = std::async([&] { return listed.Open(list); });
  EXPECT_EQ(listOpened.wait_for(10s), std::future_status::ready);
  recorder.Feed(300, 300);
  recorder.Stop();
  ASSERT_EQ(opened.get() + listOpened.get(), 0u);
  for (const Player* each : {&player, &listed}) {
    ORVA_SET_FILE_PLAYBACK_SPEED(*each, Player::Fast);
    ASSERT_TRUE(each->PlayToEnd());
    // The duration is the one from the opening and isn't refreshed. The last frame must lie there,
    // although 300 more frames were recorded before playback began.
    EXPECT_NEAR(each->frames.All().back().time, each->seconds, 0.1);
  }
}

TEST_F(Recordings, ATrackThatStaysEmptyHoldsUpNeitherTimeShiftNorItsDestroy) {
  void* growing = nullptr;
  ASSERT_EQ(ORVA_START_TIMESHIFT_SHARE_RECORD(recorder.number, directory.File("a.mp4").c_str(), &growing, Direct, 0, 0,
                                              nullptr),
            0u);
  // The recording has a track for sound, but only pictures are fed. A player that waited for audio
  // to match them wouldn't get to 100 frames.
  for (int number = 0; number < 150; ++number) recorder.FeedFrame(number);
  Player player;
  ASSERT_EQ(player.OpenTimeShift(growing), 0u);
  ORVA_SET_FILE_PLAYBACK_SPEED(player, Player::Fast);
  ORVA_PLAY_FILE(player);
  ASSERT_TRUE(player.AwaitFrames(100));
  EXPECT_EQ(ORVA_DESTROY_FILE(player), 0u);
  // Read right after the destroy returns, so by then the video and the audio callback must both
  // have had their notice, even though no audio came.
  EXPECT_EQ(player.endNotices, 2);
}

TEST_F(Recordings, ASetPlaysOnOneClockWithEachFileAtItsOwnSize) {
  const std::string first = NumberedClip{H264WithBFrames}.Write(directory.File("first.mp4"));
  // This clip is smaller than the first, and begins 0.4 s later.
  const std::string second =
      NumberedClip{.options = "-c:v libx264 -an -output_ts_offset 0.4", .width = 64, .firstNumber = 110}.Write(
          directory.File("second.mp4"));
  Player set;
  const uintptr_t noWindow = 0;
  // The set has an opening function of its own, so the test fills the fields itself and leaves the
  // callbacks to Listen. The frames of the second file arrive as stream 1.
  ASSERT_EQ(set.Listen(ORVA_OPEN_SYNCHRONIZED_FILE(&set.handle, 2, 0, nullptr, &set.width, &set.height, nullptr,
                                                   nullptr, &set.channels, &set.bits, &set.sampleRate, &set.seconds,
                                                   first.c_str(), noWindow, 0, 0, second.c_str(), noWindow, 0, 0)),
            0u);
  // Each clip lasts 2 s, and the second one starts at 0.4 s, so the set ends at 2.4 s.
  EXPECT_NEAR(set.seconds, 2.4, 0.01);
  ORVA_SET_OSD_FILE_TEXT(set, 0, 0, 80, 128, 16, " ", "", 0, 8, 0, 0xFFFFFFFF, 255, 0, 0, 0,
                         0); // beyond the smaller frames
  ORVA_SET_FILE_PLAYBACK_SPEED(set, Player::Fast);
  ASSERT_TRUE(set.PlayToEnd());
  EXPECT_EQ(set.Numbers(0, 0), Counting(0, 50));
  EXPECT_EQ(set.Numbers(0, 1), Counting(110, 50));
  ORVA_PAUSE_FILE(set);
  ORVA_SET_FILE_POSITION(set, 1);
  ASSERT_TRUE(set.AwaitFrames(102));
  // At 1 s the first file is at frame 25. The second has run for 0.6 s, which is 15 frames, and
  // shows 110 + 15 = 125.
  EXPECT_EQ(Joined({set.Numbers(50, 0), set.Numbers(50, 1)}), (std::vector{25, 125}));
}

} // namespace
} // namespace orva::test
