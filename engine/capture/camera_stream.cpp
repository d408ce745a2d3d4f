#include "engine/capture/camera_stream.h"

#include "companions/log.h"

extern "C" {
#include <libavutil/imgutils.h>
#include <libavutil/pixdesc.h>
}

#include <algorithm>
#include <array>
#include <cerrno>
#include <cmath>
#include <cstring>

#include <linux/videodev2.h>
#include <poll.h>
#include <sys/mman.h>

namespace orva {
namespace {

using std::chrono::steady_clock;

constexpr uint32_t WantedBuffers = 4;
constexpr auto FurthestStamp = std::chrono::seconds(2);

// Another program may have cut the picture, which drivers keep.
void ResetCropping(const platform::Camera& camera) {
  v4l2_selection selection = {};
  selection.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
  selection.target = V4L2_SEL_TGT_CROP_DEFAULT;
  if (!camera.Ask(VIDIOC_G_SELECTION, &selection)) return;
  selection.target = V4L2_SEL_TGT_CROP;
  camera.Ask(VIDIOC_S_SELECTION, &selection);
}

// Webcams use BT.601 for HD video, too, and say so.
Matrix MatrixOf(const v4l2_pix_format& format) {
  const uint32_t usual = V4L2_MAP_YCBCR_ENC_DEFAULT(format.colorspace);
  switch (format.ycbcr_enc ? format.ycbcr_enc : format.colorspace ? usual : 0) {
    case V4L2_YCBCR_ENC_601:
    case V4L2_YCBCR_ENC_XV601:
      return Matrix::Bt601;
    case V4L2_YCBCR_ENC_709:
    case V4L2_YCBCR_ENC_XV709:
      return Matrix::Bt709;
    case V4L2_YCBCR_ENC_BT2020:
    case V4L2_YCBCR_ENC_BT2020_CONST_LUM:
      return Matrix::Bt2020;
    default:
      return MatrixOfSize(format.width, format.height);
  }
}

v4l2_buffer DriverBuffer(uint32_t index) {
  v4l2_buffer buffer = {};
  buffer.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
  buffer.memory = V4L2_MEMORY_MMAP;
  buffer.index = index;
  return buffer;
}

} // namespace

// ---- Starting and stopping

int CameraStream::Open(const std::string& path) {
  Stop();
  camera.emplace(path);
  if (!camera->IsOpen()) return errno;
  capture = camera->TryToCapture();
  return capture ? 0 : EBUSY;
}

int CameraStream::Start(const platform::CameraMode& mode) {
  camera->Write(V4L2_CID_AUDIO_MUTE, 0); // Television cards begin muted.
  int error = SetFormat(mode);
  if (!error) error = ShareBuffers();
  uint32_t type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
  if (!error && !camera->Ask(VIDIOC_STREAMON, &type)) error = errno;
  isRunning = !error;
  lastArrival = steady_clock::now();
  if (error) ReleaseBuffers();
  return error;
}

// Some drivers answer a setting with a part of what they have set, so that is read back.
int CameraStream::SetFormat(const platform::CameraMode& mode) {
  constexpr uint32_t Precision = 1000;
  ResetCropping(*camera);
  v4l2_format format = {};
  format.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
  v4l2_pix_format& frame = format.fmt.pix;
  frame.pixelformat = mode.fourCc;
  frame.width = mode.width;
  frame.height = mode.height;
  frame.field = V4L2_FIELD_INTERLACED;
  if (!camera->Ask(VIDIOC_S_FMT, &format) || !camera->Ask(VIDIOC_G_FMT, &format)) return errno;
  v4l2_streamparm parameters = {};
  parameters.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
  parameters.parm.capture.timeperframe = {Precision, uint32_t(std::lround(mode.frameRate * Precision))};
  camera->Ask(VIDIOC_S_PARM, &parameters);
  frameRate = camera->FrameRate();

  layout = FindCameraLayout(frame.pixelformat);
  width = frame.width;
  height = frame.height;
  rowBytes = frame.bytesperline;
  fields = frame.field == V4L2_FIELD_SEQ_TB   ? Fields::TopFirst
           : frame.field == V4L2_FIELD_SEQ_BT ? Fields::BottomFirst
                                              : Fields::Together;
  matrix = MatrixOf(frame);
  return layout ? 0 : EINVAL;
}

int CameraStream::ShareBuffers() {
  v4l2_requestbuffers request = {};
  request.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
  request.memory = V4L2_MEMORY_MMAP;
  request.count = WantedBuffers;
  if (!camera->Ask(VIDIOC_REQBUFS, &request)) return errno;
  for (uint32_t index = 0; index < request.count; ++index)
    if (!Map(index) || !Enqueue(index)) return errno;
  return buffers.empty() ? ENOMEM : 0;
}

bool CameraStream::Map(uint32_t index) {
  v4l2_buffer buffer = DriverBuffer(index);
  if (!camera->Ask(VIDIOC_QUERYBUF, &buffer)) return false;
  void* memory =
      mmap(nullptr, buffer.length, PROT_READ | PROT_WRITE, MAP_SHARED, camera->File(), off_t(buffer.m.offset));
  if (memory == MAP_FAILED) return false;
  buffers.emplace_back(static_cast<uint8_t*>(memory), buffer.length);
  return true;
}

void CameraStream::ReleaseBuffers() {
  uint32_t type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
  camera->Ask(VIDIOC_STREAMOFF, &type);
  for (const Memory buffer : buffers) munmap(buffer.data(), buffer.size());
  buffers.clear();
  v4l2_requestbuffers none = {};
  none.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
  none.memory = V4L2_MEMORY_MMAP;
  camera->Ask(VIDIOC_REQBUFS, &none);
}

void CameraStream::Stop() {
  if (isRunning) ReleaseBuffers(); // The device may stay open for others.
  isRunning = false;
  capture = {};
  camera.reset();
  decoder.reset();
  regrouped.reset();
}

// ---- Frames

bool CameraStream::Enqueue(uint32_t index) {
  v4l2_buffer buffer = DriverBuffer(index);
  return camera->Ask(VIDIOC_QBUF, &buffer);
}

std::optional<CameraStream::Buffer> CameraStream::Dequeue() {
  v4l2_buffer buffer = DriverBuffer(0);
  if (!camera->Ask(VIDIOC_DQBUF, &buffer)) {
    if (errno == EAGAIN) return std::nullopt;
    CompanionLog("Camera HAS GONE: %s", std::strerror(errno));
    Stop();
    return std::nullopt;
  }
  lastArrival = steady_clock::now();
  // The driver's time is free of our delays. Some leave it out, or count from another moment.
  const steady_clock::time_point stamp(std::chrono::seconds(buffer.timestamp.tv_sec) +
                                       std::chrono::microseconds(buffer.timestamp.tv_usec));
  const bool isStamped = std::chrono::abs(lastArrival - stamp) < FurthestStamp;
  Buffer taken = {buffer.index, {}, isStamped ? stamp : lastArrival};
  if (buffer.flags & V4L2_BUF_FLAG_ERROR || buffer.index >= buffers.size()) return taken;
  const Memory memory = buffers[buffer.index];
  const size_t length = std::min<size_t>(buffer.bytesused, memory.size());
  // A raw frame that lacks some rows is better than none.
  if (length) taken.frame = layout->format == AV_PIX_FMT_NONE ? memory.first(length) : memory;
  return taken;
}

// Some devices stop sending after a standby or a change of their signal, and go on after a new start.
bool CameraStream::IsSilent() const {
  constexpr double LongestSilence = 10, LongestSilenceInFrames = 3; // the first in seconds
  const std::chrono::duration<double> silence = steady_clock::now() - lastArrival;
  return silence.count() > std::max(LongestSilence, LongestSilenceInFrames / frameRate);
}

bool CameraStream::TakeNewest(int longestWait, const Consumer& consume) {
  pollfd waiting = {camera->File(), POLLIN, 0};
  const bool isReady = poll(&waiting, 1, longestWait) != 0;
  std::optional<Buffer> newest;
  size_t count = 0;
  for (; isReady && count < buffers.size(); ++count) {
    const std::optional<Buffer> next = Dequeue();
    if (!next) break;
    if (newest) Skip(*newest);
    newest = next;
  }
  if (isRunning && !newest && IsSilent()) Stop();
  if (!isRunning || !newest) return false;
  // When all buffers were full, the device has lost what came after them, so all of them are old. What comes next is
  // taken in any case: a machine that is always late gets a picture, too.
  hasDroppedOld = count == buffers.size() && !hasDroppedOld;
  if (hasDroppedOld || newest->frame.empty()) {
    Skip(*newest);
    return false;
  }
  const bool isTaken = Consume(*newest, consume);
  Enqueue(newest->index);
  return isTaken;
}

// A decoder may need this frame for those that come.
void CameraStream::Skip(const Buffer& buffer) {
  if (layout->needsEveryFrame && !buffer.frame.empty()) Decode(buffer.frame);
  Enqueue(buffer.index);
}

bool CameraStream::Consume(const Buffer& buffer, const Consumer& consume) {
  const bool isCompressed = layout->format == AV_PIX_FMT_NONE;
  const LibavFrame frame = isCompressed ? Decode(buffer.frame) : Regroup(DescribeRaw(buffer.frame));
  return frame.format != AV_PIX_FMT_NONE && consume(frame, buffer.time);
}

LibavFrame CameraStream::DescribeRaw(Memory memory) const {
  LibavFrame view = {.format = layout->format, .width = width, .height = height, .matrix = matrix};
  av_image_fill_linesizes(view.strides, view.format, int(width));
  if (const int packed = view.strides[0]; int(rowBytes) > packed)
    for (int& stride : view.strides) stride = int(int64_t(stride) * rowBytes / packed);
  const int bytes = av_image_fill_pointers(view.planes, view.format, int(height), memory.data(), view.strides);
  if (bytes < 0 || size_t(bytes) > memory.size()) return {};
  if (layout->hasVFirst) std::swap(view.planes[1], view.planes[2]);
  return view;
}

LibavFrame CameraStream::Regroup(const LibavFrame& frame) {
  if (frame.format == AV_PIX_FMT_NONE) return frame;
  if (layout->colorSpace == color::Y800) return ToUsualGray(frame);
  return fields == Fields::Together ? frame : Weave(frame);
}

// Mono sensors use the whole range of their values, and up to 16 bits.
LibavFrame CameraStream::ToUsualGray(const LibavFrame& gray) {
  constexpr int Black = 16, White = 235, Highest = 255;
  constexpr auto usualLevels = [] {
    std::array<uint8_t, Highest + 1> levels = {};
    for (int level = 0; level <= Highest; ++level) levels[level] = uint8_t(Black + level * (White - Black) / Highest);
    return levels;
  }();
  const int spareBits = av_pix_fmt_desc_get(gray.format)->comp[0].depth - 8;
  if (!regrouped) regrouped = AllocateFrame(AV_PIX_FMT_GRAY8, width, height);
  const LibavFrame usual = DescribeFrame(*regrouped);
  for (uint32_t y = 0; y < height; ++y) {
    const uint8_t* const from = gray.planes[0] + ptrdiff_t(y) * gray.strides[0];
    uint8_t* const to = usual.planes[0] + ptrdiff_t(y) * usual.strides[0];
    for (size_t x = 0; x < width; ++x) {
      const int value = spareBits ? (from[2 * x] | from[2 * x + 1] << 8) >> spareBits : from[x];
      to[x] = usualLevels[std::min(value, Highest)];
    }
  }
  return usual;
}

// Brings the rows of two fields that lie one behind the other into their order. Only packed frames come so.
LibavFrame CameraStream::Weave(const LibavFrame& separate) {
  if (!regrouped) regrouped = AllocateFrame(separate.format, width, height);
  LibavFrame frame = DescribeFrame(*regrouped);
  frame.matrix = matrix;
  const int bytes = av_image_get_linesize(frame.format, int(width), 0);
  for (uint32_t y = 0; y < height; ++y) {
    const bool isInSecond = (y % 2 == 1) == (fields == Fields::TopFirst);
    const uint32_t row = y / 2 + (isInSecond ? height / 2 : 0);
    std::copy_n(separate.planes[0] + ptrdiff_t(row) * separate.strides[0], bytes,
                frame.planes[0] + ptrdiff_t(y) * frame.strides[0]);
  }
  return frame;
}

LibavFrame CameraStream::Decode(Memory memory) {
  if (!decoder) {
    const AVCodec* codec =
        avcodec_find_decoder(layout->colorSpace == color::Mjpg ? AV_CODEC_ID_MJPEG : AV_CODEC_ID_H264);
    decoder = Own(avcodec_alloc_context3(codec));
    decoder->thread_count = 1; // threads would hold frames back
    decoder->flags |= AV_CODEC_FLAG_LOW_DELAY;
    if (avcodec_open2(decoder.get(), codec, nullptr) < 0) return {};
  }
  // The decoder reads a little past the end, so it gets a copy with room behind it.
  if (av_new_packet(packet.get(), int(memory.size())) < 0) return {};
  std::ranges::copy(memory, packet->data);
  const bool isTaken = avcodec_send_packet(decoder.get(), packet.get()) >= 0;
  av_packet_unref(packet.get());
  return isTaken && avcodec_receive_frame(decoder.get(), decoded.get()) >= 0 ? DescribeFrame(*decoded) : LibavFrame{};
}

} // namespace orva
