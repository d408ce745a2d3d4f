/*
 * Chooses the input for a request by its URL and, for web and local addresses, by the first bytes
 * found there. MakeWebInput loads these through WebBytes and tests them in order: playlists and
 * station lists, then SDP, then media for libav. An address from a list is loaded and tested in
 * the same way. Texts are read whole up to a limit, while web media stay in WebBytes, which libav
 * reads through two callbacks.
 */
#include "engine/network/source/web_input.h"

#include "companions/ascii.h"
#include "companions/log.h"
#include "companions/net/encoding.h"
#include "companions/net/url.h"
#include "companions/redact.h"
#include "engine/network/source/hls/hls_input.h"
#include "engine/network/source/hls/playlist.h"
#include "engine/network/source/libav_input.h"
#include "engine/network/source/sdp_input.h"
#include "engine/network/source/web_bytes.h"
#include "engine/source/byte_source.h"

#include <algorithm>

namespace orva::source {
namespace {

constexpr size_t MostSdpBytes = 64 << 10;

std::string PathOf(const std::string& url) {
  for (const std::string_view scheme : {"file://", "file:"})
    if (url.starts_with(scheme)) return url.substr(scheme.size());
  return url;
}

// Some cameras give the images between their boundaries another type than "image/jpeg", or none. libav would take the
// boundaries for the start of another format, and never find it.
const char* FormatOf(std::string_view start) {
  const std::string_view text = net::Trim(start);
  return text.starts_with("--") && !ContainsIgnoringCase(text, "image/jpeg") ? "mjpeg" : nullptr;
}

bool IsWebUrl(std::string_view url) {
  // Without "://" the scheme is the whole text, so the sizes are equal and a bare "http" is no web
  // URL.
  const std::string scheme = LowerCase(url.substr(0, url.find("://")));
  return scheme.size() < url.size() && (scheme == "http" || scheme == "https");
}

std::vector<std::string_view> LinesOf(std::string_view text) {
  return net::Split(hls::WithoutByteOrderMark(net::Trim(text)), '\n');
}

// Radio stations link to a short list that has the address of their stream: a .pls, or an .m3u, which may begin like a
// playlist of HLS.
bool IsList(std::string_view start) {
  const std::vector<std::string_view> lines = LinesOf(start);
  if (!lines.empty() && hls::IsPlaylist(lines[0])) return true;
  const auto first = std::ranges::find_if(lines, [](std::string_view line) { return !line.starts_with('#'); });
  return first != lines.end() && (net::EqualsIgnoringCase(*first, "[playlist]") || IsWebUrl(*first));
}

// The result is empty for a playlist of HLS, whose segments have durations.
std::string FirstAddressIn(std::string_view list) {
  constexpr std::string_view Duration = "#EXTINF:";
  const size_t duration = list.find(Duration);
  // The digit must follow the colon at once: "#EXTINF:10," marks a segment, "#EXTINF:-1,Some
  // Radio" an entry of a station list.
  const bool hasSegments =
      duration != list.npos && list.find_first_of("123456789", duration) == duration + Duration.size();
  if (list.find("#EXT-X-") != list.npos || hasSegments) return "";
  for (std::string_view line : LinesOf(list)) {
    // A line such as "File1=..." keeps what follows the "=". Without one, npos + 1 wraps to 0 and
    // the line stays whole.
    if (LowerCase(line.substr(0, 4)) == "file")
      line = net::Trim(line.substr(std::min(line.find('=') + 1, line.size())));
    if (IsWebUrl(line)) return net::TidyUrl(line);
  }
  return "";
}

bool HasAnswered(const http_client::Download& server, std::string_view start) {
  using End = http_client::Download::End;
  // A server that refuses or sends an empty file has answered too, though without bytes.
  return !start.empty() || server.Result() == End::Refused || server.Result() == End::Complete;
}

// The server has refused, or can't be reached.
class FailedInput : public NetworkInput {
 public:
  explicit FailedInput(int32_t status) : status(status) {}
  ConnectResult Open() override { return {.status = status}; }
  const std::vector<StreamInfo>& Streams() const override { return streams; }
  bool Read(InputPacket&) override { return false; }

 private:
  const int32_t status;
  const std::vector<StreamInfo> streams;
};

// A failed load becomes an input whose Open reports the status, not a null pointer. If the request
// was closed meanwhile, nothing is logged.
std::unique_ptr<NetworkInput> Fail(const InputRequest& request, const http_client::Download& load) {
  const int32_t status = StatusOf(load);
  if (!request.isClosed())
    CompanionLog("NetworkSource( %s ) FAIL!! %s", RedactUrl(request.url).c_str(),
                 status == network_status::TooMuchData ? "THE TEXT HAS NO END" : load.Error().c_str());
  return std::make_unique<FailedInput>(status);
}

} // namespace

std::unique_ptr<NetworkInput> MakeWebInput(const InputRequest& request) {
  if (request.url.starts_with("rtp:")) return MakeRtpUrlInput(request);
  bool isLocal = request.kind == NetworkKind::AnyUrl &&
                 (request.url.starts_with("file:") || request.url.find("://") == request.url.npos);
  if (!IsWebUrl(request.url) && !isLocal) return MakeLibavInput(request);
  const std::string url = isLocal ? http_client::LocalUrl(PathOf(request.url)) : request.url;
  auto web = std::make_shared<WebBytes>(url, isLocal);
  std::string_view start = web->Start(request.isClosed);
  if (HasAnswered(web->Loading(), start)) ++request.memory->answers;
  for (int lists = 0; IsList(start); ++lists) {
    constexpr int MostLists = 3; // each of which names the next
    std::optional<std::string> text = web->ReadAll(hls::MostPlaylistBytes);
    if (!text) return Fail(request, web->Loading());
    // With 0, 1 or 2 lists behind it, an address is followed. A fourth list goes to the HLS input
    // whatever it holds, so lists that name each other can't keep this loop running.
    const std::string stream = lists < MostLists ? FirstAddressIn(*text) : "";
    if (stream.empty()) return MakeHlsInput(request, {std::move(*text), web->Loading().Url(), web->Session()});
    // FirstAddressIn returns web URLs only, so even a local list leads to the web, and its stream
    // must not take the way of local files below.
    isLocal = false;
    web = std::make_shared<WebBytes>(stream, isLocal, web->Session());
    start = web->Start(request.isClosed);
  }
  if (!start.empty() && IsSdp(url, start)) {
    std::optional<std::string> text = web->ReadAll(MostSdpBytes);
    if (!text) return Fail(request, web->Loading());
    return MakeSdpInput(request, std::move(*text));
  }
  if (isLocal) return MakeLibavInput(request);
  if (start.empty()) return Fail(request, web->Loading());
  // The deleter runs when the last copy of the two callbacks goes. It calls Close, which merely
  // dropping `web` wouldn't do, and its own reference keeps the bytes alive until then.
  const std::shared_ptr<WebBytes> owner(web.get(), [web](WebBytes* bytes) { bytes->Close(); });
  const char* const format = FormatOf(start);
  const auto read = [owner](std::span<uint8_t> out, const auto& isInterrupted) {
    return owner->Read(out, isInterrupted);
  };
  const auto seek = [owner](int64_t offset, int whence) { return owner->Seek(offset, whence); };
  return MakeLibavInput(request, std::make_shared<ByteSource>(read, seek), format);
}

} // namespace orva::source
