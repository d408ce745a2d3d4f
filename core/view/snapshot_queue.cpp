#include "core/view/snapshot_queue.h"

#include "companions/ascii.h"
#include "companions/engine/api/images.h"
#include "core/api/failure.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <condition_variable>
#include <filesystem>
#include <string_view>

namespace orva {
namespace {

// No image file is larger than four bytes for each pixel plus headers.
uint32_t LargestFile(const PackedFrame& frame, const SnapshotJob& job) {
  constexpr uint64_t HeaderBytes = 1 << 16, LongestSide = 1 << 14;
  const auto side = [&](uint64_t ofFrame, uint64_t wanted) { return std::min(std::max(ofFrame, wanted), LongestSide); };
  return uint32_t(side(frame.width, job.outputWidth) * side(frame.height, job.outputHeight) * 4 + HeaderBytes);
}

// A side is made longer, so that no detail is lost. A size that the host has asked for stays.
SnapshotJob WithSquarePixels(SnapshotJob job, const PackedFrame& frame, double pixelAspect) {
  constexpr double Narrowest = 0.25, Widest = 4; // beyond that the file says nonsense
  const Rect part = job.crop.IsEmpty() ? Rect{0, 0, frame.width, frame.height} : job.crop;
  const bool isStretched = pixelAspect != 1 && pixelAspect >= Narrowest && pixelAspect <= Widest;
  if (!isStretched || (job.outputWidth && job.outputHeight) || !LiesWithin(part, frame.width, frame.height)) return job;
  job.outputWidth = uint32_t(std::lround(part.width * std::max(pixelAspect, 1.0)));
  job.outputHeight = uint32_t(std::lround(part.height / std::min(pixelAspect, 1.0)));
  return job;
}

std::string NameOfEye(const std::string& name, const char* mark) {
  const std::string extension = std::filesystem::path(name).extension();
  const std::string stem = name.substr(0, name.size() - extension.size());
  return stem + mark + UpperCase(extension);
}

struct ImageFile {
  std::string name;
  std::unique_ptr<uint8_t[]> bytes = nullptr; // null: not wanted
  uint32_t length = 0;

  bool Write(const SnapshotJob& job, const PackedFrame& frame, bool keepsBytes) {
    length = LargestFile(frame, job);
    if (keepsBytes) bytes = std::make_unique_for_overwrite<uint8_t[]>(length);
    const SnapshotRequest request = {.fileName = name.c_str(),
                                     .frame = frame,
                                     .crop = job.crop,
                                     .outputWidth = job.outputWidth,
                                     .outputHeight = job.outputHeight,
                                     .quality = job.quality,
                                     .buffer = bytes.get(),
                                     .bufferLength = bytes ? &length : nullptr};
    const auto take = job.kind == SnapshotKind::Bitmap ? LUMSDK_OTHER_SNAPSHOT_BMP_EX : LUMSDK_OTHER_SNAPSHOT_JPG_EX;
    return take(NoComponent, request);
  }
};

} // namespace

bool SnapshotJob::IsValid() const {
  constexpr std::string_view bitmaps[] = {"BMP", "DCM"}, photos[] = {"JPG", "PNG", "TIF", "DCM", "WEBP"};
  const auto isIn = [&](const auto& words) {
    return std::ranges::any_of(words, [&](auto word) { return ContainsIgnoringCase(fileName, word); });
  };
  if (!AreSet(fileName) || !IsInRange("quality", quality, 0, BestQuality)) return false;
  if (kind == SnapshotKind::Bitmap)
    return isIn(bitmaps) || Reject("the extension of the snapshot \"%s\" is not BMP or DCM", fileName);
  return isIn(photos) || Reject("the extension of the snapshot \"%s\" is not JPG, PNG, TIF, DCM or WEBP", fileName);
}

struct SnapshotQueue::Waiter {
  std::mutex lock; // It guards the members below.
  std::condition_variable changed;
  bool isServed = false;
  Status result = status::TimedOut;

  void Finish(Status newResult) {
    {
      const std::lock_guard guard(lock);
      isServed = true;
      result = newResult;
    }
    changed.notify_all();
  }
  Status Wait(uint32_t milliseconds) {
    std::unique_lock guard(lock);
    changed.wait_for(guard, std::chrono::milliseconds(milliseconds), [&] { return isServed; });
    return result;
  }
};

Status SnapshotQueue::Order(const SnapshotJob& job) {
  if (!job.IsValid()) return status::InvalidArgument;
  Pending pending = {job.fileName, job, nullptr};
  if (!job.oneAFrame && job.waitMilliseconds) pending.waiter = std::make_shared<Waiter>();
  const std::shared_ptr<Waiter> waiter = pending.waiter;
  {
    const std::lock_guard guard(lock);
    Requests* const queues = job.oneAFrame ? oneAFrame : ordinary;
    queues[size_t(job.kind)].push_back(std::move(pending));
    ++waiting;
  }
  const Status result = waiter ? waiter->Wait(job.waitMilliseconds) : status::Success;
  if (result == status::NotUsable) return Fail(result, "the source stopped before the snapshot %s", job.fileName);
  if (result == status::Failed) return Fail(result, "the snapshot %s was not saved", job.fileName);
  if (result != status::TimedOut) return result;
  if (job.withdrawsWhenLate) Withdraw(job.kind, waiter);
  return Fail(result, "the snapshot %s is not saved after %u ms", job.fileName, job.waitMilliseconds);
}

void SnapshotQueue::Withdraw(SnapshotKind kind, const std::shared_ptr<Waiter>& waiter) {
  const std::lock_guard guard(lock);
  const auto isIt = [&](const Pending& pending) { return pending.waiter == waiter; };
  waiting -= uint32_t(std::erase_if(ordinary[size_t(kind)], isIt));
}

void SnapshotQueue::Clear() {
  if (!HasRequests()) return; // the destructor must not need memory for nothing
  Requests left;
  {
    const std::lock_guard guard(lock);
    for (Requests* queue : {&ordinary[0], &ordinary[1], &oneAFrame[0], &oneAFrame[1]}) {
      std::move(queue->begin(), queue->end(), std::back_inserter(left));
      queue->clear();
    }
    waiting = 0;
  }
  for (const Pending& pending : left)
    if (pending.waiter) pending.waiter->Finish(status::NotUsable);
}

// The result has all ordinary requests, and the first one-per-frame request of each kind.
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
  waiting -= uint32_t(taken.size());
  return taken;
}

void SnapshotQueue::ServeRequests(const PackedFrame& frame, const PackedFrame* rightEye) {
  // Only a waiter learns the result.
  for (const Pending& pending : TakeRequests()) (void)Snap(pending, frame, rightEye);
}

Status SnapshotQueue::Take(const SnapshotJob& job, const PackedFrame& frame, const PackedFrame* rightEye) {
  return job.IsValid() ? Snap({job.fileName, job, nullptr}, frame, rightEye) : status::InvalidArgument;
}

Status SnapshotQueue::Snap(const Pending& pending, const PackedFrame& frame, const PackedFrame* rightEye) {
  std::vector<ImageFile> written;
  const auto write = [&](std::string name, const PackedFrame& source) {
    ImageFile file = {std::move(name)};
    if (!file.Write(WithSquarePixels(pending.job, source, pixelAspect), source, wantsImage()))
      return Reject("the snapshot %s could not be encoded or written", file.name);
    reportDone(file.name.c_str());
    written.push_back(std::move(file));
    return true;
  };
  const std::string& name = pending.fileName;
  const Status result = SuccessIf(
      rightEye ? write(NameOfEye(name, "_L"), frame) && write(NameOfEye(name, "_R"), *rightEye) : write(name, frame));
  if (pending.waiter) pending.waiter->Finish(result);
  for (const ImageFile& file : written)
    if (file.bytes) reportImage(file.name.c_str(), file.bytes.get(), file.length);
  return result;
}

} // namespace orva
