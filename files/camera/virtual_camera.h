// CAVVirtualCamera converts the host's frames and audio to the camera's formats and writes them into its rings. All
// work is done on the feeding threads. All functions are safe from any thread, also inside a callback, and no lock is
// held while the host is called.
#pragma once

#include "core/api/host_callback.h"
#include "core/audio/pcm.h"
#include "core/feed/fed_frame.h"
#include "core/runtime/services.h"
#include "core/view/snapshot_queue.h"
#include "files/overlay_owner.h"
#include "include/orva/virtual_camera.h"

namespace orva {

struct VirtualCameraCallbacks : HostCaller<void*> {
  using HostCaller::HostCaller;

  HostCallback<ORVA_VIRTUAL_CAMERA_SNAPSHOT_DONE_CALLBACK> snapshotDone;
  HostCallback<ORVA_VIRTUAL_CAMERA_SNAPSHOT_STREAM_CALLBACK> snapshotStream;
};

class CAVVirtualCamera : public OverlayOwner, public std::enable_shared_from_this<CAVVirtualCamera> {
 public:
  struct Formats {
    FrameFormat video;
    PcmFormat audio;
  };

  explicit CAVVirtualCamera(uint32_t number) : number(number) {}

  // These formats apply from the next start. Values that are refused are stored all the same.
  Status SetVideoProperty(const FrameFormat& format);
  Status SetAudioProperty(const PcmFormat& format);
  Formats GetFormats() const;

  Status Start();
  void Destroy(); // This stops the camera and clears its formats.

  // When the PCM `format` is null, the camera's own applies.
  Status SetVideoUncompressionBuffer(const FedFrame& fed, double time);
  Status SetAudioUncompressionBuffer(const PcmFormat* format, PcmBytes pcm, double time);
  Status SetAudioMxMixingUncompressionBuffer(uint32_t input, const PcmFormat* format, PcmBytes pcm);
  Status SetAudioMxUncompressionBuffer(double time);

  Status SnapshotBmp(const SnapshotJob& job) { return Snapshot(job); }
  Status SnapshotJpg(const SnapshotJob& job) { return Snapshot(job); }

  VirtualCameraCallbacks callbacks{Handle()};

 private:
  struct Run; // A Run exists from a start to its stop. A feeding thread keeps it alive.

  std::shared_ptr<Run> VideoRun() const; // null without that ring
  std::shared_ptr<Run> AudioRun() const;
  bool HasOverlays() const;
  void BlendOverlays(const PackedFrame& frame, double time);
  Status Snapshot(SnapshotJob job);

  const LibraryServices services;
  const uint32_t number;
  SnapshotQueue snapshots{callbacks};

  mutable std::mutex lock; // It guards the members below.
  Formats formats;
  std::shared_ptr<Run> run;
};

} // namespace orva
