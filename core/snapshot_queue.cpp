/*
 * Hands snapshot requests from the calling threads to the frame path. Order checks a job, queues
 * it and may block on its Waiter; the next frame takes the due requests out under the lock, and
 * Snap writes them after the unlock and wakes the caller. `waiting` changes together with the
 * queues under that lock, which lets a frame without requests pass without locking.
 */
#include "core/snapshot_queue.h"

#include "core/runtime/configuration.h"
#include "core/api/status.h"

#include <algorithm>
#include <cctype>
#include <chrono>
#include <condition_variable>
#include <string_view>

namespace orva {
namespace {

// No image file is larger than four bytes per pixel plus headers.
uint32_t LargestFile(const FrameToSnap& frame, const SnapshotJob& job) {
  constexpr uint64_t HeaderBytes = 1 << 16, LongestSide = 1 << 14;
  const auto side = [&](uint64_t ofFrame, uint64_t wanted) { return std::min(std::max(ofFrame, wanted), LongestSide); };
  // An output size of 0 leaves the frame's own side: 1920 x 1080 gives 8294400 + 65536 = 8359936
  // bytes. With both sides capped at 16384 the sum stays just above 2^30, so it fits into 32 bits.
  return uint32_t(side(frame.width, job.outputWidth) * side(frame.height, job.outputHeight) * 4 + HeaderBytes);
}

bool ContainsInAnyCase(std::string_view text, std::string_view word) {
  // Only the text is raised, so `word` must be in capitals. The cast is needed because toupper is
  // undefined for a negative char.
  const auto same = [](char a, char b) { return std::toupper(uint8_t(a)) == b; };
  return std::search(text.begin(), text.end(), word.begin(), word.end(), same) != text.end();
}

bool NameFits(SnapshotKind kind, const char* name) {
  // A part of the name is enough, so TIF also admits .tiff, but JPG doesn't admit .jpeg.
  constexpr std::string_view bitmaps[] = {"BMP", "DCM"}, photos[] = {"JPG", "PNG", "TIF", "DCM", "WEBP"};
  const auto isIn = [&](const auto& words) {
    return std::any_of(std::begin(words), std::end(words), [&](auto word) { return ContainsInAnyCase(name, word); });
  };
  return name && (kind == SnapshotKind::Bitmap ? isIn(bitmaps) : isIn(photos));
}

} // namespace

struct SnapshotQueue::Waiter {
  std::mutex lock; // guards what follows
  std::condition_variable changed;
  bool isServed = false;
  // This stands until Finish replaces it, so a wait that runs out returns it without a case of its
  // own.
  uint32_t result = status::TimedOut;

  void Finish(uint32_t newResult) {
    {
      const std::lock_guard guard(lock);
      isServed = true;
      result = newResult;
    }
    changed.notify_all();
  }
  uint32_t Wait(uint32_t milliseconds) {
    std::unique_lock guard(lock);
    // The condition covers a Finish that came before the wait, and a wake-up without one.
    changed.wait_for(guard, std::chrono::milliseconds(milliseconds), [&] { return isServed; });
    return result;
  }
};

uint32_t SnapshotQueue::Order(const SnapshotJob& job) {
  if (!NameFits(job.kind, job.fileName) || job.quality > BestQuality) return status::InvalidArgument;
  // The name is copied, since the caller's text may be gone when a frame comes. Later code must
  // use this copy and not job.fileName.
  Pending pending = {job.fileName, job, nullptr};
  if (!job.oneAFrame && job.waitMilliseconds) pending.waiter = std::make_shared<Waiter>();
  const std::shared_ptr<Waiter> waiter = pending.waiter;
  {
    const std::lock_guard guard(lock);
    Requests* const queues = job.oneAFrame ? oneAFrame : ordinary;
    queues[size_t(job.kind)].push_back(std::move(pending));
    ++waiting;
  }
  const uint32_t result = waiter ? waiter->Wait(job.waitMilliseconds) : status::Success;
  if (result != status::TimedOut) return result;
  if (!job.failsWhenLate) return status::Success;
  // If a frame has already taken the request, nothing is left to withdraw: the image may still be
  // written although the caller gets TimedOut.
  Withdraw(job.kind, waiter);
  return result;
}

void SnapshotQueue::Withdraw(SnapshotKind kind, const std::shared_ptr<Waiter>& waiter) {
  const std::lock_guard guard(lock);
  // `waiter` must not be null, or this would match every request that has no wait. One-per-frame
  // requests never have a waiter, so their queues aren't searched.
  const auto isIt = [&](const Pending& pending) { return pending.waiter == waiter; };
  waiting -= uint32_t(std::erase_if(ordinary[size_t(kind)], isIt));
}

void SnapshotQueue::Clear() {
  Requests left;
  {
    const std::lock_guard guard(lock);
    for (Requests* queue : {&ordinary[0], &ordinary[1], &oneAFrame[0], &oneAFrame[1]}) {
      std::move(queue->begin(), queue->end(), std::back_inserter(left));
      queue->clear();
    }
    waiting = 0;
  }
  // The callers are woken after the unlock, so they can order again at once.
  for (const Pending& pending : left)
    if (pending.waiter) pending.waiter->Finish(status::NotUsable);
}

// All ordinary requests, and the first one-per-frame request of each kind.
SnapshotQueue::Requests SnapshotQueue::TakeRequests() {
  const std::lock_guard guard(lock);
  Requests taken;
  for (Requests& queue : ordinary) {
    std::move(queue.begin(), queue.end(), std::back_inserter(taken));
    queue.clear();
  }
  for (Requests& queue : oneAFrame) {
    if (queue.empty()) continue;
    taken.push_back(std::move(queue.front()));
    queue.pop_front();
  }
  // With 5 ordinary requests and 4 one-per-frame photos, a frame takes 6 and leaves 3 waiting.
  waiting -= uint32_t(taken.size());
  return taken;
}

void SnapshotQueue::ServeRequests(const FrameToSnap& frame) {
  // The requests are taken once, before the first image, so one that a callback orders meanwhile
  // is left for a later frame.
  for (const Pending& pending : TakeRequests()) Snap(frame, pending);
}

int SnapshotQueue::OnDone(const char* fileName, uint8_t*, uint32_t, void* queue, void*) {
  const SnapshotQueue& self = *static_cast<SnapshotQueue*>(queue);
  if (self.done) self.done(self.owner, fileName);
  return 1;
}

void SnapshotQueue::Snap(const FrameToSnap& frame, const Pending& pending) {
  const SnapshotJob& job = pending.job;
  // Read once, so that the buffer and the call at the end agree even if SetStream changes the
  // receiver meanwhile.
  const Stream receiver = stream;
  uint32_t length = LargestFile(frame, job);
  const auto buffer = receiver ? std::make_unique_for_overwrite<uint8_t[]>(length) : nullptr;
  const SnapshotRequest request = {
      .fileName = pending.fileName.c_str(),
      .frame = frame.data,
      .colorSpace = frame.colorSpace,
      .width = frame.width,
      .height = frame.height,
      .bitsPerPixel = frame.bitsPerPixel,
      .cropX = job.cropX,
      .cropY = job.cropY,
      .cropWidth = job.cropWidth,
      .cropHeight = job.cropHeight,
      .outputWidth = job.outputWidth,
      .outputHeight = job.outputHeight,
      .quality = job.quality,
      .configurationBs = uint32_t(configuration.snapshotFlag),
      .buffer = buffer.get(),
      .bufferLength = buffer ? &length : nullptr,
      .done = OnDone,
      .context1 = this,
  };
  const auto take = job.kind == SnapshotKind::Bitmap ? LUMSDK_OTHER_SNAPSHOT_BMP_EX : LUMSDK_OTHER_SNAPSHOT_JPG_EX;
  const bool isTaken = take(frame.source, request);
  // The caller is woken before the receiver runs, so Order may return before the receiver has the
  // image. After a failure the receiver isn't called.
  if (pending.waiter) pending.waiter->Finish(isTaken ? status::Success : status::Failed);
  if (receiver && isTaken) receiver(owner, pending.fileName.c_str(), buffer.get(), length);
}

} // namespace orva
