// Turns HTTP requests into responses and calls of the handler. It has no socket and no thread.
#pragma once

#include "companions/net/http_message.h"
#include "companions/onvif/security.h"
#include "companions/onvif/server/model.h"

#include <mutex>

namespace orva::onvif {

class Device {
 public:
  using Clock = std::chrono::steady_clock;

  Device(Identity identity, RequestHandler& handler);

  // Any thread may call this.
  auto WithModel(auto&& use) {
    const std::lock_guard guard(lock);
    return use(model);
  }

  // Only one thread at a time may call this.
  net::HttpResponse Answer(const net::HttpRequest& request);
  // Stops the continuous moves whose time has come by `now`, and returns when that of the next one comes.
  std::optional<Clock::time_point> StopOverdueMoves(Clock::time_point now);

 private:
  std::optional<net::HttpResponse> RefuseLogin(const net::HttpRequest& request, Element header);
  std::string Run(const Operation& operation, XmlNamespace service, Element request, const net::Endpoint& local);

  RequestHandler& handler;
  const Account defaultAccount = DefaultAccount();
  net::Authenticator digests{"ONVIF", net::Authenticator::Scope::Server, /*acceptsBasic=*/false};
  TokenChecker tokens;

  std::mutex lock; // guards the model, never held while the handler is called
  Model model;
};

} // namespace orva::onvif
