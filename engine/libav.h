// This header has smart pointers for libav's objects, and the texts of its errors.
#pragma once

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
  void operator()(AVCodecContext* context) const { avcodec_free_context(&context); }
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
