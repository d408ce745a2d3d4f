/*
 * Post queues calls on one thread, and Run makes them there with the lock released, so a slow host
 * doesn't hold up Post, and its callback may itself destroy HostCalls. Queued calls share
 * ownership of Shared, which therefore outlives HostCalls.
 */
#include "companions/engine/network/host_calls.h"

#include <condition_variable>
#include <mutex>

namespace orva::network {
namespace {

constexpr int MaxWaiting = 256;
constexpr std::chrono::seconds CallLimit{5};

} // namespace

struct HostCalls::Shared {
  explicit Shared(const NetworkServerCallbacks& callbacks) : callbacks(callbacks) {}

  void Run(const Call& call) {
    std::unique_lock guard(lock);
    --waiting;
    if (hasEnded) return;
    isCalling = true;
    guard.unlock();
    call(callbacks);
    guard.lock();
    isCalling = false;
    returned.notify_all();
  }

  const NetworkServerCallbacks callbacks;
  std::mutex lock; // guards the rest
  std::condition_variable returned;
  int waiting = 0;
  bool isCalling = false, hasEnded = false;
};

HostCalls::HostCalls(const NetworkServerCallbacks& callbacks) : shared(std::make_shared<Shared>(callbacks)) {}

HostCalls::~HostCalls() {
  std::unique_lock guard(shared->lock);
  shared->hasEnded = true;
  if (!thread || thread->IsCurrent()) return;
  if (shared->returned.wait_for(guard, CallLimit, [this] { return !shared->isCalling; })) return;
  net::EventLoop& stuck = *thread;
  // The loop's own queue now holds the reference, so the loop isn't destroyed here while its
  // thread is still in the host.
  stuck.Post([last = std::move(thread)] {}); // it ends itself once the host returns
}

bool HostCalls::Post(Call call) {
  const std::lock_guard guard(shared->lock);
  if (shared->waiting >= MaxWaiting) return false;
  if (!thread) thread = std::make_shared<net::EventLoop>("orva-net-host");
  // Run needs the lock held here, so it can't lower the count before it is raised below.
  thread->Post([shared = shared, call = std::move(call)] { shared->Run(call); });
  ++shared->waiting;
  return true;
}

} // namespace orva::network
