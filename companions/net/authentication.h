// Does Basic and Digest authentication (RFC 7617, 7616, 2069) for HTTP and RTSP.
#pragma once

#include "companions/net/http_message.h"

#include <chrono>
#include <functional>
#include <map>

namespace orva::net {

struct Account {
  std::string user, password;
};

// An authenticator is the server's side. Any thread may use it, but only one at a time.
class Authenticator {
 public:
  enum class Scope {
    // One authenticator serves a whole HTTP server: a digest is good for one target, one nonce count and a few minutes.
    Server,
    // Each RTSP connection has its own authenticator, which its nonces are bound to. Players renew no nonce, know no
    // counts, and sign the stream's URL in place of the track's.
    Connection
  };
  struct Login {
    std::optional<std::string> user; // nothing: answer 401 with `challenges`
    Headers challenges = {};
  };
  using PasswordLookup = std::function<std::optional<std::string>(const std::string& user)>;

  Authenticator(std::string realm, Scope scope, bool acceptsBasic = true);

  Login Check(const HttpRequest& request, const PasswordLookup& passwordOf);
  Login Check(const HttpRequest& request, const Account& account);
  Headers Challenges(bool isStale = false) const; // the WWW-Authenticate fields of a 401

 private:
  Login CheckBasic(std::string_view credentials, const PasswordLookup& passwordOf) const;
  Login CheckDigest(std::string_view credentials, const HttpRequest& request, const PasswordLookup& passwordOf);
  std::string Sign(std::string_view stamp) const;
  bool UseNonce(const std::string& nonce, const std::string& count);

  const std::string realm, secret;
  const Scope scope;
  const bool acceptsBasic;
  const std::chrono::steady_clock::time_point start = std::chrono::steady_clock::now();
  std::map<std::string, uint32_t> lastCounts; // by nonce, which sorts by age
  std::string forgottenUpTo;                  // the newest nonce that was dropped from lastCounts
};

// An authorizer is the client's side.
class Authorizer {
 public:
  explicit Authorizer(Account account) : account(std::move(account)) {}

  // Takes the fields of a 401, and prefers Digest. Returns false when they offer nothing that we speak. Basic shows the
  // server the password.
  bool Accept(const Headers& responseHeaders, bool mayShowPassword = true);
  // Returns the value of the next request's Authorization field, which is empty before a challenge.
  std::string Authorization(std::string_view method, std::string_view target);

 private:
  const Account account;
  bool usesBasic = false;
  Headers digest;          // the challenge's parameters
  std::string clientNonce; // stays, since a session's key has the first one
  uint32_t count = 0;
};

} // namespace orva::net
