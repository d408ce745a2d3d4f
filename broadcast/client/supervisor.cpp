#include "broadcast/client/supervisor.h"

#include "broadcast/client/share_receiver.h"
#include "core/runtime/log.h"

#include <algorithm>

namespace orva::client {
namespace {

constexpr std::chrono::seconds CheckPeriod{1};

} // namespace

Supervisor::Supervisor(std::shared_ptr<CAVShareReceiver> owner, StartParameters parameters)
    : client(std::move(owner)), parameters(std::move(parameters)), type(ClassifyUrl(client->setup.url)) {}

void Supervisor::Start() {
  const std::lock_guard guard(lock);
  if (isStopped) return;
  current = Connection::Open(client, parameters);
  thread = platform::LeavableThread("orva-client", [self = shared_from_this()] { self->Run(); });
}

void Supervisor::Abort() {
  const std::lock_guard guard(lock);
  isStopped = true;
  if (current) current->Abort();
  changed.notify_all();
}

// A thread that is stuck in a callback of the host is left behind. It will notice the stop, and touch nothing more.
void Supervisor::Stop() {
  Abort();
  thread.Join(); // it is the last one: nothing starts after the abort
  std::unique_lock guard(lock);
  const std::shared_ptr<Connection> last = std::exchange(current, nullptr);
  guard.unlock();
  if (last) last->Close();
}

std::shared_ptr<Connection> Supervisor::Current() const {
  const std::lock_guard guard(lock);
  return current;
}

void Supervisor::Run() {
  for (std::shared_ptr<Connection> connection = Current(); connection; connection = Restart()) {
    try {
      NetworkConnectThread(*connection);
    } catch (const std::exception& error) { // such as a limit of threads, which may be over at the next attempt
      WriteLog("NetworkConnectThread( %d ) FAIL!! %s", client->setup.number, error.what());
      connection->Fail(0);
    }
    if (!on_process_network_reconnection(*connection)) break;
  }
}

// The result is false when the client has been stopped.
bool Supervisor::SleepUntil(std::chrono::steady_clock::time_point time) {
  std::unique_lock guard(lock);
  return !changed.wait_until(guard, time, [this] { return isStopped; });
}

bool Supervisor::SleepOneCheck() { return SleepUntil(std::chrono::steady_clock::now() + CheckPeriod); }

// An attempt that nobody answers takes long, and the network may be back right after it. So the next one begins at
// once. Where a server does answer, but not with a stream, the host hears of it. The server may still be starting, so
// the attempts go on.
void Supervisor::NetworkConnectThread(Connection& connection) {
  using Clock = std::chrono::steady_clock;
  bool isReported = false;
  parameters.memory->answers = 0;
  for (uint32_t attempt = 1;; ++attempt) {
    const Clock::time_point begun = Clock::now();
    if (connection.TryToConnect(parameters.connection)) return;
    if (attempt == type.attempts) return connection.Fail(0);
    if (parameters.memory->answers >= FewAttempts && !std::exchange(isReported, true)) connection.ReportFailure(0);
    if (!SleepUntil(begun + CheckPeriod)) return connection.Fail(0);
  }
}

// Cameras lock an account after a few wrong passwords, so the wait becomes four times as long with each, up to half an
// hour.
uint32_t Supervisor::ToleratedChecks() const {
  constexpr uint32_t First = 30, Most = 1800;
  uint32_t checks = First;
  for (uint32_t refused = 1; refused < refusedLogins && checks < Most; ++refused) checks = std::min(4 * checks, Most);
  return std::max(parameters.reconnectMilliseconds / 1000, refusedLogins ? checks : 0);
}

// This checks the connection once a second. The result is true when it is time for a restart, and false when there will
// be none.
bool Supervisor::on_process_network_reconnection(Connection& connection) {
  constexpr uint32_t SilentChecks = 10; // until the host is told
  if (!type.hasWatchdog) return false;
  const bool restarts = parameters.reconnectMilliseconds;
  refusedLogins = connection.HasRefusedLogin() ? refusedLogins + 1 : 0;
  const uint32_t toleratedChecks = ToleratedChecks();
  for (uint32_t badChecks = 0; SleepOneCheck();) {
    const bool hasFailed = connection.CurrentState() == Connection::State::Failed;
    if (hasFailed && !restarts) break;
    badChecks = connection.TakeArrivals() ? 0 : badChecks + 1;
    if (badChecks == SilentChecks) connection.ReportSilence();
    if (!restarts || badChecks <= toleratedChecks) continue;
    WriteLog("on_process_network_reconnection( %d, %d, %08X )", hasFailed ? 1 : 2, client->setup.number,
             hasFailed ? 2 : 3);
    connection.ReportSilence(); // Nobody else would: the new connection may wait for the sender without end.
    return true;
  }
  return false;
}

// The result is null when the client has been stopped.
std::shared_ptr<Connection> Supervisor::Restart() {
  std::unique_lock guard(lock);
  if (isStopped) return nullptr;
  const std::shared_ptr<Connection> old = std::exchange(current, nullptr);
  guard.unlock();
  old->Close();
  while (!TryToOpen() && SleepOneCheck()) continue;
  return Current();
}

bool Supervisor::TryToOpen() {
  const std::lock_guard guard(lock);
  try {
    if (!isStopped) current = Connection::Open(client, parameters);
    return true;
  } catch (const std::exception& error) {
    WriteLog("CAVShareReceiver::StartBroadcast( %d ) FAIL!! %s", client->setup.number, error.what());
    return false;
  }
}

} // namespace orva::client
