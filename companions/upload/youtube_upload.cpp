/*
 * Sends a video file to the upload service in chunks and picks up again after failures. The
 * endpoint and the token are checked first; then one request opens a session, and a loop puts
 * chunk after chunk to the address which that session was given. After a failed chunk the loop
 * asks the service how much it has stored and goes on from there. Failures in a row share one
 * counter, which progress sets back to zero, and the pauses between them grow.
 */
#include "companions/upload/youtube_upload.h"

#include "companions/http_client/http_client.h"
#include "companions/log.h"
#include "companions/net/url.h"
#include "platform/input_file.h"

#include <charconv>
#include <thread>

#include <arpa/inet.h>

namespace orva::upload {
namespace {

using namespace std::chrono_literals;
using http_client::Outcome;
using http_client::Request;
using http_client::Response;

constexpr char UsualEndpoint[] = "https://www.googleapis.com/upload/youtube/v3/videos";
constexpr size_t ChunkBytes = 8 << 20; // the service wants multiples of 256 kB
constexpr int MostAttempts = 7;        // in a row that bring the upload no further
constexpr auto FirstPause = 250ms;     // doubles with each such attempt
constexpr auto StallLimit = 15s;
constexpr int Ok = 200, Created = 201, ResumeIncomplete = 308;

bool Refuse(const std::string& reason) {
  CompanionLog("Upload: %s", reason.c_str());
  return false;
}

bool IsLoopback(const std::string& host) {
  in_addr address;
  return host == "localhost" || host == "::1" ||
         (inet_pton(AF_INET, host.c_str(), &address) == 1 && ntohl(address.s_addr) >> 24 == IN_LOOPBACKNET);
}

std::string OriginOf(const net::Url& url) {
  return url.scheme + "://" + url.HostText() + ":" + std::to_string(url.HttpPort());
}

std::optional<net::Url> FindEndpoint() {
  const char* const wanted = secure_getenv("ORVA_UPLOAD_URL");
  const std::optional<net::Url> url = net::ParseUrl(wanted && *wanted ? wanted : UsualEndpoint);
  // Each request carries the access token in a header, so plain HTTP is accepted only if it stays
  // on this machine.
  const bool isSafe = url && (url->scheme == "https" || (url->scheme == "http" && IsLoopback(url->host)));
  return isSafe ? url : std::nullopt;
}

std::string JsonText(std::string_view text) {
  std::string quoted = "\"";
  for (const char letter : text) {
    char escape[8] = {letter};
    if (uint8_t(letter) < ' ' || letter == '"' || letter == '\\')
      std::snprintf(escape, sizeof escape, "\\u%04x", uint8_t(letter));
    quoted += escape;
  }
  return quoted + '"';
}

bool MayPass(const Response& response) {
  constexpr int RequestTimeout = 408, TooManyRequests = 429, FirstServerError = 500;
  return response.outcome != Outcome::Answered || response.status >= FirstServerError ||
         response.status == RequestTimeout || response.status == TooManyRequests;
}

// "Range: bytes=0-999" means that 1000 bytes are stored. Without that header there are none.
uint64_t StoredBytes(const Response& response) {
  const std::string_view range = net::FindHeader(response.headers, "Range");
  const size_t dash = range.find('-');
  uint64_t last = 0;
  if (dash == range.npos ||
      std::from_chars(range.data() + dash + 1, range.data() + range.size(), last).ec != std::errc())
    return 0;
  return last + 1;
}

class Upload {
 public:
  Upload(const Video& video, const net::Url& endpoint, const std::function<void(double)>& report)
      : video(video), endpoint(endpoint), report(report) {}

  // An empty file has to be refused here, because Put() takes an empty chunk for a question and
  // divides by the size.
  bool Run() {
    if (!file.Open(video.fileName) || !(size = file.Size()))
      return Refuse(video.fileName + " is empty or can't be read");
    return OpenSession() && SendFile();
  }

 private:
  Request MakeRequest(const char* method, const std::string& target) const {
    return {.method = method,
            .url = OriginOf(endpoint) + (target.starts_with('/') ? "" : "/") + target,
            .headers = {"Authorization: Bearer " + video.accessToken},
            .mayUseProxy = endpoint.scheme == "https",
            .stallLimit = StallLimit};
  }

  // Neither the body nor the session's address is logged: both may hold credentials.
  static bool GiveUp(const Response& response) {
    return Refuse(response.outcome == Outcome::Answered ? "HTTP status " + std::to_string(response.status)
                                                        : response.error);
  }

  bool WaitForNextAttempt() {
    // The pauses are 250 ms, 500 ms and so on up to 8 s after the sixth failure, 15.75 s in all.
    // The seventh gives up without a pause.
    if (++failedAttempts == MostAttempts) return false;
    std::this_thread::sleep_for(FirstPause * (1 << (failedAttempts - 1)));
    return true;
  }

  bool OpenSession() {
    const std::string description =
        R"({"snippet":{"title":)" + JsonText(video.title) + R"(},"status":{"privacyStatus":"private"}})";
    Request request = MakeRequest(
        "POST", endpoint.Target() + (endpoint.query.empty() ? "?" : "&") + "uploadType=resumable&part=snippet,status");
    request.headers.insert(request.headers.end(),
                           {"Content-Type: application/json; charset=UTF-8", "X-Upload-Content-Type: video/*",
                            "X-Upload-Content-Length: " + std::to_string(size)});
    request.body = description;
    Response response;
    do response = http.Send(request);
    while (MayPass(response) && WaitForNextAttempt());
    if (response.status != Ok) return GiveUp(response);
    const std::optional<net::Url> location = net::ParseUrl(net::FindHeader(response.headers, "Location"));
    // The chunks go to the endpoint's origin with the token, and only the target is taken from
    // this address. A session on another host, scheme or port could therefore not be reached, and
    // is refused.
    if (!location || OriginOf(*location) != OriginOf(endpoint))
      return Refuse("the service names no session at its own address");
    sessionTarget = location->Target();
    failedAttempts = 0;
    return true;
  }

  // Without `bytes` this asks how many the service has.
  Response Put(uint64_t offset, std::string_view bytes) {
    const std::string range =
        bytes.empty() ? "*" : std::to_string(offset) + "-" + std::to_string(offset + bytes.size() - 1);
    Request request = MakeRequest("PUT", sessionTarget);
    request.headers.insert(request.headers.end(),
                           {"Content-Type: video/*", "Content-Range: bytes " + range + "/" + std::to_string(size)});
    request.body = bytes;
    request.shouldContinue = [&](uint64_t sent) {
      // This is the share sent, not stored, so it can fall back when a chunk has to be repeated.
      report(double(offset + sent) / double(size));
      return true;
    };
    return http.Send(request);
  }

  bool SendFile() {
    std::string chunk;
    uint64_t stored = 0, farthest = 0;
    for (bool isStoredKnown = true;;) {
      // The chunk stays empty while the stored count is unknown, which turns the next Put() into a
      // question. A file of 20 MiB goes out as 8, 8 and 4 MiB.
      chunk.resize(isStoredKnown ? std::min<uint64_t>(ChunkBytes, size - stored) : 0);
      if (file.Read(stored, {reinterpret_cast<uint8_t*>(chunk.data()), chunk.size()}) != chunk.size())
        return Refuse(video.fileName + " can't be read to its end");
      const bool wasQuestion = !isStoredKnown;
      const Response response = Put(stored, chunk);
      // A chunk counts as sent even if its request failed, since the service may have stored it
      // before the answer was lost.
      if (!wasQuestion) sentEnd = std::max(sentEnd, stored + chunk.size());
      if (response.status == Ok || response.status == Created)
        return sentEnd == size || Refuse("the service ended the upload early");
      isStoredKnown = response.status == ResumeIncomplete;
      if (isStoredKnown) stored = StoredBytes(response);
      // The service can't hold more than was ever sent, so a larger count ends the upload, as does
      // a status that waiting won't change.
      if (stored > sentEnd || !(isStoredKnown || MayPass(response))) return GiveUp(response);
      if (stored > farthest) {
        farthest = stored;
        // An answered question that shows no progress costs no attempt, because the failed chunk
        // before it has already been counted. A 308 after a chunk that stored nothing new does
        // cost one.
        failedAttempts = 0;
      } else if (!(wasQuestion && isStoredKnown) && !WaitForNextAttempt()) {
        return GiveUp(response);
      }
    }
  }

  const Video& video;
  const net::Url endpoint;
  const std::function<void(double)>& report;
  platform::InputFile file;
  uint64_t size = 0, sentEnd = 0;
  http_client::HttpClient http;
  std::string sessionTarget;
  int failedAttempts = 0;
};

} // namespace

bool UploadToYoutube(const Video& video, const std::function<void(double)>& report) {
  const std::optional<net::Url> endpoint = FindEndpoint();
  if (!endpoint) return Refuse("ORVA_UPLOAD_URL is neither an HTTPS address nor one on loopback");
  // A line break in the token would end the Authorization header early and start another.
  if (video.accessToken.empty() || video.accessToken.find_first_of(" \r\n") != std::string::npos)
    return Refuse("the access token is not valid");
  return Upload(video, *endpoint, report).Run();
}

} // namespace orva::upload
