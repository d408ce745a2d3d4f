// Hands tasks from any thread to an object that lives on an event loop. Those that arrive after the object has gone are
// dropped, so they may refer to it.
#pragma once

#include "companions/net/event_loop.h"

namespace orva::webrtc {

// A mailbox is a member of that object, and is destroyed on the loop's thread.
class Mailbox {
 public:
  class Address {
   public:
    void Post(net::Task task) const {
      poster.Post([owner = owner, task = std::move(task)] {
        if (!owner.expired()) task();
      });
    }

   private:
    friend Mailbox;
    net::EventLoop::Poster poster;
    std::weak_ptr<const void> owner;
  };

  explicit Mailbox(const net::EventLoop& loop) {
    address.poster = loop.MakePoster();
    address.owner = token;
  }
  Mailbox(const Mailbox&) = delete;
  Mailbox& operator=(const Mailbox&) = delete;

  Address GetAddress() const { return address; } // for a callback that may outlive the object
  void Post(net::Task task) const { address.Post(std::move(task)); }

 private:
  const std::shared_ptr<const void> token = std::make_shared<char>();
  Address address;
};

} // namespace orva::webrtc
