// HTTP and HTTPS requests through libcurl, which starts at first use. A request goes to its URL alone: redirects are
// not followed. Nothing is logged here, so that tokens in URLs and headers stay with the caller.
#pragma once

#include "companions/net/authentication.h"

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace orva::http_client {

struct Request {
  std::string method = "POST";
  std::string url = {};
  std::vector<std::string> headers = {}; // "Name: value"; one with a line break fails the request
  std::string_view body = {};
  std::optional<net::Account> digestLogin = {}; // answers a Digest challenge, and no other kind
  bool mayUseProxy = false;                     // the one that the environment names
  // The request times out when no byte has moved for `stallLimit`, or after `totalLimit` unless that is 0.
  std::chrono::milliseconds stallLimit = std::chrono::seconds(30), totalLimit = {};
  size_t largestResponse = 4 << 20;
  // The client calls this at least every 50 ms with the bytes of the body sent so far; false cancels the request.
  std::function<bool(uint64_t sentBytes)> shouldContinue = {};
  // Decides on a server whose certificate no known authority vouches for, or that has another name. The fingerprint is
  // the certificate's SHA-256 in lower-case hexadecimal digits. Without this function such a server is refused.
  std::function<bool(const std::string& fingerprint)> trustsCertificate = {};
};

enum class Outcome {
  Answered,
  Failed,
  NotConnected, // the server can't be reached
  NotTrusted,   // nothing was sent to it
  TimedOut,
  Canceled
};

struct Response {
  Outcome outcome = Outcome::Failed;
  std::string error; // unless answered
  int status = 0;
  net::Headers headers;
  std::string body;
};

// Keeps connections open from one request to the next. Only one thread at a time may use a client.
class HttpClient {
 public:
  HttpClient();
  ~HttpClient();

  Response Send(const Request& request);

 private:
  Response Transfer(const Request& request, bool asksAboutCertificate);

  struct Handles;
  std::unique_ptr<Handles> handles;
  bool asksAboutCertificates = false; // as it was right for the last server
};

} // namespace orva::http_client
