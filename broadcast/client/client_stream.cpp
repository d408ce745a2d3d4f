#include "broadcast/client/client_stream.h"

#include "core/api/failure.h"
#include "core/runtime/log.h"
#include "engine/api/call_link.h"
#include "include/orva/broadcast_client.h"
#include "platform/window.h"

namespace orva::client {

ClientStream::ClientStream(const std::shared_ptr<ClientCallbacks>& host, const ClientSetup& setup, uint32_t number)
    : snapshots(*host, number),
      recording(host, number),
      host(host),
      number(number),
      isStereo(setup.isStereo),
      call(setup.call),
      secondWindow(number ? 0 : setup.secondWindow.handle),
      selection{.window = number ? ViewWindow() : setup.window} {
  // The host can read these values before there is a source. Without a display they are only kept.
  Quietly([&] {
    (void)view.settings.SetRegion({});
    (void)view.settings.SetMirror(0, 0);
  });
}

void ClientStream::Attach(EngineHandle newSource) {
  const std::lock_guard guard(lock);
  source = newSource;
  view.Attach(source, number, isStereo);
  // Stream 0 is chosen when the sender's streams are known.
  if (number) SendSelection();
}

bool ClientStream::SendSelection() {
  return LUMSDK_NETWORK_SET_OUTPUT_STREAMS(source, number, selection.videoId, selection.audioId,
                                           SourceWindowOf(selection.window));
}

void ClientStream::SetFormat(const NetworkFormat& format) {
  if (call) {
    const std::lock_guard guard(lock);
    if (!playedCall) playedCall = call->RunningCall();
  }
  view.SetFormat({format.ColorSpace(), format.width, format.height, format.frameRate}, format.pcm);
  rgbForHost.SetFormat(format);
  recording.SetFormat(format);
}

void ClientStream::LoseConnection() {
  view.SetFormat({}, {});
  if (call)
    recording.Detach(); // the next caller is somebody else
  else
    recording.Interrupt();
  snapshots.Clear(); // after the recording, to whose patient those belong that are ordered until now
  const std::lock_guard guard(lock);
  playedCall.reset();
}

void ClientStream::Detach() {
  recording.Detach();
  const std::lock_guard guard(lock);
  source = NoComponent;
  playedCall.reset();
  view.Detach();
}

Status ClientStream::Select(const Selection& wanted) {
  const WindowHandle window = number ? wanted.window.handle : 0;
  if (window && !platform::IsWindow(window)) return Fail(status::InvalidArgument, "%08X is no window", window);
  const std::lock_guard guard(lock);
  selection = chosen = {wanted.videoId, wanted.audioId, number ? wanted.window : selection.window};
  if (source < 0) return Fail(status::NotUsable, "the client is not started");
  return SuccessIf(SendSelection(), "stream %u can't show video %d and audio %d", number, wanted.videoId,
                   wanted.audioId);
}

void ClientStream::SelectAgain(const Selection* only) {
  const std::lock_guard guard(lock);
  const Selection& wanted = only ? *only : chosen;
  if (!only && (wanted.videoId == NoStreamId || wanted.audioId == NoStreamId)) return;
  selection = {wanted.videoId, wanted.audioId, selection.window};
  SendSelection(); // The source goes on with its own choice if it refuses this one.
}

void ClientStream::KeepSelection() {
  const std::lock_guard guard(lock);
  if (selection.videoId != NoStreamId || selection.audioId != NoStreamId) SendSelection();
}

Status ClientStream::SetAspectRatio(uint32_t ratio) {
  const std::lock_guard guard(lock);
  selection.window.displayMode = ratio;
  return view.settings.SetAspectRatio(ratio);
}

ClientStream::Selection ClientStream::Selected() const {
  const std::lock_guard guard(lock);
  return selection;
}

std::weak_ptr<const void> ClientStream::CurrentCall() const {
  const std::weak_ptr<const void> running = call->RunningCall();
  const std::lock_guard guard(lock);
  return playedCall && playedCall->lock() != running.lock() ? std::weak_ptr<const void>() : running;
}

Status ClientStream::OrderSnapshot(SnapshotJob job) {
  job.run = snapshots.Run();
  if (call) {
    job.isOver = [running = CurrentCall()] { return running.expired(); };
    if (job.isOver()) return Fail(status::NotUsable, "there is no call");
  }
  job.examination = recording.Examination();
  if (host->IsCallingOnThisThread()) job.waitMilliseconds = 0; // this may be the thread that serves it
  std::unique_lock guard(lock);
  const bool hasSource = source >= 0;
  guard.unlock();
  return hasSource ? snapshots.Order(job) : Fail(status::NotUsable, "the client is not started");
}

} // namespace orva::client
