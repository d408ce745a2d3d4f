/*
 * Tests the camera component against a simulated camera: how it is found, which of the camera's
 * modes serves a wanted format, what happens when it is unplugged, and how its controls are
 * translated. A test opens the component by name and acts as its host. What the host gets is then
 * compared with what the simulated camera was set to, its mode or the value of a control. Frames
 * carry a number in the picture, which shows how many the camera made between two that were
 * delivered.
 */
#include "engine/engine.h"
#include "include/orva/device_controls.h"
#include "tests/engine/capture/fake_camera.h"
#include "tests/engine/capture/rig.h"
#include "tests/support/virtual_audio.h"

#include <linux/videodev2.h>

namespace orva::test {
namespace {

// The name "Camera" is no part of what the simulated camera is called, yet it has to open it.
std::string Camera(const std::string& name = "Camera") { return "Tolvek Brisan Video Capture (" + name + ")"; }

TEST(Camera, IsRefusedWhereThereIsNone) {
  // The name starts out as something else, so the check below shows that the call has cleared it.
  const char* name = "";
  EXPECT_FALSE(LUMSDK_CAMERA_ENUMERATION(nullptr, &name, 1));
  EXPECT_EQ(name, nullptr);
  EXPECT_LT(Opened(Camera(), CapturePin{}), 0);
}

TEST(Camera, IsListedAndOpenedByNameAndOffersItsModes) {
  const FakeCamera machine;
  const char* name;
  ASSERT_TRUE(LUMSDK_CAMERA_ENUMERATION(nullptr, &name, 1));
  EXPECT_STREQ(name, "Fake Cam: Fake Cam");
  EXPECT_GE(Opened(Camera("Fake"), CapturePin{}), 0);
  EXPECT_LT(Opened(Camera("Other"), CapturePin{}), 0);
  EXPECT_LT(Opened(Camera(), CaptureRecord{}, 1), 0);

  const Opened camera(Camera(name), CapturePin{});
  uint32_t count, colorSpace, width, height, bits;
  double rate;
  ASSERT_TRUE(LUMSDK_GET_FORMAT(camera, &colorSpace, &width, &height, &bits, &rate));
  EXPECT_EQ(std::tuple(colorSpace, width, height, rate), std::tuple(color::Yv12, 640u, 480u, 30.0));
  ASSERT_TRUE(LUMSDK_GET_NUMBER_OF_OUTPUT_FORMATS(camera, &count));
  EXPECT_EQ(count, 4u);
  ASSERT_TRUE(LUMSDK_GET_OUTPUT_FORMAT(camera, 1, &colorSpace, &width, &height, &rate));
  EXPECT_EQ(std::tuple(colorSpace, width, height, rate), std::tuple(color::Yuy2, 640u, 480u, 10.0));
  // The modes count from 0, so with four of them this is the first index past the end.
  EXPECT_FALSE(LUMSDK_GET_OUTPUT_FORMAT(camera, 4, &colorSpace, &width, &height, &rate));
}

TEST(Camera, DeliversAnyFormatFromItsNearestMode) {
  struct Case {
    uint32_t colorSpace, width, height;
    double rate;
    // The mode the camera is expected to be set to. The 640x480 mode in YUYV has only 10 frames a
    // second, so 30 need the MJPG one. Wide sizes such as 960x540 come from 640x360, which has the
    // same shape.
    const char* mode;
    int step; // camera frames from one delivered frame to the next
  } const cases[] = {
      {color::Yuy2, 320, 240, 30, "YUYV 320x240", 1}, {color::Nv12, 160, 120, 15, "YUYV 320x240", 2},
      {color::Yv12, 640, 480, 10, "YUYV 640x480", 1}, {color::Yuy2, 640, 480, 30, "MJPG 640x480", 1},
      {color::Yv12, 800, 600, 30, "MJPG 640x480", 1}, {color::Yuy2, 320, 180, 30, "MJPG 640x360", 1},
      {color::Yv12, 960, 540, 30, "MJPG 640x360", 1},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(testing::Message() << c.width << " at " << c.rate);
    FakeCamera machine;
    Receiver video;
    const Opened camera(Camera(), video.Pin());
    ASSERT_TRUE(LUMSDK_SET_FORMAT(camera, c.colorSpace, c.width, c.height, 0, c.rate));
    LUMSDK_RUN(camera);
    const auto frames = video.Await(4);
    EXPECT_EQ(machine.Mode(), c.mode);
    const auto frame = [&](int i) { return ReadFrame(c.colorSpace, c.width, c.height, frames[i].bytes); };
    const int passed = ReadNumber(frame(3)) - ReadNumber(frame(1)); // more when this machine is busy
    const bool mayFollowALateOne = c.step > 1;
    // From frame 1 to frame 3 there are two steps. With a step of 2 that is 4 camera frames, or 3
    // if frame 1 was late; with a step of 1 it is at least 2.
    EXPECT_GE(passed, 2 * c.step - mayFollowALateOne);
    EXPECT_TRUE(HasBars(frame(3), 6));
    // The rate times the step is the camera's own rate. At 15 with a step of 2 that is 30, so 4
    // frames passed take 0.133 seconds. The times must show lost frames, too.
    EXPECT_NEAR(frames[3].time - frames[1].time, passed / (c.rate * c.step), 0.001);
  }
}

TEST(Camera, TakesNoMicrophoneOfAnother) {
  const FakeCamera machine;
  VirtualAudio sound;
  const std::string microphone = "Tolvek Brisan Audio Capture (Camera)";
  sound.AddCard("other", "Other Camera");
  // The name of this card contains "Camera", but it doesn't belong to the camera that is there.
  // Only the card with that camera's own name will do.
  EXPECT_LT(Opened(microphone, CapturePin{}), 0);
  sound.AddCard("own", "Fake Cam");
  EXPECT_GE(Opened(microphone, CapturePin{}), 0);
}

TEST(Camera, LosesItsSignalWhenUnpluggedAndGoesOnUnderAnotherNumber) {
  FakeCamera machine;
  Receiver video;
  const Opened camera(Camera(), video.Pin());
  LUMSDK_SET_FORMAT(camera, color::Yuy2, 320, 240, 16, 30.0);
  LUMSDK_RUN(camera);
  double last = video.Await(2)[1].time;
  machine.Unplug();
  EXPECT_FALSE(camera.IsLocked());
  std::this_thread::sleep_for(std::chrono::milliseconds(100));
  // Frames from before the unplugging are dropped, so that those awaited below come from the
  // camera's return.
  video.Take();
  machine.PlugIn(200);
  EXPECT_TRUE(camera.IsLocked());
  // The times go on from where they were and don't start at zero again, as the component was never
  // stopped.
  EXPECT_GT(video.Await(2)[1].time, last);
}

TEST(Camera, TranslatesItsControls) {
  FakeCamera machine;
  const Opened camera(Camera(), CapturePin{});
  constexpr uint32_t Brightness = 0, Gamma = 5, WhiteBalance = 7, Exposure = 4, Automatic = 0x80000000;
  uint32_t value, flag, low, high, standard;
  // The host's range of 0 to 255 is spread over the camera's -64 to 64. For 64 that is 64 * 128 /
  // 255 - 64 = -31.9, rounded to -32, and the way back has to give 64 again.
  for (const auto& [hosts, cameras] : {std::pair(0u, -64), {64u, -32}, {128u, 0}, {255u, 64}}) {
    ASSERT_TRUE(LUMSDK_SET_VIDEOPROCAMP_PROPERTY(camera, Brightness, hosts));
    EXPECT_EQ(machine.Control(V4L2_CID_BRIGHTNESS), cameras);
    LUMSDK_GET_VIDEOPROCAMP_PROPERTY(camera, Brightness, &value);
    EXPECT_EQ(value, hosts);
  }
  EXPECT_FALSE(LUMSDK_SET_VIDEOPROCAMP_PROPERTY(camera, Gamma, 100));

  // The highest bit of the value asks for the automatic. It is no part of the number and has to
  // come back when the value is read.
  for (const uint32_t set : {3000u, 3000u | Automatic}) {
    ASSERT_TRUE(LUMSDK_SET_VIDEOPROCAMP_PROPERTY(camera, WhiteBalance, set));
    EXPECT_EQ(machine.Control(V4L2_CID_AUTO_WHITE_BALANCE), set != 3000);
    LUMSDK_GET_VIDEOPROCAMP_PROPERTY(camera, WhiteBalance, &value);
    EXPECT_EQ(value, set);
  }

  ASSERT_TRUE(LUMSDK_GET_CAMERACONTROL_PROPERTY(camera, Exposure, &value, &flag));
  EXPECT_EQ(std::pair(value, flag), std::pair(250u, 1u));
  // Setting a value with a flag of 0 also has to switch the camera to manual exposure, as the next
  // check shows.
  ASSERT_TRUE(LUMSDK_SET_CAMERACONTROL_PROPERTY(camera, Exposure, 100, 0));
  EXPECT_EQ(machine.Control(V4L2_CID_EXPOSURE_AUTO), V4L2_EXPOSURE_MANUAL);
  EXPECT_EQ(machine.Control(V4L2_CID_EXPOSURE_ABSOLUTE), 100);
  ASSERT_TRUE(LUMSDK_GET_CAMERACONTROL_PROPERTY_RANGE(camera, Exposure, &low, &high, &standard));
  EXPECT_EQ(std::tuple(low, high, standard), std::tuple(3u, 2047u, 250u));
}

TEST(Camera, TakesTheControlsOfItsDriverUnderTheirOwnNumbers) {
  FakeCamera machine;
  const Opened camera(Camera(), CapturePin{});
  constexpr int32_t Left = -3600;
  uint32_t value;
  // The call takes unsigned numbers, so -3600 travels as 4294963696, and the cast after reading
  // turns it back.
  ASSERT_TRUE(LUMSDK_SET_CUSTOM_PROPERTY(camera, ORVA_PROPERTY_CAMERA_PAN, uint32_t(Left)));
  EXPECT_EQ(machine.Control(V4L2_CID_PAN_ABSOLUTE), Left);
  ASSERT_TRUE(LUMSDK_GET_CUSTOM_PROPERTY(camera, ORVA_PROPERTY_CAMERA_PAN, &value));
  EXPECT_EQ(int32_t(value), Left);
  EXPECT_FALSE(LUMSDK_SET_CUSTOM_PROPERTY(camera, ORVA_PROPERTY_CAMERA_TILT, 0)); // which it lacks
  // The value has four bytes, so a length of 2 is refused.
  EXPECT_FALSE(LUMSDK_SET_CUSTOM_PROPERTY_EX(camera, ORVA_PROPERTY_CAMERA_PAN, &value, 2));
}

} // namespace
} // namespace orva::test
