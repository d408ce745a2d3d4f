// A feed is made from these settings: the properties of its owner at the moment of the start.
#pragma once

#include "core/encoder_settings.h"
#include "core/view/preview_output.h"
#include "include/orva/media.h"
#include "include/orva/recording.h"

#include <optional>

namespace orva {

inline constexpr uint32_t MaxTracks = ORVA_SHARE_RECORD_TRACKS;

// These are the ORVA_RECORD_... bits. Broadcast sessions use the same values.
struct FeedFlags {
  uint32_t bits = 0;

  // Of two flags that exclude each other, one wins.
  static FeedFlags FromHost(uint32_t flags) {
    if (flags & ORVA_RECORD_VIDEO_TIMER) flags &= ~ORVA_RECORD_VIDEO_IDEAL_TIME;
    if (flags & ORVA_RECORD_AUDIO_TIMER) flags &= ~ORVA_RECORD_AUDIO_IDEAL_TIME;
    if (flags & ORVA_RECORD_ON_FEEDING_THREAD) flags &= ~(ORVA_RECORD_VIDEO_TIMER | ORVA_RECORD_AUDIO_TIMER);
    return {flags};
  }

  bool HasAny(uint32_t flags) const { return bits & flags; }
  bool HasOutput() const { return HasAny(ORVA_RECORD_FILE | ORVA_RECORD_ENCODE); } // packets reach observer and sink
  bool Encodes() const { return HasAny(ORVA_RECORD_ENCODE); }
  bool Displays() const { return HasAny(ORVA_RECORD_DISPLAY); }
  bool Decodes() const { return HasAny(ORVA_RECORD_DECODE); }
  bool Previews() const { return Displays() || Decodes(); }
  bool HasVideoTimer() const { return HasAny(ORVA_RECORD_VIDEO_TIMER); }
  bool HasAudioTimer() const { return HasAny(ORVA_RECORD_AUDIO_TIMER); }
  bool OnFeedingThread() const { return HasAny(ORVA_RECORD_ON_FEEDING_THREAD); }
};

struct VideoProperties {
  EncoderSettings encoder;
  FrameFormat format;
  ViewWindow window;
  uint32_t flags = 0; // of owners whose start takes none
};

struct AudioProperties {
  uint32_t tracks = 0; // 0 counts as 1
  uint32_t encoderFormat = audio::Pcm;
  uint32_t bitRate = 0;
  PcmFormat format;
  uint32_t hostFormat = audio::Pcm; // what the host has set; `encoderFormat` is what the output takes instead
};

struct FeedSettings {
  FeedFlags flags;
  VideoProperties video;
  AudioProperties audio;
  bool takesAnyRawLayout = false; // see EncoderSetup
  bool isLive = false;            // a stream: nothing may wait, and receivers go by the times
  bool countsFrames = false;      // a file of it knows no times: each frame is shown for one period
  SoundRenderer soundRenderer;
  std::optional<ColorMetadata> hdr;
  uint32_t mostSliceBytes = 0;
  uint32_t logNumber = 0; // of its owner

  bool HasVideo() const { return !flags.HasAny(ORVA_RECORD_AUDIO_ONLY); }
  // The host feeds the two eyes and commits each pair. With the timer, only the left eye is encoded.
  bool IsStereo() const { return video.encoder.format == video::H264Stereo && !flags.HasVideoTimer(); }
  uint32_t Tracks() const {
    if (flags.HasAny(ORVA_RECORD_VIDEO_ONLY) || !audio.format.IsSet()) return 0;
    return audio.tracks ? audio.tracks : 1;
  }
  // One medium has a timer, and the other one has the times with which it is fed.
  bool HasOneTimer() const { return HasVideo() && Tracks() && flags.HasVideoTimer() != flags.HasAudioTimer(); }
  bool IsComplete() const; // the formats suffice for the flags
};

} // namespace orva
