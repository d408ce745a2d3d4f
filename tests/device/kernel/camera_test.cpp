// Cameras and cards with a driver of the kernel, as a host meets them.
#include "tests/device/kernel/modules.h"
#include "tests/device/source.h"
#include "tests/support/media_file.h"
#include "tests/support/temporary_directory.h"

#include <gtest/gtest.h>

namespace orva::test {
namespace {

TEST(Cameras, ACameraIsRecordedInItsColors) {
  const VirtualCards driver("num_inputs=1 input_types=0");
  const TemporaryDirectory directory;
  Source camera("CAMERA");
  ORVA_RUN(camera);
  ASSERT_TRUE(GoesOn(camera.frames, 1));
  ASSERT_TRUE(camera.Record(directory.File("camera.mp4")));
  ASSERT_TRUE(GoesOn(camera.frames, 5));
  ASSERT_EQ(ORVA_STOP_RECORD(camera, 0, 0, LongestWait), 0u);

  const MediaFile file = ReadMediaFile(directory.File("camera.mp4"));
  EXPECT_EQ(file.errors, std::vector<std::string>{});
  EXPECT_GE(file.video.at(0).frames.size(), 4u);
  constexpr Color bars[] = {{191, 191, 191}, {191, 191, 0}, {0, 191, 191}, {0, 191, 0},
                            {191, 0, 191},   {191, 0, 0},   {0, 0, 191},   {0, 0, 0}};
  for (int bar = 0; bar < 8; ++bar)
    EXPECT_TRUE(IsNear(file.video[0].last.AtShare((bar + 0.5) / 8, 0.9), bars[bar], 20)) << bar;
}

} // namespace
} // namespace orva::test
