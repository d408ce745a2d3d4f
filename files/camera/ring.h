// A Ring has the slots in shared memory through which one stream of a virtual camera reaches its readers. The format is
// described in docs/formats/virtual_camera.md. All functions are safe from any thread once the ring is open.
#pragma once

#include "include/orva/virtual_camera.h"
#include "platform/named_lock.h"
#include "platform/program.h"

#include <atomic>
#include <functional>
#include <mutex>
#include <span>

namespace orva::camera {

using SlotHeader = ORVA_VIRTUAL_CAMERA_SLOT;

class Ring {
 public:
  struct Kind {
    char letter; // part of the names in the system
    uint32_t slots;
  };
  static constexpr Kind Video = {'V', ORVA_VIRTUAL_CAMERA_VIDEO_SLOTS}, Audio = {'A', ORVA_VIRTUAL_CAMERA_AUDIO_SLOTS};

  explicit Ring(Kind kind) : kind(kind) {}
  ~Ring() {
    if (memory.CloseAndRemove()) readerLock.RemoveName();
  }

  // Every slot gets the header `empty`. The result is false, with a log line, when there is no memory, when a reader
  // holds a smaller ring open, or when another program feeds the camera.
  bool Open(uint32_t camera, uint32_t dataBytes, const SlotHeader& empty);
  bool IsOpen() const { return memory.Data() != nullptr; }
  bool IsTaken() const { return isTaken; } // by another program, when Open has failed

  // `describe` makes the header, at a moment when Count and Time are those of this slot. The data is dropped when a
  // reader keeps the lock for too long.
  void Write(std::span<const uint8_t> data, int64_t dataTime, const std::function<SlotHeader()>& describe);
  uint64_t Count() const { return count; }
  int64_t Time() const { return time; } // time of the latest data

 private:
  uint8_t* Slot(uint64_t number) const;

  const Kind kind;
  size_t slotBytes = 0;
  bool isTaken = false;
  platform::SharedBlock memory;
  std::atomic<uint64_t> count = 0;
  std::atomic<int64_t> time = 0;

  std::mutex writerLock; // It lets in one of our threads at a time, and guards the members below.
  platform::NamedLock readerLock;
  bool isReaderStalled = false;
};

} // namespace orva::camera
