/*
 * Hands packets to a consumer on a thread of its own, so that the pushing side waits for the
 * consumer in Finish and the destructor only. Push, Break and Finish change the state under the
 * lock and wake Run through `changed`. Run looks only at the front entry, so packets leave in the
 * order of pushing, whatever their due times.
 */
#include "engine/network/source/playout.h"

#include "companions/log.h"
#include "platform/thread.h"

#include <utility>

namespace orva::source {

using namespace std::chrono_literals;

// Keeps the minimum of this window and of the one before. If delays are 30 in one window and 50
// from then on, Least stays 30 for one more window and then becomes 50.
void ArrivalDelay::Add(int64_t delay, int64_t now) {
  constexpr int64_t Window = 2 * TicksPerSecond;
  if (!IsKnown() || now - windowStart > Window) {
    previous = IsKnown() ? current : delay;
    current = delay;
    windowStart = now;
  }
  current = std::min(current, delay);
}

bool SlowConsumer::NoteLateness(Ticks lateness, int64_t now) {
  constexpr Ticks Period = 4s, Memory = 10s;
  if (lateness < Late) {
    mostLate = {};
    return false;
  }
  if (mostLate == Ticks()) periodStart = now;
  // This compares with the peak so far, so it must precede the update of mostLate. With a peak of
  // 900 ms, 750 ms counts as catching up and 850 ms does not.
  const bool catchesUp = lateness < mostLate - Late;
  mostLate = std::max(mostLate, lateness);
  if (now >= slowUntil) {
    if (Ticks(now - periodStart) < Period) return false;
    periodStart = now;
    mostLate = lateness;
    if (catchesUp) return false;
    CompanionLog("The client is TOO SLOW for the stream: late frames are left out; recordings miss nothing");
  }
  slowUntil = now + Memory.count();
  return true;
}

Playout::Playout(const char* threadName, Ticks mostLag, Consumer consumer)
    : threadName(threadName), mostLag(mostLag), consumer(std::move(consumer)) {}

Playout::~Playout() {
  std::unique_lock guard(lock);
  isClosed = true;
  changed.notify_all();
  // Run needs the lock to leave its loop, so a join with the lock held would hang.
  guard.unlock();
  if (thread.joinable()) thread.join();
}

void Playout::Push(SourcePacket packet, bool isKeyFrame, int64_t due) {
  constexpr size_t MostBytes = 128 << 20, EntryBytes = 512;
  std::unique_lock guard(lock);
  size_t dropped = 0;
  const bool isBehind = !waiting.empty() && (waitingBytes + waiting.size() * EntryBytes > MostBytes ||
                                             Ticks(NowInTicks() - waiting.front().due) > mostLag);
  if (isBehind) {
    dropped = waiting.size();
    waiting.clear();
    waitingBytes = 0;
    needsKeyFrame = true;
  }
  needsKeyFrame &= !isKeyFrame;
  if (!needsKeyFrame) {
    lastDue = std::max(due, NowInTicks()); // lag counts from the arrival
    waitingBytes += packet.Data().size();
    waiting.push_back({std::move(packet), lastDue});
    if (!thread.joinable()) thread = std::thread(&Playout::Run, this);
  }
  guard.unlock();
  changed.notify_all();
  if (isBehind)
    CompanionLog(
        "Playout( %s ) IS BEHIND: %zu PACKETS DROPPED. The decoder or the host's callback is too slow; "
        "recordings miss nothing",
        threadName, dropped);
}

void Playout::Break() {
  // A repeated Break adds no second null, and neither does one before the first key frame.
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

void Playout::Run() {
  platform::NameThread(threadName);
  std::unique_lock guard(lock);
  while (!isClosed) {
    // While finishing, packets leave before they are due, so the lateness may be negative: -300 ms
    // for one due in 300 ms.
    if (!waiting.empty() && (isFinishing || waiting.front().due <= NowInTicks())) {
      const Ticks lateness(NowInTicks() - waiting.front().due);
      const SourcePacket packet = std::move(waiting.front().packet);
      waiting.pop_front();
      waitingBytes -= packet.Data().size();
      guard.unlock();
      Consume(packet.Data().empty() ? nullptr : &packet, lateness);
      guard.lock();
    } else if (isFinishing) {
      guard.unlock();
      Consume(nullptr, {});
      guard.lock();
      isFinishing = false;
      changed.notify_all();
    } else if (waiting.empty()) {
      changed.wait(guard);
    } else {
      changed.wait_until(guard, Clock::time_point(Ticks(waiting.front().due)));
    }
  }
}

void Playout::Consume(const SourcePacket* packet, Ticks lateness) {
  // An exception that left the thread's function would end the whole program. Caught here, it
  // costs one packet, and Run goes on.
  try {
    consumer(packet, lateness);
  } catch (const std::exception& error) {
    CompanionLog("Playout( %s ) FAIL!! %s", threadName, error.what());
  }
}

} // namespace orva::source
