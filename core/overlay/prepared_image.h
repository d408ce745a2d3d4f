// A PreparedImage is an image that is ready for frames of one layout, so that blending is the same few steps on every
// sample of any frame:
//
//   sample = added + sample * kept / 255
//
// `added` is the image's color times its alpha, `kept` is 255 less the alpha, and both lie exactly as the frame's
// samples do. The frame's own chroma is never resampled. So nothing changes where the image is transparent, and the two
// fields of an interlaced frame don't mix. Transparent runs of samples are not even visited.
//
// The arithmetic is that of PrimAlphaComposite8uP4 over an opaque image, to the byte. That primitive needs three planes
// of one size, though. To take the frame apart, and to bring its chroma to full size and back, would cost several times
// the blend itself, and blur the chroma.
#pragma once

#include "core/overlay/frame_layout.h"

namespace orva::overlay {

// A ChromaPhase says where an image lies inside the group of pixels that share their chroma.
struct ChromaPhase {
  int x = 0, y = 0;

  static ChromaPhase At(const ColorSpaceLayout& layout, int64_t x, int64_t y);
  bool operator==(const ChromaPhase&) const = default;
};

class PreparedImage {
 public:
  // This uses the memory of earlier calls again. It may throw std::bad_alloc.
  void Prepare(const Image& image, const ColorSpaceLayout& layout, ChromaPhase phase, Matrix matrix);
  // (x, y) is the image's top left corner, and must have the phase for which the image was prepared. What lies outside
  // the frame is cut off.
  void Apply(const FramePlanes& frame, int64_t x, int64_t y) const;

 private:
  struct VisibleRun {
    int row, begin, end; // in samples
  };
  struct PreparedPlane {
    AV_IMAGE_BUFFER_INFO memory;
    Plane added, kept;
    std::vector<VisibleRun> visibleRuns; // They cover everything that is not transparent.

    void Reserve(int samples, int rows);
    void FindVisibleRuns(int row);
  };

  // Lines holds the one or two rows of the image that share their chroma, on their way into the planes. They are filled
  // up with transparent pixels to whole pairs.
  struct Lines {
    StoredImage added;
    AV_IMAGE_BUFFER_INFO memory; // It holds the rows below.
    Plane kept;
    uint8_t *halfCb, *halfCr, *halfKept, *zeros, *full, *spare; // Each is one row.

    void Reserve(int width, int count, ColorModel model, Matrix matrix);
    void Load(int line, const Image& image, int y, int left);
    void HalveChroma();
  };

  void PackLines(const ColorSpaceLayout& layout, int y);

  ChromaPhase phase;
  std::array<PreparedPlane, 3> planes;
  Lines lines{};
};

} // namespace orva::overlay
