/*
 * Decides from the chroma of a pixel whether it belongs to a green or blue background, and takes
 * spill of that color out of the rest. The constructor of matte_yuv works out both answers for all
 * 65536 pairs of Cb and Cr, so that compute_alpha and suppress_spill only look them up.
 * suppress_spill reads the image's alpha plane and so has to run after that is written. The
 * smoothing and dilating functions work on a finished matte without the tables.
 */
#include "core/overlay/matte.h"

#include "primitives/prim.h"

#include <algorithm>

namespace orva::overlay {
namespace {

constexpr int ChromaPairs = 256 * 256;
constexpr int PairIndex(int cb, int cr) { return cb << 8 | cr; }

template <class Visit>
void ForEachChromaPair(Visit visit) {
  for (int cb = 0; cb < 256; ++cb)
    for (int cr = 0; cr < 256; ++cr) visit(PairIndex(cb, cr), cb, cr);
}

// The fraction is cut off before a result is compared with a threshold: 29.9 counts as 29 and is
// below 30.
uint8_t Clamp255(double value) { return uint8_t(std::clamp(int(value), 0, 255)); }

// The difference of two primaries follows from the chroma alone. The factors and the result have single precision, and
// the sum has double precision, because the tables depend on it.
struct Difference {
  float cbFactor, crFactor;

  float At(int cb, int cr) const { return float(double(crFactor) * (cr - 128) + double(cbFactor) * (cb - 128)); }
};

struct Correction {
  uint8_t lumaLift, cb, cr;
};

struct KeyPrimary {
  Difference overRed, overOther; // The other one is blue for green, and green for blue.
  float luma, cb, cr;            // what one step of the primary adds to each

  // This takes the primary down to the level of the other one.
  Correction Correct(int pixelCb, int pixelCr) const {
    // For BT.601 green at Cb 54 and Cr 34, overOther is about 254.7, which moves Cb to 128 and Cr
    // to 127, close to gray. The negative change gives a lumaLift of 0, so luma stays.
    const double change = -overOther.At(pixelCb, pixelCr);
    return {Clamp255(change * luma), Clamp255(pixelCb + change * cb), Clamp255(pixelCr + change * cr)};
  }
};

struct KeyPrimaries {
  KeyPrimary green, blue;
};
// In each Difference the factor of Cb comes first. overOther has opposite signs in the two rows,
// as green over blue is the reverse of blue over green.
constexpr KeyPrimaries bt601{{{-0.391f, -2.409f}, {-2.409f, -0.813f}, 0.504f, -0.291f, -0.368f},
                             {{2.018f, -1.596f}, {2.409f, 0.813f}, 0.098f, 0.439f, -0.071f}};
constexpr KeyPrimaries bt709{{{-0.213f, -2.326f}, {-2.326f, -0.533f}, 0.614f, -0.339f, -0.399f},
                             {{2.112f, -1.793f}, {2.326f, 0.533f}, 0.062f, 0.439f, -0.040f}};

// Any matrix but BT.601 gets the BT.709 factors.
const KeyPrimaries& PrimariesOf(Matrix matrix) { return matrix == Matrix::Bt601 ? bt601 : bt709; }

class matte_yuv : public matte_t {
 public:
  matte_yuv(const KeyPrimary& primary, int keyThreshold, int spillThreshold) {
    ForEachChromaPair([&](int index, int cb, int cr) {
      const float overRed = primary.overRed.At(cb, cr), overOther = primary.overOther.At(cb, cr);
      // A pair is keyed out only if the primary leads both others by keyThreshold or more.
      // Negative leads count as 0, so a threshold of 0 keys out everything, and one above 255
      // nothing.
      keeps[index] = Clamp255(overRed) < keyThreshold || Clamp255(overOther) < keyThreshold ? 255 : 0;
      const bool hasSpill = overOther > float(spillThreshold);
      corrections[index] = hasSpill ? primary.Correct(cb, cr) : Correction{0, uint8_t(cb), uint8_t(cr)};
    });
  }

  void compute_alpha(const Image& image, const Plane& alpha, uint8_t value) const override {
    for (int y = 0; y < alpha.height; ++y) {
      const uint8_t *cb = image.planes[1].Row(y), *cr = image.planes[2].Row(y);
      uint8_t* __restrict row = alpha.Row(y);
      // An entry is 255 or 0, so the AND gives `value` or 0 without a branch.
      for (int x = 0, width = alpha.width; x < width; ++x) row[x] = keeps[PairIndex(cb[x], cr[x])] & value;
    }
  }

  void suppress_spill(const Image& image) const override {
    for (int y = 0; y < image.Height(); ++y) {
      const auto [luma, cb, cr, alpha] = image.Rows(y);
      for (int x = 0, width = image.Width(); x < width; ++x) {
        if (!alpha[x]) continue;
        const Correction correction = corrections[PairIndex(cb[x], cr[x])];
        luma[x] = uint8_t(std::min(luma[x] + correction.lumaLift, 255));
        cb[x] = correction.cb;
        cr[x] = correction.cr;
      }
    }
  }

 private:
  uint8_t keeps[ChromaPairs];
  Correction corrections[ChromaPairs]; // Where there is no spill, the correction changes nothing.
};

class matte_yuv_green final : public matte_yuv {
 public:
  matte_yuv_green(Matrix matrix, int keyThreshold, int spillThreshold)
      : matte_yuv(PrimariesOf(matrix).green, keyThreshold, spillThreshold) {}
};

class matte_yuv_blue final : public matte_yuv {
 public:
  matte_yuv_blue(Matrix matrix, int keyThreshold, int spillThreshold)
      : matte_yuv(PrimariesOf(matrix).blue, keyThreshold, spillThreshold) {}
};

void Smooth(const Plane& from, const Plane& to, int reach, PrimMaskSize mask) {
  // The filter reads `reach` pixels around each one, so it runs on the inside only, and the rim is
  // copied. A plane 4 wide with a reach of 2 has no inside and is copied whole.
  const SignedRect inside{reach, reach, from.width - 2 * reach, from.height - 2 * reach};
  if (inside.IsEmpty()) return CopyPlane(from, to);
  const Plane source = from.Part(inside), target = to.Part(inside);
  PrimFilterGauss8uC1(source.pixels, source.stride, target.pixels, target.stride, source.width, source.height, mask);
  for (const SignedRect& rim :
       {SignedRect{0, 0, reach, from.height}, SignedRect{from.width - reach, 0, reach, from.height},
        SignedRect{0, 0, from.width, reach}, SignedRect{0, from.height - reach, from.width, reach}})
    CopyPlane(from.Part(rim), to.Part(rim));
}

} // namespace

std::unique_ptr<matte_t> create_matte_yuv_green(Matrix matrix, int keyThreshold, int spillThreshold) {
  return std::make_unique<matte_yuv_green>(matrix, keyThreshold, spillThreshold);
}

std::unique_ptr<matte_t> create_matte_yuv_blue(Matrix matrix, int keyThreshold, int spillThreshold) {
  return std::make_unique<matte_yuv_blue>(matrix, keyThreshold, spillThreshold);
}

void smooth_matte_3x3(const Plane& from, const Plane& to) { Smooth(from, to, 1, PrimMask3x3); }
void smooth_matte_5x5(const Plane& from, const Plane& to) { Smooth(from, to, 2, PrimMask5x5); }

// `from` must extend beyond `to` by `reach` on every side, and the start is moved in by that much.
// Each result is the largest byte of a square around it, 7 x 7 for a reach of 3.
void DilateMatte(const Plane& from, const Plane& to, int reach) {
  const int side = 2 * reach + 1;
  const std::vector<uint8_t> mask(size_t(side) * side, 1);
  PrimDilate8uC1(from.Row(reach) + reach, from.stride, to.pixels, to.stride, to.width, to.height, mask.data(), side,
                 side, reach, reach);
}

} // namespace orva::overlay
