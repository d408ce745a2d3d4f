#include "engine/network/source/live_stream.h"

#include "engine/extradata.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

namespace orva::source {
namespace {

// Encoders that are fed at no fixed rate write their time base where the frame rate belongs.
bool IsFrameRate(AVRational rate) { return rate.num > 0 && rate.den > 0 && av_q2d(rate) <= 300; }

// Writes the bits of an audio frame's header that tell its format.
void ReadAudioHeader(const StreamInfo& stream, Bytes frame, std::vector<uint8_t>& out) {
  out.clear();
  if (frame.size() < AdtsHeaderBytes) return;
  if (stream.code == audio::AacAdts) out = {uint8_t(frame[2] & 0xFD), uint8_t(frame[3] & 0xC0)};
  if (stream.code == audio::Mp2 || stream.code == audio::Mp3)
    out = {uint8_t(frame[1] & 0x1E), uint8_t(frame[2] & 0x0C), frame[3] >= 0xC0};
  if (stream.code == audio::Ac3) out = {uint8_t(frame[4] & 0xC0), uint8_t(frame[6] & 0xE0)};
}

// Transport streams and RTP have one type for all layers of MPEG audio, and libav guesses until it has seen a few
// frames.
std::optional<uint32_t> CodeOfLayer(Bytes frame) {
  constexpr int LayerThree = 1, LayerTwo = 2;
  const int layer = frame.size() > 1 ? frame[1] >> 1 & 3 : 0;
  if (layer == LayerThree) return audio::Mp3;
  return layer == LayerTwo ? std::optional(audio::Mp2) : std::nullopt;
}

bool DecodeOne(Decoder& decoder, const SourcePacket& packet) {
  decoder.Send(packet);
  if (decoder.Receive()) return true;
  decoder.Drain();
  return decoder.Receive();
}

StreamInfo AsPcm(StreamInfo stream) {
  const std::shared_ptr<AVCodecParameters> parameters = CopyParameters(*stream.parameters);
  const AVCodecDescriptor* codec = avcodec_descriptor_get(parameters->codec_id);
  stream.isDecoded = codec && !(codec->props & AV_CODEC_PROP_LOSSLESS);
  SetExtradata(*parameters, {});
  parameters->codec_id = AV_CODEC_ID_PCM_S16LE;
  parameters->block_align = 0;
  av_channel_layout_uninit(&parameters->ch_layout);
  parameters->ch_layout = SampleFormat::Of(stream.pcm).layout;
  stream.parameters = parameters;
  stream.code = audio::Pcm;
  return stream;
}

} // namespace

bool LiveStream::Take(const StreamInfo& announced, SourcePacket& packet) {
  if (announced.parameters == undecodable) return false;
  if (info && announced.IsRawVideo()) return true;
  if (announced.kind == StreamKind::Video) return TakeVideo(announced, packet);
  if (announced.kind == StreamKind::Audio) return TakeAudio(announced, packet);
  if (announced.kind == StreamKind::Data && !info) Publish(announced);
  return announced.kind == StreamKind::Data;
}

void LiveStream::Trust(const StreamInfo& announced) {
  if (!announced.isExact) return;
  parameters = announced.parameters;
  Publish(announced);
}

bool LiveStream::GiveUp(const StreamInfo& announced) {
  undecodable = announced.parameters;
  return false;
}

void LiveStream::Publish(const StreamInfo& found) { info = std::make_shared<const StreamInfo>(found); }

// Frames refer to earlier ones. So after a loss, the last good picture stays until the next key frame. The leading
// frames of that are left out as well, since they refer to missing ones.
bool LiveStream::Admit(SourcePacket& packet) {
  constexpr int64_t LongestWait = 12 * TicksPerSecond; // some streams begin with their only key frame
  const int64_t time = packet.Pts();
  const bool isDamaged = packet.libav->flags & AV_PKT_FLAG_CORRUPT;
  if (isDamaged && !brokenSince) brokenSince = time;
  if (brokenSince) {
    if (isDamaged || (!packet.IsKeyFrame() && std::abs(time - *brokenSince) < LongestWait)) return false;
    brokenSince.reset();
    resumedAt = time;
    MarkAsResumed(packet);
  }
  if (resumedAt && time < *resumedAt) return false;
  if (resumedAt && time > *resumedAt) resumedAt.reset();
  return true;
}

bool LiveStream::TakeVideo(const StreamInfo& announced, SourcePacket& packet) {
  if (!Admit(packet)) return false;
  if (packet.IsKeyFrame()) {
    scratch.clear();
    if (announced.code) FindParameterSets(*announced.code, packet.Data(), scratch);
    if (!info || parameters != announced.parameters || scratch != header) {
      if (!DescribeVideo(announced, packet)) {
        brokenSince = packet.Pts();
        return false;
      }
      parameters = announced.parameters;
      header.swap(scratch);
    }
    hasDts = !reorderDepth || packet.Dts() != packet.Pts(); // frames that overtake others are decoded before their PTS
  }
  if (info && !info->frameRate.num) MeasureFrameRate(packet.Pts());
  return info != nullptr;
}

bool LiveStream::DescribeVideo(const StreamInfo& announced, const SourcePacket& keyFrame) {
  VideoDecoder decoder;
  if (!decoder.Open(announced, Vendor::Software, VideoDecoder::Threads::One)) return GiveUp(announced);
  // The size is in the context even where a stream refreshes gradually and its first packet yields no frame.
  DecodeOne(decoder, keyFrame);
  const AVCodecContext& context = decoder.Context();
  if (context.width <= 0 || context.height <= 0 || context.pix_fmt == AV_PIX_FMT_NONE) return false;
  StreamInfo found = announced;
  found.width = VideoDecoder::EvenSize(uint32_t(context.width));
  found.height = VideoDecoder::EvenSize(uint32_t(context.height));
  found.frameRate = {0, 1};
  for (const AVRational rate : {announced.frameRate, info ? info->frameRate : found.frameRate, context.framerate})
    if (IsFrameRate(rate)) found.frameRate = rate;
  reorderDepth = context.has_b_frames;
  // Other changes of the header don't concern the format, and the decoder handles them.
  if (info && info->parameters->codec_id == context.codec_id && info->width == found.width &&
      info->height == found.height && !av_cmp_q(info->frameRate, found.frameRate))
    return true;
  const std::shared_ptr<AVCodecParameters> described = CopyParameters(*announced.parameters);
  described->format = context.pix_fmt;
  described->sample_aspect_ratio = {0, 1}; // the announced shape of pixels may be that of an earlier size
  found.parameters = described;
  Publish(found);
  return true;
}

// Frames may be reordered, late, or missing, as browsers leave out some at first. So the steps that are like one of the
// shortest tell the rate.
void LiveStream::MeasureFrameRate(int64_t time) {
  constexpr size_t Frames = 10, Shortest = 3;
  constexpr double Alike = 1.5;
  constexpr AVRational Usual = {30, 1};
  firstTimes.push_back(time);
  if (firstTimes.size() < Frames) return;
  std::ranges::sort(firstTimes);
  std::adjacent_difference(firstTimes.begin(), firstTimes.end(), firstTimes.begin());
  std::sort(firstTimes.begin() + 1, firstTimes.end());
  const double step = double(std::max<int64_t>(firstTimes[Shortest], 1));
  const auto first = std::ranges::lower_bound(firstTimes.begin() + 1, firstTimes.end(), int64_t(step / Alike)),
             last = std::ranges::upper_bound(first, firstTimes.end(), int64_t(step * Alike));
  const double rate = double(TicksPerSecond) * double(last - first) / std::accumulate(first, last, 0.0);
  StreamInfo measured = *info;
  measured.frameRate = av_d2q(std::round(rate * 100) / 100, 30000);
  if (!IsFrameRate(measured.frameRate)) measured.frameRate = Usual;
  Publish(measured);
}

bool LiveStream::TakeAudio(const StreamInfo& announced, SourcePacket& packet) {
  ReadAudioHeader(announced, packet.Data(), scratch);
  if (!info || parameters != announced.parameters || scratch != header) {
    if (!DescribeAudio(announced, packet)) return false;
    parameters = announced.parameters;
    header = scratch;
  }
  CompleteAudioTime(*packet.libav);
  return !pcmDecoder || ReplaceByPcm(packet);
}

// A transport stream stamps only the first of several frames, and libav cannot count on where it has decoded nothing.
void LiveStream::CompleteAudioTime(AVPacket& packet) {
  const int64_t given = std::exchange(lastGivenTime, packet.dts);
  if (nextTime != NoTime && (packet.pts == NoTime || packet.dts == given)) packet.pts = packet.dts = nextTime;
  nextTime = packet.dts + std::min(packet.duration ? packet.duration : frameDuration, TicksPerSecond);
}

bool LiveStream::DescribeAudio(const StreamInfo& announced, const SourcePacket& packet) {
  constexpr int MostChannels = PcmFormat::MostChannels;
  constexpr size_t MostSilentPackets = 32;
  auto decoder = std::make_unique<AudioDecoder>();
  if (!decoder->Open(announced)) return GiveUp(announced);
  const auto sendSilentPackets = [&] {
    for (const SourcePacket& early : silentPackets) {
      decoder->Send(early);
      while (decoder->Receive()) continue;
    }
  };
  sendSilentPackets();
  if (!DecodeOne(*decoder, packet)) {
    if (silentPackets.size() == MostSilentPackets) silentPackets.pop_front();
    silentPackets.push_back(packet.Share());
    return false;
  }
  StreamInfo found = announced;
  found.pcm.channels = uint32_t(std::min(decoder->Frame().ch_layout.nb_channels, MostChannels));
  // The first frame of MPEG audio still has the rate that the decoder was opened with, which is RTP's clock rate.
  found.pcm.sampleRate = uint32_t(decoder->Context().sample_rate);
  if (!found.pcm.IsValid()) return false;
  const std::shared_ptr<AVCodecParameters> described = CopyParameters(*announced.parameters);
  described->sample_rate = decoder->Context().sample_rate;
  found.parameters = described;
  if (found.code == audio::Mp2 || found.code == audio::Mp3) found.code = CodeOfLayer(packet.Data());
  // HE-AAC decodes to twice as many samples, also before the decoder has recognised the profile.
  const bool isAac = announced.parameters->codec_id == AV_CODEC_ID_AAC;
  const bool isPlain = decoder->Context().profile == FF_PROFILE_AAC_LOW &&
                       decoder->Frame().nb_samples <= int(audio::FrameSamples(audio::Aac, found.pcm.sampleRate));
  if (isAac && !isPlain) found.code.reset();
  frameDuration = decoder->Duration();
  decoder->Flush();
  sendSilentPackets();
  silentPackets.clear();
  pcmDecoder = found.code ? nullptr : std::move(decoder);
  // What is decoded here is also converted, and keeps the format that it began with.
  if (found.code || !info || !info->isDecoded) Publish(found.code ? found : AsPcm(found));
  return true;
}

bool LiveStream::ReplaceByPcm(SourcePacket& packet) {
  scratch.clear();
  for (pcmDecoder->Send(packet); pcmDecoder->Receive();) Append(scratch, pcmDecoder->Pcm(info->pcm));
  av_packet_free_side_data(packet.libav.get());
  packet.SetData(scratch);
  return !scratch.empty();
}

} // namespace orva::source
