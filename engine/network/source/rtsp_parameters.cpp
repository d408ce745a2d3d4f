/*
 * Reads and writes one named property of an RTSP stream, with a fresh connection per call. Both
 * public functions go through Ask(), which checks the URL and the text, connects, sends one
 * request and hands back the body of a successful reply. Failures along the way are logged by
 * Refuse() and come out as nullopt or false.
 */
#include "engine/network/source/rtsp_parameters.h"

#include "companions/log.h"
#include "companions/net/encoding.h"
#include "engine/network/source/rtsp_connection.h"

namespace orva::source {
namespace {

using namespace std::chrono_literals;

constexpr size_t MostReplyBytes = 2 * MostPropertyBytes;
constexpr std::string_view LineEnd = "\r\n";

std::nullopt_t Refuse(const char* method, const std::string& reason) {
  CompanionLog("NetworkSource( %s ) FAIL!! %s", method, reason.c_str());
  return std::nullopt;
}

// Returns the body of the reply.
std::optional<std::string> Ask(const InputRequest& source, const char* method, std::string_view name,
                               std::string_view afterName) {
  const std::optional<net::Url> url = net::ParseUrl(source.url);
  if (!url || (url->scheme != "rtsp" && url->scheme != "rtsps")) return Refuse(method, "ONLY RTSP HAS PROPERTIES");
  // The name goes out at the start of a "name: value" line, so a colon in it would move the border
  // to the value, and a line break would begin another line.
  if (name.empty() || name.find_first_of(":\r\n") != name.npos) return Refuse(method, "NOT A PROPERTY NAME");
  if (afterName.find_first_of(LineEnd) != name.npos) return Refuse(method, "A LINE BREAK WOULD BEGIN ANOTHER PROPERTY");
  if (name.size() + afterName.size() >= MostReplyBytes) return Refuse(method, "TOO LONG");
  const Clock::time_point deadline = Clock::now() + 5s;
  // One deadline covers connecting and asking together; the same callback also turns true once the
  // source is closed.
  RtspConnection connection(*url, source.connection.transport,
                            [&] { return Clock::now() > deadline || source.isClosed(); });
  if (!connection.Connect()) return Refuse(method, connection.ErrorText());
  network::RtspReply reply = connection.Requests().Ask(method, connection.target, {{"Content-Type", "text/parameters"}},
                                                       std::string(name).append(afterName).append(LineEnd));
  if (!reply.IsSuccess())
    return Refuse(method, reply.status ? "STATUS " + std::to_string(reply.status) : connection.ErrorText());
  return std::move(reply.body);
}

} // namespace

std::optional<std::string> GetRtspParameter(const InputRequest& source, std::string_view name) {
  name = net::Trim(name); // as the reply has it
  const std::optional<std::string> body = Ask(source, "GET_PARAMETER", name, "");
  if (!body) return std::nullopt;
  std::string_view value = *body;
  // For the name "position", the body "position: 12\r\n" becomes "12". A body that doesn't repeat
  // the name keeps its text.
  if (value.starts_with(std::string(name) + ":")) value.remove_prefix(name.size() + 1);
  if (value.starts_with(' ')) value.remove_prefix(1);
  if (value.ends_with(LineEnd)) value.remove_suffix(LineEnd.size());
  if (value.size() >= MostPropertyBytes) return Refuse("GET_PARAMETER", "THE VALUE IS TOO LONG");
  return std::string(value);
}

bool SetRtspParameter(const InputRequest& source, std::string_view name, std::string_view value) {
  // An empty body still counts as success, since only nullopt stands for a failure.
  return Ask(source, "SET_PARAMETER", name, ": " + std::string(value)).has_value();
}

} // namespace orva::source
