// Implements the room server. Everything but the listener's events happens on one event loop.
#include "companions/log.h"
#include "companions/net/encoding.h"
#include "companions/net/url.h"
#include "companions/net/web_socket.h"
#include "companions/webrtc/listener_thread.h"
#include "companions/webrtc/mailbox.h"
#include "companions/webrtc/messages.h"

#include <list>

namespace orva::webrtc {
namespace {

// Added together, these let the HTTP server hold 1,064 connections, so even a room of 1,000
// members leaves 64 for peers that have yet to log in.
constexpr size_t MostMembers = 1000, MostWithoutLogin = 64;
// While more than these 16 MiB wait for the listener, LogIn turns newcomers away. Members who are
// already in stay.
constexpr size_t MostListenerBacklog = 16 << 20;
// With more waiting than this, a member is passed nothing from the others. If they could fill its socket, they could
// have it dropped.
constexpr size_t MostRelayBacklog = net::WebSocket::MaxUnsentBytes / 4;
constexpr net::Milliseconds LoginLimit{10'000};
constexpr std::string_view RelayedTypes[] = {"offer", "answer", "candidate", "bye", "sessions", "private"};

// Any page that a browser has open could join from inside the network, so only known ones may. Browsers name a page by
// its origin; other programs send none. "null" stands for a local file, but also for parts of any page.
bool IsFromKnownPage(const net::HttpRequest& request, std::string_view knownOrigins) {
  // Besides the named origins, a page is known if its host is the very address that this request
  // has reached, whatever the port. A page from "localhost" counts only on a connection that came
  // in over loopback.
  const std::string_view origin = request.Header("Origin");
  if (origin.empty()) return true;
  for (const std::string_view allowed : net::Split(knownOrigins, ','))
    if (net::EqualsIgnoringCase(allowed, origin)) return true;
  const std::optional<net::Url> page = net::ParseUrl(origin);
  const std::string& own = request.local.address;
  return page && (page->host == own || (page->host == "localhost" && own.starts_with("127.")));
}

std::string ReadKnownOrigins() {
  // getenv returns null for an unset variable, and a string can't be built from null.
  const char* const named = std::getenv("ORVA_ROOM_ORIGINS");
  return named ? named : "";
}

// This is one connection, logged in or not. The socket's handlers, the login timer and pending
// answers hold references to it, so it must stay at one address.
struct Visitor {
  explicit Visitor(net::EventLoop& loop) : loginTimer(loop), mailbox(loop) {}

  Member member; // without an id until it has logged in, and again once it has left
  std::unique_ptr<net::WebSocket> socket;
  // PassToListener raises this, and it falls again when the answer is sent.
  size_t openRequests = 0;
  net::Timer loginTimer;
  Mailbox mailbox;
};

class RoomServer final : public Room {
 public:
  // A limit of 0 gives 1,000 members, and so does 5,000, while 20 stays 20.
  RoomServer(uint32_t memberLimit, std::weak_ptr<RoomListener> listener)
      : memberLimit(memberLimit ? std::min<size_t>(memberLimit, MostMembers) : MostMembers),
        events("orva-room-event", std::move(listener)) {}
  ~RoomServer() override { Close(); }

  bool Listen(uint16_t port) {
    loop.Call([&] {
      const auto admit = [this](const net::HttpExchange& exchange) { Admit(exchange); };
      http = net::HttpServer::Open(loop, {.address = "", .port = port}, admit,
                                   {.maxBodyBytes = 0, .maxConnections = MostMembers + MostWithoutLogin});
    });
    return http != nullptr;
  }

  void Close() override {
    // The events are closed first. The server goes before the visitors, so that nobody is admitted
    // meanwhile, and the pointers in `members` go before what they point to. After an explicit
    // Close the destructor runs this once more, on empty containers.
    events.Close();
    loop.Call([this] {
      http.reset();
      members.clear();
      visitors.clear();
    });
  }

 private:
  void Admit(const net::HttpExchange& exchange) {
    if (!IsFromKnownPage(exchange.Request(), knownOrigins)) {
      CompanionLog("[WEBRTC] a page is refused, since ORVA_ROOM_ORIGINS does not name its origin");
      return exchange.Respond({.status = 403});
    }
    // The visitor has to exist before its socket, since the handlers refer to it. If no socket
    // results, it is still the last in the list, so pop_back removes the right one.
    Visitor& visitor = visitors.emplace_back(loop);
    visitor.socket = net::WebSocket::Accept(
        loop, exchange,
        {.onText = [this, &visitor](std::string_view text) { Receive(visitor, ParseMessage(text)); },
         .onClosed = [this, &visitor] { Remove(visitor); }});
    if (!visitor.socket) return visitors.pop_back();
    visitor.loginTimer.Start(LoginLimit, [this, &visitor] { Expel(visitor, "no login"); });
  }

  // Until the login, nothing but a login is accepted. A second login matches none of the later
  // cases, so it expels the member.
  void Receive(Visitor& visitor, const Message& message) {
    const std::string type = TextField(message, "type");
    if (visitor.member.id == NoMember && type == "login")
      LogIn(visitor, TextField(message, "name"));
    else if (visitor.member.id == NoMember)
      Expel(visitor, "a message before the login");
    else if (type == "get" || type == "set")
      PassToListener(visitor, message, type == "set");
    else if (std::ranges::count(RelayedTypes, type))
      Relay(visitor, message);
    else
      Expel(visitor, "a malformed message");
  }

  void LogIn(Visitor& visitor, const std::string& name) {
    if (!IsName(name)) return Expel(visitor, "a name that is not allowed");
    // Ids only rise and are never reused, so a late message for a member who has left can't reach
    // a newcomer. At INT32_MAX the next one would overflow.
    if (members.size() >= memberLimit || lastId == INT32_MAX) return Expel(visitor, "the room is full");
    if (events.BacklogBytes() > MostListenerBacklog) return Expel(visitor, "the room is busy");
    visitor.loginTimer.Cancel();
    visitor.member = {++lastId, name};
    // The newcomer enters `members` only after the welcome and the "joined" message, so it appears
    // in neither. When member 2 logs in, its welcome lists member 1, and only member 1 hears that
    // 2 has joined.
    Message others = Message::array();
    for (const auto& [id, other] : members) others.push_back({{"id", id}, {"name", other->member.name}});
    visitor.socket->Send(FormatMessage({{"type", "welcome"}, {"id", lastId}, {"members", others}}));
    TellMembers({{"type", "joined"}, {"id", lastId}, {"name", name}});
    members[lastId] = &visitor;
    events.Post([member = visitor.member](RoomListener& listener) { listener.OnMemberJoined(member); });
  }

  void Relay(Visitor& visitor, Message message) {
    const MemberId to = IdField(message, "to");
    message.erase("to");
    // This replaces any "from" that the sender wrote, so the receiver learns who really sent it.
    // The size is checked afterwards, since the new field can lengthen the text.
    message["from"] = visitor.member.id;
    const std::string text = FormatMessage(message);
    if (to == NoMember || text.size() > net::WebSocket::MaxMessageBytes) return Expel(visitor, "a malformed message");
    const auto target = members.find(to);
    if (target == members.end()) return; // it has just left, as the sender is about to learn
    if (target->second->socket->UnsentBytes() <= MostRelayBacklog) target->second->socket->Send(text);
  }

  void PassToListener(Visitor& visitor, const Message& request, bool isSet) {
    const std::string name = TextField(request, "name"), value = TextField(request, "value");
    if (!IsName(name) || !IsValue(value)) return Expel(visitor, "a malformed property");
    // RoomClient keeps to the same limit by queueing its requests.
    if (++visitor.openRequests > MostOpenRequests) return Expel(visitor, "too many requests at once");
    const Message reply = {{"type", "property"}, {"request", NumberField(request, "request").value_or(0)}};
    // This runs among the listener's events and must not touch the visitor, which belongs to the
    // loop. Hence it has its own copies of the id and the texts, and only the task that it posts
    // home uses the reference. A "set" is answered too, but without a value.
    const auto serve = [=, &visitor, id = visitor.member.id, home = visitor.mailbox.GetAddress()](RoomListener& host) {
      Message filled = reply;
      if (isSet)
        host.OnSetProperty(id, name, value);
      else
        filled["value"] = host.OnGetProperty(id, name);
      home.Post([&visitor, text = FormatMessage(filled)] {
        --visitor.openRequests;
        visitor.socket->Send(text);
      });
    };
    events.Post(serve, value.size());
  }

  void TellMembers(const Message& message) {
    const std::string text = FormatMessage(message);
    for (const auto& [id, visitor] : members) visitor->socket->Send(text);
  }

  // The peer stays among the visitors until it has had time to read why.
  void Expel(Visitor& visitor, const char* reason) {
    visitor.socket->Refuse(reason);
    LogOut(visitor);
  }

  // Expel and Remove may both call this for one visitor. The first call clears the id, so the
  // second finds nothing to erase and announces nothing. The member is erased before the others
  // are told, so it isn't sent its own departure.
  void LogOut(Visitor& visitor) {
    const MemberId id = std::exchange(visitor.member.id, NoMember);
    if (!members.erase(id)) return;
    TellMembers({{"type", "left"}, {"id", id}, {"lost", visitor.socket->IsSilent()}});
    events.Post([id](RoomListener& listener) { listener.OnMemberLeft(id); });
  }

  // The visitor must be logged out first, or `members` would keep a pointer to a destroyed object.
  void Remove(Visitor& visitor) {
    LogOut(visitor);
    visitors.remove_if([&](const Visitor& other) { return &other == &visitor; });
  }

  const std::string knownOrigins = ReadKnownOrigins();
  const size_t memberLimit;
  ListenerThread<RoomListener> events;
  net::EventLoop loop{"orva-room"};
  std::unique_ptr<net::HttpServer> http;
  // A list, unlike a vector, leaves the others in place when one is added or removed.
  std::list<Visitor> visitors; // oldest first
  // These point into `visitors`, and hold only those who are logged in.
  std::map<MemberId, Visitor*> members;
  MemberId lastId = 0;
};

} // namespace

std::unique_ptr<Room> Room::Open(uint16_t port, uint32_t memberLimit, std::weak_ptr<RoomListener> listener) {
  auto room = std::make_unique<RoomServer>(memberLimit, std::move(listener));
  return room->Listen(port) ? std::move(room) : nullptr;
}

} // namespace orva::webrtc
