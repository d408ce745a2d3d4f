/*
 * Gets a monitor of the desktop shared through the screen cast portal and opens the connection to
 * PipeWire that carries it. Ask sends CreateSession, SelectSources and Start in this order, each
 * through Request, and Await then reads the bus until the matching response comes. What the
 * responses bring is gathered in `results`, from which the later calls take the session, so
 * OpenPipeWire and ReadMessages belong after a granted Ask. Whenever the session is closed, Gnome
 * decides whether the desktop or the user did it.
 */
#include "engine/capture/wayland/portal.h"

#include "companions/log.h"

#include <cstring>
#include <string_view>

#include <fcntl.h>

namespace orva::wayland {
namespace {

constexpr char Service[] = "org.freedesktop.portal.Desktop", Object[] = "/org/freedesktop/portal/desktop",
               ScreenCast[] = "org.freedesktop.portal.ScreenCast",
               RequestInterface[] = "org.freedesktop.portal.Request",
               SessionInterface[] = "org.freedesktop.portal.Session", BusItself[] = "org.freedesktop.DBus",
               OwnerChange[] = "NameOwnerChanged";

constexpr uint32_t Monitors = 1, PointerInPicture = 2, UntilRevoked = 2, FirstVersionWithTokens = 4;

// Both forms add one entry to an array of options that must already be open in the call.
void AddOption(sd_bus_message* call, const char* name, uint32_t value) {
  sd_bus_message_append(call, "{sv}", name, "u", value);
}
void AddOption(sd_bus_message* call, const char* name, const std::string& value) {
  sd_bus_message_append(call, "{sv}", name, "s", value.c_str());
}

// A portal that ends has forgotten what it was asked, and never answers.
bool IsEndOfPortal(sd_bus_message* message) {
  const char *name = nullptr, *before = nullptr, *now = nullptr;
  // The strings are the name, its owner before and its owner now. An empty last one means that
  // nobody has the name any longer; a change to a new owner doesn't count.
  return sd_bus_message_is_signal(message, BusItself, OwnerChange) &&
         sd_bus_message_read(message, "sss", &name, &before, &now) > 0 && std::string_view(name) == Service && !*now;
}

// Returns 0 for a property that can't be read.
uint32_t ReadProperty(const UserBus& bus, const char* name, int* error = nullptr) {
  uint32_t value = 0;
  const int result = sd_bus_get_property_trivial(bus.Get(), Service, Object, ScreenCast, name, nullptr, 'u', &value);
  if (error) *error = result;
  return value;
}

} // namespace

bool HasPortal() {
  constexpr uint64_t LongestAnswer = 5'000'000; // microseconds; the service may have to be started
  UserBus bus;
  if (bus.Connect()) return false;
  // This bus is the function's own, so the shorter limit doesn't touch the calls of a session.
  sd_bus_set_method_call_timeout(bus.Get(), LongestAnswer);
  return ReadProperty(bus, "version") != 0;
}

PortalSession::Answer PortalSession::Fail(const char* what, int error, Answer answer) const {
  // sd-bus gives negative error numbers and the callers here also pass positive ones such as
  // ECONNRESET, hence the abs.
  CompanionLog("Capture( Desktop ) FAIL!! %s: %s", what, std::strerror(std::abs(error)));
  return answer;
}

PortalSession::Message PortalSession::NewCall(const char* method) const {
  sd_bus_message* call = nullptr;
  sd_bus_message_new_method_call(bus.Get(), &call, Service, Object, ScreenCast, method);
  return Message(call);
}

// The token and the monitor of an earlier sharing go in, and those of the new one come out. Both
// are written only after the last step is granted, so a failure leaves the old ones as they were.
PortalSession::Answer PortalSession::Ask(std::string* restoreToken, std::optional<Gnome::Monitor>* monitor) {
  if (const int error = bus.Connect())
    return Fail("NO BUS OF THE USER, WHICH LEADS TO THE SCREEN OF A WAYLAND DESKTOP", error, Answer::NoPortal);
  // This comes before the first request, since a response may follow its call at once and would be
  // missed.
  if (!bus.Listen(Service, RequestInterface, "Response") || !bus.Listen(Service, SessionInterface, "Closed") ||
      !bus.Listen(BusItself, BusItself, OwnerChange, Service) || !gnome.Listen())
    return Fail("THE USER'S BUS DOES NOT ANSWER", ETIMEDOUT);
  if (!gnome.AwaitScreen(*monitor, stop)) return Answer::Failed;
  int error = 0;
  // A version of 0 has several causes, and the error tells a slow portal from one that isn't
  // there.
  const uint32_t version = ReadProperty(bus, "version", &error);
  if (error == -ETIMEDOUT) return Fail("THE PORTAL IS NOT READY", error); // as right after the login
  if (!version)
    return Fail("THIS DESKTOP HAS NO PORTAL (xdg-desktop-portal) THAT SHARES A SCREEN", error, Answer::NoPortal);

  const auto nameSession = [](sd_bus_message* call) { AddOption(call, "session_handle_token", std::string("orva")); };
  Answer answer = Request(NewCall("CreateSession"), nameSession);
  if (answer != Answer::Granted) return answer;

  // The fixed arguments have to be appended before Request adds the options, which come last in
  // both methods.
  Message select = NewCall("SelectSources"), start = NewCall("Start");
  sd_bus_message_append(select.get(), "o", results.session.c_str());
  answer = Request(std::move(select), [&](sd_bus_message* call) {
    AddOption(call, "types", Monitors);
    // The modes are a set of bits: 7 & 2 gives 2 and the pointer is asked for, while 1 & 2 gives 0
    // and the option is left out, as it is when the property can't be read.
    if (ReadProperty(bus, "AvailableCursorModes") & PointerInPicture) AddOption(call, "cursor_mode", PointerInPicture);
    if (version < FirstVersionWithTokens) return;
    AddOption(call, "persist_mode", UntilRevoked);
    if (!restoreToken->empty()) AddOption(call, "restore_token", *restoreToken);
  });
  if (answer != Answer::Granted) return answer;

  sd_bus_message_append(start.get(), "os", results.session.c_str(), ""); // no window to which a dialog would belong
  answer = Request(std::move(start), [](sd_bus_message*) {});
  if (answer != Answer::Granted) return answer;
  *restoreToken = results.restoreToken;
  *monitor = gnome.MonitorAt(results.x, results.y);
  return answer;
}

// Every method returns a request at once. Its result comes as a signal, when the user has answered.
PortalSession::Answer PortalSession::Request(Message call, const std::function<void(sd_bus_message*)>& addOptions) {
  sd_bus_message_open_container(call.get(), 'a', "{sv}");
  // The token becomes part of the request's path, by which Await knows its response. The counter
  // keeps the paths of successive requests apart.
  AddOption(call.get(), "handle_token", "orva" + std::to_string(++requests));
  addOptions(call.get());
  sd_bus_message_close_container(call.get());

  sd_bus_error reason = SD_BUS_ERROR_NULL;
  sd_bus_message* reply = nullptr;
  // This waits only for the path of the request, not for the user. Signals that arrive meanwhile
  // stay queued in sd-bus for Await.
  const int error = sd_bus_call(bus.Get(), call.get(), 0, &reason, &reply);
  const Message owner(reply);
  const char* request = nullptr;
  if (error >= 0 && sd_bus_message_read(reply, "o", &request) > 0) return Await(request);
  CompanionLog("Capture( Desktop ) FAIL!! THE PORTAL HAS REFUSED %s: %s", sd_bus_message_get_member(call.get()),
               reason.message ? reason.message : std::strerror(std::abs(error)));
  sd_bus_error_free(&reason);
  return Answer::Failed;
}

PortalSession::Answer PortalSession::Await(const std::string& request) {
  // The user may take any time over the dialog, so there is no limit: a message, a lost bus or a
  // stop ends the wait.
  constexpr auto UntilRaised = std::chrono::milliseconds(-1);
  while (true) {
    const std::optional<Message> next = bus.Next();
    if (!next) return Fail("THE USER'S BUS HAS GONE", ECONNRESET);
    sd_bus_message* const message = next->get();
    if (!message) {
      if (!stop.Wait(UntilRaised, {File()})) return Answer::Failed;
      continue;
    }
    // Gnome must see each message before the check for the end, since AwaitReason relies on the
    // changes of monitors noted until then.
    gnome.Note(message);
    if (IsClosed(message)) return ReportCloser() ? Answer::Closed : Answer::Refused;
    if (IsEndOfPortal(message)) return Fail("THE PORTAL HAS GONE", ECONNRESET);
    uint32_t code = 0;
    // Responses to other requests are passed over. Reading the code also moves the message on to
    // the results, where ReadResults begins.
    if (!sd_bus_message_is_signal(message, RequestInterface, "Response") ||
        request != sd_bus_message_get_path(message) || sd_bus_message_read(message, "u", &code) <= 0)
      continue;
    constexpr uint32_t Success = 0, Cancelled = 1;
    if (code == Success) ReadResults(message);
    if (code == Success) return Answer::Granted;
    CompanionLog("Capture( Desktop ) FAIL!! %s", code == Cancelled ? "THE USER DOES NOT SHARE THE SCREEN"
                                                                   : "THE PORTAL HAS FAILED TO SHARE THE SCREEN");
    return code == Cancelled ? Answer::Refused : Answer::Failed;
  }
}

// Keys that a response lacks keep their earlier values, so the session from CreateSession is still
// there after Start. A value of an unexpected type is not stored.
void PortalSession::ReadResults(sd_bus_message* response) {
  sd_bus_message_enter_container(response, 'a', "{sv}");
  while (sd_bus_message_enter_container(response, 'e', "sv") > 0) {
    const char *name = nullptr, *text = nullptr;
    sd_bus_message_read(response, "s", &name);
    const std::string_view key = name ? name : "";
    if (key == "session_handle" && sd_bus_message_read(response, "v", "s", &text) > 0) {
      results.session = text;
    } else if (key == "restore_token" && sd_bus_message_read(response, "v", "s", &text) > 0) {
      results.restoreToken = text;
    } else if (key == "streams" && sd_bus_message_enter_container(response, 'v', "a(ua{sv})") > 0) {
      sd_bus_message_enter_container(response, 'a', "(ua{sv})");
      // Were there several streams, the node of the last would remain.
      while (sd_bus_message_enter_container(response, 'r', "ua{sv}") > 0) {
        sd_bus_message_read(response, "u", &results.node);
        ReadPosition(response);
        sd_bus_message_exit_container(response);
      }
      // The first call leaves the array and the second the variant around it.
      sd_bus_message_exit_container(response);
      sd_bus_message_exit_container(response);
    } else {
      sd_bus_message_skip(response, "v");
    }
    if (sd_bus_message_exit_container(response) < 0) return;
  }
}

// Has to go through all properties, even after the position is found, or the caller couldn't leave
// the stream's structure. Without a position the old x and y stay.
void PortalSession::ReadPosition(sd_bus_message* stream) {
  const char* name = nullptr;
  sd_bus_message_enter_container(stream, 'a', "{sv}");
  while (sd_bus_message_enter_container(stream, 'e', "sv") > 0) {
    sd_bus_message_read(stream, "s", &name);
    if (std::string_view(name) != "position" || sd_bus_message_read(stream, "v", "(ii)", &results.x, &results.y) <= 0)
      sd_bus_message_skip(stream, "v");
    sd_bus_message_exit_container(stream);
  }
  sd_bus_message_exit_container(stream);
}

int PortalSession::OpenPipeWire() {
  const Message call = NewCall("OpenPipeWireRemote");
  // The 0 is the number of options that follow, so the array is empty.
  sd_bus_message_append(call.get(), "oa{sv}", results.session.c_str(), 0);
  sd_bus_message* reply = nullptr;
  const int error = sd_bus_call(bus.Get(), call.get(), 0, nullptr, &reply);
  const Message owner(reply);
  int file = -1; // the message's own
  if (error < 0 || sd_bus_message_read(reply, "h", &file) <= 0) Fail("NO CONNECTION TO PIPEWIRE", error);
  // The message closes its own descriptor when it is freed at the return. The caller gets a
  // duplicate, which it has to close and which programs started later don't inherit.
  return file < 0 ? -1 : fcntl(file, F_DUPFD_CLOEXEC, 0);
}

bool PortalSession::IsClosed(sd_bus_message* message) const {
  return sd_bus_message_is_signal(message, SessionInterface, "Closed") &&
         results.session == sd_bus_message_get_path(message);
}

// This can take about a second, as AwaitReason waits for GNOME to show a reason, and messages it
// reads meanwhile reach only Gnome.
bool PortalSession::ReportCloser() {
  const bool isByDesktop = gnome.AwaitReason(stop);
  CompanionLog("Capture( Desktop ) THE %s HAS ENDED THE SHARING", isByDesktop ? "DESKTOP" : "USER");
  return isByDesktop;
}

// Never waits, but empties the queue: sd-bus may have read several messages at once, and for those
// left over the file would not become readable again.
PortalSession::State PortalSession::ReadMessages() {
  while (true) {
    const std::optional<Message> message = bus.Next();
    if (!message) return State::Lost;
    if (!*message) return State::Open;
    gnome.Note(message->get());
    if (IsClosed(message->get())) return ReportCloser() ? State::ClosedByDesktop : State::ClosedByUser;
  }
}

} // namespace orva::wayland
