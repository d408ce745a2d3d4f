/*
 * Carries a capture device from its creation to its close, and serves the host's requests for
 * snapshots, clones and recordings. The engine's samples enter through free functions, which find
 * the device by its handle and pass the data to the video, audio or encoder path of `live`. Run
 * and Stop leave the work to the monitor, while Destroy and Abandon both lead to Close, which
 * takes the parts down in a fixed order. A recording is set up under the device lock and begun
 * after its release.
 */
#include "device/device.h"

#include "core/api/limits.h"
#include "core/api/status.h"
#include "core/runtime/background.h"
#include "core/runtime/configuration.h"
#include "core/runtime/log.h"
#include "core/runtime/services.h"
#include "device/hardware/properties.h"
#include "include/orva/media.h"
#include "platform/time_until.h"

namespace orva::device {
namespace {

using namespace std::chrono_literals;

// The engine refers to a device by its handle, as the host does, so a sample that arrives after the destroy is dropped.
template <class Process>
int Route(void* handle, Process process) noexcept try {
  // The result is 1 only when the device is found and OnSample reports success, and else 0.
  const auto device = FindDevice(handle);
  return device && device->live.OnSample([&](const PathSetup& setup) { return process(device->live, setup); });
} catch (const std::exception& error) {
  // An exception must not leave this function: it is noexcept, so the process would end. It
  // becomes a log line and the result 0.
  WriteLog("CAVLive::OnSample() FAIL!! %s", error.what());
  return 0;
}

int OnVideoSample(double time, uint8_t* data, uint32_t length, uint32_t, void* handle) {
  return Route(handle, [&](CAVLive& live, const auto& setup) {
    return live.video.Process(setup, {time, data, length});
  });
}

// The engine's callback has no argument that tells the two audio sources apart, so each has its
// own instance. The encoder streams below do the same with their index.
template <bool IsFromSoundCard>
int OnAudioSample(double time, uint8_t* data, uint32_t length, uint32_t, void* handle) {
  return Route(handle, [&](CAVLive& live, const auto& setup) {
    return live.audio.Process(setup, {time, data, length}, IsFromSoundCard);
  });
}

template <uint32_t Stream>
int OnEncoderSample(double time, uint8_t* data, uint32_t length, uint32_t flags, void* handle) {
  return Route(handle, [&](CAVLive& live, const auto& setup) {
    return live.streams[Stream].Process(setup, {time, data, length, flags});
  });
}

// The wait ends when there are enough samples, or when none can come. The result is the number of polls, which is
// logged.
int WaitForSamples(const CAVLive& live, const NewestSample& newest, EngineHandle component) {
  constexpr uint32_t Enough = 11;
  constexpr int MostPolls = 257;
  int polls = 0;
  // A missing component or a stopped source ends this with the polls made so far, which may be 0.
  // A source that runs but delivers too little is given up after 257 sleeps of at least 1 ms each.
  for (; polls < MostPolls && component >= 0 && live.IsRunning() && newest.Count() < Enough; ++polls)
    std::this_thread::sleep_for(1ms);
  return polls;
}

} // namespace

// Members are built in the order of their declaration, not of this list. So host, attachments,
// records and clones must stay ahead of live, which is given them, and live ahead of monitor and
// diagnostics.
CAVManager::CAVManager()
    : host(std::make_shared<HostCallbacks>(Handle())),
      attachments(std::make_shared<Attachments>(host->calls)),
      records(host),
      live({*host, *attachments, records, clones}),
      monitor(live, records, *host),
      diagnostics(live.video.newest) {}

Status CAVManager::Create(const std::string& name, uint32_t index, const ViewWindow& view) {
  const SampleRoutes routes = {
      OnVideoSample, OnAudioSample<false>, OnAudioSample<true>, {OnEncoderSample<0>, OnEncoderSample<1>}, Handle()};
  {
    const std::lock_guard guard(live.lock);
    if (const Status result = live.Create(name, index, view, routes)) return result;
  }
  const Hardware parts = Parts();
  records.Preset(parts.model);
  if (!parts.model.Is(NoPreviewWindow)) {
    display.Attach({.display = parts.Display()});
    if (view.handle) FollowLoginSession();
  }
  // The monitor starts only after the recordings have their presets and the display is attached.
  // shared_from_this needs a device that a shared_ptr already owns, so Create can't be called from
  // the constructor.
  monitor.Start(shared_from_this());
  AcquireLibraryServices();
  // A driver may need time to settle, and these two values say so.
  if (configuration.waitsAfterCreate && !configuration.prefersNewRenderer) std::this_thread::sleep_for(1s);
  return status::Success;
}

void CAVManager::Destroy() {
  // The lambda holds a reference, so the device lives until Close has run, whichever thread runs
  // it.
  host->Destroy([self = shared_from_this()] { self->Close(); }, live.IsOnSampleThread());
}

// The exit may come from one of the device's own threads, for which Close would wait. So this runs in the background,
// and finishes the recordings first.
void CAVManager::Abandon() {
  RunInBackground([self = shared_from_this()] {
    self->records.StopAllRecords(false);
    self->Close();
  });
}

// The order matters. The session watch and the monitor end first, so that neither sets the source
// going again while it is taken down. The recordings stop and the source is destroyed under one
// Halt, whose block ends before the waits that follow. Snapshots are waited for before the host's
// calls are closed, so that they can still be reported. The library services go last, after the
// files and callbacks.
void CAVManager::Close() {
  loginSession.reset();
  monitor.End();
  {
    CAVLive::Halt halt(live, CAVLive::Halt::Quietly);
    records.StopAllRecords(false, WithoutLimit);
    const auto stopped = halt.Stop();
    live.Destroy();
  }
  clones.Clear();
  live.video.snapshots.WaitForServed();
  host->calls.Close();
  records.WaitForFiles();
  host->WaitForCallbacks();
  ReleaseLibraryServices();
}

void CAVManager::Stop() {
  // A sample thread doesn't wait here, as it would hold up the very samples that are counted.
  if (Parts().model.Is(StopsAfterSamples) && !live.IsOnSampleThread()) WaitForFirstSamples();
  monitor.RequestStop();
}

// Some cards must not be stopped just after they have been run.
void CAVManager::WaitForFirstSamples() {
  const NewestSample &video = live.video.newest, &audio = live.audio.newest;
  WriteLog("CAVManager::Stop( %d.%d.%d.%d -> )", video.Count(), audio.Count(), 0, 0);
  // The waits run one after the other, each with its own limit, so together they may take 514
  // polls.
  const int videoPolls = WaitForSamples(live, video, Parts().video);
  const int audioPolls = WaitForSamples(live, audio, Parts().audio);
  WriteLog("CAVManager::Stop( %d.%d.%d.%d <- )", video.Count(), audio.Count(), videoPolls, audioPolls);
}

Status CAVManager::CreateClone(const ViewWindow& view, std::shared_ptr<CAVManagerClone>* clone) {
  const PathSetup source = live.Setup();
  const uint32_t colorSpace = AcceptedColorSpace(source.parts.model, source.settings.captureColorSpace);
  *clone = std::make_shared<CAVManagerClone>(weak_from_this());
  if (const Status result = (*clone)->Create(DeliveredColorSpace(colorSpace), view)) return result;
  const std::lock_guard guard(live.lock); // No new format may come between the two calls below.
  // The setup is read again, because the format may have changed since `source` was copied. The
  // clone gets its format before it joins the list.
  if (const PathSetup now = live.Setup(); now.format.IsSet()) (*clone)->SetFormat(now.format, now.captured.frames);
  clones.AddClone(*clone);
  return status::Success;
}

Status CAVManager::Snapshot(const SnapshotJob& request) {
  SnapshotJob job = request;
  // The run is noted before the checks. If the source ends its run in between, the job still names
  // the old one, and the queue refuses it instead of serving it with a later run's frame.
  job.run = live.video.snapshots.Run();
  if (!live.IsRunning()) return Fail(status::NoFormat, "the device is not running");
  if (Parts().video < 0) return FailWithout("video");
  job.examination = records.Examination();
  return live.video.RequestSnapshot(job);
}

Status CAVManager::StartRecord(uint32_t channel, const FileTarget& request,
                               std::shared_ptr<ChannelRecording>* started) {
  constexpr uint32_t NoStreamAtAll = ORVA_RECORD_VIDEO_ONLY | ORVA_RECORD_AUDIO_ONLY;
  if (!IsBelow("channel", channel, RecordChannelCount)) return status::InvalidArgument;
  if ((request.file.flags & NoStreamAtAll) == NoStreamAtAll)
    return Fail(status::InvalidArgument, "flags %08X ask for both video only and audio only", request.file.flags);
  if (!live.IsRunning())
    return Fail(status::NoFormat, "the device delivers nothing yet: call ORVA_RUN, and wait for its first frame");
  const auto changesDisc = [&](const auto& running) {
    return running && running->Files().CanChangeDiscTo(request.file.name);
  };
  // A running recording is ended here, before the device lock is taken, unless its files can
  // change over to the new name. Then it is left running for StartRecord to find.
  if (!changesDisc(records.Current(channel))) records.EndRunning(channel);

  std::shared_ptr<ChannelRecording> recording;
  std::unique_lock guard(live.lock);
  // Ending the old recording took place without the lock, so the source may have stopped since the
  // first check.
  if (!live.IsRunning()) return Fail(status::NoFormat, "the device has been stopped meanwhile");
  // The plan and its use share one lock, so the settings can't change between them. Channels share
  // the encoder streams by remainder: with two streams, channels 0 and 2 take stream 0, and
  // channels 1 and 3 take stream 1.
  const auto plan = PlanRecord(live.Setup(), channel, records.Settings(channel),
                               live.board.Settings(channel % StreamCount), request.file.flags);
  if (!plan) return status::InvalidArgument;
  if (const Status failure = records.StartRecord(channel, *plan, request, &recording)) return BlameLimits(failure);
  // The lock goes before Begin, because it must not be held while the host is called or a sample
  // is waited for.
  guard.unlock();
  if (const Status failure = records.Begin(channel, recording, request)) return BlameLimits(failure);
  if (started) *started = recording;
  return status::Success;
}

Status CAVManager::StartFailsafeRecord(uint32_t channel, uint32_t sourceChannel, const FileTarget& request) {
  if (!IsBelow("channel", channel, RecordChannelCount) || !IsBelow("sourceChannel", sourceChannel, RecordChannelCount))
    return status::InvalidArgument;
  if (channel == sourceChannel) return Fail(status::InvalidArgument, "channel %u can't follow itself", channel);
  if (request.file.name.empty()) return Fail(status::InvalidArgument, "there is no file name");
  std::shared_ptr<ChannelRecording> recording;
  std::unique_lock guard(live.lock);
  if (!live.IsRunning()) return Fail(status::NoFormat, "the device is not running");
  // No plan is made here: the source channel is passed in its place.
  if (const Status failure = records.StartFailsafeRecord(channel, sourceChannel, request, &recording)) return failure;
  guard.unlock();
  return records.Begin(channel, recording, request);
}

Status CAVManager::StopRecord(uint32_t channel, bool noWait, uint32_t milliseconds) {
  if (!IsBelow("channel", channel, RecordChannelCount)) return status::InvalidArgument;
  // A frame that the host has seen belongs in its file. The wait is short, because the frame's callback may need a lock
  // that the caller holds.
  if (records.Current(channel) && !live.IsOnSampleThread()) live.WaitForSamplesUnderWay(250ms);
  // Only a time above 0 without `noWait` makes the caller wait for the file's status. In the other
  // cases the recording is still stopped, with WithoutLimit as the limit, and the result is
  // Success.
  const bool waits = !noWait && milliseconds;
  const std::chrono::milliseconds limit = waits ? std::chrono::milliseconds(milliseconds) : WithoutLimit;
  const auto end = std::chrono::steady_clock::now() + limit; // for all that follows
  const auto latest = records.StopRecord(channel, limit, limit);
  if (!latest || !waits) return status::Success;
  // Both steps share one deadline: if 3000 ms are given and StopRecord uses 1200, about 1800 are
  // left for the status.
  const auto left = std::min<int64_t>(platform::TimeUntil(end).count(), milliseconds);
  return latest->WaitForStatus(uint32_t(left), [this] { return host->IsStuck(); });
}

} // namespace orva::device
