// A Requester is the client's side of RTSP, and of HTTP where a server is asked in the same way: it makes requests with
// a Basic or Digest login, and reads the replies. Publishing, receiving and the named properties share it.
#pragma once

#include "companions/net/authentication.h"
#include "companions/net/blocking_tcp.h"
#include "engine/network/rtsp/rtsp_reader.h"

namespace orva::network {

constexpr uint16_t RtspPort = 554, SecureRtspPort = 322; // of a URL without one

struct RtspReply {
  int status = 0; // 0: none came
  net::Headers headers = {};
  std::string body = {};

  bool IsSuccess() const { return status / 100 == 2; }
  std::string_view Header(std::string_view name) const { return net::FindHeader(headers, name); }
};

class Requester {
 public:
  // The socket belongs to the caller, who connects it.
  Requester(net::BlockingTcp& socket, std::string version, net::Account account, net::Milliseconds replyLimit)
      : socket(socket), version(std::move(version)), authorizer(std::move(account)), replyLimit(replyLimit) {}

  // Sends the head and the body; a Content-Length is added unless the headers have one. The reply is for the reader.
  bool Send(const std::string& method, std::string target, net::Headers headers = {}, std::string_view body = {});
  // Waits for the reply, and asks again with the login after a 401.
  RtspReply Ask(const std::string& method, const std::string& target, const net::Headers& headers = {},
                std::string_view body = {});
  // Takes the fields of a 401: later requests have the login. Returns false when there is none that would do.
  bool LogIn(const net::Headers& challenge) { return mayLogIn && authorizer.Accept(challenge, mayShowPassword); }
  std::string ErrorText() const; // why there was no reply
  bool HadTooLongReply() const { return hadTooLongReply; }

  std::function<bool(std::string_view bytes)> send; // in place of the socket's own
  // Is called when a reply of the server closes the connection. Returns false when no other can be made.
  std::function<bool(const RtspReply& reply)> reconnect;
  // Is called when an interleaved frame comes while a reply is awaited. Returns false when there are too many.
  std::function<bool()> onFrame = [] { return true; };
  bool mayLogIn = true, mayShowPassword = true;
  RtspReader reader;

 private:
  RtspReply Receive();

  net::BlockingTcp& socket;
  const std::string version;
  net::Authorizer authorizer;
  const net::Milliseconds replyLimit;
  uint32_t sequence = 0;
  bool hadTooLongReply = false, hadBadReply = false;
};

// Takes the reader's last message, which is a response.
RtspReply TakeReply(RtspMessage& message);

} // namespace orva::network
