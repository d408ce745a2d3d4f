/*
 * Encodes raw frames with libx264 and writes them to an MP4 file in one loop. Input presents each
 * picture as an AVFrame, and packets go to the file as soon as the encoder yields them. One frame
 * and one packet are reused throughout. Negative answers given to Check become exceptions, and
 * owning pointers then free the encoder and the file's context.
 */
#include "bench/recording/direct_recorder.h"

#include "engine/libav.h"
#include "include/orva/media.h"

extern "C" {
#include <libavformat/avformat.h>
#include <libavutil/imgutils.h>
#include <libswscale/swscale.h>
}

#include <stdexcept>

namespace orva::bench {
namespace {

void Check(int answer) {
  if (answer < 0) throw std::runtime_error("libav: " + LibavErrorText(answer));
}

CodecContextPointer OpenEncoder(AVPixelFormat format, bool hasSeveralThreads) {
  CodecContextPointer encoder = Own(avcodec_alloc_context3(avcodec_find_encoder_by_name("libx264")));
  encoder->width = Width, encoder->height = Height, encoder->pix_fmt = format;
  encoder->framerate = {FrameRate, 1}, encoder->time_base = {1, FrameRate};
  // With a buffer of BitRate bits and an equal top rate, the rate control may even out sizes over
  // one second.
  encoder->bit_rate = encoder->rc_max_rate = encoder->rc_buffer_size = BitRate;
  encoder->gop_size = KeyFrameDistance, encoder->max_b_frames = 0;
  // Zero lets the encoder choose the number of threads. Slice threads share out a single frame, so
  // they add no delay of whole frames.
  encoder->thread_count = hasSeveralThreads ? 0 : 1, encoder->thread_type = FF_THREAD_SLICE;
  AVDictionary* options = nullptr;
  av_log_set_level(AV_LOG_ERROR);
  // A space parts key from value and a comma parts the pairs, so the x264-params value can keep
  // its own = and : signs.
  av_dict_parse_string(&options,
                       "preset ultrafast,tune zerolatency,profile baseline,sc_threshold 0,"
                       "x264-params force-cfr=1:stitchable=1",
                       " ", ",", 0);
  const int answer = avcodec_open2(encoder.get(), nullptr, &options);
  // Freed before the check, which may throw.
  av_dict_free(&options);
  Check(answer);
  return encoder;
}

// Gives frames as the encoder takes them: without a copy where it can read the host's own layout.
class Input {
 public:
  explicit Input(uint32_t colorSpace) : colorSpace(colorSpace) {
    // Size and format must be set before av_frame_get_buffer, which works out the planes from
    // them.
    frame->width = Width, frame->height = Height, frame->format = Format();
    Check(av_frame_get_buffer(frame.get(), 0));
  }
  AVPixelFormat Format() const { return colorSpace == ORVA_COLOR_NV12 ? AV_PIX_FMT_NV12 : AV_PIX_FMT_YUV420P; }

  AVFrame* Prepare(const uint8_t* bytes, int number) {
    frame->pts = number;
    if (colorSpace == ORVA_COLOR_YUY2) {
      const uint8_t* planes[4] = {bytes};
      const int steps[4] = {Width * 2};
      sws_scale(scaler.get(), planes, steps, 0, Height, frame->data, frame->linesize);
    } else {
      av_image_fill_arrays(frame->data, frame->linesize, bytes, Format(), Width, Height, 1);
      // YV12 stores Cr before Cb. Swapping the two pointers gives the encoder its order without
      // moving a pixel, and both planes have the same step.
      if (colorSpace == ORVA_COLOR_YV12) std::swap(frame->data[1], frame->data[2]);
    }
    return frame.get();
  }

 private:
  const uint32_t colorSpace;
  const FramePointer frame = Own(av_frame_alloc());
  const std::unique_ptr<SwsContext, void (*)(SwsContext*)> scaler{
      sws_getContext(Width, Height, AV_PIX_FMT_YUYV422, Width, Height, AV_PIX_FMT_YUV420P, SWS_BILINEAR, nullptr,
                     nullptr, nullptr),
      sws_freeContext};
};

} // namespace

void RecordDirectly(const SourceClip& sourceClip, const std::string& path) {
  Input input(sourceClip.colorSpace);
  const CodecContextPointer encoder = OpenEncoder(input.Format(), sourceClip.hasSeveralThreads);
  AVFormatContext* file = nullptr;
  Check(avformat_alloc_output_context2(&file, nullptr, "mp4", path.c_str()));
  const std::unique_ptr<AVFormatContext, void (*)(AVFormatContext*)> owned(file, avformat_free_context);
  AVStream* stream = avformat_new_stream(file, nullptr);
  Check(avcodec_parameters_from_context(stream->codecpar, encoder.get()));
  stream->time_base = encoder->time_base;
  Check(avio_open(&file->pb, path.c_str(), AVIO_FLAG_WRITE));
  Check(avformat_write_header(file, nullptr));

  const PacketPointer packet = Own(av_packet_alloc());
  // The extra turn sends a null frame, which makes the encoder give out what it still holds.
  for (int number = 0; number <= sourceClip.length; ++number) {
    Check(avcodec_send_frame(encoder.get(),
                             number < sourceClip.length ? input.Prepare(sourceClip[number].data(), number) : nullptr));
    while (avcodec_receive_packet(encoder.get(), packet.get()) >= 0) {
      // Writing the header may change the stream's time base. Were it 1/15360, frame 1 would go
      // from 1 to 256.
      av_packet_rescale_ts(packet.get(), encoder->time_base, stream->time_base);
      Check(av_write_frame(file, packet.get()));
    }
  }
  Check(av_write_trailer(file));
  Check(avio_closep(&file->pb));
}

} // namespace orva::bench
