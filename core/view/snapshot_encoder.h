// The Encoder of a SnapshotQueue encodes, writes and reports the snapshots, one after the other, on a thread of the
// pool `orva-snapshot`. It outlives its queue where a callback or a disk is held up.
#pragma once

#include "core/view/snapshot_queue.h"

#include <condition_variable>
#include <optional>

namespace orva {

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
  bool Wait(std::chrono::milliseconds limit) {
    std::unique_lock guard(lock);
    return changed.wait_for(guard, limit, [&] { return isServed; });
  }
};

class SnapshotQueue::Encoder : public std::enable_shared_from_this<Encoder> {
 public:
  struct Frames {
    PackedFrame left;
    std::optional<PackedFrame> right = {}; // there are two images then
    double pixelAspect = 1;
  };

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
  Status WaitFor(Waiter& waiter, const SnapshotJob& job) const;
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
  void NoteProgress();
  template <class Report>
  void CallHost(Report report);

  static inline thread_local const Encoder* encoderOfThread = nullptr;
  const Reports reports;
  mutable std::mutex lock; // It guards the members below, and is never held while anything is called.
  std::condition_variable changed;
  std::deque<std::shared_ptr<Work>> works;         // The first is being done.
  size_t bytes = 0;                                // of their frames
  std::chrono::steady_clock::time_point workSince; // when the snapshot that is under way was begun
  std::weak_ptr<const void> owner;
  bool hasOwner = false;
};

} // namespace orva
