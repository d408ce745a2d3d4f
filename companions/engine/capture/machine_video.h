// The desktop and cameras share these: frames of a libav device, converted to the format that was set.
#pragma once

#include "companions/engine/capture/capture.h"
#include "companions/engine/capture/libav_device.h"

namespace orva {

// Reads one device for one run. A device that fails or goes away is opened again until the run ends.
class MachineVideoSource : public SampleSource {
 public:
  explicit MachineVideoSource(const FrameFormat& format) : format(format) {}
  bool Read(StopSignal& stop, CapturedSample* sample) final;
  void Close() final { device.Close(); }

 protected:
  virtual bool OpenDevice() = 0;
  virtual const AVFrame* ReadFrame(StopSignal& stop, double* time) = 0;

  const FrameFormat format;
  LibavDevice device;

 private:
  SampleBuffers buffers;
  FrameScaler scaler;
};

// These sources have one input and no television standard.
class MachineVideoCapture : public VideoCapture, public SignalLock, public InputSelector {
 public:
  uint32_t Input() override { return 0; }
  bool SelectInput(uint32_t input) override { return input == 0; }

 protected:
  using VideoCapture::VideoCapture;
};

} // namespace orva
