// A projective map takes the corners of one quadrilateral to those of another, and straight lines to straight lines.
#pragma once

#include <array>
#include <optional>

namespace orva {

struct PlanePoint {
  double x, y;
};
using Quad = std::array<PlanePoint, 4>;

// Reads the corners from x0, y0, x1, y1 and so on.
template <class Number>
Quad QuadOf(const Number* numbers) {
  Quad quad;
  for (size_t i = 0; i < quad.size(); ++i) quad[i] = {double(numbers[2 * i]), double(numbers[2 * i + 1])};
  return quad;
}

class ProjectiveMap {
 public:
  using Matrix = std::array<std::array<double, 3>, 3>;

  // Returns nothing when three corners of a quadrilateral lie on a line, or a number is not finite.
  static std::optional<ProjectiveMap> Between(const Quad& from, const Quad& to);

  // The image of a point is the first two numbers over the third. Each is linear in the point.
  std::array<double, 3> Homogeneous(PlanePoint point) const {
    const auto row = [&](size_t i) { return matrix[i][0] * point.x + matrix[i][1] * point.y + matrix[i][2]; };
    return {row(0), row(1), row(2)};
  }
  // The result is not finite for a point on the map's horizon.
  PlanePoint Map(PlanePoint point) const {
    const auto [x, y, weight] = Homogeneous(point);
    return {x / weight, y / weight};
  }

 private:
  explicit ProjectiveMap(const Matrix& matrix) : matrix(matrix) {}
  Matrix matrix;
};

// These do the same in single precision, for the library's export.
struct QuadMapping;
QuadMapping* qvmf_quadmapping_new();
bool qvmf_quadmapping_init(QuadMapping* mapping, const float a[8], const float b[8]);
bool qvmf_quadmapping_A2B(const QuadMapping* mapping, const float point[2], float result[2]);
void qvmf_quadmapping_release(QuadMapping* mapping);

} // namespace orva
