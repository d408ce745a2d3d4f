/*
 * Opens a local media file with libavformat, lets it probe the streams and translates what it
 * found into the engine's codes and units. DescribeFile drives it: OpenInput yields an owning
 * pointer that closes the file on every return, and FirstStream picks one video and one audio
 * stream. An unknown length or frame rate stays 0.
 */
#include "companions/engine/containers/file_description.h"

#include "companions/engine/containers/container.h"
#include "companions/engine/libav_log.h"

extern "C" {
#include <libavformat/avformat.h>
}

#include <memory>
#include <span>

namespace orva {
namespace {

struct CloseInput {
  void operator()(AVFormatContext* input) const { avformat_close_input(&input); }
};
using Input = std::unique_ptr<AVFormatContext, CloseInput>;

Input OpenInput(const std::string& path) {
  AVDictionary* options = nullptr;
  av_dict_set(&options, "protocol_whitelist", "file", 0); // also for what a playlist names
  AVFormatContext* input = nullptr;
  // With the prefix, a colon in the path can't select another protocol. A failed open leaves
  // `input` null, so the caller gets an empty Input.
  avformat_open_input(&input, ("file:" + path).c_str(), nullptr, &options);
  av_dict_free(&options);
  return Input(input);
}

AVStream* FirstStream(const AVFormatContext& input, AVMediaType type) {
  // Cover art is a video stream to libavformat; because it is skipped, a song with a picture is
  // described as sound only.
  for (AVStream* stream : std::span(input.streams, input.nb_streams))
    if (stream->codecpar->codec_type == type && !(stream->disposition & AV_DISPOSITION_ATTACHED_PIC)) return stream;
  return nullptr;
}

} // namespace

std::optional<FileDescription> DescribeFile(const std::string& path) {
  constexpr int DecodedBits = 16;
  const OwnLibavWork work;
  const Input input = OpenInput(path);
  if (!input || avformat_find_stream_info(input.get(), nullptr) < 0) return std::nullopt;
  AVStream* const video = FirstStream(*input, AVMEDIA_TYPE_VIDEO);
  const AVStream* const audio = FirstStream(*input, AVMEDIA_TYPE_AUDIO);
  if (!video && !audio) return std::nullopt;

  FileDescription description;
  // An unknown duration is negative in libavformat and leaves 0; 2500000 becomes 2.5.
  if (input->duration > 0) description.seconds = double(input->duration) / AV_TIME_BASE;
  if (video) {
    const AVCodecParameters& codec = *video->codecpar;
    const AVRational rate = av_guess_frame_rate(input.get(), video, nullptr);
    description.videoFourCc = containers::FindVideoCode(codec.codec_id).value_or(codec.codec_tag);
    description.width = uint32_t(codec.width);
    description.height = uint32_t(codec.height);
    description.frameRate = rate.den ? av_q2d(rate) : 0;
  }
  if (audio) {
    const AVCodecParameters& codec = *audio->codecpar;
    // This is 0 for codecs without a fixed sample size, such as AAC, which then get DecodedBits.
    const int pcmBits = av_get_exact_bits_per_sample(codec.codec_id);
    description.audioFormat = containers::FindAudioCode(codec.codec_id).value_or(audio::Pcm);
    description.channels = uint32_t(codec.ch_layout.nb_channels);
    description.bitsPerSample = uint32_t(pcmBits ? pcmBits : DecodedBits);
    description.sampleRate = uint32_t(codec.sample_rate);
  }
  return description;
}

} // namespace orva
