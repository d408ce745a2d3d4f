/*
 * Queues calls to the host, up to 256 waiting. Each call shares the callbacks, which thus outlive
 * a HostThread destroyed inside it.
 */
#include "engine/network/host_thread.h"

namespace orva::network {

bool HostThread::Post(Call call) {
  constexpr int MaxWaiting = 256;
  if (shared->waiting >= MaxWaiting) return false;
  if (!thread) thread.emplace("orva-net-host");
  ++shared->waiting;
  thread->Post([shared = shared, call = std::move(call)] {
    --shared->waiting;
    call(shared->callbacks);
  });
  return true;
}

} // namespace orva::network
