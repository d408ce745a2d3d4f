// VideoInput: takes the pictures that the host feeds to one record, brings them to its format, and hands them to the
// track and the preview in one of three ways: on the feeding thread, on a worker that takes the newest picture, or on
// the ticks of a timer that choose among the last four.
#pragma once

#include "core/media/feed_gate.h"
#include "core/media/worker.h"
#include "recording/record_timer.h"
#include "recording/time_line.h"
#include "recording/video_preview.h"
#include "recording/video_track.h"

namespace orva {

struct StereoCommit {
  StereoLayout displayLayout;
  bool swapsEyes, makeKeyFrame;
  double time;
};

class VideoInput {
 public:
  VideoInput(const RecordSettings& settings, const RecorderParts& parts, TimeLine& timeLine, VideoTrack& track,
             VideoPreview& preview);

  bool Start(); // false: there is no timer for the frame rate
  // Waits until every picture that was taken has gone on.
  void Stop();

  // Status codes, for the host's threads.
  uint32_t FeedRaw(Eye eye, const SourcePicture& source, bool makeKeyFrame, double time);
  uint32_t CommitPair(const StereoCommit& commit);
  uint32_t FeedCompressed(std::span<const uint8_t> sample, bool isKeyFrame, double time);

 private:
  enum class Pace { Feeder, Worker, Timer };

  bool OnlyEncoderLooks() const;
  uint32_t ColourSpaceFor(const SourcePicture& source) const;
  bool NeedsNoWork(const SourcePicture& source) const;
  void DeliverInPlace(const PicturePlanes& planes, const Stamp& stamp, bool makeKeyFrame);
  uint32_t KeepEye(Eye eye, const SourcePicture& source, double time);
  bool Prepare(const SourcePicture& source, double time, PictureBuffer& buffer, PackedPicture* picture);
  void HandOn(PictureShelf::Place& place);
  void Deliver(const StampedPicture& picture);
  void VideoWorkerThread();
  void VideoMediaTimerCallback(double time, double arrivalTime);

  const RecordFlags flags;
  const PictureFormat format;
  const Pace pace;
  const bool isStereo;
  const uint32_t workColourSpace;
  const RecorderParts parts;
  TimeLine& timeLine;
  VideoTrack& track;
  VideoPreview& preview;

  FeedGate gate; // guards the next three members
  PictureFitter fitter;
  std::array<PictureBuffer, 2> eyeBuffers;
  std::array<PackedPicture, 2> eyes; // the latest of a stereo record

  PictureShelf shelf;
  Worker worker;
  RecordTimer timer;
};

} // namespace orva
