// This tests signals that come, change and go, and the search for one among the inputs.
#include "tests/device/host.h"

namespace orva::test {
namespace {

using DeviceSignal = WithDirectory;
// What card.events holds for the Small signal: size and rate, then channels x sample rate. Tests
// expect it as the first entry after ListenToSignal().
const std::string SmallFormat = "320x180 60 2x48000";

// The last argument must point to a std::atomic<int> that outlives the registration. Tests declare
// it before their Card, so it is destroyed after the device that may still call back.
void Count(void*, uint32_t, uint32_t, void* count) { ++*static_cast<std::atomic<int>*>(count); }

TEST_F(DeviceSignal, ARunWaitsForTheSignalAndTheHostIsNotifiedOfEachChangeOnce) {
  std::atomic<int> notices = 0;
  Card card(std::string(Small) + ",signal off");
  ORVA_REGISTER_NO_SIGNAL_DETECTED_CALLBACK(card, Count, &notices);
  EXPECT_GE(notices, 1) << "at once";
  // Running without a signal is accepted with status 0, yet the device counts as running only once
  // the signal comes.
  ASSERT_EQ(ORVA_RUN(card), 0u);
  EXPECT_FALSE(card.IsRunning());
  card.Script("signal on");
  ASSERT_TRUE(GoesOn(card.frames, 2));
  card.ListenToSignal();
  EXPECT_EQ(card.events.Get(), Texts{SmallFormat}) << "at once";
  // Drops the notices from the time without a signal, so that the check for 0 below covers only
  // the later loss.
  notices = 0;

  card.Script("format 1920x1080i 59.94");
  ASSERT_TRUE(Becomes(card.events, {SmallFormat, "1920x1080i 59.94 2x48000"}));
  // Two bytes a pixel, thus 4147200 in a frame. The event may come before the first frame of the
  // new size, hence the wait.
  ASSERT_TRUE(WaitUntil([&] { return card.frameBytes == 1920 * 1080 * 2; }));
  // Read before the signal goes, so that exactly one more end can be asked for.
  const int ends = card.ends;
  card.Script("signal off");
  ASSERT_TRUE(Becomes(card.events, {SmallFormat, "1920x1080i 59.94 2x48000", "removed"}));
  EXPECT_EQ(card.ends, ends + 1);
  EXPECT_FALSE(card.IsRunning());
  EXPECT_EQ(notices, 0);

  ASSERT_EQ(ORVA_SET_VIDEO_INPUT(card, 3), 0u);
  EXPECT_TRUE(WaitUntil([&] { return notices == 1; })) << "a new input is reported from scratch";
}

// One way to break a running recording: the card to open, the script commands that begin and end
// the trouble, and the event expected from it. Where ends is null, the new format simply stays.
struct Interruption {
  const char *name, *card, *begins, *ends, *event;
};
// GoogleTest finds this by argument-dependent lookup and shows the name instead of the bytes of
// the struct.
void PrintTo(const Interruption& c, std::ostream* out) { *out << c.name; }
class InterruptedRecord : public WithDirectory, public testing::WithParamInterface<Interruption> {};

// Two channels record the same source and differ only in ORVA_CHANNEL_KEEP. The interruption must
// finish the file of channel 0 and leave channel 1 recording, and both files must play.
TEST_P(InterruptedRecord, GoesOnOnlyWithItsFlagAndPlaysEitherWay) {
  const Interruption& interruption = GetParam();
  Card card(Small, interruption.card);
  card.Run();
  card.ListenToSignal();
  ASSERT_EQ(card.Record(0, path), 0u);
  ASSERT_EQ(card.Record(1, secondPath, ORVA_CHANNEL_KEEP), 0u);
  // Both frames and sound must have reached the kept channel before the break, or the file would
  // show nothing of how the two sides join.
  ASSERT_TRUE(GoesOn(card.channels[1].frames, 20) && GoesOn(card.channels[1].blocks, 2));
  card.Script(interruption.begins);
  ASSERT_TRUE(Becomes(card.events, {SmallFormat, interruption.event}));
  ASSERT_TRUE(Becomes(card.channels[0].done, {path}));
  if (interruption.ends) card.Script(interruption.ends);
  // Wants 20 more frames and 2 more blocks after the break, while the next line proves that they
  // still went to the same file.
  ASSERT_TRUE(GoesOn(card.channels[1].frames, 20) && GoesOn(card.channels[1].blocks, 2));
  EXPECT_EQ(card.channels[1].done.Get(), Texts{});

  const MediaFile ended = ReadMediaFile(path), kept = card.Finish(1, secondPath);
  ASSERT_TRUE(Plays(ended, 1, 1) && Plays(kept, 1, 1));
  // Channel 0 has ended, so its count stands still, and each frame that the callback saw must be
  // in the file. The kept file is compared in the same way after Finish().
  EXPECT_EQ(ended.video[0].frames.size(), size_t(card.channels[0].frames));
  EXPECT_EQ(kept.video[0].frames.size(), size_t(card.channels[1].frames));
  // The size stays that of the start, even where the signal went on as 640x480.
  EXPECT_EQ(SizeOf(kept.video[0]), std::pair(320, 180));
  EXPECT_TRUE(HasBars(kept.video[0].last));
  EXPECT_GT(LongestGap(kept.video[0]), 0);
  EXPECT_EQ(kept.audio[0].sampleRate, 48000);
  // The last 1920 samples are 40 ms at 48000 Hz, which hold 10 whole waves of 250 Hz or 40 of 1000
  // Hz. Adding both amplitudes accepts either tone. Sound at 32000 Hz written without conversion
  // would play 1.5 times too high, at 375 or 1500 Hz, and fail here.
  const std::span lastAudio = std::span(kept.audio[0].samples[0]).last(1920);
  EXPECT_GT(AmplitudeAt(lastAudio, 48000, 250) + AmplitudeAt(lastAudio, 48000, 1000), 0.02) << "at its own pitch";
  EXPECT_EQ(card.channels[1].failures.Get().size(), 0u);
}

// The first three lose the signal and get it back, and so report "removed". The last two change
// the format without a loss, and so report the new format.
INSTANTIATE_TEST_SUITE_P(
    By, InterruptedRecord,
    testing::Values(Interruption{"SignalLoss", PlainCard, "signal off", "signal on", "removed"},
                    Interruption{"CardOut", PlainCard, "card out", "card in", "removed"},
                    Interruption{"CameraGone", "CAMERA", "signal off", "signal on", "removed"},
                    Interruption{"NewSize", PlainCard, "format 640x480 50", nullptr, "640x480 50 2x48000"},
                    Interruption{"NewSampleRate", PlainCard, "audio 32000", nullptr, "320x180 60 2x32000"}));

TEST_F(DeviceSignal, TelevisionFillsARecordingOfTheOtherStandard) {
  // The type of the list comes from its first element, which is why only that one spells out
  // std::pair.
  for (const auto& [format, hasEdges] : {std::pair("720x480i 59.94", false), {"1920x1080i 50", true}}) {
    const std::string name = directory.File(std::string(format) + ".mp4");
    Card card("format 720x576i 50");
    card.Run();
    card.ListenToSignal();
    ASSERT_EQ(card.Record(0, name, ORVA_CHANNEL_KEEP), 0u);
    ASSERT_TRUE(GoesOn(card.channels[0].frames, 2));
    card.Script(std::string("format ") + format);
    ASSERT_TRUE(Becomes(card.events, {"720x576i 50 2x48000", std::string(format) + " 2x48000"}));
    ASSERT_TRUE(GoesOn(card.channels[0].frames, 6));
    const MediaFile kept = card.Finish(0, name);
    ASSERT_TRUE(Plays(kept, 1, 1));
    // Looks at the middle column in row 574 of 576. A 16:9 picture leaves black above and below in
    // the 720x576 recording, while 720x480i fills it down to the bottom.
    EXPECT_EQ(IsNear(kept.video[0].last.At(360, 574), {0, 0, 0}, 30), hasEdges) << format;
  }
}

TEST_F(DeviceSignal, ARecordingGoesOnInSyncWhenItsDeviceIsStoppedAndRunAgain) {
  Card card(Counted);
  // Sends frames to channel 0, the first by itself, and waits for the sound that belongs to them.
  // The block count runs on through the whole test: at 60 frames a second and 20 ms a block, 12
  // frames bring 10 blocks, 30 more make 35, and the last 12 make 45.
  const auto record = [&](int frames, int blocksSoFar) {
    card.SendTo(0, 1);
    card.SendTo(0, frames - 1);
    ASSERT_TRUE(WaitUntil([&] { return card.blocks >= blocksSoFar; }));
  };
  card.Run();
  card.Send(12); // goes past the tone, which begins each run
  ASSERT_TRUE(WaitUntil([&] { return card.blocks >= 10; }));
  ASSERT_EQ(card.Record(0, path), 0u);
  record(30, 35);
  ASSERT_EQ(ORVA_STOP(card), 0u);
  // The stop is waited for, so that the second run can't overlap the first.
  ASSERT_TRUE(WaitUntil([&] { return !card.IsRunning(); }));
  card.Run();
  record(12, 45);
  const MediaFile file = card.Finish(0, path);
  ASSERT_TRUE(Plays(file, 1, 1));
  // 30 frames before the stop and 12 after it. The 12 that were sent before the recording began
  // are not in the file.
  EXPECT_EQ(file.video[0].frames.size(), 42u);
  // The longest gap may be about 0.038 s, little more than two frames, so the time between the
  // runs must not show in the file.
  EXPECT_NEAR(LongestGap(file.video[0]), 1 / 60.0, 0.021);
  EXPECT_NEAR(ToneLag(file.video[0], file.audio[0], 0), 0, 0.025);
}

TEST_F(DeviceSignal, ADeviceThatDoesNotFollowTheSignalRunsOnAndCanStillBeStopped) {
  Card card;
  // The 0 replaces the default argument of Run(), with which the device in the first test stopped
  // when its signal went.
  card.Run(0);
  card.ListenToSignal();
  ASSERT_EQ(card.Record(0, path), 0u);
  card.Script("signal off");
  ASSERT_TRUE(Becomes(card.events, {SmallFormat, "removed"}));
  EXPECT_TRUE(card.IsRunning());
  card.Script("signal on");
  ASSERT_TRUE(Becomes(card.events, {SmallFormat, "removed", SmallFormat}));
  // The recording was started without ORVA_CHANNEL_KEEP and still goes on, since the device never
  // stopped running.
  EXPECT_TRUE(GoesOn(card.channels[0].frames, 2));
  card.Script("signal off");
  ASSERT_TRUE(Becomes(card.events, {SmallFormat, "removed", SmallFormat, "removed"}));
  ASSERT_EQ(ORVA_STOP(card), 0u);
  EXPECT_TRUE(WaitUntil([&] { return !card.IsRunning(); }));
}

TEST_F(DeviceSignal, AForcedFormatHoldsAndOnlyTheLockReportsTheSignal) {
  Card card;
  ASSERT_EQ(ORVA_SET_VIDEO_DEFAULT_OUTPUT_FORMAT(card, ORVA_COLOR_NV12, 160, 90, 0, 30), 0u);
  ASSERT_EQ(ORVA_SET_AUDIO_DEFAULT_OUTPUT_FORMAT(card, 1, 16, 44100), 0u);
  card.Run();
  card.ListenToSignal();
  ASSERT_TRUE(GoesOn(card.frames, 1));
  // NV12 takes 12 bits a pixel: 160 * 90 * 3 / 2 = 21600 bytes.
  EXPECT_EQ(card.frameBytes, 160u * 90 * 3 / 2);
  // The width is in the upper 16 bits and the height in the lower.
  EXPECT_EQ(card.Property(233), 160u << 16 | 90);
  EXPECT_EQ(card.Property(12), 0u) << "the card doesn't follow its input";
  uint32_t colorSpace, width, height, interlaced;
  double rate;
  ASSERT_EQ(ORVA_GET_VIDEO_CURRENT_INPUT_FORMAT(card, &colorSpace, &width, &height, &interlaced, &rate), 0u);
  // The size and rate are those of the input, not the forced 160x90 at 30, whereas the colour
  // space is the forced one. The event below names the forced format instead.
  EXPECT_EQ(std::tuple(colorSpace, width, height, rate), std::tuple(ORVA_COLOR_NV12, 320u, 180u, 60.0));

  card.Script("signal off");
  ASSERT_TRUE(Becomes(card.events, {"160x90 30 1x44100", "removed"}));
  EXPECT_TRUE(card.IsRunning());
  EXPECT_EQ(ORVA_SET_VIDEO_DEFAULT_OUTPUT_FORMAT(card, 0, 1u << 20, 90, 0, 30), ORVA_STATUS_INVALID_ARGUMENT);
}

TEST_F(DeviceSignal, TheStandardOfAnAnalogueInputIsFoundOrChosen) {
  Card card("format 720x576i 50,standard 0x10", "LR4627 USB");
  card.Run();
  card.ListenToSignal();
  // The input still sends 50 Hz. Choosing a 60 Hz standard therefore changes the format first, and
  // then the signal counts as removed.
  ASSERT_EQ(ORVA_SET_VIDEO_STANDARD(card, ORVA_STANDARD_60_HZ), 0u);
  EXPECT_TRUE(Becomes(card.events, {"720x576i 50 2x48000", "720x480i 59.94 2x48000", "removed"}));

  Card fixed(Small, "BJ7046 PCI");
  EXPECT_EQ(ORVA_SET_VIDEO_STANDARD(fixed, ORVA_STANDARD_AUTOMATIC), ORVA_STATUS_NOT_SUPPORTED);
}

// Registers the format callback anew and reads what it noted straight away, so it relies on the
// current format being reported during the registration. Without such a call the result is {0, 0},
// which lets callers poll it.
std::pair<uint32_t, uint32_t> InputAndWidth(void* device) {
  const auto note = [](void*, uint32_t input, uint32_t, uint32_t width, uint32_t, uint32_t, double, uint32_t, uint32_t,
                       uint32_t, void* user) {
    static_cast<Shared<std::pair<uint32_t, uint32_t>>*>(user)->Set({input, width});
  };
  static Shared<std::pair<uint32_t, uint32_t>> shared; // the monitor may still call it
  shared.Set({});
  ORVA_REGISTER_FORMAT_CHANGED_CALLBACK(device, note, &shared);
  return shared.Get();
}

TEST_F(DeviceSignal, TheAutomaticInputScansUntilItFindsASignal) {
  Card card("signal off,input 3 signal on,input 3 format 640x360 30");
  ASSERT_EQ(ORVA_SET_VIDEO_INPUT(card, ORVA_VIDEO_INPUT_AUTOMATIC), 0u);
  card.Run();
  // The callback numbers inputs differently from the script, whose input 3 arrives here as 5. The
  // width of 640 confirms which one was found.
  EXPECT_EQ(InputAndWidth(card), std::pair(5u, 640u));
  uint32_t input = 0;
  ASSERT_EQ(ORVA_GET_VIDEO_INPUT(card, &input), 0u);
  // The choice itself stays automatic and is not replaced by the input that the scan settled on.
  EXPECT_EQ(input, ORVA_VIDEO_INPUT_AUTOMATIC);
  EXPECT_EQ(ORVA_SET_VIDEO_INPUT(card, 9), ORVA_STATUS_INVALID_ARGUMENT);
}

TEST_F(DeviceSignal, ADeviceWithOneInputReportsOnceThatItHasNoSignal) {
  std::atomic<int> notices = 0;
  Card camera("signal off", "CAMERA");
  ORVA_REGISTER_NO_SIGNAL_DETECTED_CALLBACK(camera, Count, &notices);
  // The registration may already have given a notice. Only those after the choice of input are to
  // count.
  notices = 0;
  ASSERT_EQ(ORVA_SET_VIDEO_INPUT(camera, ORVA_VIDEO_INPUT_AUTOMATIC), 0u);
  ASSERT_TRUE(WaitUntil([&] { return notices > 0; }));
  std::this_thread::sleep_for(std::chrono::milliseconds(500)); // some looks at the camera
  EXPECT_EQ(notices, 1);
  camera.Destroy();
  // The temporary Card lives until the end of the full expression, so the device is open during
  // the call.
  EXPECT_EQ(ORVA_SET_VIDEO_INPUT(Card("", "SOUNDCARD"), ORVA_VIDEO_INPUT_AUTOMATIC), ORVA_STATUS_NOT_USABLE);
}

TEST_F(DeviceSignal, ASwitchingCardTakesANewSignalAndGoesBackWhenItEnds) {
  // The order matters: the signal is first switched off, then input 0 alone gets it back, so that
  // input 1 can come as the new one later.
  Card card("property 0 0x05CA0901,signal off,input 0 format 320x180 30,input 1 format 640x360 30,input 0 signal on",
            "KE6632 USB");
  ASSERT_EQ(ORVA_SET_VIDEO_INPUT(card, ORVA_VIDEO_INPUT_AUTOMATIC), 0u);
  card.Run();
  EXPECT_EQ(InputAndWidth(card), std::pair(8u, 320u));
  card.Script("input 1 signal on");
  // Input 0 still has its signal here, so the card must leave a working input for the newer one.
  // Each poll registers the callback again.
  EXPECT_TRUE(WaitUntil([&] { return InputAndWidth(card) == std::pair(2u, 640u); }));
  card.Script("input 1 signal off");
  EXPECT_TRUE(WaitUntil([&] { return InputAndWidth(card) == std::pair(8u, 320u); }));
}

TEST_F(DeviceSignal, ASoundCardTakesThePlaceOfTheOwnAudioAndGivesItBack) {
  Card card(Small, "KE6532 USB");
  card.Run();
  ASSERT_TRUE(GoesOn(card.blocks, 1));
  // The block size tells the sources apart in this test: 4096 bytes for the card's own audio, 3840
  // for the sound card.
  EXPECT_EQ(card.blockBytes, 4096u) << "its own audio is cut into blocks";
  ASSERT_EQ(ORVA_SET_DEFAULT_SOUNDCARD("Missing", "Studio"), 0u);
  // The two names belong to the first and second sound card choice. Setting a missing name
  // succeeds, and only choosing it fails.
  EXPECT_EQ(ORVA_SET_AUDIO_INPUT(card, ORVA_AUDIO_INPUT_FIRST_SOUNDCARD), ORVA_STATUS_NOT_USABLE);
  ASSERT_EQ(ORVA_SET_AUDIO_INPUT(card, ORVA_AUDIO_INPUT_SECOND_SOUNDCARD), 0u);
  ASSERT_TRUE(GoesOn(card.blocks, 1));
  EXPECT_EQ(card.blockBytes, 3840u);
  ASSERT_EQ(ORVA_SET_AUDIO_INPUT(card, 1), 0u);
  ASSERT_TRUE(GoesOn(card.blocks, 1));
  EXPECT_EQ(std::pair(card.blockBytes.load(), card.Property(255)), std::pair(4096u, 1u));
  EXPECT_EQ(ORVA_SET_DEFAULT_SOUNDCARD(std::string(264, 'x').c_str(), nullptr), ORVA_STATUS_INVALID_ARGUMENT);
  // The default names are set without a device and so outlast this card. Later tests need them put
  // back.
  ORVA_SET_DEFAULT_SOUNDCARD("High", "High");
}

TEST_F(DeviceSignal, NewDefaultNamesHoldForTheNextChoiceOfEachDevice) {
  // Must be set before the devices are created below: two cameras with different names and one
  // sound card.
  setenv("ORVA_SIMULATED_DEVICES", "CAMERA:Front;CAMERA:Back=parts none;SOUNDCARD:Studio", 1);
  ORVA_SET_DEFAULT_SOUNDCARD("Studio", nullptr);
  void* cameras[2];
  ORVA_SET_DEFAULT_CAMERA("Front");
  for (const uint32_t index : {0u, 1u}) ASSERT_EQ(ORVA_CREATE("CAMERA", index, 0, &cameras[index], 0, 0), 0u);
  ORVA_SET_DEFAULT_CAMERA("Back");
  const auto choose = [&](uint32_t input) {
    return std::pair(ORVA_SET_AUDIO_INPUT(cameras[0], input), ORVA_SET_AUDIO_INPUT(cameras[1], input));
  };
  // opened is value-initialised to {0, 0}, which is success for both cameras.
  const std::pair<uint32_t, uint32_t> opened, absent(ORVA_STATUS_NOT_USABLE, ORVA_STATUS_NOT_USABLE);
  EXPECT_EQ(choose(ORVA_AUDIO_INPUT_FIRST_SOUNDCARD), opened);
  ORVA_SET_DEFAULT_SOUNDCARD("Missing", nullptr);
  // The same choice succeeded a moment ago, so the name is looked up at each choice and not kept
  // from the last one.
  EXPECT_EQ(choose(ORVA_AUDIO_INPUT_FIRST_SOUNDCARD), absent);
  EXPECT_EQ(choose(ORVA_AUDIO_INPUT_FIRST_OWN), opened) << "its own microphone, whatever camera comes next";
  for (void* camera : cameras) ORVA_DESTROY(camera);
  ORVA_SET_DEFAULT_SOUNDCARD("High", nullptr);
  ORVA_SET_DEFAULT_CAMERA("Camera");
}

} // namespace
} // namespace orva::test
