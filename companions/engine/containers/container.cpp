/*
 * Decides from tables which libav muxer a file name leads to and which codec id a track gets in
 * it. FindContainerFormat picks the row for the name's extension; FindTrackCodec then looks up the
 * track's code among the codecs that the family of that format allows. AV_CODEC_ID_NONE means that
 * the container can't hold the track. The Track methods turn codec and sample rate into frame
 * sizes, priming and durations.
 */
#include "companions/engine/containers/container.h"

#include "companions/engine/containers/audio_framing.h"

#include <algorithm>

extern "C" {
#include <libavutil/mathematics.h>
}

namespace orva::containers {
namespace {

constexpr uint32_t Many = StreamsOfAKind;

// Containers that hold the same codecs share a family: M3u8 goes with Ts, Wmv and Wma with Asf.
// The codec tables below therefore name families, not containers.
constexpr ContainerFormat formats[] = {
    {Container::Avi, "avi", Avi, Many, Many},  {Container::Mp4, "mp4", Mp4, Many, Many},
    {Container::Mov, "mov", Mov, Many, Many},  {Container::Flv, "flv", Flv, 1, 1},
    {Container::Ts, "mpegts", Ts, Many, Many}, {Container::M3u8, "mpegts", Ts, Many, Many},
    {Container::Asf, "asf", Asf, Many, Many},  {Container::Wmv, "asf", Asf, Many, Many},
    {Container::Wma, "asf", Asf, 0, Many},     {Container::Wav, "wav", Wav, 0, 1},
    {Container::Mp3, "mp3", Mp3, 0, 1},        {Container::Jux, "mp4", Mp4, Many, Many, /*isFragmented=*/true},
    {Container::Dcm, "mp4", Mp4, 1, 1},
};

struct CodecRow {
  uint32_t code;
  AVCodecID id;
  uint32_t families;
};
// The raw layouts with red first, Rgb24 and Rgba32, have no row, so no container takes them.
constexpr CodecRow videoCodecs[] = {
    {color::H264, AV_CODEC_ID_H264, Avi | Mp4 | Mov | Flv | Ts | Asf},
    {color::H265, AV_CODEC_ID_HEVC, Avi | Mp4 | Mov | Ts},
    {color::Av01, AV_CODEC_ID_AV1, Avi | Mp4 | Asf},
    {color::Mpg2, AV_CODEC_ID_MPEG2VIDEO, Avi | Mp4 | Mov | Ts | Asf},
    {color::Bgr24, AV_CODEC_ID_RAWVIDEO, Avi},
    {color::Bgra32, AV_CODEC_ID_RAWVIDEO, Avi},
    {color::Yuy2, AV_CODEC_ID_RAWVIDEO, Avi | Mov},
    {color::Uyvy, AV_CODEC_ID_RAWVIDEO, Avi | Mov},
    {color::Yv12, AV_CODEC_ID_RAWVIDEO, Avi},
    {color::I420, AV_CODEC_ID_RAWVIDEO, Avi},
    {color::Nv12, AV_CODEC_ID_RAWVIDEO, Avi},
    {color::Yv24, AV_CODEC_ID_RAWVIDEO, Avi},
    {color::Y800, AV_CODEC_ID_RAWVIDEO, Avi},
    {color::P010, AV_CODEC_ID_RAWVIDEO, Avi},
    {color::P210, AV_CODEC_ID_RAWVIDEO, Avi},
    {color::Y416, AV_CODEC_ID_RAWVIDEO, Avi},
};
// The PCM row has the 16-bit id for every depth; FindTrackCodec replaces it by the track's own.
constexpr CodecRow audioCodecs[] = {
    {audio::Pcm, AV_CODEC_ID_PCM_S16LE, Avi | Mp4 | Mov | Asf | Wav},
    {audio::Aac, AV_CODEC_ID_AAC, Avi | Mp4 | Mov | Flv | Ts | Asf},
    {audio::AacAdts, AV_CODEC_ID_AAC, Avi | Mp4 | Mov | Flv | Ts | Asf},
    {audio::Mp2, AV_CODEC_ID_MP2, Avi | Mp4 | Mov | Ts | Asf},
    {audio::Mp3, AV_CODEC_ID_MP3, Avi | Mp4 | Mov | Flv | Ts | Asf | Mp3},
    {audio::Ac3, AV_CODEC_ID_AC3, Mp4 | Mov | Ts},
};
constexpr uint32_t FamiliesWithMetadata = Mp4 | Mov | Ts;

// A known code is not enough, the family must fit too: Ac3 is found for Mp4 but gives
// AV_CODEC_ID_NONE for Avi.
AVCodecID Find(std::span<const CodecRow> rows, uint32_t code, const ContainerFormat& format) {
  for (const CodecRow& row : rows)
    if (row.code == code && format.Is(row.families)) return row.id;
  return AV_CODEC_ID_NONE;
}

// Samples of 8 bits are unsigned, the deeper ones signed, as in WAV files.
AVCodecID PcmOfDepth(uint32_t bits) {
  switch (bits) {
    case 8:
      return AV_CODEC_ID_PCM_U8;
    case 16:
      return AV_CODEC_ID_PCM_S16LE;
    case 24:
      return AV_CODEC_ID_PCM_S24LE;
    case 32:
      return AV_CODEC_ID_PCM_S32LE;
    default:
      return AV_CODEC_ID_NONE;
  }
}

} // namespace

std::optional<ContainerFormat> FindContainerFormat(std::string_view name) {
  const FileExtension* extension = FindExtension(name);
  // A name without a known extension becomes an AVI file. Null is left for an extension whose
  // container has no row.
  const auto row =
      std::ranges::find(formats, extension ? extension->container : Container::Avi, &ContainerFormat::container);
  if (row == std::end(formats)) return std::nullopt;
  ContainerFormat format = *row;
  // "FMP4" shares its row with other names, so the flag is set on the copy; |= keeps it for rows
  // that have it already.
  format.isFragmented |= extension && extension->text == "FMP4";
  return format;
}

// Only raw layouts are in the table of color spaces: Yv12 is found there, H264 is not.
bool Track::IsCompressedVideo() const { return kind == Kind::Video && !FindColorSpace(codec); }

bool Track::IsPcm() const { return kind == Kind::Audio && codec == audio::Pcm; }

uint32_t Track::CodecFrameSamples() const { return audio::FrameSamples(codec, sampleRate); }

uint32_t Track::PrimingSamples() const { return kind == Kind::Audio ? audio::PrimingSamples(codec) : 0; }

int64_t Track::AudioDuration(int64_t samples) const {
  // av_rescale multiplies without overflow and rounds to the nearest tick: 24000 samples at 48000
  // Hz are half of TicksPerSecond. Zero samples skip it, so a track without a sample rate, such as
  // video, never divides by zero.
  return samples ? av_rescale(samples, TicksPerSecond, sampleRate) : 0;
}

bool HasVideo(const Tracks& tracks) {
  // Video tracks have the slots before FirstAudioTrack; an empty slot counts as false.
  return std::any_of(tracks.begin(), tracks.begin() + FirstAudioTrack, [](const auto& track) { return track; });
}

std::optional<uint32_t> FindVideoCode(AVCodecID id) {
  for (const CodecRow& row : videoCodecs)
    if (row.id == id && id != AV_CODEC_ID_RAWVIDEO) return row.code;
  return std::nullopt;
}

AVCodecID FindTrackCodec(const ContainerFormat& format, const Track& track) {
  if (track.kind == Track::Kind::Video) return Find(videoCodecs, track.codec, format);
  if (track.kind == Track::Kind::Metadata)
    return format.Is(FamiliesWithMetadata) ? AV_CODEC_ID_BIN_DATA : AV_CODEC_ID_NONE;
  const AVCodecID id = Find(audioCodecs, track.codec, format);
  // Only PCM yields this id, and the depth then decides: 24 bits give AV_CODEC_ID_PCM_S24LE, 20
  // bits AV_CODEC_ID_NONE.
  return id == AV_CODEC_ID_PCM_S16LE ? PcmOfDepth(track.bitsPerSample) : id;
}

} // namespace orva::containers
