// SnapshotQueue: pictures that a host asks for on its own thread and that the next frame of a source delivers.
// Every video source keeps one. The host's thread puts requests in, the frame path calls Serve with each frame; with
// nothing asked for that costs one atomic test.
#pragma once

#include "companions/engine/engine.h"

#include <atomic>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <string>

namespace orva {

enum class SnapshotKind { Bitmap, Photo }; // BMP and DCM; JPG, PNG, TIF, DCM and WEBP

inline constexpr uint32_t BestQuality = 100;

struct SnapshotOrder {
  SnapshotKind kind = SnapshotKind::Bitmap;
  const char* fileName = nullptr;                               // its ending chooses the file type
  uint32_t cropX = 0, cropY = 0, cropWidth = 0, cropHeight = 0; // all 0 = the whole picture
  uint32_t outputWidth = 0, outputHeight = 0;                   // 0 = its own size
  uint32_t quality = BestQuality;                               // 0..100, photos only
  bool oneAFrame = false; // at most one of these orders of a kind for each frame; nobody waits for them
  uint32_t waitMilliseconds = 0;
  bool failsWhenLate = false; // after the wait it is withdrawn, and the answer is status::TimedOut
};

struct FrameToSnap { // tightly packed
  const uint8_t* data = nullptr;
  uint32_t colourSpace = 0, width = 0, height = 0, bitsPerPixel = 0;
  EngineHandle source = NoComponent;
};

class SnapshotQueue {
 public:
  // Both are called on the frame path and may give new orders. `owner` is the object that the functions belong to.
  using Done = void (*)(void* owner, const char* fileName);
  using Stream = void (*)(void* owner, const char* fileName, uint8_t* picture, uint32_t length);
  SnapshotQueue(void* owner, Done done) : owner(owner), done(done) {}
  SnapshotQueue(const SnapshotQueue&) = delete;
  SnapshotQueue& operator=(const SnapshotQueue&) = delete;
  ~SnapshotQueue() { Clear(); }

  // status::InvalidArgument for a name or quality that doesn't fit the kind. With a wait: status::Failed when the
  // picture couldn't be written; after the time-out an order usually stays in the queue and the answer is success.
  uint32_t Order(const SnapshotOrder& order);

  void Serve(const FrameToSnap& frame) {
    if (waiting.load(std::memory_order_relaxed)) ServeOrders(frame);
  }

  // Nobody will serve the orders any more; those who wait are told status::NotUsable.
  void Clear();

  // The pictures also go to `newStream` (null: no longer), as the bytes of their files.
  void SetStream(Stream newStream) { stream = newStream; }

 private:
  struct Waiter; // shared: the one who waits may leave before the picture is taken
  struct Pending {
    std::string fileName;
    SnapshotOrder order;
    std::shared_ptr<Waiter> waiter;
  };
  using Orders = std::deque<Pending>;

  static int OnDone(const char* fileName, uint8_t* data, uint32_t length, void* queue, void*);
  void ServeOrders(const FrameToSnap& frame);
  Orders TakeOrders();
  void Withdraw(SnapshotKind kind, const std::shared_ptr<Waiter>& waiter);
  void Snap(const FrameToSnap& frame, const Pending& pending);

  void* const owner;
  const Done done;
  std::atomic<uint32_t> waiting = 0; // orders in the queues

  std::mutex lock;                  // guards the queues, never held while anything is called
  Orders ordinary[2], oneAFrame[2]; // by kind

  std::atomic<Stream> stream = nullptr;
};

} // namespace orva
