#include "engine/file/frame_numbers.h"
#include "tests/support/numbered_clip.h"
#include "tests/support/temporary_directory.h"

#include <gtest/gtest.h>

namespace orva::source {
namespace {

// It takes minutes to count the frames on a camera's card. Here they are never counted, because nobody waits for it.
TEST(FrameNumbers, AreRightWhileTheFramesAreBeingCounted) {
  const test::TemporaryDirectory directory;
  const auto file =
      SourceFile::Open({.path = test::NumberedClip{"-c:v libx264 -bf 2 -c:a aac"}.Write(directory.File("clip.ts"))});
  ASSERT_TRUE(file);
  ASSERT_GT(*file->FrameTime(0), 10 * TicksPerMillisecond) << "the sound begins first";
  FrameNumbers numbers(file);
  numbers.Close();
  for (const uint64_t number : {0, 1, 49}) {
    const int64_t time = *file->FrameTime(number);
    EXPECT_EQ(numbers.FrameAt(time), number);
    EXPECT_NEAR(double(*numbers.TimeOf(number)), double(time), double(TicksPerMillisecond));
  }
}

} // namespace
} // namespace orva::source
