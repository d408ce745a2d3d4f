#include "core/record/staged_recording.h"

#include "core/api/failure.h"
#include "core/runtime/background.h"
#include "core/runtime/log.h"
#include "platform/time_until.h"

#include <algorithm>

namespace orva {
namespace {

constexpr std::chrono::seconds LongestCallback{10}; // for which a file is kept open

} // namespace

bool StagedRecording::OpenFiles(const FileTarget& target, const FileStreams& streams, MediaCallback media) {
  if (!media || target.group.writer) return files.Open(target, streams, std::move(media));
  return files.Open(target, streams, [this, media = std::move(media)](double time, uint8_t* data, uint32_t length) {
    if (const auto before = earlier.lock()) before->WaitUntilReached(Stage::HandedOff, WithoutLimit);
    const CallbackScope reporting(this);
    if (!haveBytesEnded) media(time, data, length);
  });
}

void StagedRecording::End() {
  const auto self = shared_from_this();
  ending.Begin([self] { self->Finish(); }, [self] { self->SaveFiles(); });
}

void StagedRecording::Finish() {
  const CallbackScope finishing(this);
  try {
    Drain();
    files.copies.PassWaitingAudio();
  } catch (const std::exception& error) { // The files must be closed all the same.
    WriteLog("StagedRecording::Drain() FAIL!! %s", error.what());
  }
  // The streams end before the host hears that the file is complete, but never before their last bytes.
  if (files.RouteOfMedia() != FileSink::MediaRoute::OwnFile) EndStreams();
  const FileSink::Closes closes = files.Close();
  Reach(Stage::Closed);
  for (const auto& close : closes)
    if (close->CallsBackMedia()) close->Wait(NoTimeLimit);
  if (const auto before = earlier.lock()) before->WaitUntilReached(Stage::HandedOff, WithoutLimit);
  EndStreams();
  Reach(Stage::HandedOff);
  for (const auto& close : closes) // not for a callback in which the process exits
    if (Quietly([&] { return close->WaitForStatus(NoTimeLimit, HostAccess::HasEnded); }) == status::Failed)
      hasFailed = true;
  Reach(Stage::Reported);
}

void StagedRecording::EndStreams() {
  std::call_once(endOfStreams, [this] {
    const CallbackScope announcing(this);
    haveBytesEnded = true;
    AnnounceEnd(files.RouteOfMedia());
  });
}

// A callback doesn't return. The files end with what they have, and nobody waits for the rest.
void StagedRecording::SaveFiles() {
  (void)files.Close();
  Reach(Stage::HandedOff);
}

bool StagedRecording::WaitUntilHandedOff(std::chrono::milliseconds limitForDisk, std::chrono::milliseconds limit) {
  const auto end = std::chrono::steady_clock::now() + limit;
  // A callback that holds up the end usually returns as soon as the caller does.
  if (!WaitFor(Stage::Closed, limit) && IsStuck())
    RunInBackground([self = shared_from_this()] {
      if (!self->WaitUntilReached(Stage::Closed, LongestCallback)) self->SaveFiles();
    });
  return WaitFor(Stage::HandedOff, std::min(limitForDisk, platform::TimeUntil(end)));
}

bool StagedRecording::WaitInBackground(std::chrono::milliseconds limitForDisk) {
  while (!WaitFor(Stage::Closed)) continue;
  return WaitUntilReached(Stage::HandedOff, limitForDisk);
}

void StagedRecording::GiveWay() {
  if (WaitUntilHandedOff(Patience) || !HasReached(Stage::Closed)) return;
  // The host may hold a lock that its callbacks need, so they are not called on this thread.
  RunInBackground([self = shared_from_this()] {
    self->EndStreams();
    self->Reach(Stage::HandedOff);
  });
  WaitFor(Stage::HandedOff, Patience);
}

void StagedRecording::Reach(Stage next) {
  const std::lock_guard guard(lock);
  stage = std::max(stage, next);
  changed.notify_all();
}

bool StagedRecording::HasReached(Stage wanted) const {
  const std::lock_guard guard(lock);
  return stage >= wanted;
}

bool StagedRecording::WaitUntilReached(Stage wanted, std::chrono::milliseconds limit) const {
  std::unique_lock guard(lock);
  return changed.wait_for(guard, limit, [&] { return stage >= wanted; });
}

bool StagedRecording::WaitFor(Stage wanted, std::chrono::milliseconds limit) {
  if (IsInside()) return true;
  const auto hasReached = [&](std::chrono::milliseconds step) {
    if (!CallbackScope::IsInsideAny()) ending.RunWithoutThreads();
    return WaitUntilReached(wanted, step);
  };
  return WaitUnlessHeldUp(
      hasReached, [this] { return IsStuck(); }, limit);
}

bool StagedRecording::Wait(uint32_t milliseconds) {
  return IsInside() ||
         WaitUntilReached(Stage::Reported,
                          milliseconds == NoTimeLimit ? WithoutLimit : std::chrono::milliseconds(milliseconds));
}

} // namespace orva
