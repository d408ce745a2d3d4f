// Encoders, decoders and the deinterlacer work synchronously on the caller's thread. The "decoder" of a raw color space
// is a display, that of PCM an audio output.
#pragma once

#include "engine/api/handles.h"

namespace orva {

struct FrameView;
struct Packet;
struct PictureTags;

struct DecoderRecord { // also of displays and audio outputs
  WindowHandle window = 0;
  uint32_t keepAspect = 0;
  uint32_t displayMode = 0;
};

struct EncoderRecord {};

struct DeinterlacerRecord {
  bool isTurned = false; // the frames were turned by a quarter, so the rows of their fields are columns: YV12 and P010
};

EngineHandle LUMSDK_CREATE(const char* name, uint32_t index, const DecoderRecord& record);
EngineHandle LUMSDK_CREATE(const char* name, uint32_t index, const EncoderRecord& record);
EngineHandle LUMSDK_CREATE(const char* name, uint32_t index, const DeinterlacerRecord& record);

namespace rate {
inline constexpr uint32_t Quality = 0;       // even quality, whatever bits it takes
inline constexpr uint32_t Constant = 1;      // the bit rate, never more
inline constexpr uint32_t Average = 2;       // the bit rate in the long run, twice as much at peaks
inline constexpr uint32_t Quantizer = 3;     // one quantizer, which follows from the quality
inline constexpr uint32_t CappedQuality = 4; // even quality as far as the bit rate allows
} // namespace rate

struct VideoEncoderSettings {
  uint32_t colorSpace = 0, width = 0, height = 0; // width 0: change of a running encoder, only the four marked * count
  double frameRate = 0;
  // These three are for H.264 only. The profile is 0 for baseline, 1 for main, and from 2 on high; the level is times
  // ten; the entropy coder is 1 for CABAC. They are raised to what the other settings need.
  uint32_t profile = 0, level = 0, entropy = 0;
  uint32_t mode = 0;    // * rate::...
  uint32_t bitRate = 0; // * bits per second
  uint32_t quality = 0; // * 0..10000
  uint32_t gop = 0;     // * frames from key frame to key frame; 0 = two seconds
  uint32_t interleaved = 0, bFrames = 0, slices = 0, layers = 0, sceneCut = 0;
  // Where a value is 0 the encoder chooses. `qp` has the lowest and the highest quantizer, `vbv` the buffer in bits and
  // the peak bits per second. Only H.264 VC in software has `layers`.
  uint32_t qp[2] = {}, vbv[2] = {};
  uint32_t cbr = 0;                  // 1: a constant bit rate is held with filler too
  uint32_t aspectX = 0, aspectY = 0; // shape of the whole frame; 0 = square pixels
  uint32_t profileCode = 0;          // speed preset, see the encoder wrapper; bit 31 = several threads
  uint32_t gpu = 0;
  const uint32_t* colorMetadata = nullptr; // null or 32 bytes: the Dynamic Range and Mastering InfoFrame of CTA-861
  const PictureTags* picture = nullptr;    // null, or in place of that: the colors and the light of stored video
  uint32_t mostSliceBytes = 0;             // of x264; 0 = any
};

bool LUMSDK_SET_FORMAT(EngineHandle handle, uint32_t channels, uint32_t bitsPerSample, uint32_t sampleRate,
                       uint32_t bitRate); // audio encoder
bool LUMSDK_SET_FORMAT_EX(EngineHandle handle, const VideoEncoderSettings& settings);
bool LUMSDK_CODEC_ENCODE_EX(EngineHandle handle, const FrameView& frame, uint32_t makeKeyFrame, uint64_t time,
                            Packet* out);
// Hands out what the encoder still holds, one packet a call, and fails when it is empty. The encoder then starts again.
bool LUMSDK_CODEC_DRAIN(EngineHandle handle, Packet* out);
// A call takes at most one codec frame of PCM. Packet n has the time of frame n; the writers take the priming off.
bool LUMSDK_CODEC_ENCODE(EngineHandle handle, const uint8_t* pcm, uint32_t length, uint64_t time, Packet* out);
bool LUMSDK_CODEC_GET_FRAME_SIZE(EngineHandle handle, uint32_t* samplesPerChannel);
// This feeds displays, audio outputs and virtual cameras. `value` is width << 16 | height of a raw frame, or 1 for
// the size that was set.
bool LUMSDK_CODEC_DECODE(EngineHandle handle, const uint8_t* data, uint32_t length, uint32_t value);
// This feeds the decoders of compressed media. `out` holds `capacity` bytes. *outLength is 0 while there is no frame,
// and `out` is then untouched.
bool LUMSDK_CODEC_DECODE_EX(EngineHandle handle, const uint8_t* data, uint32_t length, uint8_t* out, uint32_t capacity,
                            uint32_t* outLength);
bool LUMSDK_CODEC_CODES_FIELDS(EngineHandle handle); // what the settings ask for, if the encoder can
bool LUMSDK_CODEC_GET_LAYER_ID(const uint8_t* buffer, uint32_t size, uint32_t* layer);

// A graphics card can be asked for these codecs.
namespace hardware {
inline constexpr uint32_t IntelH264 = 0, CudaH264 = 1, NvEncH264 = 2, NvEncH265 = 3, AmdH264 = 4, AmdH265 = 5;
inline constexpr uint32_t NvidiaAv1 = 11, AmdAv1 = 12;
} // namespace hardware
bool LUMSDK_CODEC_IS_HARDWARE_ACCELERATION_SUPPORT(uint32_t card, uint32_t codec);

bool LUMSDK_DI_DEINTERLACE_METHOD(EngineHandle handle, uint32_t method);
bool LUMSDK_DI_DEINTERLACE(EngineHandle handle, uint8_t* frame, uint32_t length); // in place, same size

} // namespace orva
