#include "core/record/source_timeline.h"

#include "core/runtime/clock.h"
#include "core/stamp.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <ranges>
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
  constexpr size_t MostSections = 8;
  const std::lock_guard guard(lock);
  if (mode == Mode::Unarmed || pauseTime) return;
  pauseTime = now;
  if (!hasVideo || !hasSectionBegun) return;
  if (pausedSections.size() == MostSections) pausedSections.erase(pausedSections.begin());
  pausedSections.push_back({run, sectionShown, framesEnd, *shift, section});
}

void SourceTimeline::Resume(uint64_t now) {
  const std::lock_guard guard(lock);
  if (!pauseTime) return;
  const uint64_t pause = now - std::min(now, *pauseTime);
  pausedTotal += int64_t(pause);
  if (shift) *shift -= double(pause) / TicksPerSecond;
  pauseTime.reset();
  isAfterPause = true;
  Interrupt();
}

uint64_t SourceTimeline::PausedTotal() const {
  const std::lock_guard guard(lock);
  return uint64_t(std::max<int64_t>(pausedTotal, 0));
}

SourceTimeline::VideoPlacement SourceTimeline::PlaceVideo(SampleTime sample, bool canBegin, double shownLater) {
  const std::lock_guard guard(lock);
  return PlaceFrame(sample, canBegin, shownLater, /*isPacket=*/false);
}

SourceTimeline::VideoPlacement SourceTimeline::PlaceFrame(SampleTime sample, bool canBegin, double shownLater,
                                                          bool isPacket) {
  if (!hasVideo || !Admit(sample.run)) return {};
  if (mode != Mode::Writing && !canBegin)
    return {std::nullopt, std::exchange(mode, Mode::KeyFrameRequested) == Mode::Armed};
  const double time = Written(sample.seconds, shownLater, isPacket);
  if (lastVideoTime && time <= *lastVideoTime) {
    if (mode == Mode::KeyFrameRequested) mode = Mode::Armed;
    return {};
  }
  lastVideoTime = time;
  const double shown = sample.seconds + shownLater;
  if (!std::exchange(hasSectionBegun, true)) sectionShown = framesEnd = shown;
  framesEnd = std::max(framesEnd, shown + framePeriod);
  end = std::max(end.value_or(0), time + shownLater + framePeriod);
  return {Place{NearestTick(time), section, std::exchange(mode, Mode::Writing) != Mode::Writing}};
}

std::optional<SourceTimeline::Place> SourceTimeline::PlaceAudio(SampleTime sample, double seconds) {
  const std::lock_guard guard(lock);
  return PlaceAudioFrom(sample, seconds, std::numeric_limits<double>::lowest(), /*isPacket=*/false);
}

std::optional<double> SourceTimeline::SectionStart(uint64_t sampleRun) const {
  const std::lock_guard guard(lock);
  if (!hasVideo) return 0;
  return sampleRun == run && hasSectionBegun && !pauseTime ? std::optional(sectionShown) : std::nullopt;
}

double SourceTimeline::SectionEnd() const {
  const std::lock_guard guard(lock);
  return framesEnd;
}

std::optional<SourceTimeline::Place> SourceTimeline::PlaceAudioFrom(SampleTime sample, double seconds, double earliest,
                                                                    bool isPacket) {
  if (!Admit(sample.run) || (hasVideo && (!hasSectionBegun || sample.seconds < earliest))) return std::nullopt;
  const double time = Written(sample.seconds, 0, isPacket);
  end = std::max(end.value_or(0), time + seconds);
  return Place{NearestTick(time), section};
}

std::optional<SourceTimeline::Place> SourceTimeline::PlaceLateAudio(SampleTime sample, double seconds) {
  for (const PausedSection& paused : std::views::reverse(pausedSections)) {
    const bool isInside = sample.seconds >= paused.begin && sample.seconds + seconds / 2 < paused.end;
    if (sample.run != paused.run || !isInside) continue;
    const double time = sample.seconds + paused.shift;
    end = std::max(end.value_or(0), time + seconds);
    return Place{NearestTick(time), paused.section};
  }
  return std::nullopt;
}

SourceTimeline::VideoPlacement SourceTimeline::RetimeVideo(uint64_t packetRun, Packet* packet) {
  const uint64_t shownLater = packet->pts - packet->dts;
  const SampleTime sample = {packetRun, TicksToSeconds(packet->dts)};
  const std::lock_guard guard(lock);
  const VideoPlacement placement = PlaceFrame(sample, packet->keyFrame, TicksToSeconds(shownLater), /*isPacket=*/true);
  if (!placement.place) return placement;
  packet->dts = placement.place->time;
  packet->pts = packet->dts + shownLater;
  return placement;
}

std::optional<SourceTimeline::Place> SourceTimeline::RetimeAudio(uint64_t packetRun, Packet* packet, bool isAlone) {
  constexpr double UsualPacketSeconds = 0.025; // matters only where the next run is joined to this one
  const SampleTime sample = {packetRun, TicksToSeconds(packet->pts)};
  const std::lock_guard guard(lock);
  std::optional<Place> place = PlaceLateAudio(sample, UsualPacketSeconds);
  if (!place && isAlone && Admit(packetRun)) {
    if (!std::exchange(hasSectionBegun, true)) sectionShown = framesEnd = sample.seconds;
    framesEnd = std::max(framesEnd, sample.seconds + UsualPacketSeconds);
  }
  if (!place) place = PlaceAudioFrom(sample, UsualPacketSeconds, sectionShown, /*isPacket=*/true);
  if (place) packet->pts = packet->dts = place->time;
  return place;
}

bool SourceTimeline::Admit(uint64_t sampleRun) {
  if (mode == Mode::Unarmed || pauseTime || sampleRun < run) return false;
  if (std::exchange(run, sampleRun) != sampleRun) {
    Interrupt();
    shift = end ? std::nullopt : std::optional(0.0);
    sectionShown = 0; // was on the clock of the run before
    isAfterPause = false;
  }
  return true;
}

void SourceTimeline::Interrupt() {
  mode = Mode::Armed;
  hasSectionBegun = false;
  ++section;
}

// One shift serves both streams, so that they stay together.
double SourceTimeline::Written(double seconds, double shownLater, bool isPacket) {
  if (std::exchange(isAfterPause, false) && isPacket && shift && end) {
    const double gap = seconds + *shift - Joint(shownLater);
    *shift -= gap;
    pausedTotal += int64_t(gap * TicksPerSecond);
  }
  const bool joinsRun = !shift;
  if (joinsRun) shift = Joint(shownLater) - seconds;
  const double time = seconds + *shift;
  if (joinsRun || !lag) {
    const int64_t nowBehind = int64_t(ORVA_QUERY_SYSTEM_TIME()) - SecondsToTicks(time);
    if (!lag) lag = nowBehind - pausedTotal;
    pausedTotal = nowBehind - *lag;
  }
  return time;
}

// Returns when a sample is to be decoded that will be shown right behind all others. Frames that are shown before this
// one may still follow it, and need the time that is left between.
double SourceTimeline::Joint(double shownLater) const {
  return std::max(*end - shownLater, lastVideoTime ? *lastVideoTime + framePeriod : 0);
}

} // namespace orva
