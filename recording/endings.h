// Endings: stops in progress. A stop runs on the calling thread, except inside a callback: there it would wait for its
// own thread, or for one that waits for it, so it runs on a new thread.
#pragma once

#include "core/record/file_writer.h"

#include <functional>
#include <future>
#include <mutex>
#include <vector>

namespace orva {

class Endings {
 public:
  using Ending = std::shared_future<std::shared_ptr<FileClose>>;

  ~Endings() { WaitForAll(); }

  // Outside callbacks `end` runs as soon as somebody waits for it.
  Ending Begin(std::function<std::shared_ptr<FileClose>()> end);
  void WaitForAll();
  // For a thread inside a callback. False when the time didn't suffice.
  bool WaitForAll(std::chrono::milliseconds limit);

 private:
  std::vector<Ending> Unfinished();

  std::mutex lock; // guards the list
  std::vector<Ending> endings;
};

} // namespace orva
