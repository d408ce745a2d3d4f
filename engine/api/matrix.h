// A matrix says how YCbCr is made from RGB. No frame of a host tells its own, so the whole library goes by one rule.
#pragma once

#include <array>
#include <cstdint>

namespace orva {

enum class Matrix : uint8_t { Bt601, Bt709, Bt2020 };

// Frames of HD video have the matrix of Rec. 709, as players assume too. What comes in with a name for another matrix,
// from a file, a stream or a camera, is brought to this one.
constexpr Matrix MatrixOfSize(uint32_t width, uint32_t height) {
  constexpr uint32_t HdWidth = 1280, HdHeight = 720;
  return width >= HdWidth || height >= HdHeight ? Matrix::Bt709 : Matrix::Bt601;
}

// Returns the weights that PrimChangeMatrix8uP3 takes. A unit of chroma moves blue or red away from luma, by as much as
// the shares of blue and red in luma say.
constexpr std::array<int16_t, 6> ChangeWeights(Matrix from, Matrix to, bool isFullRange = false) {
  struct Shares {
    double red, blue;
    constexpr double Green() const { return 1 - red - blue; }
  };
  constexpr Shares shares[] = {{0.299, 0.114}, {0.2126, 0.0722}, {0.2627, 0.0593}};
  const Shares &before = shares[int(from)], &after = shares[int(to)];
  const double blue = 2 * (1 - before.blue), red = 2 * (1 - before.red);
  const double green = after.Green() / before.Green();
  const double lumaFromCb = blue * (after.blue - green * before.blue);
  const double lumaFromCr = red * (after.red - green * before.red);
  const double toCb = 1 / (2 * (1 - after.blue)), toCr = 1 / (2 * (1 - after.red));
  const double lumaSteps = isFullRange ? 1 : 219.0 / 224; // in video range luma has fewer steps than chroma
  const auto weight = [](double share) { return int16_t(share * 512 + (share < 0 ? -0.5 : 0.5)); };
  return {weight(lumaFromCb * lumaSteps), weight(lumaFromCr * lumaSteps), weight((blue - lumaFromCb) * toCb - 1),
          weight(-lumaFromCr * toCb),     weight(-lumaFromCb * toCr),     weight((red - lumaFromCr) * toCr - 1)};
}

} // namespace orva
