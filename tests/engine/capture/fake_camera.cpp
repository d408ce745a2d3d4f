/*
 * Plays a Video4Linux camera inside the process by answering the library's open and ioctl calls.
 * Open hands out a copy of a memory file, and requests on it go through the free Ask, which takes
 * the lock, to Device::Ask and its handlers. Frames are painted when a buffer is dequeued and
 * written into the memory file, where the library has its buffers mapped. The device exists as
 * long as a FakeCamera does, whose methods change or read it under the same lock. Streaming
 * follows the usual order: set a format, request and queue buffers, switch the stream on, dequeue.
 */
#include "tests/engine/capture/fake_camera.h"

#include "engine/api/images.h"
#include "tests/support/driver_answers.h"
#include "tests/support/patterns.h"

#include <algorithm>
#include <chrono>
#include <cstring>
#include <deque>
#include <map>
#include <mutex>
#include <optional>

#include <fcntl.h>
#include <linux/videodev2.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace orva::test {
namespace {

struct Mode {
  uint32_t layout, width, height, rate;
};
// The order counts: sizes are listed in it, and the first mode is the one a new device starts in.
constexpr Mode modes[] = {{V4L2_PIX_FMT_YUYV, 320, 240, 30},
                          {V4L2_PIX_FMT_YUYV, 640, 480, 10},
                          {V4L2_PIX_FMT_MJPEG, 640, 480, 30},
                          {V4L2_PIX_FMT_MJPEG, 640, 360, 30}};
constexpr uint32_t layouts[] = {V4L2_PIX_FMT_YUYV, V4L2_PIX_FMT_MJPEG};
// The largest uncompressed frame, 640 x 480 x 2 = 614400 bytes, fits into a buffer. The size is
// also a multiple of the page size, as mmap() demands of the offsets.
constexpr uint32_t BufferCount = 8, BufferBytes = 1 << 20;

struct Control {
  // The table of controls gives three numbers each, so value starts at the standard.
  int32_t low, high, standard, value = standard;
};

int64_t Microseconds() { return std::chrono::steady_clock::now().time_since_epoch() / std::chrono::microseconds(1); }

std::vector<uint8_t> FrameOf(const Mode& mode, uint32_t number) {
  std::vector<uint8_t> frame = NumberedFrame(color::Yuy2, int(mode.width), int(mode.height), number);
  if (mode.layout == V4L2_PIX_FMT_YUYV) return frame;
  std::vector<uint8_t> jpeg(BufferBytes);
  // Holds the capacity before the call and the length of the JPEG after it.
  uint32_t length = BufferBytes;
  LUMSDK_OTHER_SNAPSHOT_JPG_EX(
      NoComponent,
      {.frame = {color::Yuy2, mode.width, mode.height, frame.data()}, .buffer = jpeg.data(), .bufferLength = &length});
  jpeg.resize(length);
  return jpeg;
}

// The buffers that a driver shares are a file in memory here, so mmap() needs no stand-in. Each call returns an errno.
struct Device {
  // A number of -1 stands for a camera that is not plugged in; otherwise it is the one in
  // /dev/video.
  int memory = memfd_create("camera", MFD_CLOEXEC), number = -1;
  Mode mode = modes[0];
  // Indexes of the buffers that the library has handed over for filling, oldest first.
  std::deque<uint32_t> queued;
  int64_t started = 0;
  // The number of the next frame since the stream began, which is also the number painted into it.
  uint32_t sent = 0;
  std::map<uint32_t, Control> controls = {
      {V4L2_CID_BRIGHTNESS, {-64, 64, 0}},      {V4L2_CID_WHITE_BALANCE_TEMPERATURE, {2800, 6500, 4600}},
      {V4L2_CID_AUTO_WHITE_BALANCE, {0, 1, 1}}, {V4L2_CID_EXPOSURE_ABSOLUTE, {3, 2047, 250}},
      {V4L2_CID_EXPOSURE_AUTO, {1, 3, 3}},      {V4L2_CID_PAN_ABSOLUTE, {-36000, 36000, 0}}};

  int Describe(v4l2_capability& device) {
    std::strcpy(reinterpret_cast<char*>(device.card), "Fake Cam: Fake Cam");
    std::strcpy(reinterpret_cast<char*>(device.bus_info), "usb-1");
    device.capabilities = V4L2_CAP_VIDEO_CAPTURE | V4L2_CAP_STREAMING;
    return 0;
  }
  int ListLayout(v4l2_fmtdesc& layout) {
    // EINVAL is how a driver ends a list, here and for sizes and rates.
    if (layout.index >= std::size(layouts)) return EINVAL;
    layout.pixelformat = layouts[layout.index];
    return 0;
  }
  int ListSize(v4l2_frmsizeenum& size) {
    uint32_t index = 0;
    for (const Mode& known : modes) {
      // The index counts sizes within one layout, so it advances only on rows of that layout. For
      // MJPEG and index 0 the two YUYV rows are skipped uncounted, and 640 x 480 is found.
      if (known.layout != size.pixel_format || index++ != size.index) continue;
      size.type = V4L2_FRMSIZE_TYPE_DISCRETE, size.discrete = {known.width, known.height};
      return 0;
    }
    return EINVAL;
  }
  static std::optional<Mode> Find(uint32_t layout, uint32_t width, uint32_t height) {
    for (const Mode& known : modes)
      if (known.layout == layout && known.width == width && known.height == height) return known;
    return std::nullopt;
  }
  int ListRate(v4l2_frmivalenum& rate) {
    const auto known = Find(rate.pixel_format, rate.width, rate.height);
    // A size has a single rate in each layout, so the list ends after index 0.
    if (!known || rate.index) return EINVAL;
    rate.type = V4L2_FRMIVAL_TYPE_DISCRETE, rate.discrete = {1, known->rate};
    return 0;
  }
  int SetFormat(v4l2_pix_format& format) {
    const auto known = Find(format.pixelformat, format.width, format.height);
    // A combination that isn't in the table leaves the current mode as it was.
    if (known) mode = *known;
    return known ? 0 : EINVAL;
  }
  int ReportFormat(v4l2_pix_format& format) {
    format.pixelformat = mode.layout, format.width = mode.width, format.height = mode.height;
    return 0;
  }
  int ReportRate(v4l2_captureparm& stream) {
    // This answers setting as well as getting. The rate belongs to the mode, so a wish for another
    // one is answered with the mode's own.
    stream.capability = V4L2_CAP_TIMEPERFRAME, stream.timeperframe = {1, mode.rate};
    return 0;
  }
  int MakeBuffers(v4l2_requestbuffers& request) {
    // The caller learns from count that it gets 8 buffers, whatever number it asked for.
    request.count = BufferCount;
    queued.clear();
    return ftruncate(memory, BufferCount * BufferBytes);
  }
  int Dequeue(v4l2_buffer& buffer) {
    // A picture may take longer to make than a camera needs, with a sanitizer above all. Then some are left out.
    sent = std::max(sent, uint32_t((Microseconds() - started) * mode.rate / 1'000'000));
    // At 30 a second and 500000 microseconds after the start, sent is raised to at least 15, and
    // frame 15 is due at exactly 500000. If 12 was next, 12 to 14 are left out.
    const int64_t due = started + int64_t(sent) * 1'000'000 / mode.rate;
    // The number has already moved on with the clock at this point, so frames are lost while no
    // buffer is queued, as with a real camera.
    if (queued.empty() || Microseconds() < due) return EAGAIN;
    const std::vector<uint8_t> view = FrameOf(mode, sent++);
    buffer.index = queued.front(), buffer.bytesused = uint32_t(view.size());
    // The time at which the frame was due, not the present one, so the times stay on an even grid
    // however long painting takes.
    buffer.timestamp = {due / 1'000'000, due % 1'000'000};
    queued.pop_front();
    // pwrite() doesn't touch the file offset, which all copies of the descriptor share.
    return pwrite(memory, view.data(), view.size(), buffer.index * BufferBytes) < 0 ? EIO : 0;
  }
  int UseControl(uint32_t request, void* argument) {
    const auto found = controls.find(*static_cast<uint32_t*>(argument)); // both records begin with the number
    if (found == controls.end()) return EINVAL;
    Control& control = found->second;
    if (request == VIDIOC_QUERYCTRL) {
      auto& query = *static_cast<v4l2_queryctrl*>(argument);
      query.minimum = control.low, query.maximum = control.high, query.default_value = control.standard;
      return 0;
    }
    int32_t& value = static_cast<v4l2_control*>(argument)->value;
    // Setting clamps and reports the result in the caller's record: a brightness of 100 becomes
    // 64.
    if (request == VIDIOC_S_CTRL) control.value = std::clamp(value, control.low, control.high);
    value = control.value;
    return 0;
  }

  int Ask(uint32_t request, void* argument) {
    // This also reaches descriptors opened before the camera was unplugged.
    if (number < 0) return ENODEV;
    // Used in the buffer requests alone; for the others the argument is a different record.
    auto* buffer = static_cast<v4l2_buffer*>(argument);
    switch (request) {
      case VIDIOC_QUERYCAP:
        return Describe(*static_cast<v4l2_capability*>(argument));
      case VIDIOC_ENUM_FMT:
        return ListLayout(*static_cast<v4l2_fmtdesc*>(argument));
      case VIDIOC_ENUM_FRAMESIZES:
        return ListSize(*static_cast<v4l2_frmsizeenum*>(argument));
      case VIDIOC_ENUM_FRAMEINTERVALS:
        return ListRate(*static_cast<v4l2_frmivalenum*>(argument));
      case VIDIOC_S_FMT:
        return SetFormat(static_cast<v4l2_format*>(argument)->fmt.pix);
      case VIDIOC_G_FMT:
        return ReportFormat(static_cast<v4l2_format*>(argument)->fmt.pix);
      case VIDIOC_G_PARM:
      case VIDIOC_S_PARM:
        return ReportRate(static_cast<v4l2_streamparm*>(argument)->parm.capture);
      case VIDIOC_REQBUFS:
        return MakeBuffers(*static_cast<v4l2_requestbuffers*>(argument));
      case VIDIOC_QUERYBUF:
        buffer->length = BufferBytes;
        // The library passes this offset to mmap(), and Dequeue writes to the same place.
        buffer->m.offset = buffer->index * BufferBytes;
        return 0;
      case VIDIOC_QBUF:
        queued.push_back(buffer->index);
        return 0;
      case VIDIOC_DQBUF:
        return Dequeue(*buffer);
      case VIDIOC_STREAMON:
        // Frame 0 is due at once, and numbering starts anew with each stream.
        started = Microseconds();
        sent = 0;
        return 0;
      case VIDIOC_STREAMOFF:
      case VIDIOC_G_INPUT:
      case VIDIOC_ENUMINPUT:
        return 0;
      case VIDIOC_QUERYCTRL:
      case VIDIOC_G_CTRL:
      case VIDIOC_S_CTRL:
        return UseControl(request, argument);
    }
    return ENOTTY;
  }
};

std::mutex lock; // guards the device
std::optional<Device> device;

int Open(const std::string& path, int) {
  const std::lock_guard guard(lock);
  // The copy is the caller's to close; the original stays open for the device. A new number after
  // replugging takes effect here, as the path is compared on each call.
  if (device && path == "/dev/video" + std::to_string(device->number)) return dup(device->memory);
  errno = ENOENT;
  return -1;
}

int Ask(const DriverCall& call) {
  // Requests that aren't Video4Linux's go on to the system.
  if (_IOC_TYPE(call.request) != 'V') return call.PassOn();
  const std::lock_guard guard(lock);
  return device ? device->Ask(uint32_t(call.request), call.argument) : ENODEV;
}

// An open camera is a copy of the memory file, whose name in /proc begins with /memfd:camera. The
// second entry covers requests on it, the first the device paths.
const DriverAnswers nodes("/dev/video", Ask, Open), buffers("/memfd:camera", Ask);

} // namespace

FakeCamera::FakeCamera() {
  const std::lock_guard guard(lock);
  device.emplace().number = 2;
}

FakeCamera::~FakeCamera() {
  const std::lock_guard guard(lock);
  // Device doesn't close its descriptor itself, so this has to come before the reset. Copies that
  // are still open get ENODEV from then on.
  close(device->memory);
  device.reset();
}

void FakeCamera::PlugIn(int deviceNumber) {
  const std::lock_guard guard(lock);
  device->number = deviceNumber;
}

int32_t FakeCamera::Control(uint32_t id) {
  const std::lock_guard guard(lock);
  return device->controls.at(id).value;
}

std::string FakeCamera::Mode() {
  const std::lock_guard guard(lock);
  const auto& mode = device->mode;
  // A layout code holds its four letters from the lowest byte up, so on a little-endian machine
  // its memory reads as text.
  return std::string(reinterpret_cast<const char*>(&mode.layout), 4) + " " + std::to_string(mode.width) + "x" +
         std::to_string(mode.height);
}

} // namespace orva::test
