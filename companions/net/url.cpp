#include "companions/net/url.h"

#include "companions/ascii.h"
#include "companions/net/encoding.h"

#include <algorithm>

namespace orva::net {
namespace {

// In URLs the percent sign before the adapter of a link-local address is written as %25, though not by everybody.
std::string WithPlainAdapter(std::string_view address) {
  constexpr std::string_view Mark = "%25";
  const size_t mark = address.find(Mark), adapter = mark + Mark.size();
  if (mark == address.npos || adapter == address.size()) return std::string(address);
  return std::string(address.substr(0, mark + 1)) + std::string(address.substr(adapter));
}

bool ReadHostAndPort(std::string_view text, Url& url) {
  const bool isBracketed = text.starts_with('[');
  const size_t end = isBracketed ? text.find(']') : std::min(text.find(':'), text.size());
  if (end == text.npos) return false;
  const std::string_view host = text.substr(isBracketed, end - isBracketed);
  url.host = isBracketed ? WithPlainAdapter(host) : std::string(host);
  text.remove_prefix(end + isBracketed);
  if (text.empty() || text == ":") return true;
  const auto port = ParseNumber<uint16_t>(text.substr(1));
  url.port = port.value_or(0);
  return text[0] == ':' && port;
}

bool ReadAuthority(std::string_view text, Url& url) {
  if (const size_t at = text.rfind('@'); at != text.npos) {
    const size_t colon = std::min(text.find(':'), at);
    url.user = PercentDecode(text.substr(0, colon));
    if (colon < at) url.password = PercentDecode(text.substr(colon + 1, at - colon - 1));
    text.remove_prefix(at + 1);
  }
  return ReadHostAndPort(text, url);
}

} // namespace

std::string Url::HostText() const { return host.find(':') == host.npos ? host : "[" + host + "]"; }

std::string Url::Target() const { return (path.empty() ? "/" : path) + (query.empty() ? "" : "?" + query); }

std::string Url::WithoutLogin() const {
  return scheme + "://" + HostText() + (port ? ":" + std::to_string(port) : "") + path +
         (query.empty() ? "" : "?" + query);
}

uint16_t Url::HttpPort() const { return port ? port : scheme == "https" ? 443 : 80; }

std::string Url::WithLogin(const std::string& login) const {
  return login.empty() ? WithoutLogin() : WithoutLogin().insert(scheme.size() + 3, login + "@");
}

std::string TidyUrl(std::string_view pasted) {
  const std::string_view text = Trim(pasted), scheme = text.substr(0, text.find("://"));
  return scheme == text ? std::string(text) : LowerCase(scheme) + std::string(text.substr(scheme.size()));
}

std::optional<Url> ParseUrl(std::string_view text) {
  text = Trim(text);
  const size_t schemeEnd = text.find("://");
  if (schemeEnd == 0 || schemeEnd == text.npos) return std::nullopt;
  if (std::ranges::any_of(text, [](unsigned char c) { return c < ' '; })) return std::nullopt;
  Url url;
  url.scheme = LowerCase(text.substr(0, schemeEnd));
  text.remove_prefix(schemeEnd + 3);

  // Nobody escapes the slashes and question marks of a password. What is in front of the first is then no host.
  size_t end = std::min(text.find_first_of("/?"), text.size());
  while (!ReadAuthority(text.substr(0, end), url)) {
    const size_t at = text.find('@', end);
    if (at == text.npos) return std::nullopt;
    end = std::min(text.find_first_of("/?", at), text.size());
  }
  text.remove_prefix(end);
  url.path = text.substr(0, text.find('?'));
  if (url.path.size() < text.size()) url.query = text.substr(url.path.size() + 1);
  return url;
}

std::optional<std::string_view> QueryValue(std::string_view query, std::string_view name) {
  for (const std::string_view pair : Split(query, '&'))
    if (pair.substr(0, pair.find('=')) == name) return pair.substr(std::min(name.size() + 1, pair.size()));
  return std::nullopt;
}

std::string PercentDecode(std::string_view text) {
  std::string decoded;
  for (size_t at = 0; at < text.size(); ++at) {
    const bool isEscape = text[at] == '%' && at + 2 < text.size();
    const int byte = isEscape ? ParseNumber<uint8_t>(text.substr(at + 1, 2), 16).value_or(0) : 0;
    decoded += byte ? char(byte) : text[at];
    if (byte) at += 2;
  }
  return decoded;
}

std::string PercentEncode(std::string_view text) {
  std::string encoded;
  for (const char c : text) {
    const bool isPlain = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
                         std::string_view("-._~").find(c) != std::string_view::npos;
    encoded += isPlain ? std::string(1, c) : "%" + ToHex({&c, 1});
  }
  return encoded;
}

} // namespace orva::net
