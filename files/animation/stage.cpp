#include "files/animation/stage.h"

#include "core/overlay/buffer_object.h"
#include "core/overlay/prepared_image.h"
#include "files/animation/fine_position.h"

#include <cstring>

namespace orva::animation {
namespace {

using overlay::Opaque;

// These are the pixels of an image that are shown, in one direction.
struct SourceRange {
  uint32_t first, count;

  // `grid` is the number of neighbouring pixels of the image that share their chroma.
  SourceRange(double begin, double end, uint32_t imagePixels, uint32_t grid)
      : first(uint32_t(std::clamp<double>(begin, 0, imagePixels - 1)) / grid * grid),
        count((uint32_t(std::clamp<double>(end, first + 1, imagePixels)) + grid - 1) / grid * grid - first) {}
  bool operator==(const SourceRange&) const = default;
};

// A Span is one direction of a sprite on the stage. Only what is visible is scaled, however large the sprite is.
struct Span {
  double boxStart, boxLength;
  uint32_t first, count; // pixels of the stage
  SourceRange source;
  uint32_t scaledCount; // pixels that the source is scaled to: `count`, unless the sprite stands between the pixels
  std::optional<FinePosition> fine; // counted from `first`

  // With blinds, alpha is the share of each slat that is shown.
  bool IsOnSlat(int index, const Placement& placement) const {
    constexpr double JustInside = 1 - 1e-9; // The middle of the last pixel may lie beyond the box.
    const double share = std::clamp((first + index + 0.5 - boxStart) / boxLength, 0.0, JustInside);
    const double slats = share * placement.style.blindsSlices;
    const double within = slats - std::floor(slats);
    return (placement.style.blindsDirection ? 1 - within : within) <= placement.alpha;
  }

  bool operator==(const Span&) const = default;
};

struct Direction {
  double boxStart, boxLength, scale;
  uint32_t imagePixels, grid, stagePixels;

  double ImageLength() const { return scale * imagePixels; }
  double ImageStart() const { return boxStart + (boxLength - ImageLength()) / 2; }
  double VisibleStart() const { return std::max(boxStart, ImageStart()); }
  double VisibleEnd() const { return std::min(boxStart + boxLength, ImageStart() + ImageLength()); }
  double InImage(double position) const { return (position - ImageStart()) / scale; }
  uint32_t OnStage(double position) const { return uint32_t(std::clamp<double>(position, 0, stagePixels)); }
};

Span OnWholePixels(const Direction& along) {
  const uint32_t first = along.OnStage(std::round(along.VisibleStart()));
  const uint32_t end = std::max(first, along.OnStage(std::round(along.VisibleEnd())));
  // An edge of the image that is on the stage stays its edge, wherever rounding has put it.
  const bool isCutBefore = first > along.ImageStart() + 0.5;
  const bool isCutAfter = end < along.ImageStart() + along.ImageLength() - 0.5;
  return {along.boxStart,
          along.boxLength,
          first,
          end - first,
          {isCutBefore ? std::round(along.InImage(first)) : 0,
           isCutAfter ? std::round(along.InImage(end)) : along.imagePixels, along.imagePixels, along.grid},
          end - first,
          {}};
}

Span BetweenPixels(const Direction& along) {
  constexpr int Reach = 2; // pixels that the filter takes from beyond an edge of the stage
  const uint32_t first = along.OnStage(std::floor(along.VisibleStart()));
  const uint32_t end = std::max(first, along.OnStage(std::ceil(along.VisibleEnd())));
  const SourceRange source{std::floor(along.InImage(double(first) - Reach)), std::ceil(along.InImage(end + Reach)),
                           along.imagePixels, along.grid};
  const double length = source.count * along.scale;
  const uint32_t scaledCount = std::max(uint32_t(std::lround(length / 2)) * 2, 2u); // even, as chroma wants it
  return {along.boxStart,
          along.boxLength,
          first,
          end - first,
          source,
          scaledCount,
          FinePosition{along.ImageStart() + source.first * along.scale - first, length / scaledCount,
                       along.VisibleStart() - first, along.VisibleEnd() - first}};
}

struct Geometry {
  Span across, down;

  Rect Area() const { return {across.first, down.first, across.count, down.count}; }
  Rect Source() const { return {across.source.first, down.source.first, across.source.count, down.source.count}; }
  bool IsFine() const { return across.fine.has_value(); }
  bool operator==(const Geometry&) const = default;
};

// The result is empty for a sprite that doesn't show.
std::optional<Geometry> GeometryOf(const Placement& placement, const FrameView& stage) {
  const auto [x, y, width, height] = placement.transform;
  if (width < 0.5f || height < 0.5f || placement.alpha <= 0) return std::nullopt;
  const FrameView& image = placement.image->view;
  const Style& style = placement.style;
  double xScale = double(width) / image.width, yScale = double(height) / image.height;
  if (style.scaleStyle != Stretch)
    xScale = yScale = style.scaleStyle == Fit ? std::min(xScale, yScale) : std::max(xScale, yScale);
  const Direction across{x, width, xScale, image.width, ChromaColumns(image.colorSpace), stage.width};
  const Direction down{y, height, yScale, image.height, ChromaRows(image.colorSpace), stage.height};
  // Pixels that are enlarged so much have no edges that could go in steps.
  constexpr double LargestScale = 8;
  const bool isFine = placement.isSlow && std::max(xScale, yScale) <= LargestScale;
  const auto place = isFine ? BetweenPixels : OnWholePixels;
  Geometry geometry = {place(across), place(down)};
  const auto mirror = [](Span& span, uint32_t imagePixels) {
    span.source.first = imagePixels - span.source.first - span.source.count;
  };
  if (style.mirrorAxis & LeftRight) mirror(geometry.across, image.width);
  if (style.mirrorAxis & TopBottom) mirror(geometry.down, image.height);
  return geometry.Area().IsEmpty() ? std::nullopt : std::optional(geometry);
}

// The overlay engine takes colors that are not multiplied by their alpha.
void DivideByAlpha(const FrameView& bgra) {
  uint8_t* const end = bgra.planes[0] + size_t(bgra.strides[0]) * bgra.height;
  for (uint8_t* pixel = bgra.planes[0]; pixel < end; pixel += 4)
    for (int byte = 0, alpha = pixel[3]; byte < 3 && alpha && alpha != Opaque; ++byte)
      pixel[byte] = uint8_t(std::min((pixel[byte] * Opaque + alpha / 2) / alpha, Opaque));
}

void CloseBlinds(const Placement& placement, const Geometry& geometry, const overlay::Plane& alpha) {
  const bool areVertical = placement.style.blindsType == VerticalSlats;
  const Span& span = areVertical ? geometry.across : geometry.down;
  for (int at = 0, count = int(span.count); at < count; ++at) {
    const int begin = at;
    while (at < count && !span.IsOnSlat(at, placement)) ++at;
    if (at == begin) continue;
    const SignedRect gap = areVertical ? SignedRect{begin, 0, at - begin, alpha.height} //
                                       : SignedRect{0, begin, alpha.width, at - begin};
    overlay::FillPlane(alpha.Part(gap), 0);
  }
}

overlay::FramePlanes OverlayPlanesOf(const FrameView& stage) {
  const uint32_t length = uint32_t(FrameBytes(stage.colorSpace, stage.width, stage.height));
  overlay::FramePlanes located =
      overlay::LocatePlanes({stage.colorSpace, stage.width, stage.height, stage.planes[0], length}).value();
  located.planes[0].pixels = stage.planes[0]; // Our frame has its top row first, also in RGB.
  located.planes[0].stride = stage.strides[0];
  return located;
}

// Each painter may come to hold a few copies of the stage, and a clip file can ask for hundreds of huge sprites.
size_t PainterCount(const FrameFormat& stage) {
  constexpr size_t MostPixels = 32 << 20, MostPainters = 32;
  return std::clamp<size_t>(MostPixels / (size_t(stage.width) * stage.height), 1, MostPainters);
}

} // namespace

// A Painter draws one sprite in frame after frame, and repeats only the steps whose input has changed.
class Stage::Painter {
 public:
  bool Draw(const Placement& placement, const FrameView& stage) {
    const std::optional<Geometry> geometry = GeometryOf(placement, stage);
    if (!geometry) return true;
    const Rect area = geometry->Area();
    if (!placement.image->hasAlpha && placement.alpha >= 1 && area == OnChromaGrid(stage.colorSpace, area)) {
      if (!geometry->IsFine()) return DrawOpaque(placement, geometry->Source(), PartOf(stage, area));
      if (CanResampleInto(stage, placement, *geometry))
        return ResampleInto(PartOf(stage, area), *placement.image, *geometry);
    }

    if (const Appearance appearance = {placement.image->serial, *geometry, placement.alpha, placement.style};
        appearance != preparedAppearance) {
      preparedAppearance.reset();
      if (!Scale(*placement.image, *geometry, stage)) return false;
      Prepare(placement, *geometry, stage);
      preparedAppearance = appearance;
    }
    if (shownBox.IsEmpty()) return true;
    preparedImage.Apply(OverlayPlanesOf(stage), area.x + shownBox.x, area.y + shownBox.y);
    MakeOpaque(PartOf(stage, area)); // The blender has put the sprite's alpha there.
    return true;
  }

 private:
  struct Scaling {
    uint64_t serial;
    Rect source;
    uint32_t width, height;
    bool operator==(const Scaling&) const = default;
  };
  struct Appearance {
    uint64_t serial;
    Geometry geometry;
    float alpha;
    Style style;
    bool operator==(const Appearance&) const = default;
  };

  bool DrawOpaque(const Placement& placement, const Rect& source, const FrameView& target) {
    const FrameView visible = PartOf(placement.image->view, source);
    if (!scaler.Convert(placement.style.mirrorAxis & TopBottom ? UpsideDown(visible) : visible, target)) return false;
    if (placement.style.mirrorAxis & LeftRight) MirrorInPlace(target);
    return true;
  }

  // A live picture that is zoomed over the whole stage has to be fast.
  static bool CanResampleInto(const FrameView& stage, const Placement& placement, const Geometry& geometry) {
    return (stage.colorSpace == color::I420 || stage.colorSpace == color::Yv12) &&
           !IsPackedRgb(placement.image->view.colorSpace) && !placement.style.mirrorAxis &&
           geometry.across.fine->Covers(geometry.across.count) && geometry.down.fine->Covers(geometry.down.count);
  }

  bool ResampleInto(const FrameView& target, const Image& image, const Geometry& geometry) {
    if (!Scale(image, geometry, target)) return false;
    const FinePosition &across = *geometry.across.fine, &down = *geometry.down.fine;
    for (uint32_t index = 0; index < PlaneCount(target.colorSpace); ++index) {
      const auto planeOf = [&](const FrameView& frame) {
        const BytePlane plane = PlaneOf(frame, index);
        return overlay::Plane{plane.data, plane.stride, plane.rowBytes, plane.rows};
      };
      if (index == 0)
        resampler.Resample(planeOf(scaled), planeOf(target), across, down);
      else
        resampler.Resample(planeOf(scaled), planeOf(target), across.Halved(), down.Halved());
    }
    return true;
  }

  // YCbCr stays YCbCr, at the price of one pixel too many where the size is odd.
  bool Scale(const Image& image, const Geometry& geometry, const FrameView& stage) {
    const Scaling wanted = {image.serial, geometry.Source(), geometry.across.scaledCount, geometry.down.scaledCount};
    if (wanted == scaling) return true;
    scaling.reset();
    const uint32_t colorSpace = IsPackedRgb(image.view.colorSpace) || IsPackedRgb(stage.colorSpace) ? color::Bgra32
                                : ChromaRows(stage.colorSpace) > 1                                  ? color::I420
                                                                                                    : color::Yuy2;
    const uint32_t width = wanted.width + wanted.width % ChromaColumns(colorSpace);
    const uint32_t height = wanted.height + wanted.height % ChromaRows(colorSpace);
    scaled = PlanesInMemory(colorSpace, width, height, scaledMemory.Hold(colorSpace, width, height).data);
    scaled.matrix = stage.matrix;
    const FrameView visible = PartOf(image.view, wanted.source);
    // A converter doesn't keep alpha. Images that have one are stills, and are scaled only when their size changes.
    if (!(image.hasAlpha ? RESIZE_MMX(visible, scaled) : scaler.Convert(visible, scaled))) return false;
    if (image.hasAlpha) DivideByAlpha(scaled);
    scaling = wanted;
    return true;
  }

  void Prepare(const Placement& placement, const Geometry& geometry, const FrameView& stage) {
    const Style& style = placement.style;
    const Rect area = geometry.Area();
    const auto side = [&](uint32_t length, Mirror axis) { return int32_t(style.mirrorAxis & axis ? -length : length); };
    const uint32_t width = geometry.across.scaledCount, height = geometry.down.scaledCount;
    painter.Render({.target = {0, 0, side(width, LeftRight), side(height, TopBottom)},
                    .source = {scaled.colorSpace, scaled.planes[0], scaled.width, scaled.height},
                    .crop = {0, 0, width, height},
                    .alpha = style.blindsType == NoBlinds ? uint32_t(std::lround(placement.alpha * Opaque)) : Opaque},
                   &layer);
    shownBox = layer.box;
    if (shownBox.IsEmpty()) return;
    overlay::Image image = layer.frames[0];
    if (geometry.IsFine()) {
      fineImage.Reserve(int(area.width), int(area.height), image.model);
      resampler.Resample(image, fineImage, *geometry.across.fine, *geometry.down.fine, placement.image->hasAlpha);
      image = fineImage;
      shownBox = image.Whole();
    }
    if (style.blindsType != NoBlinds) CloseBlinds(placement, geometry, image.Alpha());
    image.matrix = stage.matrix; // The scaler has seen to that.
    overlay::Image shown = image.Part(shownBox);
    // The blender takes every RGB frame for blue first.
    if (stage.colorSpace == color::Rgb24 || stage.colorSpace == color::Rgba32)
      std::swap(shown.planes[0], shown.planes[2]);
    const ColorSpaceLayout& layout = *FindColorSpace(stage.colorSpace);
    preparedImage.Prepare(shown, layout, overlay::ChromaPhase::At(layout, area.x + shownBox.x, area.y + shownBox.y),
                          stage.matrix);
  }

  FrameConverter scaler;
  FrameBuffer scaledMemory;
  FrameView scaled;
  std::optional<Scaling> scaling; // what `scaled` holds

  overlay::BufferPainter painter;
  overlay::Layer layer;
  FineResampler resampler;
  overlay::StoredImage fineImage;
  SignedRect shownBox; // part of the area
  overlay::PreparedImage preparedImage;
  std::optional<Appearance> preparedAppearance; // what `preparedImage` holds
};

Stage::Stage(const FrameFormat& format, uint32_t background)
    : frame(memory.Hold(format.colorSpace, format.width, format.height)),
      planes(PlanesInMemory(frame.colorSpace, frame.width, frame.height, frame.data)),
      painters(PainterCount(format)) {
  FillBlack(planes, {0, 0, frame.width, frame.height});
  constexpr uint32_t Rows = 2; // This is a whole row of chroma in every layout.
  const std::vector<uint32_t> pixels(frame.width * Rows, background | 0xFF000000);
  backgroundRows = backgroundMemory.Hold(frame.colorSpace, frame.width, Rows).Planes();
  backgroundRows.matrix = planes.matrix;
  const FrameView bgra =
      PlanesInMemory(color::Bgra32, frame.width, Rows, reinterpret_cast<const uint8_t*>(pixels.data()));
  if (!FrameConverter().Convert(bgra, backgroundRows)) throw std::bad_alloc();
}

Stage::~Stage() = default;

bool Stage::Draw(std::span<const Placement> placements) {
  for (uint32_t index = 0; index < PlaneCount(planes.colorSpace); ++index) {
    const BytePlane plane = PlaneOf(planes, index);
    for (int y = 0; y < plane.rows; ++y)
      std::memcpy(plane.Row(y), backgroundRows.planes[index], size_t(plane.rowBytes));
  }
  for (size_t index = 0; index < placements.size(); ++index)
    if (!painters[std::min(index, painters.size() - 1)].Draw(placements[index], planes)) return false;
  return true;
}

} // namespace orva::animation
