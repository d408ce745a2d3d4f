#include "engine/containers/packet_queue.h"

#include "engine/ticks.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <mutex>

namespace orva::containers {
namespace {

constexpr int64_t LongestWait = 10 * TicksPerSecond; // a disk that takes nothing for so long is not healthy

size_t EntryBytes(const TrackPacket& packet) { return sizeof packet + packet.data.size(); }

// ---- Live: one ring of memory

class LiveQueue final : public WriteQueue {
 public:
  bool Allocate(size_t bytes) override;
  bool Push(const TrackPacket& packet) override;
  void End() override;
  void AwaitRoom() override;
  bool HasRoom() override;
  std::optional<TrackPacket> Front() override;
  void Pop() override;

 private:
  using Clock = std::chrono::steady_clock;

  uint8_t* TakeSpace(size_t bytes);
  size_t LargestSpace() const { return wrapAt ? readAt - writeAt : std::max(capacity - writeAt, readAt); }
  Clock::time_point EndOfPatience(int64_t time) const;
  void ForgetLead(int64_t time);
  TrackPacket Oldest() const;

  std::mutex lock; // guards all members; the bytes of the oldest packet are read without it
  std::condition_variable filled, emptied;
  std::unique_ptr<uint8_t[]> ring;
  size_t capacity = 0, count = 0;
  size_t readAt = 0, writeAt = 0;
  size_t wrapAt = 0; // not 0: packets lie from readAt to here, and on from the start of the ring
  bool hasEnded = false;
  // These say when the writer last kept up, by the clock and by the packets' times.
  Clock::time_point keptUpAt;
  int64_t keptUpTime = 0;
  int64_t newestTime = 0;
  size_t newestBytes = 0;
};

bool LiveQueue::Allocate(size_t bytes) {
  const std::lock_guard guard(lock);
  // Only the pages that are touched take up memory, and an empty queue starts again at its first.
  ring.reset(new (std::nothrow) uint8_t[bytes]);
  capacity = ring ? bytes : 0;
  return ring != nullptr;
}

uint8_t* LiveQueue::TakeSpace(size_t bytes) {
  if (bytes > (wrapAt ? readAt : capacity) - writeAt) {
    if (wrapAt || bytes > readAt) return nullptr;
    wrapAt = writeAt;
    writeAt = 0;
  }
  writeAt += bytes;
  return &ring[writeAt - bytes];
}

LiveQueue::Clock::time_point LiveQueue::EndOfPatience(int64_t time) const {
  const Clock::time_point now = Clock::now();
  const Ticks lead = Ticks(time - keptUpTime) - std::chrono::duration_cast<Ticks>(now - keptUpAt);
  return now + std::clamp(lead, Ticks(0), Ticks(LongestWait));
}

void LiveQueue::ForgetLead(int64_t time) {
  keptUpAt = Clock::now();
  keptUpTime = time;
}

void LiveQueue::AwaitRoom() {
  std::unique_lock guard(lock);
  const auto hasRoom = [&] { return hasEnded || LargestSpace() >= std::max(capacity / 4, newestBytes); };
  if (!hasRoom() && !emptied.wait_until(guard, EndOfPatience(newestTime), hasRoom)) ForgetLead(newestTime);
}

bool LiveQueue::HasRoom() {
  const std::lock_guard guard(lock);
  return LargestSpace() >= capacity / 4;
}

bool LiveQueue::Push(const TrackPacket& packet) {
  std::unique_lock guard(lock);
  const size_t bytes = EntryBytes(packet);
  if (bytes > capacity) return false;
  if (!count) ForgetLead(packet.dts);
  newestTime = packet.dts;
  newestBytes = bytes;
  uint8_t* space = nullptr;
  const auto isDecided = [&] { return hasEnded || (space = TakeSpace(bytes)); };
  if (!isDecided() && !emptied.wait_until(guard, EndOfPatience(packet.dts), isDecided))
    ForgetLead(packet.dts); // it is used up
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

void LiveQueue::End() {
  const std::lock_guard guard(lock);
  hasEnded = true;
  filled.notify_all();
  emptied.notify_all();
}

TrackPacket LiveQueue::Oldest() const {
  TrackPacket packet;
  std::memcpy(&packet, &ring[readAt], sizeof packet);
  return packet;
}

std::optional<TrackPacket> LiveQueue::Front() {
  std::unique_lock guard(lock);
  filled.wait(guard, [&] { return count || hasEnded; });
  return count ? std::optional(Oldest()) : std::nullopt;
}

void LiveQueue::Pop() {
  const std::lock_guard guard(lock);
  readAt += EntryBytes(Oldest());
  if (readAt == wrapAt) readAt = wrapAt = 0;
  if (--count == 0) readAt = writeAt = wrapAt = 0;
  emptied.notify_all();
}

// ---- Offline: one batch is filled while the other is written

class OfflineQueue final : public WriteQueue {
 public:
  bool Allocate(size_t) override { return true; }

  bool Push(const TrackPacket& packet) override {
    std::unique_lock guard(lock);
    changed.wait(guard, [&] { return hasEnded || !IsBatchFull(); });
    if (hasEnded) return false;
    Append(filling.bytes, packet.data);
    filling.packets.push_back(packet);
    if (IsBatchFull()) changed.notify_all();
    return true;
  }

  void End() override {
    const std::lock_guard guard(lock);
    hasEnded = true;
    changed.notify_all();
  }

  bool HasRoom() override { return true; } // who feeds it waits

  std::optional<TrackPacket> Front() override {
    if (next == writing.packets.size()) TakeBatch();
    if (writing.packets.empty()) return std::nullopt;
    TrackPacket packet = writing.packets[next];
    packet.data = Bytes(writing.bytes).subspan(readAt, packet.data.size());
    return packet;
  }

  void Pop() override { readAt += writing.packets[next++].data.size(); }

 private:
  struct Batch {
    std::vector<TrackPacket> packets; // of their data only the size is set
    std::vector<uint8_t> bytes;
  };

  bool IsBatchFull() const {
    constexpr size_t BatchBytes = 1 << 20; // stays in the CPU's cache
    return filling.bytes.size() + filling.packets.size() * sizeof(TrackPacket) >= BatchBytes;
  }

  void TakeBatch() {
    writing.packets.clear();
    writing.bytes.clear();
    next = readAt = 0;
    std::unique_lock guard(lock);
    changed.wait(guard, [&] { return hasEnded || IsBatchFull(); });
    std::swap(filling, writing);
    changed.notify_all();
  }

  std::mutex lock; // guards the next two
  Batch filling;
  bool hasEnded = false;
  std::condition_variable changed;

  Batch writing; // the writer's own
  size_t next = 0, readAt = 0;
};

} // namespace

std::unique_ptr<WriteQueue> MakeLiveQueue() { return std::make_unique<LiveQueue>(); }
std::unique_ptr<WriteQueue> MakeOfflineQueue() { return std::make_unique<OfflineQueue>(); }

} // namespace orva::containers
