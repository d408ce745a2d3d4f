#include "engine/network/stream_muxer.h"

#include "companions/log.h"
#include "engine/extradata.h"

#include <algorithm>

extern "C" {
#include <libavformat/avformat.h>
#include <libavutil/opt.h>
}

namespace orva::network {
namespace {

constexpr AVRational TickUnit = {1, TicksPerSecond};
constexpr int IoBufferBytes = 32 << 10;
constexpr int NominalAudioBitRate = 64000; // a channel; headers want one before any audio is known

void Describe(const Track& track, AVStream& stream) {
  AVCodecParameters& codec = *stream.codecpar;
  codec.codec_id = track.codec->id;
  codec.codec_type = track.isVideo ? AVMEDIA_TYPE_VIDEO : AVMEDIA_TYPE_AUDIO;
  if (track.isVideo) {
    codec.width = int(track.width);
    codec.height = int(track.height);
    codec.bit_rate = track.bitRate;
    stream.avg_frame_rate = av_d2q(track.frameRate, 65535);
    return SetExtradata(codec, track.parameterSets);
  }
  codec.sample_rate = int(track.sampleRate);
  av_channel_layout_default(&codec.ch_layout, int(track.channels));
  codec.bit_rate = int64_t(NominalAudioBitRate) * track.channels;
  codec.frame_size = int(track.SamplesIn(0));
  if (track.Is(AV_CODEC_ID_AAC)) SetExtradata(codec, MakeAacHeader(track.sampleRate, track.channels));
}

} // namespace

std::unique_ptr<StreamMuxer> StreamMuxer::Open(const MuxerSetup& setup, std::span<const Track> tracks, Output output) {
  std::unique_ptr<StreamMuxer> muxer(new StreamMuxer(std::move(output)));
  const int error = muxer->Begin(setup, tracks);
  if (error >= 0) return muxer;
  CompanionLog("[NETWORK] the %s muxer refuses the formats: %s", setup.name, LibavErrorText(error).c_str());
  return nullptr;
}

int StreamMuxer::Begin(const MuxerSetup& setup, std::span<const Track> tracks) {
  if (const int error = avformat_alloc_output_context2(&context, nullptr, setup.name, nullptr); error < 0) return error;
  const auto write = [](void* self, auto* bytes, int size) { // const only in newer versions of libavformat
    try {
      if (const Output& output = static_cast<StreamMuxer*>(self)->output) output(AsText({bytes, size_t(size)}));
      return size;
    } catch (const std::bad_alloc&) {
      return AVERROR(ENOMEM);
    }
  };
  auto* buffer = static_cast<uint8_t*>(av_malloc(IoBufferBytes));
  if (buffer) io = avio_alloc_context(buffer, IoBufferBytes, /*write_flag=*/1, this, nullptr, write, nullptr);
  if (!io) return av_free(buffer), AVERROR(ENOMEM);
  io->max_packet_size = setup.packetBytes;
  context->pb = io;
  context->flush_packets = 1;
  context->avoid_negative_ts = 0;
  for (size_t index = 0; index < tracks.size(); ++index) {
    AVStream* stream = avformat_new_stream(context, nullptr);
    if (!stream) return AVERROR(ENOMEM);
    Describe(tracks[index], *stream);
    if (index < setup.ids.size()) stream->id = setup.ids[index];
  }
  nextTimes.resize(tracks.size());
  needsOneOrder = setup.needsOneOrder;
  if (const int error = av_set_options_string(context, setup.options.c_str(), "=", ":"); error < 0) return error;
  if (const int error = avformat_write_header(context, nullptr); error < 0) return error;
  hasHeader = true;
  avio_flush(io);
  return 0;
}

StreamMuxer::~StreamMuxer() {
  output = nullptr;
  if (hasHeader) av_write_trailer(context); // some muxers free their buffers nowhere else
  avformat_free_context(context);
  if (io) av_freep(&io->buffer);
  avio_context_free(&io);
}

bool StreamMuxer::Write(const StreamPacket& packet) {
  const AVStream& stream = *context->streams[packet.track];
  const auto inUnits = [&](int64_t time) { return av_rescale_q(time, TickUnit, stream.time_base); };
  // Muxers read a few bytes beyond the end while they look for start codes.
  padded.assign(packet.data.begin(), packet.data.end());
  padded.resize(padded.size() + AV_INPUT_BUFFER_PADDING_SIZE);
  int64_t& nextTime = nextTimes[needsOneOrder ? 0 : packet.track];
  avPacket->stream_index = stream.index;
  avPacket->data = padded.data();
  avPacket->size = int(packet.data.size());
  avPacket->flags = packet.isStartPoint || stream.codecpar->codec_type == AVMEDIA_TYPE_AUDIO ? AV_PKT_FLAG_KEY : 0;
  avPacket->dts = std::max(inUnits(packet.dts), nextTime);
  avPacket->pts = std::max(inUnits(packet.pts), avPacket->dts);
  nextTime = avPacket->dts + 1;
  const int error = av_write_frame(context, avPacket.get());
  av_write_frame(context, nullptr); // transport streams would gather small packets of audio
  av_packet_unref(avPacket.get());
  if (error < 0)
    CompanionLog("[NETWORK] the %s muxer refuses a packet: %s", context->oformat->name, LibavErrorText(error).c_str());
  return error >= 0;
}

void StreamMuxer::SetOption(const char* key, const char* value) { av_opt_set(context->priv_data, key, value, 0); }

} // namespace orva::network
