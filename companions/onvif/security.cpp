#include "companions/onvif/security.h"

#include "companions/net/encoding.h"

#include <cstdlib>

namespace orva::onvif {
namespace {

std::string Oasis(const char* name) {
  return std::string("http://docs.oasis-open.org/wss/2004/01/oasis-200401-wss-") + name;
}

std::string FormatUuid(std::string bytes, int version) {
  bytes[6] = char((bytes[6] & 0x0F) | version << 4);
  bytes[8] = char((bytes[8] & 0x3F) | 0x80);
  std::string digits = net::ToHex(bytes.substr(0, 16));
  for (const size_t at : {20, 16, 12, 8}) digits.insert(at, 1, '-');
  return "urn:uuid:" + digits;
}

} // namespace

Account DefaultAccount() {
  const auto setting = [](const char* name) {
    const char* const value = std::getenv(name);
    return value && *value ? value : "kiwi";
  };
  return {setting("ORVA_ONVIF_USER"), setting("ORVA_ONVIF_PASSWORD")};
}

std::string RandomUuid() { return FormatUuid(net::RandomBytes(16), 4); }

std::string UuidOf(std::string_view subject) { return FormatUuid(net::Sha1(subject), 5); }

void WriteUsernameToken(Writer header, const Account& account, UtcTime created) {
  const std::string nonce = net::RandomBytes(16), time = ToXmlText(created);
  const std::string digest = net::Sha1(nonce + time + account.password);
  const Writer token = header.Add("wsse:Security")
                           .Set("xmlns:wsse", Oasis("wssecurity-secext-1.0.xsd"))
                           .Set("xmlns:wsu", Oasis("wssecurity-utility-1.0.xsd"))
                           .Add("wsse:UsernameToken");
  token.Put("wsse:Username", account.user);
  token.Put("wsse:Password", net::ToBase64(digest))
      .LastChild()
      .Set("Type", Oasis("username-token-profile-1.0#PasswordDigest"));
  token.Put("wsse:Nonce", net::ToBase64(nonce))
      .LastChild()
      .Set("EncodingType", Oasis("soap-message-security-1.0#Base64Binary"));
  token.Put("wsu:Created", time);
}

const char* TokenChecker::Refusal(Element token, const Account& account, UtcTime now) {
  const std::string nonce = net::FromBase64(token["Nonce"].Text()).value_or(""), time = token["Created"].Text();
  const std::optional<UtcTime> created = ParseDateTime(time);
  if (nonce.empty() || !created) return "the token has no nonce or no time";
  const std::string digest = net::Sha1(nonce + time + account.password);
  if (!net::SecretsEqual(digest, net::FromBase64(token["Password"].Text()).value_or("")) ||
      token["Username"].Text() != account.user)
    return "wrong user name or password";
  if (std::chrono::abs(*created - now) > ClockTolerance) return "the client's clock is more than 300 s off";
  // Expired tokens need no memory, and must not raise the bar: the machine's clock may be set back.
  while (!admitted.empty() && admitted.begin()->first < now - ClockTolerance) admitted.erase(admitted.begin());
  if (newestForgotten > now + ClockTolerance) newestForgotten = {};
  if (*created <= newestForgotten || !admitted.emplace(*created, digest).second) return "the token was used before";
  if (admitted.size() > capacity) newestForgotten = admitted.extract(admitted.begin()).value().first;
  return nullptr;
}

} // namespace orva::onvif
