#include "engine/capture/camera_stream.h"

#include "companions/log.h"

extern "C" {
#include <libavutil/imgutils.h>
#include <libavutil/pixdesc.h>
}

#include <algorithm>
#include <cerrno>
#include <cstring>

#include <linux/videodev2.h>
#include <poll.h>
#include <sys/mman.h>

namespace orva {
namespace {

using std::chrono::steady_clock;

constexpr uint32_t WantedBuffers = 4;
constexpr auto FurthestStamp = std::chrono::seconds(2);

// Another program may have cut or scaled the picture, which drivers keep.
void ResetSelection(const platform::Camera& camera, uint32_t target, uint32_t whole) {
  v4l2_selection selection = {};
  selection.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
  selection.target = whole;
  if (!camera.Ask(VIDIOC_G_SELECTION, &selection)) return;
  selection.target = target;
  camera.Ask(VIDIOC_S_SELECTION, &selection);
}

// Drivers don't agree on the length of chroma rows that would be odd. The bytes of the whole frame tell it.
int ChromaRowBytes(const LibavFrame& frame, size_t frameBytes) {
  constexpr int64_t MostRounding = 16;
  const int usual = frame.strides[1];
  const int64_t rows = 2 * AV_CEIL_RSHIFT(int(frame.height), av_pix_fmt_desc_get(frame.format)->log2_chroma_h);
  const int64_t left = int64_t(frameBytes) - int64_t(frame.strides[0]) * frame.height;
  return left % rows == 0 && std::abs(left / rows - usual) < MostRounding ? int(left / rows) : usual;
}

// Webcams use BT.601 for HD video, too, and say so. The two kinds of format have these members in common.
template <class Format>
Matrix MatrixOf(const Format& format) {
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

// The two kinds of format have these members in common, too.
template <class Format>
bool IsFullRange(const Format& format, bool isGray) { // of YCbCr, or of a mono sensor, which uses it by nature
  if (format.quantization) return format.quantization == V4L2_QUANTIZATION_FULL_RANGE;
  return V4L2_MAP_QUANTIZATION_DEFAULT(isGray, format.colorspace, format.ycbcr_enc) == V4L2_QUANTIZATION_FULL_RANGE;
}

// A buffer in the calls of the driver. A multi-planar one says in its planes what others say in the buffer itself.
struct DriverBuffer {
  DriverBuffer(uint32_t type, uint32_t index, uint32_t planeCount) {
    call.type = type, call.memory = V4L2_MEMORY_MMAP, call.index = index;
    if (type != V4L2_BUF_TYPE_VIDEO_CAPTURE_MPLANE) return;
    call.m.planes = planes;
    call.length = planeCount;
  }
  DriverBuffer(const DriverBuffer&) = delete;

  bool HasPlanes() const { return call.type == V4L2_BUF_TYPE_VIDEO_CAPTURE_MPLANE; }
  uint32_t Length(uint32_t plane) const { return HasPlanes() ? planes[plane].length : call.length; }
  uint32_t Offset(uint32_t plane) const { return HasPlanes() ? planes[plane].m.mem_offset : call.m.offset; }
  uint32_t Start(uint32_t plane) const { return HasPlanes() ? planes[plane].data_offset : 0; }
  uint32_t BytesUsed() const { return HasPlanes() ? planes[0].bytesused - planes[0].data_offset : call.bytesused; }

  v4l2_buffer call = {};
  v4l2_plane planes[VIDEO_MAX_PLANES] = {};
};

} // namespace

// ---- Starting and stopping

int CameraStream::Start(const std::string& path, const platform::CameraMode& mode, uint32_t input) {
  Stop();
  camera = std::make_unique<platform::Camera>(path);
  int error = camera->IsOpen() ? 0 : errno;
  if (!error && !camera->SelectInput(input)) error = errno;
  if (!error) camera->FollowSignal();
  bufferType = camera->BufferType();
  if (!error) error = SetFormat(mode);
  if (!error) error = ShareBuffers();
  if (!error && !camera->Ask(VIDIOC_STREAMON, &bufferType)) error = errno;
  if (error) Stop();
  return error;
}

int CameraStream::SetFormat(const platform::CameraMode& mode) {
  ResetSelection(*camera, V4L2_SEL_TGT_CROP, V4L2_SEL_TGT_CROP_DEFAULT);
  v4l2_format format = {};
  format.type = bufferType;
  format.fmt.pix.pixelformat = mode.fourCc;
  format.fmt.pix.width = mode.width;
  format.fmt.pix.height = mode.height;
  format.fmt.pix.field = camera->Signal().isInterlaced ? V4L2_FIELD_INTERLACED : V4L2_FIELD_ANY;
  if (!camera->Ask(VIDIOC_S_FMT, &format)) return errno;
  ResetSelection(*camera, V4L2_SEL_TGT_COMPOSE, V4L2_SEL_TGT_COMPOSE_DEFAULT);
  SetRate(mode.frameRate);
  layout = FindCameraLayout(format.fmt.pix.pixelformat);
  width = format.fmt.pix.width;
  height = format.fmt.pix.height;
  const bool isMultiPlanar = bufferType == V4L2_BUF_TYPE_VIDEO_CAPTURE_MPLANE;
  const v4l2_pix_format_mplane& planes = format.fmt.pix_mp; // it begins with the same four members
  planeCount = isMultiPlanar ? planes.num_planes : 1;
  if (!layout || planeCount < 1 || planeCount > MostPlanes) return EINVAL;
  for (uint32_t plane = 0; plane < planeCount; ++plane)
    rowBytes[plane] = isMultiPlanar ? planes.plane_fmt[plane].bytesperline : format.fmt.pix.bytesperline;
  frameBytes = isMultiPlanar ? planes.plane_fmt[0].sizeimage : format.fmt.pix.sizeimage;
  matrix = isMultiPlanar ? MatrixOf(planes) : MatrixOf(format.fmt.pix);
  const bool isGray = layout->colorSpace == color::Y800;
  isFullRange = layout->format != AV_PIX_FMT_NONE && !IsRgb(layout->format) &&
                (isMultiPlanar ? IsFullRange(planes, isGray) : IsFullRange(format.fmt.pix, isGray));
  return 0;
}

void CameraStream::SetRate(double rate) {
  constexpr uint32_t Precision = 1000;
  v4l2_streamparm parameters = {};
  parameters.type = bufferType;
  parameters.parm.capture.timeperframe = {Precision, uint32_t(std::lround(rate * Precision))};
  frameRate = rate;
  if (!camera->Ask(VIDIOC_S_PARM, &parameters)) return;
  const v4l2_fract interval = parameters.parm.capture.timeperframe;
  if (interval.numerator && interval.denominator) frameRate = double(interval.denominator) / interval.numerator;
}

int CameraStream::ShareBuffers() {
  v4l2_requestbuffers request = {};
  request.type = bufferType;
  request.memory = V4L2_MEMORY_MMAP;
  request.count = WantedBuffers;
  if (!camera->Ask(VIDIOC_REQBUFS, &request)) return errno;
  for (uint32_t index = 0; index < request.count; ++index)
    if (!Map(index) || !Enqueue(index)) return errno;
  return buffers.empty() ? ENOMEM : 0;
}

bool CameraStream::Map(uint32_t index) {
  DriverBuffer buffer(bufferType, index, planeCount);
  if (!camera->Ask(VIDIOC_QUERYBUF, &buffer.call)) return false;
  Planes& planes = buffers.emplace_back();
  for (uint32_t plane = 0; plane < planeCount; ++plane) {
    const size_t length = buffer.Length(plane);
    void* memory =
        mmap(nullptr, length, PROT_READ | PROT_WRITE, MAP_SHARED, camera->File(), off_t(buffer.Offset(plane)));
    if (memory == MAP_FAILED) return false;
    planes[plane] = {static_cast<uint8_t*>(memory), length};
  }
  return true;
}

void CameraStream::Stop() {
  if (!camera) return;
  camera->Ask(VIDIOC_STREAMOFF, &bufferType);
  for (const Planes& buffer : buffers)
    for (const std::span<uint8_t> plane : buffer)
      if (plane.data()) munmap(plane.data(), plane.size());
  buffers.clear();
  camera.reset();
  decoder.reset();
  regrouped.reset();
  fullRange.reset();
}

// ---- Frames

bool CameraStream::Enqueue(uint32_t index) {
  DriverBuffer buffer(bufferType, index, planeCount);
  return camera->Ask(VIDIOC_QBUF, &buffer.call);
}

std::optional<CameraStream::Buffer> CameraStream::Dequeue() {
  DriverBuffer filled(bufferType, 0, planeCount);
  const v4l2_buffer& buffer = filled.call;
  if (!camera->Ask(VIDIOC_DQBUF, &filled.call)) {
    if (errno == EAGAIN) return std::nullopt;
    CompanionLog("Camera HAS GONE: %s", std::strerror(errno));
    Stop();
    return std::nullopt;
  }
  // The driver's time is free of our delays. Some leave it out, or count from another moment.
  const auto now = steady_clock::now();
  const steady_clock::time_point stamp(std::chrono::seconds(buffer.timestamp.tv_sec) +
                                       std::chrono::microseconds(buffer.timestamp.tv_usec));
  const bool isStamped = std::chrono::abs(now - stamp) < FurthestStamp;
  Buffer taken = {buffer.index, filled.BytesUsed(), {}, true, isStamped ? stamp : now};
  if (buffer.flags & V4L2_BUF_FLAG_ERROR || !taken.length || buffer.index >= buffers.size()) return taken;
  for (uint32_t plane = 0; plane < planeCount; ++plane) {
    const std::span<uint8_t> whole = buffers[buffer.index][plane];
    taken.memory[plane] = whole.subspan(std::min<size_t>(filled.Start(plane), whole.size()));
  }
  taken.isDamaged = false;
  return taken;
}

bool CameraStream::TakeNewest(int longestWait, const Consumer& consume) {
  pollfd waiting = {camera->File(), POLLIN, 0};
  if (poll(&waiting, 1, longestWait) == 0) return false;
  std::optional<Buffer> newest;
  size_t count = 0;
  for (; count < buffers.size(); ++count) {
    const std::optional<Buffer> next = Dequeue();
    if (!next) break;
    if (newest) Skip(*newest);
    newest = next;
  }
  if (!camera || !newest) return false;
  // When all buffers were full, the device has lost what came after them, so all of them are old. What comes next is
  // taken in any case: a machine that is always late gets a picture, too.
  hasDroppedOld = count == buffers.size() && !hasDroppedOld;
  if (hasDroppedOld || newest->isDamaged) {
    Skip(*newest);
    return false;
  }
  const bool isTaken = Consume(*newest, consume);
  Enqueue(newest->index);
  return isTaken;
}

// Later frames of H.264 refer to this one.
void CameraStream::Skip(const Buffer& buffer) {
  if (layout->fourCc == V4L2_PIX_FMT_H264 && !buffer.isDamaged) Decode(buffer);
  Enqueue(buffer.index);
}

bool CameraStream::Consume(const Buffer& buffer, const Consumer& consume) {
  const bool isCompressed = layout->format == AV_PIX_FMT_NONE;
  LibavFrame frame = isCompressed ? Decode(buffer) : NameRange(ToKnownLayout(DescribeRaw(buffer.memory)));
  if (!isCompressed) frame.matrix = matrix;
  return frame.format != AV_PIX_FMT_NONE && consume(frame, buffer.time);
}

LibavFrame CameraStream::DescribeRaw(const Planes& memory) const {
  LibavFrame view = {.format = layout->format, .width = width, .height = height};
  av_image_fill_linesizes(view.strides, view.format, int(width));
  if (planeCount == 1) {
    if (const int packed = view.strides[0]; int(rowBytes[0]) > packed)
      for (int& stride : view.strides) stride = int(int64_t(stride) * rowBytes[0] / packed);
    if (av_pix_fmt_count_planes(view.format) == MostPlanes) {
      view.strides[1] = view.strides[2] = ChromaRowBytes(view, frameBytes);
      const uint32_t colored = uint32_t(view.strides[1]) << av_pix_fmt_desc_get(view.format)->log2_chroma_w;
      view.width = std::min(width, colored);
    }
    const int bytes = av_image_fill_pointers(view.planes, view.format, int(height), memory[0].data(), view.strides);
    if (bytes < 0 || size_t(bytes) > memory[0].size()) return {};
  } else {
    const int chromaRows = AV_CEIL_RSHIFT(int(height), av_pix_fmt_desc_get(view.format)->log2_chroma_h);
    for (uint32_t plane = 0; plane < planeCount; ++plane) {
      view.planes[plane] = memory[plane].data();
      view.strides[plane] = std::max(view.strides[plane], int(rowBytes[plane]));
      if (size_t(view.strides[plane]) * (plane ? chromaRows : height) > memory[plane].size()) return {};
    }
  }
  if (layout->hasVFirst && layout->format != AV_PIX_FMT_NV16) {
    std::swap(view.planes[1], view.planes[2]);
    std::swap(view.strides[1], view.strides[2]);
  }
  return view;
}

LibavFrame CameraStream::ToKnownLayout(const LibavFrame& frame) {
  if (frame.format == AV_PIX_FMT_NV16) return SplitChroma(frame);
  const AVPixFmtDescriptor* const layout = av_pix_fmt_desc_get(frame.format);
  return layout && layout->nb_components == 1 && layout->comp[0].depth > 8 ? ToEightBits(frame) : frame;
}

// libswscale takes gray of more than 8 bits for full range, whatever the camera says.
LibavFrame CameraStream::ToEightBits(const LibavFrame& gray) {
  const AVPixFmtDescriptor& layout = *av_pix_fmt_desc_get(gray.format);
  const bool hasHighByteFirst = layout.flags & AV_PIX_FMT_FLAG_BE;
  const int spareBits = layout.comp[0].depth - 8;
  if (!regrouped) regrouped = AllocateFrame(AV_PIX_FMT_GRAY8, width, height);
  LibavFrame narrow = DescribeFrame(*regrouped);
  for (uint32_t y = 0; y < height; ++y) {
    const uint8_t* const from = gray.planes[0] + ptrdiff_t(y) * gray.strides[0];
    uint8_t* const to = narrow.planes[0] + ptrdiff_t(y) * narrow.strides[0];
    for (size_t x = 0; x < width; ++x)
      to[x] = uint8_t((from[2 * x + !hasHighByteFirst] << 8 | from[2 * x + hasHighByteFirst]) >> spareBits);
  }
  return narrow;
}

// libswscale reads no frames of 4:2:2 that have their chroma in pairs.
LibavFrame CameraStream::SplitChroma(const LibavFrame& frame) {
  if (!regrouped) regrouped = AllocateFrame(AV_PIX_FMT_YUV422P, width, height);
  const LibavFrame planar = DescribeFrame(*regrouped);
  for (uint32_t y = 0; y < height; ++y) {
    const auto rowOf = [y](const LibavFrame& of, int plane) {
      return of.planes[plane] + ptrdiff_t(y) * of.strides[plane];
    };
    std::copy_n(rowOf(frame, 0), width, rowOf(planar, 0));
    const uint8_t* const pairs = rowOf(frame, 1);
    uint8_t *const first = rowOf(planar, layout->hasVFirst ? 2 : 1), *const second =
                                                                         rowOf(planar, layout->hasVFirst ? 1 : 2);
    for (uint32_t x = 0; x < width / 2; ++x) {
      first[x] = pairs[2 * x];
      second[x] = pairs[2 * x + 1];
    }
  }
  return planar;
}

// Only planar layouts have a name for frames that use the full range, so others are regrouped into one.
LibavFrame CameraStream::NameRange(const LibavFrame& frame) {
  if (!isFullRange || frame.format == AV_PIX_FMT_NONE) return frame;
  const AVPixFmtDescriptor& description = *av_pix_fmt_desc_get(frame.format);
  const bool isFull = !description.log2_chroma_w, isHalfHigh = description.log2_chroma_h;
  const AVPixelFormat planar = isFull ? AV_PIX_FMT_YUV444P : isHalfHigh ? AV_PIX_FMT_YUV420P : AV_PIX_FMT_YUV422P;
  if (!fullRange) fullRange = AllocateFrame(planar, frame.width, frame.height);
  LibavFrame named = DescribeFrame(*fullRange);
  named.matrix = frame.matrix;
  if (!regrouper.Convert(frame, named)) return {};
  named.format = isFull ? AV_PIX_FMT_YUVJ444P : isHalfHigh ? AV_PIX_FMT_YUVJ420P : AV_PIX_FMT_YUVJ422P;
  return named;
}

LibavFrame CameraStream::Decode(const Buffer& buffer) {
  if (!decoder) {
    const bool isH264 = layout->fourCc == V4L2_PIX_FMT_H264;
    const AVCodec* codec = avcodec_find_decoder(isH264 ? AV_CODEC_ID_H264 : AV_CODEC_ID_MJPEG);
    decoder = Own(avcodec_alloc_context3(codec));
    decoder->thread_count = 1; // threads would hold frames back
    decoder->flags |= AV_CODEC_FLAG_LOW_DELAY;
    if (avcodec_open2(decoder.get(), codec, nullptr) < 0) return {};
  }
  // The decoder reads a little past the end, so it gets a copy with room behind it.
  const std::span<uint8_t> memory = buffer.memory[0];
  const size_t bytes = std::min<size_t>(buffer.length, memory.size());
  if (av_new_packet(packet.get(), int(bytes)) < 0) return {};
  std::memcpy(packet->data, memory.data(), bytes);
  const bool isTaken = avcodec_send_packet(decoder.get(), packet.get()) >= 0;
  av_packet_unref(packet.get());
  return isTaken && avcodec_receive_frame(decoder.get(), decoded.get()) >= 0 ? DescribeFrame(*decoded) : LibavFrame{};
}

} // namespace orva
