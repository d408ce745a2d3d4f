// These are the connections of a server that speaks with its clients before it streams to them.
#pragma once

#include "companions/net/places.h"
#include "engine/network/viewers.h"

#include <algorithm>

namespace orva::network {

class Client : public std::enable_shared_from_this<Client> {
 public:
  using Clock = std::chrono::steady_clock;

  virtual ~Client() = default;
  virtual const std::string& Address() const = 0;
  virtual bool IsPlaying() const = 0;
  virtual bool IsOverdue(Clock::time_point now) const = 0; // silent or trickling for too long

  net::Place PlaceHeld() const {
    return {IsPlaying() ? net::Place::Use::Stream
            : hasSpoken ? net::Place::Use::None
                        : net::Place::Use::Silent,
            owner, since};
  }

 protected:
  bool hasSpoken = false; // it has sent something

  bool HasPlace() const { return hasPlace; } // else it must not play, and only gets an answer that says so
  // Removes it from its list, which destroys it unless the caller holds it.
  void Forget() {
    const auto self = shared_from_this();
    if (list) list->remove(self);
  }

 private:
  friend class ClientList;
  const Clock::time_point since = Clock::now();
  uint64_t owner = 0;
  bool hasPlace = true;
  std::list<std::shared_ptr<Client>>* list = nullptr;
};

class ClientList {
 public:
  explicit ClientList(net::EventLoop& loop) : sweep(loop) {
    sweep.Repeat(std::chrono::milliseconds(500), [this] {
      const auto now = Client::Clock::now();
      clients.remove_if([now](const auto& client) { return client->IsOverdue(now); });
    });
  }

  bool MustNextWait(Client::Clock::time_point turn) { // for the listener
    return net::IsFull(clients.size(), MaxViewers, FewClients, /*hasCome=*/false) &&
           net::MustNextWait(clients, turn, PlaceOf);
  }
  // Drops a client for which there is no room.
  void Add(const std::shared_ptr<Client>& client) {
    client->owner = net::OwnerOf(client->Address());
    if (net::IsFull(clients.size(), MaxViewers, FewClients) && !MakeRoom(*client)) return;
    client->list = &clients;
    clients.push_back(client);
  }

 private:
  static constexpr size_t FewClients = 16;
  static net::Place PlaceOf(const std::shared_ptr<Client>& client) { return client->PlaceHeld(); }

  // Another client is dropped for the new one. Where all others are playing, a few new ones stay without a place.
  bool MakeRoom(Client& newcomer) {
    constexpr size_t MostWithoutPlace = 64;
    const auto withPlace = size_t(std::ranges::count_if(clients, [](const auto& other) { return other->hasPlace; }));
    const auto leaver = net::ChooseLeaver(clients, newcomer.owner, PlaceOf);
    if (leaver == clients.end()) {
      places = withPlace;
      newcomer.hasPlace = false;
      return !net::IsFull(clients.size() - withPlace, MostWithoutPlace, MostWithoutPlace);
    }
    newcomer.hasPlace = (*leaver)->hasPlace || withPlace < places;
    clients.erase(leaver);
    return true;
  }

  std::list<std::shared_ptr<Client>> clients;
  size_t places = 0; // when the last newcomer got none
  net::Timer sweep;
};

// A ReplyMeter sends a client the answers to its requests. One that keeps asking and never reads must not make them
// pile up.
class ReplyMeter {
 public:
  // Returns false when too much of this waits unread. The connection is to be ended then.
  [[nodiscard]] bool Send(net::TcpConnection& connection, std::string_view reply) {
    constexpr size_t MaxUnreadBytes = 128 << 10;
    unreadBytes = connection.UnsentBytes() ? unreadBytes + reply.size() : 0;
    connection.Send(reply);
    return unreadBytes <= MaxUnreadBytes;
  }
  void OnDrained() { unreadBytes = 0; }

 private:
  size_t unreadBytes = 0;
};

} // namespace orva::network
