// What the drivers of analog cards and grabbers answer differently from the kernel's test driver, one row each. It
// stands in for their hardware.
#include "tests/device/kernel/sound_loop.h"
#include "tests/device/source.h"
#include "tests/support/driver_answers.h"

#include <gtest/gtest.h>

#include <linux/videodev2.h>

namespace orva::test {
namespace {

using namespace std::chrono_literals;

// Runs one long capture test for each analog driver in a table, always on the kernel's virtual
// card. Each row says which picture layouts a driver offers, how it detects the standard and which
// habits it has. The fixture catches the device's calls to the card and bends the answers to fit
// the row, while the v4l2-ctl commands set the signal from outside. The test then leads the device
// through failed calls, a lost signal, quick restarts and a change of standard, and checks
// picture, pixel shape and sound along the way.
enum class Detects { Standard, Lines, NothingWhileCapturing, NothingWithoutColor, Nothing };
// Each habit is a bit of its own, so a row joins several with | and Has tests one.
enum Habit : uint32_t {
  HidesLoss = 1, // Its input has no status.
  ListsSizes = 2,
  AllowsOneOpening = 4,
  AnswersInPart = 8, // what it has set
  SendsFieldsApart = 16,
  HasManyInputs = 32, // and a sound for each
};

struct Driver {
  const char* name;
  std::vector<uint32_t> layouts;
  Detects detects;
  uint32_t habits = 0;
  bool Has(Habit habit) const { return habits & habit; }
};
// GoogleTest finds this by its name and shows the driver's name in failures instead of raw bytes.
void PrintTo(const Driver& driver, std::ostream* out) { *out << driver.name; }

constexpr uint32_t Gray = V4L2_PIX_FMT_GREY, Rgb = V4L2_PIX_FMT_BGR24, Yuyv = V4L2_PIX_FMT_YUYV,
                   Uyvy = V4L2_PIX_FMT_UYVY;
const Driver drivers[] = {
    {"bt8xx", {Gray, Rgb, Yuyv}, Detects::Lines},
    {"cx18", {Uyvy}, Detects::Nothing, HidesLoss | AnswersInPart},
    {"cx231xx", {Yuyv}, Detects::Nothing},
    {"cx88", {Gray, Rgb, Yuyv}, Detects::Nothing, HidesLoss},
    {"cxusb", {Uyvy}, Detects::Standard, SendsFieldsApart},
    {"em28xx", {Yuyv}, Detects::NothingWithoutColor, HidesLoss | ListsSizes},
    // The end of a second opening resets its format.
    {"saa7134", {Gray, Rgb, Yuyv}, Detects::NothingWithoutColor, AllowsOneOpening},
    {"stk1160", {Uyvy}, Detects::Lines, HidesLoss},
    {"tw686x", {Uyvy}, Detects::NothingWhileCapturing, ListsSizes | HasManyInputs},
    {"usbtv", {Yuyv}, Detects::Nothing, HidesLoss},
};

// It has one S-Video input, with a PAL signal and a tone.
class AnalogCards : public testing::TestWithParam<Driver> {
 protected:
  AnalogCards() {
    // The card starts muted, so ExpectSound can tell that the device has unmuted it.
    Set("test_pattern=3,mute=1"); // bars one below the other
    SendSignal(Pal);
    Output("v4l2-ctl -s ntsc -v width=320,height=240"); // what another program has left
  }

  static constexpr int Ntsc = 0, Pal = 4;
  void Set(const std::string& controls) const { card.Set(controls); }
  // Mode and standard go in one command, so no signal of the former standard appears in between.
  void SendSignal(int standard) const { Set("standard_signal_mode=4,standard=" + std::to_string(standard)); }
  void LoseSignal() const { Set("standard_signal_mode=1"); }

  int Open(const std::string& path, int flags) const {
    if (!driver.Has(AllowsOneOpening) || !DriverAnswers::IsOpen(path)) return DriverAnswers::Open(path, flags);
    // Fails as open() itself does, with -1 and errno, while Answer returns the error number
    // directly.
    errno = EBUSY;
    return -1;
  }

  int Answer(const DriverCall& call) {
    switch (uint32_t(call.request)) {
      case VIDIOC_ENUMINPUT: {
        // The driver writes the status during the call, so it can be cleared only afterwards.
        const int error = call.PassOn();
        if (driver.Has(HidesLoss)) call.As<v4l2_input>().status = 0;
        return error;
      }
      case VIDIOC_QUERYSTD:
        return Detect(call);
      case VIDIOC_S_STD:
        return SetStandard(call);
      case VIDIOC_ENUM_FMT: {
        auto& layout = call.As<v4l2_fmtdesc>();
        // The list comes from the row alone, and the driver is not asked. EINVAL past the last
        // entry is how V4L2 ends an enumeration.
        if (layout.index >= driver.layouts.size()) return EINVAL;
        layout.pixelformat = driver.layouts[layout.index];
        return 0;
      }
      case VIDIOC_CROPCAP:
        call.As<v4l2_cropcap>().pixelaspect = {1, 1}; // Some have the same answer for all standards.
        return 0;
      case VIDIOC_ENUM_FRAMESIZES:
        // ENOTTY is what a driver answers to a call it does not implement.
        return driver.Has(ListsSizes) ? call.PassOn() : ENOTTY;
      case VIDIOC_ENUM_FRAMEINTERVALS:
      case VIDIOC_S_PARM:
        return ENOTTY;
      case VIDIOC_S_FMT: {
        v4l2_pix_format& format = call.As<v4l2_format>().fmt.pix;
        if (driver.Has(SendsFieldsApart)) format.field = V4L2_FIELD_SEQ_TB;
        // A row of 720 pixels at 2 bytes takes 1440 bytes, so 1536 leaves 96 bytes of padding.
        // Both fields are cleared after the call, so the device does not learn the row length from
        // this answer.
        if (driver.Has(AnswersInPart)) format.bytesperline = 1536; // for 720 pixels
        const int error = call.PassOn();
        if (driver.Has(AnswersInPart)) format.bytesperline = format.sizeimage = 0;
        return error;
      }
      case VIDIOC_STREAMON:
      case VIDIOC_DQBUF:
        // The exchange makes exactly one call fail, whichever of the two comes next. It returns
        // before the flag below is set, so a failed start does not count as capturing.
        if (isInterrupted.exchange(false)) return EIO;
        isCapturing = true;
        break;
      case VIDIOC_STREAMOFF:
        isCapturing = false;
    }
    return call.PassOn();
  }

  int Detect(const DriverCall& call) const {
    if (driver.detects == Detects::Nothing) return ENOTTY;
    if (driver.detects == Detects::NothingWhileCapturing && isCapturing) return EBUSY;
    auto& standard = call.As<v4l2_std_id>();
    if (const int error = call.PassOn()) return error;
    // The call succeeds but names no standard, unlike the drivers above that refuse it.
    if (driver.detects == Detects::NothingWithoutColor) standard = V4L2_STD_UNKNOWN;
    // Only the number of lines is told: a PAL signal becomes the whole 625-line group, which
    // contains SECAM too. No signal stays 0.
    if (driver.detects == Detects::Lines && standard)
      standard = standard & V4L2_STD_525_60 ? V4L2_STD_525_60 : V4L2_STD_625_50;
    return 0;
  }

  // Of several standards it takes SECAM, and then shows no color.
  static int SetStandard(const DriverCall& call) {
    const v4l2_std_id standard = call.As<v4l2_std_id>();
    // A request for the whole 625-line group contains SECAM and turns the color off, so the bars
    // fail their check. PAL alone keeps 128.
    v4l2_control saturation = {V4L2_CID_SATURATION, standard & V4L2_STD_SECAM ? 0 : 128};
    const int error = call.PassOn();
    return error ? error : call.Ask(VIDIOC_S_CTRL, &saturation);
  }

  // Members are built in the order they are declared, and the number, the sound loop and the tone
  // below all depend on this row.
  const Driver driver = GetParam();
  const VirtualCards card{"num_inputs=1 input_types=2"};
  // Becomes 1 for the card with many inputs and 0 for the others. The tone then plays into the
  // second stream of the loop instead of the first.
  const int number = driver.Has(HasManyInputs); // on a card with several
  const SoundLoop loop{number + 1};
  const PciCard place{number};
  const ToneAtInput tone{{SND_PCM_FORMAT_S16_LE, 2}, 1000, "hw:Loop,1," + std::to_string(number)};
  std::atomic<bool> isInterrupted = false; // The next call of a capture fails.
  std::atomic<bool> isCapturing = false;
  // Declared last, so it is built after everything its callbacks use and is gone before any of
  // that.
  const DriverAnswers answers{"/dev/video", [this](const DriverCall& call) { return Answer(call); },
                              [this](const std::string& path, int flags) { return Open(path, flags); }};
};

void ExpectPicture(Source& source, const std::string& format) {
  AwaitFormat(source, format);
  ASSERT_TRUE(GoesOn(source.frames, 3));
  const TemporaryDirectory directory;
  const std::string path = directory.File("card.bmp");
  ASSERT_EQ(ORVA_SNAPSHOT_BMP(source, path.c_str(), 0, LongestWait), 0u);
  const RgbFrame picture = ReadMediaFile(path).video.at(0).last;
  constexpr Color bars[] = {{255, 255, 255}, {255, 255, 0}, {0, 255, 255}, {0, 255, 0},
                            {255, 0, 255},   {255, 0, 0},   {0, 0, 255},   {0, 0, 0}};
  for (int bar = 0; bar < 8; ++bar) {
    // The bars lie one below the other, so the height varies here: bar 0 is sampled at 0.0625 of
    // it.
    const Color color = picture.AtShare(0.9, (bar + 0.5) / 8);
    EXPECT_TRUE(IsNear(color, bars[bar])) << bar << ": " << color.red << " " << color.green << " " << color.blue;
  }
  // Takes "576" out of "720x576i 50". This works only while width and height have three digits
  // each.
  const std::string size = format.substr(4, 3); // The card scales nothing.
  EXPECT_NE(Output("v4l2-ctl -V").find("720/" + size), std::string::npos) << Output("v4l2-ctl -V");
}

void ExpectSound(Source& source) {
  const TemporaryDirectory directory;
  ASSERT_TRUE(GoesOn(source.blocks, 1));
  ASSERT_TRUE(source.Record(directory.File("card.wav"), ORVA_RECORD_AUDIO_ONLY));
  ASSERT_TRUE(GoesOn(source.blocks, 30));
  ASSERT_EQ(ORVA_STOP_RECORD(source, 0, 0, LongestWait), 0u);
  const AudioTrack audio = ReadMediaFile(directory.File("card.wav")).audio.at(0);
  EXPECT_NEAR(AmplitudeAt(audio.samples.at(0), 48000, 1000), 0.5, 0.1);
  // The tone comes through the sound loop and would be heard even with the card muted, so the
  // control is checked as well.
  EXPECT_NE(Output("v4l2-ctl -C mute").find("mute: 0"), std::string::npos) << "the card itself keeps it back";
}

void ExpectPixels(Source& source, const std::string& shape) {
  const TemporaryDirectory directory;
  const std::string path = directory.File("tape.mp4");
  ASSERT_TRUE(source.Record(path));
  ASSERT_TRUE(GoesOn(source.frames, 3));
  ASSERT_EQ(ORVA_STOP_RECORD(source, 0, 0, LongestWait), 0u);
  // The driver claims square pixels for every standard, so the right shape can come only from the
  // standard itself.
  EXPECT_EQ(Output("ffprobe -v error -select_streams v -show_entries stream=sample_aspect_ratio -of csv=p=0 " + path),
            shape + "\n");
}

TEST_P(AnalogCards, HaveTheirSoundAndAFullPictureInColorThroughEveryInterruption) {
  Source source("CAMERA");
  // With the volume off, the recordings below must still contain the tone.
  ORVA_SET_AUDIO_VOLUME(source, ORVA_VOLUME_OFF);
  const bool isDetected = driver.detects != Detects::Nothing && driver.detects != Detects::NothingWithoutColor;
  // These drivers cannot tell the standard, so the host has to name it.
  if (!isDetected) {
    EXPECT_EQ(ORVA_SET_VIDEO_STANDARD(source, ORVA_STANDARD_50_HZ), 0u);
  }
  AwaitFormat(source, "720x576i 50"); // A change of the size within one standard makes the test driver cut its picture.
  // Set before the run, this fails the start of the stream. Set again below while frames arrive,
  // it hits the fetching of a frame. Neither may count as a loss.
  isInterrupted = true;
  ORVA_RUN(source);
  ExpectPicture(source, "720x576i 50");
  isInterrupted = true;
  ExpectPicture(source, "720x576i 50");
  EXPECT_EQ(source.losses, 0);
  ExpectPixels(source, "59:54");
  ExpectSound(source);

  LoseSignal();
  if (!driver.Has(HidesLoss)) {
    ASSERT_TRUE(WaitUntil([&] { return source.losses == 1; }));
  }
  SendSignal(Pal);
  ExpectPicture(source, "720x576i 50");
  // Stops and runs twice without waiting, so a start can meet a stop that is still under way.
  for (int time = 0; time < 2; ++time) {
    ORVA_STOP(source);
    ORVA_RUN(source);
  }
  ExpectPicture(source, "720x576i 50");
  SendSignal(Ntsc);
  EXPECT_EQ(ORVA_SET_VIDEO_STANDARD(source, ORVA_STANDARD_60_HZ), 0u);
  ExpectPicture(source, "720x480i 59.94");
  ExpectPixels(source, "10:11");
  ExpectSound(source);
  // One loss where the input shows its status and none where it hides it. The change of standard
  // adds none.
  EXPECT_EQ(source.losses, !driver.Has(HidesLoss));
}

// The driver's name becomes part of the test's name, so names have to be unique and made of
// letters and digits.
INSTANTIATE_TEST_SUITE_P(, AnalogCards, testing::ValuesIn(drivers),
                         [](const auto& row) { return std::string(row.param.name); });

} // namespace
} // namespace orva::test
