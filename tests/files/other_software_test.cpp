// This tests our files in a browser, and the files of a phone and of desktop programs in our hands.
#include "tests/files/transcoder_host.h"
#include "tests/support/paths.h"

#include <csignal>

namespace orva::test {
namespace {

using OtherSoftware = Editing;

// All these files have a note for the repair behind each sample.
TEST_F(OtherSoftware, ChromiumPlaysAndSeeksOurFiles) {
  // The recordings run at 30 frames a second, so 90 frames are 3.0 s and a tone at frame 15 starts
  // at 15 / 30 = 0.50 s. The page must report these same numbers for all six paths below.
  const auto record = [&](const char* name, const Formats& formats, int first, int count) {
    Recorder recorder(7, formats);
    recorder.toneFrame = 15;
    const std::string path = directory.File(name);
    EXPECT_EQ(recorder.Start(path), 0u);
    recorder.Feed(first, count);
    recorder.Stop();
    return path;
  };
  const Formats plain, reordered = {.bFrames = 2}, pcm = {.audio = ORVA_AUDIO_PCM};
  // The first three files exist once this line has run. The last three are just names here, which
  // the calls below fill from paths[0], paths[1] and two shorter recordings, so the order of this
  // list matters.
  const std::string paths[] = {record("plain.mp4", plain, 0, 90), record("reordered.mov", reordered, 0, 90),
                               record("pcm.mp4", pcm, 0, 90),     directory.File("fast.mp4"),
                               directory.File("joined.mp4"),      out};
  ASSERT_EQ(ORVA_BUILD_VIDEO_ON_DEMAND_FILE(paths[0].c_str(), paths[3].c_str(), nullptr), 0u);
  // The 2 counts the ranges that follow as pairs of start and stop. 0 to 1 s and 1 to 3 s together
  // give the whole clip again, with a cut between reordered frames.
  ASSERT_EQ(ORVA_EXPORT_FILE_EX(Player(paths[1]), out.c_str(), nullptr, 2, 0.0, 1.0, 1.0, 3.0), 0u);
  // Where the clips have different parameter sets, their tag must allow for it.
  const std::string first = record("first.mp4", plain, 0, 45), second = record("second.mp4", reordered, 45, 45);
  // Frames 0 to 44 and 45 to 89 join into the same 90 numbers that the other files have.
  ASSERT_EQ(ORVA_MERGE_FILES(first.c_str(), second.c_str(), paths[4].c_str(), nullptr), 0u);
  const auto isTagged = [](const std::string& path, std::string_view tag) {
    const std::vector<uint8_t> bytes = ReadFile(path);
    return !std::ranges::search(bytes, tag).empty();
  };
  // With avc3 the parameter sets may stand among the samples, which the join of two differently
  // encoded clips needs. The export has a single source and can do without.
  EXPECT_TRUE(isTagged(paths[4], "avc3") && !isTagged(out, "avc3"));

  // It is declared before the process, so it is removed after the process object is gone. The
  // browser keeps its profile and temporary files in it.
  const TemporaryDirectory home;
  std::string page = "file://" + SourcePath("tests/files/play_and_seek.html") + "?";
  for (const std::string& path : paths) page += "&file=" + path;
  // The quotes around the page keep the shell from taking each & as the end of a command. The
  // logging switch brings the messages of the page into the output that is searched below.
  ChildProcess chromium("env HOME=" + home.Path() + " TMPDIR=" + home.Path() +
                        " chromium --headless --no-sandbox --disable-gpu --no-first-run --remote-debugging-port=0"
                        " --disable-background-networking --disable-component-update --no-proxy-server"
                        " --host-resolver-rules='MAP * ~NOTFOUND' --allow-file-access-from-files"
                        " --enable-logging=stderr --user-data-dir=" +
                        home.Path() + " '" + page + "'");
  const auto hasSaid = [&](const std::string& text) { return chromium.Output().find(text) != std::string::npos; };
  ASSERT_TRUE(WaitUntil([&] { return hasSaid("all examined"); }, std::chrono::seconds(100))) << chromium.Output();
  // At 30 frames a second, frames 75, 9 and 51 lie at 2.5, 0.3 and 1.7 s, so the seeks go
  // backwards as well as forwards.
  for (const std::string& path : paths)
    EXPECT_TRUE(hasSaid(path + ": 3.0 s, frames 75,9,51, tone at 0.50 s")) << path << "\n" << chromium.Output();
  // The browser doesn't end by itself when the page is done.
  chromium.Signal(SIGTERM);
  chromium.Wait();
}

struct RealFile {
  const char* name;
  const char* path; // a file of the package forensics-samples-files
  size_t frames;
  const char* output; // null when its codecs can't be copied
};
// PrintToStringParamName makes the test's name from this, so a name may have only letters, digits
// and underscores.
void PrintTo(const RealFile& file, std::ostream* stream) { *stream << file.name; }

class RealFiles : public Editing, public testing::WithParamInterface<RealFile> {
 protected:
  // Returns the seconds from the first frame to each one. Only the times are kept: large frames take long to look at.
  static std::vector<double> PlayedTimes(const std::string& path) {
    // The callback writes to this list, so it has to be declared before the player and outlive it.
    Collected<double> times;
    const auto note = [](void*, double time, uint8_t* frame, uint32_t, void* list) {
      if (frame) static_cast<Collected<double>*>(list)->Add(time);
      return 0u;
    };
    Player player(path);
    ORVA_REGISTER_VIDEO_DECODER_FILE_CALLBACK_EX(player, nullptr, nullptr);
    ORVA_REGISTER_VIDEO_DECODER_FILE_CALLBACK(player, note, &times);
    EXPECT_TRUE(player.PlayToEnd());
    std::vector<double> all = times.All();
    // This runs from the back because all[0] must change last. Forwards it would become 0 first,
    // and the others would keep their offset. An empty list skips the loop.
    for (size_t i = all.size(); i--;) all[i] -= all[0];
    return all;
  }
};

TEST_P(RealFiles, PlayEveryFrameAndMergeWithoutLosingOrAddingOne) {
  const std::string path = std::string("/usr/share/forensics-samples/original-files/") + GetParam().path;
  const std::vector<double> times = PlayedTimes(path);
  ASSERT_EQ(times.size(), GetParam().frames);
  // A pair with equal times counts as a mistake too, so the times must strictly increase.
  EXPECT_EQ(std::ranges::adjacent_find(times, std::greater_equal()), times.end());

  const std::string output = GetParam().output ? directory.File(GetParam().output) : out;
  const auto merge = [&] { return ORVA_MERGE_FILES(path.c_str(), path.c_str(), output.c_str(), nullptr); };
  if (!GetParam().output) return ExpectRefusal(6, merge);
  EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_INTACT);
  ASSERT_EQ(merge(), 0u);
  ExpectNoComplaint(output);
  const std::vector<double> merged = PlayedTimes(output);
  ASSERT_EQ(merged.size(), 2 * times.size());
  for (size_t i = 0; i < times.size(); ++i) {
    ASSERT_NEAR(merged[i], times[i], 0.001) << i;
    // The second copy is measured from its own first frame. With 41 frames, merged[41] is the zero
    // point of the second half, wherever the join has put it.
    ASSERT_NEAR(merged[times.size() + i] - merged[times.size()], times[i], 0.001) << i;
  }
}

INSTANTIATE_TEST_SUITE_P(
    Samples, RealFiles,
    testing::Values(RealFile{"PhoneAtAVariableRate", "movie1/VID_20191220_170832.mp4", 41, "out.mp4"},
                    RealFile{"ScreencastWithAHiddenLastFrame", "movie2/movie-hello.mp4", 249, "out.mov"},
                    RealFile{"AviWithAac", "movie2/movie-hello.avi", 208, "out.mp4"},
                    RealFile{"ProgramStream", "movie2/movie-hello.mpeg", 249, "out.ts"},
                    RealFile{"TheoraWithDamagedAudio", "movie2/movie-hello.ogg", 242, nullptr}),
    testing::PrintToStringParamName());

} // namespace
} // namespace orva::test
