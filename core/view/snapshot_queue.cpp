/*
 * Takes orders for snapshots and keeps them until a frame can serve them. Order settles the job,
 * puts it into the queue for its kind and, where asked, waits for the result; ServeRequests takes
 * what a frame shall serve and hands it with the frame to the encoder. Take skips the queues and
 * encodes at once on the caller's thread. Clear starts a new run, so orders and frames of the old
 * one no longer count.
 */
#include "core/view/snapshot_queue.h"

#include "companions/ascii.h"
#include "companions/medical/examination.h"
#include "core/api/failure.h"
#include "core/view/snapshot_encoder.h"
#include "engine/api/images.h"

#include <algorithm>
#include <string_view>

namespace orva {
namespace {

// Whose a DICOM image is must be settled when it is ordered: the host may go on to the next patient at once.
Status SettleExamination(SnapshotJob& job) {
  if (!IsDicomName(job.fileName, job.kind == SnapshotKind::Photo)) return status::Success;
  if (!job.examination) job.examination = std::make_shared<medical::Examination>();
  if (job.examination->Settle() == medical::Result::Done) return status::Success;
  return Fail(status::Failed, "the snapshot %s can't have the settings for DICOM files", job.fileName);
}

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

SnapshotQueue::SnapshotQueue(Reports reports) : encoder(std::make_shared<Encoder>(std::move(reports))) {}

void SnapshotQueue::SetOwner(std::weak_ptr<const void> owner) { encoder->SetOwner(std::move(owner)); }

Status SnapshotQueue::Order(const SnapshotJob& job) {
  if (!job.IsValid()) return status::InvalidArgument;
  Pending pending = {job.fileName, job, nullptr};
  if (const Status failure = SettleExamination(pending.job)) return failure;
  // The thread that encodes the snapshots can't wait for one.
  if (!job.oneAFrame && job.waitMilliseconds && !encoder->IsOnThisThread()) pending.waiter = std::make_shared<Waiter>();
  // `pending` is moved away in the next statement, but the waiter is still needed after it.
  const std::shared_ptr<Waiter> waiter = pending.waiter;
  const Status result = !Put(std::move(pending)) ? status::NotUsable
                        : waiter                 ? encoder->WaitFor(*waiter, job)
                                                 : status::Success;
  if (result == status::NotUsable) return Fail(result, "the source stopped before the snapshot %s", job.fileName);
  if (result == status::Failed) return Fail(result, "the snapshot %s was not saved", job.fileName);
  // Only a wait can time out, so from here on `waiter` isn't null.
  if (result != status::TimedOut) return result;
  // The flag stops a request that is already with the encoder, and Drop removes one that is still
  // queued.
  waiter->isWithdrawn = true; // A frame may have served it already.
  const std::lock_guard guard(lock);
  // Drop finishes the waiter with NotUsable, but the caller still gets the timeout kept in
  // `result`.
  Drop([&](const Pending& late) { return late.waiter == waiter; });
  return Fail(result, "the snapshot %s is not saved after %u ms", job.fileName, job.waitMilliseconds);
}

bool SnapshotQueue::Put(Pending pending) {
  const std::lock_guard guard(lock);
  // An order from before the last Clear would otherwise wait for a source that has stopped.
  if (pending.job.run != run) return false;
  Requests* const queues = pending.job.oneAFrame ? oneAFrame : ordinary;
  queues[size_t(pending.job.kind)].push_back(std::move(pending));
  ++waiting;
  return true;
}

bool SnapshotQueue::WaitForServed(std::chrono::milliseconds limit) { return encoder->WaitUntilDone(limit); }

// The caller must hold the lock. Waiters of dropped requests are finished, so that Order doesn't
// sit out its time limit.
template <class Condition>
void SnapshotQueue::Drop(Condition isMeant) {
  for (Requests* queue : {&ordinary[0], &ordinary[1], &oneAFrame[0], &oneAFrame[1]})
    waiting -= uint32_t(std::erase_if(*queue, [&](const Pending& pending) {
      const bool isDropped = isMeant(pending);
      if (isDropped && pending.waiter) pending.waiter->Finish(status::NotUsable);
      return isDropped;
    }));
}

void SnapshotQueue::Clear() {
  const std::lock_guard guard(lock);
  // Requests that the encoder already has are not affected.
  ++run;
  Drop([](const Pending&) { return true; });
}

// The result has all ordinary requests, and the first one-per-frame request of each kind.
SnapshotQueue::Requests SnapshotQueue::TakeRequests(uint64_t ofRun) {
  const std::lock_guard guard(lock);
  if (ofRun != run) return {};
  // Requests that are over are dropped first, so that they don't use up the one-per-frame turn of
  // a later one.
  Drop([](const Pending& pending) { return pending.job.isOver && pending.job.isOver(); });
  Requests taken;
  for (Requests& queue : ordinary) {
    std::move(queue.begin(), queue.end(), std::back_inserter(taken));
    queue.clear();
  }
  for (Requests& queue : oneAFrame) {
    if (queue.empty()) continue;
    // Three such photos ordered at once are taken by three successive calls, one by each.
    taken.push_back(std::move(queue.front()));
    queue.pop_front();
  }
  waiting -= uint32_t(taken.size());
  return taken;
}

void SnapshotQueue::ServeRequests(uint64_t ofRun, const PackedFrame& frame, const PackedFrame* rightEye) {
  // This must come before TakeRequests, which removes the requests from their queues.
  if (!encoder->HasRoom()) return;
  if (Requests requests = TakeRequests(ofRun); !requests.empty())
    encoder->Put(std::move(requests), frame, rightEye, pixelAspect);
}

Status SnapshotQueue::Take(const SnapshotJob& job, const PackedFrame& frame, const PackedFrame* rightEye) {
  if (!job.IsValid()) return status::InvalidArgument;
  Pending pending = {job.fileName, job, nullptr};
  if (const Status failure = SettleExamination(pending.job)) return failure; // one for both eyes
  const Encoder::Frames frames = {frame, rightEye ? std::optional(*rightEye) : std::nullopt, pixelAspect};
  // There is no waiter, as the result comes straight from Snap.
  return encoder->Snap(pending, frames, encoder->WantsImage());
}

} // namespace orva
