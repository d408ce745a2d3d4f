#include "companions/engine/capture/machine_video.h"

namespace orva {
namespace {

constexpr auto RetryPause = std::chrono::seconds(1);

// The frame is cut to an even size rather than scaled by a pixel, since chroma samples cover two by two pixels.
LibavFrame DescribeEvenPart(const AVFrame& frame) {
  LibavFrame view = DescribeFrame(frame);
  view.width &= ~1u;
  view.height &= ~1u;
  return view;
}

} // namespace

bool MachineVideoSource::Read(StopSignal& stop, CapturedSample* sample) {
  const AVFrame* frame = device.IsOpen() || OpenDevice() ? ReadFrame(stop, &sample->time) : nullptr;
  if (!device.IsOpen()) stop.Sleep(RetryPause);
  if (!frame) return false;
  sample->length = uint32_t(DeliveredBytes(format));
  sample->data = buffers.Next(sample->length);
  return scaler.Convert(DescribeEvenPart(*frame), DescribeDelivered(format, sample->data));
}

} // namespace orva
