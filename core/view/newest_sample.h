// NewestSample is the latest frame or block of audio of a source, for hosts that fetch it instead of being called. It
// points into the engine's buffer, which stays intact until the next sample is through. Only a host that keeps the
// sample gets a copy. All functions are safe from any thread.
#pragma once

#include "core/api/status.h"
#include "engine/api/frame_view.h"
#include "engine/api/images.h"

#include <list>
#include <mutex>
#include <thread>
#include <vector>

namespace orva {

class FrameBuffer;

class NewestSample {
 public:
  // This forgets the sample, and from now on takes only those of this run. 0 takes none.
  void Begin(uint64_t run);
  void Publish(uint64_t run, const SourceFrame& sample);
  void KeepIn(FrameBuffer& memory); // This copies the sample, because its buffer is about to change.
  uint32_t Count() const;           // number of samples in this run

  // `use` gets the sample, with null data when there is none, and its run. Nobody else reads or replaces the sample
  // meanwhile.
  template <class Use>
  void Visit(Use&& use) const {
    const std::lock_guard guard(lock);
    use(sample, run);
  }

  // The result is AlreadyLocked when the sample has been handed out before.
  Status Copy(double* time, uint8_t* buffer, uint32_t* size);
  Status CopyAsRgb(uint32_t colorSpace, double* time, uint8_t* buffer, uint32_t* size);
  Status Lock(double* time, uint8_t** buffer, uint32_t* size);
  void Unlock();

 private:
  struct LockedCopy {
    std::thread::id thread;
    uint32_t count = 0; // 0: free for the next thread
    double time = 0;
    std::vector<uint8_t> bytes;
  };
  LockedCopy* FindLockedCopy(std::thread::id thread);
  template <class Write>
  Status HandOut(uint32_t length, double* time, const uint8_t* buffer, uint32_t* size, Write write);
  Status Take();

  mutable std::mutex lock; // It guards the members below, and is never held while the host runs.
  uint64_t run = 0;
  SourceFrame sample;
  uint32_t count = 0;
  bool isTaken = false;
  std::list<LockedCopy> lockedCopies;
  FrameConverter converter;
};

} // namespace orva
