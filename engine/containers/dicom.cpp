#include "engine/containers/dicom.h"

#include "companions/bytes.h"
#include "engine/api/color_space.h"
#include "engine/libav.h"
#include "engine/libav_log.h"

#include <cmath>
#include <utility>

extern "C" {
#include <libavformat/avformat.h>
}

namespace orva::containers {

using medical::Result;
using medical::VideoFormat;
using Codec = VideoFormat::Codec;

std::optional<VideoFormat> DicomFormatOf(uint32_t codec, uint32_t width, uint32_t height, double frameRate) {
  if (codec != color::H264 && codec != color::H265) return std::nullopt;
  return VideoFormat{codec == color::H264 ? Codec::H264 : Codec::H265, width, height, frameRate};
}

void SetPixelShape(int64_t x, int64_t y, VideoFormat& format) {
  if (x <= 0 || y <= 0) return;
  int width = 1, height = 1;
  av_reduce(&width, &height, x, y, UINT16_MAX);
  format.pixelWidth = uint32_t(std::max(width, 1));
  format.pixelHeight = uint32_t(std::max(height, 1));
}

void SetDepthAndLevel(int pixelFormat, int level, VideoFormat& format) {
  constexpr int H265LevelUnit = 3; // it counts a level's tenths in threes
  const bool isEightBit = pixelFormat == AV_PIX_FMT_YUV420P || pixelFormat == AV_PIX_FMT_YUVJ420P;
  format.bits = isEightBit ? 8 : pixelFormat == AV_PIX_FMT_YUV420P10 ? 10 : 0;
  format.level = uint32_t(std::max(level, 0) / (format.codec == Codec::H265 ? H265LevelUnit : 1));
}

namespace {

void InspectKeyFrame(Bytes frame, VideoFormat& format) {
  const OwnLibavWork work;
  const AVCodecID id = format.codec == Codec::H264 ? AV_CODEC_ID_H264 : AV_CODEC_ID_HEVC;
  const CodecContextPointer context = Own(avcodec_alloc_context3(nullptr));
  const std::unique_ptr<AVCodecParserContext, decltype(&av_parser_close)> parser(av_parser_init(id), av_parser_close);
  if (!parser) throw std::bad_alloc();
  context->codec_id = id;
  parser->flags |= PARSER_FLAG_COMPLETE_FRAMES;
  std::vector<uint8_t> padded(frame.begin(), frame.end());
  padded.resize(frame.size() + AV_INPUT_BUFFER_PADDING_SIZE);
  uint8_t* parsed = nullptr;
  int parsedBytes = 0;
  av_parser_parse2(parser.get(), context.get(), &parsed, &parsedBytes, padded.data(), int(frame.size()), 0, 0, 0);
  SetDepthAndLevel(parser->format, context->level, format);
}

bool WriteText(platform::OutputFile& file, uint64_t position, const std::string& bytes) {
  return file.Write(position, AsBytes(bytes));
}

} // namespace

bool FitsDicom(const Track& track) {
  if (track.kind == Track::Kind::Video) {
    const std::optional<VideoFormat> format = DicomFormatOf(track.codec, track.width, track.height, track.frameRate);
    return format && medical::IsDicomVideo(*format);
  }
  return track.channels <= 2 && (!track.IsPcm() || MakeAacHeader(track.sampleRate, track.channels)[0]);
}

void UsualRate::Add(int64_t dts) {
  constexpr int64_t ShortestPause = TicksPerSecond;
  const int64_t step = dts - last.value_or(dts);
  last = dts;
  if (step <= 0 || step >= ShortestPause) return;
  ++steps;
  ticks += step;
}

void UsualRate::Correct(VideoFormat& format) const {
  constexpr double MostRateError = 0.02;
  if (!steps) return;
  VideoFormat found = format;
  found.frameRate = double(steps) * TicksPerSecond / double(ticks);
  if (std::abs(found.frameRate / format.frameRate - 1) > MostRateError && medical::IsDicomVideo(found)) format = found;
}

bool DicomEnvelope::Open() { return envelope.Open() == Result::Done; }

std::optional<uint64_t> DicomEnvelope::Begin(const Tracks& tracks, platform::OutputFile& file) {
  for (const std::optional<Track>& track : tracks) { // video comes first
    if (track && track->kind == Track::Kind::Video) {
      format = DicomFormatOf(track->codec, track->width, track->height, track->frameRate).value();
      SetPixelShape(int64_t(track->aspectX) * track->height, int64_t(track->aspectY) * track->width, format);
    }
    if (track && track->kind == Track::Kind::Audio) format.audioChannels = track->channels;
  }
  const std::string header = envelope.Header(format, 0, 0);
  const bool isWritten = WriteText(file, 0, header) || file.HasMetFullDisk(); // or will be, at the end
  return isWritten ? std::optional(header.size()) : std::nullopt;
}

bool DicomEnvelope::Admit(const TrackPacket& packet, uint64_t streamBytes) {
  if (streamBytes > medical::VideoEnvelope::MaxStreamBytes) return false;
  if (packet.track >= FirstAudioTrack) return true;
  if (!frames) {
    VideoFormat found = format;
    InspectKeyFrame(packet.data, found);
    if (!medical::IsDicomVideo(found)) return false;
    format = found;
  }
  rate.Add(packet.dts);
  ++frames;
  return true;
}

bool DicomEnvelope::Finish(uint64_t streamBytes, platform::OutputFile& file) {
  rate.Correct(format);
  const std::string header = envelope.Header(format, frames, streamBytes);
  return WriteText(file, header.size() + streamBytes, envelope.Trailer(streamBytes)) && WriteText(file, 0, header);
}

} // namespace orva::containers
