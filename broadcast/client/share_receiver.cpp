/*
 * Starts, stops and ends a receiving client, and passes its settings on to the engine source. A
 * start or stop swaps `wanted` under `lock` and aborts the Supervisor it replaces; ApplyRequest,
 * one call at a time under `applyLock`, then brings `running` into line with it. The stereo layout
 * reaches the source at once if one is attached, or else in AttachParts. Named properties go
 * another way, through the Connection of the wanted Supervisor.
 */
#include "broadcast/client/share_receiver.h"

#include "core/api/deferred_stop.h"
#include "core/runtime/background.h"
#include "engine/api/display.h"
#include "platform/window.h"

#include <cstring>

namespace orva::client {
namespace {

void AbandonClientsAtUnload() {
  for (const auto& client : Handles<CAVShareReceiver>().All())
    if (Handles<CAVShareReceiver>().Remove(client->Handle())) client->Abandon();
}
const LoadStep unloadStep(UnloadWaitOrder - 1, nullptr, AbandonClientsAtUnload);

// The result is null when the passphrase can be used. A host must never believe that an open stream is protected.
const char* FindPassphraseFault(std::string_view passphrase, std::string_view url) {
  constexpr size_t Shortest = 10, Longest = 79;
  if (passphrase.empty()) return nullptr;
  // The prefix is taken off first, so "url=srt:..." takes a passphrase as well, though ClassifyUrl
  // calls it AnyUrl.
  if (!SourceUrl(url).starts_with("srt:")) return "ONLY SRT TAKES A PASSPHRASE";
  return passphrase.size() < Shortest || passphrase.size() > Longest ? "A PASSPHRASE HAS 10 TO 79 CHARACTERS" : nullptr;
}

} // namespace

CAVShareReceiver::CAVShareReceiver(ClientSetup values)
    : setup(std::move(values)), callbacks(std::make_shared<ClientCallbacks>(Handle())), camera(callbacks) {
  for (uint32_t number = 0; number < streams.size(); ++number)
    streams[number] = std::make_unique<ClientStream>(callbacks, setup, number);
  WriteLog("CAVShareReceiver::Create( %d, %08X, %d, %08X, %d )", setup.number, setup.window.handle,
           setup.window.stretch, setup.secondWindow.handle, setup.secondWindow.stretch);
}

// ---- Start and stop

Status CAVShareReceiver::StartBroadcast(const StartParameters& parameters) {
  const HostWork noneWhileAnotherThreadExits;
  if (const char* fault = FindPassphraseFault(parameters.passphrase, setup.url))
    return Fail(status::Refused, "%s", fault);
  for (const WindowHandle window : {setup.window.handle, setup.secondWindow.handle}) {
    if (!window || platform::IsWindow(window)) continue;
    WriteLog("CAVShareReceiver::StartBroadcast( Attached.Window ) FAIL!!");
    return Fail(status::InvalidArgument, "%08X is no window", window);
  }
  Request(std::make_shared<Supervisor>(shared_from_this(), parameters));
  return status::Success;
}

void CAVShareReceiver::StopBroadcast() { Request(nullptr); }

// Requests made inside the client's callbacks are carried out in the background, in any order. So each only says what
// is wanted, and whichever runs next brings that about.
void CAVShareReceiver::Request(std::shared_ptr<Supervisor> next) {
  std::unique_lock guard(lock);
  // After Destroy or Abandon a start turns into a stop here, so that no Supervisor can follow the
  // last one.
  const std::shared_ptr<Supervisor> replaced = std::exchange(wanted, isDestroyed ? nullptr : next);
  guard.unlock();
  if (replaced) replaced->Abort();
  // The thread is asked here, because the work may run on another one, where the answer would no
  // longer tell whether the request came from a callback.
  callbacks->RunStop([self = shared_from_this(), isDeferred = callbacks->IsCallingOnThisThread()] {
    if (isDeferred) self->callbacks->calls.WaitForEarlier(Patience);
    self->ApplyRequest();
  });
}

// Compares states instead of counting requests. After two quick starts A and B, the first run may
// already find B wanted and start it; the second then finds `running` equal and returns. Each
// start makes a new Supervisor, so even the same parameters restart the client.
void CAVShareReceiver::ApplyRequest() {
  const auto current = [this] {
    const std::lock_guard guard(lock);
    return wanted;
  };
  const std::lock_guard applying(applyLock);
  if (running == current()) return;
  if (running) running->Stop();
  DropSnapshots();
  running = current(); // The end-of-stream calls may have changed it.
  if (running) running->Start();
}

void CAVShareReceiver::Destroy() {
  std::unique_lock guard(lock);
  // The flag and `wanted` change under one lock, so a start can't slip in between them and leave a
  // Supervisor wanted.
  isDestroyed = true;
  const std::shared_ptr<Supervisor> last = std::exchange(wanted, nullptr);
  guard.unlock();
  if (last) last->Abort();
  callbacks->Destroy([self = shared_from_this()] {
    self->ApplyRequest();
    for (const auto& stream : self->streams) stream->snapshots.WaitForServed();
  });
}

// The exit may come from one of the client's own threads, for which the stop would wait. So this runs in the
// background, and finishes the recordings first.
void CAVShareReceiver::Abandon() {
  {
    const std::lock_guard guard(lock);
    // `wanted` stays as it is, so that the StopBroadcast below still finds the Supervisor and
    // aborts it.
    isDestroyed = true;
  }
  RunInBackground([self = shared_from_this()] {
    for (const auto& stream : self->streams) stream->recording.Detach();
    self->StopBroadcast();
  });
}

void CAVShareReceiver::AttachParts(EngineHandle newSource) {
  for (const auto& stream : streams) stream->Attach(newSource);
  camera.Open();
  const std::lock_guard guard(lock);
  // The source is stored and the layout applied under one lock. So a SetStereoDisplay on another
  // thread either comes before, and its layout is used here, or comes after and finds the source.
  source = newSource;
  for (uint32_t stream = 0; stream < streams.size(); ++stream)
    LUMSDK_SET_3D_DISPLAY_MODE(source, stereoDisplay.layout, stereoDisplay.swapsEyes, stream);
}

void CAVShareReceiver::DetachParts() {
  for (const auto& stream : streams) stream->Detach();
  camera.Close();
  const std::lock_guard guard(lock);
  // Taking the lock lets a SetStereoDisplay in progress finish with the old source; later ones
  // only store the layout.
  source = NoComponent;
}

void CAVShareReceiver::DropSnapshots() {
  for (const auto& stream : streams) stream->snapshots.Clear();
}

// ---- Settings

Status CAVShareReceiver::SetStereoDisplay(const StereoDisplay& display) {
  const std::lock_guard guard(lock);
  for (uint32_t stream = 0; stream < streams.size() && source >= 0; ++stream)
    if (!LUMSDK_SET_3D_DISPLAY_MODE(source, display.layout, display.swapsEyes, stream))
      return Fail(status::Failed, "stereo layout %u is not supported", display.layout);
  stereoDisplay = display;
  return status::Success;
}

CAVShareReceiver::StereoDisplay CAVShareReceiver::GetStereoDisplay() const {
  const std::lock_guard guard(lock);
  return stereoDisplay;
}

std::shared_ptr<Connection> CAVShareReceiver::CurrentConnection() const {
  std::unique_lock guard(lock);
  const std::shared_ptr<Supervisor> supervisor = wanted;
  guard.unlock();
  return supervisor ? supervisor->Current() : nullptr;
}

bool CAVShareReceiver::HasLostSender() const {
  const std::shared_ptr<Connection> connection = CurrentConnection();
  // A stopped client has no connection, so only a call that has expired can make this true.
  return (connection && connection->IsReportedLost()) || (setup.call && streams[0]->CurrentCall().expired());
}

template <class Call>
Status CAVShareReceiver::WhenConnected(Call call) const {
  const std::shared_ptr<Connection> connection = CurrentConnection();
  const bool hasSource = connection && connection->Source() >= 0;
  if (hasSource && connection->CurrentState() >= Connection::State::Connected)
    return SuccessIf(call(connection->Source()), "the sender does not have that property, or has refused it");
  // With a source that isn't connected yet the result is WrongState; with no connection or no
  // source it is NotUsable.
  return Fail(hasSource ? status::WrongState : status::NotUsable, "client %u is not connected", setup.number);
}

Status CAVShareReceiver::GetProperty(const char* name, char* value) const {
  return WhenConnected([&](EngineHandle connected) {
    std::string found;
    if (!LUMSDK_NETWORK_GET_CUSTOM_PROPERTY(connected, name, &found)) return false;
    // The terminating zero is copied too, and a failed query leaves `value` untouched.
    std::memcpy(value, found.c_str(), found.size() + 1);
    return true;
  });
}

Status CAVShareReceiver::SetProperty(const char* name, const char* value) const {
  return WhenConnected(
      [&](EngineHandle connected) { return LUMSDK_NETWORK_SET_CUSTOM_PROPERTY(connected, name, value); });
}

} // namespace orva::client
