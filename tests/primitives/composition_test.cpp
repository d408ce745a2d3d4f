/*
 * Checks the primitives for alpha composition, dilation, largest bytes and Gauss smoothing against
 * slow, plain references. Each builder returns a PrimCheck, which pairs the name of a primitive
 * with a function that makes input, computes the expected image and compares. The lists between
 * and after the builders hand these checks to the harness as groups. Where a primitive may write
 * into its own source, the expected image has to be computed before the call.
 */
#include <algorithm>
#include <cmath>

#include "primitives/composition/names.h"
#include "tests/primitives/harness.h"

namespace orva::test {
namespace {

// ---- Alpha composition ----------------------------------------------------------------------------------------------

int Composed(int type, int p, int a, int q, int b) {
  // Each row holds the weights of the first and the second source, for over, in, out, atop, xor
  // and plus. A premultiplied type has the same remainder by 6 as its plain one. Over with p =
  // 100, a = 128 and q = 80 gives 100 + 80 * 127 / 255 = 100 + 39 = 139.
  const int weights[6][2] = {{255, 255 - a}, {b, 0}, {255 - b, 0}, {b, 255 - a}, {255 - b, 255 - a}, {255, 255}};
  const auto [first, second] = weights[type % 6];
  // Each product is cut down to an integer before the addition, so one division of the whole sum
  // could differ by 1. The limit matters for plus, and for premultiplied input whose colour
  // exceeds its alpha.
  return std::min(255, p * first / 255 + q * second / 255);
}

Planes Composed(int type, const Planes& src1, const Planes& src2, const Planes& before, int width, int height) {
  // Starting from a copy keeps whatever lies outside width by height as it was.
  Planes result = before;
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x) {
      const int a = *src1[3].Row(y, x), b = *src2[3].Row(y, x);
      for (int plane = 0; plane < 3; ++plane) {
        int p = *src1[plane].Row(y, x), q = *src2[plane].Row(y, x);
        // Plain colours are first multiplied by their own alpha and cut down: 200 with alpha 128
        // becomes 25600 / 255 = 100. This extra rounding is part of the expected result.
        if (type < PrimAlphaOverPremul) p = p * a / 255, q = q * b / 255;
        *result[plane].Row(y, x) = static_cast<uint8_t>(Composed(type, p, a, q, b));
      }
      *result[3].Row(y, x) = static_cast<uint8_t>(type % 6 == PrimAlphaATop ? b : Composed(type, a, a, b, b));
    }
  return result;
}

// Composes every byte with the overlay's alpha, and with the frame's if that is not opaque.
void ComposeEveryProduct(bool opaque) {
  // Colour runs down and alpha runs across, so the 65536 pixels hold each pair of the two once.
  // With (x + y) % 256 as its alpha, the frame too meets each pair, since x shifts through all 256
  // values in a row.
  Planes overlay(4, 256, 256), frame(4, 256, 256);
  for (int y = 0; y < 256; ++y)
    for (int x = 0; x < 256; ++x) {
      *overlay[0].Row(y, x) = *frame[1].Row(y, x) = y;
      *overlay[3].Row(y, x) = x;
      *frame[3].Row(y, x) = opaque ? 255 : (x + y) % 256;
    }
  // The frame is both the second source and the destination of the call below, so this has to come
  // first.
  const Planes expected = Composed(PrimAlphaOver, overlay, frame, frame, 256, 256);
  PrimAlphaComposite8uP4(overlay.Data(), overlay.Step(), frame.Data(), frame.Step(), frame.Data(), frame.Step(), 256,
                         256, PrimAlphaOver);
  EXPECT_TRUE(Same(frame, expected));
}

// The result goes into a third image, and into each source as the overlay engine does it.
PrimCheck Composites() {
  return {&PrimAlphaComposite8uP4, [] {
            ForEachSize([](int width, int height) {
              for (int type = PrimAlphaOver; type <= PrimAlphaPlusPremul; ++type) {
                Planes images[3] = {{4, width, height}, {4, width, height}, {4, width, height}};
                // The destination is one of the three images by chance. When it is one of the
                // sources, the primitive has to read each pixel before overwriting it.
                Planes& dst = images[Random(0, 2)];
                // Opaque rows take a way of their own; those that are opaque but for one pixel must not.
                for (int y = 0; y < height; y += 2) std::fill_n(images[1][3].Row(y), width, 255);
                // The odd pixel is the first or the last of the top row, where a test of whole
                // vectors is most easily wrong.
                if (Random(0, 1)) *images[1][3].Row(0, Random(0, 1) * (width - 1)) = 254;
                const Planes expected = Composed(type, images[0], images[1], dst, width, height);
                EXPECT_EQ(PrimAlphaComposite8uP4(images[0].Data(), images[0].Step(), images[1].Data(), images[1].Step(),
                                                 dst.Data(), dst.Step(), width, height, type),
                          PrimOk);
                EXPECT_TRUE(Same(dst, expected)) << "type " << type;
              }
            });
            ComposeEveryProduct(true);
            ComposeEveryProduct(false);
          }};
}

PrimCheck ComposesRows(const PrimColorRow& entry, int type) {
  // The function runs after this call has returned, so the type is copied, while the entry is held
  // by reference and has to outlive the check.
  return {&entry, [&entry, type] {
            ForEachCount([&](int width) {
              const bool premultiplied = Random(0, 1);
              const Planes src1(4, width, 1), src2(4, width, 1);
              Planes dst(4, width, 1);
              // The product is 0 or the distance from a plain type to its premultiplied one.
              const Planes expected = Composed(type + premultiplied * PrimAlphaOverPremul, src1, src2, dst, width, 1);
              entry(src1[0].Data(), src1[3].Data(), src2[0].Data(), src2[3].Data(), dst[0].Data(), width,
                    premultiplied);
              EXPECT_TRUE(Same(dst[0], expected[0]));
            });
          }};
}

// This takes every pair of alphas, and with it every product of two bytes.
PrimCheck ComposesRows(const PrimAlphaRow& entry, int type) {
  return {&entry, [&entry, type] {
            std::vector<uint8_t> a, b, expected, dst(65536);
            // The index holds both alphas: 700 stands for a = 2 and b = 188.
            for (int i = 0; i < 65536; ++i) {
              a.push_back(i / 256);
              b.push_back(i % 256);
              // Atop keeps b exactly. The general formula would lose 1 to rounding: a = 128 and b
              // = 100 give 50 + 49 = 99.
              expected.push_back(type == PrimAlphaATop ? b[i] : Composed(type, a[i], a[i], b[i], b[i]));
            }
            entry(a.data(), b.data(), dst.data(), 65536);
            EXPECT_EQ(dst, expected);
          }};
}

// ---- Dilation -------------------------------------------------------------------------------------------------------

// The mask may have holes.
struct Mask {
  // The order of the members matters: the anchor and the bytes are drawn from the width and height
  // initialized before them.
  int width = Random(1, 20), height = Random(1, 7), anchorX = Random(0, width - 1), anchorY = Random(0, height - 1);
  std::vector<uint8_t> bytes = RandomSamples<uint8_t>(width * height);

  Mask() {
    // Half of the masks are full. In the others a zero byte is a hole, and whatever isn't zero
    // counts as set.
    if (Random(0, 1)) std::ranges::fill(bytes, 1);
    // At least one byte is set, so that there is always a largest one to find.
    bytes[Random(0, width * height - 1)] = 1;
  }
};

// The image is so dark that the largest byte under a mask is seldom 255.
Image DarkImage(int width, int height) {
  Image image(width, height, Rows::TopDown);
  for (int y = 0; y < height; ++y) std::generate_n(image.Row(y), width, [] { return Random(0, 254); });
  return image;
}

PrimCheck Dilates(const PrimName& name,
                  void (*call)(const Image& src, Image& dst, int width, int height, const Mask&)) {
  return {&name, [call] {
            ForEachSize([&](int width, int height) {
              const Mask mask;
              // The source is larger by the mask less one, so the mask stays inside at the last
              // pixel too: 10 pixels under a mask of 4 need 13.
              const Image src = DarkImage(width + mask.width - 1, height + mask.height - 1);
              Image dst(width, height, Rows::TopDown), expected = dst;
              for (int y = 0; y < height; ++y)
                for (int x = 0; x < width; ++x) {
                  // This binds to the expected byte itself and clears it, so the loop below builds
                  // the result in place.
                  uint8_t& largest = *expected.Row(y, x) = 0;
                  // Tap 5 of a mask 3 wide lies in its row 1 and column 2.
                  for (int i = 0; i < mask.width * mask.height; ++i)
                    if (mask.bytes[i]) largest = std::max(largest, *src.Row(y + i / mask.width, x + i % mask.width));
                }
              call(src, dst, width, height, mask);
              EXPECT_TRUE(Same(dst, expected)) << "mask " << mask.width << " x " << mask.height;
            });
          }};
}

// The pointer goes to the sample under the anchor. This puts the top left tap of the first pixel
// on the first sample, so the expected image doesn't depend on the anchor.
void DilateImage(const Image& src, Image& dst, int width, int height, const Mask& mask) {
  EXPECT_EQ(PrimDilate8uC1(src.Row(mask.anchorY, mask.anchorX), src.Step(), dst.Data(), dst.Step(), width, height,
                           mask.bytes.data(), mask.width, mask.height, mask.anchorX, mask.anchorY),
            PrimOk);
}

// The entry for rows knows no anchor: it starts at the top left tap and is called once per
// destination row.
void DilateRows(const Image& src, Image& dst, int width, int height, const Mask& mask) {
  for (int y = 0; y < height; ++y)
    PrimDilateRow8u(src.Row(y), src.Step(), dst.Row(y), width, mask.bytes.data(), mask.width, mask.height);
}

// There is one bright byte among dark ones; those between the rows are brighter still.
template <class Entry>
PrimCheck FindsLargest(const Entry& entry) {
  return {&entry, [&entry] {
            ForEachSize([&](int width, int height) {
              Image src(width, height);
              for (int y = 0; y < height; ++y) std::fill_n(src.Row(y), width, 3);
              // At 100 or more, this byte is the single largest one within the rows, wherever it
              // lies.
              const uint8_t bright = *src.Row(Random(0, height - 1), Random(0, width - 1)) = Random(100, 255);
              // The value starts below the background of 3, so an entry that stores nothing fails.
              uint8_t largest = 0;
              entry(src.Data(), src.Step(), width, height, &largest);
              EXPECT_EQ(largest, bright);
            });
          }};
}

// ---- Gauss ----------------------------------------------------------------------------------------------------------

uint8_t Smoothed(const Image& src, int y, int sample, int side, int channels) {
  // The weights add up to 16 and to 571, the divisors below. The position that is passed in is
  // that of the top left tap, not of the centre.
  static constexpr int mask3[3][3] = {{1, 2, 1}, {2, 4, 2}, {1, 2, 1}};
  static constexpr int mask5[5][5] = {
      {2, 7, 12, 7, 2}, {7, 31, 52, 31, 7}, {12, 52, 127, 52, 12}, {7, 31, 52, 31, 7}, {2, 7, 12, 7, 2}};
  int sum = 0;
  for (int j = 0; j < side; ++j)
    for (int i = 0; i < side; ++i)
      sum += (side == 3 ? mask3[j][i] : mask5[j][i]) * *src.Row(y + j, sample + i * channels);
  // Halves go to the even neighbour: 8 / 16 gives 0 and 24 / 16 gives 2. With 571, an odd number,
  // there are no halves.
  return static_cast<uint8_t>(std::nearbyint(sum / (side == 3 ? 16.0 : 571.0)));
}

// Runs call(source, its step, destination, its step, width, height), which returns a status.
template <class Call>
PrimCheck Smooths(const PrimName& name, int side, int channels, Call call) {
  return {&name, [=] {
            ForEachSize([&](int width, int height) {
              Image src((width + side - 1) * channels, height + side - 1, Rows::TopDown);
              if (width % 8 == 0) // gives the largest sums
                for (int y = 0; y < side; ++y) std::fill_n(src.Row(y), width * channels, 255);
              Image dst(width * channels, height, Rows::TopDown), expected = dst;
              for (int y = 0; y < height; ++y)
                for (int i = 0; i < width * channels; ++i) *expected.Row(y, i) = Smoothed(src, y, i, side, channels);
              // The primitive takes the centre of the mask: for side 5 and 3 channels this is row
              // 2, sample 6. The expected image above starts from the corner instead.
              EXPECT_EQ(call(src.Row(side / 2, side / 2 * channels), src.Step(), dst.Data(), dst.Step(), width, height),
                        PrimOk);
              EXPECT_TRUE(Same(dst, expected)) << "side " << side;
            });
          }};
}

// The codes are passed to the entry after the images. An entry without a status is treated as
// having succeeded, so that both kinds fit into Smooths.
template <class Status, class... Parameters, class... Codes>
PrimCheck SmoothsWith(const PrimEntry<Status(Parameters...)>& entry, int side, int channels, Codes... codes) {
  return Smooths(entry, side, channels, [=, &entry](auto... images) -> int {
    if constexpr (std::is_void_v<Status>) {
      entry(images..., codes...);
      return PrimOk;
    } else
      return entry(images..., codes...);
  });
}

// The division by 571 is an estimate with a correction: every sum there is, spread over the rows as unevenly as can be.
TEST(Gauss, DividesEverySumToNearest) {
  // The sums run from 0 to 255 * 571 = 145605, which is the sum under an all-white mask.
  constexpr int count = 255 * 571 + 1;
  // These are the largest sums of the five rows: 255 times the weights of each row, which add up
  // to 30, 128, 255, 128 and 30.
  constexpr uint32_t most[5] = {255 * 30, 255 * 128, 255 * 255, 255 * 128, 255 * 30};
  std::vector sums(5, std::vector<uint32_t>(count));
  std::vector<uint8_t> means(count), expected(count);
  for (uint32_t sum = 0; sum < count; ++sum) {
    // Adding 285 rounds to nearest: 285 becomes 570 / 571 = 0, and 286 becomes 571 / 571 = 1.
    expected[sum] = static_cast<uint8_t>((sum + 285) / 571);
    // Starting with row sum % 5, each row takes as much as it can hold. A sum of 10000 puts 7650
    // into row 0 and the other 2350 into row 1. Nothing is left over at the end, because the five
    // limits add up to the largest sum.
    for (uint32_t i = 0, left = sum; i < 5; ++i) left -= sums[(sum + i) % 5][sum] = std::min(left, most[(sum + i) % 5]);
  }
  PrimFilterGauss5x5Column32u8u(sums[0].data(), sums[1].data(), sums[2].data(), sums[3].data(), sums[4].data(),
                                means.data(), count);
  EXPECT_EQ(means, expected);
}

// The type of an entry chooses its check: rows of colour get random samples, while rows of alpha
// get the full table of pairs.
const PrimChecks composition{"Composition",
                             {
                                 Composites(),
                                 ComposesRows(PrimAlphaCompOverRow8u, PrimAlphaOver),
                                 ComposesRows(PrimAlphaCompOverAlphaRow8u, PrimAlphaOver),
                                 ComposesRows(PrimAlphaCompInRow8u, PrimAlphaIn),
                                 ComposesRows(PrimAlphaCompInAlphaRow8u, PrimAlphaIn),
                                 ComposesRows(PrimAlphaCompOutRow8u, PrimAlphaOut),
                                 ComposesRows(PrimAlphaCompOutAlphaRow8u, PrimAlphaOut),
                                 ComposesRows(PrimAlphaCompATopRow8u, PrimAlphaATop),
                                 ComposesRows(PrimAlphaCompATopAlphaRow8u, PrimAlphaATop),
                                 ComposesRows(PrimAlphaCompXorRow8u, PrimAlphaXor),
                                 ComposesRows(PrimAlphaCompXorAlphaRow8u, PrimAlphaXor),
                                 ComposesRows(PrimAlphaCompPlusRow8u, PrimAlphaPlus),
                                 ComposesRows(PrimAlphaCompPlusAlphaRow8u, PrimAlphaPlus),
                             }};

// The two dilations differ in what they are given, so each comes with its own caller, while both
// searches for the largest byte share one check.
const PrimChecks dilation{"Dilation",
                          {Dilates(PrimDilate8uC1, DilateImage), Dilates(PrimDilateRow8u, DilateRows),
                           FindsLargest(PrimMax8uC1), FindsLargest(PrimStatMax8uC1)}};

const PrimChecks gauss{"Gauss",
                       {
                           SmoothsWith(PrimFilterGauss8uC1, 3, 1, PrimMask3x3),
                           SmoothsWith(PrimFilterGauss8uC1, 5, 1, PrimMask5x5),
                           SmoothsWith(PrimFilterGaussImage8uC1, 3, 1, 3),
                           SmoothsWith(PrimFilterGaussImage8uC1, 5, 1, 5),
                           SmoothsWith(PrimFilterGauss3x3Image8u, 3, 3, 3),
                       }};

} // namespace
} // namespace orva::test
