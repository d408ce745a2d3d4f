// This tests files as phones and broadcasters make them: HE-AAC, rotated and anamorphic video, HDR.
#include "tests/files/transcoder_host.h"
#include "tests/support/german_locale.h"
#include "tests/support/paths.h"

#include <set>
#include <sstream>

namespace orva::test {
namespace {

struct HeAacFile {
  const char *name, *stream, *container;
  double delay; // seconds that the encoder has put in front
};
void PrintTo(const HeAacFile& file, std::ostream* stream) { *stream << file.name; }

class HeAac : public Editing, public testing::WithParamInterface<HeAacFile> {
 protected:
  // No encoder of Debian makes it. These streams have the beeps of Clip, and begin with the delay of their encoder.
  const std::string stream = SourcePath(std::string("tests/files/media/") + GetParam().stream);

  // The offset applies to the input after it, which is the audio. Moving that forward by the
  // encoder's delay, such as 0.105 s, puts the beeps back in step with the video. Both streams are
  // copied, so the packets stay as they are in the media folder.
  std::string HeAacClip() const {
    const std::string video = Clip("video.mp4", H264 + "-an"), path = directory.File(GetParam().container);
    Ffmpeg("-i " + video + " -itsoffset -" + std::to_string(GetParam().delay) + " -i " + stream + " -c copy '" + path +
           "'");
    return path;
  }
};

TEST_P(HeAac, IsReadCutJoinedRepairedAndTranscoded) {
  const std::string path = HeAacClip();
  const Player player(path);
  EXPECT_EQ(player.audioFormat, uint32_t(ORVA_AUDIO_AAC_ADTS));
  std::vector<uint8_t> packets;
  for (uint32_t number = 0; number < player.audioPackets; ++number) {
    // The size goes in as the room in the buffer and comes back as the length of the packet, so it
    // is set anew for each call. The length field of ADTS has 13 bits, so no packet exceeds 8191
    // bytes.
    std::vector<uint8_t> packet(8192);
    uint32_t size = 8192;
    ASSERT_EQ(ORVA_GET_AUDIO_FILE_STREAM_BUFFER(player, number, packet.data(), &size, nullptr), 0u);
    packets.insert(packets.end(), packet.begin(), packet.begin() + size);
  }
  // The packets in a row must give the source file byte for byte, including the ADTS headers,
  // which containers such as Matroska don't store.
  EXPECT_EQ(packets, ReadFile(stream));

  // A packet lasts 2048 / 48000 = 0.043 s, and a copied stream can be cut just between packets.
  // That can be off by 0.021 s, and the rest is a margin.
  constexpr double HalfAPacket = 0.025;
  // The ranges are 2 to 3 s and then 0 to 2 s, so at 25 frames a second frames 50 to 74 come
  // before 0 to 49.
  ASSERT_EQ(ORVA_EXPORT_FILE_EX(player, out.c_str(), nullptr, 2, 2.0, 3.0, 0.0, 2.0), 0u);
  ExpectSeamless(out, Frames({{50, 75}, {0, 50}}), HalfAPacket);
  // Many players count the packets, and ignore their times.
  ChildProcess probe("ffprobe -v error -select_streams a -show_entries packet=duration_time -of default=nk=1:nw=1 " +
                     out);
  EXPECT_EQ(probe.Wait(), 0);
  std::istringstream durations(probe.Output());
  for (double duration; durations >> duration;) EXPECT_NEAR(duration, 2048.0 / 48000, 0.001);
  // The loop ends at the first text that isn't a number. This tells the real end of the output
  // from a packet without a duration.
  EXPECT_TRUE(durations.eof());
  ASSERT_EQ(ORVA_MERGE_FILES(path.c_str(), path.c_str(), out.c_str(), nullptr), 0u);
  const MediaFile merged = ReadMediaFile(out); // with all of its audio, which is longer than the video
  ASSERT_TRUE(Plays(merged, 1, 1));
  // The clip has 4 s, or 100 frames, and is joined to itself.
  EXPECT_EQ(merged.video[0].Numbers(), Frames({{0, 100}, {0, 100}}));
  ExpectConstantRate(merged.video[0]);
  ExpectInSync(merged, HalfAPacket);
  ASSERT_EQ(Transcoder(path).Start(out), 0u);
  ExpectInSync(ReadMediaFile(out));
  // The head of the file describes it long before its first packet.
  const std::string silent = Clip("silent.mp4", H264 + "-an", 12);
  for (const char* name : {"out.mp4", "out.flv", "out.avi"}) {
    ASSERT_EQ(ORVA_MERGE_FILES(silent.c_str(), path.c_str(), directory.File(name).c_str(), nullptr), 0u);
    const MediaFile joined = ReadMediaFile(directory.File(name));
    ASSERT_TRUE(Plays(joined, 1, 1)) << name;
    // The silent clip lasts 12 s and the beep comes 0.5 s into the second one, so it belongs at
    // 12.5 s.
    EXPECT_NEAR(ToneStart(joined.audio[0]) - joined.video[0].frames[0].time, 12.5, 0.03) << name;
  }
  const std::string plain = Clip("plain.mp4", H264 + "-c:a aac");
  // This one has ordinary AAC, and both are in the formats of one audio track that copying can't
  // reconcile.
  ExpectRefusal(5, [&] { return ORVA_MERGE_FILES(path.c_str(), plain.c_str(), out.c_str(), nullptr); });

  // Without its last 3000 bytes the file is like a recording that broke off. The repair may lose
  // some of the 100 frames, but more than 80 must remain.
  std::filesystem::resize_file(path, std::filesystem::file_size(path) - 3000);
  ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
  const MediaFile repaired = ReadMediaFile(out);
  ASSERT_TRUE(Plays(repaired, 1, 1));
  EXPECT_GT(repaired.video[0].frames.size(), 80u);
  // Frame 13 is shown at 13 / 25 = 0.52 s and the beep starts at 0.50 s, so a lag of -0.02 s is
  // right.
  EXPECT_NEAR(ToneLag(repaired.video[0], repaired.audio[0], 13), -0.02, HalfAPacket);
}

// The three containers store the audio in different ways: Matroska and FLV keep the configuration
// apart from the packets, and a transport stream repeats it in the ADTS headers.
INSTANTIATE_TEST_SUITE_P(Files, HeAac,
                         testing::Values(HeAacFile{"InMatroska", "he_aac.aac", "a.mkv", 0.105},
                                         HeAacFile{"InATransportStream", "he_aac.aac", "a.ts", 0.105},
                                         HeAacFile{"SecondVersion", "he_aac_v2.aac", "a.flv", 0.148}),
                         testing::PrintToStringParamName());

using HeAacVersions = Editing;

// They have the same rate and channels, but the second codes one of two.
TEST_F(HeAacVersions, DoNotJoin) {
  const std::string video = Clip("video.mp4", H264 + "-an");
  std::vector<std::string> paths;
  for (const char* name : {"he_aac", "he_aac_v2"}) {
    paths.push_back(directory.File(std::string(name) + ".ts"));
    Ffmpeg("-i " + video + " -i " + SourcePath("tests/files/media/") + name + ".aac -c copy " + paths.back());
  }
  // Both orders are tried, as !first is 1 for 0 and 0 for 1. The refusal must not depend on which
  // version comes first.
  for (int first = 0; first < 2; ++first)
    ExpectRefusal(5,
                  [&] { return ORVA_MERGE_FILES(paths[first].c_str(), paths[!first].c_str(), out.c_str(), nullptr); });
}

// Returns what ffprobe says, without the order of the containers.
std::multiset<std::string> Probe(const std::string& path, const std::string& entries) {
  // The options leave out keys and section names, so that just the values remain. The entries are
  // pasted into the command, which lets a caller add options such as -select_streams behind them.
  ChildProcess probe("ffprobe -v error -of default=nk=1:nw=1 -show_entries " + entries + " " + path);
  EXPECT_EQ(probe.Wait(), 0);
  std::istringstream output(probe.Output());
  // Unlike a set, this also notices when a value is there once too often or once too few.
  std::multiset<std::string> values;
  for (std::string line; std::getline(output, line);) values.insert(line);
  return values;
}

class PhoneVideo : public Editing {
 protected:
  void ExpectToKeep(const std::string& source, const std::string& entries) const {
    SCOPED_TRACE(source);
    const std::multiset<std::string> original = Probe(source, entries);
    // The operation runs while the arguments are evaluated, so its output is complete when the
    // lambda probes it. Each operation overwrites the same output.
    const auto expect = [&](const char* operation, uint32_t status) {
      EXPECT_EQ(status, 0u) << operation;
      EXPECT_EQ(Probe(out, entries), original) << operation;
    };
    expect("export", ORVA_EXPORT_FILE(Player(source), 1, 3, out.c_str(), 0));
    expect("merge", ORVA_MERGE_FILES(source.c_str(), source.c_str(), out.c_str(), nullptr));
    const std::string own = directory.File("own.mp4");
    // The result of the merge moves away here, because the repair writes to that path. The repair
    // is then tried on the source and on a file of our own making.
    std::filesystem::rename(out, own);
    for (const std::string& repaired : {source, own}) expect("repair", ORVA_REPAIR_FILE(repaired.c_str(), out.c_str()));
    expect("transcoder", Transcoder(source).Start(out));
  }
};

TEST_F(PhoneVideo, KeepsItsRotationShapeAndColorsInEveryOperation) {
  const std::string portrait = Clip("upright.mov", H264 + "-c:a aac"), rotated = directory.File("rotated.mov");
  // A picture of 128 by 96 is already 4:3, so this states square pixels without changing the
  // shape. The video is copied, and the rotation is set afterwards in the finished file.
  Ffmpeg("-i " + portrait + " -c copy -aspect 4:3 -color_range tv " + rotated);
  SetRotation(rotated, 90);
  const std::string sources[] = {
      rotated, Clip("wide.mp4", H264 + "-c:a aac -vf setsar=4/3,setparams=range=tv:colorspace=bt709:color_trc=bt709"),
      Clip("hdr.mp4", OpenGopH265 +
                          "-c:a aac -pix_fmt yuv420p10 -tag:v hvc1 -vf setsar=1/2,"
                          "setparams=range=tv:colorspace=bt2020nc:color_primaries=bt2020:color_trc=smpte2084")};
  // The last words of the entries are an option for ffprobe, which limits it to the video.
  for (const std::string& source : sources)
    ExpectToKeep(source,
                 "stream=sample_aspect_ratio,color_range,color_space,color_transfer,color_primaries:"
                 "stream_side_data=rotation -select_streams v");
  // Both have the same coded pictures and differ in what the container says of them. One track has
  // one rotation, so one half would lie on its side.
  ExpectRefusal(5, [&] { return ORVA_MERGE_FILES(portrait.c_str(), rotated.c_str(), out.c_str(), nullptr); });
}

// MP4 has one shape of pixels and one set of colors for all frames. In a transport stream each frame tells its own.
TEST_F(PhoneVideo, DoesNotJoinWhatWouldLookWrongBehindIt) {
  const std::string plain = Clip("plain.mp4", H264), stream = directory.File("out.ts");
  for (const char* other : {"-vf setsar=64/45", "-vf setparams=range=pc", "-vf setparams=colorspace=bt709",
                            "-vf setparams=colorspace=bt2020nc:color_primaries=bt2020:color_trc=smpte2084"}) {
    SCOPED_TRACE(other);
    const std::string source = Clip("other.mp4", H264 + other);
    // The same pair is refused for MP4 and accepted for a transport stream, so the reason is the
    // container and not the clips.
    ExpectRefusal(5, [&] { return ORVA_MERGE_FILES(plain.c_str(), source.c_str(), out.c_str(), nullptr); });
    EXPECT_EQ(ORVA_MERGE_FILES(plain.c_str(), source.c_str(), stream.c_str(), nullptr), 0u);
  }
}

TEST_F(PhoneVideo, KeepsItsTagsAndItsLanguageInEveryOperation) {
  const std::string tags =
      "-c:a aac -metadata creation_time=2023-05-06T07:08:09Z -metadata location=+47.1000+011.2000/ "
      "-metadata title=Gr\u00FC\u00DFe -metadata artist=Somebody -metadata album=Trips -metadata album_artist=All "
      "-metadata composer=Me -metadata copyright=Mine -metadata description=Long -metadata track=3 "
      "-metadata:s:a language=fra ";
  const std::string phone = Clip("phone.mov", H264 + tags), tablet = Clip("tablet.mkv", H264 + tags);
  // This locale writes decimals with a comma. A location or time that went through it could come
  // out as +47,1000.
  const GermanLocale german;
  for (const std::string& source : {phone, tablet})
    ExpectToKeep(source,
                 "format_tags=creation_time,location,title,artist,album,album_artist,composer,copyright,description,"
                 "track:stream_tags=language -select_streams a");
}

TEST_F(PhoneVideo, IsTranscodedUprightWhereTheContainerHasNoRotation) {
  for (const auto& [codec, name] :
       {std::pair(H264, "out.ts"), {H264, "out.flv"}, {OpenGopH265 + "-pix_fmt yuv420p10 ", "deep.ts"}}) {
    SCOPED_TRACE(name);
    // The picture is turned a quarter to the left and becomes 96 by 128, and the rotation of 90
    // undoes that. The clip lasts 2 s, which are the 50 frames expected below.
    const std::string phone = Clip("lying.mov", codec + "-c:a aac -vf transpose=cclock", 2);
    SetRotation(phone, 90);
    const std::string upright = directory.File(name);
    ASSERT_EQ(Transcoder(phone).Start(upright), 0u);
    ExpectWholeClip(upright, 50);
    const VideoTrack video = ReadMediaFile(upright).video.at(0);
    EXPECT_EQ(std::pair(video.width, video.height), std::pair(128, 96));
    // The size would also fit a picture that is upside down, so the picture itself is looked at.
    EXPECT_TRUE(HasBars(video.first));
  }
}

using Photo = Editing;

TEST_F(Photo, IsPlayedAsThePhoneWasHeld) {
  const std::string path = directory.File("a.jpg");
  // A transpose of 2 is a quarter turn to the left, as in the test above. The number 7 can be read
  // at the end only if the player has turned the picture back.
  NumberedClip{.options = "-an -vf transpose=2 -q:v 2 -update 1", .frames = 1, .firstNumber = 7}.Write(path);
  SetQuarterTurn(path);
  Player player(path);
  EXPECT_EQ(std::pair(player.width, player.height), std::pair(128u, 96u));
  ASSERT_TRUE(player.PlayToEnd());
  EXPECT_EQ(player.Numbers(), std::vector{7});
}

} // namespace
} // namespace orva::test
