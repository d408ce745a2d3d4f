// A FramePool has memory for raw frames on their way to the sockets. A fresh buffer of megabytes costs more in page
// faults than the copy into it, so a few are kept. Any thread may use it, and a frame may outlive its pool.
#pragma once

#include "engine/network/stream.h"

#include <mutex>

namespace orva::network {

class FramePool {
 public:
  SharedFrame Copy(Bytes frame) {
    std::unique_ptr<Buffer> buffer = spares->Take();
    buffer->assign(frame.begin(), frame.end());
    return {buffer.release(), [spares = spares](Buffer* used) { spares->Keep(std::unique_ptr<Buffer>(used)); }};
  }

 private:
  using Buffer = std::vector<uint8_t>;
  struct Spares {
    std::unique_ptr<Buffer> Take() {
      const std::lock_guard guard(lock);
      return count ? std::move(buffers[--count]) : std::make_unique<Buffer>();
    }
    void Keep(std::unique_ptr<Buffer> buffer) {
      const std::lock_guard guard(lock);
      if (count < std::size(buffers)) buffers[count++] = std::move(buffer);
    }

    std::mutex lock; // guards the rest
    std::unique_ptr<Buffer> buffers[3];
    size_t count = 0;
  };

  const std::shared_ptr<Spares> spares = std::make_shared<Spares>();
};

} // namespace orva::network
