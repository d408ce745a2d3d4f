// This tests files as cameras, phones, editors and streaming sites write them. The judge is ffmpeg: every frame that it
// decodes from the source must be in the result, to the bit.
#include "tests/files/editing_host.h"
#include "tests/files/hand_made_h264.h"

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
using ProgramStreams = MpegStreams;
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

// A recorder of a network stream has just left out what it never got. Only the numbers of the frames tell.
TEST_F(OtherMakersFiles, FramesThatReferToOnesThatNeverCameAreLeftOut) {
  const std::string whole = directory.File("whole.mkv"), lossy = directory.File("lossy.mkv");
  Encoded(X264 + "bframes=3:b-adapt=0:open-gop=1:keyint=20:scenecut=0")(whole);
  Ffmpeg("-i " + whole + " -c copy -bsf:v noise=drop='between(n\\,25\\,34)' " + lossy);
  ASSERT_EQ(ORVA_REPAIR_FILE(lossy.c_str(), out.c_str()), 0u);
  const Hashes frames = FramesOf(whole), left = FramesOf(out);
  for (const std::string& frame : left) EXPECT_TRUE(std::ranges::count(frames, frame));
  EXPECT_GE(left.size(), 80u);
}

// Of the frames that are hit, one may be damaged and another one missing.
TEST_F(OtherMakersFiles, BytesThatAreCutOutOfAnMp4FileLeaveNoWrongFrame) {
  const std::string path = directory.File("whole.mp4");
  Ffmpeg(
      "-f lavfi -i testsrc2=s=320x180:r=25:d=4 -f lavfi -i sine=d=4 -c:v libx264 -threads 1 -preset veryfast "
      "-pix_fmt yuv420p -g 25 -c:a aac " +
      path);
  const std::vector<uint8_t> bytes = ReadFile(path);
  const std::string whole(bytes.begin(), bytes.end());
  const Hashes frames = FramesOf(path);
  for (const size_t place : {50'000, 55'808, 60'000}) {
    SCOPED_TRACE(place);
    std::string cut = whole;
    cut.erase(place, 4096);
    ASSERT_EQ(ORVA_REPAIR_FILE(directory.Write("cut.mp4", cut).c_str(), out.c_str()), 0u);
    const Hashes left = FramesOf(out);
    EXPECT_GE(left.size(), 70u);
    for (const std::string& frame : left) EXPECT_TRUE(std::ranges::count(frames, frame));
  }
}

// Several small frames end in the last packet, which is cut.
TEST_F(ProgramStreams, ACutEndTakesOnlyTheCutFrame) {
  for (const std::string& options : {X264 + "bframes=3:keyint=50", std::string("-c:v mpeg2video -bf 2 -g 15")}) {
    const std::string path = Write("whole.mpg", options), cut = directory.File("cut.mpg");
    const Hashes whole = FramesOf(path);
    EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_INTACT);
    for (const double share : {0.4, 0.62}) {
      SCOPED_TRACE(options + " " + std::to_string(share));
      std::filesystem::copy_file(path, cut, std::filesystem::copy_options::overwrite_existing);
      std::filesystem::resize_file(cut, uintmax_t(double(std::filesystem::file_size(path)) * share));
      EXPECT_EQ(Diagnose(cut), ORVA_DIAGNOSIS_DAMAGED);
      ASSERT_EQ(ORVA_REPAIR_FILE(cut.c_str(), out.c_str()), 0u);
      Hashes intact = FramesOf(cut);
      std::erase_if(intact, [&](const std::string& frame) { return !std::ranges::count(whole, frame); });
      intact.erase(std::ranges::unique(intact).begin(), intact.end()); // A cut frame may repeat the last one.
      EXPECT_GT(intact.size(), 10u);
      EXPECT_EQ(FramesOf(out), intact);
    }
  }
}

// Recorders cut a stream into parts at open GOPs, and people put them together again. The clock may start over in each.
TEST_F(TransportStreams, PartsThatWereJoinedKeepEveryFrame) {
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
    EXPECT_EQ(FramesOf(out), FramesOf(whole));
  }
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

// The packets around the lost frame are numbered as if nothing was missing.
TEST_F(TransportStreams, ALostFrameIsFoundOutAndTakesNoOther) {
  for (const std::string& options :
       {X264 + "bframes=3:b-pyramid=none:b-adapt=0:keyint=25:scenecut=0", std::string("-c:v mpeg2video -bf 2 -g 15")}) {
    const std::string whole = Write("whole.ts", options), lossy = directory.File("lossy.ts");
    EXPECT_EQ(Diagnose(whole), ORVA_DIAGNOSIS_INTACT);
    Ffmpeg("-i " + whole + " -c copy -bsf:v noise=drop='eq(n\\,39)' " + lossy); // a B-frame
    EXPECT_EQ(Diagnose(lossy), ORVA_DIAGNOSIS_DAMAGED);
    ASSERT_EQ(ORVA_REPAIR_FILE(lossy.c_str(), out.c_str()), 0u);
    const Hashes left = FramesOf(lossy);
    EXPECT_EQ(left.size(), 99u);
    EXPECT_EQ(FramesOf(out), left);
  }
}

TEST_F(TransportStreams, FramesThatReferToALostOneAreLeftOut) {
  struct Loss {
    std::string options;
    int packet;                   // that of a P-frame
    ptrdiff_t intact, nextIntact; // frames before it, and the next key frame
  };
  for (const auto& [options, packet, intact, nextIntact] :
       {Loss{X264 + "bframes=3:b-pyramid=none:b-adapt=0:keyint=50:scenecut=0", 5, 5, 50},
        Loss{X265 + "bframes=4:b-adapt=0:keyint=50:min-keyint=50:scenecut=0", 6, 6, 50},
        Loss{"-c:v mpeg2video -bf 2 -g 50 -sc_threshold 1000000000", 4, 4, 51},
        Loss{"-c:v mpeg2video -bf 2 -g 15 -sc_threshold 1000000000", 25, 25, 30}}) { // the last one of its group
    const std::string whole = Write("whole.ts", options), lossy = directory.File("lossy.ts");
    Ffmpeg("-i " + whole + " -c copy -bsf:v noise=drop='eq(n\\," + std::to_string(packet) + ")' " + lossy);
    ASSERT_EQ(ORVA_REPAIR_FILE(lossy.c_str(), out.c_str()), 0u);
    Hashes expected = FramesOf(whole);
    expected.erase(expected.begin() + intact, expected.begin() + nextIntact);
    EXPECT_EQ(FramesOf(out), expected) << options;
  }
}

enum class Lost { Begin, End, All };

// Returns the stream without the first packet of a frame, without the last one, or without all of it. Frames count in
// decode order.
std::string WithoutPackets(const std::vector<uint8_t>& stream, int frame, Lost part) {
  constexpr size_t PacketBytes = 188;
  constexpr int VideoId = 256, BeginsFrame = 0x40;
  std::string left, lost;
  for (size_t at = 0; at + PacketBytes <= stream.size(); at += PacketBytes) {
    const std::string packet(stream.begin() + ptrdiff_t(at), stream.begin() + ptrdiff_t(at + PacketBytes));
    const bool isVideo = ((stream[at + 1] & 31) << 8 | stream[at + 2]) == VideoId;
    const bool isBegin = isVideo && stream[at + 1] & BeginsFrame;
    if (isBegin) --frame;
    if (!isVideo || frame != -1 || (part == Lost::Begin && !isBegin)) {
      left += packet;
    } else {
      if (part == Lost::End) left += lost;
      lost = packet;
    }
  }
  return left;
}

// The continuity counters show that something is missing, but not of which frame. Without its start, the rest of a
// frame looks like a part of the frame before.
struct LossyStream {
  const char* name;
  std::string options;
  int step;          // from one P-frame to the next
  ptrdiff_t nextKey; // the first frame after the loss that needs none of it
};
void PrintTo(const LossyStream& stream, std::ostream* out) { *out << stream.name; }

class LossyTransportStreams : public MpegStreams, public testing::WithParamInterface<LossyStream> {};

TEST_P(LossyTransportStreams, LoseOnlyTheFrameThatLacksPacketsWithThoseThatReferToIt) {
  const std::string path = Write("whole.ts", GetParam().options);
  const Hashes whole = FramesOf(path);
  const auto repair = [&](int packet, Lost part) {
    const std::string lossy = directory.Write("lossy.ts", WithoutPackets(ReadFile(path), packet, part));
    EXPECT_EQ(Diagnose(lossy), ORVA_DIAGNOSIS_DAMAGED);
    EXPECT_EQ(ORVA_REPAIR_FILE(lossy.c_str(), out.c_str()), 0u);
    return FramesOf(out);
  };
  for (const int group : {1, 3}) {
    SCOPED_TRACE(group);
    const int packet = group * GetParam().step + 1; // of a P-frame; so many frames are shown before its B-frames
    Hashes expected = whole;
    expected.erase(expected.begin() + packet, expected.begin() + GetParam().nextKey);
    EXPECT_EQ(repair(packet, Lost::End), expected);
    EXPECT_EQ(repair(packet, Lost::Begin), expected);
    expected = whole;
    expected.erase(expected.begin() + packet);
    EXPECT_EQ(repair(packet + 1, Lost::All), expected);
  }
}

const std::string evenGops = "b-adapt=0:keyint=50:min-keyint=50:scenecut=0:";
const LossyStream lossyStreams[] = {
    {"H264", X264 + evenGops + "bframes=3:b-pyramid=none", 4, 50},
    {"H264InSlices", X264 + evenGops + "bframes=3:b-pyramid=none:cabac=0:slices=3", 4, 50},
    {"H265", X265 + evenGops + "bframes=4:b-pyramid=0", 5, 50},
    {"Mpeg2", "-c:v mpeg2video -bf 2 -g 50 -sc_threshold 1000000000", 3, 51}};
INSTANTIATE_TEST_SUITE_P(Files, LossyTransportStreams, testing::ValuesIn(lossyStreams),
                         [](const auto& info) { return std::string(info.param.name); });

// Returns the stream with so many frames in each of its units, of which only the first has a time. What was the header
// of another becomes zeros, which may stand before any frame.
std::string WithFramesInGroups(std::string stream, int framesInUnit) {
  constexpr size_t PacketBytes = 188, HeadBytes = 4, LengthAt = 8;
  constexpr char BeginsUnit = 0x40, HasAdaptation = 0x20;
  for (size_t at = 0, frames = 0; at < stream.size(); at += PacketBytes) {
    const size_t unit = at + HeadBytes + (stream[at + 3] & HasAdaptation ? 1u + uint8_t(stream[at + HeadBytes]) : 0);
    const bool isVideo = stream.compare(unit, 4, "\0\0\1\xE0", 4) == 0;
    if (!(stream[at + 1] & BeginsUnit) || !isVideo || frames++ % framesInUnit == 0) continue;
    stream[at + 1] ^= BeginsUnit;
    std::fill_n(stream.begin() + ptrdiff_t(unit), LengthAt + 1 + uint8_t(stream[unit + LengthAt]), '\0');
  }
  return stream;
}

// A packet that is lost from the last slice leaves a frame that has all its rows.
TEST_F(TransportStreams, ADamagedFrameAmongSeveralInAUnitIsLeftOut) {
  constexpr int Packet = 38, Frame = Packet - 1; // a B-frame
  const std::string path = Write("whole.ts", "-vf noise=alls=40:allf=t -c:v mpeg2video -bf 2 -g 12 -q:v 2");
  const std::string lossy = WithFramesInGroups(WithoutPackets(ReadFile(path), Packet, Lost::End), 12);
  ASSERT_EQ(ORVA_REPAIR_FILE(directory.Write("lossy.ts", lossy).c_str(), out.c_str()), 0u);
  Hashes expected = FramesOf(path);
  expected.erase(expected.begin() + Frame);
  EXPECT_EQ(FramesOf(out), expected);
}

// Before its key frames, x265 writes a long text about its settings.
TEST_F(TransportStreams, AMessageThatLostAPacketCostsNoFrame) {
  constexpr size_t PacketBytes = 188, HeadBytes = 4;
  const std::string path = Write("whole.ts", X265 + "keyint=25");
  std::vector<uint8_t> bytes = ReadFile(path);
  const auto isText = [&](size_t at) {
    const auto packet = bytes.begin() + ptrdiff_t(at);
    return std::all_of(packet + HeadBytes, packet + PacketBytes,
                       [](uint8_t byte) { return byte >= ' ' && byte < 127; });
  };
  size_t at = bytes.size() / PacketBytes / 4 * PacketBytes;
  while (at < bytes.size() && !isText(at)) at += PacketBytes;
  ASSERT_LT(at, bytes.size());
  bytes.erase(bytes.begin() + ptrdiff_t(at), bytes.begin() + ptrdiff_t(at + PacketBytes));
  ASSERT_EQ(ORVA_REPAIR_FILE(directory.Write("lossy.ts", std::string(bytes.begin(), bytes.end())).c_str(), out.c_str()),
            0u);
  EXPECT_EQ(FramesOf(out), FramesOf(path));
}

// The first frames can't be decoded, which says nothing about those behind the next key frame.
TEST_F(TransportStreams, WithoutTheFirstKeyFrameDamageIsFoundAllTheSame) {
  const std::string path = Write("whole.ts", X264 + "bframes=0:keyint=50:min-keyint=50:scenecut=0");
  const Hashes whole = FramesOf(path);
  const std::string headless = WithoutPackets(ReadFile(path), 0, Lost::All);
  const std::string lossy =
      directory.Write("lossy.ts", WithoutPackets({headless.begin(), headless.end()}, 70, Lost::All));
  ASSERT_EQ(ORVA_REPAIR_FILE(lossy.c_str(), out.c_str()), 0u);
  EXPECT_EQ(FramesOf(out), Hashes(whole.begin() + 50, whole.begin() + 71));
}

// The stream then begins with an open GOP. A decoder replaces the missing references before that, and has to release
// the replacements again. The second loss comes too soon for the stream to start over.
TEST_F(TransportStreams, AFileMayBeginWithAnOpenGopThatHasLostAFrame) {
  const std::string path =
      Write("whole.ts", X264 + "open-gop=1:bframes=3:b-adapt=0:ref=4:keyint=28:min-keyint=28:scenecut=0");
  const std::string lossy = WithoutPackets(ReadFile(path), 33, Lost::All); // a P-frame
  const std::string headless = WithoutPackets({lossy.begin(), lossy.end()}, 0, Lost::All);
  ASSERT_EQ(ORVA_REPAIR_FILE(directory.Write("headless.ts", headless).c_str(), out.c_str()), 0u);
  Hashes expected = FramesOf(path);
  expected.erase(expected.begin() + 33, expected.begin() + 56);
  expected.erase(expected.begin(), expected.begin() + 28);
  EXPECT_EQ(FramesOf(out), expected);
  ExpectNoComplaint(out);
}

// The frame numbers wrap after 16 references. The second frame of such a group has the number of the last one before
// it.
TEST_F(TransportStreams, ALostKeyFrameTakesItsGroupWithIt) {
  const std::string gops = "ref=1:keyint=18:min-keyint=18:scenecut=0:";
  // Where a frame tells its length, nothing marks the one behind it as lost.
  for (const std::string& options : {X264 + gops + "bframes=0", X264 + gops + "bframes=0 -omit_video_pes_length 0",
                                     X264 + gops + "bframes=2:b-adapt=0 -omit_video_pes_length 0"}) {
    SCOPED_TRACE(options);
    const std::string path = Write("whole.ts", options),
                      lossy = directory.Write("lossy.ts", WithoutPackets(ReadFile(path), 36, Lost::All));
    EXPECT_EQ(Diagnose(lossy), ORVA_DIAGNOSIS_DAMAGED);
    ASSERT_EQ(ORVA_REPAIR_FILE(lossy.c_str(), out.c_str()), 0u);
    Hashes expected = FramesOf(path);
    expected.erase(expected.begin() + 36, expected.begin() + 54);
    EXPECT_EQ(FramesOf(out), expected);
  }
}

// By its number, a frame after such a loss may seem to follow the last one before it.
TEST_F(TransportStreams, SeveralLostFramesInARowLeaveNoGarbageBehind) {
  struct Loss {
    std::string options;
    int packet, packets; // in decode order
    size_t left;
  };
  for (const auto& [options, packet, packets, left] :
       {Loss{"libx264 -preset veryfast -g 50 -x264-params b-pyramid=normal:bframes=8:ref=5", 47, 6, 46},
        Loss{"mpeg2video -bf 2 -g 15", 61, 4, 85}}) {
    SCOPED_TRACE(options);
    const std::string path = directory.File("whole.ts");
    Ffmpeg("-f lavfi -i testsrc2=s=320x180:r=25:d=4 -pix_fmt yuv420p -c:v " + options + " " + path);
    std::vector<uint8_t> stream = ReadFile(path);
    for (int lost = 0; lost < packets; ++lost) {
      const std::string rest = WithoutPackets(stream, packet, Lost::All);
      stream.assign(rest.begin(), rest.end());
    }
    const std::string lossy = directory.Write("lossy.ts", std::string(stream.begin(), stream.end()));
    ASSERT_EQ(ORVA_REPAIR_FILE(lossy.c_str(), out.c_str()), 0u);
    const Hashes whole = FramesOf(path), repaired = FramesOf(out);
    EXPECT_GE(repaired.size(), left);
    for (const std::string& frame : repaired) ASSERT_TRUE(std::ranges::count(whole, frame));
  }
}

// GStreamer writes PTS only. The DTS are guessed, and wrong after a loss.
TEST_F(TransportStreams, FramesWithoutDtsAreShownInTheirOrder) {
  const std::string clip = Write("clip.mkv", X264 + "interlaced=1:bframes=8:b-adapt=0:keyint=12:scenecut=0"),
                    path = directory.File("whole.ts");
  ChildProcess mux("gst-launch-1.0 -q filesrc location=" + clip + " ! matroskademux ! h264parse ! out.sink_256" +
                   " mpegtsmux name=out ! filesink location=" + path);
  ASSERT_EQ(mux.Wait(), 0) << mux.Output();
  const std::string lossy = directory.Write("lossy.ts", WithoutPackets(ReadFile(path), 1, Lost::All));
  ASSERT_EQ(ORVA_REPAIR_FILE(lossy.c_str(), out.c_str()), 0u);
  const std::vector<DecodedFrame> frames = ReadMediaFile(out).video.at(0).frames;
  EXPECT_GT(frames.size(), 80u);
  for (size_t i = 1; i < frames.size(); ++i) EXPECT_GT(frames[i].time - frames[i - 1].time, 0.035) << i;
}

class ALostBFrame : public TransportStreams {
 protected:
  // After such a loss, ffmpeg decodes all frames that don't refer to it. Packets count in decode order.
  void TakesOnlyThoseThatReferToIt(const std::string& options, int packet = 62) const {
    SCOPED_TRACE(options);
    const std::string path = Write("whole.ts", options),
                      lossy = directory.Write("lossy.ts", WithoutPackets(ReadFile(path), packet, Lost::All));
    const Hashes whole = FramesOf(path);
    ASSERT_EQ(ORVA_REPAIR_FILE(lossy.c_str(), out.c_str()), 0u);
    Hashes intact = FramesOf(lossy);
    std::erase_if(intact, [&](const std::string& frame) { return !std::ranges::count(whole, frame); });
    EXPECT_GT(intact.size(), 60u);
    EXPECT_EQ(FramesOf(out), intact);
    ExpectNoComplaint(out);
  }

  const std::string gops = "keyint=50:min-keyint=50:scenecut=0:b-adapt=0:bframes=3:";
};

// Other frames count on some of them.
TEST_F(ALostBFrame, TakesNoIntactFrameWithIt) {
  for (const std::string& options : {X264 + gops + "b-pyramid=normal:ref=4", X264 + gops + "b-pyramid=strict:cabac=0",
                                     X264 + gops + "open-gop=1:direct=temporal",
                                     std::string("-c:v mpeg2video -bf 2 -g 15 -sc_threshold 1000000000")})
    TakesOnlyThoseThatReferToIt(options);
}

// Frames may name more references than they use.
TEST_F(ALostBFrame, OfH265IsForgottenByThoseThatOnlyNameIt) {
  TakesOnlyThoseThatReferToIt(X265 + gops + "b-pyramid=1");
  TakesOnlyThoseThatReferToIt(X265 + gops + "b-pyramid=1:ref=1", 60);
}

// Frames that are shown before a key frame refer to the one before them, unless their GOP is closed.
TEST_F(TransportStreams, LeadingFramesAreLeftOutOnlyWithTheFrameThatTheyNeed) {
  struct Loss {
    std::string options;
    int packet, packets;          // in decode order
    ptrdiff_t intact, nextIntact; // frames before the loss, and the next one
  };
  const std::string gops = "bframes=4:b-adapt=0:keyint=50:min-keyint=50:scenecut=0:";
  for (const auto& [options, packet, packets, intact, nextIntact] :
       {Loss{X264 + gops + "open-gop=1:b-pyramid=none", 41, 5, 41, 50}, // all from the last P-frame on
        Loss{X265 + gops + "open-gop=1:b-pyramid=0", 41, 5, 41, 50},
        Loss{X265 + gops + "open-gop=0:b-pyramid=0:radl=3", 6, 1, 6, 47}}) {
    SCOPED_TRACE(options);
    const std::string path = Write("whole.ts", options);
    std::vector<uint8_t> stream = ReadFile(path);
    for (int lost = 0; lost < packets; ++lost) {
      const std::string left = WithoutPackets(stream, packet, Lost::All);
      stream.assign(left.begin(), left.end());
    }
    const std::string lossy = directory.Write("lossy.ts", std::string(stream.begin(), stream.end()));
    ASSERT_EQ(ORVA_REPAIR_FILE(lossy.c_str(), out.c_str()), 0u);
    Hashes expected = FramesOf(path);
    expected.erase(expected.begin() + intact, expected.begin() + nextIntact);
    EXPECT_EQ(FramesOf(out), expected);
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

// A decoder reports only some damage, and no holes. The B-frame that the third one hits is no reference, but that in
// AVI is, where no time tells its place.
TEST_F(OtherMakersFiles, ADamagedSectorCostsTheFramesThatItChangesAndNoOther) {
  constexpr size_t SectorBytes = 512;
  constexpr uint8_t Noise[8] = {0x5A, 0xC3, 0x96, 0x0F, 0xB1, 0x2D, 0xE8, 0x74};
  struct Damage {
    const char* name;
    std::string options;
    double place;
    bool isHole;
  };
  const std::string h264 = X264 + "bframes=3:keyint=50 -s 320x240", mpeg2 = "-c:v mpeg2video -bf 2 -g 15 -s 320x240",
                    pyramid = X264 + "bframes=3:b-adapt=0:keyint=50 -s 320x240",
                    av1 = "-c:v libaom-av1 -usage realtime -cpu-used 8 -g 25 -s 320x240";
  for (const auto& [name, options, place, isHole] : {Damage{"a.mp4", h264, 0.65, false},
                                                     {"a.mp4", h264, 0.45, true},
                                                     {"a.ts", mpeg2, 0.65, false},
                                                     {"a.avi", pyramid, 0.5956, false},
                                                     {"a.mkv", av1, 0.45, false}}) {
    SCOPED_TRACE(name + std::to_string(place));
    const std::string path = directory.File(name);
    Encoded(options)(path);
    const Hashes whole = FramesOf(path);
    std::vector<uint8_t> bytes = ReadFile(path);
    const size_t start = size_t(double(bytes.size()) * place);
    for (size_t i = 0; i < SectorBytes; ++i) bytes[start + i] = isHole ? 0 : uint8_t(Noise[i % 8] + i / 8);
    const std::string damaged = directory.Write("damaged", std::string(bytes.begin(), bytes.end()));
    ASSERT_EQ(ORVA_REPAIR_FILE(damaged.c_str(), out.c_str()), 0u);
    Hashes intact = FramesOf(damaged);
    std::erase_if(intact, [&](const std::string& frame) { return !std::ranges::count(whole, frame); });
    EXPECT_LT(intact.size(), whole.size());
    EXPECT_EQ(FramesOf(out), intact);
  }
}

// GStreamer's groups have 17 reference frames, which are counted up to 16. So the next group seems to go on behind a
// lost key frame.
TEST_F(OtherMakersFiles, ADamagedKeyFrameTakesItsGroupWithIt) {
  const std::string path = directory.File("a.mp4");
  ChildProcess encode(
      "gst-launch-1.0 -q videotestsrc num-buffers=100 pattern=ball ! "
      "video/x-raw,width=320,height=180,framerate=25/1 ! x264enc key-int-max=25 speed-preset=veryfast "
      "b-adapt=0 bframes=2 ! h264parse ! mp4mux ! filesink location=" +
      path);
  ASSERT_EQ(encode.Wait(), 0) << encode.Output();
  Ffmpeg("-i " + path + " -c copy " + directory.File("a.flv"));
  for (const char* name : {"a.mp4", "a.flv"}) {
    SCOPED_TRACE(name);
    ChildProcess probe("ffprobe -v error -select_streams v -show_entries packet=pos,flags -of csv=p=0 " +
                       directory.File(name));
    ASSERT_EQ(probe.Wait(), 0);
    std::istringstream lines(probe.Output());
    std::vector<size_t> keyFrames;
    for (std::string line; std::getline(lines, line);)
      if (line.find('K') != line.npos) keyFrames.push_back(std::stoul(line));
    ASSERT_EQ(keyFrames.size(), 4u);
    std::vector<uint8_t> bytes = ReadFile(directory.File(name));
    std::fill_n(bytes.begin() + ptrdiff_t(keyFrames[1] + 8), 512, uint8_t(0));
    const std::string damaged = directory.Write("damaged", std::string(bytes.begin(), bytes.end()));
    ASSERT_EQ(ORVA_REPAIR_FILE(damaged.c_str(), out.c_str()), 0u);
    Hashes expected = FramesOf(path);
    expected.erase(expected.begin() + 25, expected.begin() + 50);
    EXPECT_EQ(FramesOf(out), expected);
  }
}

// After a long gap, a decoder may take the next key frame for a late one, and hide it.
TEST_F(OtherMakersFiles, AnOpenGopBehindALongGapIsKept) {
  constexpr ptrdiff_t Intact = 60;
  const std::string path = directory.File("a.mkv");
  Encoded("-vf noise=alls=12:allf=t -s 320x240 " + X264 + "open-gop=1:keyint=20:bframes=3")(path);
  std::vector<uint8_t> bytes = ReadFile(path);
  std::mt19937 random(1);
  for (size_t i = bytes.size() * 250 / 1000; i < bytes.size() * 368 / 1000; ++i) bytes[i] = uint8_t(random());
  const std::string damaged = directory.Write("damaged", std::string(bytes.begin(), bytes.end()));
  ASSERT_EQ(ORVA_REPAIR_FILE(damaged.c_str(), out.c_str()), 0u);
  const Hashes frames = FramesOf(path), left = FramesOf(out);
  ASSERT_GE(left.size(), size_t(Intact));
  EXPECT_EQ(Hashes(left.end() - Intact, left.end()), Hashes(frames.end() - Intact, frames.end()));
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
  Player player(path);
  ORVA_PLAY_FILE(player);
  EXPECT_TRUE(player.AwaitFrames(player.videoPackets));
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

// AVI has no times, only places at an even rate, into which all frames have to fit.
TEST_F(OtherMakersFiles, AVariableRateStaysInTimeInAvi) {
  const std::string source = directory.File("variable.mp4"), avi = directory.File("out.avi");
  Ffmpeg(
      "-f lavfi -i testsrc2=s=128x96:r=25 -frames:v 50 -vf \"setpts='PTS+gte(N,10)*2/TB+gte(N,30)*4/TB'\" "
      "-fps_mode vfr -c:v libx264 -preset ultrafast " +
      source);
  const std::string withoutRate = directory.File("variable.mkv"); // it states only the mean
  Ffmpeg("-i " + source + " -c copy " + withoutRate);
  for (const std::string& path : {source, withoutRate}) {
    ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), avi.c_str()), 0u);
    EXPECT_NEAR(ReadMediaFile(avi).seconds, 8, 0.1);
    ASSERT_EQ(ORVA_EXPORT_FILE(Player(path), 0, 9, avi.c_str(), 0), 0u);
    EXPECT_NEAR(ReadMediaFile(avi).seconds, 8, 0.1);
  }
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
