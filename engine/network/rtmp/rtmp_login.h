// RTMP clients know this challenge and response as "authmod=adobe". Each step is a connection of its own, which brings
// its part in the query of the application's name and is refused with what the next must know.
#pragma once

#include "companions/net/authentication.h"
#include "companions/net/blocking_tcp.h"
#include "companions/net/url.h"

#include <deque>

namespace orva::network {

class RtmpLogin {
 public:
  explicit RtmpLogin(net::Account account);

  // Returns nothing when the client is let in, else the description of the refusal.
  std::optional<std::string> Check(std::string_view query);

 private:
  const net::Account account;
  const std::string salt;
  std::deque<std::string> challenges; // that are open; each is good once
};

// The client's side, for a login that libavformat can't take from a URL. It returns what the name of the application
// must have behind it in the connection that follows, or an empty text where the server wants no login.
std::string AnswerRtmpChallenge(const net::Url& server, const net::AbortCheck& isAborted);

} // namespace orva::network
