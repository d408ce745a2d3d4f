// These are the connections of a server that speaks with its clients before it streams to them.
#pragma once

#include "engine/network/viewers.h"

namespace orva::network {

class Client : public std::enable_shared_from_this<Client> {
 public:
  using Clock = std::chrono::steady_clock;

  virtual ~Client() = default;
  virtual bool IsOverdue(Clock::time_point now) const = 0; // silent or trickling for too long

 protected:
  // Removes it from its list, which destroys it unless the caller holds it.
  void Forget() {
    const auto self = shared_from_this();
    if (list) list->remove(self);
  }

 private:
  friend class ClientList;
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

  void Add(const std::shared_ptr<Client>& client) {
    client->list = &clients;
    clients.push_back(client);
  }

 private:
  std::list<std::shared_ptr<Client>> clients;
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
