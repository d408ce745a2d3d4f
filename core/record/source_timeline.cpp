#include "core/record/source_timeline.h"

#include "core/stamp.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace orva::device {
namespace {

uint64_t Ticks(double seconds) { return uint64_t(std::llround(std::max(seconds, 0.0) * Stamp::Second)); }

} // namespace

void RecordTimeline::Arm() {
  const std::lock_guard guard(lock);
  if (mode == Mode::Unarmed) Interrupt();
}

bool RecordTimeline::IsArmed() const {
  const std::lock_guard guard(lock);
  return mode != Mode::Unarmed;
}

void RecordTimeline::Pause(uint64_t now) {
  const std::lock_guard guard(lock);
  if (mode != Mode::Unarmed && !pauseTime) pauseTime = now;
}

void RecordTimeline::Resume(uint64_t now) {
  const std::lock_guard guard(lock);
  if (!pauseTime) return;
  const uint64_t pause = now - std::min(now, *pauseTime);
  pausedTotal += pause;
  if (shift) *shift -= double(pause) / Stamp::Second;
  pauseTime.reset();
  Interrupt();
}

uint64_t RecordTimeline::PausedTotal() const {
  const std::lock_guard guard(lock);
  return pausedTotal;
}

RecordTimeline::VideoPlacement RecordTimeline::PlaceVideo(SampleTime sample, bool canBegin, double shownLater) {
  const std::lock_guard guard(lock);
  if (!hasVideo || !Admits(sample.run)) return {};
  if (mode != Mode::Writing && !canBegin)
    return {std::nullopt, std::exchange(mode, Mode::KeyFrameRequested) == Mode::Armed};
  const double time = Written(sample.seconds);
  if (lastVideoTime && time <= *lastVideoTime) {
    if (mode == Mode::KeyFrameRequested) mode = Mode::Armed;
    return {};
  }
  lastVideoTime = time;
  end = std::max(end.value_or(0), time + shownLater + framePeriod);
  return {Place{Ticks(time), stretch, std::exchange(mode, Mode::Writing) != Mode::Writing}};
}

std::optional<RecordTimeline::Place> RecordTimeline::PlaceAudio(SampleTime sample, double seconds) {
  const std::lock_guard guard(lock);
  if (!Admits(sample.run) || (hasVideo && mode != Mode::Writing)) return std::nullopt;
  const double time = Written(sample.seconds);
  end = std::max(end.value_or(0), time + seconds);
  return Place{Ticks(time), stretch};
}

bool RecordTimeline::Admits(uint64_t sampleRun) {
  if (mode == Mode::Unarmed || pauseTime || sampleRun < run) return false;
  if (std::exchange(run, sampleRun) != sampleRun) {
    Interrupt();
    shift = end ? std::nullopt : std::optional(0.0);
  }
  return true;
}

void RecordTimeline::Interrupt() {
  mode = Mode::Armed;
  ++stretch;
}

// One shift serves both streams, so that they stay together.
double RecordTimeline::Written(double seconds) {
  if (!shift) shift = *end - seconds;
  return seconds + *shift;
}

} // namespace orva::device
