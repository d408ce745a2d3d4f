/*
 * Feeding threads copy packets into one byte ring with Push, and the writing thread takes them out
 * in order with Front and then Pop. Each entry is the packet's struct followed by its data, in one
 * unbroken piece. When the ring is full, Push waits only for as long as the packet runs ahead of
 * the clock, then gives it up. End refuses new packets and wakes both sides, while Front still
 * hands out what is left.
 */
#include "companions/engine/containers/packet_queue.h"

#include <algorithm>
#include <cstring>

namespace orva::containers {
namespace {

constexpr int64_t LongestWait = 10 * TicksPerSecond; // a disk that takes nothing for so long is not healthy
using Ticks = std::chrono::duration<int64_t, std::ratio<1, TicksPerSecond>>;

size_t EntryBytes(const TrackPacket& packet) { return sizeof packet + packet.data.size(); }

} // namespace

void WriteQueue::Allocate(size_t bytes) {
  const std::lock_guard guard(lock);
  // Only the pages that are touched take up memory, and an empty queue starts again at its first.
  ring = std::make_unique_for_overwrite<uint8_t[]>(bytes);
  capacity = bytes;
}

uint8_t* WriteQueue::TakeSpace(size_t bytes) {
  if (bytes > (wrapAt ? readAt : capacity) - writeAt) {
    // A second wrap has to wait until the reader has passed the first. Nothing has changed yet at
    // this point, so a waiting Push can simply try again.
    if (wrapAt || bytes > readAt) return nullptr;
    wrapAt = writeAt;
    writeAt = 0;
  }
  writeAt += bytes;
  return &ring[writeAt - bytes];
}

WriteQueue::Clock::time_point WriteQueue::EndOfPatience(const TrackPacket& packet) const {
  const Clock::time_point now = Clock::now();
  // A packet 5 s past keptUpTime that comes 2 s after keptUpAt is 3 s ahead and may wait that
  // long; a late one gets 0.
  const Ticks lead = Ticks(packet.decodeTime - keptUpTime) - std::chrono::duration_cast<Ticks>(now - keptUpAt);
  return now + std::clamp(lead, Ticks(0), Ticks(LongestWait));
}

bool WriteQueue::Push(const TrackPacket& packet) {
  std::unique_lock guard(lock);
  const size_t bytes = EntryBytes(packet);
  if (bytes > capacity) return false;
  const auto forgetLead = [&] {
    keptUpAt = Clock::now();
    keptUpTime = packet.decodeTime;
  };
  if (!count) forgetLead();
  uint8_t* space = nullptr;
  const auto isDecided = [&] { return hasEnded || (space = TakeSpace(bytes)); };
  // Without the reset after a timeout, the next packets would wait for the same lead again.
  if (!isDecided() && !emptied.wait_until(guard, EndOfPatience(packet), isDecided)) forgetLead(); // it is used up
  if (!space) return false;
  TrackPacket entry = packet;
  entry.data = {space + sizeof entry, packet.data.size()};
  std::memcpy(space, &entry, sizeof entry);
  std::memcpy(space + sizeof entry, packet.data.data(), packet.data.size());
  ++count;
  guard.unlock();
  filled.notify_one();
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
  filled.wait(guard, [&] { return count || hasEnded; });
  return count ? std::optional(Oldest()) : std::nullopt;
}

void WriteQueue::Pop() {
  const std::lock_guard guard(lock);
  readAt += EntryBytes(Oldest());
  if (readAt == wrapAt) readAt = wrapAt = 0;
  if (--count == 0) readAt = writeAt = wrapAt = 0;
  emptied.notify_all();
}

} // namespace orva::containers
