// SignalMonitor: the thread that follows a device's signal, and the only one that runs its source. Each pass it looks
// at the input, sets a new format or gives up a lost one, notifies the host, and carries out the host's request to run
// or stop. Cards that know which of their inputs has a signal get a second thread, which switches to a signal as it
// appears.
//
// The device lock guards its state, and is released for every look at the card and every call of the host.
#pragma once

#include "device/pipeline/live_source.h"
#include "device/signal/signal_detection.h"
#include "include/orva/device.h"

namespace orva::device {

class SignalMonitor {
 public:
  SignalMonitor(CAVLive& live, RecordChannels& records, HostCallbacks& host)
      : live(live), records(records), host(host) {}

  // ---- Without the device lock
  void Start(const std::shared_ptr<void>& device); // which its threads keep alive
  void End();                                      // not from its own threads
  void Wake();

  void RequestRun(bool followsSignal);
  void RequestStop();

  // A callback that has just been registered is called at once if the device is in its state.
  void RepeatNoSignal();
  void RepeatSignalRemoved();
  void RepeatFormat(bool isExtended);

  // ---- Under the device lock
  // After a change of input or format: the signal is detected and reported from scratch.
  void ForgetSignal();
  void SetScanning(bool on);
  bool IsScanning() const { return isScanning; }
  bool FollowsSignal() const { return followsSignal; }
  bool IsRunning() const { return isRunning; }
  // While the console is away. A run request outlasts it. False: no change.
  bool SetSuspended(bool on);

 private:
  enum class Signal { Unknown, Absent, Present };
  using Guard = std::unique_lock<std::mutex>;
  struct Pass {
    PathSetup source;
    uint64_t changes; // when it began
    DetectedFormat found;
    bool isLocked = false;
  };

  void SignalMonitorThread();
  std::chrono::milliseconds RunPass(Guard& guard);
  bool IsStale(const Pass& pass) const { return pass.changes != changes || isEnding; }
  void CarryOutStop(Guard& guard);
  void OnUnchanged(Guard& guard, const Pass& pass);
  void OnNoSignal(Guard& guard, const Pass& pass);
  bool ChangeFormat(Guard& guard, const Pass& pass);
  std::chrono::milliseconds WaitAfter(const Pass& pass) const;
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
  std::thread monitorThread, switchThread;

  std::condition_variable changed;
  int threadsAtWork = 0;
  bool isEnding = false, isWoken = false, isSuspended = false;
  uint64_t changes = 0; // of settings: what a pass has found before one is of no use
  Signal signal = Signal::Unknown;
  bool owesNoSignalNotice = true;
  bool wantsRun = false, isRunning = false, followsSignal = true;
  bool isScanning = false, skipsOneScan = false;
  uint32_t inputSwitchBits = 0; // as they were last read
  std::optional<uint32_t> lastSwitchedTo, previousSwitchedTo;
};

} // namespace orva::device
