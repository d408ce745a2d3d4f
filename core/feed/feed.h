// A Feed is the path from fed buffers to packets, for one run of a recorder or a broadcast session.
//
//   VideoInput --> VideoTrack --> FeedObserver --> PacketSink     Inputs check, convert and stamp (Stamper), then leave
//        `-------> VideoPreview --> PreviewOutput                 the rest to a worker or a timer, or do it themselves.
//   AudioInput --> AudioTrack --> FeedObserver --> PacketSink     Tracks encode. Compressed input skips the encoder.
//        `-------> PreviewOutput
//
// Feeding threads share ownership of it, so a stop never frees what they are using.
#pragma once

#include "core/feed/audio_input.h"
#include "core/feed/video_input.h"

namespace orva {

class Feed {
 public:
  Feed(const FeedSettings& settings, const FeedParts& parts);

  // Opens the preview and the encoders; `caller` is for the log. After a failure the feed is simply destroyed.
  Status Open(const char* caller);
  // Starts the workers and timers, unless the feed has been stopped already.
  bool StartThreads();
  // Call this once, and on none of the feed's own threads. Everything that was accepted reaches the sink before it
  // returns.
  void Stop();

  // The members are in dependency order: each uses those above it.
  const FeedSettings settings;
  PreviewOutput preview;
  VideoTrack videoTrack;
  VideoPreview videoPreview;
  AudioInput audio;
  VideoInput video;

 private:
  Status OpenPreview(const char* caller);

  std::mutex lifeLock; // guards the flag, and is held while the threads are started
  bool isStopping = false;
};

} // namespace orva
