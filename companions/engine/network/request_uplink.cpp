/*
 * Sends requests over the uplink's socket and reads the answers through one RtspReader. Ask drives
 * both halves: it sends, waits in ReceiveResponse, and repeats the request at most once, after a
 * 401 whose challenge the authorizer accepts.
 */
#include "companions/engine/network/request_uplink.h"

#include "companions/net/encoding.h"

namespace orva::network {

bool RequestUplink::SendRequest(const std::string& method, const std::string& target, net::Headers headers,
                                std::string_view body) {
  if (version.starts_with("RTSP")) headers.insert(headers.begin(), {"CSeq", std::to_string(++sequence)});
  if (std::string login = authorizer.Authorization(method, target); !login.empty())
    headers.push_back({"Authorization", std::move(login)});
  if (net::FindHeader(headers, "Content-Length").empty() && (!body.empty() || method == "POST"))
    headers.push_back({"Content-Length", std::to_string(body.size())});
  return Send((method + " " + target + " " + version + "\r\n" + net::FormatFields(headers)).append(body));
}

std::optional<RtspMessage> RequestUplink::Ask(const std::string& method, const std::string& target,
                                              const net::Headers& headers, std::string_view body) {
  for (bool mayLogIn = settings.HasLogin();; mayLogIn = false) {
    if (!SendRequest(method, target, headers, body) || !ReceiveResponse()) return std::nullopt;
    // A copy, since the reader that holds the message may be reset below.
    const RtspMessage response = reader.message;
    if (net::EqualsIgnoringCase(net::FindHeader(response.headers, "Connection"), "close")) {
      reader = {};
      // This comes before the status is judged, so a repeat and the caller's next request both
      // find an open connection. The qualified name bypasses overrides in derived classes.
      if (!TcpUplink::Connect()) return std::nullopt;
    }
    // "RTSP/1.0 401 Unauthorized" gives 401, and 401 / 100 is 4, so it is no success. An
    // unreadable status becomes 0 and is refused.
    const int status = net::ParseNumber<int>(response.words[1]).value_or(0);
    if (status / 100 == 2) return response;
    if (status != 401 || !mayLogIn || !authorizer.Accept(response.headers)) {
      Fail(method + " is refused with status " + std::to_string(status));
      return std::nullopt;
    }
  }
}

bool RequestUplink::ReceiveResponse() {
  const auto deadline = std::chrono::steady_clock::now() + settings.timeout;
  while (std::chrono::steady_clock::now() < deadline) {
    const RtspReader::Result result = reader.Next();
    if (result == RtspReader::Result::Message && reader.message.IsResponse()) return true;
    if (result == RtspReader::Result::Malformed || result == RtspReader::Result::TooLarge) break;
    // Other messages are skipped, and the reader is emptied before the socket is read again.
    if (result != RtspReader::Result::NeedsMore) continue;
    std::string bytes;
    if (!socket.Receive(bytes)) return Fail(socket.ErrorText());
    reader.Add(bytes);
  }
  return Fail("no valid response");
}

} // namespace orva::network
