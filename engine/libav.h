// This header has smart pointers for libav's objects, and the texts of its errors.
#pragma once

#include "platform/memory_use.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/error.h>
#include <libavutil/frame.h>
}

#include <memory>
#include <new>
#include <string>

namespace orva {

struct LibavFree {
  void operator()(AVCodecContext* context) const {
    constexpr int64_t ManyPixels = 1280 * 720;
    const AVCodecDescriptor* const codec = avcodec_descriptor_get(context->codec_id);
    const bool isForImages = codec && codec->props & AV_CODEC_PROP_INTRA_ONLY; // which keeps no frames
    const bool isLarge =
        avcodec_is_open(context) && !isForImages && int64_t(context->width) * context->height >= ManyPixels;
    avcodec_free_context(&context);
    if (isLarge) platform::ReturnFreeMemorySoon(); // Of a codec's frames malloc would keep most.
  }
  void operator()(AVFrame* frame) const { av_frame_free(&frame); }
  void operator()(AVPacket* packet) const { av_packet_free(&packet); }
  void operator()(AVBufferRef* buffer) const { av_buffer_unref(&buffer); }
};
using CodecContextPointer = std::unique_ptr<AVCodecContext, LibavFree>;
using FramePointer = std::unique_ptr<AVFrame, LibavFree>;
using PacketPointer = std::unique_ptr<AVPacket, LibavFree>;
using BufferPointer = std::unique_ptr<AVBufferRef, LibavFree>;

// Takes what libav has just allocated; throws std::bad_alloc as `new` does.
template <class Object>
std::unique_ptr<Object, LibavFree> Own(Object* object) {
  if (!object) throw std::bad_alloc();
  return std::unique_ptr<Object, LibavFree>(object);
}

inline std::string LibavErrorText(int error) {
  char text[AV_ERROR_MAX_STRING_SIZE] = {};
  av_strerror(error, text, sizeof text);
  return text;
}

} // namespace orva
