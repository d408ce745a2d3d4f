// Inputs of video cards, and what comes in through them.
#include "platform/camera.h"

#include <algorithm>
#include <numeric>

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

// Some drivers can't detect the standard at all, or not while they capture, or not without the color signal. Others see
// only the number of lines. What is set then counts as far as it fits, or else the usual standard: a driver that may
// choose among several would take the first that it knows, which may show no color.
v4l2_std_id StandardOf(const Camera& camera, Television wanted) {
  v4l2_std_id found = 0, current = 0;
  camera.Ask(VIDIOC_G_STD, &current);
  if (wanted != Television::Automatic)
    found = wanted == Television::SixtyHertz ? V4L2_STD_525_60 : V4L2_STD_625_50;
  else if (!camera.Ask(VIDIOC_QUERYSTD, &found) || !found)
    found = current;
  if (found & current) found &= current;
  for (const v4l2_std_id usual : {V4L2_STD_PAL, V4L2_STD_NTSC})
    if (found & usual) return found & usual;
  return found;
}

VideoSignal SignalOf(v4l2_std_id standard) {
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

// These are the pixels of studios, as height by width. Many drivers state others, or the same for every standard.
v4l2_cropcap PictureOf(v4l2_std_id standard) {
  v4l2_cropcap picture = {};
  const VideoSignal signal = SignalOf(standard);
  picture.defrect.width = signal.width;
  picture.defrect.height = signal.height;
  picture.pixelaspect = standard & V4L2_STD_525_60 ? v4l2_fract{11, 10} : v4l2_fract{54, 59};
  return picture;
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

// Only the status of the input tells that an analog signal is lost. Not every driver has it.
VideoSignal Camera::Signal(Television standard) const {
  const v4l2_input input = CurrentInput(*this);
  if (input.status & WithoutSignal) return {.isOn = false};
  if (input.capabilities & V4L2_IN_CAP_DV_TIMINGS) {
    v4l2_dv_timings timings = {};
    return Ask(VIDIOC_QUERY_DV_TIMINGS, &timings) ? SignalOf(timings.bt) : VideoSignal{.isOn = false};
  }
  return input.capabilities & V4L2_IN_CAP_STD ? SignalOf(StandardOf(*this, standard)) : VideoSignal{};
}

void Camera::FollowSignal(Television standard) const {
  const v4l2_input input = CurrentInput(*this);
  v4l2_dv_timings timings = {};
  if (input.capabilities & V4L2_IN_CAP_DV_TIMINGS && Ask(VIDIOC_QUERY_DV_TIMINGS, &timings))
    Ask(VIDIOC_S_DV_TIMINGS, &timings);
  v4l2_std_id wanted = input.capabilities & V4L2_IN_CAP_STD ? StandardOf(*this, standard) : 0, current = 0;
  if (wanted && Ask(VIDIOC_G_STD, &current) && wanted != current) Ask(VIDIOC_S_STD, &wanted);
}

std::optional<std::pair<uint32_t, uint32_t>> Camera::Proportions() const {
  v4l2_cropcap picture = {};
  picture.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
  if (CurrentInput(*this).capabilities & V4L2_IN_CAP_STD)
    picture = PictureOf(StandardOf(*this, Television::Automatic));
  else
    Ask(VIDIOC_CROPCAP, &picture);
  const auto [pixelHeight, pixelWidth] = picture.pixelaspect;
  const uint32_t width = picture.defrect.width * pixelWidth, height = picture.defrect.height * pixelHeight;
  if (pixelWidth == pixelHeight || !width || !height) return std::nullopt;
  constexpr uint32_t Largest = 0xFFFF;
  const uint32_t unit = std::max(std::gcd(width, height), std::max(width, height) / Largest + 1);
  return std::pair(width / unit, height / unit);
}

} // namespace orva::platform
