// These functions check the frames, rectangles and audio blocks that hosts pass. Each logs why it returns false.
#pragma once

#include "core/api/failure.h"
#include "core/audio/pcm.h"
#include "engine/api/frame_view.h"

namespace orva {

inline bool CheckFrameFormat(uint32_t colorSpace, uint32_t width, uint32_t height) {
  if (IsPackedFormat(colorSpace, width, height)) return true;
  if (!FindColorSpace(colorSpace)) return Reject("%08X is no color space of raw frames", colorSpace);
  return Reject("%u x %u is empty, too large or too odd a size for color space %08X", width, height, colorSpace);
}

inline bool RejectCrop(const Rect& crop, uint32_t width, uint32_t height) {
  return Reject("the crop of %u x %u at %u, %u does not fit a frame of %u x %u", crop.width, crop.height, crop.x,
                crop.y, width, height);
}

// `format` may be null.
inline bool CheckFedPcm(PcmBytes pcm, const PcmFormat* format) {
  if (!HasBytes(pcm)) return false;
  return !format || IsPcmFormat(*format) ||
         Reject("%u channels of %u bits at %u Hz are no PCM format", format->channels, format->bitsPerSample,
                format->sampleRate);
}

} // namespace orva
