// The media engine: named components (capture, encoder, decoder, file renderer, deinterlacer) behind flat calls.
//
// Rules for every call:
// - A handle is a small number >= 0. With NoComponent (-1) or a destroyed handle a call returns 0 and writes nothing.
// - Calls return exactly 1 for success and 0 for failure.
// - Calls may come from any thread, also from inside a callback of the same component. Stop and destroy never wait
//   without limit for a running callback and never join their own thread; after destroy nothing is called back.
// - The callbacks of one output come strictly in order, never two at once.
// - Packets have one form everywhere: H.264 and H.265 in Annex B with the parameter sets before every key frame, AV1
//   with its sequence header on key frames, audio code 1 raw AAC, code 2 AAC with ADTS.
// - Times are seconds (double) in callbacks, 100 ns ticks everywhere else.
#pragma once

#include "companions/engine/color_space.h"

#include <memory>
#include <string>

namespace orva {

using EngineHandle = int32_t;
inline constexpr EngineHandle NoComponent = -1;
using WindowHandle = uintptr_t;

// flags: bit 0 = key frame for compressed video, free otherwise. The result says whether the engine shows or plays the
// packet (capture) and is ignored elsewhere. The buffer may be written and stays intact until the next call returns.
using SampleCallback = int (*)(double time, uint8_t* data, uint32_t length, uint32_t flags, void* context);
using SnapshotDone = int (*)(const char* fileName, uint8_t* data, uint32_t length, void* context1, void* context2);

// Audio formats of encoders, file renderers and recording settings.
namespace audio {
inline constexpr uint32_t Pcm = 0, Aac = 1, AacAdts = 2, Mp2 = 4, Mp3 = 5, Opus = 6, Ac3 = 7;
inline constexpr uint32_t G711ALaw = 10, G711ULaw = 11, G722 = 12, G726 = 14;
// Samples a channel in one block of the compressed formats that files hold.
constexpr uint32_t FrameSamples(uint32_t format, uint32_t sampleRate) {
  if (format == Aac || format == AacAdts) return 1024;
  return format == Mp3 && sampleRate < 32000 ? 576 : 1152;
}
} // namespace audio

// ---- Create: one record for each kind of component

// One output of a capture component.
struct CapturePin {
  WindowHandle window = 0;
  SampleCallback callback = nullptr;
  uint32_t keepAspect = 0;
  uint32_t engineFlag = 0;
  uint32_t displayMode = 0;
  void* context = nullptr;
};

struct CaptureRecord { // kind 0
  CapturePin pins[6];
};

struct RendererRecord {              // kind 3, file renderer
  int32_t flag = 0;                  // 0 or -1
  SampleCallback callback = nullptr; // receives the muxed bytes in order
  void* context = nullptr;
  const char* playlistDirectory = nullptr; // the two strings of the global configuration for playlists
  const char* playlistName = nullptr;
  uint32_t failSafe = 0;
  bool isLaterSegment = false; // its audio goes on from another file: none of it is an encoder's priming
};

struct DecoderRecord { // kind 6, decoder, display or audio renderer
  WindowHandle window = 0;
  uint32_t keepAspect = 0;
  uint32_t engineFlag = 0;
  uint32_t displayMode = 0;
};

struct EncoderRecord { // kind 7; the callback is for encoders that deliver later: all here return their packets in the
                       // call
  SampleCallback callback = nullptr;
  void* context = nullptr;
};

struct DeinterlacerRecord {}; // kind 16

// The name chooses the component, the index the instance: unique within a class, so callers try 0..63. A name that
// can't be opened is refused at once and cheaply.
EngineHandle LUMSDK_CREATE(const char* name, uint32_t index, const CaptureRecord& record);
EngineHandle LUMSDK_CREATE(const char* name, uint32_t index, const RendererRecord& record);
EngineHandle LUMSDK_CREATE(const char* name, uint32_t index, const DecoderRecord& record);
EngineHandle LUMSDK_CREATE(const char* name, uint32_t index, const EncoderRecord& record);
EngineHandle LUMSDK_CREATE(const char* name, uint32_t index, const DeinterlacerRecord& record);

// ---- Run, formats, inputs

int LUMSDK_RUN(EngineHandle handle);
int LUMSDK_STOP(EngineHandle handle);
// A file renderer finishes its file before it returns, and returns 0 when it could not be written to its end.
int LUMSDK_DESTROY(EngineHandle handle);

int LUMSDK_SET_FORMAT(EngineHandle handle, uint32_t colorSpace, uint32_t width, uint32_t height, uint32_t bitsPerPixel,
                      double frameRate);
int LUMSDK_SET_FORMAT(EngineHandle handle, uint32_t channels, uint32_t bitsPerSample, uint32_t sampleRate);
int LUMSDK_SET_FORMAT(EngineHandle handle, uint32_t channels, uint32_t bitsPerSample, uint32_t sampleRate,
                      uint32_t bitRate, uint32_t extraValue); // audio encoder
int LUMSDK_GET_FORMAT(EngineHandle handle, uint32_t* colorSpace, uint32_t* width, uint32_t* height,
                      uint32_t* bitsPerPixel, double* frameRate);
int LUMSDK_GET_FORMAT(EngineHandle handle, uint32_t* channels, uint32_t* bitsPerSample, uint32_t* sampleRate);
int LUMSDK_GET_NUMBER_OF_OUTPUT_FORMATS(EngineHandle handle, uint32_t* count);
int LUMSDK_GET_OUTPUT_FORMAT(EngineHandle handle, uint32_t index, uint32_t* colorSpace, uint32_t* width,
                             uint32_t* height, double* frameRate);
int LUMSDK_GET_OUTPUT_FORMAT(EngineHandle handle, uint32_t index, uint32_t* channels, uint32_t* bitsPerSample,
                             uint32_t* sampleRate);

int LUMSDK_GET_STANDARD(EngineHandle handle, uint32_t* mask);
int LUMSDK_SET_STANDARD(EngineHandle handle, uint32_t mask);
int LUMSDK_AUTO_STANDARD_DETECTION(EngineHandle handle, uint32_t* mask);
int LUMSDK_GET_SIGNAL_LOCK(EngineHandle handle, uint32_t* locked); // bit 0
int LUMSDK_GET_LOCK(EngineHandle handle, uint32_t* locked);
int LUMSDK_GET_INPUT(EngineHandle handle, uint32_t* input);
int LUMSDK_SET_INPUT(EngineHandle handle, uint32_t input);

// ---- Display, video and audio settings; `stream` is 0 for everything that has one frame

int LUMSDK_SET_REGION_DISPLAY(EngineHandle handle, uint32_t x, uint32_t y, uint32_t width, uint32_t height,
                              uint32_t stream);
int LUMSDK_GET_REGION_DISPLAY(EngineHandle handle, uint32_t* x, uint32_t* y, uint32_t* width, uint32_t* height,
                              uint32_t stream);
int LUMSDK_SET_MIRROR(EngineHandle handle, uint32_t horizontal, uint32_t vertical, uint32_t stream);
int LUMSDK_GET_MIRROR(EngineHandle handle, uint32_t* horizontal, uint32_t* vertical, uint32_t stream);
int LUMSDK_SET_ASPECT_RATIO(EngineHandle handle, uint32_t value, uint32_t stream);
int LUMSDK_GET_ASPECT_RATIO(EngineHandle handle, uint32_t* value, uint32_t stream);
int LUMSDK_OTHER_REFRESH_DISPLAY_WINDOW(EngineHandle handle, uint32_t stream);
int LUMSDK_SET_VOLUME(EngineHandle handle, uint32_t level, uint32_t stream); // 0 silent, else 75..100
int LUMSDK_SET_AUDIO_SOUND_RENDERER(EngineHandle handle, uint32_t number, uint32_t stream);
int LUMSDK_GET_VIDEOPROCAMP_PROPERTY(EngineHandle handle, uint32_t property, uint32_t* value, uint32_t stream = 0);
int LUMSDK_SET_VIDEOPROCAMP_PROPERTY(EngineHandle handle, uint32_t property, uint32_t value, uint32_t stream = 0);
int LUMSDK_GET_VIDEOPROCAMP_DISPLAY_PROPERTY(EngineHandle handle, uint32_t property, uint32_t* value,
                                             uint32_t stream = 0);
int LUMSDK_SET_VIDEOPROCAMP_DISPLAY_PROPERTY(EngineHandle handle, uint32_t property, uint32_t value,
                                             uint32_t stream = 0);
int LUMSDK_GET_VIDEOPROCAMP_PROPERTY_RANGE(EngineHandle handle, uint32_t property, uint32_t* low, uint32_t* high,
                                           uint32_t* standard, uint32_t stream = 0);
int LUMSDK_GET_CAMERACONTROL_PROPERTY_RANGE(EngineHandle handle, uint32_t property, uint32_t* low, uint32_t* high,
                                            uint32_t* standard, uint32_t stream = 0);
int LUMSDK_GET_CAMERACONTROL_PROPERTY(EngineHandle handle, uint32_t property, uint32_t* value, uint32_t* flag,
                                      uint32_t stream = 0);
int LUMSDK_SET_CAMERACONTROL_PROPERTY(EngineHandle handle, uint32_t property, uint32_t value, uint32_t flag,
                                      uint32_t stream = 0);
int LUMSDK_GET_VIDEOCOMPRESSION_PROPERTY(EngineHandle handle, uint32_t property, uint32_t* value);
int LUMSDK_SET_VIDEOCOMPRESSION_PROPERTY(EngineHandle handle, uint32_t property, uint32_t value);
int LUMSDK_GET_CUSTOM_PROPERTY(EngineHandle handle, uint32_t id, uint32_t* value);
int LUMSDK_SET_CUSTOM_PROPERTY(EngineHandle handle, uint32_t id, uint32_t value);
int LUMSDK_GET_CUSTOM_PROPERTY_EX(EngineHandle handle, uint32_t id, void* buffer, uint32_t bytes);
int LUMSDK_SET_CUSTOM_PROPERTY_EX(EngineHandle handle, uint32_t id, const void* buffer, uint32_t bytes);
int LUMSDK_GET_CUSTOM_PROPERTY_PAGE(EngineHandle handle, void* pointer, uintptr_t argument);

int LUMSDK_DI_DEINTERLACE_METHOD(EngineHandle handle, uint32_t method);
int LUMSDK_DI_DEINTERLACE(EngineHandle handle, uint8_t* frame, uint32_t length); // in place, same size

// ---- Codecs

struct RawFrame {
  const uint8_t* data = nullptr;
  uint32_t colorSpace = 0, width = 0, height = 0;
  int32_t stride = 0;                                           // bytes of the first plane; 0 = tightly packed
  uint32_t cropX = 0, cropY = 0, cropWidth = 0, cropHeight = 0; // all 0 = the whole frame
  bool isFromRgb = false; // a YCbCr frame that the library made from RGB: its matrix is known, and the stream says so
};

// Valid until the next call on the same encoder or its destroy. Length 0: nothing came out for this input.
struct Packet {
  uint8_t* data = nullptr;
  uint32_t length = 0;
  uint32_t keyFrame = 0;
  uint64_t presentationTime = 0;
  uint64_t decodeTime = 0;
};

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
  // H.264 only: 0 baseline, 1 main, from 2 on high; level times ten; 1 CABAC. Raised to what the other settings need.
  uint32_t profile = 0, level = 0, entropy = 0;
  uint32_t mode = 0;    // * rate::...
  uint32_t bitRate = 0; // * bits per second
  uint32_t quality = 0; // * 0..10000
  uint32_t gop = 0;     // * frames from key frame to key frame; 0 = two seconds
  uint32_t interleaved = 0, bFrames = 0, slices = 0, layers = 0, sceneCut = 0;
  // Where 0 the encoder chooses. qp: lowest and highest quantizer. vbv: buffer in bits, peak bits per second. No codec
  // here has a use for rateControl and layers.
  uint32_t rateControl[2] = {}, qp[2] = {}, vbv[2] = {};
  uint32_t cbr = 0;                  // 1: a constant bit rate is held with filler too
  uint32_t aspectX = 0, aspectY = 0; // shape of the whole frame; 0 = square pixels
  uint32_t profileCode = 0;          // speed preset, see the encoder wrapper; bit 31 = several threads
  uint32_t gpu = 0;
  const uint32_t* colorMetadata = nullptr; // null or 32 bytes: the Dynamic Range and Mastering InfoFrame of CTA-861
  uint32_t extraValue = 0;
};

int LUMSDK_SET_FORMAT_EX(EngineHandle handle, const VideoEncoderSettings& settings);
int LUMSDK_CODEC_ENCODE_EX(EngineHandle handle, const RawFrame& frame, uint32_t makeKeyFrame, uint64_t time,
                           Packet* out);
// Hands out what the encoder still holds, one packet a call; 0 when it is empty. The encoder then starts again.
int LUMSDK_CODEC_DRAIN(EngineHandle handle, Packet* out);
// At most one codec frame of PCM a call. Packet n has the time of frame n; the writers take the priming off.
int LUMSDK_CODEC_ENCODE(EngineHandle handle, const uint8_t* pcm, uint32_t length, uint64_t time, Packet* out);
int LUMSDK_CODEC_GET_FRAME_SIZE(EngineHandle handle, uint32_t* samplesPerChannel);
// Display and audio renderers: value = width << 16 | height of a raw frame, or 1 for the size that was set.
int LUMSDK_CODEC_DECODE(EngineHandle handle, const uint8_t* data, uint32_t length, uint32_t value);
// Compressed decoders: `out` holds `capacity` bytes; *outLength is 0 while there is no frame, `out` then untouched.
int LUMSDK_CODEC_DECODE_EX(EngineHandle handle, const uint8_t* data, uint32_t length, uint32_t keyFrame, uint8_t* out,
                           uint32_t capacity, uint32_t* outLength);
int LUMSDK_CODEC_SET_EXTRA_PARAMS(EngineHandle handle, uint32_t first, uint32_t second);
int LUMSDK_CODEC_GET_LAYER_ID(const uint8_t* buffer, uint32_t size, uint32_t* layer);
int LUMSDK_CODEC_IS_HARDWARE_ACCELERATION_SUPPORT(uint32_t card, uint32_t kind, uint32_t value);

// ---- File renderer: takes buffers straight after the stream formats, there is no run

// The whole file is encrypted, see containers/file_cipher.h. A playlist refuses a key.
int LUMSDK_FILE_SET_ENCRYPT_KEY(EngineHandle handle, const char* key);
int LUMSDK_FILE_SET_VIDEO_STREAM_FORMAT_EX(EngineHandle handle, uint32_t stream, uint32_t fourCc, uint32_t width,
                                           uint32_t height, uint32_t bitsPerPixel, double frameRate, uint32_t flags,
                                           uint32_t streamValue);
int LUMSDK_FILE_SET_AUDIO_STREAM_FORMAT_EX(EngineHandle handle, uint32_t stream, uint32_t audioFormat,
                                           uint32_t channels, uint32_t bitsPerSample, uint32_t sampleRate);
// For time shift: from now on the file is written so that it can be read while it grows. `object` represents it.
int LUMSDK_FILE_GET_PHYSICAL_OBJECT(EngineHandle handle, void** object);
std::string FindGrowingFile(void* physicalObject); // its path; empty for anything else, and once it is finished
// A fail-safe file can be read at every moment and is forced onto the disk each time `first` has passed.
int LUMSDK_FILE_SET_FAILSAFE_DURATION(EngineHandle handle, uint64_t first, uint64_t second);
// delay: start offset of the whole stream, only with its first packet of a file; below 0 in two's complement.
int LUMSDK_FILE_SET_VIDEO_STREAM_BUFFER_EX(EngineHandle handle, uint32_t stream, const uint8_t* data, uint32_t length,
                                           uint32_t keyFrame, uint64_t delay, uint64_t presentationTime,
                                           uint64_t decodeTime);
int LUMSDK_FILE_SET_AUDIO_STREAM_BUFFER_EX(EngineHandle handle, uint32_t stream, const uint8_t* data, uint32_t length,
                                           uint64_t delay, uint64_t time);
int LUMSDK_FILE_SET_METADATA(EngineHandle handle, const uint8_t* data, uint32_t length, uint64_t time, uint32_t type);
struct MetadataHeader { // texts or null: title, artist, genre, year, comment, name of a JPEG or PNG file as thumbnail
  uintptr_t values[6] = {};
};
int LUMSDK_FILE_SET_METADATA_HEADER(EngineHandle handle, const MetadataHeader& header);   // texts in UTF-8
int LUMSDK_FILE_SET_METADATA_HEADER_W(EngineHandle handle, const MetadataHeader& header); // texts in UTF-16

// ---- Snapshots: synchronous; the file type follows from the name

struct SnapshotRequest {
  const char* fileName = nullptr; // null or empty: only to the buffer
  const uint8_t* frame = nullptr; // tightly packed
  uint32_t colorSpace = 0, width = 0, height = 0, bitsPerPixel = 0;
  uint32_t cropX = 0, cropY = 0, cropWidth = 0, cropHeight = 0; // all 0 = the whole frame; else inside it
  uint32_t outputWidth = 0, outputHeight = 0;                   // 0 = its own size
  uint32_t quality = 80;                                        // 0..100, not for BMP
  uint32_t configurationBs = 0;
  uint8_t* buffer = nullptr;        // receives the encoded frame too
  uint32_t* bufferLength = nullptr; // in: capacity, out: bytes of the encoded frame; 0 when it failed or didn't fit
  SnapshotDone done = nullptr;      // called before the call returns
  void* context1 = nullptr;
  void* context2 = nullptr;
  uint32_t* neededLength = nullptr; // out: bytes of the encoded frame, whether they fit or not
};
constexpr bool IsSnapshotSize(uint32_t width, uint32_t height) {
  constexpr uint64_t mostPixels = 16384 * 8192;
  return FrameBytes(color::Y800, width, height) && uint64_t(width) * height <= mostPixels;
}
int LUMSDK_OTHER_SNAPSHOT_BMP_EX(EngineHandle handle, const SnapshotRequest& request); // BMP, DCM
int LUMSDK_OTHER_SNAPSHOT_JPG_EX(EngineHandle handle, const SnapshotRequest& request); // JPG, PNG, TIF, DCM, WEBP

// ---- Enumeration and system

// The engine owns the names. Each count is the capacity of its list on entry and the number found on return; any list
// may be null. The first form lists all known devices, the second only those that respond now.
int LUMSDK_CAPTURE_DEVICE_NAME_ENUMERATION(const char** videoNames, uint32_t* videoCount, const char** audioNames,
                                           uint32_t* audioCount, const char** encoderNames, uint32_t* encoderCount,
                                           const char** otherNames, uint32_t* otherCount);
int LUMSDK_CAPTURE_DEVICE_ENUMERATION(const char** videoNames, uint32_t* videoCount, const char** audioNames,
                                      uint32_t* audioCount, const char** encoderNames, uint32_t* encoderCount,
                                      const char** otherNames, uint32_t* otherCount);
int LUMSDK_CAMERA_ENUMERATION(const char16_t** wideName, const char** name, uint32_t restart);
int LUMSDK_SOUNDCARD_ENUMERATION(const char16_t** wideName, const char** name, uint32_t restart);
int LUMSDK_SOUNDRENDERER_ENUMERATION(const char16_t** wideName, const char** name, uint32_t index);
int LUMSDK_SET_DEFAULT_CUSTOM_DEVICE(uint32_t first, uint32_t second);
int LUMSDK_SET_SYSTEM_CONFIGURATION(int32_t cr, int32_t vr, int32_t zero, int32_t vm, int32_t sg, int32_t ky,
                                    int32_t sn, int32_t value23, int32_t value24);
int LUMSDK_SET_SYSTEM_DEBUG_LEVEL(uint32_t level);
int LUMSDK_OTHER_IS_AMD_GRAPHIC_CARD();

// ---- Frame routines ----------------------------------------------------------------------------------------------

struct Rect {
  uint32_t x, y, width, height;
};
constexpr bool LiesWithin(const Rect& crop, uint32_t width, uint32_t height) {
  return uint64_t(crop.x) + crop.width <= width && uint64_t(crop.y) + crop.height <= height;
}
// A frame by its planes, top row first and in the order Y, Cb, Cr, whatever the memory order is. Strides are in bytes
// and negative where the rows are stored bottom-up. Packed layouts have one plane.
struct FrameView {
  uint32_t colorSpace = 0, width = 0, height = 0;
  uint8_t* planes[3] = {};
  int32_t steps[3] = {};
};
class FrameScaler;
// Converts and scales any raw layout into any other in one pass. Keeps its tables for the next frame of the same
// sizes; one thread at a time.
class FrameConverter {
 public:
  FrameConverter();
  ~FrameConverter();
  bool Convert(const FrameView& from, const FrameView& to);

 private:
  std::unique_ptr<FrameScaler> scaler;
};
// These work within one layout, rotation and warp in those of 8 bits. What the frame leaves uncovered becomes black,
// and transparent where there is an alpha byte.
int RESIZE_MMX(const FrameView& from, const FrameView& to);
// The smallest even size that holds the turned frame.
int ROTATE_BOUNDARY_MMX(uint32_t width, uint32_t height, uint32_t* rotatedWidth, uint32_t* rotatedHeight,
                        double degrees);
int ROTATE_MMX(const FrameView& from, const FrameView& to, double degrees); // clockwise, centre onto centre
// x and y of the places in `to` that the corners of `from` go to: top left, top right, bottom right, bottom left.
int WARP_MMX(const FrameView& from, const FrameView& to, const int32_t (&corners)[8]);

} // namespace orva
