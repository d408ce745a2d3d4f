#include "companions/onvif/client/connection.h"

#include "companions/ascii.h"
#include "companions/log.h"
#include "companions/net/certificates.h"
#include "companions/net/endpoint.h"
#include "companions/onvif/security.h"

namespace orva::onvif {
namespace {

using Outcome = Reply::Outcome;

constexpr std::chrono::seconds StallLimit{10}, RequestLimit{20};
constexpr std::string_view LongestRequest = "GetProfiles"; // which a recorder first has to put together
constexpr std::chrono::seconds NoticeableDrift{2};
constexpr std::chrono::minutes SmallestZone{10}, LargestZone{15 * 60}; // for clocks that are minutes off

// Devices differ in where and how they say that a login is refused, or that they can't read its token.
Reply ReadFault(Element fault) {
  Reply reply{Outcome::Fault, "fault"};
  const auto add = [&](Element part) { reply.reason += part ? " " + part.Text() : ""; };
  add(fault["faultcode"]);
  add(fault["faultstring"]);
  for (Element code = fault["Code"]; code; code = code["Subcode"]) add(code["Value"]);
  add(fault["Reason"]["Text"]);
  for (const char* word : {"auth", "security", "expired"})
    if (ContainsIgnoringCase(reply.reason, word)) reply.outcome = Outcome::Unauthorized;
  std::erase_if(reply.reason, [](unsigned char c) { return c < ' '; });
  reply.reason = reply.reason.substr(0, 200);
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
  if (response.status != 200) return {Outcome::Fault, "HTTP status " + std::to_string(response.status)};
  if (!message || message->Payload().Name() != expected) return {Outcome::Broken, "the reply is not the expected one"};
  return {Outcome::Success, "", std::move(message)};
}

std::optional<UtcTime> ReadTime(Element element) {
  const auto field = [&](const char* group, const char* name) { return element[group][name].Text(); };
  return ParseDateTime(field("Date", "Year") + "-" + field("Date", "Month") + "-" + field("Date", "Day") + "T" +
                       field("Time", "Hour") + ":" + field("Time", "Minute") + ":" + field("Time", "Second"));
}

// POSIX zones say how far they are to the west: "CST-8", "<+0330>-3:30", "EST5EDT,M3.2.0,M11.1.0".
std::chrono::minutes WestOf(const std::string& zone) {
  const size_t start = std::min(zone.find_first_of("+-0123456789", zone.find('>') + 1), zone.size());
  int hours = 0, minutes = 0;
  std::sscanf(zone.c_str() + start, "%3d:%2d", &hours, &minutes);
  return std::chrono::minutes(hours * 60 + (hours < 0 ? -minutes : minutes));
}

using Login = Connection::Login;

bool AreAlike(Login one, Login other, std::chrono::seconds difference) {
  return one && other ? std::chrono::abs(*one - *other) <= difference : one == other;
}

// A token is only good within seconds or minutes of the device's own time, which is often years off. Some devices tell
// only their local time or call it UTC, and some tell nothing. These are the logins that may be right, the likeliest
// first. There are few, since devices lock an account after some wrong ones. So our own time is one only where the
// device's could differ from it by a zone.
std::vector<Login> LoginsFor(const Reply& reply) {
  const Element clock = reply.Payload()["SystemDateAndTime"];
  const std::optional<UtcTime> utc = ReadTime(clock["UTCDateTime"]), local = ReadTime(clock["LocalDateTime"]);
  const std::optional<UtcTime> told = utc ? utc : local;
  const std::chrono::hours summer(clock["DaylightSavings"].Or(false));
  const UtcTime now = UtcNow();
  std::vector<Login> logins;
  const auto add = [&](Login login) {
    if (std::ranges::none_of(logins, [&](Login each) { return AreAlike(each, login, SmallestZone); }))
      logins.push_back(login);
  };
  if (utc) add(*utc - now);
  if (local) add(*local + WestOf(clock["TimeZone"]["TZ"].Text()) - summer - now);
  if (!told || std::chrono::abs(*told - now) < LargestZone) add(std::chrono::milliseconds(0));
  if (local && !utc) add(*local - now);
  add(std::nullopt);
  return logins;
}

} // namespace

Connection::Connection(net::Url deviceService, Account account)
    : deviceService(std::move(deviceService)), account(std::move(account)) {}

Reply Connection::Send(XmlNamespace service, const char* operation, const Fill& fill, const IsCanceled& isCanceled) {
  const IsCanceled isOver = [&, begun = generation.load()] {
    return generation != begun || (isCanceled && isCanceled());
  };
  const Login usual = Known().login;
  Reply reply = Attempt(service, operation, fill, usual, isOver);
  if (reply.outcome == Outcome::Unauthorized)
    for (const Login login : LoginsFor(AskForClock(isOver))) {
      if (AreAlike(login, usual, NoticeableDrift)) continue;
      Reply next = Attempt(service, operation, fill, login, isOver);
      if (next.outcome == Outcome::Unauthorized) continue;
      if (next || next.outcome == Outcome::Fault) reply = std::move(next);
      const std::lock_guard guard(lock);
      if (reply) knowledge.login = login;
      break;
    }
  if (!reply) CompanionLog("[ONVIF] %s at %s failed: %s", operation, deviceService.host.c_str(), reply.reason.c_str());
  return reply;
}

Reply Connection::ReadClock(const IsCanceled& isCanceled) {
  Reply reply = AskForClock(isCanceled);
  const std::lock_guard guard(lock);
  if (reply && knowledge.login) knowledge.login = LoginsFor(reply).front();
  return reply;
}

Reply Connection::AskForClock(const IsCanceled& isCanceled) {
  return Attempt(ns::Device, "GetSystemDateAndTime", {}, /*login=*/std::nullopt, isCanceled);
}

// Only the path is trusted, and a port that differs from the device service's. Behind a router a camera reports its
// private address, and a hostile one could name any host to have the login sent there.
void Connection::SetAddress(XmlNamespace service, const std::string& reported,
                            const std::string& reportedDeviceService) {
  const auto first = [](const std::string& list) { return list.substr(0, list.find(' ')); }; // one for each adapter
  const auto given = net::ParseUrl(first(reported)), reference = net::ParseUrl(first(reportedDeviceService));
  const std::lock_guard guard(lock);
  for (const std::string& each : SplitList(reported + " " + reportedDeviceService))
    if (const auto own = net::ParseUrl(each)) knowledge.ownHosts.insert(own->host);
  if (!given) return;
  net::Url url = deviceService;
  url.path = given->path;
  url.query = given->query;
  if (reference && given->scheme == url.scheme && reference->scheme == url.scheme &&
      given->HttpPort() != reference->HttpPort())
    url.port = given->HttpPort();
  knowledge.addresses[service.uri] = url.WithoutLogin();
}

// A stream may well come from another host, such as a recorder's camera. But where the device names itself, by an
// address that needn't lead there from here, we know a better one.
std::string Connection::ReachableStream(std::string uri) const {
  const net::Url stream = net::ParseUrl(uri).value_or(net::Url());
  if (!Known().ownHosts.contains(stream.host) && !net::LiesBehind(stream.host, deviceService.host)) return uri;
  const std::string host = stream.HostText();
  const size_t at = uri.rfind(host, uri.find_first_of("/?", uri.find("://") + 3)); // behind a login
  return at == uri.npos ? uri : uri.replace(at, host.size(), deviceService.HostText());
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
  if (login) WriteUsernameToken(message.Header(), account, UtcNow() + *login);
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
