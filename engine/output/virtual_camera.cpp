// What is written to a device of the kernel's module v4l2loopback, other programs see as a camera. Ours is the one that
// the administrator has named "Orva <number>": any other may belong to another program.
#include "engine/api/virtual_camera.h"

#include "companions/log.h"
#include "engine/codecs/codec.h"
#include "engine/output/audio_output.h"
#include "engine/output/frame_drawing.h"
#include "platform/camera.h"

#include <cstring>
#include <fstream>
#include <optional>

#include <linux/videodev2.h>
#include <unistd.h>

namespace orva {
namespace {

constexpr uint32_t OutputType = V4L2_BUF_TYPE_VIDEO_OUTPUT;

class VirtualCamera : public Component, public Rendering {
 public:
  VirtualCamera(std::string name, const FrameFormat& format) : name(std::move(name)), format(format) {}

  bool Open() override {
    const std::string failure = OpenDevice();
    if (!failure.empty())
      CompanionLog("VirtualCamera( %s ): ONLY READERS OF ITS SHARED MEMORY SEE IT: %s", name.c_str(), failure.c_str());
    return failure.empty();
  }
  void Close() override {
    const std::lock_guard guard(lock);
    device.reset();
  }

  bool Render(const uint8_t* data, uint32_t length, uint32_t /*size*/) override {
    const std::lock_guard guard(lock);
    if (!device || !data || length < FrameBytes(format.colorSpace, format.width, format.height)) return false;
    if (!Fit(DescribeFrame(format.colorSpace, format.width, format.height, data))) return false;
    const bool isWritten = write(device->File(), fitted.data(), fitted.size()) == ssize_t(fitted.size());
    if (!isWritten && !hasFailed) CompanionLog("VirtualCamera( %s ) FAIL!! %s", name.c_str(), std::strerror(errno));
    hasFailed = !isWritten;
    return isWritten;
  }

 private:
  std::string FindDevice() const {
    for (int device = 0; device < platform::MostCameras; ++device) {
      const std::string node = "video" + std::to_string(device);
      std::string found;
      std::getline(std::ifstream("/sys/class/video4linux/" + node + "/name"), found);
      if (found == name) return "/dev/" + node;
    }
    return {};
  }

  // These return the reason of a failure.
  std::string OpenDevice() {
    const std::string path = FindDevice();
    if (path.empty()) return "NO DEVICE OF v4l2loopback HAS THIS NAME";
    for (const bool isLastTry : {false, true}) {
      v4l2_capability about = {};
      device.emplace(path);
      if (!device->Ask(VIDIOC_QUERYCAP, &about)) return std::strerror(errno);
      if (std::strcmp(reinterpret_cast<const char*>(about.driver), platform::LoopbackDriver) != 0)
        return "IT IS A REAL CAMERA";
      if (about.device_caps & V4L2_CAP_VIDEO_OUTPUT) break;
      if (isLastTry || about.device_caps & V4L2_CAP_VIDEO_CAPTURE) return "ANOTHER PROGRAM FEEDS IT";
      // Some writers leave a device of version 0.12 without any use. This sets it free for its next opening.
      BeginStream();
    }
    return SetDeviceFormat();
  }

  std::string SetDeviceFormat() {
    v4l2_format wanted = {};
    wanted.type = OutputType;
    v4l2_pix_format& picture = wanted.fmt.pix;
    picture.width = format.width;
    picture.height = format.height;
    picture.pixelformat = V4L2_PIX_FMT_YUYV; // which every program takes
    picture.field = V4L2_FIELD_NONE;
    // The device keeps the format that it has while a program captures from it.
    if (!device->Ask(VIDIOC_S_FMT, &wanted)) return std::strerror(errno);
    if (picture.pixelformat != V4L2_PIX_FMT_YUYV || !IsFrameFormat(color::Yuy2, picture.width, picture.height))
      return "ANOTHER PROGRAM HAS SET ITS FORMAT";
    width = picture.width;
    height = picture.height;
    fitted.resize(FrameBytes(color::Yuy2, width, height));

    constexpr int FinestRate = 100'000;
    const AVRational rate = av_d2q(format.frameRate, FinestRate);
    v4l2_streamparm timing = {};
    timing.type = OutputType;
    timing.parm.output.timeperframe = {uint32_t(rate.den), uint32_t(rate.num)};
    if (rate.num > 0 && rate.den > 0) device->Ask(VIDIOC_S_PARM, &timing); // only for who asks
    BeginStream();
    return {};
  }

  // Not all versions need it, and those that don't refuse it.
  void BeginStream() {
    uint32_t type = OutputType;
    device->Ask(VIDIOC_STREAMON, &type);
  }

  bool Fit(const LibavFrame& frame) {
    LibavFrame target = DescribeFrame(color::Yuy2, width, height, fitted.data());
    target.matrix = Matrix::Bt601; // everybody takes it for a webcam's, whatever its size
    if (frame.width == width && frame.height == height) return scaler.Convert(frame, target);
    canvasPixels.resize(platform::Canvas::StrideFor(width) * height);
    const platform::Canvas canvas = {canvasPixels.data(), width, height};
    const int32_t topDown = -int32_t(canvas.Stride());
    DisplaySettings settings;
    settings.keepsShape = true;
    return drawer.Draw(frame, settings, canvas) &&
           scaler.Convert(DescribeFrame(color::Bgra32, width, height, canvas.pixels, topDown), target);
  }

  const std::string name;
  const FrameFormat format; // of the frames that it is fed

  std::mutex lock; // guards the members below
  std::optional<platform::Camera> device;
  uint32_t width = 0, height = 0; // of the device
  bool hasFailed = false;
  FrameScaler scaler;
  std::vector<uint8_t> fitted;
  // ---- For frames of another size than the device's
  FrameDrawer drawer;
  std::vector<uint8_t> canvasPixels;
};

// This needs no module: PipeWire offers it to all programs of the user. Without PipeWire there is none until the next
// start, since a server that never has it is not to be asked every second.
class VirtualMicrophone : public Component, public Rendering {
 public:
  VirtualMicrophone(const std::string& name, const PcmFormat& format) : format(format) {
    output->SetDevice("microphone/" + name);
  }
  bool Open() override { return output->Prepare(format); }
  void Close() override { output->Close(); }
  bool Render(const uint8_t* pcm, uint32_t length, uint32_t /*size*/) override {
    output->Play(format, pcm, length);
    return true;
  }

 private:
  const PcmFormat format;
  const std::shared_ptr<AudioOutput> output = std::make_shared<AudioOutput>();
};

std::shared_ptr<Component> CreateVirtualCamera(const ComponentRequest& request, const VirtualCameraRecord& record) {
  const std::string name = "Orva " + std::to_string(request.index);
  if (request.name == VirtualCameraName) return std::make_shared<VirtualCamera>(name, record.video);
  if (request.name == VirtualMicrophoneName) return std::make_shared<VirtualMicrophone>(name, record.audio);
  return nullptr;
}

} // namespace

EngineHandle LUMSDK_CREATE(const char* name, uint32_t number, const VirtualCameraRecord& record) {
  return CreateComponent(name, number, record, CreateVirtualCamera);
}

} // namespace orva
