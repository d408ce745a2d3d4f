// CAVManager is the capture device behind a device handle. It ties the parts of this module together:
//
//   hardware/   what depends on the model (family_table), and setting the card up
//   signal/     detecting and following the signal, run and stop
//   pipeline/   the live source, the paths of its frames and audio, clone views and attached consumers
//   record/     up to four recordings
//   exports/    the exported functions
//
// Threads:
// - Host threads come through the exports, each with a reference to the device (handles.h).
// - The monitor thread alone runs the source. Any thread may stop it, with a CAVLive::Halt.
// - The engine's threads come through the sample paths, and never take the device lock.
// - A background thread finishes each recording, and a device that is destroyed inside a callback.
//
// The device lock (CAVLive::lock) comes before all others, and is never held while the host is called or a sample is
// waited for. So a callback may call any export. Nothing waits without limit for a callback, which may itself be
// waiting for a lock that the host holds.
#pragma once

#include "core/api/status.h"
#include "core/view/diagnostics.h"
#include "device/pipeline/attachments.h"
#include "device/pipeline/clone_view.h"
#include "device/record/record_channels.h"
#include "device/signal/signal_monitor.h"
#include "platform/login_session.h"

namespace orva::device {

class CAVManager : public HandleObject, public std::enable_shared_from_this<CAVManager> {
 public:
  CAVManager();

  // ---- device.cpp
  Status Create(const std::string& name, uint32_t index, const ViewWindow& view);
  void Destroy();
  // The host exits without a destroy, so this finishes the files and calls the host no more.
  void Abandon();
  void Run(bool followsSignal) { monitor.RequestRun(followsSignal); }
  void Stop();

  Status CreateClone(const ViewWindow& view, std::shared_ptr<CAVManagerClone>* clone);
  Status SnapshotBmp(const SnapshotJob& job) { return Snapshot(job); }
  Status SnapshotJpg(const SnapshotJob& job) { return Snapshot(job); }

  Status StartRecord(uint32_t channel, const FileTarget& request, std::shared_ptr<ChannelRecording>* started = nullptr);
  Status StartFailsafeRecord(uint32_t channel, uint32_t sourceChannel, const FileTarget& request);
  Status StopRecord(uint32_t channel, bool noWait, uint32_t milliseconds);

  // ---- device_settings.cpp
  uint32_t GetVideoInput();
  Status SetVideoInput(uint32_t input);
  Status SetAudioInput(uint32_t input);
  Status SetVideoStandard(uint32_t standard);
  Status SetVideoDefaultOutputFormat(uint32_t colorSpace, const VideoFormat& format);
  Status SetAudioDefaultOutputFormat(const PcmFormat& format);
  Status SetAncillaryLines(uint32_t lines);
  void SetDeinterlacing(uint32_t SourceSettings::*setting, uint32_t value);
  void SetVideoHdr(uint32_t hdr);
  void SetVideoPreviewPropertyEx(uint32_t scale, uint32_t frameSkip, uint32_t maxFrameRate);
  Status SetSoundRenderer(const SoundRenderer& renderer);
  void SetVolume(int32_t volume);
  Status SetHardwareEncoderProperty(uint32_t stream, const EncoderSettings& values, bool isExtended);
  Status GetDeviceCustomProperty(uint32_t id, uint32_t* value);
  Status SetDeviceCustomProperty(uint32_t id, uint32_t value);
  Status SetDeviceCustomPropertyEx(uint32_t id, const void* data, uint32_t size);

  // This is for settings that leave the source running. `change` gets them and the components, under the device lock.
  template <class Change>
  void ChangeSettings(Change change) {
    const std::lock_guard guard(live.lock);
    change(live.settings, live.card.Parts());
    live.Publish();
  }

  // These return copies, and any thread may call them at any time.
  Hardware Parts() const { return live.Setup().parts; }
  SourceSettings Settings() const { return live.Setup().settings; }

  const std::shared_ptr<HostCallbacks> host;
  const std::shared_ptr<Attachments> attachments;
  RecordChannels records;
  CloneList clones;
  CAVLive live;
  ViewSettings display; // how the device's own window shows it
  SignalMonitor monitor;
  VideoDiagnostics diagnostics;

 private:
  void Close();
  void WaitForFirstSamples();
  Status Snapshot(const SnapshotJob& request);
  template <class Change>
  void ChangeFormat(Change change);
  template <class Change>
  Status TryChangeFormat(Change change); // The result is the status of `change`.
  void SwitchEncoders(uint32_t id);

  // ---- console.cpp
  void FollowLoginSession();
  void OnSessionEvent(platform::SessionEvent event, uint32_t sessionNumber);
  void OnConsoleDisconnect();
  void OnConsoleConnect();

  std::optional<platform::LoginSessionWatch> loginSession;
};

} // namespace orva::device
