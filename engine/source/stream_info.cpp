/*
 * Translates between libav's description of a stream and StreamInfo. DescribeStream starts from a
 * container's stream, whereas DescribeVideoStream and DescribeAudioStream build the parameters
 * from a bare code. The audio table serves both directions: DescribeAudioStream finds the codec in
 * it, then passes the finished parameters through DescribeAudio, so that both ways apply the same
 * limits. SourcePacket::SetData replaces the bytes of a packet and leaves its times and flags
 * alone.
 */
#include "engine/source/stream_info.h"

#include "engine/containers/track.h"
#include "engine/extradata.h"
#include "engine/libav_versions.h"
#include "engine/source/packet_form.h"

extern "C" {
#include <libavformat/avformat.h>
}

#include <algorithm>

namespace orva::source {
namespace {

struct AudioRow {
  AVCodecID id;
  uint32_t code;
  uint32_t bitsPerSample = 16;
};
// Four codecs share the code for PCM. On the way back from code to codec, only the depth tells
// them apart.
constexpr AudioRow audioCodes[] = {
    {AV_CODEC_ID_PCM_U8, audio::Pcm, 8},
    {AV_CODEC_ID_PCM_S16LE, audio::Pcm},
    {AV_CODEC_ID_PCM_S24LE, audio::Pcm, 24},
    {AV_CODEC_ID_PCM_S32LE, audio::Pcm, 32},
    {AV_CODEC_ID_AAC, audio::Aac},
    {AV_CODEC_ID_MP2, audio::Mp2},
    {AV_CODEC_ID_MP3, audio::Mp3},
    {AV_CODEC_ID_OPUS, audio::Opus},
    {AV_CODEC_ID_AC3, audio::Ac3},
    {AV_CODEC_ID_PCM_ALAW, audio::G711ALaw},
    {AV_CODEC_ID_PCM_MULAW, audio::G711ULaw},
    {AV_CODEC_ID_ADPCM_G722, audio::G722},
    {AV_CODEC_ID_ADPCM_G726, audio::G726},
};

// Raw AAC travels without its header, which every reader rebuilds as "low complexity" from rate and channels.
std::optional<uint32_t> AacCode(const AVCodecParameters& parameters) {
  constexpr uint8_t LowComplexity = 2;
  // The rebuilt header couldn't announce the high-efficiency extensions, so these streams get no
  // code and can only be decoded.
  if (parameters.profile == FF_PROFILE_AAC_HE || parameters.profile == FF_PROFILE_AAC_HE_V2) return std::nullopt;
  // Without extradata the configuration has to be in the packets themselves, as ADTS headers.
  if (!parameters.extradata_size) return audio::AacAdts;
  // The upper five bits of the first byte are the object type: 0x12 >> 3 is 2, low complexity, but
  // 0x2B >> 3 is 5 and gives no code.
  return parameters.extradata[0] >> 3 == LowComplexity ? std::optional(audio::Aac) : std::nullopt;
}

void DescribeAudio(const AVCodecParameters& parameters, StreamInfo& info) {
  constexpr int MostChannels = PcmFormat::MostChannels;
  const int channels = parameters.ch_layout.nb_channels;
  // This is set before the returns below, so a stream without a code still has a format to decode
  // to. Negative values become 0 here, since the casts would make them huge.
  info.pcm = {uint32_t(std::clamp(channels, 0, MostChannels)), 16, uint32_t(std::max(parameters.sample_rate, 0))};
  const auto row = std::ranges::find(audioCodes, parameters.codec_id, &AudioRow::id);
  if (row == std::end(audioCodes) || channels > MostChannels) return;
  // G.726 has variants of 2 to 5 bits per sample under one codec id, and the code stands for just
  // one of them.
  if (row->code == audio::G726 && parameters.bits_per_coded_sample != G726Bits) return;
  info.code = row->code == audio::Aac ? AacCode(parameters) : row->code;
  info.pcm.bitsPerSample = row->bitsPerSample;
}

std::shared_ptr<AVCodecParameters> NewParameters() {
  AVCodecParameters* parameters = avcodec_parameters_alloc();
  if (!parameters) throw std::bad_alloc();
  return {parameters, [](AVCodecParameters* old) { avcodec_parameters_free(&old); }};
}

StreamKind KindOf(const AVStream& stream) {
  switch (stream.codecpar->codec_type) {
    case AVMEDIA_TYPE_VIDEO:
      // A cover image has the media type of video, too, and only its disposition sets it apart.
      return stream.disposition & AV_DISPOSITION_ATTACHED_PIC ? StreamKind::Other : StreamKind::Video;
    case AVMEDIA_TYPE_AUDIO:
      return StreamKind::Audio;
    case AVMEDIA_TYPE_DATA:
      return StreamKind::Data;
    default:
      return StreamKind::Other;
  }
}

} // namespace

const char* StreamInfo::CodecName() const { return avcodec_get_name(parameters->codec_id); }

std::pair<uint32_t, uint32_t> StreamInfo::AspectOf(uint32_t frameWidth, uint32_t frameHeight) const {
  if (pixelAspect.num <= 0 || pixelAspect.den <= 0) return {};
  // With pixels of 16:15, a frame of 720 by 576 gives 11520:8640, which av_mul_q reduces to 4:3.
  const AVRational frame = av_mul_q(pixelAspect, {int(frameWidth), int(frameHeight)});
  return {uint32_t(frame.num), uint32_t(frame.den)};
}

int64_t StreamInfo::AudioDuration(int packetBytes) const {
  if (kind != StreamKind::Audio || parameters->sample_rate <= 0) return 0;
  auto* const readOnly = const_cast<AVCodecParameters*>(parameters.get());
  // libav counts in samples: 1024 of them at 48000 Hz become 213333 ticks. Where it can't tell the
  // duration, its 0 stays 0.
  return av_rescale(av_get_audio_frame_duration2(readOnly, packetBytes), TicksPerSecond, parameters->sample_rate);
}

bool StreamInfo::LacksFormat() const {
  if (parameters->codec_id == AV_CODEC_ID_NONE) return false;
  return (kind == StreamKind::Video && !width) || (kind == StreamKind::Audio && !pcm.IsSet());
}

StreamInfo DescribeStream(const AVStream& stream, std::shared_ptr<const AVCodecParameters> parameters) {
  StreamInfo info;
  info.kind = KindOf(stream);
  if (info.kind == StreamKind::Audio) DescribeAudio(*parameters, info);
  if (info.kind == StreamKind::Video) {
    info.code = containers::FindVideoCode(parameters->codec_id);
    info.width = uint32_t(std::max(parameters->width, 0));
    info.height = uint32_t(std::max(parameters->height, 0));
    // What the container says goes before what the codec says.
    for (const AVRational aspect : {parameters->sample_aspect_ratio, stream.sample_aspect_ratio})
      if (aspect.num > 0) info.pixelAspect = aspect;
    // The last usable rate wins, so the average goes before r_frame_rate: 50 and then 25 gives 25.
    for (const AVRational rate : {stream.r_frame_rate, stream.avg_frame_rate})
      if (rate.num > 0 && rate.den > 0) info.frameRate = rate;
    if (const Bytes mark = libav::SideData(stream, AV_PKT_DATA_STEREO3D); !mark.empty())
      info.packing = *reinterpret_cast<const AVStereo3D*>(mark.data());
  }
  // The move comes last, as the lines above still read the parameters.
  info.parameters = std::move(parameters);
  return info;
}

StreamInfo DescribeVideoStream(uint32_t fourCc, double frameRate) {
  const std::shared_ptr<AVCodecParameters> parameters = NewParameters();
  parameters->codec_type = AVMEDIA_TYPE_VIDEO;
  // A FourCC that matches none of these leaves the codec id at AV_CODEC_ID_NONE, which libav sets
  // in new parameters.
  for (const AVCodecID id : {AV_CODEC_ID_H264, AV_CODEC_ID_HEVC, AV_CODEC_ID_MPEG2VIDEO, AV_CODEC_ID_AV1})
    if (containers::FindVideoCode(id) == fourCc) parameters->codec_id = id;
  StreamInfo info;
  info.kind = StreamKind::Video;
  info.parameters = parameters;
  info.code = fourCc;
  // The limit leaves room for rates such as 60000/1001, which a smaller one would round to another
  // fraction.
  if (frameRate > 0) info.frameRate = av_d2q(frameRate, 240'000);
  return info;
}

StreamInfo DescribeAudioStream(uint32_t code, const PcmFormat& pcm) {
  const std::shared_ptr<AVCodecParameters> parameters = NewParameters();
  parameters->codec_type = AVMEDIA_TYPE_AUDIO;
  parameters->codec_id = code == audio::AacAdts ? AV_CODEC_ID_AAC : AV_CODEC_ID_NONE;
  // PCM of a depth that has no row, such as 12 bits, stays without a codec, and DescribeAudio then
  // gives it no code.
  for (const AudioRow& row : audioCodes)
    if (row.code == code && (code != audio::Pcm || row.bitsPerSample == pcm.bitsPerSample))
      parameters->codec_id = row.id;
  parameters->sample_rate = int(pcm.sampleRate);
  av_channel_layout_default(&parameters->ch_layout, int(pcm.channels));
  if (code == audio::G726) parameters->bits_per_coded_sample = G726Bits;
  // This has to come before DescribeAudio: without extradata, AacCode would take the stream for
  // ADTS. The bits of G.726 are set early for the same reason.
  if (code == audio::Aac) SetExtradata(*parameters, MakeAacHeader(pcm.sampleRate, pcm.channels));
  StreamInfo info;
  info.kind = StreamKind::Audio;
  info.parameters = parameters;
  DescribeAudio(*parameters, info);
  return info;
}

std::shared_ptr<AVCodecParameters> CopyParameters(const AVCodecParameters& parameters) {
  const std::shared_ptr<AVCodecParameters> copy = NewParameters();
  if (avcodec_parameters_copy(copy.get(), &parameters) < 0) throw std::bad_alloc();
  return copy;
}

void SourcePacket::SetData(Bytes bytes) {
  // libav's readers may run past the end of the data, so the buffer has zeroed padding that `size`
  // doesn't count.
  AVBufferRef* buffer = Own(av_buffer_alloc(bytes.size() + AV_INPUT_BUFFER_PADDING_SIZE)).release();
  // Not std::ranges::copy: GCC 12 makes a loop over single bytes of it when the source is const.
  std::fill_n(std::copy(bytes.begin(), bytes.end(), buffer->data), AV_INPUT_BUFFER_PADDING_SIZE, 0);
  // The old buffer is let go only after the copy, because `bytes` may lie in it. Packets made by
  // Share hold their own reference and keep the old bytes.
  av_buffer_unref(&libav->buf);
  libav->buf = buffer;
  libav->data = buffer->data;
  libav->size = int(bytes.size());
}

} // namespace orva::source
