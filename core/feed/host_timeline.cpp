#include "core/feed/host_timeline.h"

#include "core/runtime/clock.h"
#include "core/runtime/log.h"
#include "include/orva/media.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace orva {
namespace {

constexpr int64_t Rounding = 10; // the time of day in a double is exact to a few ticks

double RateOf(const FeedSettings& settings) {
  constexpr double Slowest = 0.001, Usual = 30;
  const double stated = settings.video.format.frameRate;
  return stated > Slowest ? stated : Usual;
}

// A gap in all streams costs nothing, unless it is filled with silence: an hour of that is 690 MB. But a whole hour is
// how far clocks are set for summer time. Viewers of a live stream would keep a leap as a delay, and a timer would have
// to make up for it at the stop.
int64_t LongestLeap(const FeedSettings& settings, int64_t framePeriod) {
  constexpr int64_t Minute = 60 * TicksPerSecond, Hour = 60 * Minute;
  const bool fillsGaps = settings.Tracks() && settings.audio.encoderFormat == audio::Pcm;
  const bool keepsPace = settings.isLive || settings.flags.HasVideoTimer() || settings.flags.HasAudioTimer();
  const int64_t longest = keepsPace   ? TicksPerSecond / 2
                          : fillsGaps ? 10 * TicksPerSecond - TicksPerSecond / 4 // a little time does pass
                                      : Hour - Minute;
  return std::max(longest, std::min(2 * framePeriod, 2 * Hour)); // of a time lapse
}

} // namespace

HostTimeline::HostTimeline(const FeedSettings& settings, std::shared_ptr<GroupClock> group)
    : logNumber(settings.logNumber),
      videoLeads(settings.HasVideo()),
      framePeriod(int64_t(TicksPerSecond / RateOf(settings))),
      idealRate(!settings.isLive && settings.flags.HasAny(ORVA_RECORD_VIDEO_IDEAL_TIME) ? RateOf(settings) : 0),
      group(std::move(group)),
      line(videoLeads ? Video : 0, framePeriod, LongestLeap(settings, framePeriod)) {
  // The members of a group cut the same span by the clock, so that they stay together over many pauses.
  if (!settings.flags.HasAny(videoLeads ? ORVA_RECORD_VIDEO_TIMER : ORVA_RECORD_AUDIO_TIMER))
    seamTolerance = this->group ? 2 * framePeriod : 0;
  if (logsTimes)
    WriteLog("CH%02d host ext=%s fps=%.3f rate=%u video=%d packets=%d vtimer=%d atimer=%d shown=%d", logNumber,
             settings.isLive         ? "stream"
             : settings.countsFrames ? "avi"
                                     : "mp4",
             RateOf(settings), settings.audio.format.sampleRate, videoLeads, !settings.flags.Encodes(),
             settings.flags.HasVideoTimer(), settings.flags.HasAudioTimer(), settings.flags.Previews());
}

void HostTimeline::Arm() {
  const std::lock_guard guard(lock);
  isArmed = true;
}

void HostTimeline::Pause(uint64_t now) {
  constexpr size_t MostPauses = 8;
  if (logsTimes) WriteLog("CH%02d pause %.5f", logNumber, TicksToSeconds(int64_t(now)));
  const std::lock_guard guard(lock);
  if (pauseStart) return;
  pauseStart = now;
  if (!seamTolerance || !framesEnd || awaitsLeader) return;
  if (pauses.size() == MostPauses) pauses.erase(pauses.begin());
  pauses.push_back({framesEnd, NoEnd, int64_t(now), pausedTime, section, sectionStamp, sectionTime});
}

void HostTimeline::Resume(uint64_t now) {
  if (logsTimes) WriteLog("CH%02d resume %.5f", logNumber, TicksToSeconds(int64_t(now)));
  const std::lock_guard guard(lock);
  if (!pauseStart) return;
  const int64_t pause = int64_t(now - *pauseStart);
  pausedTime += pause;
  behindClock += pause;
  pauseStart.reset();
  awaitsLeader |= seamTolerance.has_value();
  if (!awaitsLeader) ++section; // whatever comes next
  awaitsKeyFrame = true;
}

bool HostTimeline::IsPaused() const {
  const std::lock_guard guard(lock);
  return pauseStart.has_value();
}

std::optional<int64_t> HostTimeline::TimeBehindClock() const {
  const std::lock_guard guard(lock);
  return pauseStart || awaitsLeader ? std::nullopt : std::optional(behindClock);
}

bool HostTimeline::HasBegun() const {
  const std::lock_guard guard(lock);
  return section != 0;
}

std::optional<double> HostTimeline::ReportedTime(double hostTime) const {
  const Reading reading = Read(hostTime);
  const std::lock_guard guard(lock);
  if (pauseStart) return std::nullopt;
  return double(reading.time - pausedTime) / TicksPerSecond;
}

std::optional<Stamp> HostTimeline::StampVideo(double hostTime, bool canBegin) {
  const std::optional<Stamp> stamp = Place(Video, hostTime, framePeriod, canBegin);
  if (logsTimes) LogPlace("picture", hostTime, 0, stamp);
  return stamp;
}

std::optional<Stamp> HostTimeline::StampAudio(uint32_t track, double hostTime, int64_t duration) {
  const std::optional<Stamp> stamp = Place(track, hostTime, duration, !videoLeads);
  if (logsTimes && !track) LogPlace("sound", hostTime, duration, stamp);
  return stamp;
}

// The tests of the simulation play such lines again: the arrival, the length, the host's time and the place.
void HostTimeline::LogPlace(const char* medium, double hostTime, int64_t duration,
                            const std::optional<Stamp>& stamp) const {
  const bool isPlaced = stamp && stamp->IsForOutput();
  WriteLog("CH%02d %s %.5f %.5f %.5f %.5f", logNumber, medium, TicksToSeconds(int64_t(ORVA_QUERY_SYSTEM_TIME())),
           TicksToSeconds(duration), hostTime, isPlaced ? TicksToSeconds(int64_t(stamp->time)) : 0);
}

void HostTimeline::NoteReturn() {
  const std::lock_guard guard(lock);
  if (!firstReturn && leadingSamples) firstReturn = int64_t(ORVA_QUERY_SYSTEM_TIME());
}

uint64_t HostTimeline::SectionStart(uint32_t wanted) const {
  const std::lock_guard guard(lock);
  const auto ended = std::ranges::find(pauses, wanted, &PauseSpan::section);
  if (!videoLeads) return 0;
  return uint64_t(ended != pauses.end() ? ended->sectionTime : wanted == section ? sectionTime : firstTime);
}

std::optional<Stamp> HostTimeline::StampEarlyAudio(uint32_t track, uint64_t time, uint64_t first) const {
  const std::lock_guard guard(lock);
  // The section may have had a single frame, and have ended before its audio gets here.
  const auto ended =
      std::ranges::find_if(pauses, [&](const PauseSpan& one) { return int64_t(time) < one.begin - Rounding; });
  const PauseSpan its =
      ended != pauses.end() ? *ended : PauseSpan{0, 0, 0, pausedTime, awaitsLeader ? 0 : section, 0, sectionTime};
  // Where the host gives no times, 0 has meant "now".
  if (!its.section || !offsets[true] || !clocks[track].isUsed) return std::nullopt;
  const int64_t reported = int64_t(time) - its.pausedTime, outputTime = reported + *offsets[true] + line.Shift();
  const int64_t lag = outputTime - its.sectionTime, lagOfFirst = lag - int64_t(time - first);
  if (outputTime < 0 || lag <= -SameClock || lagOfFirst >= SyncLine::LatestBeginning)
    return std::nullopt; // too early, or of another clock
  return Stamp{uint64_t(outputTime), double(reported) / TicksPerSecond, its.section};
}

std::optional<Stamp> HostTimeline::StampData(double hostTime) { return Place(SyncLine::Data, hostTime, 0, false); }

HostTimeline::Reading HostTimeline::Read(double hostTime) {
  const int64_t now = int64_t(ORVA_QUERY_SYSTEM_TIME());
  const double time = hostTime * TicksPerSecond;
  return time >= 1 ? Reading{int64_t(std::min(time, double(SyncLine::Latest))), true, now} : Reading{now, false, now};
}

std::optional<Stamp> HostTimeline::Place(uint32_t stream, double hostTime, int64_t duration, bool canBegin) {
  const Reading reading = Read(hostTime);
  const std::lock_guard guard(lock);
  if (reading.isHostClock) ForgetPausesOfOldClock(stream, reading.time);
  if (const PauseSpan* const pause =
          reading.isHostClock && stream < MaxTracks ? FindPauseAfter(stream, reading.time, duration) : nullptr)
    return PlaceBefore(*pause, stream, reading, duration);
  if (pauseStart) return std::nullopt;
  clocks[stream].isUsed |= reading.isHostClock;
  const bool runsOn = firstStamps[stream] && std::abs(reading.time - clocks[stream].stamp) < SameClock;
  if (reading.isHostClock && !runsOn) firstStamps[stream] = reading;
  if (isArmed && awaitsLeader && canBegin) {
    BeginSection(reading);
    behindClock = reading.now - sectionTime;
  }
  Stamp stamp = {.time = reading.isHostClock ? uint64_t(reading.time) : 0,
                 .hostTime = double(reading.time - pausedTime) / TicksPerSecond};
  if (stream == Video && canBegin) awaitsKeyFrame = false;
  if (awaitsLeader && stream < MaxTracks && reading.isHostClock) clocks[stream].stamp = reading.time;
  if (awaitsLeader || (stream == Video && awaitsKeyFrame)) return stamp;

  const int64_t arrival = reading.now - behindClock;
  const bool meansZero = MayMeanZero(stream, reading);
  if (IsFedAhead(stream, reading)) line.Note(stream, ToOutputTime(reading) - duration, arrival, duration);
  const int64_t time =
      meansZero ? firstTime
                : line.Place({stream, section, ToOutputTime(reading), arrival, reading.isHostClock, canBegin});
  if (stream == (videoLeads ? Video : 0)) ++leadingSamples;
  if (stream == Video && clocks[Video].stamp && reading.isHostClock) CheckStep(reading.time - clocks[Video].stamp);
  line.Note(stream, time, arrival, duration);
  if (reading.isHostClock && (stream >= MaxTracks || !line.HasLeapt(stream))) clocks[stream].stamp = reading.time;
  if (stream == Video) framesEnd = reading.isHostClock ? reading.time + duration : 0;
  clocks[stream].isVideos = reading.isHostClock && std::abs(reading.time - framesEnd) < SameClock;
  stamp.time = uint64_t(time);
  stamp.isArrival = !reading.isHostClock && !meansZero;
  if (stream == Video && idealRate > 0) // frames that a busy encoder leaves out count, too
    stamp.time = uint64_t(firstTime + int64_t(double(countedFrames++) / idealRate * TicksPerSecond));
  stamp.section = section;
  return stamp;
}

// A program may decode the sound faster than the first picture. If that runs on from where the film begins, both have
// one clock, however far apart they are now.
bool HostTimeline::IsFedAhead(uint32_t stream, const Reading& reading) const {
  const std::optional<Reading>& first = firstStamps[stream];
  return !line.Has(stream) && reading.isHostClock && reading.time - sectionStamp > SyncLine::LatestBeginning &&
         std::abs(first->time - sectionStamp) < SameClock;
}

// Late audio goes on where it was. If its times go back instead, the host's clock was set in the pause.
void HostTimeline::ForgetPausesOfOldClock(uint32_t stream, int64_t time) {
  constexpr int64_t MostStepBack = TicksPerSecond / 100, MostReordered = TicksPerSecond; // of packets with B-frames
  if (pauses.empty()) return;
  const int64_t earliest = stream >= MaxTracks ? clocks[stream].stamp - MostReordered
                           : line.Has(stream)  ? clocks[stream].stamp - MostStepBack
                                               : pauses.front().sectionStamp - TicksPerSecond;
  if (time < earliest) pauses.clear();
}

// Returns the first pause that has not ended at the time of this audio. Null: there is none, or the audio has a clock
// of its own.
const HostTimeline::PauseSpan* HostTimeline::FindPauseAfter(uint32_t stream, int64_t time, int64_t duration) const {
  const auto pause = std::ranges::find_if(pauses, [&](const PauseSpan& one) {
    return one.end == NoEnd ? time < one.begin - Rounding : time + duration <= one.end + Rounding;
  });
  return pause != pauses.end() && (!line.Has(stream) || clocks[stream].isVideos) ? &*pause : nullptr;
}

std::optional<Stamp> HostTimeline::PlaceBefore(const PauseSpan& pause, uint32_t stream, const Reading& reading,
                                               int64_t duration) {
  if (reading.time >= pause.begin - Rounding) return std::nullopt; // it belongs into the pause
  const int64_t arrival = reading.now - behindClock, outputTime = reading.time + *offsets[true] - pause.pausedTime;
  const int64_t time = line.Place({stream, pause.section, outputTime, arrival, true, false});
  clocks[stream] = {reading.time, true, true};
  line.Note(stream, time, arrival, duration);
  return Stamp{.time = uint64_t(std::max<int64_t>(time, 0)),
               .hostTime = double(reading.time - pause.pausedTime) / TicksPerSecond,
               .section = pause.section};
}

// No call can fail for such times, since each of them may be right. Two mistakes are common: one time for all frames,
// and milliseconds.
void HostTimeline::CheckStep(int64_t step) {
  constexpr int Enough = 5;
  const bool isThousandfold = step > 900 * framePeriod && step < 1100 * framePeriod;
  wrongSteps = step <= 0 || isThousandfold ? wrongSteps + 1 : 0;
  if (wrongSteps == Enough)
    WriteLog("The times of the frames %s: they are to be in seconds, or 0.0 for now",
             isThousandfold ? "are a thousand times as far apart as at the frame rate" : "don't rise");
}

// The media clock measures a pause, but the host's clock may have stood still in it, or been set. Example: the last
// frame ended at 10.0 s, the pause took 5 s, and the host resumes with 10.0. With the pause subtracted that is 5.0, or
// 5 s before the end of the last frame, so the new section is moved up to that end. What the host feeds without a time
// knows nothing of that, and is joined anew.
void HostTimeline::BeginSection(const Reading& reading) {
  awaitsLeader = false;
  sectionStamp = reading.isHostClock ? reading.time : 0;
  if (++section == 1) {
    const int64_t distance = reading.now - reading.time;
    offsets[reading.isHostClock] = group && reading.isHostClock ? group->DistanceFor(distance) : distance;
    firstTime = sectionTime = ToOutputTime(reading);
    return;
  }
  const int64_t shift = reading.isHostClock ? line.Shift() : 0;
  const int64_t start = ToOutputTime(reading) + shift, gap = start - line.End();
  const bool hasOtherClock = gap < -SyncLine::LongestOverlap || start - (reading.now - behindClock) > SameClock;
  if (std::abs(gap) > *seamTolerance) pausedTime += gap;
  if (reading.isHostClock && hasOtherClock) offsets[false].reset();
  sectionTime = ToOutputTime(reading) + shift;
  if (pauses.empty() || pauses.back().end != NoEnd) return;
  PauseSpan& pause = pauses.back();
  pause.begin = std::min(pause.begin, reading.time); // nothing is cut out of a clock that stood still
  // Where the frames have got a later clock in the pause, the audio may have kept its own.
  const int64_t passed = reading.now - pause.pausedAt;
  pause.end = reading.time - pause.begin < passed + SameClock ? reading.time : pause.begin + passed;
  if (!reading.isHostClock) pauses.clear();
}

int64_t HostTimeline::ToOutputTime(const Reading& reading) {
  std::optional<int64_t>& offset = offsets[reading.isHostClock];
  if (!offset) offset = JoinSecondClock(reading);
  return reading.time + *offset - pausedTime;
}

// All input so far was on one of the two clocks, and this is the first reading of the other. Three cases:
// - The host counts from 0: its first frame, at 0.0, was taken for "now", and here comes 0.04. Within SoonAfterZero
//   of 0, and before a second frame has been stamped by the media clock, the host's 0 is the start of the timeline.
// - The host's times are readings of the media clock, such as a capture device's: video at 8123.40, audio "now" at
//   8123.45. Readings less than SameClock apart keep their distance.
// - The clocks are unrelated: video at 120.0, audio "now" at 8123.45. The new one joins at the latest leading input.
int64_t HostTimeline::JoinSecondClock(const Reading& reading) {
  constexpr int64_t SoonAfterZero = 5 * TicksPerSecond;
  const int64_t ofFirstClock = *offsets[!reading.isHostClock];
  const int64_t present = reading.now - behindClock + line.Lead() + pausedTime - reading.time;
  // Audio that is fed before its frames, faster than it plays, has begun there, too.
  const auto beganAtZero = [&](const std::optional<Reading>& first) {
    return first && first->time + reading.now - first->now < SoonAfterZero;
  };
  hostCountsFromZero = reading.isHostClock && leadingSamples <= 1 && std::ranges::any_of(firstStamps, beganAtZero);
  if (hostCountsFromZero) return firstTime + pausedTime;
  return std::abs(present - ofFirstClock) < SameClock ? ofFirstClock : present;
}

// A host that counts from 0 passes 0.0, which reads as "now", for the first input of each stream, and means that they
// begin together: first frame at 0.0, first audio block at 0.0 but fed 40 ms later. That holds only during the
// Beginning. The time that the library took to encode the first frame on the host's thread doesn't count.
bool HostTimeline::MayMeanZero(uint32_t stream, const Reading& reading) const {
  constexpr int64_t Beginning = 2 * TicksPerSecond;
  const bool mayCountFromZero = hostCountsFromZero || (leadingSamples <= 1 && !offsets[true]);
  return !reading.isHostClock && !line.Has(stream) && mayCountFromZero && section == 1 &&
         reading.now - std::max(firstTime, firstReturn) < Beginning;
}

} // namespace orva
