// This tests the overlay exports as a host sees them: the same calls give the same image in a recording and in a
// device's preview.
#include "include/orva/device.h"
#include "include/orva/overlay.h"
#include "include/orva/recording.h"
#include "tests/core/overlay/canvas.h"
#include "tests/support/media_file.h"
#include "tests/support/temporary_directory.h"
#include "tests/support/wait.h"

#include <atomic>

namespace orva::test {
namespace {

// The simulated camera's format below must name the same size. Both numbers are multiples of 16,
// so H.264 needs no cropping, and of 4, so LooksLike compares every pixel.
constexpr int Width = 320, Height = 176;
// LastObject is the highest index that is accepted; CheckArguments shows that the next one is
// refused.
constexpr uint32_t Recorder = 7, LastObject = ORVA_OSD_OBJECTS - 1;

// These are the exports of one kind of owner, whose signatures differ only in the first argument.
template <auto move, auto boundary, auto boundaryW, auto text, auto textW, auto textEx, auto textExW, auto image,
          auto buffer, auto bufferEx>
struct Exports {
  // Every argument shows in the image, so that one in a wrong place does too.
  static void DrawScene(auto owner, uint32_t stage) {
    const TemporaryDirectory directory;
    // Object 0 covers the whole frame at full alpha, so neither the host's gray frames nor the
    // camera's pictures show through, and one stored image can serve both owners. These local
    // buffers end with the function, before the first frame is fed or the device runs.
    const Canvas background(color::Yuy2, Width, Height, Landscape);
    const Canvas studio(color::Yv12, StudioWidth, StudioHeight, Studio({20, 190, 60}));
    // 32 bits keep the logo's alpha, which 24 would drop.
    const std::string logo = Logo(48).Save(directory.File("logo.png"), 32);
    // Calls in a braced list run from left to right. The image call puts the logo at 0, 0, and the
    // move after it takes it to 249, -9, where its width of 90 passes the right edge of 320 and
    // its top is cut too.
    const uint32_t results[] = {
        buffer(owner, 0, 0, 0, 0, 0, ORVA_COLOR_YUY2, background.bytes.data(), Width, Height, 0, 255, ORVA_KEY_NONE, 0,
               0, 0, 0, nullptr, stage, 0),
        buffer(owner, 1, 150, 101, -100, 75, ORVA_COLOR_YV12, studio.bytes.data(), StudioWidth, StudioHeight,
               StudioWidth, 200, ORVA_KEY_GREEN, 32, 2, 1, 0, nullptr, stage, 0),
        bufferEx(owner, 2, 251, 110, 60, 50, ORVA_COLOR_YV12, studio.bytes.data(), StudioWidth, StudioHeight, 0, 40, 10,
                 80, 70, 0x00FFFF, 3, 255, ORVA_KEY_NONE, 0, 0, 0, 0, nullptr, stage, 0),
        text(owner, 3, 4, 6, 150, 34, "Plain", TestFont, ORVA_FONT_BOLD, 16, 0xFFFFFF00, 0xFF000000, 160, 30, 4, stage,
             0),
        textW(owner, 4, 4, 46, 150, 34, u"Wíde", u"DejaVu Serif", ORVA_FONT_UNDERLINE, 16, 0xFF000000, 0xFFFFFFFF, 200,
              12, 2, stage, 0),
        textEx(owner, 5, 4, 86, 150, 40, "Right", TestFont, ORVA_FONT_BOLD, 18, 0xFFFFFFFF, 0x40000000, 0xFF0000C0, 5,
               255, -8, 5, ORVA_TEXT_ALIGN_RIGHT, stage, 0),
        textExW(owner, 6, 4, 132, 150, 40, u"Centre", u"DejaVu Sans", ORVA_FONT_BOLD, 18, 0xFFFFFFFF, 0x40000000,
                0xFF000000, 4, 255, 0, 5, ORVA_TEXT_ALIGN_CENTER, stage, 0),
        image(owner, LastObject, 0, 0, 90, 70, logo.c_str(), 220, 2, 0),
        move(owner, LastObject, 249, -9, stage, 0),
        text(owner, 7, 160, 20, 0, 0, "Later", TestFont, 0, 20, 0xFFFFFFFF, 0xFF000000, 255, 0, 0, stage + 1, 0),
    };
    // Taking elements by reference lets the address give the index of a failed call, counted from
    // 0.
    for (const uint32_t& result : results) EXPECT_EQ(result, 0u) << "call " << &result - results;
  }

  // The type comes from the first argument alone, so a plain nullptr can be passed for a device
  // and a number for a recorder.
  static void CheckArguments(auto owner, decltype(owner) noOwner) {
    uint32_t width = 0, height = 0, wideWidth = 0;
    EXPECT_EQ(boundary(owner, 0, "Åb", TestFont, 0, 18, &width, &height), 0u);
    EXPECT_EQ(boundaryW(owner, 0, u"Åb", u"DejaVu Sans", 0, 18, &wideWidth, &height), 0u);
    // The narrow and the wide call must measure the same text alike. Both write to height, so the
    // value compared is that of the wide call.
    EXPECT_EQ(std::tuple(width, wideWidth, height), std::tuple(32u, 32u, 28u));
    // Refusals covered here are a missing owner, an object or a stage one past the last, and 9 as
    // a font style.
    const uint32_t results[] = {
        move(noOwner, 0, 0, 0, 0, 0),
        move(owner, ORVA_OSD_OBJECTS, 0, 0, 0, 0),
        move(owner, 0, 0, 0, ORVA_OSD_STAGES, 0),
        boundary(owner, 0, "a", TestFont, 9, 18, &width, &height),
        boundaryW(owner, 0, u"a", u"", 9, 18, &width, &height),
        textW(owner, ORVA_OSD_OBJECTS, 0, 0, 0, 0, u"a", u"", 0, 9, 0, 0, 255, 0, 0, 0, 0),
        buffer(owner, 0, 0, 0, 0, 0, ORVA_COLOR_YV12, nullptr, 0, 0, 0, 0, 0, 0, 0, 0, 0, nullptr, ORVA_OSD_STAGES, 0),
    };
    for (const uint32_t& result : results) EXPECT_EQ(result, status::InvalidArgument) << "call " << &result - results;
  }
};

using RecorderExports =
    Exports<ORVA_MOVE_OSD_SHARE_RECORD_OBJECT, ORVA_GET_OSD_SHARE_RECORD_TEXT_BOUNDARY,
            ORVA_GET_OSD_SHARE_RECORD_TEXT_BOUNDARY_W, ORVA_SET_OSD_SHARE_RECORD_TEXT, ORVA_SET_OSD_SHARE_RECORD_TEXT_W,
            ORVA_SET_OSD_SHARE_RECORD_TEXT_EX, ORVA_SET_OSD_SHARE_RECORD_TEXT_EX_W, ORVA_SET_OSD_SHARE_RECORD_PICTURE,
            ORVA_SET_OSD_SHARE_RECORD_BUFFER, ORVA_SET_OSD_SHARE_RECORD_BUFFER_EX>;

TEST(OverlayExports, ARecorderWritesItsOverlaysIntoTheFileAndNotIntoTheHostsFrames) {
  const TemporaryDirectory directory;
  // Until its video properties are set, a recorder refuses overlays.
  EXPECT_EQ(ORVA_MOVE_OSD_SHARE_RECORD_OBJECT(Recorder, 0, 0, 0, 0, 0), status::NotUsable);
  ASSERT_EQ(ORVA_SET_VIDEO_SHARE_RECORD_PROPERTY(Recorder, ORVA_ENCODER_SOFTWARE, ORVA_VIDEO_H264, ORVA_COLOR_YV12,
                                                 Width, Height, 25, 1, 8000, 8'000'000, 25, 0, 0, 0, 0, 0),
            0u);
  constexpr uint32_t Flags =
      ORVA_RECORD_FILE | ORVA_RECORD_ENCODE | ORVA_RECORD_VIDEO_ONLY | ORVA_RECORD_ON_FEEDING_THREAD;
  ASSERT_EQ(ORVA_START_SHARE_RECORD(Recorder, directory.File("a.mp4").c_str(), Flags, 0, 0, 0, 0, nullptr), 0u);
  RecorderExports::CheckArguments(Recorder, ORVA_SHARE_RECORDERS);
  RecorderExports::DrawScene(Recorder, 1);
  // A blank text leaves just its white background, a box from 170, 60 to 199, 89. The last
  // argument limits it to 0.1 seconds.
  EXPECT_EQ(ORVA_SET_OSD_SHARE_RECORD_TEXT(Recorder, 8, 170, 60, 30, 30, " ", TestFont, 0, 9, 0, 0xFFFFFFFF, 255, 0, 0,
                                           1, 0.1),
            0u);

  const Canvas frame(color::Yv12, Width, Height);
  // The times are 1.00, 1.04, 1.08, 1.12 and so on. The box's tenth of a second has to count from
  // the first frame at 1.00, not from 0, so it shows in three frames and is gone from 1.12 on.
  for (int i = 0; i < 6; ++i)
    ASSERT_EQ(ORVA_SET_VIDEO_SHARE_RECORD_UNCOMPRESSION_BUFFER(Recorder, ORVA_COLOR_YV12, Width, Height,
                                                               frame.bytes.data(), frame.bytes.size(), 1 + i / 25.0),
              0u);
  ASSERT_EQ(ORVA_STOP_SHARE_RECORD(Recorder, 0, 30'000), 0u);
  // The host's buffer must still be plain gray, so blending has to happen on a copy.
  EXPECT_EQ(ExtentOf(frame.Shown()), Extent{});

  std::vector<bool> hasBox;
  const MediaFile file = ReadMediaFile(
      directory.File("a.mp4"),
      [&](size_t, const DecodedFrame&, const RgbFrame& image) { hasBox.push_back(IsNear(image.At(185, 75), White)); });
  // This has to stop the test when it fails: with no decoded frames, video[0] below might not
  // exist.
  ASSERT_EQ(hasBox, (std::vector<bool>{true, true, true, false, false, false})) << "for a tenth of a second";
  // The last frame is free of the box and shows the scene alone. The tolerance is 24 instead of 6,
  // as the image has been through H.264.
  EXPECT_TRUE(LooksLike(file.video[0].last, "exports", 24));
}

using DeviceExports = Exports<ORVA_MOVE_OSD_OBJECT, ORVA_GET_OSD_TEXT_BOUNDARY, ORVA_GET_OSD_TEXT_BOUNDARY_W,
                              ORVA_SET_OSD_TEXT, ORVA_SET_OSD_TEXT_W, ORVA_SET_OSD_TEXT_EX, ORVA_SET_OSD_TEXT_EX_W,
                              ORVA_SET_OSD_PICTURE, ORVA_SET_OSD_BUFFER, ORVA_SET_OSD_BUFFER_EX>;

// Keeps the first preview that has a buffer and ignores the later ones. The object is passed as
// the user pointer, so it must outlive the device's callbacks.
struct FirstPreview {
  static uint32_t Take(void*, double, uint8_t* buffer, uint32_t length, void* user) {
    FirstPreview& preview = *static_cast<FirstPreview*>(user);
    if (preview.isTaken || !buffer) return 0;
    preview.bytes.assign(buffer, buffer + length);
    // The flag is set after the bytes are complete. Once the test's thread sees it, later
    // callbacks return early and the bytes can be read without a lock.
    preview.isTaken = true;
    return 0;
  }
  std::vector<uint8_t> bytes;
  std::atomic<bool> isTaken = false;
};

TEST(OverlayExports, WhatIsSetOnACloneShowsInThePreviewOfItsDevice) {
  // The variable has to be set before ORVA_CREATE looks for the camera.
  setenv("ORVA_SIMULATED_DEVICES", "CAMERA=format 320x176 30", 1);
  void *device = nullptr, *clone = nullptr;
  ASSERT_EQ(ORVA_CREATE("CAMERA", 0, 0, &device, 0, 0), 0u);
  ASSERT_EQ(ORVA_CREATE_CLONE(device, 0, &clone, 0, 0), 0u);
  uint32_t width = 0;
  // The width alone is not enough: a null height is refused.
  EXPECT_EQ(ORVA_GET_OSD_TEXT_BOUNDARY(device, 0, "a", TestFont, 0, 9, &width, nullptr), status::InvalidArgument);
  DeviceExports::CheckArguments(device, nullptr);
  // The scene is drawn on the clone, but the preview is taken from the device. It is set before
  // ORVA_RUN, so the very first preview must show it.
  DeviceExports::DrawScene(clone, 0);

  FirstPreview preview;
  ORVA_REGISTER_VIDEO_PREVIEW_CALLBACK(device, FirstPreview::Take, &preview);
  EXPECT_EQ(ORVA_RUN(device), 0u);
  EXPECT_TRUE(WaitUntil([&] { return preview.isTaken.load(); }));
  // The clone goes before its device, and both go before preview, which the callback still points
  // to.
  ORVA_DESTROY(clone);
  ORVA_DESTROY(device);
  // ReadFrame needs a full frame, so a preview that never came or has another size ends the test
  // here.
  ASSERT_EQ(preview.bytes.size(), FrameBytes(color::Yuy2, Width, Height));
  EXPECT_TRUE(LooksLike(ReadFrame(color::Yuy2, Width, Height, preview.bytes), "exports", 24));
}

} // namespace
} // namespace orva::test
