// This header says what the engine's encoder settings mean to each video codec of libavcodec.
#pragma once

#include "engine/codecs/codec.h"
#include "engine/codecs/info_frame.h"
#include "engine/libav_frame.h"

#include <algorithm>
#include <optional>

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
  double pace = 1; // how many frames come in the time of one at the frame rate

  void Take(const VideoEncoderSettings& wanted);
  void TakeRate(const VideoEncoderSettings& wanted); // only what may change in a running encoder
  AVPixelFormat PixelFormat() const;                 // of the frames that the codec takes
  Matrix MatrixOfStream() const;
  bool IsMatrixGiven() const; // then YCbCr frames have it already; else what is encoded has the one of its size
  bool IsForX264() const { return codec == AV_CODEC_ID_H264 && vendor == Vendor::Software; }
  bool CodesFields() const;
  bool FindsSceneCuts() const { return settings.sceneCut && vendor == Vendor::Software; }
  // The codec is done with a frame when the call that brought it returns.
  bool CopiesFrames() const { return vendor == Vendor::Software && codec != AV_CODEC_ID_MPEG2VIDEO; }
};

// Key frames are asked for here, not left to the codec, so that their distance can change while it runs.
class KeyFrames {
 public:
  void Restart() { left = 0; }
  void Change(const VideoSetup& setup) { left = std::min(left, Distance(setup) - 1); }
  bool IsDue(const VideoSetup& setup, int64_t time) const;
  void Count(const VideoSetup& setup, int64_t time, bool isKeyFrame);

 private:
  static uint32_t Distance(const VideoSetup& setup);

  uint32_t left = 0; // frames up to the next one
  int64_t latest = 0;
};

// Cameras give fewer frames in the dark, and a busy machine leaves some out. This follows their times.
class PaceMeter {
 public:
  bool Follow(VideoSetup& setup, int64_t time); // returns whether it has changed the pace of `setup`

 private:
  std::optional<int64_t> latest;
  int64_t passed = 0;
  int steps = 0;
  double latestPace = 1; // as measured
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
