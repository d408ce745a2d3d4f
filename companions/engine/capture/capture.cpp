/*
 * Turns a host's request for a capture device into a component, and holds the behaviour that video
 * and audio components share. The factory picks a class by the requested name, and that class
 * later supplies its source through CreateSource. Run hands the output a function that builds a
 * Feed, which pairs a new source with the step that shows or plays its samples. Setting a
 * different format stores it under the lock and then restarts the output, so that the next feed is
 * built for it.
 */
#include "companions/engine/capture/capture.h"

#include "companions/engine/capture/simulated/components.h"
#include "companions/log.h"

#include <utility>

namespace orva {
namespace {

// Every source converts, so these are only the ones that hosts are offered.
constexpr HostPcm offeredAudioFormats[] = {{2, 16, 48000}, {2, 16, 44100}, {2, 16, 32000}, {1, 16, 48000},
                                           {1, 16, 44100}, {1, 16, 16000}, {1, 16, 8000}};

void Unpack(const VideoFormat& format, uint32_t* colorSpace, uint32_t* width, uint32_t* height, double* rate) {
  *colorSpace = format.colorSpace;
  *width = format.width;
  *height = format.height;
  *rate = format.frameRate;
}

void Unpack(const HostPcm& format, uint32_t* channels, uint32_t* bitsPerSample, uint32_t* sampleRate) {
  *channels = format.channels;
  *bitsPerSample = format.bitsPerSample;
  *sampleRate = format.sampleRate;
}

std::shared_ptr<Component> CreateNamedCapture(const ComponentRequest& request) {
  // The caller must have checked that request.capture is not null, as CreateCapture does.
  const CapturePin& pin = request.capture->pins[0];
  if (const auto name = NameInBrackets(request.name, "Tolvek Brisan Audio Capture"); !name.empty()) {
    // A scripted device goes before a real one of the same name; the machine's own card is used
    // only when no script matches.
    const auto scripted = simulated::CreateSoundCard(name, request);
    return scripted ? scripted : CreateSoundCardCapture(name, pin);
  }
  if (const auto name = NameInBrackets(request.name, "Tolvek Brisan Video Capture"); !name.empty()) {
    if (name == "Desktop") return CreateDesktopCapture(pin);
    if (name == "KVM" || name == "HID") return simulated::CreateCardPart(name, request); // they need a switch box
    const auto scripted = simulated::CreateCamera(name, request);
    return scripted ? scripted : CreateCameraCapture(name, request.index, pin);
  }
  // A name in neither bracketed form is passed on whole, because the card factory itself cuts off
  // the endings for sound and encoder.
  return simulated::CreateCardPart(request.name, request);
}

} // namespace

std::shared_ptr<Component> CreateCapture(const ComponentRequest& request) {
  std::shared_ptr<Component> component = request.capture ? CreateNamedCapture(request) : nullptr;
  if (!component)
    CompanionLog("Capture( %s, %u ) FAIL!! NO SUCH DEVICE", std::string(request.name).c_str(), request.index);
  return component;
}

// The colour space is judged as delivered, so Mjpg has to pass as Yv12. A default format fails
// because its rate of 0 is below 0.1, and a rate of NaN fails because it compares false with both
// limits.
bool VideoFormat::IsValid() const {
  constexpr uint32_t LongestSide = 16384;
  constexpr double LowestRate = 0.1, HighestRate = 1000;
  return IsFrameFormat(Delivered(), width, height) && width <= LongestSide && height <= LongestSide &&
         frameRate >= LowestRate && frameRate <= HighestRate;
}

// ---- Frames

VideoCapture::VideoCapture(const CapturePin& pin)
    : DisplayingComponent(pin.window, pin.keepAspect, pin.displayMode),
      isWanted(pin.callback || pin.window),
      output("orva-video", pin) {}

// Fails until a valid format has been set. A component that only serves queries reports success
// without starting the output.
bool VideoCapture::Run() {
  if (!Format().IsValid()) return false;
  if (isWanted) output.Run([this] { return MakeFeed(); });
  return true;
}

void VideoCapture::Close() {
  // The output closes before the display, since its feed is what shows frames there.
  output.Close();
  DisplayingComponent::Close();
}

CaptureOutput::Feed VideoCapture::MakeFeed() {
  // One copy of the format serves both source and preview, so the two agree even if another call
  // changes the format meanwhile.
  const VideoFormat now = Format();
  return {CreateSource(now), [now, display = display](const CapturedSample& sample) {
            display->Show(now.Delivered(), now.width, now.height, sample.data);
          }};
}

VideoFormat VideoCapture::Format() {
  std::lock_guard guard(lock);
  return format;
}

bool VideoCapture::SetFormat(const VideoFormat& wanted) {
  if (!wanted.IsValid()) return false;
  {
    std::lock_guard guard(lock);
    // The exchange stores the new format and returns the old one; setting the same format again
    // therefore leaves a running output undisturbed.
    if (std::exchange(format, wanted) == wanted) return true;
  }
  // The lock has to be released by now: MakeFeed takes it again through Format, and a std::mutex
  // is not recursive.
  output.Restart([this] { return MakeFeed(); });
  return true;
}

bool VideoCapture::SetVideoFormat(uint32_t code, uint32_t width, uint32_t height, uint32_t bitsPerPixel, double rate) {
  return SetFormat({FormatColorSpace(code, bitsPerPixel), width, height, rate});
}

// For Mjpg the colour space is reported as it was set, but the bits per pixel are those of the
// decoded Yv12. Without a valid format the results stay unwritten.
bool VideoCapture::GetVideoFormat(uint32_t* colorSpace, uint32_t* width, uint32_t* height, uint32_t* bitsPerPixel,
                                  double* rate) {
  const VideoFormat now = Format();
  if (!now.IsValid()) return false;
  Unpack(now, colorSpace, width, height, rate);
  *bitsPerPixel = FindColorSpace(now.Delivered())->bitsPerPixel;
  return true;
}

bool VideoCapture::GetNumberOfOutputFormats(uint32_t* count) { return Return(count, uint32_t(OutputFormats().size())); }

bool VideoCapture::GetVideoOutputFormat(uint32_t index, uint32_t* colorSpace, uint32_t* width, uint32_t* height,
                                        double* rate) {
  const std::vector<VideoFormat> formats = OutputFormats();
  if (index >= formats.size()) return false;
  Unpack(formats[index], colorSpace, width, height, rate);
  return true;
}

// ---- Audio

bool AudioCapture::Run() {
  output.Run([this] { return MakeFeed(); });
  return true;
}

void AudioCapture::Stop() {
  // Stopping comes first, or a block delivered after the queue was emptied could still be heard.
  output.Stop();
  speaker->DropQueued();
}

void AudioCapture::Close() {
  output.Close();
  speaker->Close();
}

CaptureOutput::Feed AudioCapture::MakeFeed() {
  const HostPcm now = Format();
  return {CreateSource(now),
          [now, speaker = speaker](const CapturedSample& sample) { speaker->Play(now, sample.data, sample.length); }};
}

HostPcm AudioCapture::Format() {
  std::lock_guard guard(lock);
  return format;
}

// The last two arguments are ignored. As in VideoCapture, a refused format leaves the current one
// in place, and the restart happens outside the lock.
bool AudioCapture::SetAudioFormat(uint32_t channels, uint32_t bitsPerSample, uint32_t sampleRate, uint32_t, uint32_t) {
  const HostPcm wanted = {channels, bitsPerSample, sampleRate};
  if (!wanted.IsValid()) return false;
  {
    std::lock_guard guard(lock);
    if (std::exchange(format, wanted) == wanted) return true;
  }
  output.Restart([this] { return MakeFeed(); });
  return true;
}

bool AudioCapture::GetAudioFormat(uint32_t* channels, uint32_t* bitsPerSample, uint32_t* sampleRate) {
  Unpack(Format(), channels, bitsPerSample, sampleRate);
  return true;
}

bool AudioCapture::GetNumberOfOutputFormats(uint32_t* count) {
  return Return(count, uint32_t(std::size(offeredAudioFormats)));
}

bool AudioCapture::GetAudioOutputFormat(uint32_t index, uint32_t* channels, uint32_t* bitsPerSample,
                                        uint32_t* sampleRate) {
  if (index >= std::size(offeredAudioFormats)) return false;
  Unpack(offeredAudioFormats[index], channels, bitsPerSample, sampleRate);
  return true;
}

bool AudioCapture::SetVolume(uint32_t level) {
  speaker->SetVolume(level);
  return true;
}

bool AudioCapture::SetAudioOutput(uint32_t number) {
  speaker->SetRenderer(number);
  return true;
}

} // namespace orva
