// HostThread calls the host for a server's clients, on a thread of its own: the host may take its time, or stop the
// server, without harm to the streams.
#pragma once

#include "companions/net/event_loop.h"
#include "engine/api/network_sender.h"

#include <optional>

namespace orva::network {

// Its destructor drops the calls that wait. Unless it is inside the running one, it waits for that without limit,
// because the host's side may be freed after it.
class HostThread {
 public:
  using Call = std::function<void(const NetworkServerCallbacks&)>;

  explicit HostThread(const NetworkServerCallbacks& callbacks) : shared(std::make_shared<Shared>(callbacks)) {}

  // It is used on the server's loop, and false when too many wait already. A call may end the server, so it owns what
  // it uses.
  bool Post(Call call);

 private:
  struct Shared {
    explicit Shared(const NetworkServerCallbacks& callbacks) : callbacks(callbacks) {}

    const NetworkServerCallbacks callbacks;
    std::atomic<int> waiting = 0;
  };

  const std::shared_ptr<Shared> shared;
  std::optional<net::EventLoop> thread; // started by the first call
};

} // namespace orva::network
