#include "engine/network/source/playout.h"

#include "companions/log.h"
#include "platform/thread.h"

#include <utility>

namespace orva::source {

using namespace std::chrono_literals;

void ArrivalDelay::Add(int64_t delay, int64_t now) {
  constexpr int64_t Window = 2 * TicksPerSecond;
  if (!IsKnown() || now - windowStart > Window) {
    previous = IsKnown() ? current : delay;
    current = delay;
    windowStart = now;
  }
  current = std::min(current, delay);
}

Playout::Playout(const char* threadName, Ticks mostLag, Consumer consumer)
    : threadName(threadName), mostLag(mostLag), consumer(std::move(consumer)) {}

Playout::~Playout() {
  std::unique_lock guard(lock);
  isClosed = true;
  changed.notify_all();
  guard.unlock();
  if (thread.joinable()) thread.join();
}

void Playout::Push(SourcePacket packet, bool isKeyFrame, int64_t due) {
  constexpr size_t MostBytes = 128 << 20, EntryBytes = 512;
  constexpr Ticks MostLagOfSlow = 500ms;
  std::unique_lock guard(lock);
  const int64_t now = NowInTicks();
  const bool isSlow = now < slowUntil;
  size_t dropped = 0;
  const bool isBehind = !waiting.empty() && (waitingBytes + waiting.size() * EntryBytes > MostBytes ||
                                             Ticks(now - waiting.front().due) > (isSlow ? MostLagOfSlow : mostLag));
  if (isBehind) {
    dropped = waiting.size();
    waiting.clear();
    waitingBytes = 0;
    needsKeyFrame = true;
  }
  needsKeyFrame &= !isKeyFrame;
  if (!needsKeyFrame) {
    lastDue = std::max(due, now); // lag counts from the arrival
    waitingBytes += packet.Data().size();
    waiting.push_back({std::move(packet), lastDue});
    if (!thread.joinable()) thread = std::thread(&Playout::Run, this);
  }
  guard.unlock();
  changed.notify_all();
  if (isBehind && !isSlow)
    CompanionLog(
        "Playout( %s ) IS BEHIND: %zu PACKETS DROPPED. The decoder or the host's callback is too slow; "
        "recordings miss nothing",
        threadName, dropped);
}

void Playout::Break() {
  if (std::exchange(needsKeyFrame, true)) return;
  const std::lock_guard guard(lock);
  waiting.push_back({{}, lastDue});
  changed.notify_all();
}

void Playout::Finish() {
  needsKeyFrame = true;
  if (!thread.joinable()) return;
  std::unique_lock guard(lock);
  isFinishing = true;
  changed.notify_all();
  changed.wait(guard, [this] { return !isFinishing; });
}

// Who was busy for a moment catches up, and misses nothing. Who can't, though it has worked for seconds without a rest,
// is too slow for the stream, and stays so until nothing has been late for a while.
bool Playout::IsTooLate(int64_t due) {
  constexpr Ticks Late = 100ms, CatchUp = 4s, Memory = 10s;
  const int64_t now = NowInTicks();
  const bool wasSlow = now < slowUntil;
  if (isFinishing || Ticks(now - due) < Late || !(wasSlow || Ticks(now - lastRest) > CatchUp)) return false;
  slowUntil = now + Memory.count();
  if (!wasSlow)
    CompanionLog(
        "Playout( %s ) IS TOO SLOW FOR THE STREAM: late frames are left out from now on; recordings miss nothing",
        threadName);
  return true;
}

void Playout::Run() {
  platform::NameThread(threadName);
  std::unique_lock guard(lock);
  lastRest = NowInTicks();
  while (!isClosed) {
    if (!waiting.empty() && (isFinishing || waiting.front().due <= NowInTicks())) {
      const bool isTooLate = IsTooLate(waiting.front().due);
      const SourcePacket packet = std::move(waiting.front().packet);
      waiting.pop_front();
      waitingBytes -= packet.Data().size();
      guard.unlock();
      Consume(packet.Data().empty() ? nullptr : &packet, isTooLate);
      guard.lock();
    } else if (isFinishing) {
      guard.unlock();
      Consume(nullptr, false);
      guard.lock();
      isFinishing = false;
      changed.notify_all();
    } else {
      if (waiting.empty())
        changed.wait(guard);
      else
        changed.wait_until(guard, Clock::time_point(Ticks(waiting.front().due)));
      lastRest = NowInTicks();
    }
  }
}

void Playout::Consume(const SourcePacket* packet, bool isTooLate) {
  try {
    consumer(packet, isTooLate);
  } catch (const std::exception& error) {
    CompanionLog("Playout( %s ) FAIL!! %s", threadName, error.what());
  }
}

} // namespace orva::source
