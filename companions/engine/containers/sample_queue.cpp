/*
 * Hands samples from the feeding threads to one writer through a single block of memory. Push
 * reserves a stretch with TakeRoom, copies struct and bytes into it and wakes the writer, which
 * calls Front before each Pop and must be done with the bytes by then. All positions change under
 * the one lock. Allocate has to come first, since with a capacity of 0 every Push fails.
 */
#include "companions/engine/containers/sample_queue.h"

#include <algorithm>
#include <cstring>

namespace orva::containers {
namespace {

constexpr int64_t LongestWait = 10 * Second; // a disc that takes nothing for so long is not healthy
using Ticks = std::chrono::duration<int64_t, std::ratio<1, Second>>;

size_t EntryBytes(const Sample& sample) { return sizeof sample + sample.data.size(); }

} // namespace

void SampleQueue::Allocate(size_t bytes) {
  const std::lock_guard guard(lock);
  // Only the pages that are touched take up memory, and an empty queue starts again at its first.
  ring = std::make_unique_for_overwrite<uint8_t[]>(bytes);
  capacity = bytes;
}

uint8_t* SampleQueue::TakeRoom(size_t bytes) {
  if (bytes > (wrapAt ? readAt : capacity) - writeAt) {
    if (wrapAt || bytes > readAt) return nullptr;
    wrapAt = writeAt;
    writeAt = 0;
  }
  writeAt += bytes;
  return &ring[writeAt - bytes];
}

SampleQueue::Clock::time_point SampleQueue::EndOfPatience(const Sample& sample) const {
  const Clock::time_point now = Clock::now();
  const Ticks lead = Ticks(sample.decodeTime - keptUpTime) - std::chrono::duration_cast<Ticks>(now - keptUpAt);
  return now + std::clamp(lead, Ticks(0), Ticks(LongestWait));
}

bool SampleQueue::Push(const Sample& sample) {
  std::unique_lock guard(lock);
  const size_t bytes = EntryBytes(sample);
  if (bytes > capacity) return false;
  const auto forgetLead = [&] {
    keptUpAt = Clock::now();
    keptUpTime = sample.decodeTime;
  };
  if (!count) forgetLead();
  uint8_t* room = nullptr;
  // The test takes the room as a side effect, so it must not run again once it has answered true.
  // hasEnded comes first so that an ended queue takes none.
  const auto isDecided = [&] { return hasEnded || (room = TakeRoom(bytes)); };
  if (!isDecided() && !emptied.wait_until(guard, EndOfPatience(sample), isDecided)) forgetLead(); // it is used up
  if (!room) return false;
  Sample entry = sample;
  // The stored struct points at the copied bytes, not at the caller's, which may be gone before
  // the writer gets to them.
  entry.data = {room + sizeof entry, sample.data.size()};
  std::memcpy(room, &entry, sizeof entry);
  std::memcpy(room + sizeof entry, sample.data.data(), sample.data.size());
  ++count;
  guard.unlock();
  filled.notify_one();
  return true;
}

void SampleQueue::End() {
  const std::lock_guard guard(lock);
  hasEnded = true;
  filled.notify_all();
  emptied.notify_all();
}

Sample SampleQueue::Oldest() const {
  Sample sample;
  std::memcpy(&sample, &ring[readAt], sizeof sample);
  return sample;
}

std::optional<Sample> SampleQueue::Front() {
  std::unique_lock guard(lock);
  filled.wait(guard, [&] { return count || hasEnded; });
  return count ? std::optional(Oldest()) : std::nullopt;
}

void SampleQueue::Pop() {
  const std::lock_guard guard(lock);
  readAt += EntryBytes(Oldest());
  // Past the wrap mark lies only an unused tail, so the reader goes back to the start and the mark
  // is cleared.
  if (readAt == wrapAt) readAt = wrapAt = 0;
  if (--count == 0) readAt = writeAt = wrapAt = 0;
  emptied.notify_all();
}

} // namespace orva::containers
