// This header says what the engine's encoder settings mean to each video codec of libavcodec.
#pragma once

#include "engine/codecs/codec.h"
#include "engine/codecs/info_frame.h"
#include "engine/libav_frame.h"

namespace orva {

struct VideoSetup {
  AVCodecID codec;
  Vendor vendor;
  bool isSideBySide = false;          // of x264 only
  VideoEncoderSettings settings = {}; // with an even size, a frame rate, and no pointer
  InfoFrame infoFrame = {};
  ColorTags color = {};
  bool isStored = false; // video of a file, which may not state its colors
  bool isFromRgb = false;

  void Take(const VideoEncoderSettings& wanted);
  void TakeRate(const VideoEncoderSettings& wanted); // only what may change in a running encoder
  AVPixelFormat PixelFormat() const;                 // of the frames that the codec takes
  Matrix MatrixOfStream() const;
  bool IsMatrixGiven() const; // then YCbCr frames have it already; else what is encoded has the one of its size
  uint32_t KeyFrameDistance() const;
  bool FindsSceneCuts() const { return settings.sceneCut && vendor == Vendor::Software; }
  // The codec is done with a frame when the call that brought it returns.
  bool CopiesFrames() const { return vendor == Vendor::Software && codec != AV_CODEC_ID_MPEG2VIDEO; }
};

// Makes a frame one that the codec takes.
bool ConvertForCodec(const VideoSetup& setup, FrameScaler& scaler, LibavFrame view, const AVFrame& to);

// Returns whether a frame can be read; if not, the result has the format NONE.
LibavFrame DescribeChecked(const FrameView& frame);

int Quantizer(const VideoSetup& setup); // for the modes without a bit rate

// Returns a context without a codec that has the frame format, the color, the bit rates and the number of threads.
CodecContextPointer DescribeStream(const VideoSetup& setup);

// Returns null, with a log line, when the codec refuses. The encoder counts time in frames and leaves it to its user to
// ask for key frames.
CodecContextPointer OpenVideoEncoder(const VideoSetup& setup);

// Gives an open encoder the bit rate and quality of `setup`, where it can do that without starting again.
bool ChangeRate(AVCodecContext& context, const VideoSetup& setup);

} // namespace orva
