// Describes the tracks of a file and their packets, for the writer, a repair and the readers.
#pragma once

#include "engine/api/media_types.h"
#include "engine/api/picture_tags.h"
#include "engine/bitstream.h"
#include "engine/origin_tags.h"

#include <array>
#include <optional>
#include <string>

extern "C" {
#include <libavcodec/codec_id.h>
}

namespace orva::containers {

struct Track {
  enum class Kind { Video, Audio, Metadata } kind = Kind::Metadata;
  uint32_t codec = 0; // FourCC of frames, audio code of audio
  uint32_t width = 0, height = 0;
  double frameRate = 0;
  uint32_t channels = 0, bitsPerSample = 0, sampleRate = 0;
  // These come with the first key frame of compressed video, and of AAC that needs more than its format. See AacCore.
  std::vector<uint8_t> parameterSets = {};
  size_t firstPacketBytes = 0;       // 0: not known
  uint32_t aspectX = 0, aspectY = 0; // the proportions of the whole frame; zeros for square pixels

  bool IsCompressedVideo() const;
  bool IsPcm() const;
  // A header that comes before all packets can't describe such a track: it needs the first one.
  bool NeedsFirstPacket() const { return IsCompressedVideo() || (kind == Kind::Audio && codec == audio::Ac3); }
  PcmFormat Pcm() const { return {channels, bitsPerSample, sampleRate}; } // what the audio decodes to
  uint32_t PcmFrameBytes() const { return channels * bitsPerSample / 8; }
  uint32_t CodecFrameSamples() const; // of compressed audio, for each channel
  // Returns how many samples the audio encoder puts in front of the first that it gets.
  uint32_t PrimingSamples() const;
  uint32_t PreRollSamples() const; // at the start of a copy, which its player should hide
  int64_t AudioDuration(int64_t samples) const;
  AVCodecID LibavCodec() const; // none for PCM of an odd depth
  // Returns a packet of silence for this compressed track, which `example` belongs to. Empty: there is none.
  std::vector<uint8_t> SilentPacket(Bytes example) const;
  // Some muxers write no header without parameter sets. Where there is no frame to take them from, those of a small
  // frame stand in for them.
  void AssumeParameterSets();
};

// Each stream of a file has a fixed slot in Tracks.
inline constexpr uint32_t StreamsOfAKind = 16;
inline constexpr uint32_t FirstAudioTrack = StreamsOfAKind, MetadataTrack = 2 * StreamsOfAKind;
inline constexpr uint32_t TrackSlots = MetadataTrack + 1;
using Tracks = std::array<std::optional<Track>, TrackSlots>;
bool HasVideo(const Tracks& tracks);

// Returns the FourCC of a codec in a file that is read. Raw frames have none here: their stream's tag tells it.
std::optional<uint32_t> FindVideoCode(AVCodecID id);

struct TrackPacket {
  uint32_t track = 0;
  bool isKeyFrame = true;
  int64_t dts = 0, pts = 0;
  int64_t duration = 0;
  Bytes data = {};

  void Shift(int64_t time) { dts += time, pts += time; }
};

// These are the tags of a file.
struct FileTags {
  static constexpr const char* Names[] = {"title", "artist", "genre", "date", "comment"};
  std::string thumbnail; // the content of a JPEG or PNG file
  PictureTags picture;   // of the first video track
  OriginTags origin;
};

} // namespace orva::containers
