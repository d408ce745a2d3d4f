// Super-sampling finds here which source rows or columns a destination row or column covers.
#pragma once

#include <algorithm>
#include <cmath>

#include "primitives/resize8u/axis.h"

namespace orva::resize {

// A ratio just below a whole number counts as fractional.
inline bool IsFractional(double ratio) { return ratio - std::floor(ratio) >= tolerance; }

// Items first to end - 1 are covered whole; the one before and the one after them with a share, or with 0 not at all.
struct Cell {
  double head;
  int first, end;
  double tail;

  // Returns the cell without the items from `limit` on.
  Cell CutAt(int limit) const {
    return {first <= limit ? head : 0, first, std::min(end, limit), end < limit ? tail : 0};
  }

  // Calls visit(item, share), in order.
  template <class Visit>
  void ForEach(Visit visit) const {
    if (head) visit(first - 1, head);
    for (int item = first; item < end; ++item) visit(item, 1.0);
    if (tail) visit(end, tail);
  }
};

// This goes through the cells along one direction. With a fractional ratio each begins in the item in which the one
// before it ended; shares within the tolerance are dropped.
class Cells {
 public:
  // With a `lead` the first of fractional cells takes that share of item 0.
  Cells(double ratio, bool fractional, double lead = 0) : ratio(ratio), fractional(fractional), lead(lead) {}

  Cell Next() {
    if (!fractional || (end == 0 && !lead)) {
      const int first = end, whole = static_cast<int>(ratio);
      end += whole;
      carry = fractional ? ratio - whole : 0;
      return {0, first, end, carry};
    }
    const double head = end == 0 ? lead : 1 - carry, rest = ratio - head;
    const int first = end + 1, whole = static_cast<int>(std::floor(rest + tolerance));
    end = first + whole;
    carry = rest - whole;
    return {head > tolerance ? head : 0, first, end, carry > tolerance ? carry : 0};
  }

 private:
  double ratio;
  bool fractional;
  double lead;
  int end = 0;
  double carry = 0; // how much of item `end` the last cell took
};

} // namespace orva::resize
