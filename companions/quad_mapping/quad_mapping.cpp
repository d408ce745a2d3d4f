/*
 * Finds the projective map between two quadrilaterals through a common frame: Between undoes the
 * first one's matrix from FromAxes, then applies the second one's. The qvmf functions keep that
 * map in a QuadMapping, which needs a successful init before it can map points.
 */
#include "companions/quad_mapping/quad_mapping.h"

#include <cmath>
#include <new>

namespace orva {
namespace {

using Matrix = ProjectiveMap::Matrix;

double TwiceTheArea(PlanePoint a, PlanePoint b, PlanePoint c) {
  return (b.x - a.x) * (c.y - a.y) - (c.x - a.x) * (b.y - a.y);
}

// Takes the three axes to the first three corners and (1, 1, 1) to the fourth: its columns are those corners, each
// weighted by the fourth one's barycentric coordinate.
std::optional<Matrix> FromAxes(const Quad& quad) {
  // One test turns away zero, subnormal, infinite and NaN areas.
  if (!std::isnormal(TwiceTheArea(quad[0], quad[1], quad[2]))) return std::nullopt;
  Matrix matrix;
  for (size_t i = 0; i < 3; ++i) {
    // The weights add up to the area tested above, so dividing by it would only scale the matrix.
    // For corners (0,0), (1,0), (1,1), (0,1) they are 1, -1, 1, which takes (1, 1, 1) to (0, 1,
    // 1), the fourth corner.
    const double weight = TwiceTheArea(quad[3], quad[(i + 1) % 3], quad[(i + 2) % 3]);
    if (!std::isnormal(weight)) return std::nullopt;
    matrix[0][i] = weight * quad[i].x;
    matrix[1][i] = weight * quad[i].y;
    matrix[2][i] = weight;
  }
  return matrix;
}

// Returns the inverse but for a factor, which a projective map doesn't notice.
Matrix Adjugate(const Matrix& m) {
  Matrix result;
  for (size_t row = 0; row < 3; ++row) {
    for (size_t column = 0; column < 3; ++column) {
      // Cyclic indices give each cofactor its sign without a factor of -1.
      const size_t r1 = (row + 1) % 3, r2 = (row + 2) % 3, c1 = (column + 1) % 3, c2 = (column + 2) % 3;
      result[column][row] = m[r1][c1] * m[r2][c2] - m[r1][c2] * m[r2][c1];
    }
  }
  return result;
}

Matrix Product(const Matrix& a, const Matrix& b) {
  Matrix result = {};
  for (size_t row = 0; row < 3; ++row)
    for (size_t column = 0; column < 3; ++column)
      for (size_t i = 0; i < 3; ++i) result[row][column] += a[row][i] * b[i][column];
  return result;
}

} // namespace

std::optional<ProjectiveMap> ProjectiveMap::Between(const Quad& from, const Quad& to) {
  const std::optional<Matrix> toFirst = FromAxes(from), toSecond = FromAxes(to);
  if (!toFirst || !toSecond) return std::nullopt;
  return ProjectiveMap(Product(*toSecond, Adjugate(*toFirst)));
}

struct QuadMapping {
  std::optional<ProjectiveMap> map;
};

QuadMapping* qvmf_quadmapping_new() { return new (std::nothrow) QuadMapping; } // the caller's until the release
void qvmf_quadmapping_release(QuadMapping* mapping) { delete mapping; }

bool qvmf_quadmapping_init(QuadMapping* mapping, const float a[8], const float b[8]) {
  // A failed init also discards the map of an earlier one.
  mapping->map = ProjectiveMap::Between(QuadOf(a), QuadOf(b));
  return mapping->map.has_value();
}

bool qvmf_quadmapping_A2B(const QuadMapping* mapping, const float point[2], float result[2]) {
  if (!mapping->map) return false;
  const PlanePoint mapped = mapping->map->Map({point[0], point[1]});
  result[0] = float(mapped.x);
  result[1] = float(mapped.y);
  // Tested after narrowing, since a finite double can overflow a float; the result is written
  // either way.
  return std::isfinite(result[0]) && std::isfinite(result[1]);
}

} // namespace orva
