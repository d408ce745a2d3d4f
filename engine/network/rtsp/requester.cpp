/*
 * Sends requests over a blocking socket and waits for their replies. Ask pairs Send with Receive,
 * reconnects if the server closes the connection, and repeats a request once after a 401 that
 * LogIn can use. The reader keeps surplus bytes from one Receive to the next, and two flags record
 * why the last wait failed.
 */
#include "engine/network/rtsp/requester.h"

#include "companions/net/encoding.h"

#include <utility>

namespace orva::network {

// The headers and the body are moved out, so the message is spent. A status that isn't a number
// becomes 0, which callers see as no reply.
RtspReply TakeReply(RtspMessage& message) {
  return {net::ParseNumber<int>(message.words[1]).value_or(0), std::move(message.headers), std::move(message.body)};
}

bool Requester::Send(const std::string& method, std::string target, net::Headers headers, std::string_view body) {
  // People leave blanks in a URL, which would end it here.
  for (size_t blank; (blank = target.find(' ')) != target.npos;) target.replace(blank, 1, "%20");
  if (version.starts_with("RTSP")) headers.insert(headers.begin(), {"CSeq", std::to_string(++sequence)});
  // Some cameras refuse whoever doesn't say what he is.
  if (net::FindHeader(headers, "User-Agent").empty()) headers.push_back({"User-Agent", "Orva"});
  // The login is made from the method and the target as they are sent, so this has to follow the
  // replacement of blanks: a Digest covers both.
  if (std::string login = authorizer.Authorization(method, target); !login.empty())
    headers.push_back({"Authorization", std::move(login)});
  if (net::FindHeader(headers, "Content-Length").empty() && (!body.empty() || method == "POST"))
    headers.push_back({"Content-Length", std::to_string(body.size())});
  const std::string request =
      (method + " " + target + " " + version + "\r\n" + net::FormatFields(headers)).append(body);
  return send ? send(request) : socket.Send(request);
}

// The loop runs twice at most, since a second 401 is returned as it is. Send gets the plain
// headers both times and adds a new CSeq and login itself.
RtspReply Requester::Ask(const std::string& method, const std::string& target, const net::Headers& headers,
                         std::string_view body) {
  constexpr int Unauthorized = 401;
  for (bool isFirst = true;; isFirst = false) {
    RtspReply reply = Send(method, target, headers, body) ? Receive() : RtspReply();
    if (reply.status && reconnect && net::EqualsIgnoringCase(reply.Header("Connection"), "close")) {
      // Bytes left from the old connection would be taken for the start of the next reply. This
      // comes before the login, whose request needs an open connection.
      reader = {};
      if (!reconnect(reply)) return {};
    }
    if (reply.status != Unauthorized || !isFirst || !LogIn(reply.headers)) return reply;
  }
}

// Frames and requests from the server that arrive before the reply are passed over. Running out of
// time counts as a bad reply, just like malformed or too large input.
RtspReply Requester::Receive() {
  hadTooLongReply = hadBadReply = false;
  const auto deadline = std::chrono::steady_clock::now() + replyLimit;
  while (std::chrono::steady_clock::now() < deadline) {
    const RtspReader::Result result = reader.Next();
    if (result == RtspReader::Result::Message && reader.message.IsResponse()) return TakeReply(reader.message);
    const bool hasTooManyFrames = result == RtspReader::Result::Frame && !onFrame();
    hadTooLongReply = hasTooManyFrames || result == RtspReader::Result::TooLarge;
    if (hadTooLongReply || result == RtspReader::Result::Malformed) break;
    if (result != RtspReader::Result::NeedsMore) continue;
    std::string bytes;
    // Both flags are false here, so ErrorText gives the socket's own reason.
    if (!socket.Receive(bytes)) return {};
    reader.Add(bytes);
  }
  hadBadReply = true;
  return {};
}

std::string Requester::ErrorText() const { return hadBadReply ? "no valid response" : socket.ErrorText(); }

} // namespace orva::network
