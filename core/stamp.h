// The timestamp of a frame or audio block on its way from the host to an encoder.
#pragma once

#include <cstdint>

namespace orva {

struct Stamp {
  static constexpr int64_t Second = 10'000'000;

  uint64_t time = 0;    // 100 ns, on the one line that all streams of the output share
  double hostTime = 0;  // seconds, as reported to callbacks
  uint32_t stretch = 0; // counts the stretches between pauses from 1; 0: the sample is only for the preview

  bool IsForOutput() const { return stretch != 0; }
  Stamp Later(int64_t span) const { return {time + uint64_t(span), hostTime + double(span) / Second, stretch}; }
  Stamp At(uint64_t otherTime) const { return Later(int64_t(otherTime - time)); }
};

} // namespace orva
