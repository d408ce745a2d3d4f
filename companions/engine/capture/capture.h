// The capture side of the engine: the desktop, cameras, sound cards, and simulated capture cards.
//
// A component handles the library's calls on the caller's thread. Each run creates a SampleSource in the current
// format. A CaptureOutput reads it on a thread of its own, calls the library back, and passes the frames and audio
// blocks that the callback accepts to the display or the audio output. (A "sample" here is whatever one callback
// delivers.)
#pragma once

#include "companions/engine/capture/capture_output.h"
#include "companions/engine/output/display.h"
#include "companions/engine/output/audio_output.h"

namespace orva {

// The names that stand for "whichever the machine has" until the host chooses a device.
inline constexpr std::string_view AnyCamera = "Camera", AnySoundCard = "High";
// In the value of a proc-amp property: the device chooses the value itself.
inline constexpr uint32_t AutomaticControl = 0x80000000;

// The factories touch no device: Open does.
std::shared_ptr<Component> CreateDesktopCapture(const CapturePin& pin);
std::shared_ptr<Component> CreateCameraCapture(std::string_view name, uint32_t index, const CapturePin& pin);
std::shared_ptr<Component> CreateSoundCardCapture(std::string_view name, const CapturePin& pin);
std::string DesktopName(); // of the X11 display; empty: none is named
bool HasDesktop();         // its server responds

// For getters that cannot fail.
inline bool Return(uint32_t* result, uint32_t value) {
  *result = value;
  return true;
}

struct VideoFormat {
  uint32_t colorSpace = 0, width = 0, height = 0;
  double frameRate = 0;

  // Frames that travel as JPEG are delivered decoded.
  uint32_t Delivered() const { return colorSpace == color::Mjpg ? color::Yv12 : colorSpace; }
  size_t Bytes() const { return FrameBytes(Delivered(), width, height); }
  LibavFrame Describe(const uint8_t* frame) const { return DescribeFrame(Delivered(), width, height, frame); }
  bool IsValid() const;
  bool operator==(const VideoFormat&) const = default;
};

// What all sources of frames share: the format, the output and the preview.
class VideoCapture : public DisplayingComponent {
 public:
  bool TakesWindowSlot() const override { return true; }
  std::string IndexClass(const ComponentRequest&) const override { return {}; }
  bool Run() override;
  void Stop() override { output.Stop(); }
  void Close() override;

  bool SetVideoFormat(uint32_t code, uint32_t width, uint32_t height, uint32_t bitsPerPixel, double rate) override;
  bool GetVideoFormat(uint32_t* colorSpace, uint32_t* width, uint32_t* height, uint32_t* bitsPerPixel,
                      double* rate) override;
  bool GetNumberOfOutputFormats(uint32_t* count) override;
  bool GetVideoOutputFormat(uint32_t index, uint32_t* colorSpace, uint32_t* width, uint32_t* height,
                            double* rate) override;

 protected:
  explicit VideoCapture(const CapturePin& pin);
  virtual std::vector<VideoFormat> OutputFormats() = 0;
  virtual std::shared_ptr<SampleSource> CreateSource(const VideoFormat& format) = 0;
  VideoFormat Format();
  bool SetFormat(const VideoFormat& wanted);

 private:
  CaptureOutput::Feed MakeFeed();

  const bool isWanted; // a component without callback and window only serves queries
  std::mutex lock;     // guards the format
  VideoFormat format;
  CaptureOutput output;
};

// What all sources of audio share: the format, the output and the playing.
class AudioCapture : public Component {
 public:
  std::string IndexClass(const ComponentRequest&) const override { return {}; }
  bool Run() override;
  void Stop() override;
  void Close() override;

  bool SetAudioFormat(uint32_t channels, uint32_t bitsPerSample, uint32_t sampleRate, uint32_t, uint32_t) override;
  bool GetAudioFormat(uint32_t* channels, uint32_t* bitsPerSample, uint32_t* sampleRate) override;
  bool GetNumberOfOutputFormats(uint32_t* count) override;
  bool GetAudioOutputFormat(uint32_t index, uint32_t* channels, uint32_t* bitsPerSample, uint32_t* sampleRate) override;
  bool SetVolume(uint32_t level) override;
  bool SetAudioOutput(uint32_t number) override;

 protected:
  explicit AudioCapture(const CapturePin& pin) : output("orva-sound", pin) {}
  virtual std::shared_ptr<SampleSource> CreateSource(const HostPcm& format) = 0;

 private:
  HostPcm Format();
  CaptureOutput::Feed MakeFeed();

  const std::shared_ptr<AudioOutput> speaker = std::make_shared<AudioOutput>();
  std::mutex lock; // guards the format
  HostPcm format = UsualAudio;
  CaptureOutput output;
};

} // namespace orva
