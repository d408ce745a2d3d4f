/*
 * Measures the newest video frame and audio block on request, and writes the results through the
 * host's pointers. All measurements happen inside Visit, while the sample is at hand. The shift
 * detector and the reference for stillness carry over from call to call, and FollowRun drops both
 * when the run has changed. Where there is nothing to measure, the host's values stay as they are.
 */
#include "core/view/diagnostics.h"

#include "core/audio/audio_utilities.h"

#include <cstdlib>
#include <utility>

namespace orva {

void VideoDiagnostics::FollowRun(uint64_t newRun) {
  if (std::exchange(run, newRun) == newRun) return;
  diffDetector.reset();
  stillReference.clear();
}

void VideoDiagnostics::DiagnoseVideoDiffShift(double* shiftX, double* shiftY, int32_t reachX, int32_t reachY) {
  newest.Visit([&](const SourceFrame& frame, uint64_t frameRun) {
    // A frame without a width stands for none, as when a stream's buffer didn't match its format.
    if (!frame.width) return;
    FollowRun(frameRun);
    // The detector is made for one color space, which is why a new run needs a new one. If it
    // can't be created, the next call tries again.
    if (DiffDetector* created = nullptr; !diffDetector && DIFF_Create(&created, frame.colorSpace))
      diffDetector.reset(created);
    if (!diffDetector) return;
    float x = 0, y = 0;
    DIFF_Detect(diffDetector.get(), frame.data, frame.width, frame.height, 0, 0, frame.width, frame.height, &x, &y,
                reachX, reachY);
    if (shiftX) *shiftX = x;
    if (shiftY) *shiftY = y;
  });
}

// The grid has a point for every five pixels but takes every fourth, so it covers the upper left part of the frame. The
// thresholds of hosts are tuned to that.
void VideoDiagnostics::DiagnoseVideoStill(uint32_t* isStill, uint32_t threshold) {
  constexpr size_t PixelsForAPoint = 5, Spacing = 4;
  newest.Visit([&](const SourceFrame& frame, uint64_t frameRun) {
    if (!frame.width) return;
    FollowRun(frameRun);
    // A frame of 1920 x 1080 gives 384 columns and 216 rows. The last point is then at pixel 1532
    // of row 860, well inside the frame.
    const size_t rows = (frame.height - 1) / PixelsForAPoint + 1, columns = (frame.width - 1) / PixelsForAPoint + 1;
    const size_t pixelStride = Spacing * FindColorSpace(frame.colorSpace)->bytesPerPixel;
    // After a change of run the reference is empty and is filled with zeros here, so the first
    // call compares the frame with zeros.
    stillReference.resize(rows * columns);
    uint64_t difference = 0;
    for (size_t row = 0; row < rows; ++row) {
      for (size_t column = 0; column < columns; ++column) {
        const uint8_t now = frame.data[(row * frame.width + column) * pixelStride];
        // Each value becomes the reference for the next call, so the comparison is between the
        // frames of two calls, however far apart. The sum must stay below the threshold, so a
        // threshold of 0 never reports a still picture.
        difference += uint64_t(std::abs(now - std::exchange(stillReference[row * columns + column], now)));
      }
    }
    *isStill = difference < threshold;
  });
}

void DiagnoseAudioLevels(const NewestSample& newest, const PcmFormat& format, double* left, double* right) {
  newest.Visit([&](const SourceFrame& block, uint64_t) {
    const bool isMeasurable = format.bitsPerSample == 8 || format.bitsPerSample == 16;
    // A block shorter than one sample of all channels has nothing to measure.
    if (!isMeasurable || !format.IsSet() || block.length < format.FrameBytes()) return;
    *left = MeasureAudioLevel(block.data, block.length, format, 0);
    // With a single channel, *right keeps the host's value.
    if (format.channels > 1) *right = MeasureAudioLevel(block.data, block.length, format, 1);
  });
}

} // namespace orva
