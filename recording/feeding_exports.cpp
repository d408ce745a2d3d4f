// The host's video and audio. These run for every frame and write nothing to the log.
#include "recording/pool.h"

using namespace orva;

namespace {

uint32_t FeedFrame(uint32_t record, Eye eye, const FedFrame& fed, bool makeKeyFrame = false, double time = 0) {
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) {
    return recorder.SetVideoUncompressionBuffer(eye, fed, makeKeyFrame, time);
  });
}

uint32_t FeedBothEyes(uint32_t record, const FedFrame& fed, uint32_t layout) {
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) {
    return recorder.SetVideoStereoUncompressionBuffer(fed, StereoLayout(layout));
  });
}

uint32_t FeedPcm(uint32_t record, const PcmFormat* format, const uint8_t* buffer, uint32_t length, double time) {
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) {
    return recorder.SetAudioUncompressionBuffer(format, BytesAt(buffer, length), time);
  });
}

uint32_t FeedMixingInput(uint32_t record, uint32_t track, uint32_t input, const PcmFormat* format,
                         const uint8_t* buffer, uint32_t length) {
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) {
    return recorder.SetAudioMixingUncompressionBuffer(track, input, format, BytesAt(buffer, length));
  });
}

} // namespace

// ---- Video

uint32_t ORVA_SET_VIDEO_SHARE_RECORD_UNCOMPRESSION_BUFFER(uint32_t record, uint32_t colorSpace, int32_t width,
                                                          int32_t height, const uint8_t* buffer, uint32_t length,
                                                          double time) {
  return FeedFrame(record, Eye::Left, {colorSpace, width, height, buffer, length}, false, time);
}

uint32_t ORVA_SET_VIDEO_SHARE_RECORD_UNCOMPRESSION_BUFFER_EX(uint32_t record, uint32_t colorSpace, int32_t width,
                                                             int32_t height, const uint8_t* buffer, uint32_t length,
                                                             uint32_t cropX, uint32_t cropY, uint32_t cropWidth,
                                                             uint32_t cropHeight, uint32_t scaleMode,
                                                             uint32_t makeKeyFrame, double time) {
  const Rect crop = {cropX, cropY, cropWidth, cropHeight};
  return FeedFrame(record, Eye::Left, {colorSpace, width, height, buffer, length, crop, ScaleMode(scaleMode)},
                   makeKeyFrame, time);
}

uint32_t ORVA_SET_VIDEO_SHARE_RECORD_COMPRESSION_BUFFER(uint32_t record, const uint8_t* buffer, uint32_t length,
                                                        uint32_t isKeyFrame, double time) {
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) {
    return recorder.SetVideoCompressionBuffer(BytesAt(buffer, length), isKeyFrame, time);
  });
}

// ---- Stereo frames

uint32_t ORVA_SET_VIDEO_3D_SHARE_RECORD_L_UNCOMPRESSION_BUFFER(uint32_t record, uint32_t colorSpace, int32_t width,
                                                               int32_t height, const uint8_t* buffer, uint32_t length) {
  return FeedFrame(record, Eye::Left, {colorSpace, width, height, buffer, length});
}

uint32_t ORVA_SET_VIDEO_3D_SHARE_RECORD_L_UNCOMPRESSION_BUFFER_EX(uint32_t record, uint32_t colorSpace, int32_t width,
                                                                  int32_t height, const uint8_t* buffer,
                                                                  uint32_t length, uint32_t cropX, uint32_t cropY,
                                                                  uint32_t cropWidth, uint32_t cropHeight,
                                                                  uint32_t scaleMode) {
  return FeedFrame(
      record, Eye::Left,
      {colorSpace, width, height, buffer, length, {cropX, cropY, cropWidth, cropHeight}, ScaleMode(scaleMode)});
}

uint32_t ORVA_SET_VIDEO_3D_SHARE_RECORD_R_UNCOMPRESSION_BUFFER(uint32_t record, uint32_t colorSpace, int32_t width,
                                                               int32_t height, const uint8_t* buffer, uint32_t length) {
  return FeedFrame(record, Eye::Right, {colorSpace, width, height, buffer, length});
}

uint32_t ORVA_SET_VIDEO_3D_SHARE_RECORD_R_UNCOMPRESSION_BUFFER_EX(uint32_t record, uint32_t colorSpace, int32_t width,
                                                                  int32_t height, const uint8_t* buffer,
                                                                  uint32_t length, uint32_t cropX, uint32_t cropY,
                                                                  uint32_t cropWidth, uint32_t cropHeight,
                                                                  uint32_t scaleMode) {
  return FeedFrame(
      record, Eye::Right,
      {colorSpace, width, height, buffer, length, {cropX, cropY, cropWidth, cropHeight}, ScaleMode(scaleMode)});
}

uint32_t ORVA_SET_VIDEO_3D_SHARE_RECORD_STEREO_UNCOMPRESSION_BUFFER(uint32_t record, uint32_t colorSpace, int32_t width,
                                                                    int32_t height, const uint8_t* buffer,
                                                                    uint32_t length, uint32_t stereoLayout) {
  return FeedBothEyes(record, {colorSpace, width, height, buffer, length}, stereoLayout);
}

uint32_t ORVA_SET_VIDEO_3D_SHARE_RECORD_STEREO_UNCOMPRESSION_BUFFER_EX(uint32_t record, uint32_t colorSpace,
                                                                       int32_t width, int32_t height,
                                                                       const uint8_t* buffer, uint32_t length,
                                                                       uint32_t cropX, uint32_t cropY,
                                                                       uint32_t cropWidth, uint32_t cropHeight,
                                                                       uint32_t scaleMode, uint32_t stereoLayout) {
  const Rect crop = {cropX, cropY, cropWidth, cropHeight};
  return FeedBothEyes(record, {colorSpace, width, height, buffer, length, crop, ScaleMode(scaleMode)}, stereoLayout);
}

uint32_t ORVA_SET_VIDEO_3D_SHARE_RECORD_UNCOMPRESSION_BUFFER(uint32_t record, uint32_t displayLayout, uint32_t swapEyes,
                                                             uint32_t makeKeyFrame, double time) {
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) {
    return recorder.CommitVideo3DUncompressionBuffer(
        {StereoLayout(displayLayout), swapEyes != 0, makeKeyFrame != 0, time});
  });
}

// ---- Audio

uint32_t ORVA_SET_AUDIO_SHARE_RECORD_UNCOMPRESSION_BUFFER(uint32_t record, const uint8_t* buffer, uint32_t length,
                                                          double time) {
  return FeedPcm(record, nullptr, buffer, length, time);
}

uint32_t ORVA_SET_AUDIO_SHARE_RECORD_UNCOMPRESSION_BUFFER_EX(uint32_t record, uint32_t channels, uint32_t bits,
                                                             uint32_t sampleRate, const uint8_t* buffer,
                                                             uint32_t length, double time) {
  const PcmFormat format = {channels, bits, sampleRate};
  return FeedPcm(record, &format, buffer, length, time);
}

uint32_t ORVA_SET_AUDIO_MX_SHARE_RECORD_MIXING_UNCOMPRESSION_BUFFER(uint32_t record, uint32_t track, uint32_t input,
                                                                    const uint8_t* buffer, uint32_t length) {
  return FeedMixingInput(record, track, input, nullptr, buffer, length);
}

uint32_t ORVA_SET_AUDIO_MX_SHARE_RECORD_MIXING_UNCOMPRESSION_BUFFER_EX(uint32_t record, uint32_t track, uint32_t input,
                                                                       uint32_t channels, uint32_t bits,
                                                                       uint32_t sampleRate, const uint8_t* buffer,
                                                                       uint32_t length) {
  const PcmFormat format = {channels, bits, sampleRate};
  return FeedMixingInput(record, track, input, &format, buffer, length);
}

uint32_t ORVA_SET_AUDIO_MX_SHARE_RECORD_UNCOMPRESSION_BUFFER(uint32_t record, uint32_t track, double time,
                                                             uint32_t keepInSync) {
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) {
    return recorder.MixAudioUncompressionBuffer(track, keepInSync, time);
  });
}

uint32_t ORVA_SET_AUDIO_SHARE_RECORD_COMPRESSION_BUFFER(uint32_t record, const uint8_t* buffer, uint32_t length,
                                                        double time) {
  return ORVA_SET_AUDIO_MX_SHARE_RECORD_COMPRESSION_BUFFER(record, 0, buffer, length, time);
}

uint32_t ORVA_SET_AUDIO_MX_SHARE_RECORD_COMPRESSION_BUFFER(uint32_t record, uint32_t track, const uint8_t* buffer,
                                                           uint32_t length, double time) {
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) {
    return recorder.SetAudioCompressionBuffer(track, BytesAt(buffer, length), time);
  });
}
