// The engine's file renderer. The path of a packet from the feeding thread to the disk:
//
//   FileRenderer -> WriteQueue | ContainerWriter -> Interleaver -> Muxer -> Output (-> FileCipher) -> file, callback
//
// Everything right of the bar runs on the renderer's own thread. This header lists the containers that are written and
// what each can hold.
#pragma once

#include "companions/engine/bitstream.h"
#include "companions/engine/containers/extensions.h"
#include "companions/engine/media_types.h"

#include <array>
#include <optional>
#include <string>
#include <string_view>

extern "C" {
#include <libavcodec/codec_id.h>
}

namespace orva::containers {

enum Family : uint32_t { Avi = 1, Mp4 = 2, Mov = 4, Flv = 8, Ts = 16, Asf = 32, Wav = 64, Mp3 = 128 };

struct ContainerFormat {
  Container container;
  const char* muxer; // of libavformat
  Family family;
  uint32_t videoTracks, audioTracks; // at most
  bool isFragmented = false;         // made of pieces that are complete by themselves

  bool Is(uint32_t families) const { return family & families; }
  bool HasIndexAtEnd() const { return Is(Avi | Asf | Mp4 | Mov) && !isFragmented; }
  bool HasHeaderAtEnd() const { return Is(Mp4 | Mov) && !isFragmented; } // its tags and its list of tracks
  bool NeedsOneOrder() const { return Is(Asf); }                         // times never go back, even across tracks
  bool HasEditList() const { return HasHeaderAtEnd(); }                  // can hide what lies before time 0
};

// None for the containers that no file renderer writes.
std::optional<ContainerFormat> FindContainerFormat(std::string_view name);

struct Track {
  enum class Kind { Video, Audio, Metadata } kind = Kind::Metadata;
  uint32_t codec = 0; // FourCC of frames, audio code of audio
  uint32_t width = 0, height = 0;
  double frameRate = 0;
  uint32_t channels = 0, bitsPerSample = 0, sampleRate = 0;
  std::vector<uint8_t> parameterSets = {}; // of compressed video, once its first key frame is known

  bool IsCompressedVideo() const;
  bool IsPcm() const;
  uint32_t PcmFrameBytes() const { return channels * bitsPerSample / 8; }
  uint32_t CodecFrameSamples() const; // of compressed audio, for each channel
  // The priming that the audio encoder puts in front of the first input sample.
  uint32_t PrimingSamples() const;
  int64_t AudioDuration(int64_t samples) const;
};

// Each stream of a renderer has a fixed slot in Tracks.
inline constexpr uint32_t StreamsOfAKind = 16;
inline constexpr uint32_t FirstAudioTrack = StreamsOfAKind, MetadataTrack = 2 * StreamsOfAKind;
inline constexpr uint32_t TrackSlots = MetadataTrack + 1;
using Tracks = std::array<std::optional<Track>, TrackSlots>;
bool HasVideo(const Tracks& tracks);

// The codec of a track in this container; none when it can't be held.
AVCodecID FindTrackCodec(const ContainerFormat& format, const Track& track);
// The other way round, for a file that is read. Raw frames have no code here: their stream's tag tells it.
std::optional<uint32_t> FindVideoCode(AVCodecID id);

struct TrackPacket {
  uint32_t track = 0;
  bool isKeyFrame = true;
  int64_t decodeTime = 0, presentationTime = 0;
  int64_t duration = 0;
  Bytes data = {};

  void Shift(int64_t time) { decodeTime += time, presentationTime += time; }
};

// The tags of a file.
struct FileTags {
  static constexpr const char* Names[] = {"title", "artist", "genre", "date", "comment"};
  std::string texts[std::size(Names)];
  std::string thumbnail; // the content of a JPEG or PNG file
  std::vector<uint8_t> displayMatrix;
};

} // namespace orva::containers
