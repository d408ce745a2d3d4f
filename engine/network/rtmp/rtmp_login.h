// RTMP clients know this challenge and response as "authmod=adobe". Each step is a connection of its own, which brings
// its part in the query of the application's name and is refused with what the next must know.
#pragma once

#include "companions/net/authentication.h"
#include "companions/net/blocking_tcp.h"
#include "companions/net/url.h"
#include "engine/network/libav_network.h"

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

// These tell libavformat's RTMP client what to play or publish: the URL to open, and its options. By itself it cuts the
// name of a stream at the first blank, and at a slash inside a token. It also decodes no escapes in a login, and looks
// for the path at the first slash, question mark or hash of a login. Such a login is made here, which takes a
// connection of its own.
std::string RtmpUrl(net::Url stream);
LibavOptions RtmpOptions(const net::Url& stream, const net::AbortCheck& isAborted);

} // namespace orva::network
