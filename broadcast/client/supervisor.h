// A Supervisor carries out one start of a client, up to its stop. Its thread connects, and then restarts the connection
// whenever it has failed or fallen silent.
#pragma once

#include "broadcast/client/connection.h"
#include "broadcast/client/source_type.h"
#include "platform/leavable_thread.h"

#include <condition_variable>

namespace orva::client {

class Supervisor : public std::enable_shared_from_this<Supervisor> {
 public:
  Supervisor(std::shared_ptr<CAVShareReceiver> client, StartParameters parameters);

  void Start(); // The source exists when this returns.
  void Abort(); // This is the first half of Stop. It never waits, so it may be called inside a callback.
  void Stop();  // This must not be called inside a callback.
  std::shared_ptr<Connection> Current() const; // null during a restart and after the stop

 private:
  void Run();
  void NetworkConnectThread(Connection& connection);
  bool on_process_network_reconnection(Connection& connection);
  std::shared_ptr<Connection> Restart();
  bool TryToOpen();
  bool SleepOneCheck();
  bool SleepUntil(std::chrono::steady_clock::time_point time);
  uint32_t ToleratedChecks() const;

  const std::shared_ptr<CAVShareReceiver> client;
  const StartParameters parameters;
  const SourceType& type;
  uint32_t refusedLogins = 0; // one after the other; the thread's own

  mutable std::mutex lock; // It guards the members below, and is never held while the host is called.
  std::condition_variable changed;
  platform::LeavableThread thread;
  std::shared_ptr<Connection> current;
  bool isStopped = false;
};

} // namespace orva::client
