#include "files/jux/global_playback.h"

#include "core/runtime/services.h"
#include "engine/engine.h"
#include "engine/ticks.h"
#include "platform/thread.h"

#include <thread>

namespace orva {
namespace {

std::optional<int64_t> PositionOf(EngineHandle source) {
  int64_t position = 0;
  return LUMSDK_FILE_GET_MEDIA_POSITION(source, &position, PositionUnit::Ticks) ? std::optional(position)
                                                                                : std::nullopt;
}

const LoadStep unloadStep(0, nullptr, [] { GlobalPlayback::Instance().Stop(); });

} // namespace

int64_t GlobalPlayback::Follower::End() const {
  int64_t duration = 0;
  LUMSDK_FILE_GET_MEDIA_LENGTH(source, &duration, MediaLength::Duration);
  return std::min(part.stop, fileStart + duration);
}

GlobalPlayback& GlobalPlayback::Instance() {
  // The object is never freed, because its thread may outlive static destruction.
  static GlobalPlayback& playback = *new GlobalPlayback;
  return playback;
}

void GlobalPlayback::Add(const Follower& follower) {
  (void)follower.End(); // The first time this may read the whole file, and nobody else should wait for that.
  const std::lock_guard guard(lock);
  if (isRunning) StartThread();
  members.push_back({follower});
  UpdatePlayers();
}

bool GlobalPlayback::Play() {
  const std::lock_guard guard(lock);
  UpdatePlayers();
  std::optional<int64_t> position = Now();
  if (!position && members.empty()) return false;
  if (!position)
    position = std::ranges::min(members, {}, [](const Member& each) { return each.part.start; }).part.start;
  if (!members.empty()) StartThread();
  Anchor(position);
  isRunning = true;
  UpdatePlayers();
  return true;
}

void GlobalPlayback::Pause() {
  const std::lock_guard guard(lock);
  Anchor(Now());
  isRunning = false;
  UpdatePlayers();
}

void GlobalPlayback::Stop() {
  const std::lock_guard guard(lock);
  Anchor(std::nullopt);
  isRunning = false;
  for (Member& member : members) {
    LUMSDK_STOP(member.source);
    member.isInPlace = member.isRunning = false;
  }
  changed.notify_all();
}

bool GlobalPlayback::SetRate(double newRate) {
  if (!(newRate >= SlowestPlayback && newRate <= FastestPlayback)) return false;
  const std::lock_guard guard(lock);
  Anchor(Now());
  rate = newRate;
  for (const Member& member : members) LUMSDK_FILE_SET_MEDIA_PLAYBACK_RATE(member.source, rate);
  changed.notify_all();
  return true;
}

void GlobalPlayback::SetPosition(int64_t position) {
  const std::lock_guard guard(lock);
  Anchor(position);
  for (Member& member : members) member.isInPlace = false;
  UpdatePlayers();
}

int64_t GlobalPlayback::Position() {
  const std::lock_guard guard(lock);
  return Now().value_or(0);
}

// ---- The caller of these functions holds the lock

std::optional<int64_t> GlobalPlayback::Now() const {
  if (!anchorTime || !isRunning) return anchorTime;
  return *anchorTime + int64_t(FractionalTicks(Clock::now() - anchor).count() * rate);
}

void GlobalPlayback::Anchor(std::optional<int64_t> position) {
  anchorTime = position;
  anchor = Clock::now();
}

void GlobalPlayback::StartThread() {
  if (hasThread) return;
  std::thread(&GlobalPlayback::RunThread, this).detach();
  hasThread = true;
}

void GlobalPlayback::UpdatePlayers() {
  std::erase_if(members, [](const Member& member) { return !PositionOf(member.source); });
  if (const std::optional<int64_t> now = Now())
    for (Member& member : members) UpdatePlayer(member, *now);
  changed.notify_all();
}

// The engine skips no frame, so a player that can't keep up falls behind. When it is more than a second of real time
// behind, it jumps. What is being recorded is written some time later: a clock that shows the present is ahead of it,
// and the player then shows the latest.
void GlobalPlayback::UpdatePlayer(Member& member, int64_t now) const {
  const int64_t end = member.End(), position = member.fileStart + PositionOf(member.source).value_or(0);
  const bool isWithin = now >= member.part.start && now < end;
  const bool isAtLiveEdge =
      now >= std::max(end, member.part.start) && now < member.part.stop && IsGrowing(member.growingFile);
  const int64_t due = std::min(now, end);
  const double step = isAtLiveEdge ? 2 : 1; // since what is being written comes by the second
  const bool isClose = double(std::abs(due - position)) <= step * TicksPerSecond * std::max(rate, 1.0);
  const bool mustMove = (isWithin || isAtLiveEdge) && !(member.isInPlace && isClose);
  if (mustMove) {
    LUMSDK_FILE_SET_MEDIA_POSITION(member.source, due - member.fileStart, PositionUnit::Ticks);
    member.isInPlace = true;
  }
  const bool isCatchingUp = now >= end && member.isInPlace && position < end;
  const bool shouldRun = isRunning && (isWithin || isAtLiveEdge || isCatchingUp);
  if (shouldRun == member.isRunning && !mustMove) return; // At its end, a source pauses when it is moved.
  member.isRunning = shouldRun;
  LUMSDK_FILE_SET_MEDIA_PLAYBACK_RATE(member.source, rate);
  if (shouldRun)
    LUMSDK_RUN(member.source);
  else
    LUMSDK_PAUSE(member.source);
}

// The result is the time until a player has to start or to pause.
GlobalPlayback::Clock::duration GlobalPlayback::TimeToNextCheck() const {
  constexpr double Shortest = TicksPerSecond / 200, Longest = TicksPerSecond / 4;
  const int64_t now = *Now();
  double wait = Longest;
  for (const Member& member : members) {
    if (member.isRunning) wait = std::min(wait, std::max((double(member.part.stop) - double(now)) / rate, Shortest));
    if (now < member.part.start) wait = std::min(wait, double(member.part.start - now) / rate);
  }
  return std::chrono::ceil<Clock::duration>(FractionalTicks(wait));
}

void GlobalPlayback::RunThread() {
  platform::NameThread("orva-jux");
  std::unique_lock guard(lock);
  while (isRunning && !members.empty()) {
    changed.wait_for(guard, TimeToNextCheck());
    UpdatePlayers();
  }
  hasThread = false;
}

} // namespace orva
