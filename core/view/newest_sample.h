// NewestSample: the latest frame or block of audio of a source, for hosts that fetch instead of being called. It points
// into the engine's buffer, which stays intact until the next sample is through; only a host that keeps it gets a copy.
// Safe from any thread.
#pragma once

#include "companions/engine/api/images.h"
#include "core/api/status.h"
#include "core/source_attachments.h"

#include <list>
#include <mutex>
#include <thread>
#include <vector>

namespace orva {

class NewestSample {
 public:
  // Forgets the sample and from now on takes only those of this run; 0 takes none.
  void Begin(uint64_t run);
  void Publish(uint64_t run, const SourceFrame& sample);
  uint32_t Count() const; // in this run

  // `use` gets the sample, with null data when there is none, and its run. Nobody else reads or replaces it meanwhile.
  template <class Use>
  void Visit(Use&& use) const {
    const std::lock_guard guard(lock);
    use(sample, run);
  }

  // AlreadyLocked when the sample has been handed out before.
  Status Copy(double* time, uint8_t* buffer, uint32_t* size);
  Status CopyAsRgb(uint32_t colorSpace, double* time, uint8_t* buffer, uint32_t* size);
  Status Lock(double* time, uint8_t** buffer, uint32_t* size);
  void Unlock();

 private:
  struct Hold { // of one thread
    std::thread::id thread;
    uint32_t count = 0; // 0: free for the next one
    double time = 0;
    std::vector<uint8_t> bytes;
  };
  Hold* FindHold(std::thread::id thread);
  template <class Write>
  Status HandOut(uint32_t length, double* time, const uint8_t* buffer, uint32_t* size, Write write);
  Status Take();

  mutable std::mutex lock; // guards the rest; never held while the host runs
  uint64_t run = 0;
  SourceFrame sample;
  uint32_t count = 0;
  bool isTaken = false;
  std::list<Hold> holds;
  FrameConverter converter;
};

} // namespace orva
