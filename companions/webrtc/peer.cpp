// A peer is a member of a room, and holds one call at a time. The room, the call and the files share one event loop;
// media stay on GStreamer's threads.
#include "companions/log.h"
#include "companions/webrtc/call.h"

namespace orva::webrtc {
namespace {

constexpr net::Milliseconds PropertyLimit{5000};

class RoomPeer final : public Peer {
 public:
  RoomPeer(PeerSettings settings, std::shared_ptr<call::CallLink> link, std::weak_ptr<PeerListener> listener)
      : settings(std::move(settings)),
        link(std::move(link)),
        events("orva-rtc-event", std::move(listener)),
        room(loop,
             {.onLoggedIn = [this](MemberId id) { events.Post([id](PeerListener& host) { host.OnLoggedIn(id); }); },
              .onJoined = std::bind_front(&RoomPeer::OnJoined, this),
              .onLeft = std::bind_front(&RoomPeer::OnLeft, this),
              .onRelayed = std::bind_front(&RoomPeer::OnRelayed, this),
              .onLost = [this] { events.Post([](PeerListener& host) { host.OnLoginFailed(); }); }}),
        mailbox(std::in_place, loop),
        home(mailbox->GetAddress()) {}
  ~RoomPeer() override { Close(); }

  void LogIn() override {
    home.Post([this] { room.LogIn(settings.roomHost, settings.roomPort, settings.name); });
  }

  void Close() override {
    events.Close();
    room.Abort();
    loop.Call([this] {
      mailbox.reset();
      EndCall();
      room.Leave();
    });
  }

  std::optional<Member> MemberAfter(MemberId id) const override { return room.MemberAfter(id); }

  bool SendPrivateDescription(MemberId to, std::string description) override {
    if (!room.HasMember(to)) return false;
    home.Post([this, to, text = std::move(description)] { room.SendTo(to, {{"type", "private"}, {"sdp", text}}); });
    return true;
  }

  Reply GetProperty(const std::string& name, std::string& value) override {
    const std::optional<Message> reply = room.Ask({{"type", "get"}, {"name", name}}, PropertyLimit);
    if (reply) value = TextField(*reply, "value");
    return KindOf(reply);
  }

  Reply SetProperty(const std::string& name, const std::string& value) override {
    return KindOf(room.Ask({{"type", "set"}, {"name", name}, {"value", value}}, PropertyLimit));
  }

  void Connect(MemberId peer) override {
    home.Post([this, peer] { Dial(peer); });
  }

  void HangUp() override {
    home.Post([this] { EndCall(); });
  }

  void SendText(std::string text) override {
    home.Post([this, text = std::move(text)] {
      if (call) return call->SendText(text);
      CompanionLog("[WEBRTC] a text is not sent: there is no call");
      events.Post([](PeerListener& host) { host.OnTextSent(NoMember, false); });
    });
  }

  void SendFile(std::string path) override {
    home.Post([this, path = std::move(path)] {
      if (call) return call->SendFile(path);
      CompanionLog("[WEBRTC] the file %s is not sent: there is no call", path.c_str());
      events.Post([](PeerListener& host) { host.OnFileSent(NoMember, false); });
    });
  }

 private:
  static Reply KindOf(const std::optional<Message>& reply) {
    return !reply ? Reply::TimedOut : reply->is_null() ? Reply::NoRoom : Reply::Done;
  }

  void OnJoined(const Member& member) {
    events.Post([member](PeerListener& host) { host.OnMemberJoined(member); });
    if (events.BacklogBytes() > 2 * MostListenerBacklog) room.Lose("the host does not take its events");
  }

  void OnLeft(MemberId id, bool isLost) {
    if (call && call->PeerId() == id && !isLost) call.reset();
    events.Post([id](PeerListener& host) { host.OnMemberLeft(id); });
  }

  void OnRelayed(MemberId from, const std::string& type, const Message& message) {
    DropCallIfOver();
    if (type == "private") return TakePrivateDescription(from, message);
    const bool isNewCall = type == "offer" && !(call && call->IsMeant(from, message) && !call->IsRinging());
    if (isNewCall && !AcceptCall(from, NumberField(message, "call"))) return;
    if (call && call->IsMeant(from, message)) call->Take(type, message);
  }

  void TakePrivateDescription(MemberId from, const Message& message) {
    const std::string given = TextField(message, "sdpType"), type = IsName(given) ? given : "private";
    const std::string text = TextField(message, "sdp");
    if (events.BacklogBytes() > MostListenerBacklog / 2)
      return CompanionLog("[WEBRTC] a private description from %d is dropped: the host is behind", from);
    events.Post([=](PeerListener& host) { host.OnPrivateDescription(from, type, text); }, text.size());
  }

  void Dial(MemberId peer) {
    DropCallIfOver();
    if (call && call->PeerId() == peer) return;
    if (!MakesRoomFor(peer)) return ReportNoCall(peer, "another call is in progress");
    if (!room.HasMember(peer)) return ReportNoCall(peer, "there is no such member");
    if (BeginCall(peer, call::RandomSsrc(), /*isCaller=*/true)) call->Dial();
  }

  // Somebody who has lost the network, and loads the page anew, joins the room a second time.
  bool MakesRoomFor(MemberId other) {
    if (!call || call->PeerId() == other) return true;
    const bool isPresent = room.HasMember(call->PeerId()) && !call->IsSilent();
    if (isPresent || call->PeerName() != room.NameOf(other)) return false;
    call->Fail("its peer has come back as another member");
    call.reset();
    return true;
  }

  bool AcceptCall(MemberId from, std::optional<uint64_t> id) {
    const bool isHostBehind = events.BacklogBytes() > MostListenerBacklog;
    if (isHostBehind || !MakesRoomFor(from)) {
      CompanionLog("[WEBRTC] the call of %d is turned down: %s", from,
                   isHostBehind ? "the host does not take its events" : "another is in progress");
      Message bye = {{"type", "bye"}};
      if (id) bye["call"] = *id;
      room.SendTo(from, bye);
      return false;
    }
    // When two members call each other at once, the offer of the lower id stands.
    if (call && call->IsRinging() && room.OwnId() < from) return false;
    const std::unique_ptr<Call> ours = call && call->IsRinging() ? std::move(call) : nullptr;
    call.reset();
    if (!BeginCall(from, id, /*isCaller=*/false)) return false;
    if (ours) ours->YieldTo(*call);
    return true;
  }

  bool BeginCall(MemberId peer, std::optional<uint64_t> id, bool isCaller) try {
    call::RequireRoomForCall();
    const auto onOver = [this] { home.Post([this] { DropCallIfOver(); }); };
    call = std::make_unique<Call>(CallContext{loop, settings, link, room, events, onOver}, peer, id, isCaller);
    return true;
  } catch (const std::exception& error) {
    ReportNoCall(peer, error.what());
    return false;
  }

  void ReportNoCall(MemberId peer, const char* reason) {
    CompanionLog("[WEBRTC] no call with %d: %s", peer, reason);
    events.Post([peer](PeerListener& host) { host.OnCallSetUp(peer, false); });
  }

  void DropCallIfOver() {
    if (call && call->IsOver()) call.reset();
  }

  void EndCall() {
    if (call) call->HangUp();
    call.reset();
  }

  const PeerSettings settings;
  const std::shared_ptr<call::CallLink> link;
  ListenerThread<PeerListener> events;
  net::EventLoop loop{"orva-rtc"};
  RoomClient room;
  std::optional<Mailbox> mailbox; // empty once the peer is closed
  const Mailbox::Address home;
  std::unique_ptr<Call> call;
};

} // namespace

std::unique_ptr<Peer> Peer::Make(PeerSettings settings, std::shared_ptr<call::CallLink> link,
                                 std::weak_ptr<PeerListener> listener) {
  if (!Connection::IsAvailable()) return nullptr;
  return std::make_unique<RoomPeer>(std::move(settings), std::move(link), std::move(listener));
}

} // namespace orva::webrtc
