// A device with a window rests while its login session is away from the console.
#include "core/runtime/configuration.h"
#include "core/runtime/log.h"
#include "device/device.h"

namespace orva::device {

using platform::SessionEvent;

void CAVManager::FollowLoginSession() {
  // The callback holds the handle and not the device, so an event for a device that is no longer
  // found is dropped.
  loginSession.emplace([handle = Handle()](SessionEvent event, uint32_t sessionNumber) {
    if (const auto device = FindDevice(handle)) device->OnSessionEvent(event, sessionNumber);
  });
}

void CAVManager::OnSessionEvent(SessionEvent event, uint32_t sessionNumber) {
  // The event's value is the index, so the names must keep the order of SessionEvent.
  constexpr const char* names[] = {"CONSOLE_CONNECT", "CONSOLE_DISCONNECT", "SESSION_LOCK", "SESSION_UNLOCK"};
  WriteLog("WTS_%s( %04X )", names[size_t(event)], sessionNumber);
  // The event is logged in any case, but only the value 1 lets it act, and a lock or unlock does
  // nothing more.
  if (configuration.followsConsole != 1) return;
  if (event == SessionEvent::ConsoleConnect) OnConsoleConnect();
  if (event == SessionEvent::ConsoleDisconnect) OnConsoleDisconnect();
}

void CAVManager::OnConsoleDisconnect() {
  {
    const std::lock_guard guard(live.lock);
    if (!monitor.SetSuspended(true)) return;
  }
  // The Halt lasts to the end of the function, so the recordings end and the format is cleared
  // under it.
  CAVLive::Halt halt(live);
  records.StopAllRecords(false);
  const auto stopped = halt.Stop();
  live.ClearFormat();
}

void CAVManager::OnConsoleConnect() {
  {
    const std::lock_guard guard(live.lock);
    monitor.SetSuspended(false);
  }
  monitor.Wake();
}

} // namespace orva::device
