// Calls the host for a server's clients, on a thread of its own: the host may take its time, or stop the server,
// without harm to the streams.
#pragma once

#include "companions/engine/api/network_sender.h"
#include "companions/net/event_loop.h"

namespace orva::network {

class HostCalls {
 public:
  using Call = std::function<void(const NetworkServerCallbacks&)>;

  explicit HostCalls(const NetworkServerCallbacks& callbacks);
  // Drops the calls that wait. Waits a while for a running one, unless it is inside it.
  ~HostCalls();

  // On the server's loop. False when too many wait already. A call may outlive the server, so it owns what it uses.
  bool Post(Call call);

 private:
  struct Shared;

  const std::shared_ptr<Shared> shared;
  std::shared_ptr<net::EventLoop> thread; // started by the first call
};

} // namespace orva::network
