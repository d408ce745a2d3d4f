// A device's preview window gets messages about login sessions and the monitor's power. This file reacts to them.
#include "core/runtime/configuration.h"
#include "core/runtime/log.h"
#include "device/device.h"

namespace orva::device {
namespace {

constexpr const char* sessionEvents[] = {"CONSOLE_CONNECT",   "CONSOLE_DISCONNECT", "REMOTE_CONNECT",
                                         "REMOTE_DISCONNECT", "SESSION_LOGON",      "SESSION_LOGOFF",
                                         "SESSION_LOCK",      "SESSION_UNLOCK",     "SESSION_REMOTE_CONTROL"};

struct SettingIdentifier {
  uint32_t first;
  uint16_t second, third;
  uint8_t rest[8];
  bool operator==(const SettingIdentifier&) const = default;
};
struct PowerSetting {
  SettingIdentifier identifier;
  uint32_t length, value;
};
constexpr uintptr_t PowerSettingChange = 0x8013;
constexpr SettingIdentifier MonitorPower = {
    0x02731015, 0x4510, 0x4526, {0x99, 0xE6, 0xE5, 0xA1, 0x7E, 0xBD, 0x1A, 0xEA}};
constexpr SettingIdentifier DisplayState = {
    0x6FE69556, 0x704A, 0x47A0, {0x8F, 0x24, 0xC2, 0x8D, 0x93, 0x6F, 0xDA, 0x47}};

void LogPower(const PowerSetting& setting) {
  if (setting.identifier != MonitorPower && setting.identifier != DisplayState) return;
  if (setting.length == sizeof setting.value && setting.value <= 1)
    WriteLog(">>>>> THE MONITOR IS %s.\n", setting.value ? "ON" : "OFF");
}

} // namespace

void CAVManager::HookWindow() {
  const Hardware parts = Parts();
  if (parts.model.Is(NoPreviewWindow)) return;
  display.Attach({.display = parts.Display()});
  const std::lock_guard guard(windowLock);
  windowHook.Attach(live.card.Window(), parts.Display(), [handle = Handle()](const platform::WindowMessage& message) {
    if (const auto device = FindDevice(handle)) device->OnWindowMessage(message);
  });
  if (windowHook.IsAttached() && !loginSession) loginSession.emplace(live.card.Window());
}

void CAVManager::OnWindowMessage(const platform::WindowMessage& message) {
  if (message.kind == platform::window_message::Power && message.a == PowerSettingChange && message.b)
    LogPower(*reinterpret_cast<const PowerSetting*>(message.b));
  if (message.kind != platform::window_message::Session || message.a - 1 >= std::size(sessionEvents)) return;
  WriteLog("WTS_%s( %04X )", sessionEvents[message.a - 1], uint32_t(message.b));
  if (configuration.followsConsole != 1) return;
  if (message.a == platform::session_event::ConsoleConnect) OnConsoleConnect();
  if (message.a == platform::session_event::ConsoleDisconnect) OnConsoleDisconnect();
}

void CAVManager::OnConsoleDisconnect() {
  {
    const std::lock_guard guard(live.lock);
    if (!monitor.SetSuspended(true)) return;
  }
  CAVLive::Halt halt(live);
  records.StopAllRecords(false);
  const auto stopped = halt.Stop();
  live.ClearFormat();
}

void CAVManager::OnConsoleConnect() {
  {
    const std::lock_guard guard(live.lock);
    if (!monitor.SetSuspended(false)) return;
    live.Reset();
  }
  HookWindow(); // The display is a new component, which the old hook doesn't know.
  monitor.Wake();
}

} // namespace orva::device
