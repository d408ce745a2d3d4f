#include "engine/capture/capture.h"

#include "companions/log.h"
#include "engine/black_edges.h"
#include "engine/capture/simulated/components.h"

#include <utility>

namespace orva {
namespace {

std::shared_ptr<Component> CreateVideoCapture(const std::string& device, uint32_t index, const CaptureRecord& record) {
  if (device == capture_device::Desktop) return CreateDesktopCapture(record.pins[0]);
  if (device == capture_device::Kvm || device == capture_device::Hid) // they need a switch box
    return simulated::CreateCardPart({CaptureName::CardVideo, device}, index, record);
  const auto scripted = simulated::CreateCamera(device, index, record);
  return scripted ? scripted : CreateCameraCapture(device, index, record.pins[0]);
}

std::shared_ptr<Component> CreateAudioCapture(const std::string& device, uint32_t index, const CaptureRecord& record) {
  if (const auto scripted = simulated::CreateSoundCard(device, index, record)) return scripted;
  const auto camera = device == capture_device::AnySoundCard ? std::nullopt : FindCamera(device, index);
  if (camera && MicrophoneOf(camera->path)) return CreateMicrophoneCapture(*camera, record.pins[0]);
  // That of a virtual camera only has its name. "Camera" would find the microphone of another.
  const bool isAnyCamera = camera && device == capture_device::AnyCamera;
  return CreateSoundCardCapture(isAnyCamera ? camera->name : device, record.pins[0]);
}

std::shared_ptr<Component> CreateNamedCapture(const ComponentRequest& request, const CaptureRecord& record) {
  const std::optional<CaptureName> name = CaptureName::Read(request.name);
  if (!name) return nullptr;
  if (name->part == CaptureName::Video) return CreateVideoCapture(name->device, request.index, record);
  if (name->part == CaptureName::Audio) return CreateAudioCapture(name->device, request.index, record);
  return simulated::CreateCardPart(*name, request.index, record);
}

std::shared_ptr<Component> CreateCapture(const ComponentRequest& request, const CaptureRecord& record) {
  std::shared_ptr<Component> component = CreateNamedCapture(request, record);
  if (!component)
    CompanionLog("Capture( %s, %u ) FAIL!! NO SUCH DEVICE", std::string(request.name).c_str(), request.index);
  return component;
}

} // namespace

EngineHandle LUMSDK_CREATE(const char* name, uint32_t index, const CaptureRecord& record) {
  return CreateComponent(name, index, record, CreateCapture);
}

bool IsCaptureFormat(const FrameFormat& format) {
  const auto [colorSpace, width, height, frameRate] = format;
  constexpr uint32_t LongestSide = 16384;
  constexpr double LowestRate = 0.1, HighestRate = 1000;
  return IsFrameFormat(DeliveredColorSpace(format.colorSpace), width, height) && width <= LongestSide &&
         height <= LongestSide && frameRate >= LowestRate && frameRate <= HighestRate;
}

// ---- Frames

bool FitPicture(FrameScaler& scaler, const LibavFrame& picture, const FrameFormat& format, uint8_t* to) {
  const double widening = ShapeOf(picture.width, picture.height) / ShapeOf(format.width, format.height);
  return scaler.Convert(picture, WithBlackEdges(DescribeDelivered(format, to), widening));
}

VideoCapture::VideoCapture(const CapturePin& pin)
    : DisplayingComponent(pin.window, pin.keepAspect, pin.displayMode),
      isWanted(pin.callback || pin.window),
      output("orva-video", pin) {}

bool VideoCapture::Run() {
  if (!IsCaptureFormat(Format())) return false;
  if (isWanted) output.Run([this] { return MakeFeed(); });
  return true;
}

void VideoCapture::Close() {
  output.Close();
  DisplayingComponent::Close();
}

CaptureOutput::Feed VideoCapture::MakeFeed() {
  const FrameFormat now = Format();
  return {CreateSource(now), [now, display = display](const CapturedSample& sample) {
            display->Show(DeliveredColorSpace(now.colorSpace), now.width, now.height, sample.data);
          }};
}

FrameFormat VideoCapture::Format() {
  std::lock_guard guard(lock);
  return format;
}

bool VideoCapture::SetFormat(const FrameFormat& wanted) {
  if (!IsCaptureFormat(wanted)) return false;
  {
    std::lock_guard guard(lock);
    if (std::exchange(format, wanted) == wanted) return true;
  }
  output.Restart([this] { return MakeFeed(); });
  return true;
}

// ---- Audio

bool AudioCapture::Run() {
  output.Run([this] { return MakeFeed(); });
  return true;
}

void AudioCapture::Stop() {
  output.Stop();
  speaker->DropQueued();
}

void AudioCapture::Close() {
  output.Close();
  speaker->Close();
}

CaptureOutput::Feed AudioCapture::MakeFeed() {
  const PcmFormat now = Format();
  const auto play = [now, speaker = speaker, isHeard = IsHeardAlready()](const CapturedSample& sample) {
    if (!isHeard) speaker->Play(now, sample.data, sample.length);
  };
  return {CreateSource(now), play};
}

PcmFormat AudioCapture::Format() {
  std::lock_guard guard(lock);
  return format;
}

bool AudioCapture::SetAudioFormat(const PcmFormat& wanted) {
  if (!wanted.IsValid()) return false;
  {
    std::lock_guard guard(lock);
    if (std::exchange(format, wanted) == wanted) return true;
  }
  output.Restart([this] { return MakeFeed(); });
  return true;
}

} // namespace orva
