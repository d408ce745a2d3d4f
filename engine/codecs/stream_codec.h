#pragma once

#include "engine/libav.h"
#include "platform/memory_use.h"

namespace orva {

// Closes the codec of a stream. Of what its frames have taken malloc would keep most, so the system gets that back.
struct StreamCodecFree {
  StreamCodecFree(LibavFree = {}) {} // so that a CodecContextPointer can be moved into this one
  void operator()(AVCodecContext* context) const {
    constexpr int64_t ManyPixels = 1280 * 720;
    const bool isLarge = avcodec_is_open(context) && int64_t(context->width) * context->height >= ManyPixels;
    avcodec_free_context(&context);
    if (isLarge) platform::ReturnFreeMemorySoon();
  }
};
using StreamCodecPointer = std::unique_ptr<AVCodecContext, StreamCodecFree>;

} // namespace orva
