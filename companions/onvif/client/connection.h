// Sends SOAP requests to one device, and learns its service addresses, its clock and the kind of login that it wants.
#pragma once

#include "companions/http_client/http_client.h"
#include "companions/net/url.h"
#include "companions/onvif/description.h"
#include "companions/onvif/soap.h"

#include <atomic>
#include <map>
#include <mutex>
#include <set>

namespace orva::onvif {

struct Reply {
  enum class Outcome {
    Success,
    Fault,        // the device has refused, some with no more than an HTTP status
    Broken,       // the connection or the reply; other requests may still work
    Unanswered,   // in time; the same holds
    Unauthorized, // the login is refused
    NoContact     // unreachable, not trusted or canceled: other requests are not worth the wait
  } outcome = Outcome::Broken;
  std::string reason = {};
  std::optional<IncomingMessage> message = {};

  explicit operator bool() const { return outcome == Outcome::Success; }
  Element Payload() const { return *this ? message->Payload() : Element(); }
};

// Any thread may use a connection, and no request waits for another.
class Connection {
 public:
  using Fill = std::function<void(Writer request)>;
  using IsCanceled = std::function<bool()>;
  // How far the device's clock is ahead of ours, for the time in a token; nothing for a login without a token. Either
  // way, an HTTP Digest challenge is answered.
  using Login = std::optional<std::chrono::milliseconds>;

  Connection(net::Url deviceService, Account account);

  Reply Send(XmlNamespace service, const char* operation, const Fill& fill = {}, const IsCanceled& isCanceled = {});
  Reply ReadClock(const IsCanceled& isCanceled);
  // Takes over where the device says a service is, given where it says its device service is.
  void SetAddress(XmlNamespace service, const std::string& reported, const std::string& reportedDeviceService);
  // Returns the address of a stream as we can reach it.
  std::string ReachableStream(std::string uri) const;
  void CancelRequests() { ++generation; }

 private:
  struct Knowledge {
    std::map<std::string, std::string> addresses; // by namespace; the other services are asked at the device service
    std::set<std::string> ownHosts;               // by which the device names itself
    Login login{0};
  };

  Knowledge Known() const;
  Reply AskForClock(const IsCanceled& isCanceled);
  Reply Attempt(XmlNamespace service, const char* operation, const Fill& fill, Login login,
                const IsCanceled& isCanceled);
  http_client::Response Post(const http_client::Request& request);
  bool Trusts(const std::string& fingerprint) const;

  const net::Url deviceService;
  const Account account;
  std::atomic<uint32_t> generation = 0;

  mutable std::mutex lock; // guards the rest, never held during a request
  Knowledge knowledge;
  std::unique_ptr<http_client::HttpClient> idleClient;
};

} // namespace orva::onvif
