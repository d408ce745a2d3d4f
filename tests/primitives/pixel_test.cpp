/*
 * Checks pixel primitives against slow, plain models of what each must produce. Each function that
 * builds a check pairs the address of a primitive with a lambda, and the tables at the end collect
 * those pairs under a group name. A lambda typically takes sizes from ForEachSize, copies the
 * destination into an expected image, lets the model write there, calls the primitive, and
 * compares status and pixels. The copy has to come before the call, because samples the model
 * leaves alone must come back unchanged. The color models also read primLevel, since the accepted
 * rounding differs between levels and between the blocks and the tail of a row.
 */
#include <algorithm>
#include <cmath>

#include "primitives/pixel/names.h"
#include "tests/primitives/harness.h"

namespace orva::test {
namespace {

// Rounds toward minus infinity, as an arithmetic right shift does, where a plain cast would round
// toward zero: -0.5 becomes -1 here and not 0. The color models depend on this for negative chroma
// terms.
int Floor(double value) { return static_cast<int>(std::floor(value)); }

// Goes row by row, left to right. Callers may pass a count of bytes as the width when they work on
// bytes and not on pixels.
template <class Body>
void ForEachPixel(int width, int height, Body body) {
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x) body(x, y);
}

// ---- Moving pixels --------------------------------------------------------------------------------------------------

// Copies and fills take rows without gaps as one.
Rows RandomRows() { return Random(0, 1) ? Rows::Gapless : Rows::EitherWay; }

PrimCheck Copies(const PrimEntry<PrimCopyFunction>& entry, int pixelBytes) {
  // The lambda holds a reference to the entry and the check holds its address, so the entry must
  // outlive the check. The tables below pass named entries and no temporaries.
  return {&entry, [&entry, pixelBytes] {
            ForEachSize([&](int width, int height) {
              const Image src(width * pixelBytes, height, RandomRows());
              // Source and destination choose their row layout independently, so a gapless image
              // also meets one that need not be. The expected image starts as a copy of the
              // destination and then receives only what the model writes.
              Image dst(width * pixelBytes, height, RandomRows()), expected = dst;
              for (int y = 0; y < height; ++y) std::copy_n(src.Row(y), width * pixelBytes, expected.Row(y));
              EXPECT_EQ(entry(src.Data(), src.Step(), dst.Data(), dst.Step(), width, height), PrimOk);
              EXPECT_TRUE(Same(dst, expected));
            });
          }};
}

// Whole planes may go by another instruction, depending on how far apart they lie.
TEST(Copies, MoveWholePlanesAtAnyDistance) {
  // The plane has 300300 bytes, and matching rounds that up to a multiple of 64, which is 300352.
  // Planes that far apart have the same alignment to 64 bytes. The buffer of two such lengths plus
  // 64 bytes leaves room for the largest offset, matching + 5.
  constexpr int width = 1001, height = 300, bytes = width * height, matching = (bytes + 63) / 64 * 64;
  const auto before = RandomSamples<uint8_t>(2 * matching + 64);
  AtEveryLevel([&](PrimLevel) {
    // The pairs put the destination above the source at equal alignment, below it, above it at an
    // alignment that differs by 5, and only 64 bytes above it. In the last pair the planes overlap
    // almost entirely.
    for (const auto& [from, to] : {std::pair{3, matching + 3}, {matching, 0}, {0, matching + 5}, {0, 64}}) {
      auto memory = before, expected = before;
      // The expected bytes are read from the untouched buffer, not from the memory being copied.
      // For the overlapping pair this demands the result of a copy that reads each source byte
      // before overwriting it.
      std::copy_n(&before[from], bytes, &expected[to]);
      EXPECT_EQ(PrimCopy8uC1(&memory[from], width, &memory[to], width, width, height), PrimOk);
      EXPECT_TRUE(memory == expected) << "from " << from << " to " << to;
    }
  });
}

// Value is both the type of the argument and the size of a pixel. The image is measured in bytes,
// so its width is the pixel count times the size of Value.
template <class Value>
PrimCheck Fills(const PrimEntry<int(Value, uint8_t*, int, int, int)>& entry, Value value) {
  return {&entry, [&entry, value] {
            ForEachSize([&](int width, int height) {
              Image dst(width * int{sizeof(Value)}, height, RandomRows()), expected = dst;
              // The model writes the value with its low byte first. For 0x8001 the even bytes
              // become 0x01 and the odd ones 0x80, so a fill that starts on the wrong byte shows
              // up.
              ForEachPixel(width * int{sizeof(Value)}, height, [&](int x, int y) {
                *expected.Row(y, x) = static_cast<uint8_t>(value >> (x % int{sizeof(Value)} * 8));
              });
              EXPECT_EQ(entry(value, dst.Data(), dst.Step(), width, height), PrimOk);
              EXPECT_TRUE(Same(dst, expected));
            });
            // Five gapless rows of 1000 values form one run of 5000. Row(5) is then the end of the
            // run, and the count below can go straight through; gaps between rows would break that
            // count.
            Image longRun(1000 * sizeof(Value), 5, Rows::Gapless);
            EXPECT_EQ(entry(value, longRun.Data(), longRun.Step(), 1000, 5), PrimOk);
            EXPECT_EQ(
                std::count(reinterpret_cast<Value*>(longRun.Data()), reinterpret_cast<Value*>(longRun.Row(5)), value),
                5000);
          }};
}

// Byte x * channels + c of a packed row belongs to plane c at column x. With three channels, byte
// 7 is column 2 of plane 1.
PrimCheck Splits(const PrimEntry<PrimSplitFunction>& entry, int channels) {
  return {&entry, [&entry, channels] {
            ForEachSize([&](int width, int height) {
              const Image src(width * channels, height);
              Planes dst(channels, width, height), expected = dst;
              for (int c = 0; c < channels; ++c)
                ForEachPixel(width, height,
                             [&](int x, int y) { *expected[c].Row(y, x) = *src.Row(y, x * channels + c); });
              EXPECT_EQ(entry(src.Data(), src.Step(), dst.Data(), dst.Step(), width, height), PrimOk);
              EXPECT_TRUE(Same(dst, expected));
            });
          }};
}

// The reverse of Splits: the model gathers one byte from each plane into neighboring bytes of a
// packed pixel.
PrimCheck Merges(const PrimEntry<PrimMergeFunction>& entry, int channels) {
  return {&entry, [&entry, channels] {
            ForEachSize([&](int width, int height) {
              const Planes src(channels, width, height);
              Image dst(width * channels, height), expected = dst;
              for (int c = 0; c < channels; ++c)
                ForEachPixel(width, height,
                             [&](int x, int y) { *expected.Row(y, x * channels + c) = *src[c].Row(y, x); });
              EXPECT_EQ(entry(src.Data(), src.Step(), dst.Data(), dst.Step(), width, height), PrimOk);
              EXPECT_TRUE(Same(dst, expected));
            });
          }};
}

// Returns random orders, repeated channels included, and the exchange of red and blue that all callers ask for.
std::vector<int> RandomOrder(int ordered) {
  // The list has four entries in either case, even where only three channels are ordered, so the
  // primitive can be handed the same kind of array for each pixel size.
  if (Random(0, 1)) return {2, 1, 0, 3};
  std::vector<int> order(4);
  for (int& channel : order) channel = Random(0, ordered - 1);
  return order;
}

// Channel c of the result comes from channel order[c] of the source, so {2, 1, 0, 3} exchanges the
// first and third. Channels from ordered upward are not written and keep what the destination
// held. The two images must be distinct, or a channel could be overwritten before it is read.
void Reorder(const Image& src, Image& dst, int width, int height, int channels, int ordered,
             const std::vector<int>& order) {
  ForEachPixel(width, height, [&](int x, int y) {
    for (int c = 0; c < ordered; ++c)
      *dst.Row(y, x * channels + c) = *src.Row(y, x * channels + order[static_cast<std::size_t>(c)]);
  });
}

PrimCheck Reorders(const PrimEntry<PrimSwapFunction>& entry, int channels) {
  return {&entry, [&entry, channels] {
            ForEachSize([&](int width, int height) {
              const std::vector<int> order = RandomOrder(3);
              const Image src(width * channels, height, Rows::TopDown);
              Image dst(width * channels, height, Rows::TopDown), expected = dst;
              // Only three channels are ordered even when a pixel has four, so the fourth byte of
              // the destination has to survive the call.
              Reorder(src, expected, width, height, channels, 3, order);
              EXPECT_EQ(entry(src.Data(), src.Step(), dst.Data(), dst.Step(), width, height, order.data()), PrimOk);
              EXPECT_TRUE(Same(dst, expected));
            });
          }};
}

PrimCheck ReordersInPlace(const PrimEntry<PrimSwapInPlaceFunction>& entry, int channels) {
  return {&entry, [&entry, channels] {
            ForEachSize([&](int width, int height) {
              // Here all channels take part, the fourth one included, unlike in Reorders. The
              // image itself still serves as the model's source, so the model has to run before
              // the call.
              const std::vector<int> order = RandomOrder(channels);
              Image image(width * channels, height, Rows::TopDown), expected = image;
              Reorder(image, expected, width, height, channels, channels, order);
              EXPECT_EQ(entry(image.Data(), image.Step(), width, height, order.data()), PrimOk);
              EXPECT_TRUE(Same(image, expected));
            });
          }};
}

// A mirror needs at least two pixels in each direction it reverses. An image 1 wide and 5 high can
// be mirrored from top to bottom, but from left to right or both ways it yields PrimBadSize.
int MirrorStatus(int width, int height, int axis) {
  const bool tooSmall = (axis != PrimMirrorLeftRight && height < 2) || (axis != PrimMirrorTopBottom && width < 2);
  return tooSmall ? PrimBadSize : PrimOk;
}

void Mirror(const Image& src, Image& dst, int width, int height, int pixelBytes, int axis) {
  // A size that is refused leaves the expected image as it was, so the checks also demand that the
  // primitive writes nothing in that case.
  if (MirrorStatus(width, height, axis) != PrimOk) return;
  ForEachPixel(width, height, [&](int x, int y) {
    // The order of pixels is reversed but the bytes within a pixel keep theirs. With a width of 5
    // and 3 bytes per pixel, bytes 0 to 2 of a row go to bytes 12 to 14.
    const int toX = axis == PrimMirrorTopBottom ? x : width - 1 - x;
    const int toY = axis == PrimMirrorLeftRight ? y : height - 1 - y;
    std::copy_n(src.Row(y, x * pixelBytes), pixelBytes, dst.Row(toY, toX * pixelBytes));
  });
}

// Runs call(source, destination, width, height, axis); in place, the destination is a copy of the source. Names without
// a status take only what is large enough, and know no mirror from top to bottom alone.
template <class Call>
PrimCheck Mirrors(const PrimName& name, int pixelBytes, bool inPlace, Call call) {
  // Whether the call returns a status is read from its type at compile time. It decides which axis
  // comes first and whether images that are too small are passed on at all.
  constexpr bool isEntry = !std::is_void_v<std::invoke_result_t<Call, const Image&, Image&, int, int, int>>;
  return {&name, [=] {
            ForEachSize([&](int width, int height) {
              // Counting upward reaches the right mirrors only while top to bottom, left to right
              // and both are consecutive constants in this order.
              for (int axis = isEntry ? PrimMirrorTopBottom : PrimMirrorLeftRight; axis <= PrimMirrorBoth; ++axis) {
                const Image src(width * pixelBytes, height);
                // For a mirror in place the call receives only the destination, so that has to
                // hold the pixels of the source beforehand. The source stays unchanged and remains
                // usable for the model.
                Image dst = inPlace ? src : Image(width * pixelBytes, height), expected = dst;
                Mirror(src, expected, width, height, pixelBytes, axis);
                if constexpr (isEntry)
                  EXPECT_EQ(call(src, dst, width, height, axis), MirrorStatus(width, height, axis));
                else if (MirrorStatus(width, height, axis) == PrimOk)
                  call(src, dst, width, height, axis);
                EXPECT_TRUE(Same(dst, expected)) << "axis " << axis;
              }
            });
          }};
}

// A bool can only tell both directions, true, from left to right, false. Any other axis type
// receives the constant itself. A mirror from top to bottom alone would also become false, so it
// must not reach a function with a bool.
template <class Axis>
Axis AsArgument(int axis) {
  return std::is_same_v<Axis, bool> ? axis == PrimMirrorBoth : axis;
}

// Takes functions with separate source and destination. Status and Axis are deduced from the
// signature, so one form serves functions with and without a status; the four arguments then
// select the general Mirrors above.
template <class Status, class Axis>
PrimCheck Mirrors(const PrimEntry<Status(const uint8_t*, int, uint8_t*, int, int, int, Axis)>& entry, int pixelBytes) {
  return Mirrors(entry, pixelBytes, false, [&entry](const Image& src, Image& dst, int width, int height, int axis) {
    return entry(src.Data(), src.Step(), dst.Data(), dst.Step(), width, height, AsArgument<Axis>(axis));
  });
}

// Takes functions that have a single image. The lambda ignores the source, because the general
// Mirrors has already copied it into the image.
template <class Status, class Axis>
PrimCheck Mirrors(const PrimEntry<Status(uint8_t*, int, int, int, Axis)>& entry, int pixelBytes) {
  return Mirrors(entry, pixelBytes, true, [&entry](const Image&, Image& image, int width, int height, int axis) {
    return entry(image.Data(), image.Step(), width, height, AsArgument<Axis>(axis));
  });
}

// ---- Arithmetic on samples ------------------------------------------------------------------------------------------

uint8_t Multiplied(int byte, int value, int scaleFactor) {
  // Computes byte * value / 2^scaleFactor, where a negative factor multiplies. In the default
  // rounding mode halves go to the even neighbor: 5 * 1 by 2^-1 is 2.5 and gives 2, while 7 * 1
  // gives 3.5 and then 4. Results above 255 are cut to 255 before the cast, which would otherwise
  // wrap.
  return static_cast<uint8_t>(std::min(255.0, std::nearbyint(std::ldexp(byte * value, -scaleFactor))));
}

// This takes every byte, with values at the ends of the range and between.
PrimCheck MultipliesRow(const PrimName& name, int lowestScale, int highestScale,
                        void (*call)(uint8_t value, uint8_t* row, int width, int scaleFactor)) {
  return {&name, [=] {
            for (int scaleFactor = lowestScale; scaleFactor <= highestScale; ++scaleFactor)
              for (const uint8_t value : {1, 3, 128, 129, 200, 255}) {
                std::vector<uint8_t> row, expected;
                // The bytes 0 to 255 are followed by 0 to 4 again, as push_back keeps the low
                // eight bits of x. The odd length of 261 leaves a remainder for any vector width.
                for (int x = 0; x < 261; ++x)
                  row.push_back(x), expected.push_back(Multiplied(x % 256, value, scaleFactor));
                call(value, row.data(), 261, scaleFactor);
                ASSERT_EQ(row, expected) << "times " << +value << " by 2^" << -scaleFactor;
              }
          }};
}

PrimCheck Multiplies() {
  return {&PrimMulConst8uC1I, [] {
            ForEachSize([](int width, int height) {
              // The range passes both ends where the result stops depending on the scale. The
              // largest product is 65025, so from a factor of 17 on everything rounds to 0, and
              // from -8 down every product but 0 reaches 255.
              for (int scaleFactor = -9; scaleFactor <= 18; ++scaleFactor) {
                // Mostly draws from the full range, but now and then only from 0 to 2, so that
                // these small multipliers come up often enough.
                const int value = Random(0, 3) ? Random(0, 255) : Random(0, 2);
                Image image(width, height), expected = image;
                ForEachPixel(width, height, [&](int x, int y) {
                  uint8_t& byte = *expected.Row(y, x);
                  byte = Multiplied(byte, value, scaleFactor);
                });
                EXPECT_EQ(PrimMulConst8uC1I(static_cast<uint8_t>(value), image.Data(), image.Step(), width, height,
                                            scaleFactor),
                          PrimOk);
                EXPECT_TRUE(Same(image, expected)) << "times " << value << " by 2^" << -scaleFactor;
              }
            });
          }};
}

PrimCheck ScalesUp() {
  return {&PrimScale8u16sC1, [] {
            ForEachSize([](int width, int height) {
              const Image src(width, height, Rows::TopDown);
              Raster<int16_t> dst(width, height, Rows::TopDown), expected = dst;
              // Spreads a byte over the whole signed range: 0 becomes -32768, 128 becomes 128, and
              // 255 becomes 65535 - 32768 = 32767.
              ForEachPixel(width, height, [&](int x, int y) { *expected.Row(y, x) = 257 * *src.Row(y, x) - 32768; });
              EXPECT_EQ(PrimScale8u16sC1(src.Data(), src.Step(), dst.Data(), dst.Step(), width, height), PrimOk);
              EXPECT_TRUE(Same(dst, expected));
            });
          }};
}

// This takes every sample there is, in rows that are no whole vectors too.
PrimCheck ScalesDown() {
  return {&PrimScale16s8uC1, [] {
            std::vector<int16_t> samples(65536);
            // Sample i holds i - 32768, so the index alone gives back the input when the results
            // are compared.
            for (int i = 0; i < 65536; ++i) samples[static_cast<std::size_t>(i)] = static_cast<int16_t>(i - 32768);
            std::vector<uint8_t> shifted(65536), rounded(65536);
            // Steps count bytes, so 16 samples need a source step of 32. The same 65536 samples
            // are read here as 4096 short rows and in the next call as 256 rows of 256; the last
            // argument selects the way of rounding.
            EXPECT_EQ(PrimScale16s8uC1(samples.data(), 32, shifted.data(), 16, 16, 4096, 0), PrimOk);
            EXPECT_EQ(PrimScale16s8uC1(samples.data(), 512, rounded.data(), 256, 256, 256, 2), PrimOk);
            for (int i = 0; i < 65536; ++i) {
              const int sample = i - 32768;
              // The two ways differ in the middle of the range. Sample -1 gives Floor((-1 + 1) /
              // 256.0) + 128 = 128 here, but 32767 / 257.0 is about 127.498 and rounds to 127 in
              // the next line. No sample falls on a half there, because 257 is odd.
              ASSERT_EQ(shifted[static_cast<std::size_t>(i)], Floor((sample - Floor(sample / 256.0)) / 256.0) + 128);
              ASSERT_EQ(rounded[static_cast<std::size_t>(i)], std::nearbyint(i / 257.0));
            }
          }};
}

// ---- Color ---------------------------------------------------------------------------------------------------------

struct Color {
  // Holds Y, Cb, Cr or R, G, B, depending on the function that returns it.
  int first, second, third;
};

// Works with 16 fractional bits. The constants contain the offset and one half: 1081344 is 16 *
// 65536 + 32768, and 8421376 is 128 * 65536 + 32768. White gives a luma of 15436824 >> 16 = 235.
// The chroma weights add up to zero, so every gray gives exactly 128.
Color ExactYCbCr(int r, int g, int b) {
  return {(16843 * r + 33030 * g + 6423 * b + 1081344) >> 16, (-9699 * r - 19071 * g + 28770 * b + 8421376) >> 16,
          (28770 * r - 24117 * g - 4653 * b + 8421376) >> 16};
}

// Every level but the generic one has blocks of 8 pixels.
Color PlanarYCbCr(int x, int width, int r, int g, int b) {
  // Pixels after the last whole block follow the exact formula. With a width of 21, columns 0 to
  // 15 are rounded in blocks and columns 16 to 20 exactly. The level is read at the time of the
  // call, so the model has to run at the same level as the primitive.
  if (primLevel == PrimLevel::Generic || x >= width / 8 * 8) return ExactYCbCr(r, g, b);
  // Each product is rounded down on its own before the sum, so a sum may fall slightly below the
  // exact one. Joining the products under one Floor would change the expected bytes.
  auto luma = [](int weight, int value) { return Floor(weight * value / 256.0); };
  auto chroma = [](int weight, int value) { return Floor(weight * value / 512.0); };
  return {Floor((luma(16843, r) + luma(33030, g) + luma(6423, b) + 128) / 256.0) + 16,
          Floor((chroma(-9699, r) + chroma(-19071, g) + chroma(28770, b) + 64) / 128.0) + 128,
          Floor((chroma(28770, r) + chroma(-24117, g) + chroma(-4653, b) + 64) / 128.0) + 128};
}

Color PackedYCbCr(int x, int width, int r, int g, int b) {
  // Below Ssse3 the blocks have 8 pixels, from there on 16, and each size has its own arithmetic.
  // A width of 24 is therefore all blocks in the first case but ends with 8 exact pixels in the
  // second.
  const int block = primLevel < PrimLevel::Ssse3 ? 8 : 16;
  if (primLevel == PrimLevel::Generic || x >= width / block * block) return ExactYCbCr(r, g, b);
  if (block == 8) {
    // Red and green are added before rounding down and blue is rounded apart. The constants are
    // the offset times 16 plus 8 for rounding: 264 = 16 * 16 + 8 and 2056 = 128 * 16 + 8. The sums
    // stay positive, so the integer division by 16 rounds down too.
    auto part = [](int sum) { return Floor(sum / 2048.0); };
    return {(part(8421 * r + 16515 * g) + part(3211 * b) + 264) / 16,
            (part(-4850 * r - 9535 * g) + part(14385 * b) + 2056) / 16,
            (part(14385 * r - 12059 * g) + part(-2327 * b) + 2056) / 16};
  }
  // Here every product is rounded to the nearest, and the sum is then divided by 64. The added
  // 1026 is 16 * 64 + 2 and 8194 is 128 * 64 + 2, so the last step nearly always rounds down.
  // Terms with negative weights are subtracted after rounding, which is not the same as rounding a
  // negative product.
  auto part = [](int weight, int value) { return Floor((weight * value + 128) / 256.0); };
  return {(part(4211, r) + part(8258, g) + part(1606, b) + 1026) / 64,
          (part(7193, b) - part(4768, g) - part(2425, r) + 8194) / 64,
          (part(7193, r) - part(6029, g) - part(1163, b) + 8194) / 64};
}

PrimCheck ConvertsRgbToPlanes(const PrimEntry<PrimSplitFunction>& entry, int channels) {
  return {&entry, [&entry, channels] {
            ForEachSize([&](int width, int height) {
              const Image src(width * channels, height);
              Planes dst(3, width, height), expected = dst;
              ForEachPixel(width, height, [&](int x, int y) {
                // Only the first three bytes of a pixel are read, as red, green and blue. In
                // four-byte pixels the last one has no influence.
                const uint8_t* rgb = src.Row(y, x * channels);
                const Color color = PlanarYCbCr(x, width, rgb[0], rgb[1], rgb[2]);
                *expected[0].Row(y, x) = static_cast<uint8_t>(color.first);
                *expected[1].Row(y, x) = static_cast<uint8_t>(color.second);
                *expected[2].Row(y, x) = static_cast<uint8_t>(color.third);
              });
              EXPECT_EQ(entry(src.Data(), src.Step(), dst.Data(), dst.Step(), width, height), PrimOk);
              EXPECT_TRUE(Same(dst, expected));
            });
          }};
}

PrimCheck ConvertsRgbToPacked() {
  return {&PrimRgbToYCbCr8uC3, [] {
            ForEachSize([](int width, int height) {
              const Image src(width * 3, height);
              Image dst(width * 3, height), expected = dst;
              ForEachPixel(width, height, [&](int x, int y) {
                const uint8_t* rgb = src.Row(y, x * 3);
                // The packed conversion rounds differently from the planar one, so it needs its
                // own model even though the exact formula is shared.
                const Color color = PackedYCbCr(x, width, rgb[0], rgb[1], rgb[2]);
                expected.Row(y, x * 3)[0] = static_cast<uint8_t>(color.first);
                expected.Row(y, x * 3)[1] = static_cast<uint8_t>(color.second);
                expected.Row(y, x * 3)[2] = static_cast<uint8_t>(color.third);
              });
              EXPECT_EQ(PrimRgbToYCbCr8uC3(src.Data(), src.Step(), dst.Data(), dst.Step(), width, height), PrimOk);
              EXPECT_TRUE(Same(dst, expected));
            });
          }};
}

// Selects the arithmetic in ToRgb. The three forms use slightly different weights or rounding,
// both in the exact formula and in the blocks, so they cannot stand in for each other.
enum class RgbForm { Packed, Planar, Bgra };

Color ToRgb(RgbForm form, bool exact, int y, int cb, int cr) {
  const int luma = y - 16, u = cb - 128, v = cr - 128;
  // The double factor keeps the fraction for Floor. A difference of -1 with weight 9536 is -18.6
  // and becomes -19, where integer division would give -18.
  auto part = [](int difference, int weight) { return Floor(double{1.0} * difference * weight / 512); };
  double r, g, b;
  if (exact && form == RgbForm::Packed) {
    // The offsets of 16 and 128 are folded into one constant, which is not quite their sum: 76284
    // * 16 + 104595 * 128 is 14608704, or 57 less. Nothing is added for rounding, so the result is
    // rounded down.
    r = (76284 * y + 104595 * cr - 14608761) / 65536.0;
    g = (76284 * y - 53281 * cr - 25690 * cb + 8887730) / 65536.0;
    b = (76284 * y + 132186 * cb - 18140365) / 65536.0;
  } else if (exact && form == RgbForm::Planar) {
    r = (76284 * luma + 104595 * v) / 65536.0;
    g = (76284 * luma - 25690 * u - 53281 * v) / 65536.0;
    b = (76284 * luma + 132186 * u) / 65536.0;
  } else if (exact) {
    // 1187744 is 76282 * 16 - 32768, so this form rounds to the nearest where the planar one
    // rounds down. Without color, a luma of 20 gives 5.156 and thus 5 here, but 4.656 and thus 4
    // in the planar form.
    r = (76282 * y + 104593 * v - 1187744) / 65536.0;
    g = (76282 * y - 25689 * u - 53279 * v - 1187744) / 65536.0;
    b = (76282 * y + 132184 * u - 1187744) / 65536.0;
  } else if (form == RgbForm::Bgra) {
    // The 8 added before the division by 16 rounds to the nearest, which the other two forms do
    // not do in their blocks.
    r = (part(luma, 9535) + part(v, 13074) + 8) / 16.0;
    g = (part(luma, 9535) - part(u, 3211) - part(v, 6660) + 8) / 16.0;
    b = (part(luma, 9535) + part(u, 16523) + 8) / 16.0;
  } else {
    r = (part(luma, 9536) + part(v, 13074)) / 16.0;
    // The negative weights stand inside part on purpose. For v = 1, part(v, -6660) is -14, while
    // -part(v, 6660), as in the form above, is -13.
    g = (part(luma, 9536) + part(v, -6660) + part(u, -3203)) / 16.0;
    b = (part(luma, 9536) + part(u, 16523)) / 16.0;
  }
  // Colors outside the range are common, as many YCbCr triples match no RGB color. They are cut to
  // 0 or 255 after rounding down, so the later casts to a byte lose nothing.
  auto cut = [](double value) { return std::clamp(Floor(value), 0, 255); };
  return {cut(r), cut(g), cut(b)};
}

// Rows end with up to three exact pixels.
bool IsExactRgb(int x, int width) { return primLevel == PrimLevel::Generic || x >= width / 4 * 4; }

PrimCheck ConvertsPackedYCrCb() {
  return {&PrimYCrCb422ToRgb8uC2P3, [] {
            ForEachSize([](int width, int height) {
              const Image src(width * 2, height);
              Planes dst(3, width, height), expected = dst;
              ForEachPixel(width, height, [&](int x, int y) {
                // Two pixels share four bytes, Y Cr Y Cb. Pixel 5 has its luma in byte 10 and its
                // chroma in the group that starts at byte 8.
                const uint8_t* pair = src.Row(y, x / 2 * 4);
                // An odd last pixel has no Cb: the one before it serves, or its Cr if there is none.
                const bool alone = x == width - 1 && x % 2 == 0;
                // With a width of 5, the last group starts at byte 8 of a row of 10, so pair[3]
                // would lie past the end; pair[-1] is byte 7, the Cb of the group before.
                const int cb = !alone ? pair[3] : width == 1 ? pair[1] : pair[-1];
                const Color rgb = ToRgb(RgbForm::Packed, IsExactRgb(x, width), *src.Row(y, x * 2), cb, pair[1]);
                *expected[0].Row(y, x) = static_cast<uint8_t>(rgb.first);
                *expected[1].Row(y, x) = static_cast<uint8_t>(rgb.second);
                *expected[2].Row(y, x) = static_cast<uint8_t>(rgb.third);
              });
              EXPECT_EQ(PrimYCrCb422ToRgb8uC2P3(src.Data(), src.Step(), dst.Data(), dst.Step(), width, height), PrimOk);
              EXPECT_TRUE(Same(dst, expected));
            });
          }};
}

PrimCheck ConvertsPlanes() {
  return {&PrimYCbCrToRgb8uP3, [] {
            ForEachSize([](int width, int height) {
              const Planes src(3, width, height);
              Planes dst(3, width, height), expected = dst;
              ForEachPixel(width, height, [&](int x, int y) {
                // Chroma has full size here, so all three samples come from the same place.
                const Color rgb = ToRgb(RgbForm::Planar, IsExactRgb(x, width), *src[0].Row(y, x), *src[1].Row(y, x),
                                        *src[2].Row(y, x));
                *expected[0].Row(y, x) = static_cast<uint8_t>(rgb.first);
                *expected[1].Row(y, x) = static_cast<uint8_t>(rgb.second);
                *expected[2].Row(y, x) = static_cast<uint8_t>(rgb.third);
              });
              EXPECT_EQ(PrimYCbCrToRgb8uP3(src.Data(), src.Step(), dst.Data(), dst.Step(), width, height), PrimOk);
              EXPECT_TRUE(Same(dst, expected));
            });
          }};
}

PrimCheck ConvertsPlanesToBgra() {
  return {&PrimYCbCrToBgr8uP3C4, [] {
            ForEachSize([](int width, int height) {
              const Planes src(3, width, height);
              Image dst(width * 4, height), expected = dst;
              ForEachPixel(width, height, [&](int x, int y) {
                // The choice depends on the level alone: unlike the other conversions to RGB, this
                // one has no exact pixels at the end of a row.
                const Color rgb = ToRgb(RgbForm::Bgra, primLevel == PrimLevel::Generic, *src[0].Row(y, x),
                                        *src[1].Row(y, x), *src[2].Row(y, x));
                // The bytes are stored as blue, green, red and then the constant 99, which is also
                // the last argument of the call below.
                const int bgra[] = {rgb.third, rgb.second, rgb.first, 99};
                std::copy_n(bgra, 4, expected.Row(y, x * 4));
              });
              EXPECT_EQ(PrimYCbCrToBgr8uP3C4(src.Data(), src.Step(), dst.Data(), dst.Step(), width, height, 99),
                        PrimOk);
              EXPECT_TRUE(Same(dst, expected));
            });
          }};
}

// The weights are those from BT.601 to BT.709.
PrimCheck ChangesMatrix() {
  return {&PrimChangeMatrix8uP3, [] {
            // Each plane has a pair of weights, first for Cb and then for Cr: Y takes the first
            // pair, Cb the second and Cr the third.
            constexpr int16_t weights[] = {-59, -106, 10, 59, 38, 13};
            ForEachSize([&](int width, int height) {
              // The number of luma columns and rows that share one chroma sample. All four
              // combinations can occur.
              const int columns = Random(1, 2), rows = Random(1, 2);
              Planes image = Planes::OfYCbCr(width + 1, height + 1, rows); // an odd size has chroma for its last pixel
              if (columns == 1) image = Planes(3, width, height);
              Planes expected = image;
              // Reads only from image and writes only to expected. Both new chroma samples depend
              // on both old ones, so changing them in place would feed the new Cb into Cr. With cb
              // = 10 and cr = 0, luma changes by Floor((-590 + 256) / 512.0) = -1.
              const auto change = [&](int plane, int x, int y, int chromaX, int chromaY) {
                const int cb = *image[1].Row(chromaY, chromaX) - 128, cr = *image[2].Row(chromaY, chromaX) - 128;
                const int sum = Floor((cb * weights[2 * plane] + cr * weights[2 * plane + 1] + 256) / 512.0);
                *expected[plane].Row(y, x) = static_cast<uint8_t>(std::clamp(*image[plane].Row(y, x) + sum, 0, 255));
              };
              ForEachPixel(width, height, [&](int x, int y) { change(0, x, y, x / columns, y / rows); });
              // The chroma size is rounded up: a width of 5 with two columns per sample has three
              // chroma columns, and luma column 4 uses the last of them.
              ForEachPixel((width + columns - 1) / columns, (height + rows - 1) / rows, [&](int x, int y) {
                change(1, x, y, x, y);
                change(2, x, y, x, y);
              });
              // The result goes either into the source planes or into a copy of them. Both start
              // equal to the planes that expected was copied from, so the same comparison serves
              // for both.
              Planes other = image;
              Planes& dst = Random(0, 1) ? image : other;
              EXPECT_EQ(PrimChangeMatrix8uP3(image.Data(), image.Steps(), dst.Data(), dst.Steps(), width, height,
                                             columns, rows, weights),
                        PrimOk);
              EXPECT_TRUE(Same(dst, expected));
            });
          }};
}

// ---- 4:2:2 and 4:2:0 ------------------------------------------------------------------------------------------------

// Says where byte i of a packed row Y Cb Y Cr stands in planes whose chroma has one row for `rowsPerChroma` rows.
struct Sample {
  int plane, x, y;
};

Sample PlaceOf(int packedByte, int y, int rowsPerChroma) {
  // Even bytes are luma, one for each pixel. Of the odd ones, byte 5 is Cb and byte 7 is Cr, both
  // in chroma column 1.
  if (packedByte % 2 == 0) return {0, packedByte / 2, y};
  return {packedByte % 4 == 1 ? 1 : 2, packedByte / 4, y / rowsPerChroma};
}

PrimCheck Unpacks(const PrimEntry<PrimUnpackYCbCrFunction>& entry, int rowsPerChroma) {
  return {&entry, [&entry, rowsPerChroma] {
            ForEachSize([&](int width, int height) {
              // At least one whole group of pixels is needed, two columns by rowsPerChroma rows.
              // Anything smaller must return PrimBadSize and leave the planes unchanged.
              const bool fits = width > 1 && height >= rowsPerChroma;
              const Image src(width * 2, height);
              Planes dst = Planes::OfYCbCr(width, height, rowsPerChroma), expected = dst;
              // Only whole groups are converted. With a height of 5 and two rows per chroma row,
              // the loop runs from row 3 to row 0 and row 4 is never written; an odd last column
              // is left out in the same way.
              for (int y = height / rowsPerChroma * rowsPerChroma - 1; fits && y >= 0; --y)
                for (int i = 0; i < width / 2 * 4; ++i) {
                  const Sample to = PlaceOf(i, y, rowsPerChroma);
                  *expected[to.plane].Row(to.y, to.x) = *src.Row(y, i); // the even row comes last and stays
                }
              EXPECT_EQ(entry(src.Data(), src.Step(), dst.Data(), dst.Steps(), width, height),
                        fits ? PrimOk : PrimBadSize);
              EXPECT_TRUE(Same(dst, expected));
            });
          }};
}

PrimCheck Packs(const PrimEntry<PrimPackYCbCrFunction>& entry, int rowsPerChroma, bool crFirst) {
  return {&entry, [&entry, rowsPerChroma, crFirst] {
            ForEachSize([&](int width, int height) {
              const bool fits = width > 1 && height >= rowsPerChroma;
              Planes src = Planes::OfYCbCr(width, height, rowsPerChroma);
              Image dst(width * 2, height), expected = dst;
              // Rows that share chroma each receive a copy of it: with two rows per chroma row,
              // rows 2 and 3 both read chroma row 1. Each packed byte is written once, so the
              // direction of the loop does not matter here.
              for (int y = 0; fits && y < height / rowsPerChroma * rowsPerChroma; ++y)
                for (int i = 0; i < width / 2 * 4; ++i) {
                  const Sample from = PlaceOf(i, y, rowsPerChroma);
                  // Subtracting from 3 exchanges planes 1 and 2 and leaves luma alone, for a
                  // primitive whose source planes come with Cr before Cb.
                  const int plane = crFirst && from.plane > 0 ? 3 - from.plane : from.plane;
                  *expected.Row(y, i) = *src[plane].Row(from.y, from.x);
                }
              EXPECT_EQ(entry(src.Data(), src.Steps(), dst.Data(), dst.Step(), width, height),
                        fits ? PrimOk : PrimBadSize);
              EXPECT_TRUE(Same(dst, expected));
            });
          }};
}

PrimCheck PacksBiplanar() {
  return {&PrimYCbCr420ToYCbCr422_8uP2C2, [] {
            ForEachSize([](int width, int height) {
              const bool fits = width > 1 && height > 1;
              // A chroma row has as many bytes as a luma row, since Cb and Cr alternate in it. The
              // maximum keeps one chroma row when the height is 1, so the call that must be
              // refused still gets a real plane.
              const Image luma(width, height), chroma(width, std::max(height / 2, 1));
              Image dst(width * 2, height), expected = dst;
              // Clearing the lowest bit leaves out an odd last column or row. Luma goes to the
              // even bytes and chroma byte x to byte 2 * x + 1, so the alternation of the chroma
              // plane carries over to the packed row.
              if (fits)
                ForEachPixel(width & ~1, height & ~1, [&](int x, int y) {
                  *expected.Row(y, 2 * x) = *luma.Row(y, x);
                  *expected.Row(y, 2 * x + 1) = *chroma.Row(y / 2, x);
                });
              EXPECT_EQ(PrimYCbCr420ToYCbCr422_8uP2C2(luma.Data(), luma.Step(), chroma.Data(), chroma.Step(),
                                                      dst.Data(), dst.Step(), width, height),
                        fits ? PrimOk : PrimBadSize);
              EXPECT_TRUE(Same(dst, expected));
            });
          }};
}

PrimCheck SplitsBiplanar() {
  return {&PrimYCbCr420_8uP2P3, [] {
            ForEachSize([](int width, int height) {
              const bool fits = width > 1 && height > 1;
              const Image luma(width, height), chroma(width, std::max(height / 2, 1));
              Planes dst = Planes::OfYCbCr(width, height, 2), expected = dst;
              // Even chroma bytes go to plane 1 and odd ones to plane 2: the byte for x = 5, y = 3
              // lands in plane 2, row 1, column 2. Both luma rows of a pair write the same chroma
              // again, which changes nothing.
              if (fits)
                ForEachPixel(width & ~1, height & ~1, [&](int x, int y) {
                  *expected[0].Row(y, x) = *luma.Row(y, x);
                  *expected[1 + x % 2].Row(y / 2, x / 2) = *chroma.Row(y / 2, x);
                });
              EXPECT_EQ(PrimYCbCr420_8uP2P3(luma.Data(), luma.Step(), chroma.Data(), chroma.Step(), dst.Data(),
                                            dst.Steps(), width, height),
                        fits ? PrimOk : PrimBadSize);
              EXPECT_TRUE(Same(dst, expected));
            });
          }};
}

PrimCheck SwapsRows() {
  return {&PrimSwapRows8u, [] {
            ForEachSize([](int width, int height) {
              Image image(width, height), expected = image;
              // The model reads the unchanged image and writes to the copy, so no row is lost
              // before it is moved. A single row, or the middle one of an odd height, has to stay
              // where it is.
              for (int y = 0; y < height; ++y) std::copy_n(image.Row(y), width, expected.Row(height - 1 - y));
              PrimSwapRows8u(image.Data(), image.Step(), width, height);
              EXPECT_TRUE(Same(image, expected));
            });
          }};
}

// The number after a copy is the size of a pixel in bytes, so samples of 16 bits count as 2. The
// fill value 0x8001 has two different bytes, which makes an exchange of them visible.
const PrimChecks copies{
    "CopiesAndFills",
    {Copies(PrimCopy8uC1, 1), Copies(PrimCopy8uC3, 3), Copies(PrimCopy8uC4, 4), Copies(PrimCopy16uC1, 2),
     Fills<uint8_t>(PrimSet8uC1, 77), Fills<uint16_t>(PrimSet16uC1, 0x8001), Fills<uint16_t>(PrimSetRect16u, 0x8001)}};

// The number is the count of bytes in a packed pixel, not the count of channels that are
// reordered.
const PrimChecks channels{
    "Channels",
    {Splits(PrimCopy8uC3P3, 3), Splits(PrimCopy8uC4P4, 4), Merges(PrimCopy8uP3C3, 3), Merges(PrimCopy8uP4C4, 4),
     Reorders(PrimSwapChannels8uC3, 3), Reorders(PrimSwapChannels8uAC4, 4), ReordersInPlace(PrimSwapChannels8uC3I, 3),
     ReordersInPlace(PrimSwapChannels8uC4I, 4)}};

const PrimChecks mirrors{"Mirrors",
                         {Mirrors(PrimMirror8uC1, 1), Mirrors(PrimMirror16uC1, 2), Mirrors(PrimMirror8uC1I, 1),
                          Mirrors(PrimMirror16uC1I, 2), Mirrors(PrimMirror8uC3I, 3), Mirrors(PrimMirrorReverse8uC1, 1),
                          Mirrors(PrimMirrorReverse16uC1, 2), Mirrors(PrimReverseRows8uC1I, 1),
                          Mirrors(PrimMirrorReverse16uC1I, 2), Mirrors(PrimMirrorReverse8uC3I, 3), SwapsRows()}};

// The row functions share one signature through small lambdas that drop or adapt the scale.
// Together their ranges cover -8 to 16 without overlap: -8, -7 to -1, 0, 1, and 2 to 16. At -8
// each nonzero byte saturates for every value tried, which is why that function takes no value.
const PrimChecks arithmetic{
    "Arithmetic",
    {Multiplies(), ScalesUp(), ScalesDown(),
     MultipliesRow(PrimMulConstRow8u, 0, 0,
                   [](uint8_t value, uint8_t* row, int width, int) { PrimMulConstRow8u(value, row, width); }),
     MultipliesRow(PrimMulConstHalfRow8u, 1, 1,
                   [](uint8_t value, uint8_t* row, int width, int) { PrimMulConstHalfRow8u(value, row, width); }),
     MultipliesRow(PrimMulConstScaleRow8u, 2, 16, [](auto... arguments) { PrimMulConstScaleRow8u(arguments...); }),
     MultipliesRow(PrimMulConstShiftLeftRow8u, -7, -1,
                   [](uint8_t value, uint8_t* row, int width, int scale) {
                     // The function counts a shift to the left as positive, while the scale is
                     // negative for it: a scale of -3 is passed as 3.
                     PrimMulConstShiftLeftRow8u(value, row, width, -scale);
                   }),
     MultipliesRow(PrimMulConstSaturateRow8u, -8, -8,
                   [](uint8_t, uint8_t* row, int width, int) { PrimMulConstSaturateRow8u(row, width); })}};

const PrimChecks colors{
    "Colours",
    {ConvertsRgbToPlanes(PrimRgbToYCbCr8uAC4P3, 4), ConvertsRgbToPlanes(PrimRgbToYCbCr8uC3P3, 3), ConvertsRgbToPacked(),
     ConvertsPackedYCrCb(), ConvertsPlanes(), ConvertsPlanesToBgra(), ChangesMatrix()}};

// The number is how many luma rows share a chroma row, 1 for 4:2:2 and 2 for 4:2:0. The flag tells
// that the planes are given with Cr first.
const PrimChecks repacking{
    "Repacking",
    {Unpacks(PrimYCbCr422_8uC2P3, 1), Unpacks(PrimYCbCr422ToYCbCr420_8uC2P3, 2), Packs(PrimYCbCr422_8uP3C2, 1, false),
     Packs(PrimYCrCb420ToYCbCr422_8uP3C2, 2, true), PacksBiplanar(), SplitsBiplanar()}};

} // namespace
} // namespace orva::test
