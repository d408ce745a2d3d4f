/*
 * Hands the newest sample to the host in its own format, as RGB, or as a copy that stays locked
 * for a thread. Publish replaces the sample and clears isTaken, and the first hand-out sets it, so
 * a second one of the same sample returns AlreadyLocked. The private helpers expect their caller
 * to hold the lock.
 */
#include "core/view/newest_sample.h"

#include "core/api/failure.h"
#include "core/api/status.h"
#include "core/frame_planes.h"

#include <algorithm>
#include <utility>

namespace orva {

void NewestSample::Begin(uint64_t newRun) {
  const std::lock_guard guard(lock);
  run = newRun;
  sample = {};
  count = 0;
  isTaken = false;
}

void NewestSample::Publish(uint64_t ofRun, const SourceFrame& newSample) {
  const std::lock_guard guard(lock);
  if (ofRun != run) return;
  sample = newSample;
  ++count;
  isTaken = false;
}

void NewestSample::KeepIn(FrameBuffer& memory) {
  const std::lock_guard guard(lock);
  if (!sample.data) return;
  uint8_t* const copy = memory.Hold(sample.colorSpace, sample.width, sample.height).data;
  std::copy_n(sample.data, sample.length, copy);
  // From here on the sample depends on `memory`, which must keep these bytes until the next
  // sample.
  sample.data = copy;
}

uint32_t NewestSample::Count() const {
  const std::lock_guard guard(lock);
  return count;
}

Status NewestSample::Take() { return std::exchange(isTaken, true) ? status::AlreadyLocked : status::Success; }

template <class Write>
Status NewestSample::HandOut(uint32_t length, double* time, const uint8_t* buffer, uint32_t* size, Write write) {
  // The needed length goes out even on failure: with 1000 bytes of room for a sample of 6000, the
  // host gets 6000 in *size, and the sample isn't marked as taken.
  const uint32_t capacity = std::exchange(*size, length);
  if (!buffer || capacity < length) return TooSmall(buffer, capacity, length);
  if (length && !write()) return Fail(status::Failed, "the frame can't be converted to that color space");
  if (time) *time = sample.time;
  return Take();
}

Status NewestSample::Copy(double* time, uint8_t* buffer, uint32_t* size) {
  const std::lock_guard guard(lock);
  return HandOut(sample.length, time, buffer, size, [&] { return std::copy_n(sample.data, sample.length, buffer); });
}

Status NewestSample::CopyAsRgb(uint32_t colorSpace, double* time, uint8_t* buffer, uint32_t* size) {
  const std::lock_guard guard(lock);

  // The buffer may still be null here; HandOut checks it before the conversion runs.
  const PackedFrame to = {colorSpace, sample.width, sample.height, buffer};
  return HandOut(to.Length(), time, buffer, size,
                 [&] { return converter.Convert(sample.Packed().Planes(), to.Planes()); });
}

NewestSample::LockedCopy* NewestSample::FindLockedCopy(std::thread::id thread) {
  const auto found =
      std::ranges::find_if(lockedCopies, [&](const LockedCopy& copy) { return copy.count && copy.thread == thread; });
  return found == lockedCopies.end() ? nullptr : &*found;
}

Status NewestSample::Lock(double* time, uint8_t** buffer, uint32_t* size) {
  const std::lock_guard guard(lock);
  LockedCopy* copy = FindLockedCopy(std::this_thread::get_id());
  // A thread that still holds a copy gets that same copy again, even if a newer sample has come,
  // and the newer one is not marked as taken.
  const Status result = copy ? status::AlreadyLocked : Take();
  if (!copy) {
    const auto free = std::ranges::find(lockedCopies, 0u, &LockedCopy::count);
    // Elements of a list stay where they are, so a new entry doesn't move the copies of other
    // threads.
    copy = free == lockedCopies.end() ? &lockedCopies.emplace_back() : &*free;
    copy->thread = std::this_thread::get_id();
    copy->time = sample.time;
    copy->bytes.assign(sample.data, sample.data + sample.length);
  }
  ++copy->count;
  *time = copy->time;
  *buffer = copy->bytes.empty() ? nullptr : copy->bytes.data();
  *size = uint32_t(copy->bytes.size());
  return result;
}

void NewestSample::Unlock() {
  const std::lock_guard guard(lock);
  if (LockedCopy* own = FindLockedCopy(std::this_thread::get_id())) {
    --own->count;
    return;
  }
  // Hosts with a pool of threads may unlock on another thread than they have locked on.
  const auto other = std::ranges::find_if(lockedCopies, &LockedCopy::count);
  if (other != lockedCopies.end()) --other->count;
}

} // namespace orva
