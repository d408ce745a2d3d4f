// A DecodedView is one stream of an engine source that decodes and displays by itself, as the file player and the
// stream client have them. The source's callback hands each frame to PassFrame, and the engine shows what comes out:
//
//   deinterlace -> overlay stages 0 and 1 -> the host's callback -> snapshots -> overlay stage 2 -> window
//
// The newest frame is copied only where stage 2 changes it, because the engine leaves a buffer intact until the
// callback for the next one has returned. Frames must come from one thread at a time. Everything else is safe from any
// thread.
#pragma once

#include "core/overlay/alpha_blender.h"
#include "core/view/deinterlacing.h"
#include "core/view/diagnostics.h"
#include "core/view/snapshot_queue.h"
#include "core/view/view_settings.h"

#include <span>

namespace orva {

class DecodedView {
 public:
  // Several views may share an overlay engine and a snapshot queue.
  DecodedView(CAVAlphaBlender& overlay, SnapshotQueue& snapshots) : overlay(overlay), snapshots(snapshots) {}

  // This is called after the source is created, and sends it the settings. Frames pass once SetFormat has been called
  // too.
  void Attach(EngineHandle source, uint32_t stream, bool isStereo);
  void SetFormat(const FrameFormat& video, const PcmFormat& audio);
  void SetPixelAspect(double aspect); // for snapshots, and for overlays that are set from now on
  // This must be called before the source is destroyed. It lets go of the source's buffers.
  void Detach();

  // offer() calls the host and returns whether the frame is to be displayed, which is also the result here. A frame
  // that doesn't match the format is only offered. A stream that isn't stereo has the left eye only.
  template <class Offer>
  bool PassFrame(std::span<uint8_t> bytes, double time, Eye eye, Offer offer) {
    const uint64_t run = snapshots.Run();
    const std::optional<PackedFrame> frame = Prepare(bytes, time, eye);
    const bool isWanted = offer();
    if (frame) Finish(run, *frame, time, eye, isWanted);
    return isWanted;
  }
  // DiagnoseAudio needs the audio. Its buffer must stay intact as that of a frame.
  void KeepAudio(std::span<uint8_t> pcm, double time);

  // This saves the newest frame, on the caller's thread. The result is NoFormat when there has been none, and empty
  // while one eye has come and the other has not.
  std::optional<Status> SnapshotNow(const SnapshotJob& job);
  uint32_t FrameCount() const { return newestVideo[0].Count(); } // number of frames since the format was set

  void DiagnoseAudio(double* left, double* right) const; // see DiagnoseAudioLevels

  ViewSettings settings{/*tellsKept=*/true};
  Deinterlacing deinterlacing;
  VideoDiagnostics diagnostics{newestVideo[0]};

 private:
  struct State {
    EngineHandle source = NoComponent;
    uint32_t stream = 0;
    bool isStereo = false;
    FrameFormat video;
    PcmFormat audio;
    uint64_t run = 0; // counts the formats; 0 while detached
  };
  State Now() const;
  void BeginRun();
  std::optional<PackedFrame> Prepare(std::span<uint8_t> bytes, double time, Eye eye);
  void Finish(uint64_t run, const PackedFrame& frame, double time, Eye eye, bool isDisplayed);
  SourceFrame CopyNewest(Eye eye, FrameBuffer& memory) const; // its data is null where there is none

  CAVAlphaBlender& overlay;
  SnapshotQueue& snapshots;
  FrameBuffer undisplayed[2]; // the newest frame of each eye, where the display gets more overlays; guarded by its lock
  NewestSample newestVideo[2], newestAudio;

  mutable std::mutex lock; // It guards the members below.
  State state;
  uint64_t runs = 0;
};

} // namespace orva
