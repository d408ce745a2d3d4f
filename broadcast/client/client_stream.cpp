#include "broadcast/client/client_stream.h"

#include "core/api/failure.h"
#include "core/runtime/log.h"
#include "include/orva/broadcast_client.h"
#include "platform/window.h"

namespace orva::client {

ClientStream::ClientStream(const std::shared_ptr<ClientCallbacks>& host, const ClientSetup& setup, uint32_t number)
    : snapshots(*host, number),
      recording(host, number),
      host(host),
      number(number),
      isStereo(setup.isStereo),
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
  view.SetFormat({format.ColorSpace(), format.width, format.height, format.frameRate}, format.pcm);
  rgbForHost.SetFormat(format);
  recording.SetFormat(format);
}

void ClientStream::LoseConnection() {
  view.SetFormat({}, {});
  recording.Interrupt();
}

void ClientStream::Detach() {
  recording.Detach();
  const std::lock_guard guard(lock);
  source = NoComponent;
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

Status ClientStream::SetAspectRatio(uint32_t ratio) {
  const std::lock_guard guard(lock);
  selection.window.displayMode = ratio;
  return view.settings.SetAspectRatio(ratio);
}

ClientStream::Selection ClientStream::Selected() const {
  const std::lock_guard guard(lock);
  return selection;
}

Status ClientStream::OrderSnapshot(SnapshotJob job) {
  job.examination = recording.Examination();
  if (host->IsCallingOnThisThread()) job.waitMilliseconds = 0; // this may be the thread that serves it
  std::unique_lock guard(lock);
  const bool hasSource = source >= 0;
  guard.unlock();
  return hasSource ? snapshots.Order(job) : Fail(status::NotUsable, "the client is not started");
}

} // namespace orva::client
