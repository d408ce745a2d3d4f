#include "engine/capture/camera_layouts.h"

extern "C" {
#include <libavutil/pixdesc.h>
}

#include <algorithm>

#include <linux/videodev2.h>

namespace orva {
namespace {

// Video4Linux names packed RGB by the order in memory, in words of its own.
constexpr CameraLayout cameraLayouts[] = {
    {V4L2_PIX_FMT_YUYV, color::Yuy2, AV_PIX_FMT_YUYV422},
    {V4L2_PIX_FMT_UYVY, color::Uyvy, AV_PIX_FMT_UYVY422},
    {V4L2_PIX_FMT_YVYU, color::Yuy2, AV_PIX_FMT_YVYU422},
    {V4L2_PIX_FMT_NV12, color::Nv12, AV_PIX_FMT_NV12},
    {V4L2_PIX_FMT_NV21, color::Nv12, AV_PIX_FMT_NV21},
    {V4L2_PIX_FMT_NV16, color::Yuy2, AV_PIX_FMT_NV16},
    {V4L2_PIX_FMT_NV61, color::Yuy2, AV_PIX_FMT_NV16, true},
    {V4L2_PIX_FMT_NV24, color::Yv24, AV_PIX_FMT_NV24},
    {V4L2_PIX_FMT_NV42, color::Yv24, AV_PIX_FMT_NV42},
    {V4L2_PIX_FMT_YUV420, color::I420, AV_PIX_FMT_YUV420P},
    {V4L2_PIX_FMT_YVU420, color::Yv12, AV_PIX_FMT_YUV420P, true},
    {V4L2_PIX_FMT_YUV422P, color::Yuy2, AV_PIX_FMT_YUV422P},
    {V4L2_PIX_FMT_YUV410, color::I420, AV_PIX_FMT_YUV410P},
    {V4L2_PIX_FMT_YUV411P, color::I420, AV_PIX_FMT_YUV411P},
    {V4L2_PIX_FMT_NV12M, color::Nv12, AV_PIX_FMT_NV12},
    {V4L2_PIX_FMT_NV21M, color::Nv12, AV_PIX_FMT_NV21},
    {V4L2_PIX_FMT_NV16M, color::Yuy2, AV_PIX_FMT_NV16},
    {V4L2_PIX_FMT_NV61M, color::Yuy2, AV_PIX_FMT_NV16, true},
    {V4L2_PIX_FMT_YUV420M, color::I420, AV_PIX_FMT_YUV420P},
    {V4L2_PIX_FMT_YVU420M, color::Yv12, AV_PIX_FMT_YUV420P, true},
    {V4L2_PIX_FMT_YUV422M, color::Yuy2, AV_PIX_FMT_YUV422P},
    {V4L2_PIX_FMT_YVU422M, color::Yuy2, AV_PIX_FMT_YUV422P, true},
    {V4L2_PIX_FMT_YUV444M, color::Yv24, AV_PIX_FMT_YUV444P},
    {V4L2_PIX_FMT_YVU444M, color::Yv24, AV_PIX_FMT_YUV444P, true},
    {V4L2_PIX_FMT_P010, color::P010, AV_PIX_FMT_P010LE},
    {V4L2_PIX_FMT_GREY, color::Y800, AV_PIX_FMT_GRAY8},
    {V4L2_PIX_FMT_Y10, color::Y800, AV_PIX_FMT_GRAY10LE},
    {V4L2_PIX_FMT_Y12, color::Y800, AV_PIX_FMT_GRAY12LE},
    {V4L2_PIX_FMT_Y16, color::Y800, AV_PIX_FMT_GRAY16LE},
    {V4L2_PIX_FMT_Y16_BE, color::Y800, AV_PIX_FMT_GRAY16BE},
    {V4L2_PIX_FMT_BGR24, color::Bgr24, AV_PIX_FMT_BGR24},
    {V4L2_PIX_FMT_RGB24, color::Rgb24, AV_PIX_FMT_RGB24},
    {V4L2_PIX_FMT_BGR32, color::Bgra32, AV_PIX_FMT_BGR0},
    {V4L2_PIX_FMT_XBGR32, color::Bgra32, AV_PIX_FMT_BGR0},
    {V4L2_PIX_FMT_ABGR32, color::Bgra32, AV_PIX_FMT_BGR0},
    {V4L2_PIX_FMT_RGB32, color::Bgra32, AV_PIX_FMT_0RGB},
    {V4L2_PIX_FMT_XRGB32, color::Bgra32, AV_PIX_FMT_0RGB},
    {V4L2_PIX_FMT_ARGB32, color::Bgra32, AV_PIX_FMT_0RGB},
    {V4L2_PIX_FMT_RGBX32, color::Rgba32, AV_PIX_FMT_RGB0},
    {V4L2_PIX_FMT_RGBA32, color::Rgba32, AV_PIX_FMT_RGB0},
    {V4L2_PIX_FMT_BGRX32, color::Bgra32, AV_PIX_FMT_0BGR},
    {V4L2_PIX_FMT_BGRA32, color::Bgra32, AV_PIX_FMT_0BGR},
    {V4L2_PIX_FMT_RGB565, color::Bgr24, AV_PIX_FMT_RGB565LE},
    {V4L2_PIX_FMT_RGB565X, color::Bgr24, AV_PIX_FMT_RGB565BE},
    {V4L2_PIX_FMT_RGB555, color::Bgr24, AV_PIX_FMT_RGB555LE},
    {V4L2_PIX_FMT_XRGB555, color::Bgr24, AV_PIX_FMT_RGB555LE},
    {V4L2_PIX_FMT_RGB555X, color::Bgr24, AV_PIX_FMT_RGB555BE},
    {V4L2_PIX_FMT_RGB444, color::Bgr24, AV_PIX_FMT_RGB444LE},
    {V4L2_PIX_FMT_XRGB444, color::Bgr24, AV_PIX_FMT_RGB444LE},
    {V4L2_PIX_FMT_ARGB555, color::Bgr24, AV_PIX_FMT_RGB555LE},
    {V4L2_PIX_FMT_XBGR555, color::Bgr24, AV_PIX_FMT_BGR555LE},
    {V4L2_PIX_FMT_ARGB444, color::Bgr24, AV_PIX_FMT_RGB444LE},
    {V4L2_PIX_FMT_XBGR444, color::Bgr24, AV_PIX_FMT_BGR444LE},
    {V4L2_PIX_FMT_RGB332, color::Bgr24, AV_PIX_FMT_RGB8},
    {V4L2_PIX_FMT_SBGGR8, color::Bgr24, AV_PIX_FMT_BAYER_BGGR8},
    {V4L2_PIX_FMT_SGBRG8, color::Bgr24, AV_PIX_FMT_BAYER_GBRG8},
    {V4L2_PIX_FMT_SGRBG8, color::Bgr24, AV_PIX_FMT_BAYER_GRBG8},
    {V4L2_PIX_FMT_SRGGB8, color::Bgr24, AV_PIX_FMT_BAYER_RGGB8},
    {V4L2_PIX_FMT_MJPEG, color::Mjpg, AV_PIX_FMT_NONE},
    {V4L2_PIX_FMT_JPEG, color::Mjpg, AV_PIX_FMT_NONE},
    {V4L2_PIX_FMT_H264, color::Yv12, AV_PIX_FMT_NONE},
};

} // namespace

const CameraLayout* FindCameraLayout(uint32_t fourCc) {
  const auto found = std::ranges::find(cameraLayouts, fourCc, &CameraLayout::fourCc);
  return found == std::end(cameraLayouts) ? nullptr : found;
}

bool IsLastChoice(const CameraLayout& layout, uint32_t width) {
  if (layout.format == AV_PIX_FMT_NONE) return layout.fourCc == V4L2_PIX_FMT_H264;
  // Drivers don't agree on the length of chroma rows that would be odd.
  const AVPixFmtDescriptor& description = *av_pix_fmt_desc_get(layout.format);
  const bool hasOddRows =
      av_pix_fmt_count_planes(layout.format) == 3 && width & ((2u << description.log2_chroma_w) - 1);
  return hasOddRows || (IsRgb(layout.format) && description.comp[0].depth < 8);
}

} // namespace orva
