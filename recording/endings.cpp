#include "recording/endings.h"

#include "core/host_callback.h"

#include <algorithm>
#include <utility>

namespace orva {

Endings::Ending Endings::Begin(std::function<std::shared_ptr<FileClose>()> end) {
  // Where no thread is to be had, it is left to the next call that can wait.
  const std::launch how =
      CallbackScope::IsInsideAny() ? std::launch::async | std::launch::deferred : std::launch::deferred;
  // What `end` holds is let go as soon as it has run, however long its result is kept.
  const auto once = std::make_shared<decltype(end)>(std::move(end));
  const auto run = [once] { return std::exchange(*once, nullptr)(); };
  const Ending ending = std::async(how, run);
  const std::lock_guard guard(lock);
  endings.push_back(ending);
  return ending;
}

std::vector<Endings::Ending> Endings::Unfinished() {
  const std::lock_guard guard(lock);
  std::erase_if(endings, [](const Ending& ending) {
    return ending.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
  });
  return endings;
}

void Endings::WaitForAll() {
  for (const Ending& ending : Unfinished()) ending.wait();
  Unfinished();
}

bool Endings::WaitForAll(std::chrono::milliseconds limit) {
  const auto deadline = std::chrono::steady_clock::now() + limit;
  return std::ranges::all_of(
      Unfinished(), [&](const Ending& ending) { return ending.wait_until(deadline) == std::future_status::ready; });
}

} // namespace orva
