#include "platform/login_session.h"

#include <cstdlib>
#include <cstring>
#include <mutex>
#include <optional>
#include <string_view>
#include <utility>

#include <poll.h>
#include <sys/eventfd.h>
#include <systemd/sd-bus.h>
#include <unistd.h>

namespace orva::platform {
namespace {

constexpr char Service[] = "org.freedesktop.login1", ManagerPath[] = "/org/freedesktop/login1",
               Manager[] = "org.freedesktop.login1.Manager", Session[] = "org.freedesktop.login1.Session",
               Properties[] = "org.freedesktop.DBus.Properties";

// The bus checks the sender of a broadcast against our match. Anybody may send a signal that is addressed to us.
bool IsBroadcast(sd_bus_message* signal) { return !sd_bus_message_get_destination(signal); }

} // namespace

// Every call on the bus is asynchronous, so that the thread can end at any moment.
class LoginSessionWatch::Link {
 public:
  explicit Link(SessionHandler handler) : handler(std::move(handler)) {}
  ~Link() {
    if (wake >= 0) close(wake);
  }

  void Watch() {
    sd_bus* bus = nullptr;
    if (wake < 0 || sd_bus_open_system(&bus) < 0) return;
    // "auto" means the caller's own session, else the graphical one of its user.
    isWatching = sd_bus_call_method_async(bus, nullptr, Service, ManagerPath, Manager, "GetSession",
                                          Handle<&Link::OnSessionFound>, this, "s", "auto") >= 0;
    while (isWatching) {
      const int processed = sd_bus_process(bus, nullptr);
      pollfd files[] = {{sd_bus_get_fd(bus), short(sd_bus_get_events(bus)), 0}, {wake, POLLIN, 0}};
      if (processed < 0) break;
      poll(files, std::size(files), processed ? 0 : -1);
      if (files[1].revents) break;
    }
    sd_bus_close_unref(bus);
  }

  // Returns false while the handler is being called.
  bool End() {
    const std::lock_guard guard(lock);
    hasEnded = true;
    eventfd_write(wake, 1);
    return !isSending;
  }

 private:
  template <void (Link::*Handler)(sd_bus_message*)>
  static int Handle(sd_bus_message* message, void* link, sd_bus_error*) noexcept try {
    (static_cast<Link*>(link)->*Handler)(message);
    return 0;
  } catch (const std::exception&) { // the handler has run out of memory; that must not pass through C code
    return 0;
  }

  void OnSessionFound(sd_bus_message* reply) {
    sd_bus* const bus = sd_bus_message_get_bus(reply);
    const char* path = nullptr;
    const auto listen = [&](const char* interface, const char* member, sd_bus_message_handler_t handler) {
      return sd_bus_match_signal_async(bus, nullptr, Service, path, interface, member, handler, nullptr, this) >= 0;
    };
    isWatching = !sd_bus_message_is_method_error(reply, nullptr) && sd_bus_message_read(reply, "o", &path) > 0 &&
                 listen(Properties, "PropertiesChanged", Handle<&Link::OnChange>) &&
                 listen(Session, nullptr, Handle<&Link::OnRequest>) &&
                 sd_bus_call_method_async(bus, nullptr, Service, path, Properties, "GetAll",
                                          Handle<&Link::ReadProperties>, this, "s", Session) >= 0;
  }

  void OnChange(sd_bus_message* signal) {
    if (IsBroadcast(signal) && sd_bus_message_skip(signal, "s") > 0) ReadProperties(signal);
  }

  // Not every screen locker sets the hint, and not every lock is requested through logind.
  void OnRequest(sd_bus_message* signal) {
    const std::string_view member = sd_bus_message_get_member(signal);
    if (IsBroadcast(signal) && (member == "Lock" || member == "Unlock")) SetLocked(member == "Lock");
  }

  void ReadProperties(sd_bus_message* message) {
    if (sd_bus_message_enter_container(message, 'a', "{sv}") <= 0) return;
    const char *key = nullptr, *text = nullptr;
    int flag = 0;
    while (sd_bus_message_enter_container(message, 'e', "sv") > 0 && sd_bus_message_read(message, "s", &key) > 0) {
      const std::string_view name = key;
      if (name == "Id" && sd_bus_message_read(message, "v", "s", &text) > 0)
        number = uint32_t(std::strtoul(text + std::strcspn(text, "0123456789"), nullptr, 10)); // "12" or "c12"
      else if (name == "Active" && sd_bus_message_read(message, "v", "b", &flag) > 0)
        Change(isActive, flag, flag ? SessionEvent::ConsoleConnect : SessionEvent::ConsoleDisconnect);
      else if (name == "LockedHint" && sd_bus_message_read(message, "v", "b", &flag) > 0)
        SetLocked(flag);
      else
        sd_bus_message_skip(message, "v");
      if (sd_bus_message_exit_container(message) < 0) return;
    }
  }

  void SetLocked(bool value) { Change(isLocked, value, value ? SessionEvent::Lock : SessionEvent::Unlock); }

  // The first value is how things stood, and no event.
  void Change(std::optional<bool>& state, bool value, SessionEvent event) {
    if (std::exchange(state, value) != !value || !SetSending(true)) return;
    handler(event, number);
    SetSending(false);
  }

  bool SetSending(bool value) {
    const std::lock_guard guard(lock);
    return isSending = value && !hasEnded;
  }

  const SessionHandler handler;
  const int wake = eventfd(0, EFD_CLOEXEC);
  bool isWatching = false;
  uint32_t number = 0;
  std::optional<bool> isActive, isLocked;

  std::mutex lock; // guards what follows
  bool isSending = false, hasEnded = false;
};

LoginSessionWatch::LoginSessionWatch(SessionHandler handler)
    : link(std::make_shared<Link>(std::move(handler))), thread("orva-session", [link = link] { link->Watch(); }) {}

// A thread that is inside the handler is left behind at once.
LoginSessionWatch::~LoginSessionWatch() {
  if (link->End()) thread.Join(WithoutLimit);
}

} // namespace orva::platform
