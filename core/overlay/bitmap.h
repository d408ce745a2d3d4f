// An image made ready for frames of one layout, so that blending is the same few steps on every sample of any frame:
//
//   sample = added + sample * kept / 255
//
// `added` is the image's color times its alpha, `kept` is 255 less the alpha, and both lie exactly as the frame's
// samples do. The frame's own chroma is never resampled: nothing changes where the image is transparent, and the two
// fields of an interlaced frame don't mix. Transparent stretches are not even visited.
//
// The arithmetic is that of PrimAlphaComposite8uP4 over an opaque image, to the byte. That primitive wants three planes
// of one size, though: taking the frame apart and bringing its chroma to full size and back would cost several times
// the blend itself, and blur the chroma.
#pragma once

#include "core/overlay/frame_layout.h"

namespace orva::overlay {

// Where an image lies inside the group of pixels that share their chroma.
struct ChromaPhase {
  int x = 0, y = 0;

  static ChromaPhase At(const SampleLayout& layout, int64_t x, int64_t y);
  bool operator==(const ChromaPhase&) const = default;
};

class Bitmap {
 public:
  // The memory of earlier calls is used again. Throws std::bad_alloc.
  void Prepare(const Image& image, const SampleLayout& layout, ChromaPhase phase);
  // (x, y) is the image's top left corner, of the phase it was prepared for. What lies outside the frame is cut.
  void Apply(const FramePlanes& frame, int64_t x, int64_t y) const;

 private:
  struct Stretch {
    int row, begin, end; // in samples
  };
  struct BitmapPlane {
    AV_IMAGE_BUFFER_INFO memory;
    Plane added, kept;
    std::vector<Stretch> stretches; // all that is not transparent

    void Reserve(int samples, int rows);
    void FindStretches(int row);
  };

  // The one or two rows of the image that share their chroma, on their way into the planes. They are filled up with
  // transparent pixels to whole pairs.
  struct Lines {
    StoredImage added;
    AV_IMAGE_BUFFER_INFO memory; // of all that follows
    Plane kept;
    uint8_t *halfCb, *halfCr, *halfKept, *zeros, *full, *spare; // a row each

    void Reserve(int width, int count, ColorModel model);
    void Load(int line, const Image& image, int y, int left);
    void HalveChroma();
  };

  void PackLines(const SampleLayout& layout, int y);

  ChromaPhase phase;
  std::array<BitmapPlane, 3> planes;
  Lines lines{};
};

} // namespace orva::overlay
