// The video properties of a recorder.
#include "recording/pool.h"

#include <algorithm>
#include <tuple>

using namespace orva;

namespace {

// The properties in the order of the exports' parameters and log lines.
auto PlainValues(VideoProperties& video) {
  auto& [encoder, format, window] = video;
  return std::tie(encoder.type, encoder.format, format.colorSpace, format.width, format.height, format.frameRate,
                  encoder.mode, encoder.quality, encoder.bitRate, encoder.gop, encoder.aspect[0], encoder.aspect[1],
                  window.handle, window.stretch, window.displayMode);
}
constexpr char PlainLine[] = "%s( %d, %d, %d, %08X, %d, %d, %2.3f, %d, %d, %d, %d, %d, %d, %08X, %d, %d )";

auto ExtendedValues(VideoProperties& video) {
  auto& [encoder, format, window] = video;
  return std::tie(encoder.gpu, encoder.type, encoder.format, format.colorSpace, format.width, format.height,
                  format.frameRate, encoder.profile, encoder.level, encoder.entropy, encoder.complexity, encoder.mode,
                  encoder.quality, encoder.bitRate, encoder.gop, encoder.bFrames, encoder.interleave, encoder.slices,
                  encoder.layers, encoder.sceneCut, encoder.multiThread, encoder.rateControl[0], encoder.rateControl[1],
                  encoder.qp[0], encoder.qp[1], encoder.vbv[0], encoder.vbv[1], encoder.cbr, encoder.aspect[0],
                  encoder.aspect[1], window.handle, window.stretch, window.displayMode);
}
constexpr char ExtendedLine[] =
    "%s( %d, G:%d, T:%d, F:%d, C:%d, W:%d, H:%d, F:%2.3f, P:%d, L:%d, E:%d, C:%d, M:%d, Q:%d, R:%d, G:%d, B:%d, I:%d, "
    "SL:%d, L:%d, JU:%d, MT:%d, RC:%d.%d, QP:%d.%d, VBV:%d.%d, CBR:%d, A:%d.%d, W:%08X.%d.%d )";

template <class Values, class... Given>
uint32_t SetProperties(const char* name, const char* line, Values valuesOf, uint32_t record, Given... given) {
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) {
    WriteLog(line, name, record, given...);
    VideoProperties properties = {KeepAllSettings(), {}, {}};
    valuesOf(properties) = std::tie(given...);
    return recorder.SetVideoProperty(properties);
  });
}

// The last three pointers, those of the window, may be null.
template <class Values, class... Value>
uint32_t GetProperties(const char* name, const char* line, Values valuesOf, uint32_t record, Value*... outputs) {
  constexpr size_t OptionalOutputs = 3;
  const std::array isMissing = {outputs == nullptr...};
  if (std::count(isMissing.begin(), isMissing.end() - OptionalOutputs, true)) return status::InvalidArgument;
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) {
    VideoProperties properties = recorder.GetVideoProperty();
    const auto handOut = [&](const Value&... values) {
      ((outputs ? void(*outputs = values) : void()), ...);
      WriteLog(line, name, record, values...);
    };
    std::apply(handOut, valuesOf(properties));
  });
}

uint32_t SetAdjustment(const char* name, PictureAdjustment what, uint32_t record, uint32_t value) {
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) {
    WriteLog("%s( %d, %d )", name, record, value);
    if (const auto recording = recorder.Current()) (void)recording->preview.settings.SetAdjustment(what, value);
  });
}

uint32_t GetAdjustment(const char* name, PictureAdjustment what, uint32_t record, uint32_t* value) {
  if (!value) return status::InvalidArgument;
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) {
    if (const auto recording = recorder.Current()) (void)recording->preview.settings.GetAdjustment(what, value);
    WriteLog("%s( %d, %d )", name, record, *value);
  });
}

} // namespace

uint32_t ORVA_SET_VIDEO_SHARE_RECORD_PROPERTY(uint32_t record, uint32_t encoderType, uint32_t encoderFormat,
                                              uint32_t colorSpace, uint32_t width, uint32_t height, double frameRate,
                                              uint32_t mode, uint32_t quality, uint32_t bitRate, uint32_t gop,
                                              uint32_t aspectX, uint32_t aspectY, uintptr_t window, uint32_t stretch,
                                              uint32_t displayMode) {
  return SetProperties(__func__, PlainLine, PlainValues, record, encoderType, encoderFormat, colorSpace, width, height,
                       frameRate, mode, quality, bitRate, gop, aspectX, aspectY, window, stretch, displayMode);
}

uint32_t ORVA_GET_VIDEO_SHARE_RECORD_PROPERTY(uint32_t record, uint32_t* encoderType, uint32_t* encoderFormat,
                                              uint32_t* colorSpace, uint32_t* width, uint32_t* height,
                                              double* frameRate, uint32_t* mode, uint32_t* quality, uint32_t* bitRate,
                                              uint32_t* gop, uint32_t* aspectX, uint32_t* aspectY, uintptr_t* window,
                                              uint32_t* stretch, uint32_t* displayMode) {
  return GetProperties(__func__, PlainLine, PlainValues, record, encoderType, encoderFormat, colorSpace, width, height,
                       frameRate, mode, quality, bitRate, gop, aspectX, aspectY, window, stretch, displayMode);
}

uint32_t ORVA_SET_VIDEO_SHARE_RECORD_PROPERTY_EX(
    uint32_t record, uint32_t gpu, uint32_t encoderType, uint32_t encoderFormat, uint32_t colorSpace, uint32_t width,
    uint32_t height, double frameRate, uint32_t profile, uint32_t level, uint32_t entropy, uint32_t complexity,
    uint32_t mode, uint32_t quality, uint32_t bitRate, uint32_t gop, uint32_t bFrames, uint32_t interleave,
    uint32_t slices, uint32_t layers, uint32_t sceneCut, uint32_t multiThread, uint32_t rateControl1,
    uint32_t rateControl2, uint32_t qp1, uint32_t qp2, uint32_t vbv1, uint32_t vbv2, uint32_t cbr, uint32_t aspectX,
    uint32_t aspectY, uintptr_t window, uint32_t stretch, uint32_t displayMode) {
  return SetProperties(__func__, ExtendedLine, ExtendedValues, record, gpu, encoderType, encoderFormat, colorSpace,
                       width, height, frameRate, profile, level, entropy, complexity, mode, quality, bitRate, gop,
                       bFrames, interleave, slices, layers, sceneCut, multiThread, rateControl1, rateControl2, qp1, qp2,
                       vbv1, vbv2, cbr, aspectX, aspectY, window, stretch, displayMode);
}

uint32_t ORVA_GET_VIDEO_SHARE_RECORD_PROPERTY_EX(
    uint32_t record, uint32_t* gpu, uint32_t* encoderType, uint32_t* encoderFormat, uint32_t* colorSpace,
    uint32_t* width, uint32_t* height, double* frameRate, uint32_t* profile, uint32_t* level, uint32_t* entropy,
    uint32_t* complexity, uint32_t* mode, uint32_t* quality, uint32_t* bitRate, uint32_t* gop, uint32_t* bFrames,
    uint32_t* interleave, uint32_t* slices, uint32_t* layers, uint32_t* sceneCut, uint32_t* multiThread,
    uint32_t* rateControl1, uint32_t* rateControl2, uint32_t* qp1, uint32_t* qp2, uint32_t* vbv1, uint32_t* vbv2,
    uint32_t* cbr, uint32_t* aspectX, uint32_t* aspectY, uintptr_t* window, uint32_t* stretch, uint32_t* displayMode) {
  return GetProperties(__func__, ExtendedLine, ExtendedValues, record, gpu, encoderType, encoderFormat, colorSpace,
                       width, height, frameRate, profile, level, entropy, complexity, mode, quality, bitRate, gop,
                       bFrames, interleave, slices, layers, sceneCut, multiThread, rateControl1, rateControl2, qp1, qp2,
                       vbv1, vbv2, cbr, aspectX, aspectY, window, stretch, displayMode);
}

uint32_t ORVA_SET_VIDEO_SHARE_RECORD_DYNAMIC_PROPERTY_EX(uint32_t record, uint32_t mode, uint32_t quality,
                                                         uint32_t bitRate, uint32_t gop) {
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) {
    WriteLog("ORVA_SET_VIDEO_SHARE_RECORD_DYNAMIC_PROPERTY_EX( %d, %d, %d, %d, %d )", record, mode, quality, bitRate,
             gop);
    return recorder.SetVideoDynamicProperty(mode, quality, bitRate, gop);
  });
}

uint32_t ORVA_GET_VIDEO_SHARE_RECORD_DYNAMIC_PROPERTY_EX(uint32_t record, uint32_t* mode, uint32_t* quality,
                                                         uint32_t* bitRate, uint32_t* gop) {
  if (!mode || !quality || !bitRate || !gop) return status::InvalidArgument;
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) {
    const EncoderSettings encoder = recorder.GetVideoProperty().encoder;
    std::tie(*mode, *quality, *bitRate, *gop) = std::tie(encoder.mode, encoder.quality, encoder.bitRate, encoder.gop);
    WriteLog("ORVA_GET_VIDEO_SHARE_RECORD_DYNAMIC_PROPERTY_EX( %d, %d, %d, %d, %d )", record, *mode, *quality, *bitRate,
             *gop);
  });
}

uint32_t ORVA_SET_VIDEO_SHARE_RECORD_HDR(uint32_t record, uint32_t hdr, uint32_t displayHdr, void* device) {
  if (!device) return status::InvalidArgument;
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) {
    const uint32_t result = recorder.SetVideoHDR(hdr, displayHdr, device);
    WriteLog("ORVA_SET_VIDEO_SHARE_RECORD_HDR( %d, %d, %d, %08X )", record, hdr, displayHdr, device);
    return result;
  });
}

uint32_t ORVA_GET_VIDEO_SHARE_RECORD_HDR(uint32_t record, uint32_t* hdr, uint32_t* displayHdrIsOn,
                                         uint32_t* displayHdrIsSupported) {
  if (!hdr || !displayHdrIsOn || !displayHdrIsSupported) return status::InvalidArgument;
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) {
    const CAVShareRecorder::Hdr state = recorder.GetVideoHDR();
    *hdr = state.value;
    *displayHdrIsOn = state.isDisplayOn;
    *displayHdrIsSupported = state.isDisplaySupported;
    WriteLog("ORVA_GET_VIDEO_SHARE_RECORD_HDR( %d, %d, %d, %d )", record, *hdr, *displayHdrIsOn,
             *displayHdrIsSupported);
  });
}

uint32_t ORVA_SET_VIDEO_SHARE_RECORD_BRIGHTNESS(uint32_t record, uint32_t value) {
  return SetAdjustment(__func__, PictureAdjustment::Brightness, record, value);
}

uint32_t ORVA_GET_VIDEO_SHARE_RECORD_BRIGHTNESS(uint32_t record, uint32_t* value) {
  return GetAdjustment(__func__, PictureAdjustment::Brightness, record, value);
}

uint32_t ORVA_SET_VIDEO_SHARE_RECORD_CONTRAST(uint32_t record, uint32_t value) {
  return SetAdjustment(__func__, PictureAdjustment::Contrast, record, value);
}

uint32_t ORVA_GET_VIDEO_SHARE_RECORD_CONTRAST(uint32_t record, uint32_t* value) {
  return GetAdjustment(__func__, PictureAdjustment::Contrast, record, value);
}

uint32_t ORVA_SET_VIDEO_SHARE_RECORD_HUE(uint32_t record, uint32_t value) {
  return SetAdjustment(__func__, PictureAdjustment::Hue, record, value);
}

uint32_t ORVA_GET_VIDEO_SHARE_RECORD_HUE(uint32_t record, uint32_t* value) {
  return GetAdjustment(__func__, PictureAdjustment::Hue, record, value);
}

uint32_t ORVA_SET_VIDEO_SHARE_RECORD_SATURATION(uint32_t record, uint32_t value) {
  return SetAdjustment(__func__, PictureAdjustment::Saturation, record, value);
}

uint32_t ORVA_GET_VIDEO_SHARE_RECORD_SATURATION(uint32_t record, uint32_t* value) {
  return GetAdjustment(__func__, PictureAdjustment::Saturation, record, value);
}
