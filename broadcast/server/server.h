// A broadcast server serves the host's buffers or a capture device to viewers, or publishes them to a streaming server.
//
//   CAVShareBroadcastManager   one server: one protocol, one sender of the engine per start, a fixed number of sessions
//   CAVShareBroadcaster        one session: a FeedOwner, fed by the host or by a DeviceInput
//   SessionRun                 one run of a session: Feed -> NetworkSink (delay queues) -> the engine's sender
//
// Every function may be called from any thread, also inside a callback. A run always ends on a background thread, so
// that a stop can give up waiting when a callback of the host is stuck, and need not wait at all inside a callback.
#pragma once

#include "broadcast/server/session.h"
#include "core/api/deferred_stop.h"
#include "core/api/export.h"
#include "core/runtime/services.h"
#include "include/orva/broadcast_server.h"

#include <deque>

namespace orva::broadcast {

struct ServerCallbacks : HostCaller<void*> {
  using HostCaller::HostCaller;

  HostCallback<ORVA_BROADCAST_SERVER_GET_PROPERTY_CALLBACK> getProperty;
  HostCallback<ORVA_BROADCAST_SERVER_SET_PROPERTY_CALLBACK> setProperty;
  HostCallback<ORVA_BROADCAST_SERVER_PTZ_CALLBACK> ptz;
  HostCallback<ORVA_BROADCAST_SERVER_BACKCHANNEL_CALLBACK> backChannel;
};

class CAVShareBroadcastManager : public HandleObject, public std::enable_shared_from_this<CAVShareBroadcastManager> {
 public:
  CAVShareBroadcastManager(uint32_t number, ServerSettings settings);
  void Destroy();
  void Abandon(); // The process exits, so this stops without calling the host.

  Status StartBroadcast(const char* key);
  void StopBroadcast();

  CAVShareBroadcaster* FindSession(uint32_t index) { return index < sessions.size() ? &sessions[index] : nullptr; }

  const uint32_t number;
  const ServerSettings settings;
  ServerCallbacks callbacks;

 private:
  struct Run;

  Status EndPreviousRun();
  std::string KeyInForce(const char* newKey);
  Status OpenRun(Run& run);
  void RegisterHandlers(EngineHandle sender);
  const char* GetCustomProperty(uint32_t session, const char* name);
  bool Install(const std::shared_ptr<Run>& run);
  void OpenInputs(const std::shared_ptr<Run>& run);
  void Stop();
  std::shared_ptr<Run> EndCurrent(bool willWait);
  bool WaitForStops();
  void AnnounceEndOfStream();
  std::vector<HostCalls*> AllCallers();
  bool IsInOwnCallback();

  const LibraryServices services;
  std::deque<CAVShareBroadcaster> sessions;
  std::vector<char> propertyReply; // One buffer is enough, because the sender makes one request at a time.

  std::mutex lock; // It guards the members below, and is taken before a session's lock.
  std::string encryptionKey;
  std::shared_ptr<Run> current;
  bool isDestroyed = false;
  DeferredStops stops;
};

// The result is the handle of a new server, whose number is then in use.
void* AddServer(uint32_t number, const ServerSettings& settings);

inline Locator<CAVShareBroadcastManager> ServerOf(void* handle) { return Locate<CAVShareBroadcastManager>(handle); }
inline Locator<CAVShareBroadcaster> SessionOf(void* handle, uint32_t index) {
  return ServerOf(handle).Child(index, &CAVShareBroadcastManager::FindSession,
                                "the server has no session %u: they count from 0");
}

} // namespace orva::broadcast
