// Endings: stops that are under way. A stop runs on the thread that asks for it. From inside a callback it can't: it
// would wait for the very thread that it is on, or for one that is waiting for it. There it gets a thread of its own.
#pragma once

#include "core/file_writer.h"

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
