#include "device/activity.h"

#include "core/host_callback.h"
#include "core/log.h"
#include "core/services.h"
#include "platform/thread.h"

#include <algorithm>

namespace orva::device {
namespace {

struct BackgroundJobs {
  std::mutex lock; // guards the count
  std::condition_variable ended;
  int count = 0;

  void Add(int change) {
    const std::lock_guard guard(lock);
    count += change;
    ended.notify_all();
  }
};

BackgroundJobs& Jobs() {
  static auto& jobs = *new BackgroundJobs; // never freed: a job may end after the process has begun to exit
  return jobs;
}

// A host that exits right after a destroy inside a callback still gets its files.
void WaitForJobs() {
  constexpr std::chrono::seconds LongestExit{30};
  if (CallbackScope::IsInsideAny()) return; // the exit comes from a callback, which a job may be waiting for
  std::unique_lock guard(Jobs().lock);
  Jobs().ended.wait_for(guard, LongestExit, [] { return Jobs().count == 0; });
}

constexpr int BeforeAllOthers = -1000;
const LoadStep waitAtUnload(BeforeAllOthers, nullptr, WaitForJobs);

} // namespace

Activity::Scope::Scope(Activity& activity) : activity(activity) {
  const std::lock_guard guard(activity.lock);
  isAdmitted = !activity.isClosed;
  activity.scopes.push_back(this);
}

Activity::Scope::~Scope() {
  const std::lock_guard guard(activity.lock);
  std::erase(activity.scopes, this);
  activity.left.notify_all();
}

void Activity::Close() {
  const std::lock_guard guard(lock);
  isClosed = true;
}

bool Activity::IsInside() const {
  const std::lock_guard guard(lock);
  return std::ranges::any_of(scopes, IsOwn);
}

bool Activity::IsAnotherStuck() const {
  const auto longAgo = std::chrono::steady_clock::now() - Patience;
  const std::lock_guard guard(lock);
  return std::ranges::any_of(scopes, [&](const Scope* scope) { return !IsOwn(scope) && scope->entered < longAgo; });
}

bool Activity::WaitForOthers(std::chrono::milliseconds limit) {
  std::unique_lock guard(lock);
  return left.wait_for(guard, limit, [this] { return std::ranges::all_of(scopes, IsOwn); });
}

void Activity::WaitForEarlier(std::chrono::milliseconds limit) {
  const auto isOwnOrLater = [now = std::chrono::steady_clock::now()](const Scope* scope) {
    return IsOwn(scope) || scope->entered > now;
  };
  std::unique_lock guard(lock);
  left.wait_for(guard, limit, [&] { return std::ranges::all_of(scopes, isOwnOrLater); });
}

void RunInBackground(std::function<void()> job) {
  Jobs().Add(1);
  try {
    std::thread([job = std::move(job)]() mutable {
      platform::NameThread("orva-finish");
      try {
        job();
      } catch (const std::exception& error) {
        WriteLog("RunInBackground() FAIL!! %s", error.what());
      }
      job = nullptr; // what it holds goes before the unload may go on
      Jobs().Add(-1);
    }).detach();
  } catch (...) {
    Jobs().Add(-1);
    throw;
  }
}

} // namespace orva::device
