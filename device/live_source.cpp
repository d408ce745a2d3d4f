/*
 * Controls the card of a live source: opens and rebuilds it, passes it the formats of the signal,
 * and starts and stops its runs. The methods change the members first and then call Publish, which
 * copies them into the setup that Setup hands out. A stop goes through Halt, whose constructor
 * ends the run and waits for samples, whose Stop halts the card, and whose destructor allows runs
 * again.
 */
#include "device/live_source.h"

#include "core/log.h"
#include "device/attachments.h"
#include "device/clone_view.h"
#include "device/inputs.h"
#include "device/properties.h"

namespace orva::device {
namespace {

const char* Outcome(bool isDone) { return isDone ? "SUCCESS!!" : "FAIL!!"; }

} // namespace

CAVLive::CAVLive(const Consumers& consumers)
    : video(consumers, *this),
      audio(consumers),
      streams{StreamPath(consumers, 0), StreamPath(consumers, 1)},
      consumers(consumers) {}

uint32_t CAVLive::Create(const std::string& name, uint32_t index, const View& view, const SampleRoutes& routes) {
  const bool isOpen = card.Open(name, index, view, routes);
  if (isOpen) {
    settings = ApplyPresets(card);
    board.Preset(card.Parts().model);
    SelectVideoInput(card.Parts(), settings, settings.videoInput, false);
    ApplySoundSettings(card.Parts(), settings);
    Publish();
  }
  WriteLog("CAVLive::Create( %s, %d ) %s", name, index, Outcome(isOpen));
  if (!isOpen) WriteLog("CAVLive::Destroy()");
  return isOpen ? status::Success : status::NotUsable;
}

// The inputs are selected again only on a card that was rebuilt. The format is forgotten in both
// cases, which also publishes the card's new parts.
void CAVLive::Reset() {
  const bool isOpen = card.Rebuild(settings.audioInput);
  if (isOpen) {
    SelectVideoInput(card.Parts(), settings, settings.videoInput, false);
    SelectAudioInput(card, settings, settings.audioInput);
  }
  ForgetFormat();
  WriteLog("CAVLive::Reset( %s, %d ) %s", card.Name(), card.Index(), Outcome(isOpen));
}

// The card closes first, because ForgetFormat publishes card.Parts() and must copy what is left
// after the close.
void CAVLive::Destroy() {
  card.Close();
  ForgetFormat();
  video.CancelSnapshots();
}

void CAVLive::SetFormat(const SignalFormat& newFormat) {
  SetVideoFormat(newFormat.video);
  SetAudioFormat(newFormat.audio);
  // This follows both setters, since they fill in `captured` and `capturedSound`. Clones thus get
  // the sound format that the card delivers, which may differ from the signal's.
  consumers.clones.SetFormat({format.video, capturedSound}, captured.frames);
  Publish();
}

void CAVLive::ClearFormat() {
  SetVideoFormat({});
  SetAudioFormat({});
  Publish();
}

// A format is kept even when the card refuses it: the monitor would else take the same signal for a new one for ever.
// Consumers then go by what the card says that it delivers.
void CAVLive::SetVideoFormat(const VideoFormat& picture) {
  format.video = picture;
  captured = picture.size.IsSet() ? ApplyVideoFormat(card, settings, board, picture) : CaptureFormat{};
  WriteLog("CAVLive::SetVideoFormat( %d, %d, %d, %2.3f ) %s", picture.size.width, picture.size.height,
           picture.interlaced, picture.frameRate, Outcome(captured.isAccepted || !picture.size.IsSet()));
}

void CAVLive::SetAudioFormat(const PcmFormat& sound) {
  format.audio = capturedSound = sound;
  const EngineHandle component = card.Parts().audio;
  // An unset format or a negative component counts as taken, and the engine isn't called. Only a
  // refusal makes the next step overwrite `capturedSound` with the engine's own values.
  const bool isTaken = !sound.IsSet() || component < 0 ||
                       LUMSDK_SET_FORMAT(component, sound.channels, sound.bitsPerSample, sound.sampleRate);
  if (!isTaken)
    LUMSDK_GET_FORMAT(component, &capturedSound.channels, &capturedSound.bitsPerSample, &capturedSound.sampleRate);
  WriteLog("CAVLive::SetAudioFormat( %d, %d, %d ) %s", sound.channels, sound.bitsPerSample, sound.sampleRate,
           Outcome(isTaken));
}

void CAVLive::ForgetFormat() {
  format = {};
  captured = {};
  capturedSound = {};
  Publish();
}

void CAVLive::Run() {
  if (halts || run) return;
  WriteLog("CAVLive::Run()");
  // The run number is published before the card starts, so Setup already returns it when the first
  // samples arrive.
  BeginRun(++runs);
  card.Run();
  if (card.Parts().model.Is(ForgetsPropertyAtRun))
    LUMSDK_SET_CUSTOM_PROPERTY(card.Parts().video, property::KeptOverRuns, settings.savedProperty243);
}

void CAVLive::BeginRun(uint64_t number) {
  run = number;
  video.newest.Begin(run);
  audio.newest.Begin(run);
  Publish();
}

void CAVLive::Publish() {
  const PathSetup changed = {run,      card.Parts(),          settings, {format.video, capturedSound},
                             captured, card.AudioBlockBytes()};
  // The copy is built before the lock is taken, so readers wait only for the assignment.
  const std::lock_guard guard(setupLock);
  setup = changed;
}

PathSetup CAVLive::Setup() const {
  const std::lock_guard guard(setupLock);
  return setup;
}

CAVLive::Halt::Halt(CAVLive& live, Manner manner) : live(live), manner(manner) {
  WriteLog("CAVLive::Stop()");
  {
    const std::lock_guard guard(live.lock);
    // The count rises under the same lock that ends the run, so no Run can slip in between the two
    // steps.
    ++live.halts;
    live.BeginRun(0);
  }
  live.samples.WaitForOthers(Patience);
  // Sprites are cleared after the wait, as a frame still under way could draw them again.
  live.consumers.attachments.ClearSprites();
}

std::unique_lock<std::mutex> CAVLive::Halt::Stop() {
  std::unique_lock guard(live.lock);
  live.card.Stop();
  return guard;
}

CAVLive::Halt::~Halt() {
  // The host is told while `halts` still counts this object, so a Run made from such a callback
  // does nothing.
  if (manner == TellsHost) live.consumers.host.TellEndOfStreams();
  const std::lock_guard guard(live.lock);
  --live.halts;
}

} // namespace orva::device
