// Cameras and cards with a driver of the kernel, as a host meets them.
#include "tests/device/kernel/modules.h"
#include "tests/device/kernel/usb_webcam.h"
#include "tests/device/source.h"
#include "tests/support/driver_answers.h"

#include <gtest/gtest.h>

#include <optional>

#include <linux/videodev2.h>

namespace orva::test {
namespace {

using namespace std::chrono_literals;

// Opens devices on the kernel's virtual capture cards and on emulated USB webcams, and judges them
// by formats, losses, arriving frames and finished recordings. A test plugs in its hardware, waits
// until it is listed, opens a Source, may set a format, and then runs it. Where the hardware
// cannot be made to misbehave, DriverAnswers steps between device and driver and changes single
// answers. Times collects frame times from the preview callback for the tests of rate and delay.
// Drivers and webcams are declared before the Source, so they outlast it unless a test unplugs
// them on purpose.
void SetFormat(void* device, uint32_t width, uint32_t height, double rate = 0, uint32_t colorSpace = ORVA_COLOR_YV12) {
  EXPECT_EQ(ORVA_SET_VIDEO_DEFAULT_OUTPUT_FORMAT(device, colorSpace, width, height, 0, rate), 0u);
}

size_t CameraCount() {
  const char* name;
  // The count is 0 only in the first call, which makes the second argument true once and starts
  // the enumeration anew. The first status other than 0 ends the loop.
  size_t count = 0;
  while (!ORVA_CAMERA_ENUMERATION(&name, count == 0)) ++count;
  return count;
}

// Notes when frames came, by the device's clock and by the machine's.
class Times {
 public:
  struct Moment {
    // The two clocks need not share a zero point, so only differences within one clock may be
    // compared.
    double shown, came;
  };
  Times(void* device, std::chrono::milliseconds delay = 0ms) : delay(delay) {
    // The device keeps a pointer to this object. Its user must destroy the device or unregister
    // the callback before the object goes. Registering in the body means that moments already
    // exists when the first frame arrives.
    ORVA_REGISTER_VIDEO_PREVIEW_CALLBACK(device, OnFrame, this);
  }
  std::vector<Moment> Await(size_t count) {
    // A timeout only records a failure, and the caller then gets fewer moments than it asked for
    // and has to check the size.
    EXPECT_TRUE(WaitUntil([&] { return moments.Get().size() >= count; }));
    return moments.Get();
  }
  // By the device's clock. A busy machine stamps single frames late, so this takes many. The first may be old.
  double SecondsOf(size_t count) {
    // For 30 this waits for 32 moments and subtracts the second from the last, which spans 30
    // intervals and leaves out the first frame. Too few moments give 0, which fails the callers'
    // lower bounds.
    const std::vector<Moment> all = Await(count + 2);
    return all.size() < count + 2 ? 0 : all[count + 1].shown - all[1].shown;
  }

 private:
  static uint32_t OnFrame(void*, double time, uint8_t* frame, uint32_t, void* user) {
    Times& times = *static_cast<Times*>(user);
    if (!frame) return 0;
    const double now = std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
    // Noted before the sleep, so the arrival time does not contain this frame's own delay.
    times.moments.Update([&](auto& all) { all.push_back({time, now}); });
    std::this_thread::sleep_for(times.delay);
    return 0;
  }

  const std::chrono::milliseconds delay;
  Shared<std::vector<Moment>> moments;
};

// ---- Cards

void ExpectBars(const RgbFrame& picture) {
  // These are bars at 75 percent, where 0.75 * 255 gives 191.
  constexpr Color bars[] = {{191, 191, 191}, {191, 191, 0}, {0, 191, 191}, {0, 191, 0},
                            {191, 0, 191},   {191, 0, 0},   {0, 0, 191},   {0, 0, 0}};
  // Each sample lies in the middle of its bar, the first at 0.0625 of the width, so soft edges
  // from scaling or compression do not matter.
  for (int bar = 0; bar < 8; ++bar) EXPECT_TRUE(IsNear(picture.AtShare((bar + 0.5) / 8, 0.9), bars[bar])) << bar;
}

TEST(Cards, RecordingsAndSnapshotsHaveTheColorsOfTheSignal) {
  constexpr char Webcam[] = "num_inputs=1 input_types=0", Hdmi[] = "num_inputs=1 input_types=3";
  struct Case {
    const char* input;
    uint32_t width, height;
  };
  // Webcams go by BT.601 at every size, and a signal by its own.
  for (const auto& [input, width, height] :
       {Case{Webcam, 640, 360}, {Webcam, 1280, 720}, {Hdmi, 1280, 720}, {Hdmi, 640, 360}}) {
    SCOPED_TRACE(testing::Message() << input << " at " << width << " x " << height);
    // Each case loads its own card, and the Source declared below it is gone before the card is
    // unloaded.
    const VirtualCards driver(input);
    const TemporaryDirectory directory;
    Source card("CAMERA");
    SetFormat(card, width, height);
    ORVA_RUN(card);
    // A recording is refused while there is no format, so a first frame has to come before it
    // starts.
    ASSERT_TRUE(GoesOn(card.frames, 1));
    ASSERT_TRUE(card.Record(directory.File("card.mp4")));
    ASSERT_TRUE(GoesOn(card.frames, 4));
    EXPECT_EQ(ORVA_SNAPSHOT_BMP(card, directory.File("card.bmp").c_str(), 0, LongestWait), 0u);
    EXPECT_EQ(ORVA_SNAPSHOT_JPG(card, directory.File("card.jpg").c_str(), 90, 0, LongestWait), 0u);
    ASSERT_EQ(ORVA_STOP_RECORD(card, 0, 0, LongestWait), 0u);
    for (const char* const name : {"card.mp4", "card.bmp", "card.jpg"}) {
      SCOPED_TRACE(name);
      const MediaFile file = ReadMediaFile(directory.File(name));
      EXPECT_EQ(file.errors, std::vector<std::string>{});
      ExpectBars(file.video.at(0).last);
    }
  }
}

// The card has an HDMI, a television and an S-Video input.
constexpr char ThreeInputs[] = "num_inputs=3 input_types=0x27";
// The input types take two bits each, lowest first: 0x27 is 10 01 11 in binary, so input 0 is 3
// (HDMI), input 1 is 1 (television) and input 2 is 2 (S-Video).
constexpr uint32_t Television = 1;

TEST(Cards, SignalsAndFormatsAreReportedAsTheyChange) {
  const VirtualCards driver(ThreeInputs);
  Output("v4l2-ctl -i 2"); // what another program has left
  Source card("CAMERA");
  uint32_t inputs = 0;
  EXPECT_EQ(ORVA_GET_VIDEO_INPUT_CONFIG(card, &inputs), 0u);
  EXPECT_EQ(inputs, 7u);
  // This is the HDMI format although the card was left on S-Video, so the device has to choose the
  // input itself.
  AwaitFormat(card, "1280x720 60");
  driver.Set("dv_timings_signal_mode=1"); // none
  ASSERT_TRUE(WaitUntil([&] { return card.losses == 1; }));
  // The new timings are set while there is still no signal, so the signal comes back as 1080i at
  // once.
  driver.Set("dv_timings=13"); // 1080i
  driver.Set("dv_timings_signal_mode=4");
  AwaitFormat(card, "1920x1080i 50");
  ASSERT_EQ(ORVA_SET_VIDEO_INPUT(card, Television), 0u);
  AwaitFormat(card, "720x576i 50");
  driver.Set("standard_signal_mode=4"); // NTSC
  AwaitFormat(card, "720x480i 59.94");

  Times times(card);
  ORVA_RUN(card);
  // Thirty frames at 29.97 a second take about 1 second. Counting each field as a frame would give
  // about 0.5, below the limit.
  EXPECT_GT(times.SecondsOf(30), 0.75); // half as much for a frame per field
  ORVA_DESTROY(card);
}

TEST(Cards, TheAutomaticInputGivesEachTimeToLockItsSignal) {
  using Clock = std::chrono::steady_clock;
  const VirtualCards driver(ThreeInputs);
  driver.Set("dv_timings_signal_mode=1"); // The first input has none.
  std::atomic<Clock::time_point> chosen = Clock::now();
  const DriverAnswers answers("/dev/video", [&](const DriverCall& call) {
    // The driver fills in the structure first. A status written before this call would be
    // overwritten.
    const int error = call.PassOn();
    if (uint32_t(call.request) == VIDIOC_S_INPUT) chosen = Clock::now();
    // Each choice of an input starts the 500 ms again, so a search that moves on sooner sees no
    // signal anywhere.
    const bool isLocked = Clock::now() > chosen.load() + 500ms;
    if (uint32_t(call.request) == VIDIOC_ENUMINPUT && !isLocked) call.As<v4l2_input>().status = V4L2_IN_ST_NO_SIGNAL;
    return error;
  });
  Source card("CAMERA");
  ASSERT_EQ(ORVA_SET_VIDEO_INPUT(card, ORVA_VIDEO_INPUT_AUTOMATIC), 0u);
  AwaitFormat(card, "720x576i 50");
}

// What the host gets stays the same, so nothing else tells that the card needs other timings.
TEST(Cards, AChangedSignalIsFollowedInAFormatOfTheHost) {
  const VirtualCards driver("num_inputs=1 input_types=3");
  Source card("CAMERA");
  SetFormat(card, 640, 360);
  ORVA_RUN(card);
  ASSERT_TRUE(GoesOn(card.frames, 1));
  driver.Set("dv_timings=13,dv_timings_signal_mode=4"); // 1080i
  // The host's format hides the change, so the card's own timings are read with another program. A
  // width of 1920 shows that the device has set them anew.
  EXPECT_TRUE(WaitUntil([] { return Output("v4l2-ctl --get-dv-timings").find("1920") != std::string::npos; }));
  EXPECT_TRUE(GoesOn(card.frames, 2));
  EXPECT_EQ(card.losses, 0);
}

TEST(Cards, APictureKeepsItsShapeInAFormatOfTheHost) {
  const VirtualCards driver("num_inputs=1 input_types=3"); // 16:9
  const TemporaryDirectory directory;
  Source card("CAMERA");
  SetFormat(card, 640, 480);
  ORVA_RUN(card);
  ASSERT_TRUE(GoesOn(card.frames, 1));
  ASSERT_EQ(ORVA_SNAPSHOT_BMP(card, directory.File("card.bmp").c_str(), 0, LongestWait), 0u);
  const RgbFrame picture = ReadMediaFile(directory.File("card.bmp")).video.at(0).last;
  // At 640 wide a 16:9 picture has 360 rows, which leaves (480 - 360) / 2 = 60 black rows above
  // and below. The picture fills rows 60 to 419, and the samples lie a few rows to either side of
  // both edges. Column 4 is inside the first bar, which is 80 wide.
  constexpr Color Black = {0, 0, 0}, FirstBar = {191, 191, 191};
  for (const auto& [row, color] : {std::pair(0, Black), {56, Black}, {64, FirstBar}, {415, FirstBar}, {423, Black}})
    EXPECT_TRUE(IsNear(picture.At(4, row), color)) << row;
}

// ---- Webcams

class Webcams : public testing::Test {
 protected:
  Webcams() { Output("modprobe -a vhci-hcd uvcvideo snd-usb-audio"); }
  void TearDown() override {
    // The test's own webcams are gone by now. Waiting for an empty list keeps the next test from
    // counting one that is still being removed.
    EXPECT_TRUE(WaitUntil([] { return CameraCount() == 0; }));
  }
  static void AwaitCameras(size_t count) {
    // A failed assertion here leaves only this helper, and the calling test runs on.
    ASSERT_TRUE(WaitUntil([&] { return CameraCount() == count; }));
  }
  const TemporaryDirectory directory;
};

TEST_F(Webcams, ARefusedStartIsTriedAgain) {
  const UsbWebcam webcam({.refusedStarts = 2});
  AwaitCameras(1);
  Source camera("CAMERA");
  ORVA_RUN(camera);
  EXPECT_TRUE(GoesOn(camera.frames, 3));
}

TEST_F(Webcams, OneThatHasOnlyH264IsDecoded) {
  const UsbWebcam webcam({.sendsH264 = true});
  AwaitCameras(1);
  Source camera("CAMERA");
  ORVA_RUN(camera);
  ASSERT_TRUE(GoesOn(camera.frames, 30));
  ASSERT_EQ(ORVA_SNAPSHOT_BMP(camera, directory.File("camera.bmp").c_str(), 0, LongestWait), 0u);
  const RgbFrame picture = ReadMediaFile(directory.File("camera.bmp")).video.at(0).first;
  EXPECT_GE(ReadNumber(picture), 0);
  EXPECT_TRUE(HasBars(picture));
}

TEST_F(Webcams, ACameraInUseIsRefusedAndReportedAsWithoutSignal) {
  const UsbWebcam webcam({});
  AwaitCameras(1);
  const std::string stream = "v4l2-ctl -d /dev/video0 --stream-mmap";
  // The program prints a '<' for each frame it captures, so the first one proves that it is
  // streaming and not merely started.
  const auto isStreaming = [](ChildProcess& other) { return other.Output().find('<') != std::string::npos; };
  {
    // The other program lives only within this block, so the camera is free again when the two
    // sources are opened.
    ChildProcess other(stream);
    ASSERT_TRUE(WaitUntil([&] { return isStreaming(other); }));
    void* refused = nullptr;
    EXPECT_EQ(ORVA_CREATE("CAMERA", 0, 0, &refused, 0, 0), ORVA_STATUS_NOT_USABLE);
  }
  // Both open while nobody streams. The conflict shows only when they run, as a loss instead of a
  // refused creation.
  Source camera("CAMERA"), second("CAMERA");
  ChildProcess other(stream);
  ASSERT_TRUE(WaitUntil([&] { return isStreaming(other); }));
  ORVA_RUN(camera);
  ASSERT_TRUE(WaitUntil([&] { return camera.losses == 1; }));
  EXPECT_EQ(ORVA_START_RECORD(camera, 0, directory.File("none.mp4").c_str(), ORVA_CHANNEL_DEFAULT, 0, 0, 0, 0, nullptr),
            ORVA_STATUS_NO_FORMAT);
  // The killed program cannot tidy up, and the device gets no second call to run. It has to notice
  // by itself that the camera is free.
  other.Signal(SIGKILL);
  EXPECT_TRUE(GoesOn(camera.frames, 2));
  ORVA_RUN(second);
  EXPECT_TRUE(WaitUntil([&] { return second.losses == 1; }));
  EXPECT_TRUE(GoesOn(camera.frames, 2));
  // Still the loss from before: the failed attempt of the second source must not disturb the
  // first.
  EXPECT_EQ(camera.losses, 1);
}

TEST_F(Webcams, OneWithColorComesBeforeAnInfraredOne) {
  const UsbWebcam infrared({.port = 0});
  // Waiting here settles the order of the names: the infrared camera is there alone and becomes
  // /dev/video0.
  AwaitCameras(1);
  const UsbWebcam webcam({.port = 1, .name = "Other"});
  AwaitCameras(2);
  const DriverAnswers driver("/dev/video0", [&](const DriverCall& call) {
    if (uint32_t(call.request) != VIDIOC_ENUM_FMT) return call.PassOn();
    auto& layout = call.As<v4l2_fmtdesc>();
    layout.pixelformat = V4L2_PIX_FMT_GREY;
    // Index 0 answers with gray, and any further index ends the list, so this camera seems to
    // offer nothing else.
    return layout.index ? EINVAL : 0;
  });
  Source camera("CAMERA");
  ORVA_RUN(camera);
  ASSERT_TRUE(GoesOn(camera.frames, 1));
  EXPECT_FALSE(DriverAnswers::IsOpen("/dev/video0"));
}

TEST_F(Webcams, OneOnAFullBusSendsCompressedFrames) {
  const UsbWebcam webcam({});
  AwaitCameras(1);
  std::atomic<uint32_t> layout = 0;
  const DriverAnswers driver("/dev/video", [&](const DriverCall& call) {
    // Keeps the layout that was asked for, before the driver can change it. Only a start with YUYV
    // then fails, with the error the kernel gives when USB bandwidth runs out, so frames can come
    // only in another layout.
    if (uint32_t(call.request) == VIDIOC_S_FMT) layout = call.As<v4l2_format>().fmt.pix.pixelformat;
    return uint32_t(call.request) == VIDIOC_STREAMON && layout == V4L2_PIX_FMT_YUYV ? ENOSPC : call.PassOn();
  });
  Source camera("CAMERA");
  SetFormat(camera, 320, 240);
  ORVA_RUN(camera);
  EXPECT_TRUE(GoesOn(camera.frames, 3));
}

TEST_F(Webcams, OneThatStopsSendingIsStartedAgain) {
  const UsbWebcam webcam({});
  AwaitCameras(1);
  std::atomic<bool> isSilent = false;
  const DriverAnswers driver("/dev/video", [&](const DriverCall& call) {
    // Only a new start ends the silence, so further frames prove that the device restarted the
    // stream.
    if (uint32_t(call.request) == VIDIOC_STREAMON) isSilent = false;
    // EAGAIN means that no frame is ready yet. The device sees a quiet camera, not a broken one.
    return isSilent && uint32_t(call.request) == VIDIOC_DQBUF ? EAGAIN : call.PassOn();
  });
  Source camera("CAMERA");
  ORVA_RUN(camera);
  ASSERT_TRUE(GoesOn(camera.frames, 1));
  isSilent = true;
  EXPECT_TRUE(GoesOn(camera.frames, 3));
}

TEST_F(Webcams, AnyFrameRateIsDelivered) {
  const UsbWebcam webcam({});
  AwaitCameras(1);
  Source camera("CAMERA");
  constexpr int SlowEnoughForAnyMachine = 12;
  for (const int rate : {5, 12, 20, 40}) {
    SetFormat(camera, 320, 240, rate);
    Times times(camera);
    ORVA_RUN(camera);
    // As many intervals as the rate has frames per second take 1 second at any rate, for example 5
    // intervals of 0.2 seconds. The lower bound catches frames that come too fast. The upper one
    // is checked only for 5 and 12, since a busy machine may not keep up with more.
    const double seconds = times.SecondsOf(rate);
    EXPECT_GT(seconds, 0.75) << rate;
    if (rate <= SlowEnoughForAnyMachine) {
      EXPECT_LT(seconds, 1.5) << rate;
    }
    ORVA_STOP(camera);
    // The stop takes effect later. This waits until the device has no format left before the next
    // round sets one.
    ASSERT_TRUE(WaitUntil([&] { return ORVA_SNAPSHOT_BMP(camera, "", 0, 0) == ORVA_STATUS_NO_FORMAT; }));
    // The device outlives this round's Times, so the callback has to go before it does.
    ORVA_REGISTER_VIDEO_PREVIEW_CALLBACK(camera, nullptr, nullptr);
  }
}

TEST_F(Webcams, ASlowHostGetsTheNewestFrames) {
  const UsbWebcam webcam({});
  AwaitCameras(1);
  Source camera("CAMERA");
  SetFormat(camera, 320, 240);
  Times times(camera, 250ms);
  ORVA_RUN(camera);
  // With 250 ms spent on each frame, the host takes at most 4 a second. The check below measures
  // how much the delay has grown since the first frame: one stamped 1.0 s after it that came 1.25
  // s after it has 0.25. The limit of 0.6 leaves room for two of the host's delays.
  const auto moments = times.Await(12);
  ASSERT_GE(moments.size(), 12u);
  // The first frame did not wait. A queue of the driver would hold a second or more.
  for (const auto& [shown, came] : moments) EXPECT_LT((came - moments[0].came) - (shown - moments[0].shown), 0.6);
  // Times was declared after the camera and would go first, while callbacks could still reach it.
  ORVA_DESTROY(camera);
}

TEST_F(Webcams, AMovedCameraIsFoundAgainAndIsNotItsTwin) {
  std::optional<UsbWebcam> webcam;
  webcam.emplace(UsbWebcam::Options{.port = 0});
  AwaitCameras(1);
  const UsbWebcam twin({.port = 1});
  AwaitCameras(2);
  Source camera("CAMERA");
  SetFormat(camera, 320, 240);
  ORVA_RUN(camera);
  ASSERT_TRUE(GoesOn(camera.frames, 1));
  webcam.reset();
  ASSERT_TRUE(WaitUntil([&] { return camera.losses == 1; }));
  const int before = camera.frames;
  // Long enough for a wrong switch to the twin to show as new frames.
  std::this_thread::sleep_for(1500ms); // the twin is there all the time
  EXPECT_EQ(camera.frames, before);
  // A different port than before, so the port alone cannot serve to recognize the camera.
  webcam.emplace(UsbWebcam::Options{.port = 2});
  EXPECT_TRUE(GoesOn(camera.frames, 2));
}

// The camera begins each second with a white frame and a tone.
TEST_F(Webcams, AudioAndVideoStayTogether) {
  const UsbWebcam webcam({});
  AwaitCameras(1);
  Source camera("CAMERA");
  SetFormat(camera, 320, 240);
  ORVA_RUN(camera);
  // This camera is a program, whose first sound comes late on a busy machine. The times of sound follow the average of
  // its arrivals, so that evens out over some seconds.
  ASSERT_TRUE(GoesOn(camera.blocks, 200) && GoesOn(camera.frames, 1));
  const std::string path = directory.File("sync.mp4");
  ASSERT_TRUE(camera.Record(path));
  std::this_thread::sleep_for(10s);
  ASSERT_EQ(ORVA_STOP_RECORD(camera, 0, 0, LongestWait), 0u);

  std::vector<double> flashes, tones;
  const MediaFile file = ReadMediaFile(path, [&](size_t, const DecodedFrame& frame, const RgbFrame& picture) {
    // White gives up to 255 + 255 = 510, while pure red or pure blue reaches only 255.
    const bool isWhite = picture.AtShare(0.5, 0.7).red + picture.AtShare(0.5, 0.7).blue > 400;
    // Only the first frame of a flash counts. After one at 2.0, nothing is taken until past 2.5,
    // and the next flash is due at 3.0.
    if (isWhite && (flashes.empty() || frame.time > flashes.back() + 0.5)) flashes.push_back(frame.time);
  });
  const AudioTrack& audio = file.audio.at(0);
  for (size_t at = 0; at < audio.samples[0].size(); ++at) {
    const double time = audio.startTime + double(at) / audio.sampleRate;
    // A tone swings through zero many times, so the same gap of half a second reduces it to its
    // beginning.
    if (std::abs(audio.samples[0][at]) > 3000 && (tones.empty() || time > tones.back() + 0.5)) tones.push_back(time);
  }
  // Signals come a second apart, so a limit of half a second pairs a flash with its own tone. A
  // positive lag means that the sound is late.
  std::vector<double> lags;
  for (const double flash : flashes)
    for (const double tone : tones)
      if (std::abs(tone - flash) < 0.5) lags.push_back(tone - flash);
  ASSERT_GE(lags.size(), 3u);
  // Sorted to take the median, which a few bad pairs do not move.
  std::ranges::sort(lags);
  // A busy machine loses frames of a flash, and holds up what this camera sends.
  EXPECT_LT(std::abs(lags[lags.size() / 2]), 0.15) << testing::PrintToString(lags);
}

TEST_F(Webcams, EachOfTwoEqualCamerasHasItsOwnMicrophone) {
  const UsbWebcam::Options LowTone = {.port = 0, .toneHertz = 500}, HighTone = {.port = 1, .toneHertz = 1500};
  const auto expectTone = [&](Source& camera, bool isHigh) {
    ASSERT_TRUE(GoesOn(camera.blocks, 1));
    const std::string path = directory.File("tone.wav");
    ASSERT_TRUE(camera.Record(path, ORVA_RECORD_AUDIO_ONLY));
    ASSERT_TRUE(GoesOn(camera.blocks, 60));
    ASSERT_EQ(ORVA_STOP_RECORD(camera, 0, 0, LongestWait), 0u);
    const AudioTrack audio = ReadMediaFile(path).audio.at(0);
    const double low = AmplitudeAt(audio.samples.at(0), uint32_t(audio.sampleRate), 500);
    const double high = AmplitudeAt(audio.samples.at(0), uint32_t(audio.sampleRate), 1500);
    // The expected tone has to be five times as strong as the other camera's, so a faint trace of
    // the wrong one does not decide.
    EXPECT_GT(isHigh ? high : low, 5 * (isHigh ? low : high));
  };
  // The kernel names them by the order in which they are plugged in, and hosts count them by their ports.
  std::optional<UsbWebcam> second(HighTone);
  AwaitCameras(1);
  std::optional<UsbWebcam> first(LowTone);
  AwaitCameras(2);
  // Index 1 is the camera on port 1 with the high tone, though it was plugged in first. The second
  // round opens index 0 and also replugs both.
  for (const uint32_t index : {1u, 0u}) {
    Source camera("CAMERA", 0, index);
    SetFormat(camera, 320, 240);
    ORVA_RUN(camera);
    expectTone(camera, index == 1);
    if (index == 1) continue;
    first.reset();
    second.reset();
    ASSERT_TRUE(WaitUntil([&] { return camera.losses == 1; }));
    // Both have to be gone before either returns, so that the kernel hands out its names afresh.
    AwaitCameras(0);
    // Now the low one comes first, the reverse of before. The names change places, and the open
    // source must still find its own microphone.
    first.emplace(LowTone);
    AwaitCameras(1);
    second.emplace(HighTone);
    expectTone(camera, false);
  }
}

} // namespace
} // namespace orva::test
