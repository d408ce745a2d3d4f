// A ClientStream is one of the sixteen streams of a client. It keeps what the host has set for the stream, and knows
// where the stream's packets and frames go. It lasts over stops and restarts. All functions are safe from any thread.
#pragma once

#include "broadcast/client/rgb_for_host.h"
#include "broadcast/client/source_type.h"
#include "broadcast/client/stream_recording.h"
#include "core/view/decoded_view.h"

namespace orva::client {

class ClientStream {
 public:
  struct Selection {
    int32_t videoId = NoStreamId, audioId = NoStreamId;
    ViewWindow window = {};
  };

  ClientStream(const std::shared_ptr<ClientCallbacks>& host, const ClientSetup& setup, uint32_t number);

  void Attach(EngineHandle source); // This sends the source all that the host has set.
  void SetFormat(const NetworkFormat& format);
  void LoseConnection(); // What was ordered of this sender is not taken of the next one.
  void Detach();         // This comes before the source is destroyed, and ends the recording.

  // Both functions keep the value, and return NotUsable without a source. Stream 0 keeps its window. A selection with a
  // window that doesn't exist is refused.
  Status Select(const Selection& wanted);
  // This is for stream 0 when the sender's streams have changed. `only` is null if several have the same medium: then
  // it plays what the host has chosen.
  void SelectAgain(const Selection* only);
  void KeepSelection(); // This is for stream 0, too. After a restart the source doesn't have it yet.
  Status SetAspectRatio(uint32_t ratio);
  Selection Selected() const;
  Status SnapshotBmp(const SnapshotJob& job) { return OrderSnapshot(job); }
  Status SnapshotJpg(const SnapshotJob& job) { return OrderSnapshot(job); }
  // For the receiver of a calls' link. The result expires with the call that runs. It has expired without one, and
  // while the end of the one before is still being played.
  std::weak_ptr<const void> CurrentCall() const;
  bool HasWindow() const { return Selected().window.handle || secondWindow; }

  CAVAlphaBlender overlay;
  SnapshotQueue snapshots;
  DecodedView view{overlay, snapshots};
  StreamRecording recording;
  RgbForHost rgbForHost;

 private:
  bool SendSelection();
  Status OrderSnapshot(SnapshotJob job);

  const std::shared_ptr<ClientCallbacks> host;
  const uint32_t number;
  const bool isStereo;
  const std::shared_ptr<call::CallLink> call; // null for a client with a URL
  const WindowHandle secondWindow;

  mutable std::mutex lock; // It guards the members below.
  EngineHandle source = NoComponent;
  Selection selection, chosen;                         // now, and by the host
  std::optional<std::weak_ptr<const void>> playedCall; // whose media come
};

} // namespace orva::client
