#include "control/medical/result_memory.h"

#include <map>
#include <mutex>
#include <thread>

namespace orva {
namespace {

struct Memory {
  std::mutex lock; // guards the map
  std::map<std::thread::id, std::shared_ptr<ThreadResults>> results;
};

Memory& TheMemory() {
  static Memory& memory = *new Memory; // while one thread of the host exits, others may still be calling
  return memory;
}

} // namespace

std::shared_ptr<ThreadResults> ResultsOfThisThread() {
  const std::lock_guard guard(TheMemory().lock);
  std::shared_ptr<ThreadResults>& results = TheMemory().results[std::this_thread::get_id()];
  if (!results) results = std::make_shared<ThreadResults>();
  return results;
}

} // namespace orva
