// This header says what the engine's encoder settings mean to each video codec of libavcodec.
#pragma once

#include "companions/engine/codecs/codec.h"

#include <array>

namespace orva {

struct VideoSetup {
  AVCodecID codec;
  Vendor vendor;
  bool isSideBySide = false;              // of x264 only
  VideoEncoderSettings settings = {};     // with an even size, a frame rate, and no pointer
  std::array<uint8_t, 32> infoFrame = {}; // the color metadata; zeros for none
  bool isFromRgb = false;

  void Take(const VideoEncoderSettings& wanted);
  AVPixelFormat PixelFormat() const; // of the frames that the codec takes
  uint32_t KeyFrameDistance() const;
  bool FindsSceneCuts() const { return settings.sceneCut && vendor == Vendor::Software; }
  // The codec is done with a frame when the call that brought it returns.
  bool CopiesFrames() const { return vendor == Vendor::Software && codec != AV_CODEC_ID_MPEG2VIDEO; }
};

// Returns null, with a log line, when the codec refuses. The encoder counts time in frames and leaves it to its user to
// ask for key frames.
CodecContextPointer OpenVideoEncoder(const VideoSetup& setup);

// Gives an open encoder the bit rate and quality of `setup`, where it can do that without starting again.
bool ChangeRate(AVCodecContext& context, const VideoSetup& setup);

} // namespace orva
