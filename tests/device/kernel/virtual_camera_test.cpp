// Virtual cameras with a device of v4l2loopback, as other programs see them.
#include "include/orva/virtual_camera.h"
#include "tests/device/kernel/modules.h"
#include "tests/device/source.h"
#include "tests/recording/host.h"
#include "tests/support/paths.h"

#include <csignal>

namespace orva::test {
namespace {

// Feeds a camera with one and the same frame until it is destroyed.
class FedCamera {
 public:
  // Start holds ASSERT checks, which may only stand in functions that return void. A constructor
  // can't hold them, so it leaves that part to Start and checks the handle with EXPECT.
  FedCamera(uint32_t number, uint32_t colorSpace, int width, int height, uint32_t shown) {
    EXPECT_EQ(ORVA_CREATE_VIRTUAL_CAMERA(number, &handle), 0u);
    Start(colorSpace, width, height, shown);
  }
  ~FedCamera() {
    // Assigning an empty jthread asks the old thread to stop and joins it. The handle may only go
    // after that, or the feeder could still be passing it to the library.
    feeding = {};
    ORVA_DESTROY_VIRTUAL_CAMERA(handle);
  }

  void Start(uint32_t colorSpace, int width, int height, uint32_t shown) {
    // The old feeder has to end first, or it would send a frame of the old size and color space
    // after the new ones are set.
    feeding = {};
    ASSERT_EQ(ORVA_SET_VIDEO_VIRTUAL_CAMERA_PROPERTY(handle, colorSpace, uint32_t(width), uint32_t(height), 10), 0u);
    ASSERT_EQ(ORVA_START_VIRTUAL_CAMERA(handle), 0u);
    // The thread owns its copy of the frame, and it sees a stop only between two sleeps, so
    // joining it can take about 100 ms.
    feeding = std::jthread([=, this, frame = NumberedFrame(colorSpace, width, height, shown)](std::stop_token end) {
      for (; !end.stop_requested(); std::this_thread::sleep_for(std::chrono::milliseconds(100)))
        EXPECT_EQ(ORVA_SET_VIDEO_VIRTUAL_CAMERA_UNCOMPRESSION_BUFFER(handle, colorSpace, width, height, frame.data(),
                                                                     LengthOf(frame), 0),
                  0u);
    });
  }

 private:
  void* handle = nullptr;
  std::jthread feeding;
};

// Another program that shows a camera.
class Watcher {
 public:
  explicit Watcher(const std::string& device)
      : program("ffmpeg -nostdin -v error -f v4l2 -i " + device + " -update 1 -atomic_writing 1 " + path) {}

  testing::AssertionResult Sees(const std::function<bool(const RgbFrame&)>& isExpected) const {
    // ffmpeg creates the picture only once it has a first frame, so a file that isn't there yet
    // means "not shown yet". Since it writes atomically, no half picture can be read here.
    const auto isShown = [&] {
      return std::filesystem::exists(path) && isExpected(ReadMediaFile(path).video.at(0).last);
    };
    constexpr std::chrono::seconds LongestStart(100); // of a program in a machine without KVM
    return WaitUntil(isShown, LongestStart) ? testing::AssertionSuccess()
                                            : testing::AssertionFailure() << program.Output();
  }
  testing::AssertionResult Sees(int number) const {
    return Sees([=](const RgbFrame& picture) { return ReadNumber(picture) == number; });
  }

 private:
  const TemporaryDirectory directory;
  const std::string path = directory.File("latest.bmp");
  // Members are initialized in the order of their declaration, and the command line contains the
  // path, so the program must come after it.
  ChildProcess program;
};

class VirtualCameras : public testing::Test {
 protected:
  // With exclusive_caps a device calls itself a capture device only while somebody feeds it, which
  // is what AwaitCamera looks for.
  const Module driver{"v4l2loopback", "devices=2 exclusive_caps=1,1 card_label='Orva 3,Orva 4'"};
  const std::string third = "/dev/video0", fourth = "/dev/video1";
  VirtualCameras() { Await(fourth); }

  // Browsers list what is one, and nothing else.
  void AwaitCamera(const std::string& device) const {
    ASSERT_TRUE(
        WaitUntil([&] { return Output("v4l2-ctl -D -d " + device).find("Video Capture") != std::string::npos; }));
  }
};

TEST_F(VirtualCameras, StayOpenInOtherProgramsWhileTheyBeginAnew) {
  const FedCamera other(4, ORVA_COLOR_BGR24, 320, 180, 44);
  FedCamera camera(3, ORVA_COLOR_YV12, 320, 180, 5);
  AwaitCamera(third);
  for (const int time : {1, 2}) {
    SCOPED_TRACE(time);
    // One watcher stays open through both changes of format. The next round opens a new one, after
    // the camera has returned to its first format.
    const Watcher watcher(third);
    ASSERT_TRUE(watcher.Sees(5));
    camera.Start(ORVA_COLOR_NV12, 640, 360, 6);
    EXPECT_TRUE(watcher.Sees(6));
    // A square picture within 320x180 is 180 columns wide, from about 0.22 to 0.78 of the width.
    // So 0.1 lies in the black border and 0.5 in the picture.
    camera.Start(ORVA_COLOR_RGBA32, 320, 320, 7);
    EXPECT_TRUE(watcher.Sees([](const RgbFrame& picture) {
      return IsNear(picture.AtShare(0.1, 0.7), {0, 0, 0}) && IsNear(picture.AtShare(0.5, 0.7), BarColors[1]);
    }));
    camera.Start(ORVA_COLOR_YV12, 320, 180, 5);
  }
  EXPECT_TRUE(Watcher(fourth).Sees(44));
}

TEST_F(VirtualCameras, ReturnAfterTheirProgramWasKilled) {
  const std::string clip = SourcePath("examples/picture_in_picture.ini");
  ChildProcess killed(BuildPath("examples/clip_camera") + " " + clip + " 3");
  AwaitCamera(third);
  const Watcher watcher(third);
  ASSERT_TRUE(watcher.Sees([](const RgbFrame&) { return true; }));
  // SIGKILL can't be caught, so the program has no chance to clean up. The watcher from before
  // must then see the new camera.
  killed.Signal(SIGKILL);
  killed.Wait();
  const FedCamera camera(3, ORVA_COLOR_YV12, 320, 180, 5);
  EXPECT_TRUE(watcher.Sees(5));
}

TEST_F(VirtualCameras, LeaveADeviceToWhoeverFeedsIt) {
  const auto isWhite = [](const RgbFrame& picture) { return IsNear(picture.AtShare(0.5, 0.7), {255, 255, 255}); };
  {
    const ChildProcess owner(
        "ffmpeg -nostdin -v error -re -f lavfi -i color=white:s=320x180:r=10 -pix_fmt yuyv422 "
        "-f v4l2 " +
        third);
    AwaitCamera(third);
    // Create, start and each frame must still return 0 here, although the pictures don't reach the
    // device while ffmpeg owns it.
    const FedCamera camera(3, ORVA_COLOR_YV12, 320, 180, 5);
    EXPECT_TRUE(Watcher(third).Sees(isWhite));
  }
  const FedCamera camera(3, ORVA_COLOR_YV12, 320, 180, 5);
  EXPECT_TRUE(Watcher(third).Sees(5));
}

TEST_F(VirtualCameras, AreNotTakenForTheCameraOfTheMachine) {
  const FedCamera camera(3, ORVA_COLOR_YV12, 320, 180, 5);
  AwaitCamera(third);
  const Module webcam("vivid", "n_devs=1 node_types=1 num_inputs=1 input_types=0");
  Await("/dev/video2");
  Source source("CAMERA");
  ASSERT_EQ(ORVA_RUN(source), 0u);
  const TemporaryDirectory directory;
  const std::string path = directory.File("picture.bmp");
  ASSERT_TRUE(WaitUntil([&] { return ORVA_SNAPSHOT_BMP(source, path.c_str(), 0, 1000) == 0; }));
  // The virtual camera shows 5 all the time, so any other reading means that the source took the
  // vivid device.
  EXPECT_NE(ReadNumber(ReadMediaFile(path).video.at(0).last), 5);
}

} // namespace
} // namespace orva::test
