#include "companions/webrtc/path_estimate.h"

#include <algorithm>
#include <cmath>

#include <gtest/gtest.h>

namespace orva::webrtc {
namespace {

using Seconds = std::chrono::duration<double>;

// Sends video over a path that carries a megabit a second, and queues what is more. The time is not real.
class NarrowPath {
 public:
  static constexpr double Capacity = 1e6;
  double delay = 0.02; // seconds

  // Returns how long the last packet has waited.
  double Send(double bitRate, double seconds) {
    constexpr double FrameRate = 30, PacketBits = 4000;
    double waited = 0;
    for (const double end = now + seconds; now < end; now += 1 / FrameRate) {
      rtpTime += uint32_t(90000 / FrameRate);
      for (bits += bitRate / FrameRate; bits >= PacketBits; bits -= PacketBits) {
        freeAt = std::max(freeAt, now) + PacketBits / Capacity;
        waited = freeAt - now;
        const auto arrival = std::chrono::duration_cast<PathEstimate::Time::duration>(Seconds(freeAt + delay));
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

// The peer would send as little as the estimate says, and so never try for more.
TEST(PathEstimate, APictureThatStandsStillShowsNoLimit) {
  NarrowPath path;
  path.Send(10'000, 10);
  EXPECT_GE(path.estimate.BitRate(), 1'000'000u);
}

// Sends as much as the estimate allows, up to a limit, as browsers do. Returns the shortest wait for the path.
double Follow(NarrowPath& path, double limit, double seconds) {
  double shortest = INFINITY;
  for (double rate = limit; seconds > 0; seconds -= 0.5) {
    rate = std::min({limit, rate * 1.04, double(path.estimate.BitRate())});
    shortest = std::min(shortest, path.Send(rate, 0.5));
  }
  return shortest;
}

TEST(PathEstimate, ALongerWayIsNoQueue) {
  NarrowPath path;
  Follow(path, 800'000, 10);
  path.delay += 0.12;
  Follow(path, 800'000, 5);
  EXPECT_GE(path.estimate.BitRate(), 400'000u);
  Follow(path, 800'000, 10);
  EXPECT_GE(path.estimate.BitRate(), 800'000u);
}

TEST(PathEstimate, ALongQueueIsNoLongerWay) {
  NarrowPath path;
  EXPECT_GT(path.Send(1'800'000, 2), 1);
  EXPECT_LT(Follow(path, 1'800'000, 20), 0.1);
}

} // namespace
} // namespace orva::webrtc
