#include "engine/containers/write_queue.h"

#include "engine/ticks.h"

#include <algorithm>
#include <cstring>

namespace orva::containers {
namespace {

size_t EntryBytes(const TrackPacket& packet) { return sizeof packet + packet.data.size(); }

} // namespace

bool WriteQueue::Allocate(size_t bytes) {
  const std::lock_guard guard(lock);
  return Reserve(bytes);
}

// Only the pages that are touched take up memory, and an empty queue starts again at its first.
bool WriteQueue::Reserve(size_t bytes) {
  ring.reset(new (std::nothrow) uint8_t[bytes]);
  capacity = ring ? bytes : 0;
  return ring != nullptr;
}

uint8_t* WriteQueue::TakeSpace(size_t bytes) {
  if (hasEnded) return nullptr;
  if (bytes > (wrapAt ? readAt : capacity) - writeAt) {
    if (wrapAt || bytes > readAt) return nullptr;
    wrapAt = writeAt;
    writeAt = 0;
  }
  writeAt += bytes;
  return &ring[writeAt - bytes];
}

void WriteQueue::NoteKeptUp(int64_t time) {
  keptUpAt = Clock::now();
  keptUpTime = time;
}

void WriteQueue::AwaitSpace(std::unique_lock<std::mutex>& guard) {
  constexpr Ticks LongestWait(10 * TicksPerSecond); // a disk that takes nothing for so long is not healthy
  const auto hasSpace = [this] { return HasSpace(); };
  if (isOffline) {
    filled.notify_one(); // the writer may still be waiting for more
    emptied.wait(guard, [this] { return !count || HasSpace(); });
    // A block of timed data, or all the audio of a file, may be larger than the queue. Packets still wait if it has
    // ended meanwhile.
    if (!count && largestBytes > capacity) Reserve(2 * largestBytes);
    return;
  }
  const Clock::time_point now = Clock::now();
  const Ticks lead = Ticks(newestTime - keptUpTime) - std::chrono::duration_cast<Ticks>(now - keptUpAt);
  if (lead <= Ticks(0)) return;
  if (!emptied.wait_until(guard, now + std::min(lead, LongestWait), hasSpace)) NoteKeptUp(newestTime);
}

void WriteQueue::AwaitRoom() {
  std::unique_lock guard(lock);
  if (!HasSpace()) AwaitSpace(guard);
}

bool WriteQueue::HasRoom() const {
  const std::lock_guard guard(lock);
  return isOffline || HasSpace();
}

bool WriteQueue::Push(const TrackPacket& packet) {
  std::unique_lock guard(lock);
  const size_t bytes = EntryBytes(packet);
  if (bytes > capacity && !isOffline) return false;
  // The audio of a live source comes later than its frames, and tells nothing of its pace.
  const bool isNewest = packet.dts > newestTime;
  if (isNewest) newestTime = packet.dts;
  if (isNewest && !count) NoteKeptUp(newestTime);
  largestBytes = std::max(largestBytes, bytes);
  uint8_t* space = TakeSpace(bytes);
  if (!space) {
    AwaitSpace(guard);
    space = TakeSpace(bytes);
  }
  if (!space) return false;
  TrackPacket entry = packet;
  entry.data = {space + sizeof entry, packet.data.size()};
  std::memcpy(space, &entry, sizeof entry);
  std::ranges::copy(packet.data, space + sizeof entry); // may be empty, and null then
  ++count;
  const bool hasWork = HasWork();
  guard.unlock();
  if (hasWork) filled.notify_one();
  return true;
}

void WriteQueue::End() {
  const std::lock_guard guard(lock);
  hasEnded = true;
  filled.notify_all();
  emptied.notify_all();
}

TrackPacket WriteQueue::Oldest() const {
  TrackPacket packet;
  std::memcpy(&packet, &ring[readAt], sizeof packet);
  return packet;
}

std::optional<TrackPacket> WriteQueue::Front() {
  std::unique_lock guard(lock);
  if (!count) filled.wait(guard, [this] { return HasWork(); });
  return count ? std::optional(Oldest()) : std::nullopt;
}

void WriteQueue::Pop() {
  const std::lock_guard guard(lock);
  readAt += EntryBytes(Oldest());
  if (readAt == wrapAt) readAt = wrapAt = 0;
  if (--count == 0) readAt = writeAt = wrapAt = 0;
  if (!count || HasSpace()) emptied.notify_all();
}

} // namespace orva::containers
