// SignalMonitor is the thread that follows a device's signal, and the only one that runs the device's source. Each pass
// looks at the input, sets a new format or gives up a lost one, notifies the host, and carries out the host's request
// to run or stop. Cards that know which of their inputs has a signal get a second thread, which switches to a signal as
// it appears.
//
// The device lock guards the monitor's state. It is released for every look at the card and every call of the host.
#pragma once

#include "device/pipeline/live_source.h"
#include "device/signal/signal_detection.h"
#include "include/orva/device.h"
#include "platform/leavable_thread.h"

namespace orva::device {

class SignalMonitor {
 public:
  SignalMonitor(CAVLive& live, RecordChannels& records, HostCallbacks& host)
      : live(live), records(records), host(host) {}

  // ---- The caller of these functions doesn't hold the device lock
  void Start(const std::shared_ptr<void>& device); // Its threads keep the device alive.
  void End();                                      // Its own threads must not call this.
  void Wake();

  void RequestRun(bool followsSignal);
  void RequestStop();

  // A callback that has just been registered is called at once if the device is in its state.
  void RepeatNoSignal();
  void RepeatSignalRemoved();
  void RepeatFormat(bool isExtended);

  // ---- The caller of these functions holds the device lock
  // It is called after a change of input or format, so that the signal is detected and reported from scratch.
  void ForgetSignal();
  void SetScanning(bool on);
  bool IsScanning() const { return isScanning; }
  bool FollowsSignal() const { return followsSignal; }
  // The monitor is suspended while the console is away. A request to run outlasts that. The result is false when
  // nothing has changed.
  bool SetSuspended(bool on);

 private:
  enum class Signal { Unknown, Absent, Present };
  using Guard = std::unique_lock<std::mutex>;
  struct Pass {
    PathSetup source;
    uint64_t changes; // `SignalMonitor::changes` as it was when the pass began
    DetectedFormat found;
    bool isLocked = false;
  };

  void SignalMonitorThread();
  std::chrono::milliseconds TryPass(Guard& guard);
  std::chrono::milliseconds RunPass(Guard& guard);
  bool IsStale(const Pass& pass) const { return pass.changes != changes || isEnding; }
  void CarryOutStop(Guard& guard);
  void OnUnchanged(Guard& guard, const Pass& pass);
  void OnNoSignal(Guard& guard, const Pass& pass);
  bool ChangeFormat(Guard& guard, const Pass& pass);
  std::chrono::milliseconds WaitAfter(const Pass& pass) const;
  void OnSignalRemoved(Guard& guard, const char* logFormat);
  void ReportSignal(Guard& guard, const HostCallback<ORVA_SIGNAL_CALLBACK>& callback, const char* logFormat);
  void ReportFormat(Guard& guard, bool isExtended, const char* logFormat);
  void ReportFormats(Guard& guard, const char* logFormat, const char* extendedLogFormat);

  void InputSwitchThread();
  void SwitchToInput(uint32_t input);
  void ScanNextInput();
  uint32_t ReadSignalBits() const;
  bool CurrentInputHasSignal() const;

  CAVLive& live;
  RecordChannels& records;
  HostCallbacks& host;
  platform::LeavableThread monitorThread, switchThread; // constant after the start

  std::condition_variable changed;
  bool isEnding = false, isWoken = false, isSuspended = false;
  uint64_t changes = 0; // This counts changes of settings. What a pass found before such a change is of no use.
  Signal signal = Signal::Unknown;
  bool mustReportNoSignal = true;
  bool wantsRun = false, isRunning = false, followsSignal = true;
  bool isScanning = false, skipsOneScan = false;
  uint32_t inputSwitchBits = 0; // what `ReadSignalBits` returned last
  std::optional<uint32_t> lastSwitchedTo, previousSwitchedTo;
};

} // namespace orva::device
