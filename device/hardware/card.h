// A Card is the engine components of one capture device, and SourceSettings is what its host has set. The device lock
// guards both. Hardware and SourceSettings are plain values, so a copy can be used after the lock is released.
#pragma once

#include "core/view/view_settings.h"
#include "device/hardware/family_table.h"
#include "engine/api/capture.h"
#include "engine/api/display.h"
#include "include/orva/device.h"

#include <array>
#include <string>

namespace orva::device {

struct Hardware {
  Model model;
  EngineHandle video = NoComponent, audio = NoComponent, deinterlacer = NoComponent;
  std::array<EngineHandle, StreamCount> encoders = {NoComponent, NoComponent};

  EngineHandle Display() const { return model.Is(PreviewThroughEncoder) ? encoders[0] : video; }
  // This component represents the device. A sound card has no video component.
  EngineHandle Main() const { return model.family == family::SoundCard ? audio : video; }
  bool HasAudio() const { return audio >= 0 || model.Is(OneComponent); }
  bool HasStream(uint32_t stream) const { return encoders[stream] >= 0 || (stream == 0 && model.Is(OneComponent)); }
  bool HalvesFrameRate(double pixelRate) const { return device::HalvesFrameRate(model, encoders[1] >= 0, pixelRate); }
};

// Properties of some cards switch their encoders on and off. The result says which streams are on.
std::array<bool, StreamCount> SwitchedOnStreams(const Hardware& parts);

struct SourceSettings {
  uint32_t videoStandard = ORVA_STANDARD_AUTOMATIC;
  uint32_t requestedColorSpace = 0, captureColorSpace = 0; // 0: left to the device
  VideoFormat forcedVideo;                                 // zeros: detected
  PcmFormat forcedAudio;
  VideoFormat reportedVideo;    // Only sources that report their format at creation have this.
  bool isVideoAskedFor = false; // The host has asked for a format, if only for zeros.
  uint32_t videoInput = 0, audioInput = 0;
  uint32_t videoInputConfig = 0, audioInputConfig = 0; // masks of inputs that the host has set; 0: the device's own
  uint32_t deinterlaceEnabled = 0, deinterlaceMethod = 0;
  uint32_t fieldMode = 0, frameSkip = 0, maxFrameRate = 0; // These apply to the preview. `fieldMode` is its scale.
  uint32_t ancillaryLines = 0;
  uint32_t hdrMode = 0, colorFixKind = 0;
  uint32_t savedProperty243 = 0;
  Volume volume;
  SoundRenderer soundRenderer;
  uint32_t noiseRemovalLevel = 0;
};

// The components deliver their samples to these callbacks.
struct SampleRoutes {
  SampleCallback video, audio, soundCard;
  std::array<SampleCallback, StreamCount> streams;
  void* context;
};

class Card {
 public:
  Card() = default;
  ~Card() { Close(); }
  Card(const Card&) = delete;
  Card& operator=(const Card&) = delete;

  // The result is false when a component that the device needs can't be created.
  bool Open(const std::string& name, uint32_t index, const ViewWindow& view, const SampleRoutes& routes);
  void Close();

  // Each of these replaces the audio component, unless it is that sound card already.
  bool OpenOwnAudio();
  bool OpenSoundCard(uint32_t audioInput, uint32_t index = 0);

  bool OpenEncoder(uint32_t stream);
  void CloseEncoder(uint32_t stream);
  bool OpenDeinterlacer();
  void CloseDeinterlacer();

  void Run();
  void Stop();

  const Hardware& Parts() const { return parts; }
  uint32_t Index() const { return index; }
  WindowHandle Window() const { return view.handle; }
  uint32_t AudioBlockBytes() const; // size of the blocks into which the card's own audio is cut; 0: as it comes

 private:
  CapturePin Pin(SampleCallback callback) const;
  bool OpenVideo();
  bool OpenAudioAtStart();
  bool OpenEncoders();

  Hardware parts;
  std::string name;
  std::string camera;    // what "CAMERA" stood for when the device was opened
  std::string soundCard; // the one that is the audio component; empty: it is the device's own
  uint32_t index = 0;
  ViewWindow view;
  SampleRoutes routes = {};
};

// A card that has just been opened is given its family's properties. The result is the settings that it starts with.
SourceSettings ApplyPresets(const Card& card);

// These names say what "CAMERA", "SOUNDCARD" and the audio inputs 2 and 3 open. They hold for the whole process and are
// safe from any thread.
namespace default_names {
std::string Camera();
std::string SoundCard(uint32_t audioInput);
// A name that is null or empty changes nothing. The result is false, and nothing changes, when one is too long.
bool SetCamera(const char* name);
bool SetSoundCards(const char* first, const char* second);
} // namespace default_names

} // namespace orva::device
