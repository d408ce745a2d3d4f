/*
 * Gets leave to capture a monitor by three requests to the portal, CreateSession, SelectSources
 * and Start, each sent only once the one before it is granted. Ask sends them through Request,
 * Await turns the signal that answers each into an Answer, and ReadResults puts what that signal
 * carries into `results`. The session handle, the PipeWire node and the restore token come from
 * there, so OpenPipeWire is of use only after a grant. From then on the owner polls File and calls
 * ReadMessages to learn of the session's end.
 */
#include "companions/engine/capture/wayland/portal.h"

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

// Adds one entry to the options, so the message's a{sv} array must be open, as it is inside
// Request.
void AddOption(sd_bus_message* call, const char* name, uint32_t value) {
  sd_bus_message_append(call, "{sv}", name, "u", value);
}
void AddOption(sd_bus_message* call, const char* name, const std::string& value) {
  sd_bus_message_append(call, "{sv}", name, "s", value.c_str());
}

// A portal that ends has forgotten what it was asked, and never answers.
bool IsEndOfPortal(sd_bus_message* message) {
  // The signal carries a name, its old owner and its new one; an empty new owner means that nobody
  // holds the name now. With the portal's name, (":1.42", "") is an end, while ("", ":1.57") is a
  // start and gives false. The kind of signal is checked first, because reading moves the position
  // in the message.
  const char *name = nullptr, *before = nullptr, *now = nullptr;
  return message && sd_bus_message_is_signal(message, BusItself, OwnerChange) &&
         sd_bus_message_read(message, "sss", &name, &before, &now) > 0 && std::string_view(name) == Service && !*now;
}

// A call that fails leaves the 0, so callers take 0 for a missing property, be it a version or a
// set of bits.
uint32_t ReadProperty(sd_bus* bus, const char* name) {
  uint32_t value = 0;
  sd_bus_get_property_trivial(bus, Service, Object, ScreenCast, name, nullptr, 'u', &value);
  return value;
}

} // namespace

bool HasPortal() {
  constexpr uint64_t LongestAnswer = 5'000'000; // microseconds; the service may have to be started
  sd_bus* connection = nullptr;
  if (sd_bus_open_user(&connection) < 0) return false;
  const std::unique_ptr<sd_bus, FreeWith<sd_bus_close_unref>> bus(connection);
  // This must precede the property call, which then waits 5 seconds at most.
  sd_bus_set_method_call_timeout(connection, LongestAnswer);
  return ReadProperty(connection, "version") != 0;
}

// Takes errors below 0, as sd-bus returns them, and plain errno constants alike, hence the abs. It
// returns Failed so that a caller can log and return in one statement.
PortalSession::Answer PortalSession::Fail(const char* what, int error) const {
  CompanionLog("Capture( Desktop ) FAIL!! %s: %s", what, std::strerror(std::abs(error)));
  return Answer::Failed;
}

bool PortalSession::Connect() {
  sd_bus* connection = nullptr;
  const int error = sd_bus_open_user(&connection);
  bus.reset(connection);
  if (error < 0) Fail("NO BUS OF THE USER, WHICH LEADS TO THE SCREEN OF A WAYLAND DESKTOP", error);
  return error >= 0;
}

// What is answered may come before the call that asked has returned, so this is called before all others.
bool PortalSession::Listen(const std::string& sender, const std::string& interface, const char* member,
                           const std::string& about) {
  std::string rule = "type='signal',sender='" + sender + "',interface='" + interface + "',member='" + member + "'";
  // For NameOwnerChanged this lets through only the signals whose first argument is the portal's
  // name. Without it, each program that joins or leaves the bus would wake this connection.
  if (!about.empty()) rule += ",arg0='" + about + "'";
  return sd_bus_call_method(bus.get(), BusItself, "/org/freedesktop/DBus", BusItself, "AddMatch", nullptr, nullptr, "s",
                            rule.c_str()) >= 0;
}

// The call has no arguments yet. Those before the options must be appended first, in the order of
// the method's signature, since Request puts the options at the end.
PortalSession::Message PortalSession::NewCall(const char* method) const {
  sd_bus_message* call = nullptr;
  sd_bus_message_new_method_call(bus.get(), &call, Service, Object, ScreenCast, method);
  return Message(call);
}

PortalSession::Answer PortalSession::Ask(std::string* restoreToken) {
  if (!Connect()) return Answer::Failed;
  if (!Listen(Service, RequestInterface, "Response") || !Listen(Service, SessionInterface, "Closed") ||
      !Listen(BusItself, BusItself, OwnerChange, Service))
    return Fail("THE USER'S BUS DOES NOT ANSWER", ETIMEDOUT);
  const uint32_t version = ReadProperty(bus.get(), "version");
  if (!version) return Fail("THIS DESKTOP HAS NO PORTAL (xdg-desktop-portal) THAT SHARES A SCREEN", ENOTSUP);

  const auto nameSession = [](sd_bus_message* call) { AddOption(call, "session_handle_token", std::string("orva")); };
  Answer answer = Request(NewCall("CreateSession"), nameSession);
  if (answer != Answer::Granted) return answer;

  Message select = NewCall("SelectSources"), start = NewCall("Start");
  sd_bus_message_append(select.get(), "o", results.session.c_str());
  answer = Request(std::move(select), [&](sd_bus_message* call) {
    AddOption(call, "types", Monitors);
    // The property is a set of bits: 7 & 2 gives 2, so the mode is asked for, but 5 & 2 gives 0
    // and the portal keeps its default.
    if (ReadProperty(bus.get(), "AvailableCursorModes") & PointerInPicture)
      AddOption(call, "cursor_mode", PointerInPicture);
    // Version 3 stops here and gets neither option below; version 4 gets both, or only the first
    // when there is no token yet.
    if (version < FirstVersionWithTokens) return;
    AddOption(call, "persist_mode", UntilRevoked);
    if (!restoreToken->empty()) AddOption(call, "restore_token", *restoreToken);
  });
  if (answer != Answer::Granted) return answer;

  sd_bus_message_append(start.get(), "os", results.session.c_str(), ""); // no window to which a dialog would belong
  answer = Request(std::move(start), [](sd_bus_message*) {});
  // The caller's token stays as it was unless all three requests are granted. If the portal then
  // sent none, it becomes empty.
  if (answer == Answer::Granted) *restoreToken = results.restoreToken;
  return answer;
}

// Every method returns a request at once. Its result comes as a signal, when the user has answered.
PortalSession::Answer PortalSession::Request(Message call, const std::function<void(sd_bus_message*)>& addOptions) {
  sd_bus_message_open_container(call.get(), 'a', "{sv}");
  // The counter gives each request of a session its own token: orva1 for CreateSession, orva2 for
  // SelectSources, orva3 for Start.
  AddOption(call.get(), "handle_token", "orva" + std::to_string(++requests));
  addOptions(call.get());
  sd_bus_message_close_container(call.get());

  sd_bus_error reason = SD_BUS_ERROR_NULL;
  sd_bus_message* reply = nullptr;
  // The 0 stands for the default time limit. That is enough even if the user takes long, because
  // the reply only names the request.
  const int error = sd_bus_call(bus.get(), call.get(), 0, &reason, &reply);
  const Message owner(reply);
  const char* request = nullptr;
  if (error >= 0 && sd_bus_message_read(reply, "o", &request) > 0) return Await(request);
  CompanionLog("Capture( Desktop ) FAIL!! THE PORTAL HAS REFUSED %s: %s", sd_bus_message_get_member(call.get()),
               reason.message ? reason.message : std::strerror(std::abs(error)));
  sd_bus_error_free(&reason);
  return Answer::Failed;
}

PortalSession::Answer PortalSession::Await(const std::string& request) {
  constexpr auto WithoutLimit = std::chrono::milliseconds(-1);
  while (true) {
    sd_bus_message* message = nullptr;
    // Processing comes before waiting, since signals that arrived during an earlier blocking call
    // are already queued in sd-bus, and polling the file would not show them. A result above 0
    // without a message means that sd-bus did some work of its own, so the loop goes round again.
    const int processed = sd_bus_process(bus.get(), &message);
    const Message owner(message);
    if (processed < 0) return Fail("THE USER'S BUS HAS GONE", processed);
    if (!processed && !stop.Wait(WithoutLimit, {File()})) return Answer::Failed;
    if (IsEnd(message)) return Answer::Refused;
    if (IsEndOfPortal(message)) return Fail("THE PORTAL HAS GONE", ECONNRESET);
    uint32_t code = 0;
    // The path tells whose response it is. One that belongs to another request is passed over, and
    // so is any other signal.
    if (!message || !sd_bus_message_is_signal(message, RequestInterface, "Response") ||
        request != sd_bus_message_get_path(message) || sd_bus_message_read(message, "u", &code) <= 0)
      continue;
    constexpr uint32_t Success = 0, Cancelled = 1;
    // Reading the code has left the position at the dictionary behind it, which is where
    // ReadResults has to begin.
    if (code == Success) ReadResults(message);
    if (code == Success) return Answer::Granted;
    CompanionLog("Capture( Desktop ) FAIL!! %s", code == Cancelled ? "THE USER DOES NOT SHARE THE SCREEN"
                                                                   : "THE PORTAL HAS FAILED TO SHARE THE SCREEN");
    return code == Cancelled ? Answer::Refused : Answer::Failed;
  }
}

// Each response brings only some of the keys, and `results` keeps what earlier ones brought. Every
// value must be read or skipped to its end, because a dictionary entry cannot be left halfway and
// the loop would give up at the exit below.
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
      while (sd_bus_message_enter_container(response, 'r', "ua{sv}") > 0) {
        // Should there be several streams, the node of the last one stays.
        sd_bus_message_read(response, "u", &results.node);
        sd_bus_message_skip(response, "a{sv}");
        sd_bus_message_exit_container(response);
      }
      // Two exits, for the array and then for the variant around it; the entry itself is left at
      // the end of the loop.
      sd_bus_message_exit_container(response);
      sd_bus_message_exit_container(response);
    } else {
      sd_bus_message_skip(response, "v");
    }
    if (sd_bus_message_exit_container(response) < 0) return;
  }
}

int PortalSession::OpenPipeWire() {
  const Message call = NewCall("OpenPipeWireRemote");
  sd_bus_message_append(call.get(), "oa{sv}", results.session.c_str(), 0);
  sd_bus_message* reply = nullptr;
  const int error = sd_bus_call(bus.get(), call.get(), 0, nullptr, &reply);
  const Message owner(reply);
  int file = -1; // the message's own
  if (error < 0 || sd_bus_message_read(reply, "h", &file) <= 0) Fail("NO CONNECTION TO PIPEWIRE", error);
  // The reply closes its descriptor when `owner` goes, so the caller gets a duplicate. It is not
  // inherited by programs that this process starts.
  return file < 0 ? -1 : fcntl(file, F_DUPFD_CLOEXEC, 0);
}

bool PortalSession::IsEnd(sd_bus_message* message) const {
  const bool isEnd = message && sd_bus_message_is_signal(message, SessionInterface, "Closed") &&
                     results.session == sd_bus_message_get_path(message);
  if (isEnd) CompanionLog("Capture( Desktop ) THE USER HAS ENDED THE SHARING");
  return isEnd;
}

// Empties the queue without blocking. Call it before each wait on File, as queued messages do not
// make the file readable again.
PortalSession::State PortalSession::ReadMessages() {
  while (true) {
    sd_bus_message* message = nullptr;
    const int processed = sd_bus_process(bus.get(), &message);
    const Message owner(message);
    if (processed < 0) return State::Lost;
    if (processed == 0) return State::Open;
    if (IsEnd(message)) return State::ClosedByUser;
  }
}

} // namespace orva::wayland
