// These checks show whether a source is alive and steady. They are made on its newest samples. When there is nothing to
// measure, the results are left unchanged. All functions are safe from any thread.
#pragma once

#include "companions/difference/difference.h"
#include "core/view/newest_sample.h"

namespace orva {

class VideoDiagnostics {
 public:
  explicit VideoDiagnostics(const NewestSample& newest) : newest(newest) {}

  void DiagnoseVideoDiffShift(double* shiftX, double* shiftY, int32_t reachX, int32_t reachY);
  void DiagnoseVideoStill(uint32_t* isStill, uint32_t threshold);

 private:
  void FollowRun(uint64_t newRun);

  const NewestSample& newest; // Its lock guards the members below.
  uint64_t run = 0;
  OwnedDiffDetector diffDetector;
  std::vector<uint8_t> stillReference; // samples that the last check took
};

// The levels are in decibels. A mono source has no right one.
void DiagnoseAudioLevels(const NewestSample& newest, const PcmFormat& format, double* left, double* right);

} // namespace orva
