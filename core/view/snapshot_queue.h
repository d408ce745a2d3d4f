// SnapshotQueue: snapshot requests that the host makes on its own thread and that the source's next frame serves. Every
// video source has one. The frame path calls Serve with each frame; with no request pending that is one atomic load.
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

enum class SnapshotKind { Bitmap, Photo }; // BMP and DCM; JPG, PNG, TIF, DCM and WEBP

inline constexpr uint32_t BestQuality = 100;

struct SnapshotJob {
  SnapshotKind kind = SnapshotKind::Bitmap;
  const char* fileName = nullptr;             // its extension chooses the file type
  Rect crop = {};                             // empty: the whole frame
  uint32_t outputWidth = 0, outputHeight = 0; // 0 = its own size
  uint32_t quality = BestQuality;             // 0..100, photos only
  bool oneAFrame = false;                     // serve at most one such request per kind and frame; never waited for
  uint32_t waitMilliseconds = 0;
  bool withdrawsWhenLate = false; // else the request outlives the wait, and a later frame serves it

  bool IsValid() const; // name and quality fit the kind
};

class SnapshotQueue {
 public:
  // `host` is a HostCaller with the callbacks snapshotDone and snapshotStream; `address`, such as a stream number, goes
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

  // status::InvalidArgument for a name or quality that doesn't fit the kind. With a wait: status::Failed when the
  // image couldn't be written; status::TimedOut when the wait ended before it was.
  Status Order(const SnapshotJob& job);
  bool HasRequests() const { return waiting.load(std::memory_order_relaxed) != 0; }
  // With a right eye each request writes two files: "name.jpg" becomes "name_L.JPG" and "name_R.JPG".
  void Serve(const PackedFrame& frame, const PackedFrame* rightEye = nullptr) {
    if (HasRequests()) ServeRequests(frame, rightEye);
  }
  // At once, past the queue.
  Status Take(const SnapshotJob& job, const PackedFrame& frame, const PackedFrame* rightEye = nullptr);
  // Drops all requests; waiting callers get status::NotUsable.
  void Clear();

 private:
  struct Waiter; // shared, because the caller may time out before the image is taken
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
  std::atomic<uint32_t> waiting = 0; // requests in the queues

  std::mutex lock;                    // guards the queues, never held while anything is called
  Requests ordinary[2], oneAFrame[2]; // by kind
};

} // namespace orva
