/*
 * Runs the live source of a device, from opening the card to stopping it, and turns each change
 * into a fresh setup for the sample paths. A run is known by its number, which is 0 while nothing
 * runs, and each start or halt also brings a new time base. Formats come in through SetFormat, go
 * to the card, and reach the clones as the card delivers them. Halt objects are counted, and Run
 * has no effect until the last one is gone.
 */
#include "device/pipeline/live_source.h"

#include "core/runtime/log.h"
#include "device/hardware/inputs.h"
#include "device/hardware/properties.h"
#include "device/pipeline/attachments.h"
#include "device/pipeline/clone_view.h"
#include "engine/api/codec.h"
#include "engine/engine.h"
#include "platform/window.h"

namespace orva::device {
namespace {

const char* Outcome(bool isDone) { return isDone ? "SUCCESS!!" : "FAIL!!"; }

} // namespace

CAVLive::CAVLive(const Consumers& consumers)
    : video(consumers, *this),
      audio(consumers),
      streams{StreamPath(consumers, 0), StreamPath(consumers, 1)},
      consumers(consumers) {}

Status CAVLive::Create(const std::string& name, uint32_t index, const ViewWindow& view, const SampleRoutes& routes) {
  Status result =
      card.Open(name, index, view, routes)
          ? status::Success
          : Fail(status::NotUsable, "device %u named \"%s\" is absent, in use, or can't be opened", index, name);
  // The window is checked after opening because the model decides whether a window matters at all.
  // The card is closed again on failure, so a failed Create leaves none open.
  if (result == status::Success && view.handle && !card.Parts().model.Is(NoPreviewWindow) &&
      !platform::IsWindow(view.handle)) {
    card.Close();
    result = Fail(status::InvalidArgument, "%08X is no window", view.handle);
  }
  const bool isOpen = result == status::Success;
  if (isOpen) {
    // The presets come first, since the input and audio steps below read the settings that they
    // return.
    settings = ApplyPresets(card);
    board.Preset(card.Parts().model);
    (void)SelectVideoInput(card.Parts(), settings, settings.videoInput, false);
    ApplyAudioSettings(card.Parts(), settings);
    Publish();
  }
  WriteLog("CAVLive::Create( %s, %d ) %s", name, index, Outcome(isOpen));
  if (!isOpen) WriteLog("CAVLive::Destroy()");
  return result;
}

void CAVLive::Destroy() {
  card.Close();
  ForgetFormat();
  video.snapshots.Clear();
}

void CAVLive::SetFormat(const SignalFormat& newFormat) {
  SetVideoFormat(newFormat.video);
  SetAudioFormat(newFormat.audio);
  consumers.clones.SetFormat({format.video, capturedAudio}, captured.frames);
  Publish();
}

void CAVLive::ClearFormat() {
  // An unset size skips ApplyVideoFormat and leaves an empty CaptureFormat. The log still reports
  // success, as there was nothing for the card to refuse.
  SetVideoFormat({});
  SetAudioFormat({});
  Publish();
  video.snapshots.Clear();
}

// A format is kept even when the card refuses it, since otherwise the monitor would treat the same signal as new on
// every pass. Consumers then use the format that the card reports.
void CAVLive::SetVideoFormat(const VideoFormat& signal) {
  format.video = signal;
  captured = signal.size.IsSet() ? ApplyVideoFormat(card, settings, board, signal) : CaptureFormat{};
  WriteLog("CAVLive::SetVideoFormat( %d, %d, %d, %2.3f ) %s", signal.size.width, signal.size.height, signal.interlaced,
           signal.frameRate, Outcome(captured.isAccepted || !signal.size.IsSet()));
}

void CAVLive::SetAudioFormat(const PcmFormat& pcm) {
  // The requested format is assumed to hold, and is replaced by the engine's answer only after a
  // refusal.
  format.audio = capturedAudio = pcm;
  const EngineHandle component = card.Parts().audio;
  const bool isTaken =
      !pcm.IsSet() || component < 0 || LUMSDK_SET_FORMAT(component, pcm.channels, pcm.bitsPerSample, pcm.sampleRate);
  if (!isTaken)
    LUMSDK_GET_FORMAT(component, &capturedAudio.channels, &capturedAudio.bitsPerSample, &capturedAudio.sampleRate);
  WriteLog("CAVLive::SetAudioFormat( %d, %d, %d ) %s", pcm.channels, pcm.bitsPerSample, pcm.sampleRate,
           Outcome(isTaken));
}

void CAVLive::ForgetFormat() {
  format = {};
  captured = {};
  capturedAudio = {};
  Publish();
}

void CAVLive::Run() {
  if (halts || run) return;
  WriteLog("CAVLive::Run()");
  // `runs` only grows, so a number isn't used again: after run 3 a halt sets `run` to 0, and the
  // next start gets 4.
  BeginRun(++runs);
  card.Run();
  // On these models the saved value has to be written after the start, since starting the card
  // loses it.
  if (card.Parts().model.Is(ForgetsPropertyAtRun))
    LUMSDK_SET_CUSTOM_PROPERTY(card.Parts().video, property::KeptOverRuns, settings.savedProperty243);
}

void CAVLive::BeginRun(uint64_t number) {
  run = number;
  // The old time base isn't reset but replaced. A sample that still works with an earlier setup
  // keeps the one it began with.
  timeBase = std::make_shared<TimeBase>();
  video.newest.Begin(run);
  audio.newest.Begin(run);
  Publish();
}

void CAVLive::Publish() {
  const PathSetup changed = {
      run, timeBase, card.Parts(), settings, {format.video, capturedAudio}, captured, card.AudioBlockBytes()};
  const std::lock_guard guard(setupLock);
  setup = changed;
}

PathSetup CAVLive::Setup() const {
  // The caller gets a whole copy, so its values belong together even if Publish runs right
  // afterwards.
  const std::lock_guard guard(setupLock);
  return setup;
}

CAVLive::Halt::Halt(CAVLive& live, Manner manner) : live(live), manner(manner) {
  WriteLog("CAVLive::Stop()");
  {
    const std::lock_guard guard(live.lock);
    ++live.halts;
    live.BeginRun(0);
  }
  // The device lock has been released by now, so a sample whose callback needs it can finish.
  live.samples.WaitForOthers(Patience);
  live.consumers.attachments.ClearSprites();
}

std::unique_lock<std::mutex> CAVLive::Halt::Stop() {
  // The mutex isn't recursive, so the calling thread must not hold the device lock already.
  std::unique_lock guard(live.lock);
  live.card.Stop();
  return guard;
}

CAVLive::Halt::~Halt() {
  if (manner == NotifiesHost) live.consumers.host.ReportEndOfStreams();
  // The guard from Stop must be gone by now, or this would wait for its own thread. A guard
  // declared after the Halt in the same scope is destroyed first.
  const std::lock_guard guard(live.lock);
  --live.halts;
}

} // namespace orva::device
