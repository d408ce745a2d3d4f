// Cameras whose clocks, reports and packets are as wrong as those of real ones: see camera_peer.py.
#include "tests/broadcast/client/host.h"
#include "tests/broadcast/client/peers.h"
#include "tests/support/paths.h"

namespace orva::test::client {
namespace {

struct Habit {
  const char* name;
  double rate = 25; // frames that come in a second
  bool costsFrames = false;
};

constexpr Habit habits[] = {
    {"Camera"},
    {"SlowPicture", 21},
    {"FastPicture", 30},
    {"HalfPicture", 12},
    {"SlowWithReports", 21},
    {"Standstill"},
    {"Leap"},
    {"OtherClock"},
    {"WrongReports"},
    {"LateSound"},
    {"Twins"},
    {"StartCodes"},
    {"StrayBytes"},
    {"FrameInReply"},
    {"CutFrames", 25, /*costsFrames=*/true},
    {"ReplyInFrame", 25, /*costsFrames=*/true},
};

// Returns by how much the frame is later than the audio of its moment.
double LagOf(const DecodedFrame& frame, const AudioTrack& audio, double rate) {
  constexpr double BlockSeconds = 0.02;
  constexpr int Step = 10; // the samples of a block tell its number
  const double moment = frame.number / rate;
  const auto block = int16_t(std::lround(moment / BlockSeconds));
  const std::vector<int16_t>& samples = audio.samples.at(0);
  const auto start = std::ranges::find_if(samples, [&](int16_t each) { return each >= block * Step - Step / 2; });
  if (start == samples.begin() || start == samples.end()) return 0; // the recording has none
  const double played = audio.startTime + double(start - samples.begin()) / audio.sampleRate;
  return frame.time - played - (moment - block * BlockSeconds);
}

// More of them at once would hold each other up on a busy machine.
constexpr size_t AtOnce = 4;
class Cameras : public testing::TestWithParam<size_t> {};

TEST_P(Cameras, AreRecordedInSyncWhateverTheirHabits) {
  constexpr double Seconds = 10, MostApart = 0.45;
  Peers peers;
  const NumberedClip clip = {.options = "-c:v libx264 -preset veryfast -bf 0 -g 25 -sc_threshold 0 -an", .frames = 400};
  peers.Listen("python3 -B " + SourcePath("tests/broadcast/client/camera_peer.py ") + std::to_string(peers.port) + " " +
               clip.Write(peers.File("clip.h264")));
  const auto these = std::span(habits).subspan(GetParam(), AtOnce);
  std::vector<std::unique_ptr<Client>> clients;
  const auto record = [&](const Habit& habit) { return peers.File(habit.name + std::string(".mov")); };
  for (const Habit& habit : these) {
    clients.push_back(std::make_unique<Client>("rtsp://" + peers.Address() + "/" + habit.name));
    clients.back()->RecordOnceConnected(record(habit));
    clients.back()->Start();
  }
  for (size_t at = 0; at < clients.size(); ++at) {
    const Habit& habit = these[at];
    SCOPED_TRACE(habit.name);
    ASSERT_TRUE(clients[at]->WaitForFrame(int(Seconds * habit.rate)));
    EXPECT_EQ(clients[at]->Failures(), std::vector<Failure>());
    const MediaFile file = clients[at]->FinishRecording(record(habit));
    ASSERT_TRUE(Plays(file, 1, 1));
    const std::vector<DecodedFrame>& frames = file.video[0].frames;
    EXPECT_TRUE(habit.costsFrames || IsUnbroken(file.video[0].Numbers(), size_t(Seconds * habit.rate) / 2));
    // A busy machine holds up the camera, too, and that may hide for a moment how it runs.
    const auto apart = std::ranges::count_if(frames, [&](const DecodedFrame& frame) {
      return std::abs(LagOf(frame, file.audio[0], habit.rate)) > MostApart;
    });
    EXPECT_LT(apart, ptrdiff_t(frames.size() / 3));
    EXPECT_NEAR(frames.back().time - frames[0].time, (frames.back().number - frames[0].number) / habit.rate, 1);
  }
}

INSTANTIATE_TEST_SUITE_P(From, Cameras, testing::Range<size_t>(0, std::size(habits), AtOnce));

} // namespace
} // namespace orva::test::client
