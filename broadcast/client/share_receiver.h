// CAVShareReceiver is a broadcast client. It keeps what the host has set. Each start makes a Supervisor, and that makes
// a Connection for each engine source. All functions are safe from any thread.
#pragma once

#include "broadcast/client/camera_control.h"
#include "broadcast/client/client_stream.h"
#include "broadcast/client/supervisor.h"
#include "core/api/locator.h"
#include "core/runtime/services.h"
#include "include/orva/media.h"

namespace orva::client {

class CAVShareReceiver : public HandleObject, public std::enable_shared_from_this<CAVShareReceiver> {
 public:
  struct StereoDisplay {
    uint32_t layout = ORVA_STEREO_ALTERNATE_ROWS, swapsEyes = 0;
  };

  explicit CAVShareReceiver(ClientSetup setup);

  // Inside a callback these functions take effect when the callback has returned.
  Status StartBroadcast(const StartParameters& parameters);
  void StopBroadcast();
  void Destroy();
  void Abandon(); // The process exits, so this finishes the files and calls the host no more.

  ClientStream* Stream(uint32_t number) { return number < streams.size() ? streams[number].get() : nullptr; }
  Status SetStereoDisplay(const StereoDisplay& display);
  StereoDisplay GetStereoDisplay() const;
  // These are named properties of the sender. `value` has room for MostPropertyBytes.
  Status GetProperty(const char* name, char* value) const;
  Status SetProperty(const char* name, const char* value) const;
  bool HasLostSender() const; // The host has been told so, and nothing has come since; or there is no call.

  // ---- The Connection calls these functions
  void AttachParts(EngineHandle source);
  void DetachParts();
  void DropSnapshots(); // The next frames may come from another sender.

  const ClientSetup setup;
  const std::shared_ptr<ClientCallbacks> callbacks; // They outlive the client while its files are being finished.
  CameraControl camera;

 private:
  void Request(std::shared_ptr<Supervisor> next);
  void ApplyRequest();
  std::shared_ptr<Connection> CurrentConnection() const; // null while it is stopped or restarts
  template <class Call>
  Status WhenConnected(Call call) const;

  const LibraryServices services;
  std::array<std::unique_ptr<ClientStream>, NetworkOutputs> streams;

  std::mutex applyLock; // One start or stop is carried out at a time. It guards `running`.
  std::shared_ptr<Supervisor> running;

  mutable std::mutex lock;            // It guards the members below, and is held only for moments.
  std::shared_ptr<Supervisor> wanted; // made by the last start; null after a stop
  bool isDestroyed = false;
  EngineHandle source = NoComponent;
  StereoDisplay stereoDisplay;
};

inline Locator<CAVShareReceiver> ClientOf(void* handle) { return Locate<CAVShareReceiver>(handle); }
inline Locator<ClientStream> StreamOf(void* handle, uint32_t stream, Status failure = status::InvalidArgument) {
  static_assert(NetworkOutputs == 16);
  return ClientOf(handle).Child(stream, &CAVShareReceiver::Stream, "stream is %u, not 0..15", failure);
}

} // namespace orva::client
