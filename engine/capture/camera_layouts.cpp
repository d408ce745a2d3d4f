/*
 * Ties each Video4Linux pixel format to what hosts are told and to the format by which libav reads
 * the bytes. The two may differ: NV21 is reported as NV12 but keeps its own libav format, so its
 * chroma order is not lost. Rows without a libav format go through the decoder of the camera
 * stream, which takes H.264 for whatever is not reported as MJPG.
 */
#include "engine/capture/camera_layouts.h"

#include <algorithm>

#include <linux/videodev2.h>

namespace orva {
namespace {

// Video4Linux names packed RGB by the order in memory, in words of its own. Every card that has RGB of fewer bits has
// one of these, too.
constexpr CameraLayout cameraLayouts[] = {
    {V4L2_PIX_FMT_YUYV, color::Yuy2, AV_PIX_FMT_YUYV422},
    {V4L2_PIX_FMT_UYVY, color::Uyvy, AV_PIX_FMT_UYVY422},
    {V4L2_PIX_FMT_YVYU, color::Yuy2, AV_PIX_FMT_YVYU422},
    {V4L2_PIX_FMT_NV12, color::Nv12, AV_PIX_FMT_NV12},
    {V4L2_PIX_FMT_NV21, color::Nv12, AV_PIX_FMT_NV21},
    {V4L2_PIX_FMT_YUV420, color::I420, AV_PIX_FMT_YUV420P},
    {V4L2_PIX_FMT_YVU420, color::Yv12, AV_PIX_FMT_YUV420P, true},
    {V4L2_PIX_FMT_YUV422P, color::Yuy2, AV_PIX_FMT_YUV422P},
    {V4L2_PIX_FMT_P010, color::P010, AV_PIX_FMT_P010LE},
    {V4L2_PIX_FMT_GREY, color::Y800, AV_PIX_FMT_GRAY8},
    {V4L2_PIX_FMT_Y10, color::Y800, AV_PIX_FMT_GRAY10LE},
    {V4L2_PIX_FMT_Y12, color::Y800, AV_PIX_FMT_GRAY12LE},
    {V4L2_PIX_FMT_Y16, color::Y800, AV_PIX_FMT_GRAY16LE},
    {V4L2_PIX_FMT_BGR24, color::Bgr24, AV_PIX_FMT_BGR24},
    {V4L2_PIX_FMT_RGB24, color::Rgb24, AV_PIX_FMT_RGB24},
    {V4L2_PIX_FMT_BGR32, color::Bgra32, AV_PIX_FMT_BGR0},
    {V4L2_PIX_FMT_XBGR32, color::Bgra32, AV_PIX_FMT_BGR0},
    {V4L2_PIX_FMT_ABGR32, color::Bgra32, AV_PIX_FMT_BGR0},
    {V4L2_PIX_FMT_RGB32, color::Bgra32, AV_PIX_FMT_0RGB},
    {V4L2_PIX_FMT_XRGB32, color::Bgra32, AV_PIX_FMT_0RGB},
    {V4L2_PIX_FMT_ARGB32, color::Bgra32, AV_PIX_FMT_0RGB},
    {V4L2_PIX_FMT_SBGGR8, color::Bgr24, AV_PIX_FMT_BAYER_BGGR8},
    {V4L2_PIX_FMT_SGBRG8, color::Bgr24, AV_PIX_FMT_BAYER_GBRG8},
    {V4L2_PIX_FMT_SGRBG8, color::Bgr24, AV_PIX_FMT_BAYER_GRBG8},
    {V4L2_PIX_FMT_SRGGB8, color::Bgr24, AV_PIX_FMT_BAYER_RGGB8},
    {V4L2_PIX_FMT_MJPEG, color::Mjpg, AV_PIX_FMT_NONE},
    {V4L2_PIX_FMT_JPEG, color::Mjpg, AV_PIX_FMT_NONE},
    {V4L2_PIX_FMT_H264, color::Yv12, AV_PIX_FMT_NONE, false, true},
};

} // namespace

// Gives null for a code that the table lacks: the mode list then leaves that mode out, and
// starting a stream fails with EINVAL. Otherwise the pointer leads into the constant table, so a
// stream can keep it.
const CameraLayout* FindCameraLayout(uint32_t fourCc) {
  const auto found = std::ranges::find(cameraLayouts, fourCc, &CameraLayout::fourCc);
  return found == std::end(cameraLayouts) ? nullptr : found;
}

} // namespace orva
