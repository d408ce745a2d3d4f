#include "companions/webrtc/path_estimate.h"

#include <algorithm>

#include <gtest/gtest.h>

namespace orva::webrtc {
namespace {

using Seconds = std::chrono::duration<double>;

// Sends video over a path that carries a megabit a second, and queues what is more. The time is not real.
class NarrowPath {
 public:
  static constexpr double Capacity = 1e6;

  // Returns how long the last packet has waited.
  double Send(double bitRate, double seconds) {
    constexpr double FrameRate = 30, PacketBits = 4000;
    double waited = 0;
    for (const double end = now + seconds; now < end; now += 1 / FrameRate) {
      rtpTime += uint32_t(90000 / FrameRate);
      for (bits += bitRate / FrameRate; bits >= PacketBits; bits -= PacketBits) {
        freeAt = std::max(freeAt, now) + PacketBits / Capacity;
        waited = freeAt - now;
        const auto arrival = std::chrono::duration_cast<PathEstimate::Time::duration>(Seconds(freeAt + 0.02));
        estimate.Take({1, rtpTime, ++number, size_t(PacketBits / 8)}, PathEstimate::Time(arrival));
      }
    }
    return waited;
  }

  PathEstimate estimate;

 private:
  double now = 1000, freeAt = 0, bits = 0;
  uint32_t rtpTime = 0;
  uint16_t number = 0;
};

TEST(PathEstimate, FallsBelowTheRateBeforeAQueueOverflowsAndRisesAgain) {
  NarrowPath path;
  path.Send(800'000, 10);
  EXPECT_GE(path.estimate.BitRate(), 800'000u);
  constexpr double UsualQueue = 0.3; // seconds that routers hold
  EXPECT_LT(path.Send(1'150'000, 1.6), UsualQueue);
  EXPECT_LT(path.estimate.BitRate(), NarrowPath::Capacity);
  path.Send(700'000, 5);
  EXPECT_GE(path.estimate.BitRate(), 700'000u);
}

} // namespace
} // namespace orva::webrtc
