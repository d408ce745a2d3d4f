#include "core/record/source_timeline.h"

#include "core/stamp.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

namespace orva {
namespace {

uint64_t NearestTick(double seconds) { return uint64_t(std::llround(std::max(seconds, 0.0) * TicksPerSecond)); }

} // namespace

void SourceTimeline::SetHasVideo(bool value) {
  const std::lock_guard guard(lock);
  hasVideo = value;
}

void SourceTimeline::Arm() {
  const std::lock_guard guard(lock);
  if (mode == Mode::Unarmed) Interrupt();
}

bool SourceTimeline::IsArmed() const {
  const std::lock_guard guard(lock);
  return mode != Mode::Unarmed;
}

void SourceTimeline::Pause(uint64_t now) {
  const std::lock_guard guard(lock);
  if (mode != Mode::Unarmed && !pauseTime) pauseTime = now;
}

void SourceTimeline::Resume(uint64_t now) {
  const std::lock_guard guard(lock);
  if (!pauseTime) return;
  const uint64_t pause = now - std::min(now, *pauseTime);
  pausedTotal += pause;
  if (shift) *shift -= double(pause) / TicksPerSecond;
  pauseTime.reset();
  Interrupt();
}

uint64_t SourceTimeline::PausedTotal() const {
  const std::lock_guard guard(lock);
  return pausedTotal;
}

SourceTimeline::VideoPlacement SourceTimeline::PlaceVideo(SampleTime sample, bool canBegin, double shownLater) {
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
  if (mode != Mode::Writing) sectionShown = sample.seconds + shownLater;
  end = std::max(end.value_or(0), time + shownLater + framePeriod);
  return {Place{NearestTick(time), section, std::exchange(mode, Mode::Writing) != Mode::Writing}};
}

std::optional<SourceTimeline::Place> SourceTimeline::PlaceAudio(SampleTime sample, double seconds) {
  const std::lock_guard guard(lock);
  return PlaceSound(sample, seconds, std::numeric_limits<double>::lowest());
}

double SourceTimeline::SectionStart() const {
  const std::lock_guard guard(lock);
  return sectionShown;
}

std::optional<SourceTimeline::Place> SourceTimeline::PlaceSound(SampleTime sample, double seconds, double earliest) {
  if (!Admits(sample.run) || (hasVideo && (mode != Mode::Writing || sample.seconds < earliest))) return std::nullopt;
  const double time = Written(sample.seconds);
  end = std::max(end.value_or(0), time + seconds);
  return Place{NearestTick(time), section};
}

SourceTimeline::VideoPlacement SourceTimeline::RetimeVideo(uint64_t packetRun, Packet* packet) {
  const uint64_t shownLater = packet->presentationTime - packet->decodeTime;
  const VideoPlacement placement =
      PlaceVideo({packetRun, TicksToSeconds(packet->decodeTime)}, packet->keyFrame, TicksToSeconds(shownLater));
  if (!placement.place) return placement;
  packet->decodeTime = placement.place->time;
  packet->presentationTime = packet->decodeTime + shownLater;
  return placement;
}

std::optional<SourceTimeline::Place> SourceTimeline::RetimeAudio(uint64_t packetRun, Packet* packet) {
  constexpr double UsualPacketSeconds = 0.025; // matters only where the next run is joined to this one
  const std::lock_guard guard(lock);
  const std::optional<Place> place =
      PlaceSound({packetRun, TicksToSeconds(packet->presentationTime)}, UsualPacketSeconds, sectionShown);
  if (place) packet->presentationTime = packet->decodeTime = place->time;
  return place;
}

bool SourceTimeline::Admits(uint64_t sampleRun) {
  if (mode == Mode::Unarmed || pauseTime || sampleRun < run) return false;
  if (std::exchange(run, sampleRun) != sampleRun) {
    Interrupt();
    shift = end ? std::nullopt : std::optional(0.0);
    sectionShown = 0; // was on the clock of the run before
  }
  return true;
}

void SourceTimeline::Interrupt() {
  mode = Mode::Armed;
  ++section;
}

// One shift serves both streams, so that they stay together.
double SourceTimeline::Written(double seconds) {
  if (!shift) shift = *end - seconds;
  return seconds + *shift;
}

} // namespace orva
