/*
 * Answers what a writer or reader needs to know of a Track: its libavcodec ID, its frame and
 * priming lengths, and packets that stand in for missing sound or parameter sets. Most answers
 * follow from the kind and the codec code, looked up in two small tables. For AAC, the parameter
 * sets take precedence over the plain fields where they can be read.
 */
#include "engine/containers/track.h"

#include "engine/api/aac_core.h"
#include "engine/api/color_space.h"
#include "engine/containers/audio_framing.h"

#include <algorithm>
#include <span>

extern "C" {
#include <libavutil/mathematics.h>
}

namespace orva::containers {
namespace {

struct CodecRow {
  uint32_t code;
  AVCodecID id;
};
// Used in both directions, by LibavCodec and FindVideoCode, so a second row with the same ID would
// never be found by that ID.
constexpr CodecRow videoCodecs[] = {{color::H264, AV_CODEC_ID_H264},
                                    {color::H265, AV_CODEC_ID_HEVC},
                                    {color::Av01, AV_CODEC_ID_AV1},
                                    {color::Mpg2, AV_CODEC_ID_MPEG2VIDEO}};
// Both AAC codes lead to one ID, so this table can't be searched backwards without loss.
constexpr CodecRow audioCodecs[] = {{audio::Aac, AV_CODEC_ID_AAC},
                                    {audio::AacAdts, AV_CODEC_ID_AAC},
                                    {audio::Mp2, AV_CODEC_ID_MP2},
                                    {audio::Mp3, AV_CODEC_ID_MP3},
                                    {audio::Ac3, AV_CODEC_ID_AC3}};

constexpr uint8_t h264Sets[] = {0,    0,    0,    0x01, 0x67, 0x42, 0xC0, 0x0A, 0xD9, 0x04, 0x26, 0xC0,
                                0x44, 0,    0,    0x03, 0,    0x04, 0,    0,    0x03, 0,    0xC8, 0x3C,
                                0x48, 0x99, 0x20, 0,    0,    0,    0x01, 0x68, 0xCB, 0x83, 0xCB, 0x20};
constexpr uint8_t h265Sets[] = {
    0,    0,    0,    0x01, 0x40, 0x01, 0x0C, 0x01, 0xFF, 0xFF, 0x01, 0x60, 0,    0,    0x03, 0,    0x90, 0,    0,
    0x03, 0,    0,    0x03, 0,    0x1E, 0x95, 0x98, 0x09, 0,    0,    0,    0x01, 0x42, 0x01, 0x01, 0x01, 0x60, 0,
    0,    0x03, 0,    0x90, 0,    0,    0x03, 0,    0,    0x03, 0,    0x1E, 0xA0, 0x20, 0x81, 0x05, 0x96, 0x56, 0x69,
    0x24, 0xCA, 0xF0, 0x16, 0x80, 0x08, 0,    0,    0,    0x01, 0x44, 0x01, 0xC1, 0x72, 0xB4, 0x22, 0x40};

AVCodecID Find(std::span<const CodecRow> rows, uint32_t code, AVCodecID otherwise) {
  const auto row = std::ranges::find(rows, code, &CodecRow::code);
  return row == rows.end() ? otherwise : row->id;
}

// Samples of 8 bits are unsigned, wider ones signed and little-endian.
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

// The elements of a raw AAC frame, by its channel layout: single channels (0), pairs (1) and the low frequencies (3).
constexpr std::initializer_list<uint32_t> aacElements[] = {{0},       {1},          {0, 1},         {0, 1, 0},
                                                           {0, 1, 1}, {0, 1, 1, 3}, {0, 1, 1, 1, 3}};

// A channel without any band is described by zeros alone.
std::vector<uint8_t> SilentAacFrame(uint32_t layout) {
  constexpr uint32_t Pair = 1, End = 7, TagBits = 4, ChannelBits = 22;
  std::vector<bool> bits;
  const auto append = [&](uint32_t element) {
    for (const uint32_t mask : {4u, 2u, 1u}) bits.push_back(element & mask);
  };
  // The layout must be 1 to 7, as it picks the row. Mono takes 3 + 4 + 22 bits and 3 for the end,
  // so 4 bytes; stereo takes 3 + 4 + 1 + 44 + 3 = 55 bits, so 7 bytes.
  for (const uint32_t element : aacElements[layout - 1]) {
    append(element);
    bits.insert(bits.end(), TagBits + (element == Pair ? 1 + 2 * ChannelBits : ChannelBits), false);
  }
  append(End);
  std::vector<uint8_t> frame((bits.size() + 7) / 8);
  // The first bit goes to the top of its byte, and the bits left over at the end stay zero. The
  // mono frame is 00 00 00 07, as only the end element has ones.
  for (size_t i = 0; i < bits.size(); ++i) frame[i / 8] |= uint8_t(bits[i] << (7 - i % 8));
  return frame;
}

// In MPEG audio nothing but a header and zeros is silence. The header must not promise a checksum.
std::vector<uint8_t> SilentMpegFrame(Bytes example) {
  constexpr size_t HeaderBytes = 4;
  constexpr uint8_t LacksChecksum = 1;
  // An example without anything behind its header gives no packet, which callers see as no
  // silence.
  if (example.size() <= HeaderBytes) return {};
  std::vector<uint8_t> frame(example.begin(), example.begin() + HeaderBytes);
  frame[1] |= LacksChecksum;
  // The header implies the length of its frame, so the zeros must fill it to the size of the
  // example.
  frame.resize(example.size());
  return frame;
}

} // namespace

// A code that names a color space means raw frames; any other video code counts as compressed,
// even one missing from the codec table.
bool Track::IsCompressedVideo() const { return kind == Kind::Video && !FindColorSpace(codec); }

bool Track::IsPcm() const { return kind == Kind::Audio && codec == audio::Pcm; }

uint32_t Track::CodecFrameSamples() const {
  // The configuration decides if it can be read, since the codec code alone doesn't tell every AAC
  // variant's frame length.
  const std::optional<AacCore> core = kind == Kind::Audio ? AacCore::ReadConfiguration(parameterSets) : std::nullopt;
  return core ? core->FrameSamples(sampleRate) : audio::FrameSamples(codec, sampleRate);
}

uint32_t Track::PrimingSamples() const { return kind == Kind::Audio ? audio::PrimingSamples(codec) : 0; }

uint32_t Track::PreRollSamples() const {
  return kind == Kind::Audio ? audio::PreRollSamples(codec, CodecFrameSamples()) : 0;
}

int64_t Track::AudioDuration(int64_t samples) const {
  // Zero samples return early, so a track without a sample rate can be asked too. Otherwise
  // av_rescale rounds to the nearest tick, without overflow in the product.
  return samples ? av_rescale(samples, TicksPerSecond, sampleRate) : 0;
}

AVCodecID Track::LibavCodec() const {
  if (kind == Kind::Metadata) return AV_CODEC_ID_BIN_DATA;
  // PCM is decided by its depth and has no row in the audio table, so it must be handled before
  // the lookup.
  if (IsPcm()) return PcmOfDepth(bitsPerSample);
  if (kind == Kind::Audio) return Find(audioCodecs, codec, AV_CODEC_ID_NONE);
  // The table comes first; a code outside it is raw video if it names a color space, and otherwise
  // has no codec.
  return Find(videoCodecs, codec, FindColorSpace(codec) ? AV_CODEC_ID_RAWVIDEO : AV_CODEC_ID_NONE);
}

std::vector<uint8_t> Track::SilentPacket(Bytes example) const {
  const AVCodecID id = LibavCodec();
  if (id == AV_CODEC_ID_AAC) {
    // Without a configuration, plain low complexity AAC is assumed from the sample rate and
    // channels. If no core results, there is no silent packet.
    const std::optional<AacCore> core = parameterSets.empty()
                                            ? AacCore::Make(AacCore::LowComplexity, sampleRate, channels)
                                            : AacCore::ReadConfiguration(parameterSets);
    return core ? SilentAacFrame(core->channelLayout) : std::vector<uint8_t>();
  }
  return id == AV_CODEC_ID_MP2 || id == AV_CODEC_ID_MP3 ? SilentMpegFrame(example) : std::vector<uint8_t>();
}

void Track::AssumeParameterSets() {
  // Sets that came with a real frame are kept. Video of other codecs than the two below stays
  // without any.
  if (kind != Kind::Video || !parameterSets.empty()) return;
  if (codec == color::H264) parameterSets.assign(std::begin(h264Sets), std::end(h264Sets));
  if (codec == color::H265) parameterSets.assign(std::begin(h265Sets), std::end(h265Sets));
}

bool HasVideo(const Tracks& tracks) {
  // Video slots come before FirstAudioTrack, so only the first 16 are searched, and a filled slot
  // is enough.
  return std::any_of(tracks.begin(), tracks.begin() + FirstAudioTrack, [](const auto& track) { return track; });
}

std::optional<uint32_t> FindVideoCode(AVCodecID id) {
  const auto row = std::ranges::find(videoCodecs, id, &CodecRow::id);
  return row == std::end(videoCodecs) ? std::nullopt : std::optional(row->code);
}

} // namespace orva::containers
