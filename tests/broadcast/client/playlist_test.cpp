// This tests streams from web servers where the network or the server fails for a while, and the forms that playlists
// have.
#include "tests/broadcast/client/host.h"
#include "tests/broadcast/client/peers.h"
#include "tests/support/paths.h"
#include "tests/support/private_network.h"

#include <filesystem>

namespace orva::test::client {
namespace {

using namespace std::chrono_literals;

// A segment of 0.4 s holds ten frames at this period of 0.04 s, which is where the frame numbers
// in the tests below come from.
constexpr double FramePeriod = 1. / NumberedClip::FrameRate;

// ffmpeg cuts the clip into a live playlist, and a web server has it. Where the options say so, it is encrypted, and
// the key is another one after a restart.
class LiveServer {
 public:
  explicit LiveServer(const std::string& options, bool isEncrypted = false)
      : options(options), isEncrypted(isEncrypted) {
    // This comes before the web server and the encoder start, so that they run inside the private
    // network. Fail() takes down the loopback of whatever network the process is in, which must
    // not be the machine's own.
    if (!network.Enter()) throw std::runtime_error("no private network");
    url = peers.ServeWeb() + "/live.m3u8";
    // A client on a busy machine takes half a minute to connect, while the first clip is being sent.
    for (const auto& [number, frames] : {std::pair(0, 1200), {SecondRun, 400}})
      NumberedClip{.options = H264 + "-c:a aac", .frames = frames, .firstNumber = number}.Write(ClipFrom(number));
    Begin(0);
  }

  void Restart(const std::string& more) {
    // The old encoder has to be gone before its files are removed, or it could write them again.
    // Removing the playlist also makes the wait in Begin() one for the new encoder's playlist. The
    // clips and the key don't begin with "live" and stay.
    encoder.reset();
    for (const std::string& name : peers.directory.Names())
      if (name.starts_with("live")) std::filesystem::remove(peers.File(name));
    Begin(SecondRun, more);
  }
  // The encoder is another one after some seconds, in the same playlist, and its times begin later.
  void GoOn() {
    // Nothing is deleted here, so the web server goes on handing out the old playlist for the 7 s.
    // That is far longer than the 1.6 s which four segments of 0.4 s last, so a client runs out of
    // segments before the next encoder adds any.
    encoder.reset();
    std::this_thread::sleep_for(std::chrono::seconds(7));
    Begin(SecondRun, "-output_ts_offset 8 ");
  }
  // The encoder is frozen and not ended: the playlist stays as it is, without an end mark, and the
  // web server still answers.
  void Pause(std::chrono::seconds time) {
    encoder->Signal(SIGSTOP);
    std::this_thread::sleep_for(time);
    encoder->Signal(SIGCONT);
  }
  // Static, as it needs no LiveServer, but the caller must have entered a PrivateNetwork. Waiting
  // for the first command makes the time count from when the link is down.
  static void Fail(std::chrono::seconds time) { // every packet is lost
    ChildProcess("ip link set lo down").Wait();
    std::this_thread::sleep_for(time);
    ChildProcess("ip link set lo up").Wait();
  }

  Peers peers;
  std::string url;
  // It lies above the last number of the first clip, 1199, so the numbers still rise over a
  // restart.
  static constexpr int SecondRun = 2000; // the number of its first frame

 private:
  std::string ClipFrom(int number) const { return peers.File(std::to_string(number) + ".mkv"); }
  void Begin(int number, const std::string& more = "") {
    // The key has the 16 bytes that AES-128 needs. Both runs use the same file name, so a client
    // that keeps the first key for this address can't decrypt the second run.
    peers.directory.Write("key.bin", std::string(16, number ? 'b' : 'a'));
    // The first line is the address that ffmpeg puts into the playlist, here relative to it, and
    // the second is the file from which ffmpeg itself reads the key.
    const std::string key = peers.directory.Write("key.txt", "key.bin\n" + peers.File("key.bin") + "\n");
    const std::string encryption = isEncrypted ? "-hls_key_info_file " + key + " " : "";
    encoder.emplace(
        Peers::FfmpegSends(ClipFrom(number), "-f hls " + more + encryption + options + " " + peers.File("live.m3u8")));
    // A client that asked before the playlist exists would get an error instead of a stream. After
    // GoOn() the old playlist is still there, so this returns at once.
    if (!WaitUntil([&] { return std::filesystem::exists(peers.File("live.m3u8")); })) throw std::runtime_error(options);
  }

  PrivateNetwork network;
  const std::string options;
  const bool isEncrypted;
  // Declared last and so destroyed first: the encoder goes while the peers and the directory it
  // writes to still exist.
  std::optional<ChildProcess> encoder;
};

// No frame is damaged or comes twice, and the times tell which are missing.
void ExpectInOrder(const std::vector<int>& numbers, const std::vector<double>& times) {
  // A failed assertion leaves only this function, and the calling test goes on. There must be at
  // least as many times as numbers; further times are ignored.
  ASSERT_FALSE(numbers.empty());
  for (size_t at = 1; at < numbers.size(); ++at) {
    ASSERT_GT(numbers[at], numbers[at - 1]) << testing::PrintToString(numbers);
    // A gap in the numbers must be as long in time. From frame 29 to frame 40 are 11 periods, so
    // 0.44 s must pass, give or take 0.01 s.
    ASSERT_NEAR(times[at] - times[at - 1], (numbers[at] - numbers[at - 1]) * FramePeriod, 0.01) << numbers[at];
  }
}

struct Outage {
  const char *name, *options;
  // It follows from the options: 40 segments of 0.4 s reach back 16 s, well over the outage of 5
  // s, while 4 segments reach back 1.6 s and the older files are deleted.
  bool isComplete; // the server still has all of it afterwards
};
// GoogleTest finds this by its name and shows the case by it, instead of by the bytes of the
// struct.
void PrintTo(const Outage& tried, std::ostream* out) { *out << tried.name; }
constexpr Outage outages[] = {
    {"LongPlaylist", "-hls_time 0.4 -hls_list_size 40", true},
    {"ShortPlaylist", "-hls_time 0.4 -hls_list_size 4 -hls_delete_threshold 1 -hls_flags delete_segments", false},
    {"ShortPlaylistOfMp4",
     "-hls_segment_type fmp4 -hls_time 0.4 -hls_list_size 4 -hls_delete_threshold 1 -hls_flags delete_segments",
     false}};

class HlsOutage : public testing::TestWithParam<Outage> {};

// The result is checked both ways. With the long playlist the recording must be unbroken, and with
// the short ones it must have a gap, which shows that the outage was long enough to cost
// something.
TEST_P(HlsOutage, CostsOnlyWhatTheServerHasDeleted) {
  LiveServer server(GetParam().options);
  Client client(server.url);
  const std::string record = server.peers.File("record.mp4");
  // The recording is asked for before the client starts, so that it begins with the connection and
  // not at some later frame.
  client.RecordOnceConnected(record);
  client.Start();
  ASSERT_TRUE(client.WaitForFrame(30));
  LiveServer::Fail(5s);
  // Read after the outage, so the 75 frames awaited next, 3 s of video, can't all have come before
  // it.
  const int before = client.Seen().numbers.back();
  ASSERT_TRUE(client.WaitForFrame(before + 75));
  const MediaFile file = client.FinishRecording(record);

  const Received seen = client.Seen();
  ExpectInOrder(seen.numbers, seen.times);
  // This has to stop the test, because the lines below take the first video track without asking
  // whether there is one.
  ASSERT_TRUE(Plays(file, 1, 1));
  std::vector<double> times;
  for (const DecodedFrame& frame : file.video[0].frames) times.push_back(frame.time);
  std::vector<int> recorded = file.video[0].Numbers();
  recorded.resize(recorded.size() - 2); // the stop may fall between a frame and the B-frames before it
  // The times still include the two frames cut from the numbers. The comparison ends with the
  // numbers, so they don't matter.
  ExpectInOrder(recorded, times);
  // The recording has all, while a busy machine may not show every frame.
  EXPECT_EQ(bool(IsUnbroken(recorded, 75)), GetParam().isComplete) << testing::PrintToString(recorded);
}

INSTANTIATE_TEST_SUITE_P(Playlists, HlsOutage, testing::ValuesIn(outages));

TEST(HlsClient, AnEncoderThatPausesCostsNoFrame) {
  // The playlist holds 16 s, twice the pause. Even if the encoder catches up in a burst
  // afterwards, what the client hasn't read yet isn't pushed out.
  LiveServer server("-hls_time 0.4 -hls_list_size 40");
  Client client(server.url);
  const std::string record = server.peers.File("record.mp4");
  client.RecordOnceConnected(record);
  client.Start();
  ASSERT_TRUE(client.WaitForFrame(50));
  server.Pause(8s);
  ASSERT_TRUE(client.WaitForFrame(client.Seen().numbers.back() + 100));
  const MediaFile file = client.FinishRecording(record);
  ASSERT_TRUE(Plays(file, 1, 1));
  std::vector<int> recorded = file.video[0].Numbers();
  recorded.resize(recorded.size() - 2); // the stop may fall between a frame and the B-frames before it
  EXPECT_TRUE(IsUnbroken(recorded, 150));
}

TEST(HlsClient, AServerThatBeginsAgainIsFollowed) {
  constexpr double LongestRestart = 60;
  // Some number their segments by the clock. Then the time that has passed counts as lost.
  for (const auto& [numbers, mostLost] : {std::pair("", 1.), {"-start_number 90000 ", LongestRestart}}) {
    SCOPED_TRACE(numbers);
    // Without omit_endlist, ffmpeg marks the playlist as ended when it finishes, and a client that
    // saw this would stop instead of waiting for the next encoder.
    LiveServer server("-hls_time 0.4 -hls_list_size 4 -hls_flags delete_segments+omit_endlist", /*isEncrypted=*/true);
    Client client(server.url);
    client.Start();
    ASSERT_TRUE(client.WaitForFrame(100));
    server.Restart(numbers);
    ASSERT_TRUE(client.WaitForFrame(LiveServer::SecondRun + 50));
    const Received seen = client.Seen();
    // ExpectInOrder() would be wrong here: the numbers leap from about 100 to 2000, which would
    // call for some 76 s between two frames.
    EXPECT_TRUE(std::ranges::is_sorted(seen.numbers));
    EXPECT_TRUE(std::ranges::is_sorted(seen.times));
    // The whole span may exceed the length of the frames received by the allowed loss. With 150
    // frames, which last 6 s, and a loss of 1 s, it must stay below 7 s.
    EXPECT_LT(seen.times.back() - seen.times[0], double(seen.times.size()) * FramePeriod + mostLost);
    // The client has to follow the new encoder within the same connection, so a failure with a
    // reconnection after it doesn't count as success.
    EXPECT_EQ(client.Failures(), std::vector<Failure>());
  }
}

// The playlist marks both beginnings of an encoder, but doesn't count the marks that have left it.
TEST(HlsClient, NoTimePassesWhereAnotherEncoderGoesOn) {
  // With append_list the second encoder adds its segments to the playlist it finds, instead of
  // beginning a new one.
  LiveServer server("-hls_time 0.4 -hls_list_size 4 -hls_flags append_list+omit_endlist");
  Client client(server.url);
  client.Start();
  ASSERT_TRUE(client.WaitForFrame(75));
  server.GoOn();
  ASSERT_TRUE(client.WaitForFrame(LiveServer::SecondRun + 100));
  const Received seen = client.Seen();
  // The index of the first frame from the second encoder. If either run were missing, at() would
  // throw below, also for index 0, where start - 1 becomes a huge number.
  const auto start = std::ranges::lower_bound(seen.numbers, LiveServer::SecondRun) - seen.numbers.begin();
  // The second encoder starts 7 s later and shifts its times by 8 s, but neither may show as a
  // wait between the last old picture and the first new one.
  EXPECT_LT(seen.times.at(size_t(start)) - seen.times.at(size_t(start - 1)), 1);
  // The first run is left out, since the leap in numbers where the two meet has no matching time.
  ExpectInOrder({seen.numbers.begin() + start, seen.numbers.end()}, {seen.times.begin() + start, seen.times.end()});
}

// The web server still has the playlist of the encoder that has ended.
TEST(HlsClient, ARestartedClientWaitsForWhatIsNew) {
  constexpr uint32_t Reconnect = 2000;
  LiveServer server("-hls_time 0.4 -hls_list_size 4 -hls_flags append_list+omit_endlist");
  Client client(server.url);
  client.Start(ORVA_RTSP_TCP, Reconnect);
  ASSERT_TRUE(client.WaitForFrame(75));
  server.GoOn();
  ASSERT_TRUE(client.WaitForFrame(LiveServer::SecondRun + 50));
  const std::vector<int> seen = client.Seen().numbers;
  // This looks for a neighbour that isn't greater than the frame before it. Finding none means
  // that the client showed nothing from the old playlist a second time.
  EXPECT_EQ(std::ranges::adjacent_find(seen, std::greater_equal()), seen.end()) << testing::PrintToString(seen);
  // Without a failure the client would not have restarted, and the check above would say nothing
  // about that.
  EXPECT_FALSE(client.Failures().empty());
}

TEST(HlsClient, ThePictureGoesOnWhereAServerBeginsAgainWithoutAMark) {
  constexpr int Frames = 50;
  Peers peers;
  // The first clip has its times moved by 100 s and the second doesn't, so they fall back by
  // almost 100 s between frames 49 and 50. As 9 s is longer than a clip of 2 s, each clip becomes
  // a single segment, a0.ts or b0.ts.
  for (const auto& [name, number, start] : {std::tuple("a", 0, "100"), {"b", Frames, "0"}})
    NumberedClip{
        .options = H264 + "-an -f hls -hls_time 9 -output_ts_offset " + start, .frames = Frames, .firstNumber = number}
        .Write(peers.File(std::string(name) + ".m3u8"));
  // Written by hand to join the two segments without #EXT-X-DISCONTINUITY, which would announce
  // the jump in time.
  peers.directory.Write("all.m3u8",
                        "#EXTM3U\n#EXT-X-TARGETDURATION:2\n#EXTINF:2,\na0.ts\n#EXTINF:2,\nb0.ts\n#EXT-X-ENDLIST\n");
  Client client(peers.ServeWeb() + "/all.m3u8");
  client.Start();
  ASSERT_TRUE(client.WaitForFailure()); // the end
  const Received seen = client.Seen();
  EXPECT_EQ(seen.numbers, Counting(0, 2 * Frames));
  // Frame 50 must follow frame 49 after 0.04 s like any other, whatever times the segments carry.
  ExpectInOrder(seen.numbers, seen.times);
}

TEST(HlsClient, AnAdvertInOtherCodecsNeedsNoMark) {
  constexpr int Frames = 50;
  Peers peers;
  const std::string film = H264 + "-c:a aac", advert = "-c:v mpeg2video -g 10 -c:a mp2";
  std::string list = "#EXTM3U\n#EXT-X-TARGETDURATION:2\n";
  int count = 0;
  for (const std::string& codecs : {advert, film, advert, film}) {
    const std::string name = std::to_string(count) + ".ts";
    // The count goes up here, after the name has been made from it: 0.ts has the frames from 0,
    // 1.ts those from 50, and so on to 3.ts with those from 150.
    NumberedClip{.options = codecs, .frames = Frames, .firstNumber = Frames * count++}.Write(peers.File(name));
    list += "#EXTINF:2,\n" + name + "\n";
  }
  peers.directory.Write("all.m3u8", list + "#EXT-X-ENDLIST\n");
  Client client(peers.ServeWeb() + "/all.m3u8");
  client.Start();
  ASSERT_TRUE(client.WaitForFailure()); // the end
  const Received seen = client.Seen();
  EXPECT_EQ(seen.numbers, Counting(0, count * Frames));
  // The samples of two channels at 48000 Hz, turned into seconds. Four segments of 50 frames last
  // 8 s, so a codec change that loses the sound of one segment, 2 s, is far outside the tolerance.
  EXPECT_NEAR(double(seen.samples.size()) / 2 / 48000, count * Frames * FramePeriod, 0.3);
}

// These options cut a clip into two playlists, which the master names. ffmpeg 7 leaves the video out of its own.
constexpr char SoundApart[] = "-var_stream_map v:0,agroup:sound\\ a:0,agroup:sound";
// ffmpeg puts the number of the stream in place of %v, in the order of the map above: part0 has
// the video and part1 the sound.
constexpr char Master[] =
    "#EXTM3U\n#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID=\"sound\",NAME=\"a\",DEFAULT=YES,URI=\"part1.m3u8\"\n"
    "#EXT-X-STREAM-INF:BANDWIDTH=300000,AUDIO=\"sound\"\npart0.m3u8\n";

TEST(HlsClient, EveryFormOfPlaylistIsReadToItsEnd) {
  constexpr int Frames = 50, ToneFrame = 30;
  const struct {
    std::string name, options;
  } cases[] = {{"PartsOfOneFile", "-hls_flags single_file"},
               {"Encrypted", "-hls_key_info_file key.txt"},
               {"PartsOfMp4", "-hls_segment_type fmp4 -hls_flags single_file"},
               {"SoundApart", SoundApart}};
  for (const auto& [name, options] : cases) {
    SCOPED_TRACE(name);
    Peers peers;
    const std::string site = peers.ServeWeb();
    // The text is exactly 16 bytes long, as an AES-128 key must be.
    peers.directory.Write("key.bin", "sixteen bytes...");
    peers.directory.Write("key.txt", site + "/key.bin\n" + peers.File("key.bin") + "\n");
    std::string placed = options;
    // The directory isn't known until the peers exist, so the table has just the file name, seven
    // characters long, and the full path replaces it here. Options without it stay as they are.
    if (const size_t at = placed.find("key.txt"); at != placed.npos) placed.replace(at, 7, peers.File("key.txt"));
    const bool isMaster = options == SoundApart;
    if (isMaster) peers.directory.Write("all.m3u8", Master);
    NumberedClip{.options = H264 + "-c:a aac -f hls -hls_time 0.4 -hls_list_size 0 " + placed,
                 .frames = Frames,
                 .toneStart = ToneFrame * FramePeriod}
        .Write(peers.File(isMaster ? "part%v.m3u8" : "all.m3u8"));
    Client client(site + "/redirect?" + site + "/all.m3u8");
    client.Start();
    ASSERT_TRUE(client.WaitForFailure());
    const Received seen = client.Seen();
    EXPECT_EQ(seen.numbers, Counting(0, Frames));
    // Frame 30 and the tone both belong at 1.2 s, so this measures how far sound and picture are
    // apart. It allows one frame.
    EXPECT_NEAR(seen.toneTime, seen.times.at(ToneFrame), 0.04);
  }
}

// Each sound has its tone at another frame.
TEST(HlsClient, TheSoundThatAPlaylistMeansIsPlayedAndRecorded) {
  // The tones come at 0.8, 1.2 and 1.6 s. They are 0.4 s apart, four times the tolerance, so the
  // time of a tone tells which sound was chosen.
  constexpr int Frames = 75, Own = 20, English = 30, German = 40;
  constexpr double Tolerance = 0.1; // ffmpeg begins a file without video some frames earlier
  Peers peers;
  const std::string site = peers.ServeWeb();
  const auto write = [&](const char* name, const std::string& options, int toneFrame) {
    NumberedClip{.options = options + " -f hls -hls_time 0.4 -hls_list_size 0",
                 .frames = Frames,
                 .toneStart = toneFrame * FramePeriod}
        .Write(peers.File(name));
  };
  write("muxed.m3u8", H264 + "-c:a aac", Own);
  // There is no sound in this one, so the frame given for the tone has no effect.
  write("video.m3u8", H264 + "-an", 0);
  // The first output takes input 0 and throws it away. The second has input 1 alone, so the
  // playlist gets sound without video.
  write("en.m3u8", "-map 0 -f null - -map 1 -c:a aac", English);
  write("de.m3u8", "-map 0 -f null - -map 1 -c:a aac", German);

  // The English name has DEFAULT=YES inside its quotation marks, which catches a reader that
  // splits attributes at every comma. "en" and "de" have no line end, so that a case can add
  // attributes. "own" has no URI, which in HLS means the sound inside the variant itself.
  const std::string en = "#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID=\"a\",NAME=\"English, DEFAULT=YES\",URI=\"en.m3u8\"",
                    de = "#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID=\"a\",NAME=\"Deutsch\",URI=\"de.m3u8\"",
                    own = "#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID=\"a\",NAME=\"Main\",DEFAULT=YES\n",
                    isDefault = ",DEFAULT=YES,AUTOSELECT=YES\n", isNone = ",DEFAULT=NO\n",
                    variant = "#EXT-X-STREAM-INF:BANDWIDTH=300000,AUDIO=\"a\"\n",
                    plainVariant = "#EXT-X-STREAM-INF:BANDWIDTH=300000\n";
  // None of these hundred playlists exists, and the one that counts comes after them. A client
  // that limits how many it loads must still find the default.
  std::string many;
  for (int language = 0; language < 100; ++language)
    many += "#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID=\"a\",URI=\"" + std::to_string(language) + ".m3u8\"\n";
  peers.directory.Write("master.m3u8", "#EXTM3U\n" + en + isNone + de + isDefault + variant + "video.m3u8\n");
  // The cases together say that a default wins over the variant's own sound if the variant names
  // its group. If it names none, its own sound wins and a default only fills in for silence.
  // Without any default, an alternative is used just where the variant has no sound.
  const struct {
    const char* name;
    std::string master;
    int toneFrame;
  } cases[] = {
      {"the variant is another master playlist", plainVariant + "master.m3u8\n", German},
      {"the default is not the first", en + isNone + de + isDefault + variant + "video.m3u8\n", German},
      {"the default is the variant's own", own + en + isNone + variant + "muxed.m3u8\n", Own},
      {"no alternative is a default", en + isNone + de + isNone + variant + "muxed.m3u8\n", Own},
      {"a default takes the place of the variant's own", en + isDefault + variant + "muxed.m3u8\n", English},
      {"no alternative is a default, and the variant has none",
       en + isNone + de + ",AUTOSELECT=YES\n" + variant + "video.m3u8\n", German},
      {"the first variant has no video", de + isDefault + variant + "de.m3u8\n" + variant + "video.m3u8\n", German},
      {"the first variant is missing", de + isDefault + variant + "x.m3u8\n" + variant + "video.m3u8\n", German},
      {"the default is missing",
       "#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID=\"a\",URI=\"x.m3u8\"" + isDefault + en + isNone + variant + "video.m3u8\n",
       English},
      {"the alternatives follow the variants", variant + "video.m3u8\n" + en + isNone + de + isDefault, German},
      {"each variant has its own group",
       "#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID=\"b\",URI=\"en.m3u8\"" + isDefault + de + isDefault + variant +
           "video.m3u8\n" + "#EXT-X-STREAM-INF:BANDWIDTH=1,AUDIO=\"b\"\nmuxed.m3u8\n",
       German},
      {"the variant names no group", en + isDefault + plainVariant + "video.m3u8\n", English},
      {"the variant names no group and has its own", en + isDefault + plainVariant + "muxed.m3u8\n", Own},
      {"there are more alternatives than are loaded", many + en + isDefault + variant + "video.m3u8\n", English},
      {"words stand apart and in quotation marks",
       en + "\n" + de + " , DEFAULT=\"YES\" \r\n" + variant + "\r\n# a comment\r\nvideo.m3u8\r\n", German}};
  // A list leaves its elements where they are as it grows, so clients that already run aren't
  // moved. They all run at once, which takes about as long as one clip instead of the sum of all.
  std::list<Client> clients;
  for (const auto& [name, master, toneFrame] : cases) {
    // Taken before the client is added, so it equals the index of the case. The second loop finds
    // the recording by the same number.
    const std::string number = std::to_string(clients.size());
    peers.directory.Write(number + "-all.m3u8", "#EXTM3U\n" + master);
    clients.emplace_back(site + "/" + number + "-all.m3u8").RecordOnceConnected(peers.File(number + ".mp4"));
    clients.back().Start();
  }
  for (size_t number = 0; Client & client : clients) {
    const auto& [name, master, toneFrame] = cases[number];
    SCOPED_TRACE(name);
    ASSERT_TRUE(client.WaitForFailure()); // the end
    const MediaFile file = client.FinishRecording(peers.File(std::to_string(number++) + ".mp4"));
    const Received seen = client.Seen();
    // The time is reckoned from the first frame and not read at the tone's own frame, because the
    // list of shown frames may have gaps here, and then an index is no longer a frame number.
    EXPECT_NEAR(seen.toneTime, seen.times.at(0) + toneFrame * FramePeriod, Tolerance);
    ASSERT_TRUE(Plays(file, 1, 1));
    // So many decoders at once may leave out late frames. Recordings miss none.
    EXPECT_EQ(file.video[0].Numbers(), Counting(0, Frames));
    EXPECT_NEAR(ToneLag(file.video[0], file.audio[0], toneFrame), 0, Tolerance);
  }
}

TEST(HlsClient, EveryFormOfAnswerIsTaken) {
  constexpr int Frames = 50;
  Peers peers;
  NumberedClip{.options = H264 + "-an -hls_time 0.4 -hls_list_size 0", .frames = Frames}.Write(peers.File("clip.m3u8"));
  // The space at the end of the script's name separates it from the port that follows.
  peers.Listen("python3 -B " + SourcePath("tests/broadcast/client/odd_web_peer.py ") + std::to_string(peers.port) +
               " " + peers.directory.Path());
  constexpr const char* Ways[] = {
      "plain", "gzip",  "x-gzip",    "deflate", "utf-8", "aws-chunked",        "html", "chunked", "endless",
      "icy",   "moved", "elsewhere", "cookie",  "cut",   "cut-without-ranges", "slow"};
  std::list<Client> clients;
  // The first part of the path tells the server in which way to answer. The segments are named
  // relative to the playlist, so they are asked for in the same way.
  for (const std::string way : Ways)
    clients.emplace_back("http://" + peers.Address() + "/" + way + "/clip.m3u8").Start();
  for (size_t index = 0; const Client& client : clients) {
    SCOPED_TRACE(Ways[index++]);
    EXPECT_TRUE(client.WaitForFailure()); // the end
    EXPECT_EQ(client.Seen().numbers, Counting(0, Frames));
  }
}

TEST(HlsClient, AnAddressThatExpiresIsAskedForAgain) {
  constexpr int Frames = 300;
  Peers peers;
  const std::string clip = NumberedClip{.options = H264 + "-an", .frames = Frames}.Write(peers.File("clip.mkv"));
  // Seen from /plain/all.m3u8 this leads to /ticket/live.m3u8. So one client gets that address
  // directly and the other through a master playlist.
  peers.directory.Write("all.m3u8", "#EXTM3U\n#EXT-X-STREAM-INF:BANDWIDTH=1\n../ticket/live.m3u8\n");
  peers.Listen("python3 -B " + SourcePath("tests/broadcast/client/odd_web_peer.py ") + std::to_string(peers.port) +
               " " + peers.directory.Path());
  peers.Run(Peers::FfmpegSends(clip, "-f hls -hls_time 0.4 -hls_list_size 0 " + peers.File("live.m3u8")));
  ASSERT_TRUE(WaitUntil([&] { return std::filesystem::exists(peers.File("live.m3u8")); }));
  std::list<Client> clients;
  for (const char* name : {"/ticket/live.m3u8", "/plain/all.m3u8"})
    clients.emplace_back("http://" + peers.Address() + name).Start();
  for (const Client& client : clients) {
    ASSERT_TRUE(client.WaitForFrame(Frames - 1));
    const Received seen = client.Seen();
    ExpectInOrder(seen.numbers, seen.times);
    // The encoder is already running when the clients start, so the first frame needn't be 0, and
    // the numbers aren't compared with a full count.
    EXPECT_TRUE(IsUnbroken(seen.numbers, Frames / 2));
  }
}

TEST(HlsClient, WhatAPlaylistClaimsCostsNeitherMemoryNorTime) {
  constexpr int Frames = 50;
  // An entry has 24 bytes, so 4 MiB hold about 175000 segments of 1 s. The playlist claims two
  // days of gaps before the first real segment.
  std::string gaps;
  while (gaps.size() < 4 << 20) gaps += "#EXTINF:1,\n#EXT-X-GAP\na\n";
  // The length is just below 2^64, and adding the offset of 2000 goes past it: in 64 bits the end
  // of the range would wrap round to 1384.
  for (const std::string& claim : {std::string("#EXT-X-BYTERANGE:18446744073709551000@2000\nclip0.ts\n"), gaps}) {
    Peers peers;
    const std::string path = peers.File("clip.m3u8");
    NumberedClip{.options = H264 + "-an -hls_time 0.4 -hls_list_size 0", .frames = Frames}.Write(path);
    const std::vector<uint8_t> bytes = ReadFile(path);
    std::string list(bytes.begin(), bytes.end());
    // The claim goes in front of the first real segment, so the client has to get past it to show
    // any of the clip's own list.
    peers.directory.Write("clip.m3u8", list.insert(list.find("#EXTINF"), claim));
    Client client(peers.ServeWeb() + "/clip.m3u8");
    client.Start();
    // The message is cut to 40 characters, as the second claim is megabytes long.
    EXPECT_TRUE(client.WaitForFrame(Frames - 1)) << claim.substr(0, 40);
  }
}

TEST(HlsClient, AServerThatDeletesAllAtItsEndEndsTheStream) {
  Peers peers;
  const std::string path = peers.File("clip.m3u8");
  NumberedClip{.options = H264 + "-an -hls_time 0.4 -hls_flags omit_endlist", .frames = 50}.Write(path);
  Client client(peers.ServeWeb() + "/clip.m3u8");
  client.Start();
  // A frame proves that the client has read the first playlist before it is overwritten.
  ASSERT_TRUE(client.WaitForFrame(0));
  // The new playlist is at segment 99, has no segments and is marked as ended. What the client
  // might still wait for will not come, so it has to report the end.
  peers.directory.Write("clip.m3u8", "#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXT-X-MEDIA-SEQUENCE:99\n#EXT-X-ENDLIST\n");
  EXPECT_TRUE(client.WaitForFailure());
}

TEST(HlsClient, AnOutageIsNotSeenInAFile) {
  PrivateNetwork network;
  // There is no LiveServer here to enter the network, and Fail() needs it. The web servers started
  // in the loop then belong to it too.
  ASSERT_TRUE(network.Enter());
  for (const std::string name : {"clip.mp4", "clip.ts"}) {
    SCOPED_TRACE(name);
    Peers peers;
    const std::string noisy = "-vf noise=alls=10:allf=t -b:v 4M "; // the sockets hold less than a second of it
    NumberedClip{.options = H264 + noisy + "-c:a aac", .frames = 200}.Write(peers.File(name));
    Client client(peers.ServeWeb() + "/" + name);
    client.Start();
    ASSERT_TRUE(client.WaitForFrame(20));
    LiveServer::Fail(3s);
    // From frame 20 to beyond 50 are more than 1.2 s of video, shown while the link was down. The
    // sockets hold less than a second, so the rest must have come from what the client had read
    // ahead.
    EXPECT_GT(client.Seen().numbers.back(), 50);
    ASSERT_TRUE(client.WaitForFailure()); // the end
    EXPECT_EQ(client.Seen().numbers, Counting(0, 200));
  }
}

// Each of these segments has its time in a tag in front, in units of 1/90000 s. Their playlist still has the mark of a
// break that has left the other.
TEST(HlsClient, AudioInPlainAacKeepsItsPlace) {
  // A segment has 50 packets of 1024 samples, which at 48000 Hz last about 1.067 s. Its borders
  // therefore don't fall on those of the video segments.
  constexpr int Frames = 100, ToneFrame = 70, PacketSamples = 1024, SegmentPackets = 50;
  constexpr size_t HeaderBytes = 7;
  Peers peers;
  const double toneStart = ToneFrame * FramePeriod;
  NumberedClip{.options = H264 + "-an -hls_time 1 -hls_list_size 0", .frames = Frames}.Write(peers.File("video.m3u8"));
  NumberedClip{.options = "-map 0 -f null - -map 1 -c:a aac -f adts", .frames = Frames, .toneStart = toneStart}.Write(
      peers.File("all"));
  // The video's times don't have to begin at 0 in the transport stream. The tags of the sound
  // count from the same start, or the two would be shifted against each other.
  const double start = ReadMediaFile(peers.File("video0.ts")).video.at(0).frames.at(0).time;
  const std::vector<uint8_t> audio = ReadFile(peers.File("all"));
  std::string playlist = "#EXTM3U\n#EXT-X-TARGETDURATION:2\n#EXT-X-DISCONTINUITY\n", segment;
  int count = 0;
  const auto finish = [&] {
    const std::string name = std::to_string(count) + ".aac";
    peers.directory.Write(name, segment);
    playlist += "#EXTINF:" + std::to_string(SegmentPackets * PacketSamples / 48000.) + ",\n" + name + "\n";
    segment.clear();
  };
  for (size_t at = 0, size; at + HeaderBytes < audio.size(); at += size, ++count) {
    // The length of an ADTS packet, its header included, has 13 bits: the last two of byte 3, all
    // of byte 4 and the first three of byte 5. With 0, 46 and 3 in these places it is 46 * 8 + 3 =
    // 371 bytes.
    size = size_t(audio[at + 3] & 3) << 11 | size_t(audio[at + 4]) << 3 | audio[at + 5] >> 5;
    if (segment.empty()) {
      // For the segment that begins with packet 50 this is the start plus 49 * 1024 / 48000 s, or
      // 94080 units after it. The first segment begins one packet before the video.
      const auto time = uint64_t((start + (count - 1) * PacketSamples / 48000.) * 90000); // one packet is priming
      std::string value = "com.apple.streaming.transportStreamTimestamp";
      value += '\0';
      // Eight bytes with the highest first, as the tag requires. The conversion to char keeps the
      // lowest eight bits of each shifted value.
      for (int shift = 56; shift >= 0; shift -= 8) value += char(time >> shift);
      // The zeros are added as strings of a given length, since a literal would end at its first
      // zero. The sizes, 53 for the value and 63 for the frame, are below 128, so one byte holds
      // each in the seven-bit form that ID3 uses.
      const std::string frame = "PRIV" + std::string(3, '\0') + char(value.size()) + std::string(2, '\0') + value;
      segment = "ID3\4" + std::string(5, '\0') + char(frame.size()) + frame;
    }
    segment.append(audio.begin() + std::ptrdiff_t(at), audio.begin() + std::ptrdiff_t(at + size));
    // Packets 49, 99 and so on complete a segment. The next packet finds it empty and puts a new
    // tag in front.
    if (count % SegmentPackets == SegmentPackets - 1) finish();
  }
  finish();
  peers.directory.Write("sound.m3u8", playlist + "#EXT-X-ENDLIST\n");
  // The group's name has a comma inside the quotation marks, so video and sound are matched only
  // if the attributes are split with regard to them.
  peers.directory.Write("all.m3u8",
                        "#EXTM3U\n#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID=\"a,b\",URI=\"sound.m3u8\"\n"
                        "#EXT-X-STREAM-INF:BANDWIDTH=1000,AUDIO=\"a,b\"\nvideo.m3u8\n");
  Client client(peers.ServeWeb() + "/all.m3u8");
  client.Start();
  ASSERT_TRUE(client.WaitForFailure());
  const Received seen = client.Seen();
  EXPECT_EQ(seen.numbers, Counting(0, Frames));
  EXPECT_NEAR(seen.toneTime, seen.times.at(ToneFrame), 0.04);
  // The mark of a break is in the sound's playlist alone and must not stretch the video: 99
  // periods are 3.96 s.
  EXPECT_NEAR(seen.times.back() - seen.times[0], (Frames - 1) * FramePeriod, 0.01);
}

TEST(HlsClient, AServerThatIsBusyIsAskedAgain) {
  constexpr int Frames = 50;
  Peers peers;
  NumberedClip{.options = H264 + "-c:a aac -f hls -hls_list_size 0 " + SoundApart, .frames = Frames}.Write(
      peers.File("part%v.m3u8"));
  peers.directory.Write("all.m3u8", Master);
  peers.Listen("python3 -B " + SourcePath("tests/broadcast/client/busy_peer.py ") + std::to_string(peers.port) + " " +
               peers.directory.Path());
  Client client("http://" + peers.Address() + "/all.m3u8");
  client.Start();
  ASSERT_TRUE(client.WaitForFailure()); // the end
  const Received seen = client.Seen();
  EXPECT_EQ(seen.numbers, Counting(0, Frames));
  // The numbers above show that the video is whole, and this that the sound is, which comes from a
  // playlist of its own: 50 frames last 2 s.
  EXPECT_NEAR(double(seen.samples.size()) / 2 / 48000, Frames * FramePeriod, 0.3);
}

TEST(HlsClient, ARefusedKeyIsARefusedLogin) {
  Peers peers;
  peers.directory.Write("key.bin", "sixteen bytes...");
  // ffmpeg reads the key from the directory, while the playlist sends the client to /private,
  // where the web server is expected to answer with 401.
  const std::string key = peers.directory.Write("key.txt", "/private/key.bin\n" + peers.File("key.bin") + "\n");
  NumberedClip{.options = H264 + "-an -hls_list_size 0 -hls_key_info_file " + key}.Write(peers.File("clip.m3u8"));
  Client client(peers.ServeWeb() + "/clip.m3u8");
  client.Start();
  ASSERT_TRUE(client.WaitForFailure());
  EXPECT_EQ(client.Failures()[0], (Failure{ORVA_CLIENT_FAIL_UNAUTHORIZED, 401}));
}

// The playlist names a segment that the server lacks.
TEST(HlsClient, AMissingSegmentCostsNothingElse) {
  Peers peers;
  NumberedClip{.options = H264 + "-c:a aac -hls_time 0.4 -hls_list_size 0", .frames = 100}.Write(
      peers.File("clip.m3u8"));
  // The segment has the frames 30 to 39, as each has ten. The playlist was written before and
  // still names it.
  std::filesystem::remove(peers.File("clip3.ts"));
  Client client(peers.ServeWeb() + "/clip.m3u8");
  client.Start();
  ASSERT_TRUE(client.WaitForFailure());
  const Received seen = client.Seen();
  ExpectInOrder(seen.numbers, seen.times);
  std::vector<int> expected = Counting(0, 30);
  // Counting() takes a first number and a count, so this adds 40 to 99. Just the ten frames of the
  // removed segment may be missing, and none from its neighbours.
  for (const int number : Counting(40, 60)) expected.push_back(number);
  EXPECT_EQ(seen.numbers, expected);
}

} // namespace
} // namespace orva::test::client
