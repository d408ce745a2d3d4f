/*
 * Turns queued requests and a frame into image files and reports them to the host. Put copies the
 * frame, appends it as a Work and starts Run on the pool if none is under way; Run passes the
 * works to Do in order, Do passes their requests to Snap, and Snap writes the files, calls the
 * host and wakes the waiter. The lock guards the queue and its byte count, and is released before
 * snapshots are encoded or the host is called.
 */
#include "core/view/snapshot_encoder.h"

#include "companions/ascii.h"
#include "core/api/failure.h"
#include "core/api/host_callback.h"
#include "core/runtime/background.h"
#include "core/runtime/log.h"
#include "engine/api/images.h"
#include "platform/thread_pool.h"

#include <algorithm>
#include <exception>
#include <filesystem>
#include <utility>

namespace orva {
namespace {

// No image file is larger than four bytes for each pixel plus headers. Of a size that is refused there will be none.
uint32_t LargestFile(const SnapshotJob& job) {
  constexpr uint32_t HeaderBytes = 1 << 16;
  return IsSnapshotSize(job.outputWidth, job.outputHeight) ? job.outputWidth * job.outputHeight * 4 + HeaderBytes : 0;
}

// A side that the host leaves open follows from the other, so that the image has square pixels. Where both are open,
// one is made longer, and no detail is lost.
SnapshotJob WithSize(SnapshotJob job, const PackedFrame& frame, double pixelAspect) {
  const Rect part = job.crop.IsEmpty() ? Rect{0, 0, frame.width, frame.height} : job.crop;
  if (!LiesWithin(part, frame.width, frame.height)) return job;
  // At most one side is made longer: 1440 x 1080 at an aspect of 4/3 becomes 1920 x 1080, and 720
  // x 480 at 0.5 becomes 720 x 960.
  const double width = part.width * std::max(pixelAspect, 1.0), height = part.height / std::min(pixelAspect, 1.0);
  SettleSnapshotSize(width, height, &job.outputWidth, &job.outputHeight);
  return job;
}

// "shot.jpg" with the mark "_L" becomes "shot_L.JPG"; without an extension, the mark ends the
// name.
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
    length = LargestFile(job);
    if (keepsBytes) bytes = std::make_unique_for_overwrite<uint8_t[]>(length);
    const SnapshotRequest request = {.fileName = name.c_str(),
                                     .frame = frame,
                                     .crop = job.crop,
                                     .outputWidth = job.outputWidth,
                                     .outputHeight = job.outputHeight,
                                     .quality = job.quality,
                                     .buffer = bytes.get(),
                                     .bufferLength = bytes ? &length : nullptr,
                                     .examination = job.examination};
    const auto take = job.kind == SnapshotKind::Bitmap ? LUMSDK_OTHER_SNAPSHOT_BMP_EX : LUMSDK_OTHER_SNAPSHOT_JPG_EX;
    return take(NoComponent, request);
  }
};

} // namespace

std::shared_ptr<SnapshotQueue::Encoder::Work> SnapshotQueue::Encoder::Copy(const PackedFrame& frame,
                                                                           const PackedFrame* rightEye) {
  const auto work = std::make_shared<Work>();
  const auto copy = [&](const PackedFrame& from, FrameBuffer& memory) {
    const PackedFrame to = memory.Hold(from.colorSpace, from.width, from.height);
    std::copy_n(from.data, from.Length(), to.data);
    work->bytes += from.Length();
    return to;
  };
  work->frames.left = copy(frame, work->memory[0]);
  if (rightEye) work->frames.right = copy(*rightEye, work->memory[1]);
  return work;
}

// Without memory for a copy, or without a thread, the snapshots are taken here.
void SnapshotQueue::Encoder::Put(Requests requests, const PackedFrame& frame, const PackedFrame* rightEye,
                                 double pixelAspect) {
  static auto& threads = *new platform::ThreadPool("orva-snapshot");
  std::shared_ptr<Work> work;
  try {
    work = Copy(frame, rightEye);
  } catch (const std::bad_alloc&) {
    // The frames now point into the caller's memory, and `bytes` stays 0 as the mark of that.
    work = std::make_shared<Work>();
    work->frames = {frame, rightEye ? std::optional(*rightEye) : std::nullopt};
  }
  work->requests = std::move(requests);
  work->frames.pixelAspect = pixelAspect;
  work->keepsBytes = WantsImage();
  // Borrowed frames may be valid only during this call, so they can't wait in the queue.
  if (!work->bytes) return Do(*work);
  std::unique_lock guard(lock);
  works.push_back(work);
  bytes += work->bytes;
  // Run removes a work only after it is done, so an earlier work here means that a Run is active
  // or about to start, and will come to this one.
  if (works.size() > 1) return;
  workSince = std::chrono::steady_clock::now();
  guard.unlock();
  try {
    // The task holds a reference, so the encoder lives on until its queue is empty, even without
    // its SnapshotQueue.
    threads.Run([self = shared_from_this(), delay = std::make_shared<UnloadDelay>()] { self->Run(); });
  } catch (const std::exception&) { // else all later ones would wait behind this one for ever
    Run();
  }
}

void SnapshotQueue::Encoder::Run() {
  // A callback in here may lead to the Run of another encoder on the same thread, so the outer one
  // is restored at the end.
  const Encoder* const outer = std::exchange(encoderOfThread, this);
  std::unique_lock guard(lock);
  while (!works.empty()) {
    const std::shared_ptr<Work> work = works.front();
    guard.unlock();
    Do(*work);
    guard.lock();
    // The work leaves the queue only now, so that WaitUntilDone doesn't see an empty queue too
    // early and Put doesn't start a second Run.
    works.pop_front();
    bytes -= work->bytes;
    changed.notify_all();
  }
  encoderOfThread = outer;
}

void SnapshotQueue::Encoder::Do(Work& work) {
  for (const Pending& pending : work.requests) {
    if (pending.waiter && pending.waiter->isWithdrawn) continue;
    try {
      (void)Snap(pending, work.frames, work.keepsBytes); // Only a waiter learns the result.
    } catch (const std::exception& error) {
      WriteLog("The snapshot %s FAIL!! %s", pending.fileName, error.what());
      if (pending.waiter) pending.waiter->Finish(status::Failed);
    }
    NoteProgress();
  }
}

void SnapshotQueue::Encoder::NoteProgress() {
  const std::lock_guard guard(lock);
  workSince = std::chrono::steady_clock::now();
}

template <class Report>
void SnapshotQueue::Encoder::CallHost(Report report) {
  std::unique_lock guard(lock);
  // The owner can't be destroyed while the host is called. Without SetOwner there is nothing to
  // keep, and the host is called anyway.
  const std::shared_ptr<const void> keptAlive = owner.lock();
  const bool isGone = hasOwner && !keptAlive;
  guard.unlock();
  if (!isGone) report();
}

Status SnapshotQueue::Encoder::Snap(const Pending& pending, const Frames& frames, bool keepsBytes) {
  std::vector<ImageFile> written;
  const auto write = [&](std::string name, const PackedFrame& source) {
    ImageFile file = {std::move(name)};
    const SnapshotJob job = WithSize(pending.job, source, frames.pixelAspect);
    if (!file.Write(job, source, keepsBytes))
      return Reject("the snapshot %s could not be encoded or written", file.name);
    CallHost([&] { reports.done(file.name.c_str()); });
    written.push_back(std::move(file));
    return true;
  };
  const std::string& name = pending.fileName;
  // If the left image fails, the right one is not tried; if only the right one fails, the left
  // file stays and its image is still reported.
  const Status result =
      SuccessIf(frames.right ? write(NameOfEye(name, "_L"), frames.left) && write(NameOfEye(name, "_R"), *frames.right)
                             : write(name, frames.left));
  // The waiter is released before the images are reported, so Order may return while those
  // callbacks still run.
  if (pending.waiter) pending.waiter->Finish(result);
  for (const ImageFile& file : written)
    if (file.bytes) CallHost([&] { reports.image(file.name.c_str(), file.bytes.get(), file.length); });
  return result;
}

// The frame that would serve the request may be with a callback, too.
Status SnapshotQueue::Encoder::WaitFor(Waiter& waiter, const SnapshotJob& job) const {
  const auto isServed = [&](std::chrono::milliseconds step) {
    if (!waiter.Wait(step) && job.isOver && job.isOver()) waiter.Finish(status::NotUsable);
    return waiter.Wait({});
  };
  return WaitUnlessHeldUp(isServed, reports.isStuck, std::chrono::milliseconds(job.waitMilliseconds))
             ? waiter.result
             : status::TimedOut;
}

bool SnapshotQueue::Encoder::WaitUntilDone(std::chrono::milliseconds limit) {
  constexpr std::chrono::seconds LongestSnapshot{20}; // an 8K image on a busy machine; beyond that the disk hangs
  // The work under way can't end before its callback returns, so a wait from inside one could not
  // succeed.
  if (reports.isInside()) return true;
  const auto isDone = [&](std::chrono::milliseconds step) {
    std::unique_lock guard(lock);
    return changed.wait_for(guard, step, [&] { return works.empty(); });
  };
  const auto isHeldUp = [&] {
    const std::lock_guard guard(lock);
    // Do renews workSince after each request that it serves, so the 20 seconds are for one
    // snapshot, not for the whole queue.
    return reports.isStuck() || std::chrono::steady_clock::now() > workSince + LongestSnapshot;
  };
  return WaitUnlessHeldUp(isDone, isHeldUp, limit);
}

} // namespace orva
