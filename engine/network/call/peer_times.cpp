#include "engine/network/call/peer_times.h"

#include <algorithm>
#include <cstdlib>

namespace orva::call {
namespace {

constexpr int64_t Second = 1'000'000'000;
// Earlier reports are void when the peer has set its clock, or when that of a stream has stood still, as the clock of
// Chromium's audio does in an outage.
constexpr int64_t LeastJump = Second / 2, LeastStandstill = Second / 10;
// Clocks drift apart, so older reports don't count, and no stream waits for one that has ended.
constexpr int64_t LongestSilence = 60 * Second;

} // namespace

std::shared_ptr<PeerTimes::Stream> PeerTimes::AddStream() {
  const auto stream = std::make_shared<Stream>();
  const std::lock_guard guard(lock);
  std::erase_if(streams, [](const std::weak_ptr<Stream>& each) { return each.expired(); });
  streams.push_back(stream);
  return stream;
}

void PeerTimes::TakePacket(Stream& stream, uint32_t clockRate, uint32_t rtpTime, int64_t arrival) {
  const std::lock_guard guard(lock);
  if (!stream.arrivals) stream.arrivals.emplace(clockRate);
  const int64_t before = stream.arrivals->Way();
  stream.arrivals->Take(rtpTime, arrival);
  if (std::abs(stream.arrivals->Way() - before) > LeastStandstill) stream.reports.clear();
}

void PeerTimes::TakeReport(Stream& stream, uint32_t rtpTime, int64_t peerTime, const std::string& name) {
  constexpr size_t MostReports = 7;
  const std::lock_guard guard(lock);
  if (!stream.arrivals || stream.arrivals->IsStalled()) return;
  const int64_t toPeerClock = peerTime - stream.arrivals->MediaTimeOf(rtpTime);
  const auto isFarFrom = [&](int64_t other) { return std::abs(toPeerClock - other) > LeastJump; };
  if (!stream.reports.empty() && isFarFrom(stream.toPeerClock)) {
    // A report that no other confirms is wrong. Until the next one, the streams stay as they are.
    const bool isConfirmed = stream.reports.size() == 1 || (stream.strange && !isFarFrom(*stream.strange));
    stream.strange = toPeerClock;
    if (!isConfirmed) return;
    for (const auto& each : streams)
      if (const auto other = each.lock()) other->reports.clear(); // the peer has set its clock
  }
  stream.strange.reset();
  stream.reports.push_back(toPeerClock);
  if (stream.reports.size() > MostReports) stream.reports.pop_front();
  // Some peers report the time at which they sent something, which may be later than its capture.
  std::vector<int64_t> sorted(stream.reports.begin(), stream.reports.end());
  std::ranges::sort(sorted);
  stream.toPeerClock = sorted[(sorted.size() - 1) / 2];
  stream.lastReport = stream.arrivals->LatestArrival();
  stream.name = name;
}

std::optional<int64_t> PeerTimes::TimeOf(Stream& stream, uint32_t rtpTime) {
  const std::lock_guard guard(lock);
  if (!stream.arrivals) return std::nullopt;
  Align(stream);
  const int64_t time = std::min(stream.arrivals->TimeOf(rtpTime), stream.arrivals->LatestArrival());
  return std::max<int64_t>(time + stream.delay, 0);
}

// The caller holds the lock. The stream stays as it is until all know the peer's clock.
void PeerTimes::Align(Stream& stream) const {
  constexpr int64_t MostDelay = 3 * Second;
  const int64_t now = stream.arrivals->LatestArrival();
  const auto knowsPeerClock = [&](const Stream& each) {
    return !each.reports.empty() && now - each.lastReport < LongestSilence;
  };
  const auto wayFromCapture = [](const Stream& each) { return each.arrivals->Way() - each.toPeerClock; };
  if (!knowsPeerClock(stream)) return;
  int64_t longest = wayFromCapture(stream);
  for (const std::weak_ptr<Stream>& each : streams) {
    const auto other = each.lock();
    if (!other || !other->lastReport || other->name != stream.name) continue;
    if (now - other->arrivals->LatestArrival() > LongestSilence) continue;
    if (!knowsPeerClock(*other)) return;
    longest = std::max(longest, wayFromCapture(*other));
  }
  if (const int64_t delay = longest - wayFromCapture(stream); delay <= MostDelay) stream.delay = delay;
}

} // namespace orva::call
