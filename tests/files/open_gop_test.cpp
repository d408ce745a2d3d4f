// This tests seams at key frames that have frames before them: every frame of the output is its source's, to the bit.
#include "tests/files/editing_host.h"

#include <random>

namespace orva::test {
namespace {

// With a key frame every 25 frames and 25 frames a second, second s starts at key frame 25 * s, so
// the whole seconds that the tests pass as bounds fall on key frames.
constexpr int FrameCount = 200, Gop = 25;
// This decoder gets weights and pyramids of B-frames wrong in any file.
constexpr char OpenH264[] = "h264parse ! openh264dec";

// Passthrough writes each decoded frame once. A constant output rate could repeat or drop frames
// to fit the times, and the counts below would tell nothing.
std::string Libav(const std::string& path, const std::string& raw) {
  return "ffmpeg -v error -nostdin -y -threads 1 -i " + path + " -an -fps_mode passthrough -f rawvideo " + raw;
}

std::string Gstreamer(const std::string& elements, const std::string& path, const std::string& raw) {
  return "gst-launch-1.0 -q filesrc location=" + path + " ! tsdemux ! " + elements + " ! filesink location=" + raw;
}

// The parameters stand last, so a caller can add ffmpeg options behind a space, as "bframes=4 -c:a
// aac" does. Repeated headers let a part that starts at a later key frame be decoded by itself.
std::string X264(const std::string& parameters) {
  return "-c:v libx264 -preset medium -x264-params open-gop=1:keyint=25:scenecut=0:b-adapt=0:repeat-headers=1:" +
         parameters;
}
std::string X265(const std::string& parameters) {
  return "-c:v libx265 -preset ultrafast -x265-params "
         "log-level=none:rc-lookahead=10:pools=none:keyint=25:min-keyint=25:" +
         parameters;
}

// Frames are known by the hash of their decoded bytes. A list of their places in the source thus
// shows lost, repeated, misplaced and wrongly decoded frames alike.
class OpenGops : public Editing {
 protected:
  // The clip has moving detail with a fade, so that frames are predicted from several others, and with weights.
  std::string Encode(const std::string& name, const std::string& options) const {
    // The fade is twice as long as the clip, so the last frame is only about half dark. Black
    // frames would have equal hashes, and a search would find the first of them for all.
    Ffmpeg("-f lavfi -i testsrc2=s=128x96:r=25,noise=alls=12:allf=t,fade=out:0:400 -frames:v " +
           std::to_string(FrameCount) + " -threads 1 -pix_fmt yuv420p " + options + " " + directory.File(name));
    return directory.File(name);
  }

  // Decodes by libavcodec, unless GStreamer elements are named.
  std::vector<size_t> Decode(const std::string& path, const std::string& element = "") const {
    // In 4:2:0 the two chroma planes add half of the luma: 12288 + 6144 = 18432 bytes.
    constexpr size_t FrameBytes = 128 * 96 * 3 / 2;
    const std::string raw = directory.File("frames.yuv");
    ChildProcess decoder(element.empty() ? Libav(path, raw) : Gstreamer(element, path, raw));
    EXPECT_EQ(decoder.Wait(std::chrono::minutes(2)), 0);
    // Both decoders are told to be quiet, so text that is caught here fails the test even if the
    // exit code is 0.
    EXPECT_EQ(decoder.Output(), "");
    const std::vector<uint8_t> bytes = ReadFile(raw);
    std::vector<size_t> hashes;
    for (size_t at = 0; at + FrameBytes <= bytes.size(); at += FrameBytes)
      hashes.push_back(std::hash<std::string_view>()({reinterpret_cast<const char*>(&bytes[at]), FrameBytes}));
    return hashes;
  }

  // Returns the place of each frame of `path` among `frames`, or their count for one that is not among them.
  std::vector<int> Numbers(const std::string& path, const std::vector<size_t>& frames,
                           const std::string& element = "") const {
    std::vector<int> numbers;
    for (const size_t hash : Decode(path, element))
      numbers.push_back(int(std::ranges::find(frames, hash) - frames.begin()));
    return numbers;
  }

  // Returns what a recorder keeps that joins at the second key frame.
  std::string Tail(const std::string& source) const {
    // The segment muxer cuts only at key frames, so the 10 means the first one from there on,
    // frame 25. As no further cut is asked for, part 1 runs to the end.
    Ffmpeg("-i " + source + " -c copy -f segment -segment_frames 10 " + directory.File("part%d.ts"));
    return directory.File("part1.ts");
  }
};

struct Encoding {
  const char* name;
  // Without a second decoder, libavcodec alone is the judge. One that is named needs a transport
  // stream, because the pipeline has tsdemux in it.
  std::string options, extension, secondDecoder = "";
};
void PrintTo(const Encoding& encoding, std::ostream* stream) { *stream << encoding.name; }

class OpenGopSeams : public OpenGops, public testing::WithParamInterface<Encoding> {};

TEST_P(OpenGopSeams, RangesAndFilesJoin) {
  const std::string &extension = GetParam().extension, &secondDecoder = GetParam().secondDecoder;
  const std::string source = Encode("a" + extension, GetParam().options), output = directory.File("out" + extension);
  const std::vector<size_t> frames = Decode(source);
  ASSERT_EQ(frames.size(), size_t(FrameCount));
  // Each decoder is compared with its own result for the source, so a difference between the two
  // decoders is not taken for damage at a seam.
  const std::vector<size_t> secondFrames = secondDecoder.empty() ? frames : Decode(source, secondDecoder);
  const auto expectFrames = [&](const std::vector<int>& numbers) {
    EXPECT_EQ(Numbers(output, frames), numbers);
    if (!secondDecoder.empty()) {
      EXPECT_EQ(Numbers(output, secondFrames, secondDecoder), numbers);
    }
    ExpectConstantRate(ReadMediaFile(output).video.at(0));
  };
  // Each stop needs the key frame behind it. Two ranges touch at such a frame.
  const double starts[] = {5, 1, 3, 4, 0, 7, 2}, stops[] = {6, 2, 4, 5, 1, 99, 99};
  ASSERT_EQ(ORVA_EXPORT_FILE_EX_C(Player(source), output.c_str(), nullptr, 7, starts, stops), 0u);
  // The ends are exclusive. Seconds 5 to 6 give frames 125 to 150, with key frame 150 because the
  // B-frames before it refer to it. Seconds 3 to 4 and 4 to 5 become one run, 75 to 125, in which
  // key frame 100 comes once. A stop at 99 means the end of the clip.
  expectFrames(Frames({{125, 151}, {25, 51}, {75, 126}, {0, 26}, {175, 200}, {50, 200}}));

  const std::string tail = Tail(source);
  ASSERT_EQ(ORVA_MERGE_FILES_EX(output.c_str(), nullptr, 3, tail.c_str(), source.c_str(), tail.c_str()), 0u);
  // The frames shown just before key frame 25 refer to the group that the tail lacks. They must go
  // at the start of the file and also behind the source, whose last frames are the wrong
  // references.
  expectFrames(Frames({{Gop, FrameCount}, {0, FrameCount}, {Gop, FrameCount}}));
}

INSTANTIATE_TEST_SUITE_P(
    Codecs, OpenGopSeams,
    testing::Values(Encoding{"H264", X264("bframes=4:b-pyramid=none:weightp=0:weightb=0"), ".ts", OpenH264},
                    Encoding{"H264Pyramid", X264("bframes=6:ref=5:direct=temporal:slices=3"), ".mp4"},
                    Encoding{"H264Cavlc", X264("bframes=6:cabac=0:b-pyramid=strict"), ".ts"},
                    Encoding{"H264Interlaced", X264("bframes=6:bff=1:ref=16"), ".ts"},
                    Encoding{"H265", X265("bframes=6:b-adapt=0"), ".ts"},
                    Encoding{"Mpeg2", "-c:v mpeg2video -g 25 -bf 4 -q:v 3 -sc_threshold 1000000000", ".ts"}),
    testing::PrintToStringParamName());

TEST_F(OpenGops, AudioStaysInSyncWhereRangesTouch) {
  const Player player(Clip("a.ts", X264("bframes=4 -c:a aac")));
  ASSERT_EQ(ORVA_EXPORT_FILE_EX(player.handle, out.c_str(), nullptr, 3, 1.0, 2.0, 2.0, 4.0, 3.0, 4.0), 0u);
  ExpectSeamless(out, Frames({{25, 100}, {75, 100}}));
}

TEST_F(OpenGops, TheLeadingFramesOfAClosedGopAreKeptAtASeam) {
  const std::string source = Encode("a.ts", X265("open-gop=0:scenecut=0:radl=2:bframes=3")), tail = Tail(source);
  ASSERT_EQ(ORVA_MERGE_FILES(tail.c_str(), tail.c_str(), out.c_str(), nullptr), 0u);
  // The two frames before key frame 25 refer to nothing older than it. At the start of the file
  // they are left out, but the second copy begins with them, at 25 - 2 = 23.
  EXPECT_EQ(Numbers(out, Decode(source)), Frames({{Gop, FrameCount}, {Gop - 2, FrameCount}}));
}

// Only a few bits of the picture order count are stored, and they wrap within the gap.
TEST_F(OpenGops, NoiseInAGroupHidesNoFrameBehindIt) {
  constexpr int KeyFrame = 2 * Gop, Leading = 3; // They come behind it.
  const std::string source = Encode("a.mp4", X264("bframes=3"));
  ChildProcess probe("ffprobe -v error -of csv=p=0 -show_entries packet=pos " + source);
  ASSERT_EQ(probe.Wait(), 0);
  std::istringstream text(probe.Output());
  std::vector<size_t> positions;
  // Reading stops at the first text that is no number. The calls of at() below then throw if
  // positions are missing.
  for (size_t position; text >> position;) positions.push_back(position);
  std::string damaged = Content(source);
  std::mt19937 random(1);
  const auto noise = [&](char) { return char(random()); };
  const auto start = damaged.begin() + ptrdiff_t(positions.at(KeyFrame + 1));
  // Packets 51 to 71 become noise, as 50 + 25 - 3 = 72 is the first one spared. The length stays
  // the same, so the offsets in the MP4 index still hold.
  std::transform(start, damaged.begin() + ptrdiff_t(positions.at(KeyFrame + Gop - Leading)), start, noise);
  ASSERT_EQ(ORVA_REPAIR_FILE(directory.Write("damaged.mp4", damaged).c_str(), out.c_str()), 0u);
  EXPECT_EQ(Numbers(out, Decode(source)), Frames({{0, KeyFrame + 1}, {KeyFrame + Gop, FrameCount}}));
}

TEST_F(OpenGops, IntraRefreshCanBeginAFileButNotFollowASeam) {
  const Player player(Encode("a.mp4", "-c:v libx264 -x264-params intra-refresh=1:keyint=25:bframes=0"));
  // With intra refresh a picture is renewed bit by bit over several frames. Behind a seam, the
  // parts not yet renewed would come from the range before, so the second range is refused, though
  // the same seconds can be exported alone.
  ExpectRefusal(6, [&] { return ORVA_EXPORT_FILE_EX(player.handle, out.c_str(), nullptr, 2, 0.0, 1.0, 3.0, 6.0); });
  EXPECT_EQ(ORVA_EXPORT_FILE(player, 3, 6, out.c_str(), 0), 0u);
}

} // namespace
} // namespace orva::test
