#include "device/hardware/card.h"

#include "core/runtime/configuration.h"
#include "device/hardware/properties.h"
#include "engine/api/codec.h"
#include "engine/component_names.h"
#include "engine/engine.h"

#include <algorithm>
#include <utility>

namespace orva::device {
namespace {

void Destroy(EngineHandle& component) {
  if (component >= 0) LUMSDK_DESTROY(std::exchange(component, NoComponent));
}

template <class Record>
bool Create(EngineHandle& component, const std::string& name, uint32_t index, const Record& record) {
  Destroy(component);
  component = std::max(LUMSDK_CREATE(name.c_str(), index, record), NoComponent);
  return component >= 0;
}

bool CreateCapture(EngineHandle& component, CaptureName::Part part, const std::string& device, uint32_t index,
                   const CaptureRecord& record) {
  return Create(component, CaptureName{part, device}.Text(), index, record);
}

} // namespace

std::array<bool, StreamCount> SwitchedOnStreams(const Hardware& parts) {
  const bool areOn = ReadProperty(parts.video, property::EncodersAreOff) == 0;
  return {areOn, areOn && ReadProperty(parts.video, property::SecondStreamIsOn) == 1 &&
                     ReadProperty(parts.video, property::EncoderChips) > 0};
}

bool Card::Open(const std::string& deviceName, uint32_t deviceIndex, const ViewWindow& deviceView,
                const SampleRoutes& sampleRoutes) {
  name = deviceName;
  camera = default_names::Camera();
  index = deviceIndex;
  view = deviceView;
  routes = sampleRoutes;
  parts.model.family = FamilyOfName(name).value_or(family::Lr4627);
  if (parts.model.family == family::SoundCard) {
    uint32_t isFree = 0; // One in use can still become a part of another device.
    return OpenSoundCard(input::FirstSoundCard, index) && LUMSDK_GET_SIGNAL_LOCK(parts.audio, &isFree) && isFree;
  }
  if (!OpenVideo()) return false;
  parts.model.identity = ReadProperty(parts.video, property::Identity);
  parts.model.identity = RepairIdentity(parts.model);
  return OpenAudioAtStart() && OpenEncoders();
}

void Card::Close() {
  if (parts.video >= 0 && parts.model.Is(FollowsInput)) {
    LUMSDK_SET_CUSTOM_PROPERTY(parts.video, property::FollowInput, 0);
    if (ReadProperty(parts.video, property::ToneMapping) != 1)
      LUMSDK_SET_CUSTOM_PROPERTY(parts.video, property::ToneMapping, 1);
  }
  for (EngineHandle* component : {&parts.audio, &parts.video, &parts.encoders[0], &parts.encoders[1]})
    Destroy(*component);
  CloseDeinterlacer();
}

CapturePin Card::Pin(SampleCallback callback) const {
  return {view.handle, callback, view.stretch == 0, view.displayMode, routes.context};
}

bool Card::OpenVideo() {
  const CaptureRecord video = {{Pin(routes.video)}};
  switch (parts.model.family) {
    case family::Camera:
      return CreateCapture(parts.video, CaptureName::Video, camera, index, video);
    case family::Desktop:
      return CreateCapture(parts.video, CaptureName::Video, capture_device::Desktop, 0, video);
    case family::Kvm:
      return CreateCapture(parts.video, CaptureName::Video, capture_device::Kvm, index, video);
    case family::Hid:
      return CreateCapture(parts.video, CaptureName::Video, capture_device::Hid, index, video);
  }
  if (parts.model.Is(OneComponent))
    return CreateCapture(parts.video, CaptureName::CardVideo, name, index,
                         CaptureRecord{{Pin(routes.video), Pin(routes.audio), Pin(routes.streams[0])}});
  return CreateCapture(parts.video, CaptureName::CardVideo, name, index,
                       configuration.capturesVideo ? video : CaptureRecord{});
}

bool Card::OpenAudioAtStart() {
  const Model& model = parts.model;
  if (OpenOwnAudio() || model.Is(NoOwnAudio) || model.Is(OpensWithoutAudio)) return true;
  return model.Is(MayLackAudio) && model.Is(SilentVariant) && !configuration.capturesAudio;
}

bool Card::OpenOwnAudio() {
  Destroy(parts.audio);
  soundCard.clear();
  if (parts.model.Is(OneComponent)) return true;
  if (parts.model.Is(NoOwnAudio)) return false;
  CapturePin pin = {.window = view.handle, .callback = routes.audio, .context = routes.context};
  if (parts.model.family == family::Camera)
    return CreateCapture(parts.audio, CaptureName::Audio, camera, index, CaptureRecord{{pin}});
  pin.keepAspect = parts.model.Is(UsbBridges) && parts.model.Is(AudioPinKeepsAspect);
  return CreateCapture(parts.audio, CaptureName::CardAudio, name, index,
                       CaptureRecord{{configuration.capturesAudio ? pin : CapturePin{}}});
}

bool Card::OpenSoundCard(uint32_t audioInput, uint32_t cardIndex) {
  const std::string wanted = default_names::SoundCard(audioInput);
  if (parts.audio >= 0 && soundCard == wanted) return true;
  soundCard = wanted;
  const CapturePin pin = {.window = view.handle, .callback = routes.soundCard, .context = routes.context};
  return CreateCapture(parts.audio, CaptureName::Audio, soundCard, cardIndex, CaptureRecord{{pin}});
}

bool Card::OpenEncoders() {
  const Model& model = parts.model;
  if (model.Is(OneComponent)) return true;
  bool hasMain = EncoderStreams(model) >= 1 && (model.Is(PreviewThroughEncoder) || !model.Is(NoEncoder));
  bool hasSecond = EncoderStreams(model) >= 2 && !model.Is(NoSecondEncoder);
  if (model.Is(SwitchableEncoders)) {
    const auto [isMainOn, isSecondOn] = SwitchedOnStreams(parts);
    hasMain = hasMain && isMainOn;
    hasSecond = hasSecond && isSecondOn;
  }
  return (!hasMain || !configuration.opensMainStream || OpenEncoder(0)) &&
         (!hasSecond || !configuration.opensSecondStream || OpenEncoder(1));
}

bool Card::OpenEncoder(uint32_t stream) {
  CaptureRecord record = {{{.callback = routes.streams[stream], .context = routes.context}}};
  if (parts.model.Is(PreviewThroughEncoder)) record = {{Pin(routes.streams[stream]), Pin(routes.video)}};
  if (!CreateCapture(parts.encoders[stream], CaptureName::CardEncoder, name, index, record)) return false;
  // Both streams have one name: the format tells the engine which one this is.
  if (stream == 1) LUMSDK_SET_FORMAT(parts.encoders[stream], color::X264, 960, 540, 24, 60.0);
  return true;
}

void Card::CloseEncoder(uint32_t stream) { Destroy(parts.encoders[stream]); }

bool Card::OpenDeinterlacer() {
  return Create(parts.deinterlacer, DeinterlacerName, uint32_t(parts.video), DeinterlacerRecord{});
}

void Card::CloseDeinterlacer() { Destroy(parts.deinterlacer); }

void Card::Run() {
  for (const EngineHandle component : {parts.video, parts.encoders[0], parts.encoders[1], parts.audio})
    LUMSDK_RUN(component);
  if (parts.model.Is(HasStandby)) LUMSDK_SET_CUSTOM_PROPERTY(parts.video, property::Standby, 0);
}

void Card::Stop() {
  if (parts.model.Is(HasStandby)) LUMSDK_SET_CUSTOM_PROPERTY(parts.video, property::Standby, 1);
  for (const EngineHandle component : {parts.video, parts.encoders[0], parts.encoders[1], parts.audio})
    LUMSDK_STOP(component);
}

uint32_t Card::AudioBlockBytes() const {
  return FamilyOfName(name) ? FindFamily(parts.model.family).audioBlockBytes : 0;
}

} // namespace orva::device
