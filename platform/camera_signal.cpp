// Inputs of video cards, and what comes in through them.
#include "platform/camera.h"

#include <algorithm>
#include <cerrno>

#include <linux/videodev2.h>

namespace orva::platform {
namespace {

constexpr uint32_t MostInputs = 32;
// A signal that can't be measured now is as good as none.
constexpr uint32_t WithoutSignal = V4L2_IN_ST_NO_POWER | V4L2_IN_ST_NO_SIGNAL | V4L2_IN_ST_NO_SYNC;

VideoSignal SignalOf(const v4l2_bt_timings& timings) {
  const bool isInterlaced = timings.interlaced == V4L2_DV_INTERLACED;
  const double pixels = double(V4L2_DV_BT_FRAME_WIDTH(&timings)) * V4L2_DV_BT_FRAME_HEIGHT(&timings);
  double rate = pixels > 0 ? double(timings.pixelclock) * (isInterlaced ? 2 : 1) / pixels : 0;
  if (timings.flags & V4L2_DV_FL_REDUCED_FPS) rate /= 1.001;
  return {rate > 0, timings.width, timings.height, isInterlaced, rate};
}

VideoSignal SignalOf(v4l2_std_id standard) {
  if (!standard) return {.isOn = false};
  constexpr double SixtyHertz = 60 / 1.001;
  return standard & V4L2_STD_525_60 ? VideoSignal{true, 720, 480, true, SixtyHertz}
                                    : VideoSignal{true, 720, 576, true, 50};
}

v4l2_input CurrentInput(const Camera& camera) {
  v4l2_input input = {};
  int number = 0;
  if (camera.Ask(VIDIOC_G_INPUT, &number)) input.index = uint32_t(number);
  camera.Ask(VIDIOC_ENUMINPUT, &input);
  return input;
}

} // namespace

uint32_t Camera::InputCount() const {
  v4l2_input input = {};
  while (input.index < MostInputs && Ask(VIDIOC_ENUMINPUT, &input)) ++input.index;
  return std::max(input.index, 1u);
}

bool Camera::SelectInput(uint32_t input) const {
  int wanted = int(input), number = wanted;
  if (!Ask(VIDIOC_G_INPUT, &number)) return input == 0; // not every camera knows inputs
  return number == wanted || Ask(VIDIOC_S_INPUT, &wanted);
}

VideoSignal Camera::Signal() const {
  const v4l2_input input = CurrentInput(*this);
  if (input.status & WithoutSignal) return {.isOn = false};
  if (input.capabilities & V4L2_IN_CAP_DV_TIMINGS) {
    v4l2_dv_timings timings = {};
    return Ask(VIDIOC_QUERY_DV_TIMINGS, &timings) ? SignalOf(timings.bt) : VideoSignal{.isOn = false};
  }
  if (!(input.capabilities & V4L2_IN_CAP_STD)) return {};
  // Some drivers can't detect the standard, and know only which one they are set to.
  v4l2_std_id standard = 0;
  if (!Ask(VIDIOC_QUERYSTD, &standard) && errno == ENOTTY) Ask(VIDIOC_G_STD, &standard);
  return SignalOf(standard);
}

void Camera::FollowSignal() const {
  const v4l2_input input = CurrentInput(*this);
  v4l2_dv_timings timings = {};
  if (input.capabilities & V4L2_IN_CAP_DV_TIMINGS && Ask(VIDIOC_QUERY_DV_TIMINGS, &timings))
    Ask(VIDIOC_S_DV_TIMINGS, &timings);
  v4l2_std_id found = 0, current = 0;
  if (input.capabilities & V4L2_IN_CAP_STD && Ask(VIDIOC_QUERYSTD, &found) && found && Ask(VIDIOC_G_STD, &current) &&
      !(found & current))
    Ask(VIDIOC_S_STD, &found);
}

bool Camera::IsSixtyHertz() const {
  v4l2_std_id current = 0;
  return !Ask(VIDIOC_G_STD, &current) || current & V4L2_STD_525_60;
}

void Camera::SetStandard(bool isSixtyHertz) const {
  v4l2_std_id wanted = isSixtyHertz ? V4L2_STD_NTSC : V4L2_STD_PAL;
  if (IsSixtyHertz() != isSixtyHertz) Ask(VIDIOC_S_STD, &wanted);
}

bool Camera::IsInUse() const {
  v4l2_requestbuffers buffers = {};
  buffers.type = BufferType();
  buffers.memory = V4L2_MEMORY_MMAP;
  buffers.count = 1;
  if (!Ask(VIDIOC_REQBUFS, &buffers)) return errno == EBUSY;
  buffers.count = 0;
  Ask(VIDIOC_REQBUFS, &buffers);
  return false;
}

} // namespace orva::platform
