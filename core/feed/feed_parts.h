// A feed works with these parts. A new kind of owner supplies them and nothing else: where the packets go (PacketSink),
// how input is stamped (Stamper), and who watches (FeedObserver). All of them are thread-safe and outlive the feed.
#pragma once

#include "core/api/host_callback.h"
#include "core/overlay/alpha_blender.h"
#include "core/packet_sink.h"
#include "core/stamp.h"
#include "core/view/snapshot_queue.h"

namespace orva {

// Decides at feeding time whether input goes to the output, and at which time. `hostTime` is in seconds; 0 means now.
class Stamper {
 public:
  virtual ~Stamper() = default;

  // The result is empty during a pause: the input is dropped. `canBegin` is true for a raw frame and for a key frame.
  virtual std::optional<Stamp> StampVideo(double hostTime, bool canBegin) = 0;
  virtual std::optional<Stamp> StampAudio(uint32_t track, double hostTime, int64_t duration) = 0;
  // The host gets its thread back, which has fed a frame and may have encoded it.
  virtual void NoteReturn() {}
  // Each section between two pauses begins at such a time with its first frame, and has no audio from before.
  virtual uint64_t SectionStart(uint32_t /*section*/) const { return 0; }
  // Returns the stamp of audio that was fed before that frame, with this time on the host's clock. It is empty where no
  // such frame has come, and where the output does without such audio. `first` is the time of the first block that was
  // fed with this one.
  virtual std::optional<Stamp> StampEarlyAudio(uint32_t /*track*/, uint64_t /*time*/, uint64_t /*first*/) const {
    return std::nullopt;
  }
  // Returns the time that callbacks and overlays would see, and counts nothing as fed. It is empty during a pause.
  virtual std::optional<double> ReportedTime(double hostTime) const = 0;
  virtual bool IsPaused() const = 0;
  // For timers: so far the stamps have fallen behind the media clock, by the pauses. It is empty until the first input
  // after a pause has come.
  virtual std::optional<int64_t> TimeBehindClock() const { return 0; }
  virtual bool HasBegun() const = 0; // something has been stamped for the output
};

// The observer is called on whichever thread carries the data. A result of true is a veto: the packet is not written,
// the frame is not displayed, the tick is skipped.
class FeedObserver {
 public:
  // These are points in the preview path: before the overlays of the last stage, and right before the window or
  // speaker.
  enum class Tap { Decoded, Displayed };

  virtual ~FeedObserver() = default;

  virtual bool OnVideoPacket(double time, const Packet& packet) = 0;
  virtual bool OnAudioPacket(uint32_t track, double time, const Packet& packet) = 0;
  virtual bool WantsFrames(Tap tap) const = 0;
  virtual bool OnFrame(Tap tap, double time, Bytes frame) = 0;
  virtual bool OnPcm(Tap tap, uint32_t track, double time, Bytes pcm) = 0;
  virtual bool OnTick(Medium medium, double time, double arrivalTime) = 0;
  virtual const HostCalls& Calls() const = 0;
};

struct FeedParts {
  PacketSink& sink;
  Stamper& stamper;
  FeedObserver& observer;
  // The owner keeps these from feed to feed.
  CAVAlphaBlender& overlay;
  SnapshotQueue& snapshots;
  const std::atomic<uint32_t>& noiseRemoval; // on when not 0
  uint32_t logNumber;
};

} // namespace orva
