/*
 * Keeps the device in step with its input. A monitor thread goes round in passes: it detects the
 * format, compares it with the one in force, then changes, runs or stops the source and notifies
 * the host. Requests set flags and wake that thread, while a second thread polls for inputs that
 * gain a signal and switches to them. The state is shared under `live.lock`, which is let go for
 * detection, for stopping and for callbacks, so a finding is tested with IsStale before the device
 * is changed or run by it.
 */
#include "device/signal/signal_monitor.h"

#include "core/runtime/configuration.h"
#include "core/runtime/log.h"
#include "device/hardware/inputs.h"
#include "device/hardware/properties.h"
#include "device/record/record_channels.h"
#include "include/orva/device.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace orva::device {
namespace {

using namespace std::chrono_literals;
using std::chrono::milliseconds;

constexpr milliseconds AtOnce = 0ms, Soon = 100ms, MachineSourceWait = 1s;

// The lower limit prevents a busy loop.
milliseconds Configured(int32_t value) { return std::max(milliseconds(value), 10ms); }

// An Unlocked releases the lock while it exists, and takes it again at its end.
class Unlocked {
 public:
  // The guard must hold the lock. Locals declared after an Unlocked are destroyed before it, so a
  // Guard taken in between has let go by the time the lock is taken again.
  explicit Unlocked(std::unique_lock<std::mutex>& guard) : guard(guard) { guard.unlock(); }
  ~Unlocked() { guard.lock(); }

 private:
  std::unique_lock<std::mutex>& guard;
};

} // namespace

// ---- Threads

void SignalMonitor::Start(const std::shared_ptr<void>& device) {
  const auto start = [&](const char* name, void (SignalMonitor::*work)()) {
    // The thread holds its own share of `device`, since End may leave it behind while a callback
    // of the host is stuck.
    return platform::LeavableThread(name, [this, device, name, work] {
      try {
        (this->*work)();
      } catch (const std::exception& error) {
        WriteLog("%s FAIL!! %s", name, error.what());
      }
    });
  };
  const std::lock_guard guard(live.lock);
  monitorThread = start("orva-monitor", &SignalMonitor::SignalMonitorThread);
  if (!live.card.Parts().model.Is(SwitchesInputs)) return;
  // Inputs that have a signal already are noted first, so that only a later arrival makes the
  // thread switch.
  inputSwitchBits = ReadSignalBits();
  switchThread = start("orva-inputs", &SignalMonitor::InputSwitchThread);
}

// There is no limit of its own here. A pass may be stopping the source and its recordings, which takes time and needs
// what the caller closes next. So a thread is only left behind when a callback of the host is stuck.
void SignalMonitor::End() {
  Guard guard(live.lock);
  isEnding = true;
  changed.notify_all();
  // The threads need this lock to see `isEnding` and leave, so it must be free before they are
  // joined.
  guard.unlock();
  for (const platform::LeavableThread* thread : {&monitorThread, &switchThread})
    (void)WaitUnlessHeldUp([&](milliseconds step) { return thread->Join(step); }, [this] { return host.IsStuck(); });
}

void SignalMonitor::Wake() {
  const std::lock_guard guard(live.lock);
  // The flag keeps a wake that comes during a pass: the monitor tests it before it sleeps.
  isWoken = true;
  changed.notify_all();
}

// ---- Requests

void SignalMonitor::RequestRun(bool follows) {
  {
    const std::lock_guard guard(live.lock);
    const EngineHandle video = live.card.Parts().video;
    LUMSDK_SET_CUSTOM_PROPERTY(video, property::FollowInput, 0);
    if (follows && !live.settings.forcedVideo.size.IsSet()) LUMSDK_SET_CUSTOM_PROPERTY(video, property::FollowInput, 1);
    followsSignal = follows;
    wantsRun = true;
    skipsOneScan = false;
  }
  Wake();
}

void SignalMonitor::RequestStop() {
  {
    const std::lock_guard guard(live.lock);
    // The source may still run when this returns; the next pass sees `isRunning` without
    // `wantsRun` and stops it.
    wantsRun = skipsOneScan = false;
  }
  Wake();
}

void SignalMonitor::ForgetSignal() {
  // A pass that is under way still holds the old count and so can be told to be out of date. No
  // lock is taken here, so the caller must hold it.
  ++changes;
  signal = Signal::Unknown;
  mustReportNoSignal = true;
}

void SignalMonitor::SetScanning(bool on) {
  isScanning = on;
  if (on) ForgetSignal();
}

bool SignalMonitor::SetSuspended(bool on) {
  // `wantsRun` stays as it is, so the source can run again after the suspension. Nothing is halted
  // or woken here.
  if (std::exchange(isSuspended, on) == on) return false;
  ForgetSignal();
  isRunning = skipsOneScan = false;
  return true;
}

// ---- Passes

void SignalMonitor::SignalMonitorThread() {
  Guard guard(live.lock);
  while (!isEnding) {
    // It is cleared before the pass, not after, or a request made during the pass would wait out
    // the whole poll time.
    isWoken = false;
    const milliseconds wait = isSuspended ? WithoutLimit : TryPass(guard);
    changed.wait_for(guard, wait, [this] { return isWoken || isEnding; });
  }
}

// A pass may fail at a limit of threads, which may be over at the next.
milliseconds SignalMonitor::TryPass(Guard& guard) {
  constexpr milliseconds RetryWait = 1s;
  try {
    return RunPass(guard);
  } catch (const std::exception& error) {
    WriteLog("orva-monitor FAIL!! %s", error.what());
  }
  // Unwinding has taken the lock again by now, as CarryOutStop needs. `isRunning` is false when
  // `live.Run` threw, because OnUnchanged clears it first.
  if (!isRunning && live.IsRunning()) CarryOutStop(guard); // of what has started before the source failed to run
  return RetryWait;
}

milliseconds SignalMonitor::RunPass(Guard& guard) {
  if (isRunning && !wantsRun) CarryOutStop(guard);
  Pass pass = {.source = live.Setup(), .changes = changes, .found = {}};
  const Hardware& parts = pass.source.parts;
  if (parts.Main() < 0) return Configured(configuration.noSignalPollTime);
  {
    // A search for a standard may last 500 ms or more, so it runs without the lock. The callback
    // takes the lock itself to sleep, which would hang if this thread still held it. Only the end
    // cuts that sleep short, not a wake.
    const Unlocked unlocked(guard);
    pass.found = DetectInputFormat(parts, pass.source.settings, [this](milliseconds time) {
      Guard sleeping(live.lock);
      changed.wait_for(sleeping, time, [this] { return isEnding; });
    });
    pass.isLocked = IsSignalLocked(parts);
  }
  if (IsStale(pass)) return AtOnce;

  if (!pass.found.format.IsSet()) {
    OnNoSignal(guard, pass);
  } else if (pass.found.format == live.Format()) {
    OnUnchanged(guard, pass);
  } else {
    if (ChangeFormat(guard, pass))
      ReportFormats(guard, "[FORMAT.CHANGED.CALLBACK.#3.%08X.%d.%d] [%d.%d]",
                    "[FORMAT.CHANGED.CALLBACK.EX.#3.%08X.%d.%d] [%d.%d]");
    return AtOnce; // The next pass runs the source if the format is still the same.
  }
  return WaitAfter(pass);
}

// The lock is let go while the source stops, so state read before the call may be out of date
// after it. RunPass therefore calls this before it notes the setup and the count of changes.
void SignalMonitor::CarryOutStop(Guard& guard) {
  isRunning = false;
  const Unlocked unlocked(guard);
  CAVLive::Halt halt(live);
  const Guard stopped = halt.Stop();
  live.video.snapshots.Clear();
}

void SignalMonitor::OnUnchanged(Guard& guard, const Pass& pass) {
  // When the format is fixed, only the signal lock shows whether there is a signal.
  if (pass.found.isFixed || !followsSignal) {
    // Only transitions are reported: a gained lock tells the format, a lost one tells of a
    // removal, and a first look without a lock tells that there is no signal. Absent followed by
    // Absent stays silent.
    const Signal before = std::exchange(signal, pass.isLocked ? Signal::Present : Signal::Absent);
    if (pass.isLocked && before != Signal::Present)
      ReportFormats(guard, "[FORMAT.CHANGED.CALLBACK.#6.%08X.%d.%d]", "[FORMAT.CHANGED.CALLBACK.EX.#6.%08X.%d.%d]");
    else if (!pass.isLocked && before == Signal::Unknown)
      ReportSignal(guard, host.noSignal, "[NO.SIGNAL.DETECTED.CALLBACK.#4.%08X.%d.%d]");
    else if (!pass.isLocked && before == Signal::Present)
      OnSignalRemoved(guard, "[SIGNAL.REMOVED.CALLBACK.#5.%08X.%d.%d]");
  }
  // The reports above let the lock go, so a stop may have been requested or the input changed in
  // the meantime.
  if (!wantsRun || IsStale(pass)) return;
  isRunning = false; // It may have been halted for a change, and fail to run again.
  live.Run();
  isRunning = true;
}

// The device changes to the format that the pass has found, which may be none. The result is false when a setting was
// changed in the meantime.
bool SignalMonitor::ChangeFormat(Guard& guard, const Pass& pass) {
  const Unlocked unlocked(guard);
  CAVLive::Halt halt(live);
  records.StopAllRecords(true);
  const Guard stopped = halt.Stop();
  // Stopping took time without the lock, so the pass is tested again. The source and the
  // recordings have been stopped even when this gives up.
  if (IsStale(pass)) return false;
  const bool hasSignal = pass.found.format.IsSet();
  if (hasSignal)
    live.SetFormat(pass.found.format);
  else
    live.ClearFormat();
  signal = hasSignal ? Signal::Present : Signal::Absent;
  mustReportNoSignal = false;
  if (hasSignal) skipsOneScan = false;
  return true;
}

void SignalMonitor::OnNoSignal(Guard& guard, const Pass& pass) {
  if (!live.Format().IsSet()) {
    signal = Signal::Absent;
    // The flag is cleared before the callback, so passes that go on finding nothing stay silent
    // until ForgetSignal sets it again.
    if (std::exchange(mustReportNoSignal, false))
      ReportSignal(guard, host.noSignal, "[NO.SIGNAL.DETECTED.CALLBACK.#2.%08X.%d.%d] [%d]");
  } else if (followsSignal) {
    if (ChangeFormat(guard, pass)) OnSignalRemoved(guard, "[SIGNAL.REMOVED.CALLBACK.#0.%08X.%d.%d]");
  } else {
    // The source doesn't follow the signal, so the format stays and nothing stops; only a signal
    // that was present is reported as removed.
    mustReportNoSignal = false;
    if (std::exchange(signal, Signal::Absent) == Signal::Present)
      OnSignalRemoved(guard, "[SIGNAL.REMOVED.CALLBACK.#1.%08X.%d.%d] [%d]");
  }
  // The skip is used up only by a pass that would really scan. After SwitchToInput it gives the
  // new input one pass without a signal before the scan moves on.
  if (isScanning && !IsStale(pass) && !std::exchange(skipsOneScan, false)) ScanNextInput();
}

milliseconds SignalMonitor::WaitAfter(const Pass& pass) const {
  const Model& model = pass.source.parts.model;
  // An input that was just chosen needs time to lock its signal.
  if (model.Is(MachineSources) && !IsStale(pass)) return live.Format().IsSet() ? MachineSourceWait : Soon;
  if (live.Format().IsSet() && pass.found.format.IsSet()) return Configured(configuration.signalPollTime);
  // When the signal bits show that the chosen input is empty, the next pass comes after 100 ms
  // instead of the configured time.
  const bool isKnownToBeEmpty = model.Is(SwitchesInputs) &&
                                std::ranges::count(input::BySignalBit, live.settings.videoInput) &&
                                !CurrentInputHasSignal();
  return isKnownToBeEmpty ? Soon : Configured(configuration.noSignalPollTime);
}

// ---- Notifying the host

void SignalMonitor::ReportSignal(Guard& guard, const HostCallback<ORVA_SIGNAL_CALLBACK>& callback,
                                 const char* logFormat) {
  // The inputs are read while the lock is held, because it is free during the callback. Callers
  // must expect changed state afterwards.
  const uint32_t videoInput = live.settings.videoInput, audioInput = live.settings.audioInput;
  if (logFormat && callback.IsSet()) WriteLog(logFormat, host.handle, videoInput, audioInput, isRunning);
  const Unlocked unlocked(guard);
  host.Call(callback, videoInput, audioInput);
}

void SignalMonitor::OnSignalRemoved(Guard& guard, const char* logFormat) {
  live.video.snapshots.Clear(); // Not every device stops, and the next signal may come from elsewhere.
  ReportSignal(guard, host.signalRemoved, logFormat);
}

void SignalMonitor::ReportFormat(Guard& guard, bool isExtended, const char* logFormat) {
  const VideoFormat video = live.Format().video;
  const PcmFormat audio = ToldAudio(live.card.Parts(), live.Setup().format.audio); // a card may have refused another
  // The format may be gone by now: ReportFormats calls twice, and the first callback runs without
  // the lock.
  if (!live.Format().IsSet()) return;
  const uint32_t videoInput = live.settings.videoInput, audioInput = live.settings.audioInput;
  const double effectiveRate = GetEffectiveFrameRate(live.card.Parts(), video);
  if (logFormat && (isExtended ? host.formatChangedEx.IsSet() : host.formatChanged.IsSet()))
    WriteLog(logFormat, host.handle, videoInput, audioInput, isRunning, isRunning && !wantsRun);
  const Unlocked unlocked(guard);
  if (isExtended)
    host.Call(host.formatChangedEx, videoInput, audioInput, video.size.width, video.size.height, video.interlaced,
              video.frameRate, effectiveRate, audio.channels, audio.bitsPerSample, audio.sampleRate);
  else
    host.Call(host.formatChanged, videoInput, audioInput, video.size.width, video.size.height, video.interlaced,
              video.frameRate, audio.channels, audio.bitsPerSample, audio.sampleRate);
}

void SignalMonitor::ReportFormats(Guard& guard, const char* logFormat, const char* extendedLogFormat) {
  ReportFormat(guard, false, logFormat);
  ReportFormat(guard, true, extendedLogFormat);
}

void SignalMonitor::RepeatNoSignal() {
  Guard guard(live.lock);
  if (live.Format().IsSet() || !host.noSignal.IsSet()) return;
  // This report counts as the one that the monitor still owed, so a later pass doesn't repeat it.
  mustReportNoSignal = false;
  ReportSignal(guard, host.noSignal, nullptr);
}

void SignalMonitor::RepeatSignalRemoved() {
  Guard guard(live.lock);
  if (signal == Signal::Absent) ReportSignal(guard, host.signalRemoved, nullptr);
}

void SignalMonitor::RepeatFormat(bool isExtended) {
  Guard guard(live.lock);
  ReportFormat(guard, isExtended, nullptr);
}

// ---- Looking for a signal among the inputs

uint32_t SignalMonitor::ReadSignalBits() const { return ReadProperty(live.card.Parts().video, property::InputSignals); }

bool SignalMonitor::CurrentInputHasSignal() const {
  // The shift binds before `&`: if the result has only bit 2 set, input 2 gives 1 and input 1
  // gives 0.
  return InputsWithSignal(ReadSignalBits()) >> live.settings.videoInput & 1;
}

void SignalMonitor::ScanNextInput() {
  uint32_t next = (live.settings.videoInput + 1) % input::VideoCount;
  if (next == input::Automatic) ++next;
  if (live.card.Parts().model.Is(SwitchesInputs)) {
    if (CurrentInputHasSignal()) return;
    // Such a card goes back to the input it switched to before the last one: after switches to 3
    // and then 5, it returns to 3 when 5 falls silent. After a single switch it takes that input,
    // and without one the next in order.
    next = previousSwitchedTo.value_or(lastSwitchedTo.value_or(next));
  }
  const uint32_t before = live.settings.videoInput;
  (void)SelectVideoInput(live.card.Parts(), live.settings, next, true);
  // SelectVideoInput may leave the input as it was; forgetting the signal then would have its
  // absence reported again after each scan.
  if (live.settings.videoInput == before) return;
  live.Publish();
  ForgetSignal();
}

void SignalMonitor::InputSwitchThread() {
  Guard guard(live.lock);
  while (!changed.wait_for(guard, Soon, [this] { return isEnding; })) {
    if (isSuspended) continue;
    const uint32_t now = ReadSignalBits();
    // Bits that are set now but were not at the last poll are new, and the lowest wins: 0b0010
    // followed by 0b1010 gives bit 3. No new bit gives 32, which the size check rejects. The
    // exchange also happens while scanning is off, so what arrives then is not taken for new
    // later.
    const size_t firstNew = size_t(std::countr_zero(now & ~std::exchange(inputSwitchBits, now)));
    if (!isScanning || firstNew >= std::size(input::BySignalBit)) continue;
    const Unlocked unlocked(guard);
    try {
      SwitchToInput(input::BySignalBit[firstNew]);
    } catch (const std::exception& error) {
      WriteLog("orva-inputs FAIL!! %s", error.what());
    }
    Wake();
  }
}

void SignalMonitor::SwitchToInput(uint32_t input) {
  CAVLive::Halt halt(live);
  const Guard stopped = halt.Stop();
  (void)SelectVideoInput(live.card.Parts(), live.settings, input, true);
  // With the format cleared, the next pass treats a signal as a change even if its format is the
  // same as before.
  live.ClearFormat();
  ForgetSignal();
  skipsOneScan = true;
  // A repeated switch to the same input leaves both values alone, so the previous one stays a
  // different input.
  if (lastSwitchedTo != input) previousSwitchedTo = std::exchange(lastSwitchedTo, input);
}

} // namespace orva::device
