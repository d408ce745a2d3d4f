// These exports read and change the encoder settings of record channels and of the card's own streams. They differ only
// in which settings they take and in which order, so a table holds the settings of each pair.
#include "device/exports/device_export.h"
#include "include/orva/device_recording.h"
#include "include/orva/media.h"

using namespace orva;
using namespace orva::device;

namespace {

using Settings = EncoderSettings;

// Each list has the settings that a pair of exports takes, in its order.
auto Basic(Settings& s) {
  return std::array{&s.type, &s.format,    &s.mode,      &s.quality,          &s.bitRate,
                    &s.gop,  &s.aspect[0], &s.aspect[1], &s.deviceEncoderMode};
}
auto Dynamic(Settings& s) { return std::array{&s.mode, &s.quality, &s.bitRate, &s.gop}; }
auto BasicOnBoard(Settings& s) {
  return std::array{&s.format,    &s.mode,      &s.quality,           &s.bitRate,   &s.gop,
                    &s.aspect[0], &s.aspect[1], &s.deviceEncoderMode, &s.frameSkip, &s.targetFrameRate};
}
template <class... Head>
auto WithTail(Settings& s, Head... head) {
  return std::array{head...,
                    &s.mode,
                    &s.quality,
                    &s.bitRate,
                    &s.gop,
                    &s.bFrames,
                    &s.interleave,
                    &s.slices,
                    &s.layers,
                    &s.sceneCut,
                    &s.multiThread,
                    &s.rateControl[0],
                    &s.rateControl[1],
                    &s.qp[0],
                    &s.qp[1],
                    &s.vbv[0],
                    &s.vbv[1],
                    &s.cbr,
                    &s.aspect[0],
                    &s.aspect[1],
                    &s.cropX,
                    &s.cropY,
                    &s.cropWidth,
                    &s.cropHeight,
                    &s.destinationWidth,
                    &s.destinationHeight,
                    &s.frameSkip,
                    &s.targetFrameRate};
}
auto Extended(Settings& s) {
  return WithTail(s, &s.gpu, &s.type, &s.format, &s.profile, &s.level, &s.entropy, &s.complexity);
}
auto ExtendedOnBoard(Settings& s) { return WithTail(s, &s.format, &s.profile, &s.level, &s.entropy); }

std::optional<Settings> OfChannel(CAVManager& device, uint32_t channel) {
  return channel < RecordChannelCount ? std::optional(device.records.Settings(channel).GetVideoSettings())
                                      : std::nullopt;
}
std::optional<Settings> OfStream(CAVManager& device, uint32_t stream) {
  const bool exists = BoardEncoder::IsStream(device.Parts().model, stream);
  return exists ? std::optional(device.live.board.Settings(stream)) : std::nullopt;
}

template <bool IsExtended>
Status ToChannel(CAVManager& device, uint32_t channel, const Settings& values) {
  return device.records.SetVideoProperty(device.live.Setup(), channel, values, IsExtended);
}
Status ToRunningChannel(CAVManager& device, uint32_t channel, const Settings& values) {
  return device.records.SetVideoDynamicProperty(channel, values);
}
template <bool IsExtended>
Status ToStream(CAVManager& device, uint32_t stream, const Settings& values) {
  return device.SetHardwareEncoderProperty(stream, values, IsExtended);
}

template <size_t Count>
struct Form {
  std::array<uint32_t*, Count> (*fields)(Settings&);
  std::optional<Settings> (*read)(CAVManager&, uint32_t unit); // empty: no such channel or stream
  Status (*write)(CAVManager&, uint32_t unit, const Settings&);
  const char* logFormat;
  bool isOfStreams = false; // A stream that no card has is refused without a log line.
};
constexpr Form<9> channelForm = {Basic, OfChannel, ToChannel<false>,
                                 "%s( %08X, %d, %d, %d, %d, %d, %d, %d, %d, %d, %d )"};
constexpr Form<4> dynamicForm = {Dynamic, OfChannel, ToRunningChannel, "%s( %08X, %d, %d, %d, %d, %d )"};
constexpr Form<34> extendedChannelForm = {
    Extended, OfChannel, ToChannel<true>,
    "%s( %08X, %d, G:%d, T:%d, F:%d, P:%d, L:%d, E:%d, C:%d, M:%d, Q:%d, R:%d, G:%d, B:%d, I:%d, SL:%d, L:%d, JU:%d, "
    "MT:%d, RC:%d.%d, QP:%d.%d, VBV:%d.%d, CBR:%d, A:%d.%d, C:%d.%d.%d.%d, D:%d.%d, FPS:%d.%d )"};
constexpr Form<10> streamForm = {BasicOnBoard, OfStream, ToStream<false>,
                                 "%s( %08X, %d, %d, %d, %d, %d, %d, %d, %d, %d, %d, %d )", true};
constexpr Form<31> extendedStreamForm = {
    ExtendedOnBoard, OfStream, ToStream<true>,
    "%s( %08X, %d, F:%d, P:%d, L:%d, E:%d, M:%d, Q:%d, R:%d, G:%d, B:%d, I:%d, SL:%d, L:%d, JU:%d, MT:%d, RC:%d.%d, "
    "QP:%d.%d, VBV:%d.%d, CBR:%d, A:%d.%d, C:%d.%d.%d.%d, D:%d.%d, PS:%d, PA:%d )",
    true};

Status FailOnUnit(bool isStream, uint32_t unit) {
  return isStream ? Fail(status::InvalidArgument, "the device has no encoder stream %u", unit)
                  : Fail(status::InvalidArgument, "channel is %u, not 0..%u", unit, RecordChannelCount - 1);
}

template <class... Results>
Status Get(const char* name, void* handle, uint32_t unit, const Form<sizeof...(Results)>& form, Results*... results) {
  if (!AreSet(results...) || (form.isOfStreams && !IsBelow("stream", unit, StreamCount)))
    return status::InvalidArgument;
  return OnDevice(handle, [&](CAVManager& device) {
    std::optional<Settings> settings = form.read(device, unit);
    if (!settings) return Logged(FailOnUnit(form.isOfStreams, unit), form.logFormat, name, handle, unit, *results...);
    const auto fields = form.fields(*settings);
    size_t next = 0;
    (..., (*results = *fields[next++]));
    return Logged(status::Success, form.logFormat, name, handle, unit, *results...);
  });
}

template <class... Values>
Status Set(const char* name, void* handle, uint32_t unit, const Form<sizeof...(Values)>& form, Values... values) {
  if (form.isOfStreams && !IsBelow("stream", unit, StreamCount)) return status::InvalidArgument;
  return OnDevice(handle, [&](CAVManager& device) {
    WriteLog(form.logFormat, name, handle, unit, values...);
    if (!form.read(device, unit)) return FailOnUnit(form.isOfStreams, unit);
    Settings settings = KeepAllSettings();
    const auto fields = form.fields(settings);
    size_t next = 0;
    (..., (*fields[next++] = values));
    return form.write(device, unit, settings);
  });
}

Status GetAudio(const char* logFormat, void* handle, uint32_t channel, uint32_t* encoderType, uint32_t* format,
                uint32_t* bitRate) {
  if (!AreSet(encoderType, format, bitRate) || !IsBelow("channel", channel, RecordChannelCount))
    return status::InvalidArgument;
  return OnDevice(handle, [&](CAVManager& device) {
    const AudioEncoderSettings settings = device.records.Settings(channel).GetAudioSettings();
    *encoderType = ORVA_ENCODER_SOFTWARE;
    *format = settings.format;
    *bitRate = settings.bitRate;
    WriteLog(logFormat, handle, channel, *encoderType, *format, *bitRate);
  });
}

Status SetAudio(const char* logFormat, void* handle, uint32_t channel, uint32_t encoderType, uint32_t format,
                uint32_t bitRate) {
  return OnDevice(handle, [&](CAVManager& device) {
    WriteLog(logFormat, handle, channel, encoderType, format, bitRate);
    return IsBelow("channel", channel, RecordChannelCount) ? device.records.SetAudioProperty(channel, format, bitRate)
                                                           : status::InvalidArgument;
  });
}

template <class Function, class Value>
Status AskStream(CAVManager& device, uint32_t stream, Function function, uint32_t property, Value value) {
  const Hardware parts = device.Parts();
  if (!BoardEncoder::IsStream(parts.model, stream))
    return Fail(status::InvalidArgument, "the device has no encoder stream %u", stream);
  return SuccessIf(function(parts.encoders[stream], property, value), "encoder stream %u has refused property %u",
                   stream, property);
}

} // namespace

// ---- Record channels

uint32_t ORVA_GET_VIDEO_RECORD_PROPERTY(void* handle, uint32_t channel, uint32_t* encoderType, uint32_t* format,
                                        uint32_t* mode, uint32_t* quality, uint32_t* bitRate, uint32_t* gop,
                                        uint32_t* aspectX, uint32_t* aspectY, uint32_t* scale) {
  return Get(__func__, handle, channel, channelForm, encoderType, format, mode, quality, bitRate, gop, aspectX, aspectY,
             scale);
}

uint32_t ORVA_SET_VIDEO_RECORD_PROPERTY(void* handle, uint32_t channel, uint32_t encoderType, uint32_t format,
                                        uint32_t mode, uint32_t quality, uint32_t bitRate, uint32_t gop,
                                        uint32_t aspectX, uint32_t aspectY, uint32_t scale) {
  return Set(__func__, handle, channel, channelForm, encoderType, format, mode, quality, bitRate, gop, aspectX, aspectY,
             scale);
}

uint32_t ORVA_GET_VIDEO_RECORD_PROPERTY_EX(void* handle, uint32_t channel, uint32_t* gpu, uint32_t* encoderType,
                                           uint32_t* format, uint32_t* profile, uint32_t* level, uint32_t* entropy,
                                           uint32_t* complexity, uint32_t* mode, uint32_t* quality, uint32_t* bitRate,
                                           uint32_t* gop, uint32_t* bFrames, uint32_t* interleave, uint32_t* slices,
                                           uint32_t* layers, uint32_t* sceneCut, uint32_t* multiThread,
                                           uint32_t* rateControl1, uint32_t* rateControl2, uint32_t* qp1, uint32_t* qp2,
                                           uint32_t* vbv1, uint32_t* vbv2, uint32_t* cbr, uint32_t* aspectX,
                                           uint32_t* aspectY, uint32_t* cropX, uint32_t* cropY, uint32_t* cropWidth,
                                           uint32_t* cropHeight, uint32_t* width, uint32_t* height, uint32_t* frameSkip,
                                           uint32_t* maxFrameRate) {
  return Get(__func__, handle, channel, extendedChannelForm, gpu, encoderType, format, profile, level, entropy,
             complexity, mode, quality, bitRate, gop, bFrames, interleave, slices, layers, sceneCut, multiThread,
             rateControl1, rateControl2, qp1, qp2, vbv1, vbv2, cbr, aspectX, aspectY, cropX, cropY, cropWidth,
             cropHeight, width, height, frameSkip, maxFrameRate);
}

uint32_t ORVA_SET_VIDEO_RECORD_PROPERTY_EX(
    void* handle, uint32_t channel, uint32_t gpu, uint32_t encoderType, uint32_t format, uint32_t profile,
    uint32_t level, uint32_t entropy, uint32_t complexity, uint32_t mode, uint32_t quality, uint32_t bitRate,
    uint32_t gop, uint32_t bFrames, uint32_t interleave, uint32_t slices, uint32_t layers, uint32_t sceneCut,
    uint32_t multiThread, uint32_t rateControl1, uint32_t rateControl2, uint32_t qp1, uint32_t qp2, uint32_t vbv1,
    uint32_t vbv2, uint32_t cbr, uint32_t aspectX, uint32_t aspectY, uint32_t cropX, uint32_t cropY, uint32_t cropWidth,
    uint32_t cropHeight, uint32_t width, uint32_t height, uint32_t frameSkip, uint32_t maxFrameRate) {
  return Set(__func__, handle, channel, extendedChannelForm, gpu, encoderType, format, profile, level, entropy,
             complexity, mode, quality, bitRate, gop, bFrames, interleave, slices, layers, sceneCut, multiThread,
             rateControl1, rateControl2, qp1, qp2, vbv1, vbv2, cbr, aspectX, aspectY, cropX, cropY, cropWidth,
             cropHeight, width, height, frameSkip, maxFrameRate);
}

uint32_t ORVA_GET_VIDEO_RECORD_DYNAMIC_PROPERTY_EX(void* handle, uint32_t channel, uint32_t* mode, uint32_t* quality,
                                                   uint32_t* bitRate, uint32_t* gop) {
  return Get(__func__, handle, channel, dynamicForm, mode, quality, bitRate, gop);
}

uint32_t ORVA_SET_VIDEO_RECORD_DYNAMIC_PROPERTY_EX(void* handle, uint32_t channel, uint32_t mode, uint32_t quality,
                                                   uint32_t bitRate, uint32_t gop) {
  return Set(__func__, handle, channel, dynamicForm, mode, quality, bitRate, gop);
}

uint32_t ORVA_GET_AUDIO_RECORD_PROPERTY(void* handle, uint32_t channel, uint32_t* encoderType, uint32_t* format) {
  uint32_t bitRate;
  return GetAudio("ORVA_GET_AUDIO_RECORD_PROPERTY( %08X, %d, %d, %d )", handle, channel, encoderType, format, &bitRate);
}

uint32_t ORVA_SET_AUDIO_RECORD_PROPERTY(void* handle, uint32_t channel, uint32_t encoderType, uint32_t format) {
  return SetAudio("ORVA_SET_AUDIO_RECORD_PROPERTY( %08X, %d, %d, %d )", handle, channel, encoderType, format, Keep);
}

uint32_t ORVA_GET_AUDIO_RECORD_PROPERTY_EX(void* handle, uint32_t channel, uint32_t* encoderType, uint32_t* format,
                                           uint32_t* bitRate) {
  return GetAudio("ORVA_GET_AUDIO_RECORD_PROPERTY_EX( %08X, %d, %d, %d, %d )", handle, channel, encoderType, format,
                  bitRate);
}

uint32_t ORVA_SET_AUDIO_RECORD_PROPERTY_EX(void* handle, uint32_t channel, uint32_t encoderType, uint32_t format,
                                           uint32_t bitRate) {
  return SetAudio("ORVA_SET_AUDIO_RECORD_PROPERTY_EX( %08X, %d, %d, %d, %d )", handle, channel, encoderType, format,
                  bitRate);
}

// ---- The card's own encoder

uint32_t ORVA_GET_VIDEO_HARDWARE_ENCODER_PROPERTY(void* handle, uint32_t stream, uint32_t* format, uint32_t* mode,
                                                  uint32_t* quality, uint32_t* bitRate, uint32_t* gop,
                                                  uint32_t* aspectX, uint32_t* aspectY, uint32_t* scale,
                                                  uint32_t* frameSkip, uint32_t* maxFrameRate) {
  return Get(__func__, handle, stream, streamForm, format, mode, quality, bitRate, gop, aspectX, aspectY, scale,
             frameSkip, maxFrameRate);
}

uint32_t ORVA_SET_VIDEO_HARDWARE_ENCODER_PROPERTY(void* handle, uint32_t stream, uint32_t format, uint32_t mode,
                                                  uint32_t quality, uint32_t bitRate, uint32_t gop, uint32_t aspectX,
                                                  uint32_t aspectY, uint32_t scale, uint32_t frameSkip,
                                                  uint32_t maxFrameRate) {
  return Set(__func__, handle, stream, streamForm, format, mode, quality, bitRate, gop, aspectX, aspectY, scale,
             frameSkip, maxFrameRate);
}

uint32_t ORVA_GET_VIDEO_HARDWARE_ENCODER_PROPERTY_EX(
    void* handle, uint32_t stream, uint32_t* format, uint32_t* profile, uint32_t* level, uint32_t* entropy,
    uint32_t* mode, uint32_t* quality, uint32_t* bitRate, uint32_t* gop, uint32_t* bFrames, uint32_t* interleave,
    uint32_t* slices, uint32_t* layers, uint32_t* sceneCut, uint32_t* multiThread, uint32_t* rateControl1,
    uint32_t* rateControl2, uint32_t* qp1, uint32_t* qp2, uint32_t* vbv1, uint32_t* vbv2, uint32_t* cbr,
    uint32_t* aspectX, uint32_t* aspectY, uint32_t* cropX, uint32_t* cropY, uint32_t* cropWidth, uint32_t* cropHeight,
    uint32_t* width, uint32_t* height, uint32_t* frameSkip, uint32_t* maxFrameRate) {
  return Get(__func__, handle, stream, extendedStreamForm, format, profile, level, entropy, mode, quality, bitRate, gop,
             bFrames, interleave, slices, layers, sceneCut, multiThread, rateControl1, rateControl2, qp1, qp2, vbv1,
             vbv2, cbr, aspectX, aspectY, cropX, cropY, cropWidth, cropHeight, width, height, frameSkip, maxFrameRate);
}

uint32_t ORVA_SET_VIDEO_HARDWARE_ENCODER_PROPERTY_EX(
    void* handle, uint32_t stream, uint32_t format, uint32_t profile, uint32_t level, uint32_t entropy, uint32_t mode,
    uint32_t quality, uint32_t bitRate, uint32_t gop, uint32_t bFrames, uint32_t interleave, uint32_t slices,
    uint32_t layers, uint32_t sceneCut, uint32_t multiThread, uint32_t rateControl1, uint32_t rateControl2,
    uint32_t qp1, uint32_t qp2, uint32_t vbv1, uint32_t vbv2, uint32_t cbr, uint32_t aspectX, uint32_t aspectY,
    uint32_t cropX, uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint32_t width, uint32_t height,
    uint32_t frameSkip, uint32_t maxFrameRate) {
  return Set(__func__, handle, stream, extendedStreamForm, format, profile, level, entropy, mode, quality, bitRate, gop,
             bFrames, interleave, slices, layers, sceneCut, multiThread, rateControl1, rateControl2, qp1, qp2, vbv1,
             vbv2, cbr, aspectX, aspectY, cropX, cropY, cropWidth, cropHeight, width, height, frameSkip, maxFrameRate);
}

uint32_t ORVA_GET_VIDEO_HARDWARE_ENCODER_VIDEOCOMPRESSION_PROPERTY(void* handle, uint32_t stream, uint32_t property,
                                                                   uint32_t* value) {
  if (!AreSet(value)) return status::InvalidArgument;
  return OnDevice(handle, [&](CAVManager& device) {
    return Logged(AskStream(device, stream, LUMSDK_GET_VIDEOCOMPRESSION_PROPERTY, property, value),
                  "ORVA_GET_VIDEO_HARDWARE_ENCODER_VIDEOCOMPRESSION_PROPERTY( %08X, %d, %d, %d )", handle, stream,
                  property, *value);
  });
}

uint32_t ORVA_SET_VIDEO_HARDWARE_ENCODER_VIDEOCOMPRESSION_PROPERTY(void* handle, uint32_t stream, uint32_t property,
                                                                   uint32_t value) {
  if (!IsBelow("stream", stream, StreamCount)) return status::InvalidArgument;
  return OnDevice(handle, [&](CAVManager& device) {
    WriteLog("ORVA_SET_VIDEO_HARDWARE_ENCODER_VIDEOCOMPRESSION_PROPERTY( %08X, %d, %d, %d )", handle, stream, property,
             value);
    return AskStream(device, stream, LUMSDK_SET_VIDEOCOMPRESSION_PROPERTY, property, value);
  });
}
