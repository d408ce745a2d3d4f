#include "core/view/snapshot_queue.h"

#include "companions/ascii.h"
#include "companions/engine/api/images.h"
#include "companions/medical/examination.h"
#include "core/api/failure.h"
#include "core/api/host_callback.h"
#include "core/runtime/background.h"
#include "core/runtime/log.h"
#include "platform/thread_pool.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <condition_variable>
#include <exception>
#include <filesystem>
#include <optional>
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

struct Frames {
  PackedFrame left;
  std::optional<PackedFrame> right = {}; // there are two images then
  double pixelAspect = 1;
};

// Whose a DICOM image is must be settled when it is ordered: the host may go on to the next patient at once.
Status SettleExamination(SnapshotJob& job) {
  if (!IsDicomName(job.fileName, job.kind == SnapshotKind::Photo)) return status::Success;
  if (!job.examination) job.examination = std::make_shared<medical::Examination>();
  if (job.examination->Settle() == medical::Result::Done) return status::Success;
  return Fail(status::Failed, "the snapshot %s can't have the settings for DICOM files", job.fileName);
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
                                     .bufferLength = bytes ? &length : nullptr,
                                     .examination = job.examination};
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
  std::atomic<bool> isWithdrawn = false; // The caller has given up, and there shall be no file.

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

// ---- The thread that encodes

// An Encoder outlives its queue where a callback or a disk is held up.
class SnapshotQueue::Encoder : public std::enable_shared_from_this<Encoder> {
 public:
  explicit Encoder(Reports reports) : reports(std::move(reports)) {}

  void SetOwner(std::weak_ptr<const void> newOwner) {
    const std::lock_guard guard(lock);
    owner = std::move(newOwner);
    hasOwner = true;
  }

  // With so much work it would fall behind a live source for ever, so a later frame serves what is still to come.
  bool HasRoom() const {
    constexpr size_t MostBytes = 256 << 20;
    const std::lock_guard guard(lock);
    return bytes < MostBytes;
  }
  void Put(Requests requests, const PackedFrame& frame, const PackedFrame* rightEye, double pixelAspect);
  Status Snap(const Pending& pending, const Frames& frames, bool keepsBytes);
  bool WantsImage() const { return reports.wantsImage(); }
  bool IsOnThisThread() const { return encoderOfThread == this; }
  bool WaitUntilDone(std::chrono::milliseconds limit);

 private:
  struct Work {
    Requests requests;
    FrameBuffer memory[2]; // for both eyes
    Frames frames;
    bool keepsBytes = false;
    size_t bytes = 0;
  };
  static std::shared_ptr<Work> Copy(const PackedFrame& frame, const PackedFrame* rightEye);
  void Run();
  void Do(Work& work);
  template <class Report>
  void CallHost(Report report);

  static inline thread_local const Encoder* encoderOfThread = nullptr;
  const Reports reports;
  mutable std::mutex lock; // It guards the members below, and is never held while anything is called.
  std::condition_variable changed;
  std::deque<std::shared_ptr<Work>> works;           // The first is being done.
  size_t bytes = 0;                                  // of their frames
  std::chrono::steady_clock::time_point workSince;   // on the snapshot that is under way
  std::chrono::steady_clock::time_point heldUpSince; // that snapshot's, once somebody has waited for it in vain
  std::weak_ptr<const void> owner;
  bool hasOwner = false;
};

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
    work = std::make_shared<Work>();
    work->frames = {frame, rightEye ? std::optional(*rightEye) : std::nullopt};
  }
  work->requests = std::move(requests);
  work->frames.pixelAspect = pixelAspect;
  work->keepsBytes = WantsImage();
  if (!work->bytes) return Do(*work);
  std::unique_lock guard(lock);
  works.push_back(work);
  bytes += work->bytes;
  if (works.size() > 1) return;
  workSince = std::chrono::steady_clock::now();
  guard.unlock();
  try {
    threads.Run([self = shared_from_this(), delay = std::make_shared<UnloadDelay>()] { self->Run(); });
  } catch (const std::exception&) { // else all later ones would wait behind this one for ever
    Run();
  }
}

void SnapshotQueue::Encoder::Run() {
  const Encoder* const outer = std::exchange(encoderOfThread, this);
  std::unique_lock guard(lock);
  while (!works.empty()) {
    const std::shared_ptr<Work> work = works.front();
    guard.unlock();
    Do(*work);
    guard.lock();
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
    const std::lock_guard guard(lock);
    workSince = std::chrono::steady_clock::now();
  }
}

template <class Report>
void SnapshotQueue::Encoder::CallHost(Report report) {
  std::unique_lock guard(lock);
  const std::shared_ptr<const void> keptAlive = owner.lock();
  const bool isGone = hasOwner && !keptAlive;
  guard.unlock();
  if (!isGone) report();
}

Status SnapshotQueue::Encoder::Snap(const Pending& pending, const Frames& frames, bool keepsBytes) {
  std::vector<ImageFile> written;
  const auto write = [&](std::string name, const PackedFrame& source) {
    ImageFile file = {std::move(name)};
    if (!file.Write(WithSquarePixels(pending.job, source, frames.pixelAspect), source, keepsBytes))
      return Reject("the snapshot %s could not be encoded or written", file.name);
    CallHost([&] { reports.done(file.name.c_str()); });
    written.push_back(std::move(file));
    return true;
  };
  const std::string& name = pending.fileName;
  const Status result =
      SuccessIf(frames.right ? write(NameOfEye(name, "_L"), frames.left) && write(NameOfEye(name, "_R"), *frames.right)
                             : write(name, frames.left));
  if (pending.waiter) pending.waiter->Finish(result);
  for (const ImageFile& file : written)
    if (file.bytes) CallHost([&] { reports.image(file.name.c_str(), file.bytes.get(), file.length); });
  return result;
}

bool SnapshotQueue::Encoder::WaitUntilDone(std::chrono::milliseconds limit) {
  using Clock = std::chrono::steady_clock;
  if (CallbackScope::IsInsideAny()) return true;
  const Clock::time_point start = Clock::now();
  std::unique_lock guard(lock);
  while (!works.empty()) {
    const Clock::time_point now = Clock::now(), longest = std::max(start, workSince) + Patience;
    if (now >= longest) heldUpSince = workSince;
    if (heldUpSince == workSince || now >= start + limit) return false;
    changed.wait_until(guard, std::min(start + limit, longest));
  }
  return true;
}

// ---- The queue

SnapshotQueue::SnapshotQueue(Reports reports) : encoder(std::make_shared<Encoder>(std::move(reports))) {}

void SnapshotQueue::SetOwner(std::weak_ptr<const void> owner) { encoder->SetOwner(std::move(owner)); }

Status SnapshotQueue::Order(const SnapshotJob& job) {
  if (!job.IsValid()) return status::InvalidArgument;
  Pending pending = {job.fileName, job, nullptr};
  if (const Status failure = SettleExamination(pending.job)) return failure;
  // The thread that encodes the snapshots can't wait for one.
  if (!job.oneAFrame && job.waitMilliseconds && !encoder->IsOnThisThread()) pending.waiter = std::make_shared<Waiter>();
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
  waiter->isWithdrawn = true; // A frame may have served it already.
  const std::lock_guard guard(lock);
  const auto isIt = [&](const Pending& pending) { return pending.waiter == waiter; };
  waiting -= uint32_t(std::erase_if(ordinary[size_t(kind)], isIt));
}

bool SnapshotQueue::WaitForServed(std::chrono::milliseconds limit) { return encoder->WaitUntilDone(limit); }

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
  if (!encoder->HasRoom()) return;
  if (Requests requests = TakeRequests(); !requests.empty())
    encoder->Put(std::move(requests), frame, rightEye, pixelAspect);
}

Status SnapshotQueue::Take(const SnapshotJob& job, const PackedFrame& frame, const PackedFrame* rightEye) {
  if (!job.IsValid()) return status::InvalidArgument;
  Pending pending = {job.fileName, job, nullptr};
  if (const Status failure = SettleExamination(pending.job)) return failure; // one for both eyes
  const Frames frames = {frame, rightEye ? std::optional(*rightEye) : std::nullopt, pixelAspect};
  return encoder->Snap(pending, frames, encoder->WantsImage());
}

} // namespace orva
