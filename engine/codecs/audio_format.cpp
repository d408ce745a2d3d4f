/*
 * Sets up libavcodec contexts from a fixed codec table and opens the resamplers between a host's
 * PCM and a codec's samples. `DecodedAudioConverter` keeps its resampler from call to call, as it
 * holds samples between them, and replaces it when either format changes. PCM of 24 bits passes
 * through libswresample as 32 bits, so it is widened before and narrowed after.
 */
#include "engine/codecs/audio_format.h"

extern "C" {
#include <libavutil/opt.h>
#include <libswresample/swresample.h>
}

#include <cstring>
#include <numbers>

namespace orva {
namespace {

constexpr uint32_t MostChannels = PcmFormat::MostChannels;

// The last numbers are a codec's own rate and channels: stereo at 44100 Hz is encoded as G.726 in
// mono at 8000 Hz.
constexpr AudioCodec audioCodecs[] = {
    {audio::Aac, "aac", AV_CODEC_ID_AAC, 64000, MostChannels},
    {audio::AacAdts, "aac", AV_CODEC_ID_AAC, 64000, MostChannels, 0, 0, true},
    {audio::Mp2, "mp2", AV_CODEC_ID_MP2, 96000, 2},
    {audio::Mp3, "libmp3lame", AV_CODEC_ID_MP3, 64000, 2},
    {audio::Opus, "libopus", AV_CODEC_ID_OPUS, 48000, 2, 48000},
    {audio::Ac3, "ac3", AV_CODEC_ID_AC3, 96000, 6},
    {audio::G711ALaw, "pcm_alaw", AV_CODEC_ID_PCM_ALAW, 64000, MostChannels},
    {audio::G711ULaw, "pcm_mulaw", AV_CODEC_ID_PCM_MULAW, 64000, MostChannels},
    {audio::G722, "g722", AV_CODEC_ID_ADPCM_G722, 64000, MostChannels, 16000, 1},
    {audio::G726, "g726", AV_CODEC_ID_ADPCM_G726, 32000, MostChannels, 8000, 1},
};

// A number of channels stands for these speakers, as AAC and AC-3 count them.
AVChannelLayout Speakers(uint32_t channels) {
  constexpr uint64_t masks[MostChannels] = {AV_CH_LAYOUT_MONO,    AV_CH_LAYOUT_STEREO,       AV_CH_LAYOUT_SURROUND,
                                            AV_CH_LAYOUT_4POINT0, AV_CH_LAYOUT_5POINT0_BACK, AV_CH_LAYOUT_5POINT1_BACK,
                                            AV_CH_LAYOUT_6POINT1, AV_CH_LAYOUT_7POINT1};
  AVChannelLayout layout = {};
  // Six channels take masks[5]. Zero, or more than MostChannels, would read outside the table, so
  // callers check the format first.
  av_channel_layout_from_mask(&layout, masks[channels - 1]);
  return layout;
}

} // namespace

const AudioCodec* FindAudioCodec(uint32_t code) {
  for (const AudioCodec& codec : audioCodecs)
    if (codec.code == code) return &codec;
  return nullptr;
}

SampleFormat SampleFormat::Of(const PcmFormat& pcm) {
  const AVSampleFormat samples = pcm.bitsPerSample == 8    ? AV_SAMPLE_FMT_U8
                                 : pcm.bitsPerSample == 16 ? AV_SAMPLE_FMT_S16
                                                           : AV_SAMPLE_FMT_S32;
  return {samples, Speakers(pcm.channels), int(pcm.sampleRate)};
}

bool SampleFormat::operator==(const SampleFormat& other) const {
  return samples == other.samples && rate == other.rate && av_channel_layout_compare(&layout, &other.layout) == 0;
}

bool SetCodecFormat(AVCodecContext& context, const AudioCodec& codec, const PcmFormat& pcm) {
  if (!pcm.IsValid() || pcm.channels > codec.mostChannels) return false;
  context.sample_rate = int(codec.ownRate ? codec.ownRate : pcm.sampleRate);
  context.ch_layout = Speakers(codec.ownChannels ? codec.ownChannels : pcm.channels);
  // One tick is one sample, so an encoder's pts counts samples.
  context.time_base = {1, context.sample_rate};
  // G.726 doesn't say how wide its codes are: both ends take the usual four bits.
  if (codec.id == AV_CODEC_ID_ADPCM_G726) context.bits_per_coded_sample = 4;
  return true;
}

void ResamplerFree::operator()(SwrContext* resampler) const { swr_free(&resampler); }

ResamplerPointer OpenResampler(SampleFormat from, SampleFormat to, int taps) {
  constexpr int LowestRate = 1000; // A broken file may claim less, and would fill the memory.
  if (from.rate < LowestRate) return nullptr;
  SwrContext* made = nullptr;
  swr_alloc_set_opts2(&made, &to.layout, to.samples, to.rate, &from.layout, from.samples, from.rate, 0, nullptr);
  ResamplerPointer resampler(made);
  // Options take effect in swr_init, so they are set before it.
  if (resampler) av_opt_set_int(made, "filter_size", taps, 0);
  // One channel on two speakers keeps its level; libswresample would share it between them.
  if (resampler && from.layout.nb_channels == 1 && to.layout.nb_channels == 2)
    av_opt_set_double(made, "rematrix_volume", std::numbers::sqrt2, 0);
  return resampler && swr_init(made) >= 0 ? std::move(resampler) : nullptr;
}

std::span<uint8_t> DecodedAudioConverter::Convert(const AVFrame& decoded, const PcmFormat& pcm) {
  SampleFormat found = {AVSampleFormat(decoded.format), decoded.ch_layout, decoded.sample_rate};
  const uint32_t channels = uint32_t(found.layout.nb_channels);
  // With equal counts, both sides get the same layout and nothing is remixed. Otherwise a layout
  // without a native order gets the default for its count. Either way `found` keeps no pointer to
  // a channel map of the frame, and `from` can outlive it.
  if (channels == pcm.channels && pcm.IsValid())
    found.layout = Speakers(channels); // each channel keeps its place and its level
  else if (found.layout.order != AV_CHANNEL_ORDER_NATIVE)
    av_channel_layout_default(&found.layout, int(channels));
  // A new resampler drops what the old one still held. After a refusal, each call tries again.
  if (!resampler || !(found == from) || pcm != to)
    resampler = pcm.IsValid() ? OpenResampler(found, SampleFormat::Of(pcm)) : nullptr;
  from = found;
  to = pcm;
  if (!resampler) return {};
  const int most = swr_get_out_samples(resampler.get(), decoded.nb_samples);
  // Four bytes a sample suit the widest output: 1024 stereo samples take 8192 bytes.
  samples.resize(size_t(std::max(most, 1)) * pcm.channels * sizeof(int32_t));
  uint8_t* planes = samples.data();
  // The output is interleaved and needs one plane; planar input has a pointer for each channel in
  // extended_data.
  const int made = swr_convert(resampler.get(), &planes, most, const_cast<const uint8_t**>(decoded.extended_data),
                               decoded.nb_samples);
  const size_t bytes = size_t(std::max(made, 0)) * pcm.FrameBytes();
  // For 1000 stereo samples, `bytes` is 6000, but the resampler wrote 6000 / 3 * 4 = 8000.
  if (pcm.bitsPerSample == 24) Narrow32To24(std::span(samples).first(bytes / 3 * 4), samples.data());
  return {samples.data(), bytes};
}

void Widen24To32(std::span<const uint8_t> pcm, std::vector<uint8_t>& out) {
  out.assign(pcm.size() / 3 * 4, 0);
  // The three bytes go above a zero low byte, which keeps the level: 0x123456 becomes 0x12345600.
  for (size_t sample = 0; sample < pcm.size() / 3; ++sample) std::memcpy(&out[sample * 4 + 1], &pcm[sample * 3], 3);
}

void Narrow32To24(std::span<const uint8_t> pcm, uint8_t* out) {
  // The low byte is dropped. In place, sample 0 moves from bytes 1-3 to 0-2, an overlap that needs
  // memmove. Going upwards, a write ends before the next sample's source begins.
  for (size_t sample = 0; sample < pcm.size() / 4; ++sample) std::memmove(out + sample * 3, &pcm[sample * 4 + 1], 3);
}

} // namespace orva
