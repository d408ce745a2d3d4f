#include "engine/engine.h"
#include "tests/engine/network/rig.h"

#include <fstream>

namespace orva::test {
namespace {

std::string Text(const std::string& path) {
  const std::vector<uint8_t> bytes = ReadFile(path);
  return {bytes.begin(), bytes.end()};
}

void FeedSeconds(const Sender& sender, int seconds) {
  for (int number = 0; number < seconds * 30; ++number) FeedFake(sender, number, number % 15 == 0);
}

TEST(Hls, PlaysLive) {
  const TemporaryDirectory directory;
  const Sender sender(Kind::Hls);
  LUMSDK_NETWORK_SET_STREAMING_FOLDER(sender, {directory.File("new/place").c_str(), "my show", 1000, 10});
  LUMSDK_NETWORK_SET_USER_ACCOUNT(sender, "is no", "login");
  ASSERT_TRUE(LUMSDK_RUN(sender));
  const Feeder feeder(sender);
  const ChildProcess web(sender.WithPorts("python3 -m http.server -b 127.0.0.1 PORT -d ") +
                         directory.File("new/place"));
  ASSERT_TRUE(WaitUntil(
      [&] { return IsPortOpen(sender.port) && std::filesystem::exists(directory.File("new/place/my show_0.m3u8")); }));
  const std::string url = sender.WithPorts("http://127.0.0.1:PORT/my%20show_0.m3u8");
  Player players[] = {Player("-i " + url), Player("souphttpsrc location=" + url + " ! hlsdemux ! decodebin")};
  for (Player& player : players) EXPECT_TRUE(ShowsProgram(player.Finish(), {})) << &player - players;
}

TEST(Hls, SlidesDeletesAndGoesOnAfterARestart) {
  const TemporaryDirectory directory;
  directory.Write("a_0-keep.ts", "");
  const Sender sender(Kind::Hls, {.audio = {}});
  LUMSDK_NETWORK_SET_STREAMING_FOLDER(sender, {directory.Path().c_str(), "a.m3u8", 2000, 2});
  ASSERT_TRUE(LUMSDK_RUN(sender));
  FeedSeconds(sender, 17);
  LUMSDK_STOP(sender);
  EXPECT_EQ(Text(directory.File("a_0.m3u8")),
            "#EXTM3U\n#EXT-X-VERSION:3\n#EXT-X-TARGETDURATION:2\n#EXT-X-MEDIA-SEQUENCE:7\n"
            "#EXTINF:2.000,\na_0-7.ts\n#EXTINF:1.000,\na_0-8.ts\n#EXT-X-ENDLIST\n");
  EXPECT_EQ(directory.Names(), (std::vector<std::string>{"a_0-4.ts", "a_0-5.ts", "a_0-6.ts", "a_0-7.ts", "a_0-8.ts",
                                                         "a_0-keep.ts", "a_0.m3u8"}));

  ASSERT_TRUE(LUMSDK_RUN(sender));
  FeedSeconds(sender, 1);
  LUMSDK_STOP(sender);
  EXPECT_TRUE(Text(directory.File("a_0.m3u8"))
                  .ends_with("SEQUENCE:8\n#EXTINF:1.000,\na_0-8.ts\n#EXT-X-DISCONTINUITY\n#EXTINF:1.000,\na_0-9.ts\n"
                             "#EXT-X-ENDLIST\n"));
  EXPECT_EQ(directory.Names(), (std::vector<std::string>{"a_0-5.ts", "a_0-6.ts", "a_0-7.ts", "a_0-8.ts", "a_0-9.ts",
                                                         "a_0-keep.ts", "a_0.m3u8"}));

  const auto yesterday = std::filesystem::file_time_type::clock::now() - std::chrono::hours(24);
  std::filesystem::last_write_time(directory.File("a_0.m3u8"), yesterday);
  ASSERT_TRUE(LUMSDK_RUN(sender));
  EXPECT_EQ(directory.Names(), std::vector<std::string>{"a_0-keep.ts"});
  FeedSeconds(sender, 1);
  LUMSDK_STOP(sender);
  EXPECT_EQ(directory.Names(), (std::vector<std::string>{"a_0-10.ts", "a_0-keep.ts", "a_0.m3u8"}));
}

TEST(Hls, AnOutageOfTheSourceMakesNoSegmentLong) {
  constexpr int AnHour = 3600 * 30;
  const TemporaryDirectory directory;
  const Sender sender(Kind::Hls, {.audio = {}});
  LUMSDK_NETWORK_SET_STREAMING_FOLDER(sender, {directory.Path().c_str(), "a.m3u8", 1000, 5});
  ASSERT_TRUE(LUMSDK_RUN(sender));
  for (int number = 0; number < 45; ++number) FeedFake(sender, number, number % 15 == 0);
  for (int number = 5; number < 60; ++number) FeedFake(sender, AnHour + number, number % 15 == 0);
  LUMSDK_STOP(sender);
  EXPECT_EQ(Text(directory.File("a_0.m3u8")),
            "#EXTM3U\n#EXT-X-VERSION:3\n#EXT-X-TARGETDURATION:1\n#EXT-X-MEDIA-SEQUENCE:0\n"
            "#EXTINF:1.000,\na_0-0.ts\n#EXTINF:0.500,\na_0-1.ts\n"
            "#EXT-X-DISCONTINUITY\n#EXTINF:1.000,\na_0-2.ts\n#EXTINF:0.500,\na_0-3.ts\n#EXT-X-ENDLIST\n");
}

TEST(Hls, WhileOnlyTheVideoIsAwayTheListGoesOnWithItsAudio) {
  const TemporaryDirectory directory;
  const Sender sender(Kind::Hls);
  LUMSDK_NETWORK_SET_STREAMING_FOLDER(sender, {directory.Path().c_str(), "a.m3u8", 1000, 20});
  ASSERT_TRUE(LUMSDK_RUN(sender));
  for (int number = 0; number < 210; ++number) {
    if (number < 45 || number >= 180) FeedFake(sender, number, number % 15 == 0);
    const uint8_t audio[100] = {};
    const int64_t time = number * TicksPerSecond / 30;
    LUMSDK_NETWORK_SET_AUDIO_STREAM_BUFFER_EX(sender, 0, 0, audio, sizeof audio, time);
  }
  EXPECT_TRUE(WaitUntil([&] { return LUMSDK_NETWORK_TAKE_KEY_FRAME_REQUEST(sender, 0); }, std::chrono::seconds(3)));
  LUMSDK_STOP(sender);
  EXPECT_EQ(Text(directory.File("a_0.m3u8")),
            "#EXTM3U\n#EXT-X-VERSION:3\n#EXT-X-TARGETDURATION:3\n#EXT-X-MEDIA-SEQUENCE:0\n"
            "#EXTINF:1.000,\na_0-0.ts\n#EXTINF:2.512,\na_0-1.ts\n#EXTINF:1.000,\na_0-2.ts\n#EXTINF:1.000,\na_0-3.ts\n"
            "#EXTINF:0.988,\na_0-4.ts\n#EXTINF:0.500,\na_0-5.ts\n#EXT-X-ENDLIST\n");
}

TEST(Hls, NoTwoServersWriteOnePlaylist) {
  const TemporaryDirectory directory;
  const Sender first(Kind::Hls), second(Kind::Hls), third(Kind::Hls);
  for (const Sender* sender : {&first, &second})
    LUMSDK_NETWORK_SET_STREAMING_FOLDER(*sender, {directory.Path().c_str(), "a"});
  LUMSDK_NETWORK_SET_STREAMING_FOLDER(third, {directory.Path().c_str(), "b"});
  ASSERT_TRUE(LUMSDK_RUN(first));
  EXPECT_FALSE(LUMSDK_RUN(second));
  EXPECT_TRUE(LUMSDK_RUN(third));
  LUMSDK_STOP(first);
  EXPECT_TRUE(LUMSDK_RUN(second));
  EXPECT_FALSE(LUMSDK_RUN(first));
}

// The players know only the playlist and what it names.
TEST(Hls, WithAKeyPlaysEncryptedAlsoAcrossARestart) {
  const TemporaryDirectory directory;
  const Sender sender(Kind::Hls, {.audio = {}});
  LUMSDK_NETWORK_SET_STREAMING_FOLDER(sender, {directory.Path().c_str(), "a", 1000, 10});
  LUMSDK_NETWORK_SET_ENCRYPT_KEY(sender, "sesame");
  for (const int run : {1, 2}) {
    ASSERT_TRUE(LUMSDK_RUN(sender)) << run;
    FeedSeconds(sender, 2);
    LUMSDK_STOP(sender);
  }
  const std::vector<std::string> names = directory.Names();
  EXPECT_EQ(std::ranges::count_if(names, [](const std::string& name) { return name.ends_with(".key.ts"); }), 2);
  const std::string stuffing(16, '\xFF'); // as in each table of a transport stream
  EXPECT_EQ(Text(directory.File("a_0-0.ts")).find(stuffing), std::string::npos);
  for (const char* number : {"0", "1", "2", "3"})
    EXPECT_EQ(std::filesystem::file_size(directory.File("a_0-" + std::string(number) + ".ts")) % 16, 0u);
  EXPECT_EQ(CountPackets(directory.File("a_0.m3u8")), 4 * 30);
}

TEST(Hls, AKeyGoesWithTheLastSegmentThatItOpensAlsoAfterSeveralRestarts) {
  const TemporaryDirectory directory;
  const Sender sender(Kind::Hls, {.audio = {}});
  LUMSDK_NETWORK_SET_STREAMING_FOLDER(sender, {directory.Path().c_str(), "a", 1000, 2});
  LUMSDK_NETWORK_SET_ENCRYPT_KEY(sender, "sesame");
  for (const int run : {0, 1, 2, 3}) {
    ASSERT_TRUE(LUMSDK_RUN(sender)) << run;
    FeedSeconds(sender, 2);
    LUMSDK_STOP(sender);
  }
  const std::vector<std::string> names = directory.Names();
  EXPECT_FALSE(std::ranges::count(names, "a_0-2.ts"));
  EXPECT_TRUE(std::ranges::count(names, "a_0-3.ts")); // the second run's last
  EXPECT_EQ(std::ranges::count_if(names, [](const std::string& name) { return name.ends_with(".key.ts"); }), 3);
  EXPECT_EQ(CountPackets(directory.File("a_0.m3u8")), 2 * 30);
}

// Whoever can write to a web server's directory must not choose which files the host's process deletes.
TEST(Hls, DeletesOnlyKeysThatItHasWritten) {
  const TemporaryDirectory root;
  const std::string ours = "a_0-fedcba9876543210.key.ts";
  const std::string others[] = {
      root.File("absolute.key.ts"), "../above.key.ts", "../a_0-0123456789abcdef.key.ts", "plain.ts", "a_0-note.key.ts",
      "b_0-0123456789abcdef.key.ts"};
  const std::filesystem::path directory = root.File("site");
  std::filesystem::create_directory(directory);
  const auto write = [&](const std::string& name, const std::string& text) { std::ofstream(directory / name) << text; };
  for (const auto age : {std::chrono::hours(0), std::chrono::hours(24)}) {
    std::string playlist = "#EXTM3U\n#EXT-X-TARGETDURATION:1\n";
    int number = 0;
    const auto list = [&](const std::string& key) {
      const std::string segment = "a_0-" + std::to_string(number++) + ".ts";
      for (const std::string& name : {segment, key}) write(name, "");
      playlist += "#EXT-X-KEY:METHOD=AES-128,URI=\"" + key + "\"\n#EXTINF:1.000,\n" + segment + "\n";
    };
    for (const std::string& key : others) list(key);
    list(ours);
    write("a_0.m3u8", playlist);
    std::filesystem::last_write_time(directory / "a_0.m3u8", std::filesystem::file_time_type::clock::now() - age);

    const Sender sender(Kind::Hls, {.audio = {}});
    LUMSDK_NETWORK_SET_STREAMING_FOLDER(sender, {directory.c_str(), "a", 1000, 1});
    ASSERT_TRUE(LUMSDK_RUN(sender));
    FeedSeconds(sender, 5);
    LUMSDK_STOP(sender);
    for (const std::string& key : others) EXPECT_TRUE(std::filesystem::exists(directory / key)) << key;
    EXPECT_FALSE(std::filesystem::exists(directory / ours)) << age.count();
    EXPECT_FALSE(std::filesystem::exists(directory / "a_0-0.ts")) << age.count();
  }
}

TEST(Hls, DoesNotGoOnWithAListOfSomebodyElse) {
  for (const char* entry : {"a_0-3.ts\n", "#EXT-X-KEY:METHOD=SAMPLE-AES,URI=\"k\"\n#EXTINF:1.000,\na_0-3.ts\n"}) {
    const TemporaryDirectory directory;
    directory.Write("a_0-3.ts", "");
    directory.Write("a_0.m3u8", "#EXTM3U\n" + std::string(entry));
    const Sender sender(Kind::Hls, {.audio = {}});
    LUMSDK_NETWORK_SET_STREAMING_FOLDER(sender, {directory.Path().c_str(), "a"});
    ASSERT_TRUE(LUMSDK_RUN(sender)) << entry;
    FeedSeconds(sender, 1);
    LUMSDK_STOP(sender);
    EXPECT_EQ(directory.Names(), (std::vector<std::string>{"a_0-4.ts", "a_0.m3u8"})) << entry;
  }
}

TEST(Hls, ReportsADirectoryThatHasGoneAndRecovers) {
  const TemporaryDirectory directory;
  const Sender sender(Kind::Hls, {.audio = {}});
  LUMSDK_NETWORK_SET_STREAMING_FOLDER(sender, {directory.File("live").c_str(), "a"});
  ASSERT_TRUE(LUMSDK_RUN(sender));
  int number = 0;
  const auto feed = [&] { return FeedFake(sender, number += 30, true); };
  std::filesystem::remove(directory.File("live"));
  EXPECT_TRUE(WaitUntil([&] { return !feed(); }));
  std::filesystem::create_directory(directory.File("live"));
  EXPECT_TRUE(WaitUntil(feed));
}

} // namespace
} // namespace orva::test
