#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace orva::net {

// The parts are those of scheme://user:password@host:port/path?query
struct Url {
  std::string scheme;         // lower case
  std::string user, password; // decoded
  std::string host;           // without the brackets of an IPv6 address
  uint16_t port = 0;          // 0: none given
  std::string path, query;    // as written; the path with its first slash, the query without its question mark

  std::string HostText() const; // as it stands in a URL
  std::string Target() const;   // path and query, as an HTTP request names them
  std::string WithoutLogin() const;
  uint16_t HttpPort() const;                             // the given one, or the usual one for HTTP or HTTPS
  std::string WithLogin(const std::string& login) const; // which is the text before the '@'
};

// Returns a URL as the users of a host paste it without the white space around it, and with its scheme in lower case.
std::string TidyUrl(std::string_view pasted);
// Takes it as pasted, too, and a password as it is or escaped. Returns nothing for a text without a scheme, with a port
// that is none, or with control characters.
std::optional<Url> ParseUrl(std::string_view text);
// Returns the value as written, or nothing when the query lacks the name.
std::optional<std::string_view> QueryValue(std::string_view query, std::string_view name);
std::string PercentDecode(std::string_view text);
std::string PercentEncode(std::string_view text);

} // namespace orva::net
