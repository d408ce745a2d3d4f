/*
 * Checks an RTMP client's login in up to three steps: without a user it is told to log in, with
 * one it gets the salt and a fresh challenge, and with a response it is let in or refused. Check
 * returns nothing on success, otherwise the text of the refusal.
 */
#include "companions/engine/network/rtmp/rtmp_login.h"

#include "companions/log.h"
#include "companions/net/encoding.h"
#include "companions/net/url.h"

namespace orva::network {
namespace {

constexpr size_t MaxOpenChallenges = 4096;

std::string Hash(const std::string& text) { return net::ToBase64(net::Md5(text)); }

} // namespace

RtmpLogin::RtmpLogin(net::Account account) : account(std::move(account)), salt(net::ToHex(net::RandomBytes(8))) {}

std::optional<std::string> RtmpLogin::Check(std::string_view query) {
  const auto value = [&](const char* name) { return std::string(net::QueryValue(query, name).value_or("")); };
  const std::string refusal = "[ AccessManager.Reject ] : [ authmod=adobe ] : ?reason=";
  if (value("authmod") != "adobe" || value("user").empty())
    return "[ AccessManager.Reject ] : [ code=403 need auth; authmod=adobe ] : ";
  if (value("response").empty()) {
    // Unanswered challenges would pile up without this limit. The client of the dropped one gets
    // "authfailed" if it still answers.
    if (challenges.size() == MaxOpenChallenges) challenges.pop_front();
    const std::string& challenge = challenges.emplace_back(net::ToHex(net::RandomBytes(12)));
    return refusal + "needauth&user=" + net::PercentEncode(value("user")) + "&salt=" + salt +
           "&challenge=" + challenge + "&opaque=" + challenge;
  }
  // Erased before the response is compared, so a challenge is good for one try, right or wrong.
  const bool wasOpen = std::erase(challenges, value("opaque")) > 0;
  const std::string expected =
      Hash(Hash(account.user + salt + account.password) + value("opaque") + value("challenge"));
  if (wasOpen && net::SecretsEqual(net::PercentDecode(value("response")), expected)) return std::nullopt;
  CompanionLog("[NETWORK] RTMP: a login is refused");
  return refusal + "authfailed";
}

} // namespace orva::network
