// A SnapshotQueue has the snapshot requests that the host makes on its own threads. The source's next frame serves
// them. Every video source has such a queue. The frame path calls Serve with each frame, which costs one atomic load
// when no request is pending, and else a copy of the frame: to encode a large PNG takes half a second, for which no
// frame can wait. So the rest happens on a thread of its own, one snapshot after the other.
#pragma once

#include "core/api/status.h"
#include "core/api/thread_gate.h"
#include "core/frame_planes.h"

#include <atomic>
#include <chrono>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

namespace orva {
namespace medical {
class Examination;
}

enum class SnapshotKind { Bitmap, Photo }; // Bitmap: BMP and DCM; Photo: JPG, PNG, TIF, DCM and WEBP

inline constexpr uint32_t BestQuality = 100;

struct SnapshotJob {
  uint64_t run = 0; // what SnapshotQueue::Run returned, before anything else that depends on what the source shows
  SnapshotKind kind = SnapshotKind::Bitmap;
  const char* fileName = nullptr;             // its extension chooses the file type
  Rect crop = {};                             // empty: the whole frame
  uint32_t outputWidth = 0, outputHeight = 0; // One of 0 follows from the other; both: its own size.
  uint32_t quality = BestQuality;             // 0 to 100, only for photos
  bool oneAFrame = false;        // At most one such request of each kind is served by a frame. It is never waited for.
  uint32_t waitMilliseconds = 0; // After a wait in vain no later frame serves the request.
  std::function<bool()> isOver = nullptr; // for a source that has runs without a frame, of which no Clear tells
  // Whose a DICOM image is: that of the DICOM recording that the source makes. Null: what the settings say now.
  std::shared_ptr<medical::Examination> examination = nullptr;

  bool IsValid() const; // The result is true when the name and the quality fit the kind.
};

class SnapshotQueue {
 public:
  // `host` is a HostCaller with the callbacks snapshotDone and snapshotStream. `address`, such as a stream number, goes
  // in front of their arguments. They are called on the thread that encodes the snapshot, and may make new requests.
  template <class Callbacks, class... Address>
  explicit SnapshotQueue(Callbacks& host, Address... address)
      : SnapshotQueue(Reports{
            .isInside = [&host] { return host.IsCallingOnThisThread(); },
            .isStuck = [&host] { return host.IsStuck(); },
            .wantsImage = [&host] { return host.snapshotStream.IsSet(); },
            .done = [&host, address...](const char* name) { host.Call(host.snapshotDone, address..., name); },
            .image = [&host, address...](
                         const char* name, uint8_t* image,
                         uint32_t length) { host.Call(host.snapshotStream, address..., name, image, length); }}) {
    if constexpr (requires { host.weak_from_this(); }) SetOwner(host.weak_from_this());
  }
  SnapshotQueue(const SnapshotQueue&) = delete;
  SnapshotQueue& operator=(const SnapshotQueue&) = delete;
  ~SnapshotQueue() { Clear(); }

  // A callback may be held up for longer than the source lives. So it keeps alive what `host` is a part of, and nobody
  // is called once that has gone. Only a source that lives for ever does without this call.
  void SetOwner(std::weak_ptr<const void> owner);

  // This is the width of a pixel by its height, in the frames that follow. Images have square pixels.
  void SetPixelAspect(double newAspect) { pixelAspect = newAspect; }

  // A source may show one patient after the other. What is ordered in one run is not taken of the next, and a frame
  // that a callback has held up since the run before serves nobody. So each job and each frame names its run, and Clear
  // begins another.
  uint64_t Run() const { return run; }

  // The result is InvalidArgument for a name or quality that doesn't fit the kind, and NotUsable once the run is over.
  // With a wait it is Failed when the image couldn't be written, and TimedOut when the wait ended before it was.
  Status Order(const SnapshotJob& job);
  bool HasRequests() const { return waiting.load(std::memory_order_relaxed) != 0; }
  // With a right eye each request writes two files: "name.jpg" becomes "name_L.JPG" and "name_R.JPG".
  void Serve(uint64_t ofRun, const PackedFrame& frame, const PackedFrame* rightEye = nullptr) {
    if (HasRequests()) ServeRequests(ofRun, frame, rightEye);
  }
  // This takes the snapshot at once, on this thread, and doesn't use the queue.
  Status Take(const SnapshotJob& job, const PackedFrame& frame, const PackedFrame* rightEye = nullptr);
  // This ends the run, and drops all requests that no frame has served yet. Waiting callers get status::NotUsable.
  void Clear();
  // A source that has stopped waits here until the others are written and reported, however many they are. It gives up
  // when a callback or a disk holds one up; then the result is false. Hold no lock that a callback may need. Inside a
  // callback of its host this returns true at once.
  bool WaitForServed(std::chrono::milliseconds limit = WithoutLimit);

 private:
  struct Waiter; // It is shared, because the caller may time out before the image is taken.
  struct Pending {
    std::string fileName;
    SnapshotJob job;
    std::shared_ptr<Waiter> waiter;
  };
  using Requests = std::deque<Pending>;
  struct Reports {
    std::function<bool()> isInside, isStuck; // see HostCalls
    std::function<bool()> wantsImage;
    std::function<void(const char* fileName)> done;
    std::function<void(const char* fileName, uint8_t* image, uint32_t length)> image;
  };
  class Encoder;

  explicit SnapshotQueue(Reports reports);
  bool Put(Pending pending); // false: its run is over
  void ServeRequests(uint64_t ofRun, const PackedFrame& frame, const PackedFrame* rightEye);
  Requests TakeRequests(uint64_t ofRun);
  template <class Condition>
  void Drop(Condition isMeant); // The caller holds the lock.

  const std::shared_ptr<Encoder> encoder; // Its thread has a reference, too.
  std::atomic<uint32_t> waiting = 0;      // number of requests in the queues
  std::atomic<double> pixelAspect = 1;
  std::atomic<uint64_t> run = 0; // changes with the lock held

  std::mutex lock;                    // It guards the queues, and is never held while the host is called.
  Requests ordinary[2], oneAFrame[2]; // The index is the SnapshotKind.
};

} // namespace orva
