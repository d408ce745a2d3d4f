// What a recording is made from: the properties of its recorder at the moment of the start, and the start's own values.
#pragma once

#include "core/encoder.h"
#include "core/record/file_writer.h"
#include "core/view/preview_output.h"
#include "include/orva.h"

#include <optional>

namespace orva {

inline constexpr uint32_t MaxTracks = ORVA_SHARE_RECORD_TRACKS;

struct RecordFlags {
  uint32_t bits = 0;

  // Of two flags that exclude each other, one wins.
  static RecordFlags FromHost(uint32_t flags) {
    flags &= ~record_flag::PassThrough; // not the host's to set
    if (flags & ORVA_RECORD_VIDEO_TIMER) flags &= ~ORVA_RECORD_VIDEO_IDEAL_TIME;
    if (flags & ORVA_RECORD_AUDIO_TIMER) flags &= ~ORVA_RECORD_AUDIO_IDEAL_TIME;
    if (flags & ORVA_RECORD_ON_FEEDING_THREAD) flags &= ~(ORVA_RECORD_VIDEO_TIMER | ORVA_RECORD_AUDIO_TIMER);
    return {flags};
  }

  bool HasAny(uint32_t flags) const { return bits & flags; }
  bool Records() const { return HasAny(ORVA_RECORD_FILE | ORVA_RECORD_ENCODE); }
  bool Previews() const { return HasAny(ORVA_RECORD_DISPLAY | ORVA_RECORD_DECODE); }
  bool IsFailSafe() const { return HasAny(record_flag::PassThrough); } // a copy of another recording, without inputs
};

struct VideoProperties {
  EncoderSettings encoder;
  FrameFormat format;
  ViewWindow window;
};

struct AudioProperties {
  uint32_t tracks = 0; // 0 counts as 1
  uint32_t encoderFormat = audio::Pcm;
  uint32_t bitRate = 0;
  PcmFormat format;
};

using ColorMetadata = std::array<uint32_t, 8>;

struct RecordSettings {
  RecordFlags flags;
  VideoProperties video;
  AudioProperties audio;
  uint32_t soundRenderer = 0;
  std::optional<ColorMetadata> hdr;

  bool HasVideo() const { return !flags.HasAny(ORVA_RECORD_AUDIO_ONLY); }
  uint32_t Tracks() const {
    if (flags.HasAny(ORVA_RECORD_VIDEO_ONLY) || flags.IsFailSafe() || !audio.format.IsSet()) return 0;
    return audio.tracks ? audio.tracks : 1;
  }
};

// Where a recording goes.
struct RecordTarget {
  FileRequest file; // the name, segments, offsets and fail-safe values; formats and flags come from the settings
  const char* key = nullptr;
  bool isGroupMember = false;                 // it records from the moment at which the group arms it
  std::shared_ptr<CAVFileWriter> groupWriter; // the one file of a group, in place of a file of its own
  uint32_t slot = 0;                          // in that file
};

} // namespace orva
