// SnapshotQueue: snapshot requests that the host makes on its own thread and that the source's next frame serves. Every
// video source has one. The frame path calls Serve with each frame; with no request pending that is one atomic load.
#pragma once

#include "companions/engine/api/images.h"

#include <atomic>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <string>

namespace orva {

enum class SnapshotKind { Bitmap, Photo }; // BMP and DCM; JPG, PNG, TIF, DCM and WEBP

inline constexpr uint32_t BestQuality = 100;

struct SnapshotJob {
  SnapshotKind kind = SnapshotKind::Bitmap;
  const char* fileName = nullptr;                               // its extension chooses the file type
  uint32_t cropX = 0, cropY = 0, cropWidth = 0, cropHeight = 0; // all 0 = the whole frame
  uint32_t outputWidth = 0, outputHeight = 0;                   // 0 = its own size
  uint32_t quality = BestQuality;                               // 0..100, photos only
  bool oneAFrame = false; // serve at most one such request per kind and frame; never waited for
  uint32_t waitMilliseconds = 0;
  bool failsWhenLate = false; // after the wait it is withdrawn, and the result is status::TimedOut
};

struct FrameToSnap { // tightly packed
  const uint8_t* data = nullptr;
  uint32_t colorSpace = 0, width = 0, height = 0, bitsPerPixel = 0;
  EngineHandle source = NoComponent;
};

class SnapshotQueue {
 public:
  // Both are called on the frame path and may give new requests. `owner` is the object that the functions belong to.
  using Done = void (*)(void* owner, const char* fileName);
  using Stream = void (*)(void* owner, const char* fileName, uint8_t* image, uint32_t length);
  SnapshotQueue(void* owner, Done done) : owner(owner), done(done) {}
  SnapshotQueue(const SnapshotQueue&) = delete;
  SnapshotQueue& operator=(const SnapshotQueue&) = delete;
  ~SnapshotQueue() { Clear(); }

  // status::InvalidArgument for a name or quality that doesn't fit the kind. With a wait: status::Failed when the
  // image couldn't be written; after the time-out a request usually stays in the queue and the result is success.
  uint32_t Order(const SnapshotJob& job);

  void Serve(const FrameToSnap& frame) {
    if (waiting.load(std::memory_order_relaxed)) ServeRequests(frame);
  }

  // Drops all requests; waiting callers get status::NotUsable.
  void Clear();

  // Each image is also passed to `newStream` (null: none) as the bytes of its file.
  void SetStream(Stream newStream) { stream = newStream; }

 private:
  struct Waiter; // shared, because the caller may time out before the image is taken
  struct Pending {
    std::string fileName;
    SnapshotJob job;
    std::shared_ptr<Waiter> waiter;
  };
  using Requests = std::deque<Pending>;

  static int OnDone(const char* fileName, uint8_t* data, uint32_t length, void* queue, void*);
  void ServeRequests(const FrameToSnap& frame);
  Requests TakeRequests();
  void Withdraw(SnapshotKind kind, const std::shared_ptr<Waiter>& waiter);
  void Snap(const FrameToSnap& frame, const Pending& pending);

  void* const owner;
  const Done done;
  std::atomic<uint32_t> waiting = 0; // requests in the queues

  std::mutex lock;                    // guards the queues, never held while anything is called
  Requests ordinary[2], oneAFrame[2]; // by kind

  std::atomic<Stream> stream = nullptr;
};

} // namespace orva
