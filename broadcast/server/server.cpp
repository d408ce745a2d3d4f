/*
 * Carries a server through its start, the requests of its viewers, its stop and its destruction.
 * StartBroadcast builds a Run around a new sender, opens the sessions on it, makes it `current`,
 * and only then runs the sender and lets the inputs in. A stop takes the run out of `current`
 * under the lock and hands it to a teardown. Starts and stops on different threads meet in
 * `current`, so a start looks at it again once the sender's blocking call has returned.
 */
#include "broadcast/server/server.h"

#include "core/api/limits.h"
#include "core/runtime/background.h"
#include "engine/engine.h"
#include "include/orva/broadcast_server.h"

#include <algorithm>
#include <utility>

namespace orva::broadcast {
namespace {

constexpr char StartName[] = "CAVShareBroadcastManager::StartBroadcast";

void StopServersAtUnload() {
  for (const auto& server : Handles<CAVShareBroadcastManager>().All()) server->Abandon();
}
const LoadStep stopAtUnload(UnloadWaitOrder - 1, nullptr, StopServersAtUnload);

CAVShareBroadcastManager& ServerAt(void* context) { return *static_cast<CAVShareBroadcastManager*>(context); }

} // namespace

struct CAVShareBroadcastManager::Run {
  // A run that fails in OpenRun or Install never gets a teardown, so Finish is not called for it
  // and its sender goes here.
  ~Run() { LUMSDK_DESTROY(sender); }

  // The feeds are stopped first, so that what their encoders still hold is sent.
  void Finish() {
    for (const auto& session : sessions)
      if (session) session->feed.Stop();
    LUMSDK_STOP(sender);
    LUMSDK_DESTROY(sender);
    for (const auto& session : sessions)
      if (session) session->backChannel.Close();
  }
  // The teardown and the stop that began it each call this once. It returns true for the later of them, which makes the
  // end-of-stream calls.
  bool Leave() { return hasOneLeft.exchange(true); }

  EngineHandle sender = NoComponent;
  // Entry i belongs to the manager's session i: OpenRun adds one entry for each session, null or
  // not, and OpenInputs pairs them by index.
  std::vector<std::shared_ptr<SessionRun>> sessions; // null for sessions that were never configured
  std::atomic<bool> hasOneLeft = false;
};

CAVShareBroadcastManager::CAVShareBroadcastManager(uint32_t number, ServerSettings newSettings)
    : number(number), settings(std::move(newSettings)), callbacks(Handle()) {
  for (uint32_t index = 0; index < settings.sessions; ++index) sessions.emplace_back(Handle(), settings, index);
  // Handlers are registered only for the Server role, so a Portal leaves the buffer empty.
  // GetCustomProperty calls back() on it, which needs at least one byte.
  if (ProtocolOf(settings.type).role == Protocol::Server) propertyReply.resize(MaxNetworkPropertyBytes);
}

// ---- Start

Status CAVShareBroadcastManager::StartBroadcast(const char* key) {
  const HostWork noneWhileAnotherThreadExits;
  // This comes before the previous run is ended, so a refused key leaves a running server as it
  // is.
  if (key && std::string_view(key).size() > ORVA_BROADCAST_LONGEST_KEY)
    return Fail(status::InvalidArgument, "the key is longer than %d bytes", ORVA_BROADCAST_LONGEST_KEY);
  if (const Status failure = EndPreviousRun()) return failure;
  // The constructor can't do this, because weak_from_this() is empty until a shared_ptr owns the
  // server. The weak pointer keeps the sessions from holding their own owner alive.
  for (CAVShareBroadcaster& session : sessions) session.SetOwner(weak_from_this());
  const auto run = std::make_shared<Run>();
  run->sender = CreateSender(settings, number, KeyInForce(key));
  if (const Status failure = OpenRun(*run)) return BlameLimits(failure);
  // The run is installed before the sender runs, so that a stop on another thread finds it in
  // `current` while LUMSDK_RUN blocks.
  if (!Install(run)) return Fail(status::WrongState, "another thread has started or destroyed the server meanwhile");
  // A publisher blocks here until it has connected. A stop on another thread interrupts it.
  const bool isRunning = LUMSDK_RUN(run->sender);
  OpenInputs(run);
  if (!std::ranges::all_of(run->sessions,
                           [](const auto& session) { return !session || session->feed.StartThreads(); })) {
    Stop();
    return BlameLimits(Fail(status::Failed, "a thread or timer could not be started"));
  }
  if (!isRunning)
    return BlameLimits(Fail(status::Refused, "server %u can't listen, connect, write or carry its formats", number));
  return Logged(status::Success, "%s()", StartName);
}

// The previous run holds the ports until its callbacks have returned.
Status CAVShareBroadcastManager::EndPreviousRun() {
  std::unique_lock guard(lock);
  const bool isRunning = current != nullptr;
  guard.unlock();
  // A callback of the run can't wait for that run to end, since the end waits for the callback. A
  // restart is therefore possible there only if nothing is running and the earlier stops are done.
  if (IsInOwnCallback() && (isRunning || !stops.WaitForAll({})))
    return Fail(status::WrongState, "a server can't be restarted inside one of its callbacks");
  if (isRunning) Stop();
  return WaitForStops() ? status::Success : Fail(status::WrongState, "a callback of the previous run has not returned");
}

// Null keeps the key of the last start, and anything else, even an empty key, replaces it. The
// result is a copy, because another start may change the member once the lock is released.
std::string CAVShareBroadcastManager::KeyInForce(const char* newKey) {
  const std::lock_guard guard(lock);
  if (newKey) encryptionKey = newKey;
  return encryptionKey;
}

Status CAVShareBroadcastManager::OpenRun(Run& run) {
  const bool isServer = ProtocolOf(settings.type).role == Protocol::Server;
  if (run.sender < 0) {
    WriteLog("%s( %08X ) FAIL!!", StartName, run.sender);
    return Fail(isServer ? status::End : status::WrongState,
                "server %u can't be set up with its address, port, key or device, or its number is in use", number);
  }
  // The address given to the session holds only until the next emplace_back, which may move the
  // vector's entries.
  for (CAVShareBroadcaster& session : sessions)
    if (const Status failure = session.StartBroadcast(run.sender, &run.sessions.emplace_back())) return failure;
  if (std::ranges::none_of(run.sessions, [](const auto& session) { return session != nullptr; }))
    WriteLog("Server %d has nothing to send, because the video property of no session was set before the start",
             number);
  if (isServer) RegisterHandlers(run.sender);
  return status::Success;
}

// Destroy sets isDestroyed under the same lock before it stops. A start that gets here first is
// therefore ended by that stop, and one that comes later is refused, so no run is left on a
// destroyed server.
bool CAVShareBroadcastManager::Install(const std::shared_ptr<Run>& run) {
  const std::lock_guard guard(lock);
  if (current || isDestroyed) return false;
  current = run;
  return true;
}

// A source that is feeding already gets in only after the sender runs, since the sender would drop its first key frame.
void CAVShareBroadcastManager::OpenInputs(const std::shared_ptr<Run>& run) {
  const std::lock_guard guard(lock);
  // A stop may have ended the run while LUMSDK_RUN blocked. Without this test the sessions would
  // be attached again to a run that is being torn down.
  if (current != run) return;
  for (size_t index = 0; index < sessions.size(); ++index) sessions[index].SetRun(run->sessions[index]);
}

// ---- Requests of viewers, which come on a thread of the sender

void CAVShareBroadcastManager::RegisterHandlers(EngineHandle sender) {
  // The lambdas capture nothing, so that they convert to plain function pointers, and find the
  // server through `context`. The handlers for set, PTZ and back channel return 1 whatever the
  // host does.
  NetworkServerCallbacks handlers = {.context = this};
  handlers.setProperty = [](uint32_t session, const char* name, const char* value, void* context) {
    const ServerCallbacks& host = ServerAt(context).callbacks;
    host.Call(host.setProperty, session, name, value);
    return 1;
  };
  handlers.getProperty = [](uint32_t session, const char* name, void* context) {
    return ServerAt(context).GetCustomProperty(session, name);
  };
  handlers.ptz = [](uint32_t session, uint32_t command, double pan, double tilt, double zoom, void* context) {
    const ServerCallbacks& host = ServerAt(context).callbacks;
    host.Call(host.ptz, session, command, pan, tilt, zoom);
    return 1;
  };
  handlers.backChannel = [](uint32_t session, uint32_t client, uint32_t audioFormat, uint32_t channels, uint32_t bits,
                            uint32_t sampleRate, double time, uint8_t* data, uint32_t length, void* context) {
    CAVShareBroadcastManager& server = ServerAt(context);
    if (CAVShareBroadcaster* found = server.FindSession(session)) found->PlayBackChannel({data, length});
    const ServerCallbacks& host = server.callbacks;
    host.Call(host.backChannel, session, client, audioFormat, channels, bits, sampleRate, time, data, length);
    return 1;
  };
  LUMSDK_NETWORK_SET_CALLBACK(sender, handlers);
}

// The host writes its reply into the shared buffer. If it writes nothing, the viewer gets an empty
// string. A reply that fills the buffer loses its last byte to the closing 0. The text holds only
// until the next request.
const char* CAVShareBroadcastManager::GetCustomProperty(uint32_t session, const char* name) {
  std::ranges::fill(propertyReply, 0); // This keeps a viewer from getting the reply to another's request.
  callbacks.Call(callbacks.getProperty, session, name, propertyReply.data());
  propertyReply.back() = 0;
  return propertyReply.data();
}

// ---- Stop

void CAVShareBroadcastManager::StopBroadcast() {
  WriteLog("CAVShareBroadcastManager::StopBroadcast()");
  Stop();
}

// A server that has stopped already makes the end-of-stream calls too. Inside a callback it doesn't, because hosts that
// stop their servers there would never come to an end.
void CAVShareBroadcastManager::Stop() {
  const bool willWait = !IsInOwnCallback();
  const std::shared_ptr<Run> run = EndCurrent(willWait);
  if (!willWait) return;
  const bool hasStopped = WaitForStops();
  if (!hasStopped) WriteLog("CAVShareBroadcastManager::StopBroadcast() goes on in the background: a callback is stuck");
  // Normally the teardown has left by now, so Leave() returns true and the calls are made on this
  // thread. If a callback is stuck, this Leave() is the first and returns false, and the teardown
  // makes the calls when it ends.
  if (run ? run->Leave() : hasStopped && !CallbackScope::IsInsideAny()) AnnounceEndOfStream();
}

std::shared_ptr<CAVShareBroadcastManager::Run> CAVShareBroadcastManager::EndCurrent(bool willWait) {
  const std::lock_guard guard(lock);
  const std::shared_ptr<Run> run = std::exchange(current, nullptr);
  if (!run) return nullptr;
  for (CAVShareBroadcaster& session : sessions) session.SetRun(nullptr);
  // A stop inside a callback does not come back to the run, so its turn is taken here. The
  // teardown's Leave() is then the later one.
  if (!willWait) run->Leave();
  const auto teardown = [self = shared_from_this(), run] {
    run->Finish();
    for (CAVShareBroadcaster& session : self->sessions) session.WaitForSnapshots();
    if (run->Leave()) self->AnnounceEndOfStream();
  };
  // Begun under the lock, so that a thread that finds `current` empty also finds this stop to wait
  // for.
  stops.Begin(teardown);
  return run;
}

// The result is false when a callback is stuck, perhaps on a lock that the caller holds.
bool CAVShareBroadcastManager::WaitForStops() {
  constexpr std::chrono::seconds Longest{60};
  return stops.WaitUnlessStuck([this] { return std::ranges::any_of(AllCallers(), &HostCalls::IsStuck); }, Longest);
}

void CAVShareBroadcastManager::AnnounceEndOfStream() {
  for (CAVShareBroadcaster& session : sessions) session.AnnounceEndOfStream();
}

std::vector<HostCalls*> CAVShareBroadcastManager::AllCallers() {
  std::vector<HostCalls*> callers = {&callbacks};
  for (CAVShareBroadcaster& session : sessions) callers.push_back(&session.callbacks);
  return callers;
}

bool CAVShareBroadcastManager::IsInOwnCallback() {
  return std::ranges::any_of(AllCallers(), &HostCalls::IsCallingOnThisThread);
}

// ---- Destroy

void CAVShareBroadcastManager::Destroy() {
  const auto closeCallbacks = [this] {
    for (HostCalls* caller : AllCallers()) caller->calls.Close();
  };
  const bool isInCallback = IsInOwnCallback();
  // Inside a callback Stop does not wait, so the callbacks are closed ahead of it. Elsewhere they
  // are closed after it, so that its end-of-stream calls can still reach the host.
  if (isInCallback) closeCallbacks();
  {
    const std::lock_guard guard(lock);
    isDestroyed = true;
  }
  Stop();
  closeCallbacks();
  for (CAVShareBroadcaster& session : sessions) session.deviceInput.Detach();
  if (isInCallback || !WaitForStops()) return;
  for (HostCalls* caller : AllCallers()) caller->WaitForCallbacks();
}

void CAVShareBroadcastManager::Abandon() { EndCurrent(/*willWait=*/false); }

} // namespace orva::broadcast
