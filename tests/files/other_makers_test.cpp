// This tests files as cameras, phones, editors and streaming sites write them. The judge is ffmpeg: every frame that it
// decodes from the source must be in the result, to the bit.
#include "tests/files/hand_made_h264.h"
#include "tests/files/transcoder_host.h"

#include <random>

namespace orva::test {
namespace {

using Hashes = std::vector<std::string>;

Hashes FramesOf(const std::string& path) {
  ChildProcess ffmpeg("ffmpeg -v quiet -nostdin -i " + path + " -map 0:v:0 -fps_mode passthrough -f framemd5 -");
  EXPECT_EQ(ffmpeg.Wait(), 0);
  Hashes hashes;
  std::istringstream text(ffmpeg.Output());
  for (std::string line; std::getline(text, line);)
    if (line.starts_with("0,")) hashes.push_back(line.substr(line.rfind(',') + 1));
  return hashes;
}

// Returns the number of frames in an AVI file, with the empty ones.
int PlacesIn(const std::string& avi) {
  ChildProcess probe("ffprobe -v error -select_streams v -show_entries stream=nb_frames -of csv=p=0 " + avi);
  EXPECT_EQ(probe.Wait(), 0);
  return std::stoi(probe.Output());
}

// Whether the frames are all from that file, and in its order.
bool AreAmong(const Hashes& whole, const Hashes& frames) {
  auto at = whole.begin();
  return std::ranges::all_of(frames, [&](const std::string& frame) {
    at = std::find(at, whole.end(), frame);
    return at != whole.end() && (++at, true);
  });
}

struct MadeFile {
  const char *name, *container;
  std::function<void(const std::string& path)> write;
  size_t frames;
};
void PrintTo(const MadeFile& file, std::ostream* stream) { *stream << file.name; }

std::function<void(const std::string&)> Encoded(const std::string& options) {
  return [=](const std::string& path) {
    Ffmpeg("-f lavfi -i testsrc2=s=128x96:r=25 -t 4 -threads 1 -pix_fmt yuv420p " + options + " " + path);
  };
}

std::function<void(const std::string&)> HandMade(const HandMadeH264& video) {
  return [=](const std::string& path) { video.Write(path, 100); };
}

const std::string X264 = "-c:v libx264 -preset medium -x264-params ";
const std::string X265 = "-c:v libx265 -preset fast -x265-params log-level=none:pools=none:";

// Some cameras put data of their own before each slice. Others state them too long, with old data at the end.
std::function<void(const std::string&)> WithOddBytes(const std::string& options, const std::string& before,
                                                     const std::string& behind) {
  return [=](const std::string& path) {
    const std::string startCode("\0\0\1", 3), stream = path + ".h264";
    Encoded(X264 + "bframes=0:keyint=25:" + options)(stream);
    const std::string bytes = Content(stream);
    std::string odd;
    for (size_t at = 0, end; at < bytes.size(); at = end) {
      end = std::min(bytes.find(startCode, at + 1), bytes.size());
      const std::string unit = bytes.substr(at, end - at);
      const int type = unit.starts_with(startCode) ? unit[3] & 31 : 0;
      odd += type == 1 ? before + unit + behind : type == 5 ? before + unit : unit;
    }
    std::ofstream(stream, std::ios::binary) << odd;
    Ffmpeg("-r 25 -i " + stream + " -c copy " + path);
  };
}

// Some software has marked the encoder's message as a slice.
void WriteWithMessageAsSlice(const std::string& path) {
  constexpr char MessageMark[] = "\334\105\351\275", SliceOfKeyFrame = 5;
  constexpr size_t MarkAt = 5; // behind the unit's first byte
  Encoded(X264 + "bframes=2:keyint=25")(path);
  std::string bytes = Content(path);
  bytes.at(bytes.find(MessageMark) - MarkAt) = SliceOfKeyFrame;
  std::ofstream(path, std::ios::binary) << bytes;
}

// Some muxers leave out the table that tells when frames are shown.
void WriteWithoutPts(const std::string& path) {
  Encoded(X264 + "bframes=3:keyint=25:open-gop=1")(path);
  std::string bytes = Content(path);
  for (const char* box : {"ctts", "edts"}) bytes.replace(bytes.rfind(box), 4, "free");
  std::ofstream(path, std::ios::binary) << bytes;
}

class OtherMakers : public Editing, public testing::WithParamInterface<MadeFile> {
 protected:
  std::string Source() const {
    const std::string path = directory.File(std::string("source.") + GetParam().container);
    GetParam().write(path);
    return path;
  }
};

TEST_P(OtherMakers, RepairLosesNoIntactFrame) {
  const std::string source = Source();
  const Hashes frames = FramesOf(source);
  ASSERT_EQ(frames.size(), GetParam().frames);
  EXPECT_EQ(Diagnose(source), ORVA_DIAGNOSIS_INTACT);
  for (const char* name : {"out.mp4", "out.ts"}) {
    ASSERT_EQ(ORVA_REPAIR_FILE(source.c_str(), directory.File(name).c_str()), 0u);
    EXPECT_EQ(FramesOf(directory.File(name)), frames) << name;
    ExpectConstantRate(ReadMediaFile(directory.File(name)).video.at(0));
  }
}

TEST_P(OtherMakers, FramesHaveTheirNumbersAndJoinWithoutAStepBack) {
  const std::string source = Source();
  const Hashes frames = FramesOf(source);
  Player player(source);
  EXPECT_EQ(player.videoPackets, frames.size());
  ORVA_SET_FILE_POSITION_EX(player, 77, ORVA_POSITION_FRAMES);
  EXPECT_EQ(player.Position(ORVA_POSITION_FRAMES), 77);
  EXPECT_NEAR(player.Position(), 77.0 / Rate, 0.1); // some begin with audio alone

  ASSERT_EQ(ORVA_MERGE_FILES(source.c_str(), source.c_str(), out.c_str(), nullptr), 0u);
  Hashes twice = frames;
  twice.insert(twice.end(), frames.begin(), frames.end());
  EXPECT_EQ(FramesOf(out), twice);
  ExpectConstantRate(ReadMediaFile(out).video.at(0));
}

INSTANTIATE_TEST_SUITE_P(
    Files, OtherMakers,
    testing::Values(MadeFile{"CameraFields", "mts", HandMade({.hasFields = true}), 100},
                    MadeFile{"FieldsInMp4", "mp4", HandMade({.hasFields = true, .bFrames = 0}), 100},
                    MadeFile{"OrderCountByOne", "mov", HandMade({.orderStep = 1}), 100},
                    MadeFile{"ManyBFrames", "mp4", HandMade({.orderStep = 1, .bFrames = 5, .keyFrameStep = 30}), 100},
                    MadeFile{"Pyramid", "mp4", Encoded(X264 + "bframes=7:b-pyramid=normal:ref=6:keyint=50"), 100},
                    MadeFile{"InterlacedFrames", "ts", Encoded(X264 + "tff=1:bframes=3:keyint=25"), 100},
                    MadeFile{"OpenGops", "ts", Encoded(X265 + "bframes=4:keyint=25:min-keyint=25"), 100},
                    MadeFile{"PrivateUnits", "mp4", WithOddBytes("ref=1", {0, 0, 1, 24, 1, 2, 3}, ""), 100},
                    MadeFile{"OldBytesBehindCavlc", "mp4", WithOddBytes("cabac=0", "", " +|4"), 100},
                    MadeFile{"OldBytesBehindCabac", "mp4", WithOddBytes("cabac=1", "", " +|4"), 100},
                    MadeFile{"MessageAsSlice", "mp4", WriteWithMessageAsSlice, 100},
                    MadeFile{"DecodeTimesAlone", "mp4", WriteWithoutPts, 100},
                    MadeFile{"SegmentIndex", "mp4",
                             Encoded(X264 + "bframes=3:keyint=25 -movflags cmaf+global_sidx+frag_keyframe"), 100}),
    testing::PrintToStringParamName());

using OtherMakersFiles = Editing;

class MpegStreams : public Editing {
 protected:
  std::string Write(const char* name, const std::string& options) const {
    Encoded(options)(directory.File(name));
    return directory.File(name);
  }
};
using TransportStreams = MpegStreams;

// To a bare stream ffmpeg gives no order, but an edit list that hides as many frames as are reordered. Some muxers cut
// off the high bits of how much later a frame is shown than decoded.
TEST_F(OtherMakersFiles, FramesWithoutTheirOrderAreAllShown) {
  const std::string bare = directory.File("bare.h264"), whole = directory.File("whole.mp4");
  Encoded(X264 + "bframes=3:keyint=25")(bare);
  Encoded(X264 + "bframes=3:keyint=25")(whole);
  const Hashes frames = FramesOf(bare);
  Hashes twice = frames;
  twice.insert(twice.end(), frames.begin(), frames.end());
  for (const std::string& options :
       {"-r 25 -i " + bare + " -c copy ",
        "-i " + whole + " -c copy -bsf:v 'setts=pts=DTS+mod(PTS-DTS\\,611)' -movflags frag_keyframe "}) {
    SCOPED_TRACE(options);
    const std::string copy = directory.File("copy.mp4");
    Ffmpeg(options + copy);
    ASSERT_EQ(ORVA_REPAIR_FILE(copy.c_str(), out.c_str()), 0u);
    EXPECT_EQ(FramesOf(out), frames);
    ASSERT_EQ(ORVA_MERGE_FILES(copy.c_str(), copy.c_str(), out.c_str(), nullptr), 0u);
    EXPECT_EQ(FramesOf(out), twice);
    Player player(copy);
    EXPECT_EQ(player.videoPackets, frames.size());
    EXPECT_NEAR(player.seconds, 4, 0.09);
    double start = 0;
    for (const double number : {0, 99, 1}) {
      ORVA_SET_FILE_POSITION_EX(player, number, ORVA_POSITION_FRAMES);
      EXPECT_EQ(player.Position(ORVA_POSITION_FRAMES), number);
      if (!number) start = player.Position();
      EXPECT_NEAR(player.Position(), start + number / Rate, 0.001);
    }
  }
}

// Recorders cut a stream into parts at open GOPs, and people put them together again. The clock may start over in each.
TEST_F(TransportStreams, PartsThatWereJoinedLoseOnlyAFewFramesBetweenThem) {
  constexpr size_t MostLost = 12; // the last one of a part, and those that are shown before the next key frame
  const std::string x265 = X265 + "bframes=4:keyint=25:min-keyint=25",
                    x264 = X264 + "open-gop=1:bframes=4:keyint=25:scenecut=0:b-adapt=0", anew = "-reset_timestamps 1 ";
  for (const auto& [options, clock] :
       {std::pair(x265, std::string()), {x265, anew}, {x264, ""}, {x264, anew}, {"-c:v mpeg2video -bf 2 -g 15", ""}}) {
    SCOPED_TRACE(options + clock);
    const std::string whole = Write("whole.ts", options);
    Ffmpeg("-i " + whole + " -c copy -f segment -segment_frames 25,75 " + clock + directory.File("part%d.ts"));
    std::string joined;
    for (const char* part : {"part0.ts", "part1.ts", "part2.ts"}) {
      const std::vector<uint8_t> bytes = ReadFile(directory.File(part));
      joined.append(bytes.begin(), bytes.end());
    }
    ASSERT_EQ(ORVA_REPAIR_FILE(directory.Write("joined.ts", joined).c_str(), out.c_str()), 0u);
    const Hashes frames = FramesOf(whole), left = FramesOf(out);
    EXPECT_GE(left.size(), frames.size() - MostLost);
    EXPECT_TRUE(AreAmong(frames, left));
  }
}

// A muxer that starts anew, as where a track joins a recording, counts its packets from 0 and says so.
TEST_F(TransportStreams, CountersThatStartAnewAreNoLoss) {
  const std::string whole = Write("whole.ts", X264 + "keyint=25");
  Ffmpeg("-i " + whole + " -c copy -f segment -segment_frames 30,60 -break_non_keyframes 1 -segment_format_options " +
         "mpegts_flags=initial_discontinuity " + directory.File("part%d.ts"));
  const std::string path =
      directory.Write("joined.ts", Content(directory.File("part0.ts")) + Content(directory.File("part1.ts")) +
                                       Content(directory.File("part2.ts")));
  EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_INTACT);
  ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
  EXPECT_EQ(FramesOf(out), FramesOf(whole));
}

// A frame that is shown late may be the last one that is left of a part.
TEST_F(TransportStreams, APartBehindACutOneBeginsWhenThatIsOver) {
  const std::vector<uint8_t> whole = ReadFile(Write("whole.ts", "-c:v mpeg2video -bf 2 -g 15"));
  for (const double share : {0.5, 0.55, 0.6, 0.65}) {
    std::string joined(whole.begin(), whole.begin() + ptrdiff_t(double(whole.size()) * share));
    joined.append(whole.begin(), whole.end());
    ASSERT_EQ(ORVA_REPAIR_FILE(directory.Write("joined.ts", joined).c_str(), out.c_str()), 0u);
    const std::vector<DecodedFrame> frames = ReadMediaFile(out).video.at(0).frames;
    for (size_t i = 1; i < frames.size(); ++i) EXPECT_GT(frames[i].time - frames[i - 1].time, 0.035) << share << i;
  }
}

// A memory card still has data of an older recording, with other codecs under the same PIDs. In the middle of a file
// that costs no more than an empty sector.
TEST_F(TransportStreams, APieceOfAnOlderRecordingTakesNothingWithIt) {
  constexpr std::string_view Pmt("G\x50\0", 3);
  constexpr size_t Cluster = 4096;
  const auto read = [](const std::string& path) {
    const std::vector<uint8_t> bytes = ReadFile(path);
    return std::string(bytes.begin(), bytes.end());
  };
  const auto framesLeft = [&](const std::string& bytes) {
    const std::string path = directory.Write("damaged.ts", bytes);
    EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_DAMAGED);
    EXPECT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
    return FramesOf(out);
  };
  const std::string own = read(Write("own.ts", X265 + "keyint=25")),
                    old = read(Write("old.ts", X264 + "keyint=25 -output_ts_offset 1000"));
  const size_t place = own.size() / 2 / Cluster * Cluster, next = own.find(Pmt, place + Cluster);
  const auto expectOnlyClusterLost = [&](const std::string& whole, size_t table) {
    std::string mixed = whole, empty = whole;
    mixed.replace(place, Cluster, old, table - Cluster / 2, Cluster);
    empty.replace(place, Cluster, Cluster, '\0');
    const Hashes left = framesLeft(empty);
    EXPECT_GE(left.size(), 70u);
    EXPECT_EQ(framesLeft(mixed), left);
  };
  size_t table = old.find(Pmt, old.size() / 4);
  for (const int step : {1, 5}) { // from the number of the old table to that of the next own one
    SCOPED_TRACE(step);
    while ((old.at(table + 3) + step - own.at(next + 3)) % 16) table = old.find(Pmt, table + 1);
    expectOnlyClusterLost(own, table);
  }
}

// Streams count their frames only up to a limit, here 32. Once half of that was lost, a decoder takes the frames behind
// the gap for earlier ones, unless the stream starts over there.
TEST_F(TransportStreams, FramesBehindALongGapStayInOrder) {
  struct Gap {
    std::string options;
    size_t share, intact; // the gap is behind such a part of the file; frames from the next key frame on
  };
  for (const auto& [options, share, intact] :
       {Gap{X265 + "bframes=4:keyint=50:min-keyint=50:scenecut=0:log2-max-poc-lsb=5", 8, 50},
        Gap{X264 + "open-gop=1:bframes=4:keyint=25:min-keyint=25:scenecut=0:b-adapt=0", 12, 75},
        Gap{X264 + "open-gop=1:bframes=1:keyint=25:min-keyint=25:scenecut=0:b-adapt=0:ref=16", 12, 75}}) {
    SCOPED_TRACE(options);
    const std::string path = Write("whole.ts", options);
    const std::vector<uint8_t> bytes = ReadFile(path);
    const std::string whole(bytes.begin(), bytes.end());
    constexpr size_t PacketBytes = 188, Lost = 3;
    const size_t place = whole.size() / share / PacketBytes * PacketBytes;
    const std::string lossy =
        directory.Write("lossy.ts", whole.substr(0, place) + whole.substr(place + Lost * PacketBytes));
    ASSERT_EQ(ORVA_REPAIR_FILE(lossy.c_str(), out.c_str()), 0u);
    const Hashes frames = FramesOf(path), left = FramesOf(out);
    ASSERT_GE(left.size(), intact);
    EXPECT_LT(left.size(), intact + 15) << "the gap is too short to tell";
    EXPECT_EQ(Hashes(left.end() - ptrdiff_t(intact), left.end()),
              Hashes(frames.end() - ptrdiff_t(intact), frames.end()));
  }
}

struct DamagedFile {
  const char *name, *file;
  std::string options;
};
void PrintTo(const DamagedFile& file, std::ostream* stream) { *stream << file.name; }

class DamagedFiles : public Editing, public testing::WithParamInterface<DamagedFile> {};

// Of six groups of frames, a hole hits one or two. In a transport stream it takes fewer packets than these are counted.
TEST_P(DamagedFiles, LoseOnlyTheGroupsThatAreHit) {
  constexpr size_t LostBytes = 2048, Group = 25;
  const std::string path = directory.File(GetParam().file);
  Ffmpeg(
      "-f lavfi -i testsrc2=s=320x180:r=25:d=6 -f lavfi -i sine=d=6 -vf noise=alls=6:allf=t -pix_fmt yuv420p -c:a "
      "aac " +
      GetParam().options + " " + path);
  const Hashes whole = FramesOf(path);
  for (const double place : {0.35, 0.6}) {
    SCOPED_TRACE(place);
    std::string bytes = Content(path);
    bytes.replace(size_t(double(bytes.size()) * place) / 512 * 512, LostBytes, LostBytes, '\0');
    const std::string damaged = directory.Write("damaged", bytes);
    EXPECT_EQ(Diagnose(damaged), ORVA_DIAGNOSIS_DAMAGED);
    ASSERT_EQ(ORVA_REPAIR_FILE(damaged.c_str(), out.c_str()), 0u);
    const Hashes left = FramesOf(out);
    EXPECT_GE(left.size(), whole.size() - 2 * Group);
    EXPECT_TRUE(AreAmong(whole, left));
    const MediaFile file = ReadMediaFile(out);
    EXPECT_NEAR(file.video.at(0).frames.back().time, 6, 0.1);
  }
}

const std::string groups = "-preset veryfast -g 25 -keyint_min 25 -sc_threshold 0 ";
const DamagedFile damagedFiles[] = {
    {"Mp4", "a.mp4", "-c:v libx264 " + groups},
    {"Fragments", "a.mp4", "-c:v libx264 -movflags frag_keyframe+empty_moov+default_base_moof " + groups},
    {"Mkv", "a.mkv", "-c:v libx264 -x264-params open-gop=1 " + groups},
    {"Flv", "a.flv", "-c:v libx264 " + groups},
    {"Avi", "a.avi", "-c:v libx264 -bf 0 " + groups},
    {"Ts", "a.ts", "-c:v libx264 " + groups},
    {"H265InTs", "a.ts", "-c:v libx265 -x265-params log-level=none:keyint=25:min-keyint=25:pools=none"},
    {"Mpeg2InTs", "a.ts", "-c:v mpeg2video -g 25 -bf 2 -b:v 1500k"}};
INSTANTIATE_TEST_SUITE_P(Files, DamagedFiles, testing::ValuesIn(damagedFiles),
                         [](const auto& info) { return std::string(info.param.name); });

// Those that are decoded behind it may refer to it, but no frame behind the key frame does.
TEST_F(OtherMakersFiles, ADamagedLeadingFrameCostsOnlyTheOtherLeadingOnes) {
  constexpr int FirstLeading = 22, Leading = 4, HoleBytes = 100; // as decoded, behind the second key frame
  const std::string openGops = "bframes=4:b-adapt=0:keyint=25:min-keyint=25:scenecut=0 -vf noise=alls=20:allf=t",
                    path = directory.File("a.mkv");
  for (const std::string& options : {X264 + "open-gop=1:" + openGops, X265 + openGops}) {
    SCOPED_TRACE(options);
    Encoded(options)(path);
    const Hashes whole = FramesOf(path);
    std::string bytes = Content(path);
    ForEachFrame(path, [&](int frame, size_t position, size_t size) {
      if (frame == FirstLeading) bytes.replace(position + size / 2, HoleBytes, HoleBytes, '\0');
    });
    ASSERT_EQ(ORVA_REPAIR_FILE(directory.Write("damaged.mkv", bytes).c_str(), out.c_str()), 0u);
    const Hashes left = FramesOf(out);
    EXPECT_EQ(left.size(), whole.size() - Leading);
    EXPECT_TRUE(AreAmong(whole, left));
  }
}

// Damage to an index hides frames, or leads behind the end of the file. What refers to the lost frames must go, too.
TEST_F(OtherMakersFiles, ADamagedIndexLeavesNoWrongFrame) {
  constexpr size_t FirstEntry = 12, Entry = 4, Damaged = 10; // the tables have a number for each frame or chunk
  const std::string path = directory.File("a.mp4");
  Ffmpeg("-f lavfi -i testsrc2=s=320x180:r=25:d=4 -f lavfi -i sine=d=4 -pix_fmt yuv420p -c:a aac -c:v libx264 " +
         groups + path);
  const Hashes whole = FramesOf(path);
  for (const auto& [table, damage] :
       {std::pair("stsz", std::string(4 * Entry, '\0')), {"stco", std::string(Entry, '\x7F')}}) {
    SCOPED_TRACE(table);
    std::string bytes = Content(path);
    bytes.replace(bytes.find(table) + FirstEntry + Damaged * Entry, damage.size(), damage);
    const std::string damaged = directory.Write("damaged.mp4", bytes);
    EXPECT_EQ(Diagnose(damaged), ORVA_DIAGNOSIS_DAMAGED);
    ASSERT_EQ(ORVA_REPAIR_FILE(damaged.c_str(), out.c_str()), 0u);
    const Hashes left = FramesOf(out);
    EXPECT_GE(left.size(), size_t(3 * Rate));
    EXPECT_LT(left.size(), whole.size());
    EXPECT_TRUE(AreAmong(whole, left));
    EXPECT_NEAR(ReadMediaFile(out).video.at(0).frames.back().time, 4, 0.1);
  }
}

// Where the muxer states the length of each frame, libavformat doesn't miss those that are lost as a whole.
TEST_F(TransportStreams, LostFramesCostTheirGroupOnly) {
  const std::string path = Write("whole.ts", X264 + "bframes=2:keyint=25:scenecut=0 -omit_video_pes_length 0");
  const Hashes whole = FramesOf(path);
  std::vector<size_t> places;
  ForEachFrame(path, [&](int, size_t position, size_t) { places.push_back(position); });
  std::string bytes = Content(path);
  bytes.erase(places.at(30), places.at(32) - places[30]);
  const std::string lossy = directory.Write("lossy.ts", bytes);
  EXPECT_EQ(Diagnose(lossy), ORVA_DIAGNOSIS_DAMAGED);
  ASSERT_EQ(ORVA_REPAIR_FILE(lossy.c_str(), out.c_str()), 0u);
  const Hashes left = FramesOf(out);
  EXPECT_GE(left.size(), size_t(3 * Rate));
  EXPECT_LE(left.size(), size_t(3 * Rate) + 6);
  EXPECT_TRUE(AreAmong(whole, left));
}

// A screen that doesn't change gives no frame for a long time.
TEST_F(OtherMakersFiles, TheLastFrameOfAScreenRecordingStandsAsLongAsBefore) {
  const std::string source = directory.File("screen.mp4"), frames = directory.File("frames.mp4");
  Ffmpeg("-f lavfi -i testsrc2=s=128x96:r=25 -frames:v 10 -c:v libx264 -preset ultrafast " + frames);
  Ffmpeg("-i " + frames + " -c copy -bsf:v 'setts=duration=if(eq(N\\,9)\\,5/TB\\,DURATION)' " + source);
  EXPECT_NEAR(ReadMediaFile(source).seconds, 5.36, 0.01);
  ASSERT_EQ(ORVA_REPAIR_FILE(source.c_str(), out.c_str()), 0u);
  EXPECT_NEAR(ReadMediaFile(out).seconds, 5.36, 0.01);
  ASSERT_EQ(ORVA_MERGE_FILES(source.c_str(), source.c_str(), out.c_str(), nullptr), 0u);
  EXPECT_NEAR(ReadMediaFile(out).seconds, 2 * 5.36, 0.01);
  const std::string repaired = directory.File("repaired.mp4");
  ASSERT_EQ(ORVA_REPAIR_FILE(out.c_str(), repaired.c_str()), 0u);
  EXPECT_NEAR(ReadMediaFile(repaired).seconds, 2 * 5.36, 0.01);
  ASSERT_EQ(ORVA_EXPORT_FILE(Player(source), 0, 3, out.c_str(), 0), 0u);
  EXPECT_NEAR(ReadMediaFile(out).seconds, 3, 0.01);
}

// Slide shows and time lapses have seconds between their frames, which are no jumps of a clock.
TEST_F(OtherMakersFiles, SlowFramesKeepTheirTimes) {
  const std::string uneven =
      "-vf \"setpts='(floor(N/3)*6+mod(N,3)*2+gt(mod(N,3),1))/TB'\" -fps_mode vfr -enc_time_base 1:1000 ";
  const std::string slower = "-vf setpts=5*PTS,fps=0.2 ";
  for (const auto& [name, options] :
       {std::pair("a.mp4", uneven + "-bf 0"), {"a.mkv", std::string("-bf 3")}, {"b.mkv", slower + "-bf 3"}}) {
    SCOPED_TRACE(name);
    const std::string source = directory.File(name);
    Ffmpeg("-f lavfi -i testsrc2=s=128x96:r=1 -frames:v 24 -c:v libx264 " + options + " " + source);
    EXPECT_EQ(Diagnose(source), ORVA_DIAGNOSIS_INTACT);
    ASSERT_EQ(ORVA_REPAIR_FILE(source.c_str(), out.c_str()), 0u);
    const std::vector<DecodedFrame> before = ReadMediaFile(source).video.at(0).frames,
                                    after = ReadMediaFile(out).video.at(0).frames;
    ASSERT_EQ(after.size(), before.size());
    for (size_t i = 0; i < before.size(); ++i)
      EXPECT_NEAR(after[i].time - after[0].time, before[i].time - before[0].time, 0.002) << i;
    EXPECT_EQ(ORVA_MERGE_FILES(source.c_str(), source.c_str(), out.c_str(), nullptr), 0u);
  }
}

// Television changes from 4:3 to 16:9 with every film.
TEST_F(OtherMakersFiles, AnotherAspectCostsNoFrameBeforeIt) {
  std::string film;
  for (const char* const options : {"4:3", "16:9 -output_ts_offset 4", "4:3 -output_ts_offset 8"}) {
    const std::string part = directory.File("part.ts");
    Encoded(std::string("-c:v mpeg2video -bf 2 -g 12 -aspect ") + options)(part);
    film += Content(part);
  }
  const std::string path = directory.File("film.mkv");
  Ffmpeg("-i " + directory.Write("film.ts", film) + " -c copy " + path);
  const Hashes frames = FramesOf(path);
  EXPECT_GE(frames.size(), 298u); // ffmpeg itself may leave out the last one of each part
  ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
  EXPECT_EQ(FramesOf(out), frames);
}

// AVI has either row of RGB first, and fills rows up to four bytes.
TEST_F(OtherMakersFiles, UncompressedRgbStaysUpright) {
  const std::string source = directory.File("rgb.avi"), avi = directory.File("out.avi");
  for (const char* options : {"-pix_fmt bgr24", "-pix_fmt bgr24 -flipped_raw_rgb 1", "-pix_fmt bgra"}) {
    SCOPED_TRACE(options);
    Ffmpeg("-f lavfi -i testsrc2=s=130x96:r=25 -frames:v 5 -c:v rawvideo " + std::string(options) + " " + source);
    ASSERT_EQ(ORVA_REPAIR_FILE(source.c_str(), avi.c_str()), 0u);
    EXPECT_EQ(FramesOf(avi), FramesOf(source));
  }
}

// AVI has no times, only places at an even rate, into which all frames have to fit. Those of a pause are empty.
TEST_F(OtherMakersFiles, AVariableRateStaysInTimeInAvi) {
  const std::string source = directory.File("variable.mp4"), avi = directory.File("out.avi");
  Ffmpeg(
      "-f lavfi -i testsrc2=s=128x96:r=25 -frames:v 50 -vf \"setpts='PTS+gte(N,10)*2/TB+gte(N,30)*6/TB'\" "
      "-fps_mode vfr -c:v libx264 -preset ultrafast " +
      source);
  const std::string withoutRate = directory.File("variable.mkv"); // it states only the mean
  Ffmpeg("-i " + source + " -c copy " + withoutRate);
  for (const std::string& path : {source, withoutRate}) {
    ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), avi.c_str()), 0u);
    EXPECT_EQ(Diagnose(avi), ORVA_DIAGNOSIS_INTACT);
    EXPECT_NEAR(ReadMediaFile(avi).seconds, 10, 0.1);
    ASSERT_EQ(ORVA_EXPORT_FILE(Player(path), 0, 11, avi.c_str(), 0), 0u);
    EXPECT_NEAR(ReadMediaFile(avi).seconds, 10, 0.1);
  }
}

// Browsers and phones have uneven times, and state a frame each millisecond, or nothing. Screens give frames only while
// something moves.
TEST_F(OtherMakersFiles, UnevenVideoHasTheFrameRateOfItsMovements) {
  const std::string uneven =
      "fps=1000,select='(lt(mod(n,200),1)+eq(mod(n,200),45)+eq(mod(n,200),80)+"
      "eq(mod(n,200),130)+eq(mod(n,200),165))";
  const std::string avi = directory.File("out.avi");
  for (const std::string& frames : {uneven + "'", uneven + "*lt(mod(n,4000),1000)+eq(mod(n,1000),999)'"}) {
    for (const char* const name : {"a.mkv", "a.flv", "a.ts", "a.mp4", "fragments.mp4"}) {
      SCOPED_TRACE(name + (" " + frames));
      const std::string source = Clip(name,
                                      "-vf \"" + frames + "\" -fps_mode passthrough -c:a aac " + Baseline +
                                          (name[0] == 'f' ? "-movflags frag_keyframe+empty_moov" : ""),
                                      12);
      Player player(source);
      EXPECT_EQ(player.frameRate, Rate);
      const std::vector<int> numbers = ReadMediaFile(source).video.at(0).Numbers();
      ASSERT_EQ(ORVA_EXPORT_FILE(player, 0, 13, avi.c_str(), 0), 0u);
      EXPECT_EQ(ReadMediaFile(avi).video.at(0).Numbers(), numbers);
      EXPECT_NEAR(PlacesIn(avi), 12 * Rate, 1.5 * Rate); // in FLV the last frame stands for a second
      ASSERT_EQ(Transcoder(source).Start(out), 0u);
      std::vector<int> shown = ReadMediaFile(out).video.at(0).Numbers();
      EXPECT_NEAR(double(shown.size()), 12 * Rate, 1.5 * Rate);
      shown.erase(std::unique(shown.begin(), shown.end()), shown.end());
      EXPECT_GT(double(shown.size()), 0.7 * double(numbers.size()));
    }
  }
}

// Few frames are read to open a file. The last of them lack the B-frames that are shown before them.
TEST_F(OtherMakersFiles, LargeFramesWithBFramesHaveTheirFrameRate) {
  const std::string source = Clip("a.mkv", H264 + "-vf scale=1280:720,noise=alls=100:allf=t -qp 1", 1);
  EXPECT_EQ(Player(source).frameRate, Rate);
}

// With a fragment for each frame, ffmpeg gives two packets of audio one time, and leaves a gap behind them.
TEST_F(OtherMakersFiles, AudioPacketsOfOneTimeGetNoSilenceBehindThemInAvi) {
  const std::string source = Clip("a.mp4", H264 + "-c:a aac -movflags frag_every_frame+empty_moov"),
                    avi = directory.File("out.avi");
  ASSERT_EQ(ORVA_REPAIR_FILE(source.c_str(), avi.c_str()), 0u);
  EXPECT_NEAR(ReadMediaFile(avi).audio.at(0).Seconds(), 4, 0.15);
}

// Broadcasters do it between a film and its advertisements.
TEST_F(Editing, AacThatChangesBetweenStereoAndSurroundStaysWhole) {
  const auto framesWith = [](const std::string& channels, const std::string& path) {
    ChildProcess probe("ffprobe -v error -select_streams a -show_entries frame=channels -of csv=p=0 " + path +
                       " | grep -c ^" + channels);
    EXPECT_EQ(probe.Wait(), 0);
    return std::stoi(probe.Output());
  };
  std::string all;
  for (const int channels : {2, 6, 2}) {
    const std::string part = directory.File("part.ts"), start = std::to_string(all.empty() ? 0 : channels == 6 ? 2 : 4);
    Ffmpeg("-f lavfi -i testsrc2=s=128x96:r=25:d=2 -f lavfi -i sine=d=2:r=48000 -c:v libx264 -g 25 -c:a aac -ac " +
           std::to_string(channels) + " -muxdelay 0 -muxpreload 0 -output_ts_offset " + start + " " + part);
    all += Content(part);
  }
  const std::string joined = directory.Write("joined.ts", all), source = directory.File("source.ts");
  Ffmpeg("-i " + joined + " -c copy " + source);
  EXPECT_EQ(Diagnose(source), ORVA_DIAGNOSIS_INTACT);
  const std::string copy = directory.File("copy.ts"), cut = directory.File("cut.ts");
  ASSERT_EQ(ORVA_REPAIR_FILE(source.c_str(), copy.c_str()), 0u);
  ASSERT_EQ(ORVA_EXPORT_FILE(Player(source), 0, 6, cut.c_str(), 0), 0u);
  for (const char* channels : {"2", "6"}) {
    constexpr int Overlap = 6; // where the parts meet
    EXPECT_EQ(framesWith(channels, copy), framesWith(channels, source));
    EXPECT_NEAR(framesWith(channels, cut), framesWith(channels, source), Overlap);
  }
  // MP4 has one description for all of a track.
  EXPECT_NE(ORVA_REPAIR_FILE(source.c_str(), out.c_str()), 0u);
  EXPECT_NE(ORVA_EXPORT_FILE(Player(source), 0, 6, out.c_str(), 0), 0u);
  EXPECT_FALSE(std::filesystem::exists(out));
}

} // namespace
} // namespace orva::test
