// The capture side of the engine has the desktop, cameras, sound cards, and simulated capture cards.
//
// A component handles the library's calls on the caller's thread. Each run creates a SampleSource in the current
// format. A CaptureOutput reads it on a thread of its own, calls the library back, and passes the frames and audio
// blocks that the callback accepts to the display or the audio output. (A "sample" here is whatever one callback
// delivers.)
#pragma once

#include "engine/capture/capture_output.h"
#include "engine/component_names.h"
#include "engine/output/audio_output.h"
#include "engine/output/display.h"
#include "platform/camera.h"

namespace orva {

// This bit in the value of a proc-amp property means that the device chooses the value itself.
inline constexpr uint32_t AutomaticControl = 0x80000000;

// The factories touch no device: Open does.
std::shared_ptr<Component> CreateDesktopCapture(const CapturePin& pin);
std::shared_ptr<Component> CreateCameraCapture(std::string_view name, uint32_t index, const CapturePin& pin);
std::shared_ptr<Component> CreateSoundCardCapture(std::string_view name, const CapturePin& pin);
std::shared_ptr<Component> CreateMicrophoneCapture(const platform::CameraEntry& camera, const CapturePin& pin);
// The index counts the cameras whose names hold the text. The camera's microphone goes by the same name and index.
std::optional<platform::CameraEntry> FindCamera(const std::string& name, uint32_t index);
// The result is the name that ALSA has for it; `before` is the one that it had last.
std::optional<std::string> MicrophoneOf(const std::string& cameraPath, const std::string& before = {});
bool NamesDesktop(); // the environment does
bool HasDesktop();   // and it responds

inline size_t DeliveredBytes(const FrameFormat& format) {
  return FrameBytes(DeliveredColorSpace(format.colorSpace), format.width, format.height);
}
inline LibavFrame DescribeDelivered(const FrameFormat& format, const uint8_t* frame) {
  return DescribeFrame(DeliveredColorSpace(format.colorSpace), format.width, format.height, frame);
}
bool IsCaptureFormat(const FrameFormat& format);
// Scales a picture to a delivered frame. It keeps its shape, between black edges.
bool FitPicture(FrameScaler& scaler, const LibavFrame& picture, const FrameFormat& format, uint8_t* to);

// ---- What a capture component may offer besides its samples

class SignalLock {
 public:
  virtual ~SignalLock() = default;
  virtual bool HasSignal() = 0;
};

class InputSelector {
 public:
  virtual ~InputSelector() = default;
  virtual uint32_t Input() = 0;
  virtual uint32_t InputCount() { return 1; }
  virtual bool SelectInput(uint32_t input) = 0;
};

class AnalogStandards { // as masks
 public:
  virtual ~AnalogStandards() = default;
  virtual uint32_t Standard() = 0;
  virtual void SetStandard(uint32_t mask) = 0;
  virtual uint32_t DetectStandard() = 0;
};

class CustomProperties {
 public:
  virtual ~CustomProperties() = default;
  virtual bool GetProperty(uint32_t id, void* buffer, uint32_t bytes) = 0;
  virtual bool SetProperty(uint32_t id, const void* buffer, uint32_t bytes) = 0;
};

// All sources of frames share the format, the output and the preview.
class VideoCapture : public DisplayingComponent, public TakesVideoFormat, public DeviceControls {
 public:
  bool Run() override;
  void Stop() override { output.Stop(); }
  void Close() override;

  bool SetVideoFormat(const FrameFormat& wanted) override { return SetFormat(wanted); }
  FrameFormat Format();
  virtual std::vector<FrameFormat> OutputFormats() = 0;

  // Not every device has controls.
  bool GetControl(ControlGroup, uint32_t, uint32_t*, uint32_t*) override { return false; }
  bool SetControl(ControlGroup, uint32_t, uint32_t, uint32_t) override { return false; }
  bool GetControlRange(ControlGroup, uint32_t, uint32_t*, uint32_t*, uint32_t*) override { return false; }

 protected:
  explicit VideoCapture(const CapturePin& pin);
  virtual std::shared_ptr<SampleSource> CreateSource(const FrameFormat& format) = 0;
  bool SetFormat(const FrameFormat& wanted);

 private:
  CaptureOutput::Feed MakeFeed();

  const bool isWanted; // a component without callback and window only serves queries
  std::mutex lock;     // guards the format
  FrameFormat format;
  CaptureOutput output;
};

// All sources of audio share the format, the output and the playing.
class AudioCapture : public Component, public TakesAudioFormat, public PlaysAudio {
 public:
  bool Run() override;
  void Stop() override;
  void Close() override;

  bool SetAudioFormat(const PcmFormat& wanted) override;
  PcmFormat Format();
  AudioOutput* AudioOutputOf(uint32_t stream) override { return stream == 0 ? speaker.get() : nullptr; }

 protected:
  explicit AudioCapture(const CapturePin& pin) : output("orva-sound", pin) {}
  // What a speaker plays would come back to it, ever louder.
  virtual bool IsHeardAlready() const { return false; }
  virtual std::shared_ptr<SampleSource> CreateSource(const PcmFormat& format) = 0;

 private:
  CaptureOutput::Feed MakeFeed();

  const std::shared_ptr<AudioOutput> speaker = std::make_shared<AudioOutput>();
  std::mutex lock; // guards the format
  PcmFormat format = UsualAudio;
  CaptureOutput output;
};

} // namespace orva
