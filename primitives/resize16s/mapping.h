// This finds where the columns or rows of a shifted resize lie in the source.
#pragma once

#include <algorithm>
#include <cmath>

#include "primitives/resize16s/plan.h"
#include "primitives/resize8u/axis.h"

namespace orva::resize {

// Super-sampling sees destination lines as cells of `ratio` source lines, one right after the other.
struct AreaAxis {
  int start;   // the source line in which the first cell begins; it may lie before the image
  double lead; // the part of that line which the cell covers; 0 for all of it
  double ratio;
  int count, size; // destination lines, source lines

  bool IsWhole() const { return lead == 0 && ratio - std::floor(ratio) <= tolerance; }
};

// An axis is one direction: `count` destination lines from `first` on, over a source of `size` lines. The orders of
// operations are part of the results.
struct ShiftAxis {
  int first, count, size;
  double ratio, offset;

  // Returns the middle of line i in the source, where source line k has its middle at k.
  double Position(int i) const { return ((first + i + 0.5) * ratio - 0.5) + offset; }

  // If this is true, all positions have the same fraction, and none within the source has been rounded.
  bool HasWholeSteps() const { return offset == 0 && ratio <= size && ratio == static_cast<int>(ratio); }

  // Returns the source line under the middle of line i; of two that meet there, the first.
  int Nearest(int i, bool offsetFirst) const {
    const double middle = (first + i + 0.5) * ratio;
    const double at = offsetFirst ? (middle + offset) - boundaryTolerance : (middle - boundaryTolerance) + offset;
    return static_cast<int>(std::clamp(at, 0.0, size - 1.0));
  }

  // Returns the lines as areas. A first part too small to count moves the start to the next source line.
  AreaAxis Areas() const {
    const double begin = first * ratio + offset, start = std::floor(begin + boundaryTolerance);
    const double part = (1 - begin) + start;
    const bool skipsLine = part <= tolerance;
    return {static_cast<int>(start) + skipsLine, skipsLine || part >= 1 ? 0 : part, ratio, count, size};
  }
};

} // namespace orva::resize
