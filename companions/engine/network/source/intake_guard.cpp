/*
 * Judges by the growth of the process's resident memory whether one call takes in too much; once
 * Poll has returned true, it does so until the next BeginCall.
 */
#include "companions/engine/network/source/intake_guard.h"

#include "companions/engine/ticks.h"
#include "platform/memory_use.h"

namespace orva::source {
namespace {

constexpr int64_t MostBytes = 128 << 20;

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
  if (checkedAt && elapsed < CheckPeriod) return false;
  const size_t bytes = platform::ResidentBytes();
  // Growth counts only if polls came less than 50 ms apart on average: one poll after 100 ms adds
  // nothing, three do.
  if (checkedAt && count * LongestPause > elapsed) taken += int64_t(bytes) - int64_t(lastBytes);
  checkedAt = now;
  polls = 0;
  lastBytes = bytes;
  if (taken > MostBytes / 4) hasHadMuch = true;
  return hasHadTooMuch = taken > MostBytes;
}

void IntakeGuard::EndConnection() {
  if (hasHadMuch.exchange(false)) platform::ReturnFreeMemory();
}

} // namespace orva::source
