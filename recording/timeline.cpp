#include "recording/timeline.h"

#include "core/runtime/clock.h"

#include <algorithm>
#include <cstdlib>

namespace orva {
namespace {

constexpr int64_t Second = Stamp::Second;

int64_t PeriodOf(double frameRate) {
  constexpr double Slowest = 0.001, Usual = 30;
  return int64_t(Second / (frameRate > Slowest ? frameRate : Usual));
}

} // namespace

Timeline::Timeline(const RecordSettings& settings, bool isGroupMember)
    : videoLeads(settings.HasVideo()), framePeriod(PeriodOf(settings.video.format.frameRate)) {
  // The members of a group cut the same span by the clock, so that they stay together over many pauses.
  if (!settings.flags.HasAny(videoLeads ? ORVA_RECORD_VIDEO_TIMER : ORVA_RECORD_AUDIO_TIMER))
    seamTolerance = isGroupMember ? 2 * framePeriod : 0;
}

void Timeline::Arm() {
  const std::lock_guard guard(lock);
  isArmed = true;
}

void Timeline::Pause(uint64_t now) {
  const std::lock_guard guard(lock);
  if (!pauseStart) pauseStart = now;
}

void Timeline::Resume(uint64_t now) {
  const std::lock_guard guard(lock);
  if (!pauseStart) return;
  pausedTime += int64_t(now - *pauseStart);
  pauseStart.reset();
  if (seamTolerance) awaitsLeader = true;
  awaitsKeyFrame = true;
}

bool Timeline::IsPaused() const {
  const std::lock_guard guard(lock);
  return pauseStart.has_value();
}

bool Timeline::HasBegun() const {
  const std::lock_guard guard(lock);
  return stretch != 0;
}

std::optional<double> Timeline::WithoutPauses(double hostTime) const {
  const Reading reading = Read(hostTime);
  const std::lock_guard guard(lock);
  if (pauseStart) return std::nullopt;
  return double(reading.time - pausedTime) / Second;
}

std::optional<Stamp> Timeline::StampVideo(double hostTime, bool canBegin) {
  return Place(Video, hostTime, framePeriod, canBegin);
}

std::optional<Stamp> Timeline::StampAudio(uint32_t track, double hostTime, int64_t duration) {
  return Place(track, hostTime, duration, !videoLeads);
}

std::optional<Stamp> Timeline::StampData(double hostTime) { return Place(Data, hostTime, 0, false); }

Timeline::Reading Timeline::Read(double hostTime) {
  constexpr double Latest = 1e18; // sums of a few such times still fit
  const int64_t now = int64_t(ORVA_QUERY_SYSTEM_TIME());
  const double time = hostTime * Second;
  return time >= 1 ? Reading{int64_t(std::min(time, Latest)), true, now} : Reading{now, false, now};
}

std::optional<Stamp> Timeline::Place(uint32_t stream, double hostTime, int64_t duration, bool canBegin) {
  const Reading reading = Read(hostTime);
  const std::lock_guard guard(lock);
  if (pauseStart) return std::nullopt;
  if (isArmed && awaitsLeader && canBegin) BeginStretch(reading);
  Stamp stamp = {.hostTime = double(reading.time - pausedTime) / Second};
  if (stream == Video && canBegin) awaitsKeyFrame = false;
  if (awaitsLeader || (stream == Video && awaitsKeyFrame)) return stamp;

  const int64_t time = MayMeanZero(stream, reading) ? firstTime : std::max<int64_t>(OnLine(reading), 0);
  if (stream == (videoLeads ? Video : 0)) {
    ++leadingSamples;
    leadOverClock = time - reading.now;
  }
  if (!duration && hasSamples[stream]) duration = std::clamp<int64_t>(time - latest[stream], 0, Second);
  hasSamples[stream] = true;
  latest[stream] = time;
  ends[stream] = time + duration;
  stamp.time = uint64_t(time);
  stamp.stretch = stretch;
  return stamp;
}

// The media clock tells how long a pause took, but the host's clock may have stood still in it, or run at another
// speed.
void Timeline::BeginStretch(const Reading& reading) {
  awaitsLeader = false;
  if (++stretch == 1) {
    offsets[reading.isHostClock] = reading.now - reading.time;
    firstTime = OnLine(reading);
    return;
  }
  const int64_t gap = OnLine(reading) - EndOfRecorded();
  if (std::abs(gap) > *seamTolerance) pausedTime += gap;
}

int64_t Timeline::OnLine(const Reading& reading) {
  std::optional<int64_t>& offset = offsets[reading.isHostClock];
  if (!offset) offset = OffsetOfSecondClock(reading);
  return reading.time + *offset - pausedTime;
}

// The recording has run on one of the two clocks so far, and here is the first reading of the other.
int64_t Timeline::OffsetOfSecondClock(const Reading& reading) {
  constexpr int64_t SameClock = 10 * Second, SoonAfterZero = 5 * Second;
  const int64_t ofFirstClock = *offsets[!reading.isHostClock];
  const int64_t present = reading.now + leadOverClock + pausedTime - reading.time;
  hostCountsFromZero = reading.isHostClock && leadingSamples <= 1 && reading.time < SoonAfterZero;
  if (hostCountsFromZero) return firstTime + pausedTime;
  return std::abs(present - ofFirstClock) < SameClock ? ofFirstClock : present;
}

// A host that counts from 0 says "now" with the first input of each stream, and means that they begin together.
bool Timeline::MayMeanZero(uint32_t stream, const Reading& reading) const {
  constexpr int64_t Beginning = 2 * Second;
  const bool mayCountFromZero = hostCountsFromZero || (leadingSamples <= 1 && !offsets[true]);
  return !reading.isHostClock && !hasSamples[stream] && mayCountFromZero && stretch == 1 &&
         reading.now - firstTime < Beginning;
}

// Where the next stretch goes on: behind the last frame, unless the audio has gone on for long without one.
int64_t Timeline::EndOfRecorded() const {
  constexpr int64_t AudioAhead = Second / 4;
  const int64_t audioEnd = *std::max_element(ends, ends + MaxTracks);
  return videoLeads && audioEnd <= ends[Video] + AudioAhead ? ends[Video] : audioEnd;
}

} // namespace orva
