// VideoInput converts fed frames to the feed's format and passes them to the track and the preview in one of three
// ways: on the feeding thread, on a worker that takes the newest frame, or on timer ticks that choose among the last
// four.
#pragma once

#include "core/feed/feed_gate.h"
#include "core/feed/feed_timer.h"
#include "core/feed/video_preview.h"
#include "core/feed/video_track.h"
#include "core/feed/worker.h"
#include "core/record/parameter_sets.h"
#include "engine/source/decode_times.h"

namespace orva {

struct FrameOptions {
  double time = 0; // seconds; 0: now
  bool makeKeyFrame = false;
  Bytes sideData = {};    // goes to the sink with the frame's packet
  bool isFromRgb = false; // a YCbCr frame that the library converted: the stream names the matrix
};

struct StereoCommit {
  StereoLayout displayLayout;
  bool swapsEyes, makeKeyFrame;
  double time;
};

class VideoInput {
 public:
  VideoInput(const FeedSettings& settings, const FeedParts& parts, VideoTrack& track, VideoPreview& preview);

  bool Start(); // false: there is no timer for the frame rate
  // Waits until every frame that was taken has gone on.
  void Stop();

  // These are for the feeding threads. Accepted input returns the sink's status.
  Status FeedRaw(Eye eye, const CheckedFrame& source, const FrameOptions& options);
  Status CommitPair(const StereoCommit& commit);
  Status FeedCompressed(Bytes packet, bool isKeyFrame, PacketInfo info);

  // The timer calls this on each tick, in seconds.
  void VideoMediaTimerCallback(double time, double arrivalTime);

 private:
  enum class Pace { Feeder, Worker, Timer };

  Status Accepted() const;
  bool OnlyEncoderLooks() const;
  uint32_t ColorSpaceFor(const CheckedFrame& source) const;
  bool NeedsNoWork(const CheckedFrame& source) const;
  void DeliverInPlace(FrameView planes, const Stamp& stamp, const FrameOptions& options);
  Status KeepEye(Eye eye, const CheckedFrame& source, double time);
  bool Prepare(const CheckedFrame& source, double time, FrameBuffer& buffer, PackedFrame* frame);
  void HandOn(FrameQueue::Slot& slot);
  bool KeepForNextFrame(Bytes packet);
  void CheckFirstKeyFrame(Bytes packet);
  void LogDroppedInput() const;
  void Deliver(const StampedFrame& frame);
  void VideoWorkerThread();
  void DeliverNearest(const Stamp& tick); // the frame of that time

  const FeedFlags flags;
  const FrameFormat format;
  const uint32_t codec; // the FourCC of compressed video, or a raw layout
  const Pace pace;
  const bool isStereo;
  const uint32_t workColorSpace;
  const FeedParts parts;
  VideoTrack& track;
  VideoPreview& preview;

  FeedGate gate{parts.observer.Calls()}; // guards the members up to the queue
  FrameFitter fitter;
  std::array<FrameBuffer, 2> eyeBuffers;
  std::array<PackedFrame, 2> eyes; // the latest of a stereo feed
  uint64_t queuedFrames = 0, replacedFrames = 0, packetsBeforeKeyFrame = 0;
  bool hasKeyFrame = false;
  std::vector<uint8_t> parameterSets; // that came in packets of their own, for the next frame
  ParameterSets latestSets;           // for key frames without any
  // For the DTS of packets. A stream has none here: it gives them out behind its delay queue, in a SessionInput.
  std::optional<source::FedDecodeTimes> decodeTimes;

  FrameQueue frameQueue;
  Worker worker;
  FeedTimer timer;
  bool skipsTicks = false; // The host has kept the latest one out.
};

} // namespace orva
