// Describes the requests and responses of HTTP, and of RTSP, which have the same form.
#pragma once

#include "companions/net/endpoint.h"

#include <string_view>
#include <vector>

namespace orva::net {

struct HeaderField {
  std::string name, value;
};
using Headers = std::vector<HeaderField>;

// Returns the value of the first field of that name, in any letter case. It is empty when there is none.
std::string_view FindHeader(const Headers& headers, std::string_view name);
// Parses the lines "name: value" of a message's head. Returns nothing when one is malformed.
std::optional<Headers> ParseHeaders(std::string_view lines);

struct HttpRequest {
  std::string method, target; // as sent: "GET", "/a%20b?c=d"
  Headers headers;
  std::string body;
  Endpoint local, remote; // `local` is the address that the request reached

  std::string_view Header(std::string_view name) const { return FindHeader(headers, name); }
  std::string Path() const; // decoded, without the query, and without scheme and host if the target has them
  std::string_view Query() const;
};

struct HttpResponse {
  int status = 200;
  Headers headers = {}; // without Content-Length and Connection, which the server adds
  std::string body = {};
};

// Writes the fields and the empty line after them. Line breaks in a value become blanks.
std::string FormatFields(const Headers& headers);
// Writes a status line in front of the same.
std::string FormatHead(std::string_view version, int status, const Headers& headers);

} // namespace orva::net
