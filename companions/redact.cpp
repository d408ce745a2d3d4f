#include "companions/redact.h"

#include "companions/ascii.h"

#include <algorithm>
#include <utility>

namespace orva {
namespace {

constexpr std::string_view Mask = "***", AfterScheme = "://", UrlEnds = " \t\r\n'\"";
constexpr size_t None = std::string_view::npos;

// Any parameter may be a token, so only the names stay.
void AppendQuery(std::string_view query, std::string& out) {
  while (!query.empty()) {
    const std::string_view parameter = query.substr(0, query.find('&', 1)); // with its '?' or '&'
    const size_t equals = parameter.find('=');
    out.append(parameter.substr(0, equals == None ? 1 : equals + 1)).append(Mask);
    query.remove_prefix(parameter.size());
  }
}

// `address` is what follows "://".
void AppendAddress(std::string_view address, bool hasStreamKey, std::string& out) {
  // The last '@' counts: hosts put passwords with '@', '/' or '?' into URLs without escaping them.
  if (const size_t at = address.rfind('@'); at != None && at > 0) {
    out.append(Mask);
    if (address.find('=', address.find('?')) < at) return; // the '@' may as well lie inside a secret of the query
    address.remove_prefix(at);
  }
  const std::string_view location = address.substr(0, address.find('?'));
  if (const size_t slash = location.rfind('/'); hasStreamKey && slash != None)
    out.append(location.substr(0, slash + 1)).append(Mask);
  else
    out.append(location);
  AppendQuery(address.substr(location.size()), out);
}

bool EndsWithRtmpScheme(std::string_view text) {
  return ContainsIgnoringCase(text.substr(text.size() - std::min(text.size(), std::string_view("rtmpte").size())),
                              "rtmp");
}

thread_local const std::string* knownSecret = nullptr;

std::string WithoutKnownSecret(std::string text) {
  constexpr size_t ShortestSecret = 4; // masking a name like "0" would only garble the message
  if (!knownSecret || knownSecret->size() < ShortestSecret) return text;
  for (size_t at = 0; (at = text.find(*knownSecret, at)) != None; at += Mask.size())
    text.replace(at, knownSecret->size(), Mask);
  return text;
}

} // namespace

KnownSecret::KnownSecret(std::string text) : text(std::move(text)), outer(std::exchange(knownSecret, &this->text)) {}
KnownSecret::~KnownSecret() { knownSecret = outer; }

std::string RedactUrls(std::string_view text) {
  std::string out;
  for (size_t found; (found = text.find(AfterScheme)) != None;) {
    const bool hasStreamKey = EndsWithRtmpScheme(text.substr(0, found));
    out.append(text.substr(0, found + AfterScheme.size()));
    text.remove_prefix(found + AfterScheme.size());
    // A password may hold spaces and quotes, so a URL does not end before an '@' that follows it.
    const size_t at = text.substr(0, text.find(AfterScheme)).rfind('@');
    const std::string_view address = text.substr(0, text.find_first_of(UrlEnds, at == None ? 0 : at));
    AppendAddress(address, hasStreamKey, out);
    text.remove_prefix(address.size());
  }
  return WithoutKnownSecret(out.append(text));
}

std::string RedactUrl(std::string url) {
  std::ranges::replace_if(
      url, [](char each) { return UrlEnds.find(each) != None; }, '+');
  return RedactUrls(url);
}

} // namespace orva
