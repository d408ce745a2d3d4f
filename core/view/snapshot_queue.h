// A SnapshotQueue has the snapshot requests that the host makes on its own threads. The source's next frame serves
// them. Every video source has such a queue. The frame path calls Serve with each frame, which costs one atomic load
// when no request is pending.
#pragma once

#include "core/api/status.h"
#include "core/frame_planes.h"

#include <atomic>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

namespace orva {

enum class SnapshotKind { Bitmap, Photo }; // Bitmap: BMP and DCM; Photo: JPG, PNG, TIF, DCM and WEBP

inline constexpr uint32_t BestQuality = 100;

struct SnapshotJob {
  SnapshotKind kind = SnapshotKind::Bitmap;
  const char* fileName = nullptr;             // its extension chooses the file type
  Rect crop = {};                             // empty: the whole frame
  uint32_t outputWidth = 0, outputHeight = 0; // 0: its own size
  uint32_t quality = BestQuality;             // 0 to 100, only for photos
  bool oneAFrame = false; // At most one such request of each kind is served by a frame. It is never waited for.
  uint32_t waitMilliseconds = 0;
  bool withdrawsWhenLate = false; // false: the request outlives the wait, and a later frame serves it

  bool IsValid() const; // The result is true when the name and the quality fit the kind.
};

class SnapshotQueue {
 public:
  // `host` is a HostCaller with the callbacks snapshotDone and snapshotStream. `address`, such as a stream number, goes
  // in front of their arguments. They are called on the thread that takes the snapshot, and may make new requests.
  template <class Callbacks, class... Address>
  explicit SnapshotQueue(const Callbacks& host, Address... address)
      : wantsImage([&host] { return host.snapshotStream.IsSet(); }),
        reportDone([&host, address...](const char* name) { host.Call(host.snapshotDone, address..., name); }),
        reportImage([&host, address...](const char* name, uint8_t* image, uint32_t length) {
          host.Call(host.snapshotStream, address..., name, image, length);
        }) {}
  SnapshotQueue(const SnapshotQueue&) = delete;
  SnapshotQueue& operator=(const SnapshotQueue&) = delete;
  ~SnapshotQueue() { Clear(); }

  // This is the width of a pixel by its height, in the frames that follow. Images have square pixels.
  void SetPixelAspect(double newAspect) { pixelAspect = newAspect; }

  // The result is InvalidArgument for a name or quality that doesn't fit the kind. With a wait it is Failed when the
  // image couldn't be written, and TimedOut when the wait ended before it was.
  Status Order(const SnapshotJob& job);
  bool HasRequests() const { return waiting.load(std::memory_order_relaxed) != 0; }
  // With a right eye each request writes two files: "name.jpg" becomes "name_L.JPG" and "name_R.JPG".
  void Serve(const PackedFrame& frame, const PackedFrame* rightEye = nullptr) {
    if (HasRequests()) ServeRequests(frame, rightEye);
  }
  // This takes the snapshot at once, and doesn't use the queue.
  Status Take(const SnapshotJob& job, const PackedFrame& frame, const PackedFrame* rightEye = nullptr);
  // This drops all requests. Waiting callers get status::NotUsable.
  void Clear();

 private:
  struct Waiter; // It is shared, because the caller may time out before the image is taken.
  struct Pending {
    std::string fileName;
    SnapshotJob job;
    std::shared_ptr<Waiter> waiter;
  };
  using Requests = std::deque<Pending>;

  void ServeRequests(const PackedFrame& frame, const PackedFrame* rightEye);
  Requests TakeRequests();
  void Withdraw(SnapshotKind kind, const std::shared_ptr<Waiter>& waiter);
  Status Snap(const Pending& pending, const PackedFrame& frame, const PackedFrame* rightEye);

  const std::function<bool()> wantsImage;
  const std::function<void(const char* fileName)> reportDone;
  const std::function<void(const char* fileName, uint8_t* image, uint32_t length)> reportImage;
  std::atomic<uint32_t> waiting = 0; // number of requests in the queues
  std::atomic<double> pixelAspect = 1;

  std::mutex lock;                    // It guards the queues, and is never held while anything is called.
  Requests ordinary[2], oneAFrame[2]; // The index is the SnapshotKind.
};

} // namespace orva
