// Rotation and warp look up each sample of the result in the source through a projective map, between its four nearest
// samples. Positions count from the top left corner of a frame, so the middle of the first pixel is (0.5, 0.5).
#include "companions/quad_mapping/quad_mapping.h"
#include "engine/api/images.h"
#include "engine/libav_frame.h"

extern "C" {
#include <libavutil/pixdesc.h>
}

#include <emmintrin.h>
#include <libyuv/rotate.h>
#include <libyuv/rotate_argb.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>
#include <vector>

namespace orva {
namespace {

// The samples of a Grid lie at the same positions, and so are moved together: up to four bytes of one plane.
struct Grid {
  int plane, offset;  // of the first byte
  int bytes, pitch;   // of a cell, and from one cell to the next
  int shiftX, shiftY; // of the frame's size
  uint32_t black;
};

std::vector<Grid> GridsOf(AVPixelFormat format) {
  constexpr uint32_t blackLuma = 16, noChroma = 0x80808080;
  const AVPixFmtDescriptor& layout = *av_pix_fmt_desc_get(format);
  const AVComponentDescriptor& first = layout.comp[0];
  if (layout.flags & AV_PIX_FMT_FLAG_RGB) return {{0, 0, first.step, first.step, 0, 0, 0}};
  // Chroma comes first: in packed 4:2:2 its cells take the luma bytes along, which are then overwritten.
  std::vector<Grid> grids;
  for (int i = 1; i < layout.nb_components; ++i) {
    const AVComponentDescriptor& chroma = layout.comp[i];
    if (grids.empty() || grids.back().plane != chroma.plane)
      grids.push_back(
          {chroma.plane, 0, chroma.step, chroma.step, layout.log2_chroma_w, layout.log2_chroma_h, noChroma});
  }
  grids.push_back({0, first.offset, 1, first.step, 0, 0, blackLuma});
  return grids;
}

struct Cells {
  uint8_t* first;
  int stride, width, height;

  Cells(const LibavFrame& frame, const Grid& grid)
      : first(frame.planes[grid.plane] + grid.offset),
        stride(frame.strides[grid.plane]),
        width(int(frame.width) >> grid.shiftX),
        height(int(frame.height) >> grid.shiftY) {}
  uint8_t* Row(int y) const { return first + ptrdiff_t(y) * stride; }
};

// ---- Any map

// A short run of cells in one row is first mapped to the source, then sampled there.
constexpr int RunLength = 128;

using Lanes [[gnu::vector_size(16)]] = uint16_t;
using Floats [[gnu::vector_size(16)]] = float;
using Integers [[gnu::vector_size(16)]] = int32_t;

// These tell where the cells of a run lie in the source: the top left of their four neighbors, and the shares of the
// right and the lower ones in 256ths. Each vector stands for eight cells.
struct Positions {
  Lanes column[RunLength / 8], row[RunLength / 8], shareX[RunLength / 8], shareY[RunLength / 8],
      isInside[RunLength / 8];
};

Lanes Pack(Integers low, Integers high) { return Lanes(_mm_packs_epi32(__m128i(low), __m128i(high))); }

// Splits eight positions along one axis of `size` cells. Returns a mask of those that lie on it.
Lanes Split(const Floats (&positions)[2], int size, Lanes& cell, Lanes& share) {
  const Floats end = _mm_set1_ps(256.0f * float(size));
  Integers fixed[2], isInside[2]; // from the center of the first cell
  for (const int i : {0, 1}) {
    isInside[i] = (positions[i] >= 0) & (positions[i] < end);
    fixed[i] = Integers(_mm_cvttps_epi32(_mm_min_ps(_mm_max_ps(positions[i] - 127.5f, Floats{}), end - 256)));
  }
  // The last cell has no neighbor behind it: it is the neighbor, with the full share.
  const Lanes nearest = Pack(fixed[0] >> 8, fixed[1] >> 8);
  cell = Lanes(_mm_min_epi16(__m128i(nearest), _mm_set1_epi16(int16_t(std::max(size - 2, 0)))));
  share = Pack(fixed[0] & 255, fixed[1] & 255) + ((nearest - cell) << 8);
  return Pack(isInside[0], isInside[1]);
}

// Single precision is exact to a 256th of a cell in frames up to 16K, and nearly so beyond. Returns false when all
// cells lie outside.
bool MapRun(const ProjectiveMap& toSource, const Grid& grid, const Cells from, int x, int y, Positions& run) {
  const double cellWidth = 1 << grid.shiftX, cellHeight = 1 << grid.shiftY;
  const auto start = toSource.Homogeneous({(x + 0.5) * cellWidth, (y + 0.5) * cellHeight});
  const auto next = toSource.Homogeneous({(x + 1.5) * cellWidth, (y + 0.5) * cellHeight});
  const double norm = 1 / std::max(std::abs(start[2]), std::abs(next[2]));
  const double scale[3] = {256 / cellWidth * norm, 256 / cellHeight * norm, norm};
  float first[3], step[3];
  for (size_t i = 0; i < 3; ++i) {
    first[i] = float(start[i] * scale[i]);
    step[i] = float((next[i] - start[i]) * scale[i]);
  }
  Floats index = {0, 1, 2, 3};
  Lanes anyInside = {};
  for (int i = 0; i < RunLength / 8; ++i) {
    Floats sourceX[2], sourceY[2];
    for (int half = 0; half < 2; ++half, index += 4) {
      const Floats weight = 1 / (first[2] + index * step[2]);
      sourceX[half] = (first[0] + index * step[0]) * weight;
      sourceY[half] = (first[1] + index * step[1]) * weight;
    }
    anyInside |= run.isInside[i] = Split(sourceX, from.width, run.column[i], run.shareX[i]) &
                                   Split(sourceY, from.height, run.row[i], run.shareY[i]);
  }
  return _mm_movemask_epi8(__m128i(anyInside));
}

// Loads a cell and the one `distance` bytes behind it. What lies above the bytes of a cell is of no meaning.
template <int bytes>
std::pair<uint32_t, uint32_t> LoadNeighbors(const uint8_t* cell, int distance) {
  const auto load = [](const uint8_t* first, size_t length) {
    uint32_t word = 0;
    std::memcpy(&word, first, length);
    return word;
  };
  if (bytes == 3 && distance) return {load(cell, 4), load(cell + 2, 4) >> 8}; // whole words are faster
  return {load(cell, bytes), load(cell + distance, bytes)};
}

// The values are single bytes in 16-bit lanes.
Lanes Mix(Lanes a, Lanes b, Lanes shareOfB) { return ((a << 8) + (b - a) * shareOfB + 128) >> 8; }

template <int bytes, int pitch, class Word>
void SampleRun(const Cells from, const Positions& run, Word black, Word (&results)[RunLength]) {
  constexpr int perVector = sizeof(Lanes) / sizeof(Word);
  using Words [[gnu::vector_size(16)]] = Word;
  const int toRight = from.width > 1 ? pitch : 0, toBottom = from.height > 1 ? from.stride : 0;
  for (int first = 0; first < RunLength; first += perVector) {
    Words a, b, c, d;
#pragma GCC unroll 8
    for (int i = 0; i < perVector; ++i) {
      const uint8_t* cell = from.Row(run.row[first / 8][first % 8 + i]) + run.column[first / 8][first % 8 + i] * pitch;
      const auto upper = LoadNeighbors<bytes>(cell, toRight), lower = LoadNeighbors<bytes>(cell + toBottom, toRight);
      a[i] = Word(upper.first);
      b[i] = Word(upper.second);
      c[i] = Word(lower.first);
      d[i] = Word(lower.second);
    }
    const auto perLane = [&](const Lanes* perCell) {
      const auto eight = __m128i(perCell[first / 8]);
      return Lanes(perVector == 8 ? eight
                   : first % 8    ? _mm_unpackhi_epi16(eight, eight)
                                  : _mm_unpacklo_epi16(eight, eight));
    };
    const Lanes shareX = perLane(run.shareX), shareY = perLane(run.shareY), isInside = perLane(run.isInside);
    const auto blend = [&](int shift) {
      const auto byteOf = [&](Words words) { return Lanes(words) >> shift & 255; };
      return Mix(Mix(byteOf(a), byteOf(b), shareX), Mix(byteOf(c), byteOf(d), shareX), shareY) << shift;
    };
    const Lanes blended = bytes == 1 ? blend(0) : blend(0) | blend(8);
    const Lanes cells = (blended & isInside) | (uint16_t(black) & ~isInside);
    std::memcpy(results + first, &cells, sizeof cells);
  }
}

// The frame is done in tiles, so that the source rows which a slanted line crosses stay in the cache.
template <int bytes, int pitch = bytes>
void WarpGrid(const Grid& grid, const Cells& from, const Cells& to, const ProjectiveMap& toSource) {
  using Word = std::conditional_t<(bytes > 2), uint32_t, uint16_t>;
  constexpr int tileHeight = 64;
  Positions run;
  Word results[RunLength];
  for (int top = 0; top < to.height; top += tileHeight)
    for (int x = 0; x < to.width; x += RunLength)
      for (int y = top; y < std::min(top + tileHeight, to.height); ++y) {
        if (MapRun(toSource, grid, from, x, y, run))
          SampleRun<bytes, pitch>(from, run, Word(grid.black), results);
        else
          std::ranges::fill(results, Word(grid.black));
        uint8_t* const target = to.Row(y) + x * pitch;
        for (int i = 0, count = std::min(RunLength, to.width - x); i < count; ++i)
          std::memcpy(target + i * pitch, results + i, bytes);
      }
}

bool CanBeWarped(const LibavFrame& from, const LibavFrame& to) {
  const AVPixFmtDescriptor* layout = av_pix_fmt_desc_get(from.format);
  return layout && from.format == to.format && layout->comp[0].depth == 8;
}

bool Warp(const LibavFrame& from, const LibavFrame& to, const Quad& corners) {
  const double width = from.width, height = from.height;
  const auto toSource = ProjectiveMap::Between(corners, {{{0, 0}, {width, 0}, {width, height}, {0, height}}});
  if (!toSource) return false;
  constexpr decltype(&WarpGrid<1>) byBytes[] = {WarpGrid<1>, WarpGrid<2>, WarpGrid<3>, WarpGrid<4>};
  for (const Grid& grid : GridsOf(from.format))
    (grid.bytes == grid.pitch ? byBytes[grid.bytes - 1] : WarpGrid<1, 2>)(grid, {from, grid}, {to, grid}, *toSource);
  return true;
}

// ---- Right angles, which only move samples

// Calls move(x, y, sourceX, sourceY) for every `across`th cell of a turned grid, in tiles.
template <int quarters, int across, class Move>
void ForEachTurned(int width, int height, Move move) {
  constexpr int tileWidth = quarters == 2 ? 1 << 16 : 32, tileHeight = 64;
  for (int top = 0; top < height; top += tileHeight)
    for (int left = 0; left < width; left += tileWidth)
      for (int y = top; y < std::min(top + tileHeight, height); ++y)
        for (int x = left, right = std::min(left + tileWidth, width); x < right; x += across) {
          if constexpr (quarters == 1) move(x, y, y, width - 1 - x);
          if constexpr (quarters == 2) move(x, y, width - 1 - x, height - 1 - y);
          if constexpr (quarters == 3) move(x, y, height - 1 - y, x);
        }
}

template <int quarters, int bytes>
void TurnCells(const Cells from, const Cells to) {
  ForEachTurned<quarters, 1>(to.width, to.height, [=](int x, int y, int sourceX, int sourceY) {
    std::memcpy(to.Row(y) + x * bytes, from.Row(sourceY) + sourceX * bytes, bytes);
  });
}

// Each pair of pixels gets the mean chroma of its two source pixels. `luma` is the grid of the luma bytes.
template <int quarters>
void TurnPacked422(const LibavFrame& source, const LibavFrame& target, const Grid& luma) {
  const Grid pixels = {0, 0, 2, 2, 0, 0, 0};
  const Cells from(source, pixels), to(target, pixels);
  const int lumaShift = 8 * luma.offset;
  const auto pairAt = [=](int x, int y) {
    uint32_t pair;
    std::memcpy(&pair, from.Row(y) + (x & ~1) * 2, sizeof pair);
    return pair;
  };
  ForEachTurned<quarters, 2>(to.width, to.height, [=](int x, int y, int sourceX, int sourceY) {
    const int secondX = sourceX - (quarters == 2), secondY = sourceY + (quarters == 3) - (quarters == 1);
    const uint32_t a = pairAt(sourceX, sourceY), b = pairAt(secondX, secondY);
    const uint32_t mean = (a | b) - ((a ^ b) >> 1 & 0x7F7F7F7F), lumaBytes = 0x00FF00FFu << lumaShift;
    const uint32_t lumas = (a >> 16 * (sourceX & 1) & 0xFFFF) | b >> 16 * (secondX & 1) << 16;
    const uint32_t pair = (lumas & lumaBytes) | (mean & ~lumaBytes);
    std::memcpy(to.Row(y) + x * 2, &pair, sizeof pair);
  });
}

template <int quarters>
void Turn(const LibavFrame& source, const LibavFrame& target) {
  const std::vector<Grid> grids = GridsOf(source.format);
  if (grids.back().bytes != grids.back().pitch) return TurnPacked422<quarters>(source, target, grids.back());
  for (const Grid& grid : grids) {
    const Cells from(source, grid), to(target, grid);
    if (grid.bytes == 2)
      TurnCells<quarters, 2>(from, to);
    else if (grid.bytes == 3)
      TurnCells<quarters, 3>(from, to);
    else
      (grid.bytes == 1 ? libyuv::RotatePlane : libyuv::ARGBRotate)(
          from.first, from.stride, to.first, to.stride, from.width, from.height, libyuv::RotationMode(90 * quarters));
  }
}

// Returns false unless the angle is a right one, other than 0, and the target has just the turned size.
bool TurnByRightAngle(const LibavFrame& from, const LibavFrame& to, double degrees) {
  if (std::fmod(degrees, 90) != 0) return false;
  const int quarters = (int(std::fmod(degrees, 360)) / 90 + 4) % 4;
  const auto turnedSize = quarters % 2 ? std::pair(from.height, from.width) : std::pair(from.width, from.height);
  if (quarters == 0 || turnedSize != std::pair(to.width, to.height)) return false;
  (quarters == 1 ? Turn<1> : quarters == 2 ? Turn<2> : Turn<3>)(from, to);
  return true;
}

// Returns cosine and sine, which are exact at right angles, so that those only move pixels.
PlanePoint Direction(double degrees) {
  const double radians = std::fmod(degrees, 360) * std::numbers::pi / 180;
  const PlanePoint direction = {std::cos(radians), std::sin(radians)};
  return std::fmod(degrees, 90) == 0 ? PlanePoint{std::round(direction.x), std::round(direction.y)} : direction;
}

} // namespace

bool ROTATE_BOUNDARY_MMX(uint32_t width, uint32_t height, uint32_t* rotatedWidth, uint32_t* rotatedHeight,
                         double degrees) {
  if (!std::isfinite(degrees) || !FrameBytes(color::Y800, width, height)) return false;
  const auto [cosine, sine] = Direction(degrees);
  const auto even = [](double size) { return 2 * uint32_t(std::ceil(size / 2)); };
  *rotatedWidth = even(width * std::abs(cosine) + height * std::abs(sine));
  *rotatedHeight = even(width * std::abs(sine) + height * std::abs(cosine));
  return true;
}

bool ROTATE_MMX(const FrameView& source, const FrameView& target, double degrees) {
  const LibavFrame from = WithAlpha(DescribePlanes(source)), to = WithAlpha(DescribePlanes(target));
  if (!CanBeWarped(from, to)) return false;
  if (TurnByRightAngle(from, to, degrees)) return true;
  const PlanePoint direction = Direction(degrees);
  Quad corners = {{{-1, -1}, {1, -1}, {1, 1}, {-1, 1}}};
  for (PlanePoint& corner : corners) {
    const double x = corner.x * from.width / 2, y = corner.y * from.height / 2;
    corner = {to.width / 2.0 + x * direction.x - y * direction.y, to.height / 2.0 + x * direction.y + y * direction.x};
  }
  return Warp(from, to, corners);
}

bool WARP_MMX(const FrameView& source, const FrameView& target, const int32_t (&corners)[8]) {
  const LibavFrame from = WithAlpha(DescribePlanes(source)), to = WithAlpha(DescribePlanes(target));
  return CanBeWarped(from, to) && Warp(from, to, QuadOf(corners));
}

} // namespace orva
