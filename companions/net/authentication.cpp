/*
 * Checks a request's Authorization field against a password and makes the challenges of a 401, and
 * on the client's side turns such challenges into the next request's field. Both sides compute the
 * hash in DigestResponse. A nonce carries its own age and a signature under the authenticator's
 * secret, so the server stores nothing until a right digest uses it; then its count is kept to
 * refuse repeats. The client passes the 401's fields to Accept before it calls Authorization.
 */
#include "companions/net/authentication.h"

#include "companions/net/encoding.h"

#include <cstdio>

namespace orva::net {
namespace {

constexpr std::chrono::seconds NonceLifetime{300};
constexpr size_t MaxTrackedNonces = 1024;
// The time has a fixed width, so comparing nonces as text sorts them by age, which UseNonce relies
// on. With 28 digits of stamp and 24 of signature, a nonce has 52 characters.
constexpr size_t TimeDigits = 12, StampDigits = TimeDigits + 16; // a nonce: time in ms, random digits, signature

// Returns what follows the scheme's name, if the value begins with it.
std::optional<std::string_view> AfterScheme(std::string_view value, std::string_view scheme) {
  if (!EqualsIgnoringCase(value.substr(0, value.find(' ')), scheme)) return std::nullopt;
  return Trim(value.substr(scheme.size()));
}

// The text is a list like: name=token, name="quoted text"
Headers ParseParameters(std::string_view text) {
  Headers parameters;
  for (size_t equals; (equals = text.find('=')) != text.npos;) {
    HeaderField parameter{std::string(Trim(text.substr(0, equals))), ""};
    text = Trim(text.substr(equals + 1));
    size_t at = 0;
    if (text.starts_with('"')) {
      // Commas in quotes belong to the value, and a backslash makes the next character literal.
      // `at` ends on the closing quote, so the search for the comma starts behind the text: "a,
      // b", nc=1 gives the value a, b and leaves nc=1.
      for (at = 1; at < text.size() && text[at] != '"'; ++at)
        parameter.value += text[at] == '\\' && at + 1 < text.size() ? text[++at] : text[at];
    } else {
      parameter.value = Trim(text.substr(0, text.find(',')));
    }
    parameters.push_back(std::move(parameter));
    const size_t comma = text.find(',', at);
    text.remove_prefix(comma == text.npos ? text.size() : comma + 1);
  }
  return parameters;
}

// One field may have several challenges: Basic realm="a", Digest realm="a", nonce="b"
std::vector<std::string_view> SplitChallenges(std::string_view field) {
  std::vector<std::string_view> challenges;
  size_t start = 0;
  bool isQuoted = false;
  for (size_t at = 0; at < field.size(); ++at) {
    if (field[at] == '"') isQuoted = !isQuoted;
    if (isQuoted || field[at] != ',') continue;
    const std::string_view next = Trim(field.substr(at + 1));
    // A comma begins a new challenge when a word and then something other than '=' follow. In the
    // example above, realm follows Digest, so the field is split there, while nonce is followed by
    // '=' and stays. The min keeps substr in range when neither character is found.
    const std::string_view behindWord = Trim(next.substr(std::min(next.find_first_of(" ="), next.size())));
    if (behindWord.empty() || behindWord.starts_with('=')) continue; // it is another parameter
    challenges.push_back(field.substr(start, at - start));
    start = at + 1;
  }
  challenges.push_back(field.substr(start));
  return challenges;
}

std::string Quoted(std::string_view text) {
  std::string quoted = "\"";
  for (const char c : text) {
    if (c == '"' || c == '\\') quoted += '\\';
    if (c != '\r' && c != '\n') quoted += c;
  }
  return quoted + '"';
}

std::string HexNumber(uint64_t number, size_t digits) {
  char text[17];
  std::snprintf(text, sizeof text, "%0*lx", int(digits), number);
  return text;
}

struct Algorithm {
  std::string (*hash)(std::string_view) = nullptr;
  bool hasSessionKey = false; // The nonces are a part of the account's hash.
};
constexpr std::pair<std::string_view, Algorithm> algorithms[] = {
    {"", {Md5}}, {"MD5", {Md5}}, {"MD5-sess", {Md5, true}}, {"SHA-256", {Sha256}}, {"SHA-256-sess", {Sha256, true}}};

// Returns null for an unknown algorithm. Callers must rule that out before DigestResponse, which
// dereferences the result.
const Algorithm* AlgorithmOf(const Headers& parameters) {
  const std::string_view wanted = FindHeader(parameters, "algorithm");
  for (const auto& [name, algorithm] : algorithms)
    if (EqualsIgnoringCase(wanted, name)) return &algorithm;
  return nullptr;
}

// `parameters` are those of the Authorization field, with an algorithm that we know.
std::string DigestResponse(const Headers& parameters, std::string_view method, const std::string& password) {
  const Algorithm& algorithm = *AlgorithmOf(parameters);
  const auto hash = [&](const std::string& text) { return ToHex(algorithm.hash(text)); };
  const auto field = [&](const char* name) { return std::string(FindHeader(parameters, name)); };
  // Without qop the older form of RFC 2069 applies, which hashes neither the count nor, outside a
  // session key, the client's nonce.
  const std::string counted =
      field("qop").empty() ? "" : field("nc") + ":" + field("cnonce") + ":" + field("qop") + ":";
  std::string key = hash(field("username") + ":" + field("realm") + ":" + password);
  if (algorithm.hasSessionKey) key = hash(key + ":" + field("nonce") + ":" + field("cnonce"));
  return hash(key + ":" + field("nonce") + ":" + counted + hash(std::string(method) + ":" + field("uri")));
}

} // namespace

Authenticator::Authenticator(std::string realm, Scope scope, bool acceptsBasic)
    : realm(std::move(realm)), secret(RandomBytes(32)), scope(scope), acceptsBasic(acceptsBasic) {}

Authenticator::Login Authenticator::Check(const HttpRequest& request, const PasswordLookup& passwordOf) {
  const std::string_view value = request.Header("Authorization");
  if (const auto credentials = AfterScheme(value, "Digest")) return CheckDigest(*credentials, request, passwordOf);
  if (const auto credentials = AfterScheme(value, "Basic"); credentials && acceptsBasic)
    return CheckBasic(*credentials, passwordOf);
  return {std::nullopt, Challenges()};
}

Authenticator::Login Authenticator::Check(const HttpRequest& request, const Account& account) {
  return Check(request, [&](const std::string& user) {
    return user == account.user ? std::optional(account.password) : std::nullopt;
  });
}

Headers Authenticator::Challenges(bool isStale) const {
  const auto age = std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start);
  // The time is that of the steady clock, so setting the system's clock ages no nonce. The random
  // digits keep two nonces of the same millisecond apart, which would otherwise share one count.
  const std::string stamp = HexNumber(uint64_t(age.count()), TimeDigits) + ToHex(RandomBytes(8));
  std::string digest = "Digest realm=" + Quoted(realm) + ", nonce=" + Quoted(stamp + Sign(stamp));
  if (scope == Scope::Server) digest += ", qop=\"auth\", algorithm=MD5";
  if (isStale) digest += ", stale=true";
  Headers challenges{{"WWW-Authenticate", digest}};
  if (acceptsBasic) challenges.push_back({"WWW-Authenticate", "Basic realm=" + Quoted(realm)});
  return challenges;
}

// The user ends at the first colon, so a password may contain colons. Text that isn't Base64, or
// has no colon, fails the comparison, since the expected login has one.
Authenticator::Login Authenticator::CheckBasic(std::string_view credentials, const PasswordLookup& passwordOf) const {
  const std::string login = FromBase64(credentials).value_or("");
  const std::string user = login.substr(0, login.find(':'));
  const auto password = passwordOf(user);
  if (password && SecretsEqual(login, user + ":" + *password)) return {user};
  return {std::nullopt, Challenges()};
}

Authenticator::Login Authenticator::CheckDigest(std::string_view credentials, const HttpRequest& request,
                                                const PasswordLookup& passwordOf) {
  const Headers parameters = ParseParameters(credentials);
  const auto field = [&](const char* name) { return std::string(FindHeader(parameters, name)); };
  const auto password = passwordOf(field("username"));
  // The order matters: password and algorithm must be known before DigestResponse runs. The digest
  // covers the uri that the client wrote, so if that weren't compared with the request's target, a
  // digest made for one target would open another.
  const bool isRight = password && AlgorithmOf(parameters) && field("realm") == realm &&
                       (scope == Scope::Connection || field("uri") == request.target) &&
                       SecretsEqual(field("response"), DigestResponse(parameters, request.method, *password));
  // Without qop the count is not signed, so such a digest is good once.
  if (isRight && UseNonce(field("nonce"), field("qop").empty() ? "1" : field("nc"))) return {field("username")};
  // A right digest gets here when its nonce was refused. Then stale=true tells the client to
  // repeat with the new nonce and the same password.
  return {std::nullopt, Challenges(/*isStale=*/isRight)};
}

std::string Authenticator::Sign(std::string_view stamp) const {
  return ToHex(Sha256(secret + std::string(stamp)).substr(0, 12));
}

bool Authenticator::UseNonce(const std::string& nonce, const std::string& count) {
  // A nonce that this authenticator hasn't signed stops here, before it can take a place in
  // lastCounts. The length comes first, since substr throws for a start beyond the end.
  if (nonce.size() < StampDigits || !SecretsEqual(nonce.substr(StampDigits), Sign(nonce.substr(0, StampDigits))))
    return false;
  if (scope == Scope::Connection) return true;
  const std::chrono::milliseconds issued(ParseNumber<int64_t>(nonce.substr(0, TimeDigits), 16).value_or(0));
  // A nonce no newer than the last dropped one is refused too: its count may be forgotten, and a
  // repeat would pass for new.
  if (std::chrono::steady_clock::now() - start > issued + NonceLifetime || nonce <= forgottenUpTo) return false;
  const uint32_t number = ParseNumber<uint32_t>(count, 16).value_or(0);
  // A new entry starts at 0, so a missing or unreadable count, read as 0, is not new. Counts 1, 3,
  // 2 give true, true, false, as 2 isn't above 3.
  uint32_t& last = lastCounts[nonce];
  const bool isNew = number > last;
  last = std::max(last, number);
  // The first key is the oldest nonce, and may be the one just used. `last` then refers to a
  // removed entry, so nothing may touch it after this.
  if (lastCounts.size() > MaxTrackedNonces) forgottenUpTo = lastCounts.extract(lastCounts.begin()).key();
  return isNew;
}

bool Authorizer::Accept(const Headers& responseHeaders, bool mayShowPassword) {
  // Everything from an earlier challenge goes, as a count belongs to one nonce and starts again
  // with the next.
  usesBasic = false;
  digest.clear();
  count = 0;
  clientNonce = ToHex(RandomBytes(8));
  for (const HeaderField& field : responseHeaders) {
    if (!EqualsIgnoringCase(field.name, "WWW-Authenticate")) continue;
    for (const std::string_view challenge : SplitChallenges(field.value)) {
      usesBasic |= mayShowPassword && AfterScheme(Trim(challenge), "Basic").has_value();
      // Another scheme gives no parameters, which AlgorithmOf takes for MD5, but `digest` then
      // stays empty and a later challenge can still fill it. The first Digest with a known
      // algorithm wins.
      const Headers offered = ParseParameters(AfterScheme(Trim(challenge), "Digest").value_or(""));
      if (digest.empty() && AlgorithmOf(offered)) digest = offered;
    }
  }
  return usesBasic || !digest.empty();
}

std::string Authorizer::Authorization(std::string_view method, std::string_view target) {
  if (digest.empty()) return usesBasic ? "Basic " + ToBase64(account.user + ":" + account.password) : "";
  Headers parameters{{"username", account.user}, {"uri", std::string(target)}};
  for (const HeaderField& offered : digest)
    for (const char* name : {"realm", "nonce", "opaque", "algorithm"})
      if (EqualsIgnoringCase(offered.name, name)) parameters.push_back({name, offered.value});
  // Under qop each call uses up a count, so its result is good for one request. The first has
  // nc=00000001.
  if (!FindHeader(digest, "qop").empty())
    parameters.insert(parameters.end(), {{"qop", "auth"}, {"nc", HexNumber(++count, 8)}, {"cnonce", clientNonce}});
  std::string value = "Digest ";
  for (const auto& [name, text] : parameters)
    value += name + "=" + (name == "qop" || name == "nc" || name == "algorithm" ? text : Quoted(text)) + ", ";
  return value + "response=" + Quoted(DigestResponse(parameters, method, account.password));
}

} // namespace orva::net
