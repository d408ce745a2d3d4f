#include "engine/file/play_clock.h"

#include "engine/ticks.h"

#include <algorithm>
#include <utility>

namespace orva::source {
namespace {

// A track may fall so far behind, in real time, before the clock waits for it.
constexpr int64_t LongestLag = TicksPerSecond / 10;

} // namespace

size_t PlayClock::AddTrack(bool showsStart) {
  tracks.push_back({.showsStart = showsStart});
  return tracks.size() - 1;
}

// ---- Controls

void PlayClock::Run(const std::optional<PlayRange>& newRange) {
  const std::lock_guard guard(lock);
  Advance();
  // The tracks have stopped at the end of the last range. Until they go on, that isn't the end of the file.
  for (Track& track : tracks)
    if (range && track.phase == Phase::Finished) track.phase = Phase::Preparing;
  range = newRange;
  if (range) BeginPass(range->start);
  loopsLeft = uint32_t(loops);
  state = State::Running;
  changed.notify_all();
}

void PlayClock::Pause() {
  const std::lock_guard guard(lock);
  if (state != State::Running) return;
  const int64_t position = Shown();
  time = std::min(time, position); // it is less while the clock waits for the sound
  state = State::Paused;
}

void PlayClock::Stop() {
  const std::lock_guard guard(lock);
  state = State::Stopped;
  BeginPass(0);
}

void PlayClock::Seek(int64_t target) {
  const std::lock_guard guard(lock);
  // A host that seeks or steps after the end doesn't want the file to play again.
  if (state == State::Stopped || HasEnded()) state = State::Paused;
  if (IsSeeking()) {
    nextSeek = target;
    changed.notify_all();
    return;
  }
  BeginSeek(target);
}

void PlayClock::SetRate(double newRate) {
  const std::lock_guard guard(lock);
  const int64_t position = Shown();
  const bool waitsForSound = time < position;
  rate = newRate;
  anchorTime = time = position - (waitsForSound ? SoundDelay() : 0);
  anchor = Clock::now();
  changed.notify_all();
}

void PlayClock::SetLoops(int32_t count) {
  const std::lock_guard guard(lock);
  loops = count;
  loopsLeft = uint32_t(count);
  changed.notify_all();
}

void PlayClock::Close() {
  const std::lock_guard guard(lock);
  isClosed = true;
  BeginPass(0);
}

bool PlayClock::IsRunning() {
  const std::lock_guard guard(lock);
  return state == State::Running && !HasEnded();
}

double PlayClock::Rate() {
  const std::lock_guard guard(lock);
  return rate;
}

bool PlayClock::IsStillSeeking(std::chrono::milliseconds patience) {
  std::unique_lock guard(lock);
  return !changed.wait_for(guard, patience, [&] {
    return isClosed || (!nextSeek && !IsSeeking() && !std::ranges::count(tracks, true, &Track::isShowingStart));
  });
}

int64_t PlayClock::Position(int64_t duration) {
  const std::lock_guard guard(lock);
  if (nextSeek) return *nextSeek;
  const int64_t position = Shown();
  if (!IsAtEnd() || (state == State::Running && loopsLeft && hasPlayed)) return position;
  return std::max(passStart, std::min(duration, RangeStop()));
}

// ---- The clock itself; the lock is held

int64_t PlayClock::InFile(int64_t soundDelay) const {
  return int64_t(double(soundDelay) * std::min(rate, FastestHeard));
}

// Returns that of the slowest device, in the time of the file.
int64_t PlayClock::SoundDelay() const {
  int64_t longest = 0;
  for (const Track& track : tracks) longest = std::max(longest, track.soundDelay);
  return InFile(longest);
}

// A device may tell its delay only once it plays, and the host may change to another one.
void PlayClock::NoteSoundDelay(size_t track, int64_t delay) {
  if (delay == tracks[track].soundDelay) return;
  Advance();
  const int64_t before = SoundDelay();
  tracks[track].soundDelay = delay;
  time -= SoundDelay() - before;
  anchorTime -= SoundDelay() - before;
  changed.notify_all();
}

void PlayClock::BeginPass(int64_t start) {
  ++passNumber;
  passStart = shown = start;
  time = start - SoundDelay();
  hasPlayed = isPassOfSeek = false;
  nextSeek.reset();
  for (Track& track : tracks)
    track = {.time = start,
             .showsStart = track.showsStart,
             .hasShownStart = !track.showsStart,
             .soundDelay = track.soundDelay};
  changed.notify_all();
}

void PlayClock::BeginSeek(int64_t target) {
  BeginPass(target);
  isPassOfSeek = true;
}

bool PlayClock::IsSeeking() const { return isPassOfSeek && !std::ranges::all_of(tracks, &Track::hasShownStart); }

bool PlayClock::IsDueAtOnce(const Item& item) const {
  return item.isAtStart || (item.isFirst && state != State::Running);
}

void PlayClock::NoteStartOf(size_t track) {
  tracks[track].hasShownStart = true;
  if (nextSeek && !IsSeeking()) BeginSeek(*nextSeek);
}

// The track is back from the callbacks of its last item. `isBehindStart`: the next isn't for the start of the pass.
void PlayClock::NoteReturnOf(size_t track, uint64_t pass, bool isBehindStart) {
  if (IsOver(pass)) return;
  if (std::exchange(tracks[track].isShowingStart, false)) changed.notify_all();
  if (isBehindStart) NoteStartOf(track);
}

// Returns where the clock must stop for now: a little past the slowest track that plays, or else where the last one has
// ended.
int64_t PlayClock::Limit(int64_t lag) const {
  int64_t slowest = INT64_MAX, latest = passStart;
  for (const Track& track : tracks) {
    if (track.phase == Phase::Preparing) return std::min(time, passStart);
    if (track.phase == Phase::Playing) slowest = std::min(slowest, track.time + lag);
    latest = std::max(latest, track.time);
  }
  return std::min(slowest == INT64_MAX ? latest : slowest, RangeStop());
}

void PlayClock::Advance() {
  const Clock::time_point now = Clock::now();
  const int64_t limit =
      state == State::Running ? std::max(time, Limit(int64_t(LongestLag * std::max(rate, 1.0)))) : time;
  const double unheld = double(anchorTime) + FractionalTicks(now - anchor).count() * rate;
  if (limit > time && unheld < double(limit)) {
    time = std::max(time, int64_t(unheld));
  } else {
    anchorTime = time = limit;
    anchor = now;
  }
}

// Stepping on from a pause goes by the frame that is visible. The next one may be due already, and audio a little late.
int64_t PlayClock::Delivered() const {
  int64_t pictures = INT64_MAX;
  for (const Track& track : tracks)
    if (track.showsStart && track.phase == Phase::Playing)
      pictures =
          std::min(pictures, track.time - (track.isDelivered ? 0 : std::min(TicksPerMillisecond, 2 * track.rounding)));
  return pictures == INT64_MAX ? Limit(0) : pictures;
}

// Returns the time of the clock, but no more than what has been delivered.
int64_t PlayClock::Shown() {
  Advance();
  return shown = std::max(shown, std::min(time, Delivered()));
}

bool PlayClock::IsAtEnd() const {
  return std::ranges::all_of(tracks, [](const Track& track) { return track.phase == Phase::Finished; }) &&
         time >= Limit(0);
}

// The state is still Running then, because a new count of loops makes the file play again.
bool PlayClock::HasEnded() {
  Advance();
  return !loopsLeft && IsAtEnd();
}

void PlayClock::Report(size_t track, Phase phase, int64_t itemTime) {
  Advance(); // under the old limit: time that has passed while the clock was held doesn't count
  Track& own = tracks[track];
  if (own.phase == phase && own.time == itemTime) return;
  own.phase = phase;
  own.time = itemTime;
  own.isDelivered = false;
  if (std::exchange(isHeld, false) || phase == Phase::Finished) changed.notify_all();
}

// Returns early whenever something changes.
void PlayClock::WaitFor(std::unique_lock<std::mutex>& guard, int64_t dueTime) {
  constexpr double LongestSleep = 60.0 * TicksPerSecond;
  const bool isStandingStill = state != State::Running || time >= Limit(int64_t(LongestLag * std::max(rate, 1.0)));
  if (isStandingStill) {
    isHeld = true;
    return changed.wait(guard);
  }
  const FractionalTicks span(std::min(double(dueTime - time) / rate, LongestSleep));
  changed.wait_for(guard, std::chrono::ceil<Clock::duration>(span));
}

// The first track that sees the end of all makes the file loop or pause.
void PlayClock::WaitForEnd(std::unique_lock<std::mutex>& guard) {
  const bool areAllFinished =
      std::ranges::all_of(tracks, [](const Track& track) { return track.phase == Phase::Finished; });
  if (state != State::Running || !areAllFinished) return changed.wait(guard);
  if (!IsAtEnd()) return WaitFor(guard, Limit(0));
  if (loopsLeft && hasPlayed) {
    if (loops != LoopEndlessly) --loopsLeft;
    return BeginPass(range ? range->start : 0);
  }
  if (range) state = State::Paused;
  changed.wait(guard);
}

// ---- Tracks

std::optional<PlayClock::Pass> PlayClock::WaitForPassAfter(uint64_t number) {
  std::unique_lock guard(lock);
  changed.wait(guard, [&] { return isClosed || (state != State::Stopped && IsOver(number)); });
  return isClosed ? std::nullopt : std::optional(Pass{passNumber, passStart});
}

bool PlayClock::WaitUntilRunning(uint64_t pass) {
  std::unique_lock guard(lock);
  changed.wait(guard, [&] { return IsOver(pass) || state == State::Running; });
  return !IsOver(pass);
}

std::optional<int64_t> PlayClock::WaitUntilDue(size_t track, uint64_t pass, const Item& item) {
  std::unique_lock guard(lock);
  NoteReturnOf(track, pass, /*isBehindStart=*/!IsDueAtOnce(item));
  NoteSoundDelay(track, item.soundDelay);
  while (!IsOver(pass)) {
    const int64_t itemTime = std::max(item.time, passStart);
    // A seek also shows its frame behind the range.
    if (range && itemTime + item.rounding >= range->stop && !IsDueAtOnce(item)) {
      Report(track, Phase::Finished, range->stop);
      NoteStartOf(track);
      if (!IsOver(pass)) WaitForEnd(guard);
      continue;
    }
    Report(track, Phase::Playing, itemTime);
    tracks[track].rounding = item.rounding;
    const int64_t dueTime = itemTime - int64_t(double(item.lead) * rate) - InFile(item.soundDelay);
    const bool areAllReady = std::ranges::count(tracks, Phase::Preparing, &Track::phase) == 0;
    if (IsDueAtOnce(item) || (state == State::Running && areAllReady && time >= dueTime)) {
      hasPlayed = tracks[track].isDelivered = true;
      tracks[track].isShowingStart = IsDueAtOnce(item);
      const int64_t stop = RangeStop();
      NoteStartOf(track);
      return stop;
    }
    WaitFor(guard, dueTime);
  }
  return std::nullopt;
}

bool PlayClock::WaitAtLiveEdge(size_t track, uint64_t pass) {
  constexpr auto PollPause = std::chrono::milliseconds(10);
  std::unique_lock guard(lock);
  NoteReturnOf(track, pass, /*isBehindStart=*/false);
  if (IsOver(pass)) return false;
  // The frame that was sought comes with the next ones, but they may never come.
  if (nextSeek && !tracks[track].hasShownStart) {
    BeginSeek(*nextSeek);
    return false;
  }
  Report(track, Phase::AtLiveEdge, tracks[track].time);
  changed.wait_for(guard, state == State::Running ? PollPause : 20 * PollPause);
  return !IsOver(pass);
}

void PlayClock::WaitAtEnd(size_t track, uint64_t pass, int64_t end) {
  std::unique_lock guard(lock);
  NoteReturnOf(track, pass, /*isBehindStart=*/true);
  while (!IsOver(pass)) {
    Report(track, Phase::Finished, end);
    WaitForEnd(guard);
  }
}

} // namespace orva::source
