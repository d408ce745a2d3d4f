// These are the threads of a file source: each reads, decodes and presents one track, pass after pass, until the clock
// is closed.
#pragma once

#include "engine/file/play_clock.h"
#include "engine/file/track_reader.h"
#include "engine/source/presenter.h"

namespace orva::source {

// What this refers to must outlive the track.
struct TrackSetup {
  std::shared_ptr<SourceFile> file;
  PlayClock& clock;
  Presenter& presenter;
  SampleCallback callback;
  void* context;
  uint32_t fileIndex;
  FrameShape shape;
};

class TrackPlayer {
 public:
  virtual ~TrackPlayer() = default;
  const char* ThreadName() const { return kind == StreamKind::Video ? "orva-play-video" : "orva-play-audio"; }
  void Run(); // the thread's body

 protected:
  TrackPlayer(const TrackSetup& setup, StreamKind kind);
  virtual void PlayPass() = 0; // until the track ends or the pass is over

  void BeginDecoding(Decoder& decoder, int64_t time);
  // Goes on from the last decoded frame if that is the shortest way to the start of the pass.
  bool ContinueDecoding();
  // Returns the time of the decoder's next frame, or nothing at the end of the track and of the pass.
  std::optional<int64_t> DecodeNext(Decoder& decoder);
  std::optional<int64_t> WaitUntilDue(const PlayClock::Item& item) {
    return setup.clock.WaitUntilDue(track, pass.number, item);
  }
  void Deliver(int64_t time, std::span<uint8_t> bytes, uint32_t flags) const;
  bool IsOver() const { return setup.clock.IsOver(pass.number); }

  const TrackSetup setup;
  const int64_t tolerance; // see SourceFile::TimeTolerance
  PlayClock::Pass pass;

 private:
  int64_t KeepContinuous(int64_t time);
  bool TakeIfNeeded(const SourcePacket& frame);

  const size_t track;
  const StreamKind kind;
  TrackReader reader;
  int64_t nearestStart = NoTime; // of all frames so far that are shown no later than the pass begins
  std::optional<int64_t> end;    // of the last frame that was decoded
  int64_t shift = 0;             // that bridges the jumps of the timestamps so far
};

std::unique_ptr<TrackPlayer> MakeVideoPlayer(const TrackSetup& setup, Vendor vendor, VideoDecoder::Threads threads,
                                             bool isStereo);
std::unique_ptr<TrackPlayer> MakeAudioPlayer(const TrackSetup& setup);

} // namespace orva::source
