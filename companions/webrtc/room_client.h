// A room client is a member's connection to its room.
#pragma once

#include "companions/net/web_socket.h"
#include "companions/webrtc/messages.h"

#include <deque>
#include <future>

namespace orva::webrtc {

// It is used on its loop's thread, unless a method says otherwise.
class RoomClient {
 public:
  struct Handlers {
    std::function<void(MemberId ownId)> onLoggedIn;
    std::function<void(const Member&)> onJoined;
    // `isLost` means that the member may still be there: only the room doesn't reach it. This is also called for every
    // member when we lose the room.
    std::function<void(MemberId, bool isLost)> onLeft;
    std::function<void(MemberId from, const std::string& type, const Message&)> onRelayed;
    net::Task onLost; // the login has failed or ended
  };

  RoomClient(net::EventLoop& loop, Handlers handlers) : loop(loop), handlers(std::move(handlers)) {}

  // This holds the loop up while it connects, which only Abort ends.
  void LogIn(const std::string& host, uint16_t port, const std::string& name);
  void Abort() { isAborted = true; } // any thread
  void Leave();                      // calls no handler
  void Lose(const char* reason);

  MemberId OwnId() const { return ownId; }
  std::optional<Member> MemberAfter(MemberId id) const; // any thread
  bool HasMember(MemberId id) const;                    // any thread
  std::string NameOf(MemberId id) const;                // any thread; empty if there is no such member
  void SendTo(MemberId to, Message message);
  // Sends a request to the room itself, and waits. Call this on any thread but the loop's. The reply is null when the
  // room is lost.
  std::optional<Message> Ask(Message request, net::Milliseconds limit);

 private:
  void Receive(const Message& message);
  void Welcome(const Message& message);
  void SendRequests();
  std::optional<Member> AddMember(const Message& fields);
  void RemoveMember(MemberId id, bool isLost = false);

  net::EventLoop& loop;
  const Handlers handlers;
  std::atomic<bool> isAborted = false;
  std::atomic<uint64_t> lastRequest = 0;
  std::unique_ptr<net::WebSocket> socket;
  MemberId ownId = NoMember;
  std::map<uint64_t, std::shared_ptr<std::promise<Message>>> requests;
  std::deque<std::string> unsentRequests; // The room drops a member that has too many open at once.
  size_t openRequests = 0;

  mutable std::mutex lock; // guards the members
  std::map<MemberId, std::string> members;
};

} // namespace orva::webrtc
