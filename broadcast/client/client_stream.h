// One of the sixteen streams of a client: what the host has set for it, and where its packets and frames go. It lasts
// over stops and restarts. Safe from any thread.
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

  void Attach(EngineHandle source); // sends it all that the host has set
  void SetFormat(const NetworkFormat& format);
  void LoseConnection();
  void Detach(); // before the source is destroyed; ends the recording

  // Both keep the value, and return NotUsable without a source. Stream 0 keeps its window.
  Status Select(const Selection& wanted);
  Status SetAspectRatio(uint32_t ratio);
  Selection Selected() const;
  Status SnapshotBmp(const SnapshotJob& job) { return OrderSnapshot(job); }
  Status SnapshotJpg(const SnapshotJob& job) { return OrderSnapshot(job); }
  bool HasWindow() const { return Selected().window.handle || secondWindow; }

  CAVAlphaBlender overlay;
  SnapshotQueue snapshots;
  DecodedView view{overlay, snapshots};
  StreamRecording recording;
  RgbForHost rgbForHost;

 private:
  bool SendSelection();
  Status OrderSnapshot(const SnapshotJob& job);

  const uint32_t number;
  const bool isStereo, watchesWindows;
  const WindowHandle secondWindow;

  mutable std::mutex lock; // guards the rest
  EngineHandle source = NoComponent;
  Selection selection;
};

} // namespace orva::client
