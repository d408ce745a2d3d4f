#include "companions/onvif/client/connection.h"

#include "companions/log.h"
#include "companions/net/certificates.h"
#include "companions/onvif/security.h"

namespace orva::onvif {
namespace {

using Outcome = Reply::Outcome;

constexpr std::chrono::seconds StallLimit{10}, RequestLimit{20};
constexpr std::string_view LongestRequest = "GetProfiles"; // which a recorder first has to put together
constexpr std::chrono::seconds NoticeableDrift{2};

// Devices differ in the level at which they name a refused login.
Reply ReadFault(Element fault) {
  Reply reply{Outcome::Fault, fault["faultcode"].Text()};
  for (Element code = fault["Code"]; code; code = code["Subcode"]) reply.reason += " " + code["Value"].Text();
  for (const char* word : {"NotAuthorized", "FailedAuthentication", "InvalidSecurity", "MessageExpired"})
    if (reply.reason.find(word) != std::string::npos) reply.outcome = Outcome::Unauthorized;
  std::erase_if(reply.reason, [](unsigned char c) { return c < ' '; });
  reply.reason = "fault" + reply.reason.substr(0, 200);
  return reply;
}

Reply ReadReply(const http_client::Response& response, const std::string& expected) {
  using Http = http_client::Outcome;
  if (response.outcome == Http::Failed) return {Outcome::Broken, response.error};
  if (response.outcome == Http::TimedOut) return {Outcome::Unanswered, response.error};
  if (response.outcome != Http::Answered) return {Outcome::NoContact, response.error};
  if (response.status == 401) return {Outcome::Unauthorized, "the login is refused"};
  auto message = IncomingMessage::Parse(response.body);
  if (message && message->Payload().Name() == "Fault") return ReadFault(message->Payload());
  if (response.status != 200) return {Outcome::Broken, "HTTP status " + std::to_string(response.status)};
  if (!message || message->Payload().Name() != expected) return {Outcome::Broken, "the reply is not the expected one"};
  return {Outcome::Success, "", std::move(message)};
}

std::optional<UtcTime> ReadTime(Element element) {
  const auto field = [&](const char* group, const char* name) { return element[group][name].Text(); };
  return ParseDateTime(field("Date", "Year") + "-" + field("Date", "Month") + "-" + field("Date", "Day") + "T" +
                       field("Time", "Hour") + ":" + field("Time", "Minute") + ":" + field("Time", "Second"));
}

} // namespace

Connection::Connection(net::Url deviceService, Account account)
    : deviceService(std::move(deviceService)), account(std::move(account)) {}

Reply Connection::Send(XmlNamespace service, const char* operation, const Fill& fill, const IsCanceled& isCanceled) {
  const IsCanceled isOver = [&, begun = generation.load()] {
    return generation != begun || (isCanceled && isCanceled());
  };
  const Knowledge before = Known();
  Reply reply = Attempt(service, operation, fill, before.login, isOver);
  // The device's clock may have been set since, or it may want the other kind of login.
  if (reply.outcome == Outcome::Unauthorized && before.login == Login::Token && ReadClock(isOver) &&
      std::chrono::abs(Known().clockOffset - before.clockOffset) > NoticeableDrift)
    reply = Attempt(service, operation, fill, Login::Token, isOver);
  if (reply.outcome == Outcome::Unauthorized) {
    const Login other = before.login == Login::Token ? Login::HttpOnly : Login::Token;
    Reply second = Attempt(service, operation, fill, other, isOver);
    if (second || second.outcome == Outcome::Fault) reply = std::move(second);
    const std::lock_guard guard(lock);
    if (reply) knowledge.login = other;
  }
  if (!reply) CompanionLog("[ONVIF] %s at %s failed: %s", operation, deviceService.host.c_str(), reply.reason.c_str());
  return reply;
}

// A token is only good within seconds or minutes of the device's own time, which is often years off.
Reply Connection::ReadClock(const IsCanceled& isCanceled) {
  Reply reply = Attempt(ns::Device, "GetSystemDateAndTime", {}, Login::HttpOnly, isCanceled);
  if (const auto time = ReadTime(reply.Payload()["SystemDateAndTime"]["UTCDateTime"])) {
    const std::lock_guard guard(lock);
    knowledge.clockOffset = *time - UtcNow();
  }
  return reply;
}

// Only the path is trusted, and a port that differs from the device service's. Behind a router a camera reports its
// private address, and a hostile one could name any host to have the login sent there.
void Connection::SetAddress(XmlNamespace service, const std::string& reported,
                            const std::string& reportedDeviceService) {
  const auto first = [](const std::string& list) { return list.substr(0, list.find(' ')); }; // one for each adapter
  const auto given = net::ParseUrl(first(reported)), reference = net::ParseUrl(first(reportedDeviceService));
  if (!given) return;
  net::Url url = deviceService;
  url.path = given->path;
  url.query = given->query;
  if (reference && given->scheme == url.scheme && reference->scheme == url.scheme &&
      given->HttpPort() != reference->HttpPort())
    url.port = given->HttpPort();
  const std::lock_guard guard(lock);
  knowledge.addresses[service.uri] = url.WithoutLogin();
}

Connection::Knowledge Connection::Known() const {
  const std::lock_guard guard(lock);
  return knowledge;
}

Reply Connection::Attempt(XmlNamespace service, const char* operation, const Fill& fill, Login login,
                          const IsCanceled& isCanceled) {
  const Knowledge known = Known();
  OutgoingMessage message({service, ns::Schema});
  const Writer payload = message.Body().Add(service(operation));
  if (fill) fill(payload);
  if (login == Login::Token) WriteUsernameToken(message.Header(), account, UtcNow() + known.clockOffset);
  const std::string body = message.Text(), action = std::string(service.uri) + "/" + operation;
  const auto address = known.addresses.find(service.uri);
  const http_client::Request request{
      .url = address == known.addresses.end() ? deviceService.WithoutLogin() : address->second,
      .headers = {std::string("Content-Type: ") + SoapContentType + "; action=\"" + action + "\""},
      .body = body,
      .digestLogin = account,
      .stallLimit = operation == LongestRequest ? RequestLimit : StallLimit,
      .totalLimit = RequestLimit,
      .shouldContinue = [&](uint64_t) { return !isCanceled(); },
      .trustsCertificate = [this](const std::string& fingerprint) { return Trusts(fingerprint); }};
  return ReadReply(Post(request), std::string(operation) + "Response");
}

bool Connection::Trusts(const std::string& fingerprint) const {
  const bool isTrusted = net::IsTrustedByHost(fingerprint);
  if (!isTrusted)
    CompanionLog("[ONVIF] ORVA_ONVIF_CERTIFICATES does not name the certificate of %s, whose fingerprint is %s",
                 deviceService.host.c_str(), fingerprint.c_str());
  return isTrusted;
}

http_client::Response Connection::Post(const http_client::Request& request) {
  std::unique_lock guard(lock);
  std::unique_ptr<http_client::HttpClient> client = std::move(idleClient);
  guard.unlock();
  if (!client) client = std::make_unique<http_client::HttpClient>();
  http_client::Response response = client->Send(request);
  guard.lock();
  client.swap(idleClient);
  guard.unlock();
  return response;
}

} // namespace orva::onvif
