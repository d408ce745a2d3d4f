/*
 * Estimates what a call takes in from the growth of the whole process's memory since BeginCall,
 * which Poll samples at most every 20 ms.
 */
#include "engine/network/source/intake_guard.h"

#include "engine/ticks.h"
#include "platform/memory_use.h"

#include <algorithm>

namespace orva::source {
namespace {

constexpr int64_t MostBytes = 128 << 20;

std::atomic<uint64_t> pollsOfAll = 0;

} // namespace

void IntakeGuard::BeginCall() {
  hasHadTooMuch = false;
  checkedAt = 0;
  taken = 0;
}

bool IntakeGuard::Poll() {
  constexpr int64_t CheckPeriod = TicksPerSecond / 50;
  constexpr int64_t LongestPause = TicksPerSecond / 20; // a silent connection is polled ten times a second
  if (hasHadTooMuch) return true;
  const int64_t now = NowInTicks(), elapsed = now - checkedAt;
  const uint32_t count = ++polls;
  const uint64_t all = ++pollsOfAll;
  if (checkedAt && elapsed < CheckPeriod) return false;
  const size_t bytes = platform::ResidentBytes();
  // Growth is shared out by polls: with 3 of the 4 made since the last check, 40 MiB more adds 30
  // MiB here.
  const double share = std::min(1.0, double(count) / double(std::max<uint64_t>(all - allPolls, 1)));
  // The first check of a call only sets the baseline. Growth isn't counted either where the polls
  // came 50 ms or more apart on average.
  if (checkedAt && count * LongestPause > elapsed) taken += int64_t(share * (double(bytes) - double(lastBytes)));
  checkedAt = now;
  polls = 0;
  allPolls = all;
  lastBytes = bytes;
  if (taken > MostBytes / 4) hasHadMuch = true;
  return hasHadTooMuch = taken > MostBytes;
}

void IntakeGuard::EndConnection() {
  if (hasHadMuch.exchange(false)) platform::ReturnFreeMemory();
}

} // namespace orva::source
