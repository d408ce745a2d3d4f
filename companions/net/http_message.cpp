/*
 * Reads and writes the heads of HTTP and RTSP messages. ParseHeaders makes the list that
 * FindHeader searches, and FormatHead puts a status line before what FormatFields writes. The
 * views that FindHeader and Query return point into the headers and the target, and hold only as
 * long as these stay unchanged.
 */
#include "companions/net/http_message.h"

#include "companions/net/encoding.h"
#include "companions/net/url.h"

#include <http_parser.h>

namespace orva::net {
namespace {

constexpr struct {
  int status;
  const char* reason;
} RtspReasons[] = {{451, "Parameter Not Understood"}, {453, "Not Enough Bandwidth"},
                   {454, "Session Not Found"},        {455, "Method Not Valid in This State"},
                   {461, "Unsupported Transport"},    {505, "RTSP Version Not Supported"},
                   {551, "Option Not Supported"}};

const char* Reason(std::string_view version, int status) {
  // RTSP's own reasons go first, since HTTP has another for 451: "Unavailable For Legal Reasons".
  for (const auto& row : RtspReasons)
    if (row.status == status && version.starts_with("RTSP")) return row.reason;
  return http_status_str(http_status(status));
}

} // namespace

std::string_view FindHeader(const Headers& headers, std::string_view name) {
  for (const HeaderField& field : headers)
    if (EqualsIgnoringCase(field.name, name)) return field.value;
  return {};
}

std::optional<Headers> ParseHeaders(std::string_view lines) {
  Headers headers;
  // Split also trims, which removes the carriage return of each line, and it passes over empty
  // lines.
  for (const std::string_view line : Split(lines, '\n')) {
    const size_t colon = line.find(':');
    // Only the first colon divides, so "Host: cam:80" has the value "cam:80". A line without a
    // name is malformed.
    if (colon == 0 || colon == line.npos) return std::nullopt;
    headers.push_back({std::string(Trim(line.substr(0, colon))), std::string(Trim(line.substr(colon + 1)))});
  }
  return headers;
}

std::string HttpRequest::Path() const {
  if (const auto url = target.starts_with('/') ? std::nullopt : ParseUrl(target)) return PercentDecode(url->path);
  // The query is cut off before decoding, or an encoded "%3F" in the path would count as its
  // start.
  return PercentDecode(std::string_view(target).substr(0, target.find('?')));
}

std::string_view HttpRequest::Query() const {
  const size_t mark = target.find('?');
  return mark == target.npos ? std::string_view() : std::string_view(target).substr(mark + 1);
}

std::string FormatFields(const Headers& headers) {
  std::string lines;
  for (const HeaderField& field : headers) {
    lines += field.name + ": ";
    // A line break let through would end the field, and the rest of the value would be read as
    // another.
    for (const char c : field.value) lines += c == '\r' || c == '\n' ? ' ' : c;
    lines += "\r\n";
  }
  return lines + "\r\n";
}

std::string FormatHead(std::string_view version, int status, const Headers& headers) {
  return std::string(version) + " " + std::to_string(status) + " " + Reason(version, status) + "\r\n" +
         FormatFields(headers);
}

} // namespace orva::net
