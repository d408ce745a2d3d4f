// This file holds the settings of a device that take more than one call of the engine.
#include "core/api/export.h"
#include "core/runtime/configuration.h"
#include "device/device.h"
#include "device/hardware/data_upload.h"
#include "device/hardware/inputs.h"
#include "device/hardware/properties.h"
#include "engine/api/codec.h"
#include "engine/engine.h"
#include "include/orva/device.h"

#include <utility>

namespace orva::device {
namespace {

constexpr uint32_t LargestSide = 16384, MostAncillaryLines = 1024;

bool IsUsable(const VideoFormat& format) {
  if (!IsInRange("width", format.size.width, 0, LargestSide) ||
      !IsInRange("height", format.size.height, 0, LargestSide))
    return false;
  constexpr double Slowest = 0.5, Fastest = 1000; // a slower signal counts as none
  return !format.frameRate || (format.frameRate >= Slowest && format.frameRate <= Fastest) ||
         Reject("the frame rate is %.3f, not 0 or 0.5..1000", format.frameRate);
}

// The desktop and cameras deliver just the size that is asked for. A card may keep its own.
bool CanDeliver(const Model& model, uint32_t colorSpace, Size size) {
  if (!model.Is(FormatIsReported) || !size.IsSet()) return true;
  const uint32_t delivered = DeliveredColorSpace(AcceptedColorSpace(model, colorSpace));
  return IsPackedFormat(delivered, size.width, size.height) ||
         Reject("%u x %u is no size for frames of color space %08X", size.width, size.height, delivered);
}

// The device chooses each value that is 0.
bool IsUsable(const PcmFormat& format) {
  const PcmFormat whole = {format.channels ? format.channels : 2, format.bitsPerSample ? format.bitsPerSample : 16,
                           format.sampleRate ? format.sampleRate : 48000};
  return IsPcmFormat(whole) || Reject("%u channels of %u bits at %u Hz are no PCM format", whole.channels,
                                      whole.bitsPerSample, whole.sampleRate);
}

void SendForcedFormat(const Hardware& parts, uint32_t colorSpace, const VideoFormat& format, bool followsSignal) {
  const Model& model = parts.model;
  const bool scales = format.size.IsSet() && (model.Is(ScalesOutput) || model.Is(ScalesStream));
  if (scales)
    LUMSDK_SET_CUSTOM_PROPERTY(parts.video, property::OutputSize,
                               format.size.width << 16 | format.size.height * (format.interlaced ? 2 : 1));
  if ((model.Is(ScalesOutput) && (scales || colorSpace)) || (model.Is(ForcesColorOnly) && colorSpace))
    LUMSDK_SET_CUSTOM_PROPERTY(parts.video, property::OutputIsForced, 1);
  if (!model.Is(ScalesStream)) return;
  LUMSDK_SET_CUSTOM_PROPERTY(parts.video, property::FollowInput, 0);
  if (followsSignal && !scales) LUMSDK_SET_CUSTOM_PROPERTY(parts.video, property::FollowInput, 1);
}

// The result is true when the change takes effect only with a new format.
bool SendDeinterlacing(const Hardware& parts, const SourceSettings& settings, bool isInterlaced) {
  const auto code =
      DeinterlaceCode(parts.model, settings.deinterlaceEnabled == 1, isInterlaced, settings.deinterlaceMethod);
  if (code) {
    LUMSDK_SET_CUSTOM_PROPERTY(parts.video, property::Deinterlacing, *code);
    return parts.model.Is(RestartsToDeinterlace);
  }
  LUMSDK_DI_DEINTERLACE_METHOD(parts.deinterlacer, settings.deinterlaceMethod);
  LUMSDK_STOP(parts.deinterlacer); // A stop makes the deinterlacer forget the fields that it has seen.
  LUMSDK_RUN(parts.deinterlacer);
  return parts.model.Is(DeinterlacesInput) && settings.forcedVideo.size.IsSet();
}

EngineHandle ComponentOfProperty(const Hardware& parts, uint32_t id) {
  return parts.model.Is(AudioPartProperty) && id == property::OfTheAudioPart ? parts.audio : parts.Main();
}

bool IsChange(uint32_t wanted, uint32_t stored) { return wanted != Keep && wanted != stored; }

} // namespace

// The source is stopped, and the change is made under the device lock. The monitor then detects the signal again and
// runs the source.
template <class Change>
void CAVManager::ChangeFormat(Change change) {
  {
    CAVLive::Halt halt(live);
    const auto stopped = halt.Stop();
    change();
    live.ClearFormat();
    monitor.ForgetSignal();
  }
  monitor.Wake();
}

template <class Change>
Status CAVManager::TryChangeFormat(Change change) {
  Status result = status::Success;
  ChangeFormat([&] { result = StatusOfCall(change); });
  return result;
}

// ---- Inputs

uint32_t CAVManager::GetVideoInput() {
  const std::lock_guard guard(live.lock);
  return monitor.IsScanning() ? input::Automatic : live.settings.videoInput;
}

Status CAVManager::SetVideoInput(uint32_t wanted) {
  if (!IsBelow("the video input", wanted, input::VideoCount)) return status::InvalidArgument;
  if (Parts().video < 0) return FailWithout("video");
  if (wanted != input::Automatic)
    return TryChangeFormat([&] {
      monitor.SetScanning(false);
      return SelectVideoInput(live.card.Parts(), live.settings, wanted, false);
    });
  {
    const std::lock_guard guard(live.lock);
    monitor.SetScanning(true);
  }
  monitor.Wake();
  return status::Success;
}

Status CAVManager::SetAudioInput(uint32_t wanted) {
  if (!IsInRange("the audio input", wanted, 0, input::SecondSoundCard)) return status::InvalidArgument;
  return TryChangeFormat([&] { return SelectAudioInput(live.card, live.settings, wanted); });
}

// ---- Formats

Status CAVManager::SetVideoStandard(uint32_t standard) {
  const Hardware parts = Parts();
  if (parts.video < 0) return FailWithout("video");
  if (standard == ORVA_STANDARD_AUTOMATIC && NeedsChosenStandard(parts.model))
    return Fail(status::NotSupported, "this device can't detect the video standard: choose one");
  ChangeSettings([&](SourceSettings& settings, const Hardware& parts) {
    settings.videoStandard = standard;
    if (parts.model.Is(ReportsChanges)) LUMSDK_SET_STANDARD(parts.video, standard);
  });
  monitor.Wake();
  return status::Success;
}

Status CAVManager::SetVideoDefaultOutputFormat(uint32_t colorSpace, const VideoFormat& format) {
  if (Parts().video < 0) return FailWithout("video");
  if (!IsUsable(format) || !CanDeliver(Parts().model, colorSpace, format.size)) return status::InvalidArgument;
  return TryChangeFormat([&] {
    SendForcedFormat(live.card.Parts(), colorSpace, format, monitor.FollowsSignal());
    live.settings.requestedColorSpace = live.settings.captureColorSpace = colorSpace;
    live.settings.forcedVideo = format;
    live.settings.isVideoAskedFor = true;
  });
}

Status CAVManager::SetAudioDefaultOutputFormat(const PcmFormat& format) {
  if (Parts().audio < 0) return FailWithout("audio");
  if (!IsUsable(format)) return status::InvalidArgument;
  return TryChangeFormat([&] { live.settings.forcedAudio = format; });
}

Status CAVManager::SetAncillaryLines(uint32_t lines) {
  if (!IsInRange("the number of lines", lines, 0, MostAncillaryLines)) return status::InvalidArgument;
  return TryChangeFormat([&] {
    LUMSDK_SET_CUSTOM_PROPERTY(live.card.Parts().video, property::AncillaryLines, lines);
    LUMSDK_SET_CUSTOM_PROPERTY(live.card.Parts().video, property::AncillaryIsOn, lines != 0);
    live.settings.ancillaryLines = lines;
  });
}

void CAVManager::SetDeinterlacing(uint32_t SourceSettings::*setting, uint32_t value) {
  bool needsNewFormat = false;
  ChangeSettings([&](SourceSettings& settings, const Hardware& parts) {
    if (parts.model.Is(NoDeinterlaceSettings) || std::exchange(settings.*setting, value) == value) return;
    needsNewFormat = SendDeinterlacing(parts, settings, live.Format().video.interlaced == 1);
  });
  if (needsNewFormat) ChangeFormat([] {});
}

void CAVManager::SetVideoHdr(uint32_t hdr) {
  if (hdr == Settings().hdrMode) return;
  ChangeFormat([&] {
    const EngineHandle video = live.card.Parts().video;
    live.settings.hdrMode = hdr;
    live.settings.requestedColorSpace = live.settings.captureColorSpace = hdr ? color::P010 : 0;
    LUMSDK_SET_CUSTOM_PROPERTY(video, property::HdrRange, hdr ? 3 : 2);
    LUMSDK_SET_CUSTOM_PROPERTY(video, property::HdrSignalling, hdr ? 1 : 2);
    LUMSDK_SET_CUSTOM_PROPERTY(video, property::ToneMapping, !hdr);
  });
}

// This doesn't change the signal, so a running device goes on with its recordings and the host gets no callback.
void CAVManager::SetVideoPreviewPropertyEx(uint32_t scale, uint32_t frameSkip, uint32_t maxFrameRate) {
  const PathSetup source = live.Setup();
  const bool scales = source.parts.model.Is(ScalesPreview) && IsChange(scale, source.settings.fieldMode);
  const bool skips =
      source.parts.model.Is(SkipsPreviewFrames) &&
      (IsChange(frameSkip, source.settings.frameSkip) || IsChange(maxFrameRate, source.settings.maxFrameRate));
  const auto store = [&] {
    if (scales) live.settings.fieldMode = scale;
    if (skips && frameSkip != Keep) live.settings.frameSkip = frameSkip;
    if (skips && maxFrameRate != Keep) live.settings.maxFrameRate = maxFrameRate;
  };
  if (!scales && !skips) return;
  if (!source.run) {
    ChangeFormat(store);
    return;
  }
  {
    CAVLive::Halt halt(live, CAVLive::Halt::Quietly);
    const auto stopped = halt.Stop();
    store();
    if (live.Format().IsSet()) live.SetFormat(live.Format());
    live.Publish();
  }
  monitor.Wake();
}

Status CAVManager::SetHardwareEncoderProperty(uint32_t stream, const EncoderSettings& values, bool isExtended) {
  const std::lock_guard guard(live.lock);
  const Hardware& parts = live.card.Parts();
  if (!BoardEncoder::IsStream(parts.model, stream))
    return Fail(status::InvalidArgument, "the device has no encoder stream %u", stream);
  return live.board.Set(parts, live.Format().video.size, stream, values, isExtended);
}

// ---- Audio

Status CAVManager::SetSoundRenderer(const SoundRenderer& renderer) {
  if (Parts().audio < 0) return FailWithout("audio");
  ChangeSettings([&](SourceSettings& settings, const Hardware& parts) {
    settings.soundRenderer = renderer;
    LUMSDK_SET_AUDIO_SOUND_RENDERER(parts.audio, renderer, 0);
  });
  return status::Success;
}

void CAVManager::SetVolume(int32_t volume) {
  ChangeSettings([&](SourceSettings& settings, const Hardware& parts) {
    settings.volume = Volume(volume);
    ApplyVolume(parts, settings);
  });
}

// ---- Numbered properties

Status CAVManager::GetDeviceCustomProperty(uint32_t id, uint32_t* value) {
  const Hardware parts = Parts();
  if (id != property::ColorFix || parts.video < 0)
    return Ask(ComponentOfProperty(parts, id), LUMSDK_GET_CUSTOM_PROPERTY, id, value);
  *value = Settings().colorFixKind;
  return status::Success;
}

Status CAVManager::SetDeviceCustomProperty(uint32_t id, uint32_t value) {
  const Hardware parts = Parts();
  const auto send = [&] { return Ask(ComponentOfProperty(parts, id), LUMSDK_SET_CUSTOM_PROPERTY, id, value); };
  if (parts.video < 0) return send();
  if (id == property::ColorFix) {
    ChangeSettings([&](SourceSettings& settings, const Hardware&) { settings.colorFixKind = value; });
    return status::Success;
  }
  if (id == property::ChangesFormat && parts.model.Is(UsbBridges)) return TryChangeFormat(send);
  if (id == property::KeptOverRuns && parts.model.Is(ForgetsPropertyAtRun))
    ChangeSettings([&](SourceSettings& settings, const Hardware&) { settings.savedProperty243 = value; });
  const Status result = send();
  if (parts.model.Is(SwitchableEncoders)) SwitchEncoders(id);
  return result;
}

// Some properties of a card switch its encoders on and off. The streams have to be opened and closed to match.
void CAVManager::SwitchEncoders(uint32_t id) {
  if (id != property::SecondStreamIsOn && id != property::EncoderChips && id != property::EncodersAreOff) return;
  const Hardware parts = Parts();
  const std::array<bool, StreamCount> areOn = SwitchedOnStreams(parts);
  const bool mayChange[] = {configuration.opensMainStream && id == property::EncodersAreOff,
                            configuration.opensSecondStream != 0};
  for (uint32_t stream = 0; stream < StreamCount; ++stream) {
    if (!mayChange[stream] || areOn[stream] == (parts.encoders[stream] >= 0)) continue;
    ChangeFormat([&] {
      live.card.CloseEncoder(stream);
      if (areOn[stream]) live.card.OpenEncoder(stream);
    });
  }
}

Status CAVManager::SetDeviceCustomPropertyEx(uint32_t id, const void* data, uint32_t size) {
  const Hardware parts = Parts();
  if (parts.video >= 0 && IsUpload(parts, id)) return UploadDataFile(parts.video, id, static_cast<const char*>(data));
  return Ask(parts.video, LUMSDK_SET_CUSTOM_PROPERTY_EX, id, data, size);
}

} // namespace orva::device
