// A single time of a sender that is far from the others is an error; several are a new start of its clock. Only the
// next packet shows which, so the first always gets the time that was due.
#pragma once

#include <cstdint>
#include <optional>

namespace orva::network {

class SlipGuard {
 public:
  SlipGuard(bool isVideo = true, int64_t firstTime = 0);
  // The times are ticks, and `waited` is how long ago the one before arrived.
  int64_t Correct(int64_t time, int64_t waited);
  int64_t Newest() const { return newest; }

 private:
  int64_t mostLeap, mostStep;
  int64_t newest;
  int64_t reached;                     // the sender's clock at the last arrival, whatever was held up
  int64_t step = 0;                    // from one time to the next
  std::optional<int64_t> strange = {}; // the last time, if it was far from the others
  int64_t strangeStep = 0;             // from the one before it
};

} // namespace orva::network
