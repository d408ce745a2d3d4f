// These are the properties and PTZ commands of an NDI sender. Each request has a connection of its own, so it doesn't
// wait behind the frames, and a host may make it inside any callback.
#pragma once

#include "companions/net/blocking_tcp.h"
#include "companions/net/endpoint.h"
#include "engine/network/ndi/messages.h"
#include "engine/network/source/input.h"

#include <mutex>

namespace orva::source {

class NdiProperties : public SenderProperties {
 public:
  struct Sender {
    net::Endpoint endpoint;
    uint8_t session = 0;
  };

  explicit NdiProperties(net::AbortCheck isClosed) : isClosed(std::move(isClosed)) {}
  void SetSender(std::optional<Sender> connected); // none: the connection has ended

  std::optional<std::string> Get(std::string_view name) override;
  bool Set(std::string_view name, std::string_view value) override;

 private:
  std::optional<std::string> Ask(ndi::Type type, const ndi::Property& property);
  std::optional<std::string> Ask(ndi::Type type, const std::string& payload);

  const net::AbortCheck isClosed;
  std::mutex lock; // guards the sender
  std::optional<Sender> sender;
};

} // namespace orva::source
