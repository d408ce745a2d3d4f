// Rotation and warp: each sample of the result is looked up in the source through a projective map, between its four
// nearest samples. Places count from the top left corner of a frame, so the middle of the first pixel is (0.5, 0.5).
#include "companions/engine/api/images.h"
#include "companions/engine/libav_frame.h"
#include "companions/quad_mapping/quad_mapping.h"

extern "C" {
#include <libavutil/pixdesc.h>
}

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

namespace orva {
namespace {

// One of a frame's channels: Y, Cb, R, alpha ...
struct Channel {
  uint8_t* first;
  ptrdiff_t across, down; // bytes to the next sample

  Channel(const LibavFrame& frame, const AVComponentDescriptor& layout)
      : first(frame.planes[layout.plane] + layout.offset), across(layout.step), down(frame.strides[layout.plane]) {}
  uint8_t& At(int x, int y) const { return first[x * across + y * down]; }
};

// Channels whose samples lie at the same places, which are then worked out once for all of them.
struct Grid {
  int shiftX = 0, shiftY = 0; // of the frame's size
  struct Member {
    Channel from, to;
    uint8_t black;
  };
  std::vector<Member> members;
};

// The two samples that a place lies between, and the second one's share in 256ths.
struct Between {
  int low, high, share;
  Between(double place, int samples) {
    const int fixed = std::clamp(int(place * 256 + 0.5) - 128, 0, (samples - 1) * 256);
    low = fixed >> 8;
    high = std::min(low + 1, samples - 1);
    share = fixed & 255;
  }
};

uint8_t Interpolate(const Channel& channel, const Between& x, const Between& y) {
  const auto inRow = [&](int row) {
    return channel.At(x.low, row) * (256 - x.share) + channel.At(x.high, row) * x.share;
  };
  return uint8_t((inRow(y.low) * (256 - y.share) + inRow(y.high) * y.share + (1 << 15)) >> 16);
}

void WarpGrid(const Grid& grid, const LibavFrame& from, const LibavFrame& to, const ProjectiveMap& toSource) {
  const int width = int(from.width) >> grid.shiftX, height = int(from.height) >> grid.shiftY;
  const double cellWidth = 1 << grid.shiftX, cellHeight = 1 << grid.shiftY;
  const double cellsAcross = 1 / cellWidth, cellsDown = 1 / cellHeight; // in a pixel
  for (int y = 0; y < int(to.height) >> grid.shiftY; ++y) {
    for (int x = 0; x < int(to.width) >> grid.shiftX; ++x) {
      const PlanePoint pixel = toSource.Map({(x + 0.5) * cellWidth, (y + 0.5) * cellHeight});
      const PlanePoint place = {pixel.x * cellsAcross, pixel.y * cellsDown};
      if (place.x >= 0 && place.x < width && place.y >= 0 && place.y < height) {
        const Between columns(place.x, width), rows(place.y, height);
        for (const Grid::Member& member : grid.members) member.to.At(x, y) = Interpolate(member.from, columns, rows);
      } else {
        for (const Grid::Member& member : grid.members) member.to.At(x, y) = member.black;
      }
    }
  }
}

int Warp(const FrameView& source, const FrameView& destination, const Quad& corners) {
  const LibavFrame from = WithAlpha(DescribePlanes(source)), to = WithAlpha(DescribePlanes(destination));
  const AVPixFmtDescriptor* layout = av_pix_fmt_desc_get(from.format);
  if (!layout || from.format != to.format || layout->comp[0].depth != 8) return 0;
  const double width = from.width, height = from.height;
  const auto toSource = ProjectiveMap::Between(corners, {{{0, 0}, {width, 0}, {width, height}, {0, height}}});
  if (!toSource) return 0;
  constexpr uint8_t blackLuma = 16, noChroma = 128;
  const bool isRgb = layout->flags & AV_PIX_FMT_FLAG_RGB;
  Grid pixels, chroma = {layout->log2_chroma_w, layout->log2_chroma_h, {}};
  for (int i = 0; i < layout->nb_components; ++i) {
    const uint8_t black = isRgb ? 0 : i ? noChroma : blackLuma;
    Grid& grid = i && chroma.shiftX ? chroma : pixels;
    grid.members.push_back({{from, layout->comp[i]}, {to, layout->comp[i]}, black});
  }
  WarpGrid(pixels, from, to, *toSource);
  if (!chroma.members.empty()) WarpGrid(chroma, from, to, *toSource);
  return 1;
}

// Cosine and sine; exact at right angles, so that those only move pixels.
PlanePoint Direction(double degrees) {
  const double radians = std::fmod(degrees, 360) * std::numbers::pi / 180;
  const PlanePoint direction = {std::cos(radians), std::sin(radians)};
  return std::fmod(degrees, 90) == 0 ? PlanePoint{std::round(direction.x), std::round(direction.y)} : direction;
}

} // namespace

int ROTATE_BOUNDARY_MMX(uint32_t width, uint32_t height, uint32_t* rotatedWidth, uint32_t* rotatedHeight,
                        double degrees) {
  if (!std::isfinite(degrees) || !FrameBytes(color::Y800, width, height)) return 0;
  const auto [cosine, sine] = Direction(degrees);
  const auto even = [](double size) { return 2 * uint32_t(std::ceil(size / 2)); };
  *rotatedWidth = even(width * std::abs(cosine) + height * std::abs(sine));
  *rotatedHeight = even(width * std::abs(sine) + height * std::abs(cosine));
  return 1;
}

int ROTATE_MMX(const FrameView& from, const FrameView& to, double degrees) {
  const PlanePoint direction = Direction(degrees);
  Quad corners = {{{-1, -1}, {1, -1}, {1, 1}, {-1, 1}}};
  for (PlanePoint& corner : corners) {
    const double x = corner.x * from.width / 2, y = corner.y * from.height / 2;
    corner = {to.width / 2.0 + x * direction.x - y * direction.y, to.height / 2.0 + x * direction.y + y * direction.x};
  }
  return Warp(from, to, corners);
}

int WARP_MMX(const FrameView& from, const FrameView& to, const int32_t (&corners)[8]) {
  return Warp(from, to, QuadOf(corners));
}

} // namespace orva
