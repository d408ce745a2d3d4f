#include "engine/source/decode_times.h"

#include "engine/api/color_space.h"

#include <gtest/gtest.h>

namespace orva::test {
namespace {

// A frame is shown when it is decoded or later, so the DTS keep these in their order.
TEST(FedDecodeTimes, WithoutBFramesNoFrameIsDecodedBeforeTheTimeOfAnother) {
  constexpr int64_t Frame = TicksPerSecond / 25;
  constexpr uint8_t PSlice[] = {0, 0, 1, 0x41, 0x9A, 0, 0};
  source::FedDecodeTimes times;
  int64_t latest = 0;
  for (int number = 0; number < 50; ++number) {
    const int64_t time = number * Frame + (number % 3 == 1 ? 3 * Frame / 2 : 0);
    latest = std::max(latest, time);
    EXPECT_GE(times.Next(color::H264, PSlice, false, time, 25), latest) << number;
  }
}

} // namespace
} // namespace orva::test
