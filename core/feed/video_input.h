// VideoInput: takes the frames that the host feeds to one recording, brings them to its format, and hands them to the
// track and the preview in one of three ways: on the feeding thread, on a worker that takes the newest frame, or on
// the ticks of a timer that choose among the last four.
#pragma once

#include "core/feed/feed_gate.h"
#include "core/feed/worker.h"
#include "core/feed/feed_timer.h"
#include "recording/timeline.h"
#include "core/feed/video_preview.h"
#include "core/feed/video_track.h"

namespace orva {

struct StereoCommit {
  StereoLayout displayLayout;
  bool swapsEyes, makeKeyFrame;
  double time;
};

class VideoInput {
 public:
  VideoInput(const RecordSettings& settings, const RecorderParts& parts, Timeline& timeline, VideoTrack& track,
             VideoPreview& preview);

  bool Start(); // false: there is no timer for the frame rate
  // Waits until every frame that was taken has gone on.
  void Stop();

  // Status codes, for the host's threads.
  uint32_t FeedRaw(Eye eye, const CheckedFrame& source, bool makeKeyFrame, double time);
  uint32_t CommitPair(const StereoCommit& commit);
  uint32_t FeedCompressed(std::span<const uint8_t> packet, bool isKeyFrame, double time);

 private:
  enum class Pace { Feeder, Worker, Timer };

  bool OnlyEncoderLooks() const;
  uint32_t ColorSpaceFor(const CheckedFrame& source) const;
  bool NeedsNoWork(const CheckedFrame& source) const;
  void DeliverInPlace(const FrameView& planes, const Stamp& stamp, bool makeKeyFrame);
  uint32_t KeepEye(Eye eye, const CheckedFrame& source, double time);
  bool Prepare(const CheckedFrame& source, double time, FrameBuffer& buffer, PackedFrame* frame);
  void HandOn(FrameQueue::Slot& slot);
  void Deliver(const StampedFrame& frame);
  void VideoWorkerThread();
  void VideoMediaTimerCallback(double time, double arrivalTime);

  const RecordFlags flags;
  const FrameFormat format;
  const Pace pace;
  const bool isStereo;
  const uint32_t workColorSpace;
  const RecorderParts parts;
  Timeline& timeline;
  VideoTrack& track;
  VideoPreview& preview;

  FeedGate gate; // guards the next three members
  FrameFitter fitter;
  std::array<FrameBuffer, 2> eyeBuffers;
  std::array<PackedFrame, 2> eyes; // the latest of a stereo recording

  FrameQueue frameQueue;
  Worker worker;
  RecordTimer timer;
};

} // namespace orva
