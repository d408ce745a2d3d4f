/*
 * Keeps a connection to a room server, a list of the other members, and the requests that await an
 * answer. LogIn connects and sends the name; the room's welcome then supplies our id, and until it
 * arrives nothing else is accepted. After that, Receive updates the members, completes requests
 * and hands relayed messages to the handlers. Ask runs on other threads and meets the loop only
 * through posted tasks and a promise, while a lock guards the member list for readers anywhere.
 * Both a failed login and a lost connection end in Lose.
 */
#include "companions/webrtc/room_client.h"

#include "companions/log.h"
#include "companions/net/blocking_tcp.h"

namespace orva::webrtc {
namespace {

// This bounds what a room can make us store. RoomServer itself admits at most 1,000.
constexpr size_t MostMembers = 10'000;
constexpr net::Milliseconds ConnectLimit = std::chrono::minutes(2);

} // namespace

void RoomClient::LogIn(const std::string& host, uint16_t port, const std::string& name) {
  // The attempt blocks the loop, so a posted task couldn't stop it. That is why the abort flag is
  // atomic and polled from here.
  net::BlockingTcp tcp(ConnectLimit, [this] { return isAborted.load(); });
  auto connection = tcp.Connect(host, port, "") ? net::TcpConnection::Adopt(loop, tcp.Release()) : nullptr;
  if (!connection) return Lose(tcp.ErrorText().c_str());
  socket = net::WebSocket::Open(loop, std::move(connection), net::Endpoint{host, port}.Text(),
                                {.onText = [this](std::string_view text) { Receive(ParseMessage(text)); },
                                 .onClosed = [this] { Lose("the connection has ended"); },
                                 .onOpen =
                                     [this, name] {
                                       socket->Send(FormatMessage({{"type", "login"}, {"name", name}}));
                                     }});
}

// Each waiting Ask gets a null message and returns at once instead of sitting out its limit. This
// includes requests that are still unsent, since they have a promise as well.
void RoomClient::Leave() {
  socket.reset();
  ownId = NoMember;
  unsentRequests.clear(), openRequests = 0;
  for (const auto& [number, reply] : std::exchange(requests, {})) reply->set_value(nullptr);
}

void RoomClient::Lose(const char* reason) {
  CompanionLog("[WEBRTC] not in the room: %s", reason);
  // The id is cleared before any handler runs, so a SendTo from a handler does nothing. Then the
  // members are reported one by one, and onLost comes last.
  Leave();
  while (const auto member = MemberAfter(NoMember)) RemoveMember(member->id);
  handlers.onLost();
}

std::optional<Member> RoomClient::MemberAfter(MemberId id) const {
  const std::lock_guard guard(lock);
  // A caller can walk the list without holding the lock, even if `id` has left meanwhile. With
  // members 3 and 7, asking after 3 or after 5 gives 7, and after 7 nothing.
  const auto next = members.upper_bound(id);
  return next == members.end() ? std::nullopt : std::optional(Member{next->first, next->second});
}

bool RoomClient::HasMember(MemberId id) const {
  const std::lock_guard guard(lock);
  return members.contains(id);
}

std::string RoomClient::NameOf(MemberId id) const {
  const std::lock_guard guard(lock);
  const auto found = members.find(id);
  return found == members.end() ? "" : found->second;
}

void RoomClient::SendTo(MemberId to, Message message) {
  message["to"] = to;
  // An id implies a socket: Welcome sets the id on a message from the socket, and Leave clears
  // both.
  if (ownId != NoMember) socket->Send(FormatMessage(message));
}

std::optional<Message> RoomClient::Ask(Message request, net::Milliseconds limit) {
  // Numbers start at 1, so a reply without a number, which is read as 0, matches no request.
  const uint64_t number = ++lastRequest;
  request["request"] = number;
  // The promise is shared because Ask may give up while the loop still holds it.
  const auto reply = std::make_shared<std::promise<Message>>();
  std::future<Message> result = reply->get_future();
  loop.Post([this, number, reply, text = FormatMessage(request)] {
    if (ownId == NoMember) return reply->set_value(nullptr);
    requests[number] = reply;
    unsentRequests.push_back(text);
    SendRequests();
  });
  if (result.wait_for(limit) == std::future_status::ready) return result.get();
  // The text may still be queued, and is then sent all the same. Its answer finds no promise, but
  // it does free its place in `openRequests`.
  loop.Post([this, number] { requests.erase(number); });
  return std::nullopt;
}

void RoomClient::SendRequests() {
  for (; openRequests < MostOpenRequests && !unsentRequests.empty(); ++openRequests) {
    socket->Send(unsentRequests.front());
    unsentRequests.pop_front();
  }
}

void RoomClient::Receive(const Message& message) {
  const std::string type = TextField(message, "type");
  if (type.empty()) return Lose("a malformed message");
  if (ownId == NoMember) return Welcome(message);
  if (type == "joined") {
    if (const auto member = AddMember(message)) handlers.onJoined(*member);
  } else if (type == "left") {
    RemoveMember(IdField(message, "id"), message.contains("lost") && message["lost"] == true);
  } else if (type == "property") {
    // The place is freed before SendRequests runs, so that the next request can take it. The check
    // keeps an unexpected reply from wrapping the count below 0.
    if (openRequests) --openRequests;
    SendRequests();
    // Extracting the entry ensures that a promise is set only once, even if a reply is repeated.
    if (const auto node = requests.extract(NumberField(message, "request").value_or(0)))
      node.mapped()->set_value(message);
  } else if (const MemberId from = IdField(message, "from"); HasMember(from)) {
    handlers.onRelayed(from, type, message);
  }
}

void RoomClient::Welcome(const Message& message) {
  const auto others = message.find("members");
  const MemberId id = IdField(message, "id");
  if (TextField(message, "type") != "welcome" || id == NoMember || others == message.end())
    return Lose("a malformed welcome");
  // AddMember skips our own id, so that must be known first. Those who are already there cause no
  // onJoined; by the time of onLoggedIn they are all in the list.
  ownId = id;
  for (const Message& other : *others) AddMember(other);
  handlers.onLoggedIn(id);
}

std::optional<Member> RoomClient::AddMember(const Message& fields) {
  const Member member = {IdField(fields, "id"), TextField(fields, "name")};
  if (member.id == NoMember || member.id == ownId || !IsName(member.name)) return std::nullopt;
  const std::lock_guard guard(lock);
  // A known id keeps its old name and returns nothing, so onJoined isn't called twice for it.
  const bool isNew = members.size() < MostMembers && members.emplace(member.id, member.name).second;
  return isNew ? std::optional(member) : std::nullopt;
}

void RoomClient::RemoveMember(MemberId id, bool isLost) {
  // The lock is released at the end of this statement. The handler may therefore call HasMember or
  // NameOf, which would deadlock otherwise.
  if (const std::lock_guard guard(lock); !members.erase(id)) return;
  handlers.onLeft(id, isLost);
}

} // namespace orva::webrtc
