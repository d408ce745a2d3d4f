// These exports read and change the inputs, formats, display, audio and numbered properties of a device.
#include "core/api/view_family.h"
#include "device/exports/device_export.h"
#include "device/hardware/inputs.h"
#include "include/orva/device.h"

using namespace orva;
using namespace orva::device;

namespace {

using Setting = uint32_t SourceSettings::*;

// Most exports here log their name, the handle and one value.
constexpr char Number[] = "%s( %08X, %d )", Mask[] = "%s( %08X, %08X )";

template <class Read>
Status GetValue(const char* name, const char* logFormat, void* handle, uint32_t* value, Read read) {
  if (!AreSet(value)) return status::InvalidArgument;
  return OnDevice(handle, [&](CAVManager& device) {
    *value = read(device);
    if (logFormat) WriteLog(logFormat, name, handle, *value);
  });
}

Status GetSetting(const char* name, const char* logFormat, void* handle, Setting setting, uint32_t* value) {
  return GetValue(name, logFormat, handle, value, [&](CAVManager& device) { return device.Settings().*setting; });
}

template <class Write>
Status SetValue(const char* name, const char* logFormat, void* handle, uint32_t value, Write write) {
  return OnDevice(handle, [&](CAVManager& device) {
    if (logFormat) WriteLog(logFormat, name, handle, value);
    return write(device);
  });
}

Status SetSetting(const char* name, const char* logFormat, void* handle, Setting setting, uint32_t value) {
  return SetValue(name, logFormat, handle, value, [&](CAVManager& device) {
    device.ChangeSettings([&](SourceSettings& settings, const Hardware&) { settings.*setting = value; });
  });
}

// A device and each of its clone views have displays of their own.
view::Target DisplayOf(void* handle) {
  if (const auto clone = Locate<CAVManagerClone>(handle)) return clone.Member(&CAVManagerClone::settings);
  return DeviceOf(handle).Member(&CAVManager::display);
}

struct VideoFormatResults {
  uint32_t *colorSpace, *width, *height, *interlaced;
  double* frameRate;
};

void Fill(const VideoFormatResults& results, uint32_t colorSpace, const VideoFormat& format) {
  *results.colorSpace = colorSpace;
  *results.width = format.size.width;
  *results.height = format.size.height;
  *results.interlaced = format.interlaced;
  *results.frameRate = format.frameRate;
}

// `read` gets the source and the format to fill in, and returns the color space.
template <class Read>
Status GetVideoFormat(const char* name, void* handle, const VideoFormatResults& results, double* effectiveRate,
                      Read read) {
  if (!AreSet(results.colorSpace, results.width, results.height, results.interlaced, results.frameRate))
    return status::InvalidArgument;
  return OnDevice(handle, [&](CAVManager& device) {
    const PathSetup source = device.live.Setup();
    const bool hasVideo = source.parts.video >= 0;
    if (hasVideo) {
      VideoFormat format;
      const uint32_t colorSpace = read(source, &format);
      Fill(results, colorSpace, format);
      Put(effectiveRate, GetEffectiveFrameRate(source.parts, format));
    }
    return Logged(hasVideo ? status::Success : FailWithout("video"),
                  effectiveRate ? "%s( %08X, %08X, %d, %d, %d, %2.3f, %2.3f )" : "%s( %08X, %08X, %d, %d, %d, %2.3f )",
                  name, handle, *results.colorSpace, *results.width, *results.height, *results.interlaced,
                  *results.frameRate, effectiveRate ? *effectiveRate : 0);
  });
}

uint32_t ReadInputFormat(const PathSetup& source, VideoFormat* format) {
  *format = GetInputFormat(source.parts, source.settings).video;
  return AcceptedColorSpace(source.parts.model, source.settings.captureColorSpace);
}

// `read` returns nullopt when the device lacks the component.
template <class Read>
Status GetAudioFormat(const char* name, void* handle, uint32_t* channels, uint32_t* bits, uint32_t* sampleRate,
                      Read read) {
  if (!AreSet(channels, bits, sampleRate)) return status::InvalidArgument;
  return OnDevice(handle, [&](CAVManager& device) {
    const std::optional<PcmFormat> format = read(device.live.Setup());
    if (format) {
      *channels = format->channels;
      *bits = format->bitsPerSample;
      *sampleRate = format->sampleRate;
    }
    return Logged(format ? status::Success : FailWithout("audio"), "%s( %08X, %d, %d, %d )", name, handle, *channels,
                  *bits, *sampleRate);
  });
}

Status CountFormats(void* handle, EngineHandle Hardware::*component, uint32_t* count) {
  if (!AreSet(count)) return status::InvalidArgument;
  return OnDevice(handle, [&](CAVManager& device) {
    return Ask(device.Parts().*component, LUMSDK_GET_NUMBER_OF_OUTPUT_FORMATS, count);
  });
}

Status SendWords(void* handle, uint32_t id, std::span<const uint32_t> words) {
  return OnDevice(handle, [&](CAVManager& device) {
    return Ask(device.Parts().video, LUMSDK_SET_CUSTOM_PROPERTY_EX, id, words.data(), uint32_t(words.size_bytes()));
  });
}

} // namespace

// ---- Inputs

uint32_t ORVA_GET_VIDEO_INPUT(void* handle, uint32_t* input) {
  return GetValue(__func__, Number, handle, input, [](CAVManager& device) { return device.GetVideoInput(); });
}
uint32_t ORVA_SET_VIDEO_INPUT(void* handle, uint32_t input) {
  return SetValue(__func__, Number, handle, input, [&](CAVManager& device) { return device.SetVideoInput(input); });
}

uint32_t ORVA_GET_AUDIO_INPUT(void* handle, uint32_t* input) {
  return GetSetting(__func__, Number, handle, &SourceSettings::audioInput, input);
}
uint32_t ORVA_SET_AUDIO_INPUT(void* handle, uint32_t input) {
  return SetValue(__func__, Number, handle, input, [&](CAVManager& device) { return device.SetAudioInput(input); });
}

uint32_t ORVA_GET_VIDEO_INPUT_CONFIG(void* handle, uint32_t* inputs) {
  return GetValue(__func__, Mask, handle, inputs,
                  [](CAVManager& device) { return GetVideoInputConfig(device.Parts(), device.Settings()); });
}
uint32_t ORVA_SET_VIDEO_INPUT_CONFIG(void* handle, uint32_t inputs) {
  return SetSetting(__func__, Mask, handle, &SourceSettings::videoInputConfig, inputs);
}

uint32_t ORVA_GET_AUDIO_INPUT_CONFIG(void* handle, uint32_t* inputs) {
  return GetValue(__func__, Mask, handle, inputs,
                  [](CAVManager& device) { return GetAudioInputConfig(device.Parts(), device.Settings()); });
}
uint32_t ORVA_SET_AUDIO_INPUT_CONFIG(void* handle, uint32_t inputs) {
  return SetSetting(__func__, Mask, handle, &SourceSettings::audioInputConfig, inputs);
}

uint32_t ORVA_GET_VIDEO_STANDARD(void* handle, uint32_t* standard) {
  if (!AreSet(standard)) return status::InvalidArgument;
  return OnDevice(handle, [&](CAVManager& device) {
    const bool hasVideo = device.Parts().video >= 0;
    if (hasVideo) *standard = device.Settings().videoStandard;
    return Logged(hasVideo ? status::Success : FailWithout("video"), "ORVA_GET_VIDEO_STANDARD( %08X, %d )", handle,
                  *standard);
  });
}
uint32_t ORVA_SET_VIDEO_STANDARD(void* handle, uint32_t standard) {
  return SetValue(__func__, Number, handle, standard,
                  [&](CAVManager& device) { return device.SetVideoStandard(standard); });
}

// ---- Formats

uint32_t ORVA_GET_VIDEO_CURRENT_INPUT_FORMAT(void* handle, uint32_t* colorSpace, uint32_t* width, uint32_t* height,
                                             uint32_t* interlaced, double* frameRate) {
  return GetVideoFormat(__func__, handle, {colorSpace, width, height, interlaced, frameRate}, nullptr, ReadInputFormat);
}
uint32_t ORVA_GET_VIDEO_CURRENT_INPUT_FORMAT_EX(void* handle, uint32_t* colorSpace, uint32_t* width, uint32_t* height,
                                                uint32_t* interlaced, double* frameRate, double* effectiveFrameRate) {
  if (!AreSet(effectiveFrameRate)) return status::InvalidArgument;
  return GetVideoFormat(__func__, handle, {colorSpace, width, height, interlaced, frameRate}, effectiveFrameRate,
                        ReadInputFormat);
}

uint32_t ORVA_GET_AUDIO_CURRENT_INPUT_FORMAT(void* handle, uint32_t* channels, uint32_t* bits, uint32_t* sampleRate) {
  return GetAudioFormat(__func__, handle, channels, bits, sampleRate, [](const PathSetup& source) {
    if (source.parts.video < 0) return std::optional<PcmFormat>();
    return std::optional(ToldAudio(source.parts, GetInputFormat(source.parts, source.settings).audio));
  });
}

uint32_t ORVA_GET_VIDEO_DEFAULT_OUTPUT_FORMAT(void* handle, uint32_t* colorSpace, uint32_t* width, uint32_t* height,
                                              uint32_t* interlaced, double* frameRate) {
  return GetVideoFormat(__func__, handle, {colorSpace, width, height, interlaced, frameRate}, nullptr,
                        [](const PathSetup& source, VideoFormat* format) {
                          *format = AskedFormat(source.parts, source.settings);
                          return source.settings.captureColorSpace;
                        });
}
uint32_t ORVA_SET_VIDEO_DEFAULT_OUTPUT_FORMAT(void* handle, uint32_t colorSpace, uint32_t width, uint32_t height,
                                              uint32_t interlaced, double frameRate) {
  return OnDevice(handle, [&](CAVManager& device) {
    WriteLog("ORVA_SET_VIDEO_DEFAULT_OUTPUT_FORMAT( %08X, %08X, %d, %d, %d, %2.3f )", handle, colorSpace, width, height,
             interlaced, frameRate);
    return device.SetVideoDefaultOutputFormat(colorSpace, {{width, height}, interlaced != 0, frameRate});
  });
}

uint32_t ORVA_GET_AUDIO_DEFAULT_OUTPUT_FORMAT(void* handle, uint32_t* channels, uint32_t* bits, uint32_t* sampleRate) {
  return GetAudioFormat(__func__, handle, channels, bits, sampleRate, [](const PathSetup& source) {
    return source.parts.audio < 0 ? std::nullopt : std::optional(source.settings.forcedAudio);
  });
}
uint32_t ORVA_SET_AUDIO_DEFAULT_OUTPUT_FORMAT(void* handle, uint32_t channels, uint32_t bits, uint32_t sampleRate) {
  return OnDevice(handle, [&](CAVManager& device) {
    WriteLog("ORVA_SET_AUDIO_DEFAULT_OUTPUT_FORMAT( %08X, %d, %d, %d )", handle, channels, bits, sampleRate);
    return device.SetAudioDefaultOutputFormat({channels, bits, sampleRate});
  });
}

uint32_t ORVA_GET_VIDEO_COUNT_OF_SUPPORT_OUTPUT_FORMATS(void* handle, uint32_t* count) {
  return CountFormats(handle, &Hardware::video, count);
}
uint32_t ORVA_GET_CAMERA_COUNT_OF_SUPPORT_OUTPUT_FORMATS(void* handle, uint32_t* count) {
  return CountFormats(handle, &Hardware::video, count);
}
uint32_t ORVA_GET_AUDIO_COUNT_OF_SUPPORT_OUTPUT_FORMATS(void* handle, uint32_t* count) {
  return CountFormats(handle, &Hardware::audio, count);
}

uint32_t ORVA_GET_VIDEO_SUPPORT_OUTPUT_FORMAT(void* handle, uint32_t index, uint32_t* colorSpace, uint32_t* width,
                                              uint32_t* height, double* frameRate, uint32_t* interlaced) {
  if (!AreSet(colorSpace, width, height, frameRate)) return status::InvalidArgument;
  return OnDevice(handle, [&](CAVManager& device) {
    const EngineHandle video = device.Parts().video;
    if (video < 0) return FailWithout("video");
    if (!LUMSDK_GET_OUTPUT_FORMAT(video, index, colorSpace, width, height, frameRate))
      return Fail(status::Failed, "the device lists no video format %u", index);
    Put(interlaced, 0u);
    return status::Success;
  });
}
uint32_t ORVA_GET_AUDIO_SUPPORT_OUTPUT_FORMAT(void* handle, uint32_t index, uint32_t* channels, uint32_t* bits,
                                              uint32_t* sampleRate) {
  if (!AreSet(channels, bits, sampleRate)) return status::InvalidArgument;
  return OnDevice(handle, [&](CAVManager& device) {
    const EngineHandle audio = device.Parts().audio;
    if (audio < 0) return FailWithout("audio");
    return SuccessIf(LUMSDK_GET_OUTPUT_FORMAT(audio, index, channels, bits, sampleRate),
                     "the device lists no audio format %u", index);
  });
}

uint32_t ORVA_GET_VIDEO_VERTICAL_ANCILLARY_DATA_GRABBED_LINES(void* handle, uint32_t* lines) {
  return GetSetting(__func__, Number, handle, &SourceSettings::ancillaryLines, lines);
}
uint32_t ORVA_SET_VIDEO_VERTICAL_ANCILLARY_DATA_GRABBED_LINES(void* handle, uint32_t lines) {
  return SetValue(__func__, Number, handle, lines, [&](CAVManager& device) { return device.SetAncillaryLines(lines); });
}

uint32_t ORVA_GET_VIDEO_DEINTERLACE(void* handle, uint32_t* on) {
  return GetSetting(__func__, Number, handle, &SourceSettings::deinterlaceEnabled, on);
}
uint32_t ORVA_SET_VIDEO_DEINTERLACE(void* handle, uint32_t on) {
  return SetValue(__func__, Number, handle, on,
                  [&](CAVManager& device) { device.SetDeinterlacing(&SourceSettings::deinterlaceEnabled, on); });
}

uint32_t ORVA_GET_VIDEO_DEINTERLACE_TYPE(void* handle, uint32_t* method) {
  return GetSetting(__func__, Number, handle, &SourceSettings::deinterlaceMethod, method);
}
uint32_t ORVA_SET_VIDEO_DEINTERLACE_TYPE(void* handle, uint32_t method) {
  return SetValue(__func__, Number, handle, method,
                  [&](CAVManager& device) { device.SetDeinterlacing(&SourceSettings::deinterlaceMethod, method); });
}

uint32_t ORVA_GET_VIDEO_HDR(void* handle, uint32_t* hdr, uint32_t* isDisplayOn, uint32_t* isDisplayAble) {
  if (!AreSet(hdr, isDisplayOn, isDisplayAble)) return status::InvalidArgument;
  return OnDevice(handle, [&](CAVManager& device) {
    *hdr = device.Settings().hdrMode;
    *isDisplayOn = *isDisplayAble = 0; // X11 has no HDR mode.
    WriteLog("ORVA_GET_VIDEO_HDR( %08X, %d, %d, %d )", handle, *hdr, *isDisplayOn, *isDisplayAble);
  });
}
uint32_t ORVA_SET_VIDEO_HDR(void* handle, uint32_t hdr, uint32_t display) {
  return OnDevice(handle, [&](CAVManager& device) {
    WriteLog("ORVA_SET_VIDEO_HDR( %08X, %d, %d )", handle, hdr, display);
    device.SetVideoHdr(hdr);
  });
}

uint32_t ORVA_GET_VIDEO_PREVIEW_PROPERTY_EX(void* handle, uint32_t* scale, uint32_t* frameSkip,
                                            uint32_t* maxFrameRate) {
  if (!AreSet(scale)) return status::InvalidArgument;
  return OnDevice(handle, [&](CAVManager& device) {
    // The host asks for a value by passing in something other than 0.
    const auto fill = [](uint32_t* result, uint32_t value) {
      if (result && *result) *result = value;
      return result ? *result : 0;
    };
    const SourceSettings settings = device.Settings();
    WriteLog("ORVA_GET_VIDEO_PREVIEW_PROPERTY_EX( %08X, %d, %d, %d )", handle, fill(scale, settings.fieldMode),
             fill(frameSkip, settings.frameSkip), fill(maxFrameRate, settings.maxFrameRate));
  });
}
uint32_t ORVA_SET_VIDEO_PREVIEW_PROPERTY_EX(void* handle, uint32_t scale, uint32_t frameSkip, uint32_t maxFrameRate) {
  return OnDevice(handle, [&](CAVManager& device) {
    WriteLog("ORVA_SET_VIDEO_PREVIEW_PROPERTY_EX( %08X, %d, %d, %d )", handle, scale, frameSkip, maxFrameRate);
    device.SetVideoPreviewPropertyEx(scale, frameSkip, maxFrameRate);
  });
}

// ---- Display

uint32_t ORVA_GET_VIDEO_REGION_DISPLAY(void* handle, uint32_t* x, uint32_t* y, uint32_t* width, uint32_t* height) {
  return view::GetRegion(__func__, DisplayOf(handle), x, y, width, height);
}
uint32_t ORVA_SET_VIDEO_REGION_DISPLAY(void* handle, uint32_t x, uint32_t y, uint32_t width, uint32_t height) {
  return view::SetRegion(__func__, DisplayOf(handle), {x, y, width, height});
}

uint32_t ORVA_GET_VIDEO_MIRROR(void* handle, uint32_t* horizontal, uint32_t* vertical) {
  return view::GetMirror(__func__, DisplayOf(handle), horizontal, vertical);
}
uint32_t ORVA_SET_VIDEO_MIRROR(void* handle, uint32_t horizontal, uint32_t vertical) {
  return view::SetMirror(__func__, DisplayOf(handle), horizontal, vertical);
}

uint32_t ORVA_GET_VIDEO_ASPECT_RATIO(void* handle, uint32_t* ratio) {
  return view::GetAspectRatio(__func__, DisplayOf(handle), ratio);
}
uint32_t ORVA_SET_VIDEO_ASPECT_RATIO(void* handle, uint32_t ratio) {
  return view::SetAspectRatio(__func__, DisplayOf(handle), ratio);
}

// ---- Audio

uint32_t ORVA_GET_AUDIO_SOUND_RENDERER(void* handle, uint32_t* number) {
  if (!AreSet(number)) return status::InvalidArgument;
  const Status result = OnDeviceOrClone(
      handle, [&](CAVManager& device) { *number = device.Settings().soundRenderer.number; },
      [&](CAVManagerClone& clone) { *number = clone.settings.GetAudioOutput(); });
  if (result == status::Success) WriteLog("ORVA_GET_AUDIO_SOUND_RENDERER( %08X, %d )", handle, *number);
  return result;
}
uint32_t ORVA_SET_AUDIO_SOUND_RENDERER(void* handle, uint32_t number) {
  if (handle) WriteLog("ORVA_SET_AUDIO_SOUND_RENDERER( %08X, %d )", handle, number);
  return OnDeviceOrClone(
      handle, [&](CAVManager& device) { return device.SetSoundRenderer(number); },
      [&](CAVManagerClone& clone) { clone.settings.SetAudioOutput(number); });
}

uint32_t ORVA_GET_AUDIO_VOLUME(void* handle, int32_t* volume) {
  if (!AreSet(volume)) return status::InvalidArgument;
  return OnDeviceOrClone(
      handle, [&](CAVManager& device) { *volume = device.Settings().volume.Value(); },
      [&](CAVManagerClone& clone) { *volume = clone.settings.GetVolume().Value(); });
}
uint32_t ORVA_SET_AUDIO_VOLUME(void* handle, int32_t volume) {
  return OnDeviceOrClone(
      handle, [&](CAVManager& device) { device.SetVolume(volume); },
      [&](CAVManagerClone& clone) { clone.settings.SetVolume(Volume(volume)); });
}

uint32_t ORVA_GET_AUDIO_NOISE_REMOVAL(void* handle, uint32_t* on) {
  return GetSetting(__func__, nullptr, handle, &SourceSettings::noiseRemovalLevel, on);
}
uint32_t ORVA_SET_AUDIO_NOISE_REMOVAL(void* handle, uint32_t on) {
  return SetSetting(__func__, nullptr, handle, &SourceSettings::noiseRemovalLevel, on);
}

// ---- Keyboard, mouse and touch

uint32_t ORVA_SET_KVM_KEYBOARD(void* handle, uint32_t first, uint32_t second) {
  return SendWords(handle, property::KvmKeyboard, std::array{first, second});
}

uint32_t ORVA_SET_KVM_MOUSE(void* handle, uint32_t first, uint32_t second, uint32_t third, uint32_t fourth) {
  return SendWords(handle, property::KvmMouse, std::array{first, second, third, fourth});
}

uint32_t ORVA_SET_KVM_TOUCH(void* handle, uint32_t count, const uint32_t* x, const uint32_t* y,
                            const uint32_t* isDown) {
  constexpr uint32_t MostPoints = 16;
  if (!IsInRange("count", count, 0, MostPoints) || (count && !AreSet(x, y, isDown))) return status::InvalidArgument;
  std::array<uint32_t, 3 * MostPoints> words = {};
  for (uint32_t point = 0; point < count; ++point) {
    words[point] = x[point];
    words[count + point] = y[point];
    words[2 * count + point] = isDown[point] != 0;
  }
  return SendWords(handle, property::KvmTouch, std::span(words).first(3 * count));
}

// ---- Numbered properties

uint32_t ORVA_GET_DEVICE_CUSTOM_PROPERTY(void* handle, uint32_t id, uint32_t* value) {
  if (!AreSet(value)) return status::InvalidArgument;
  return OnDevice(handle, [&](CAVManager& device) {
    return Logged(device.GetDeviceCustomProperty(id, value), "ORVA_GET_DEVICE_CUSTOM_PROPERTY( %08X, %08X, %08X )",
                  handle, id, *value);
  });
}
uint32_t ORVA_SET_DEVICE_CUSTOM_PROPERTY(void* handle, uint32_t id, uint32_t value) {
  return OnDevice(handle, [&](CAVManager& device) {
    WriteLog("ORVA_SET_DEVICE_CUSTOM_PROPERTY( %08X, %08X, %08X )", handle, id, value);
    return device.SetDeviceCustomProperty(id, value);
  });
}

uint32_t ORVA_GET_DEVICE_CUSTOM_PROPERTY_EX(void* handle, uint32_t id, void* data, uint32_t size) {
  if (!AreSet(data)) return status::InvalidArgument;
  return OnDevice(handle, [&](CAVManager& device) {
    return Logged(Ask(device.Parts().video, LUMSDK_GET_CUSTOM_PROPERTY_EX, id, data, size),
                  "ORVA_GET_DEVICE_CUSTOM_PROPERTY_EX( %08X, %08X, %08X )", handle, id, data);
  });
}
uint32_t ORVA_SET_DEVICE_CUSTOM_PROPERTY_EX(void* handle, uint32_t id, const void* data, uint32_t size) {
  if (!AreSet(data)) return status::InvalidArgument;
  return OnDevice(handle, [&](CAVManager& device) {
    WriteLog("ORVA_SET_DEVICE_CUSTOM_PROPERTY_EX( %08X, %08X, %08X )", handle, id, data);
    return device.SetDeviceCustomPropertyEx(id, data, size);
  });
}

uint32_t ORVA_GET_DEVICE_CUSTOM_PROPERTY_PAGE(void* handle, void* page, uintptr_t argument) {
  if (!AreSet(page)) return status::InvalidArgument;
  return OnDevice(handle, [&](CAVManager& device) {
    WriteLog("ORVA_GET_DEVICE_CUSTOM_PROPERTY_PAGE( %08X, %08X, %d )", handle, page, argument);
    const Hardware parts = device.Parts();
    if (parts.video < 0 || parts.model.Is(NoPropertyPage)) return FailWithout("video");
    return Fail(status::Failed, "no driver of this system has a dialog of properties");
  });
}
