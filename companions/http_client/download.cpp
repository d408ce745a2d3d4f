/*
 * Downloads over HTTP, or from a local file where the request allows it, and keeps going when
 * connections hang or break. Begin sets up a request, and Read runs Work until there are bytes or
 * an end. Work starts another Attempt when the latest stays silent; the first that delivers is
 * kept and the others are dropped, so that a new one can go on from `position`. Downloads of one
 * DownloadSession share cookies, looked-up names and the decision whether internal addresses are
 * open to them. The last two functions turn references and paths into URLs.
 */
#include "companions/http_client/download.h"

#include "companions/http_client/curl_start.h"
#include "companions/net/certificates.h"
#include "companions/net/encoding.h"
#include "companions/net/endpoint.h"
#include "companions/net/url.h"
#include "platform/exit_order.h"

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <mutex>
#include <new>
#include <utility>

#include <curl/curl.h>
#include <netinet/in.h>

namespace orva::http_client {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr int PollMilliseconds = 50;
constexpr auto ConnectPatience = 1s; // a lost SYN is repeated after this time
constexpr auto AnswerPatience = 2s;  // TCP has repeated a lost packet several times by then
constexpr auto RetryPause = 500ms;
constexpr size_t MostAttempts = 4;
constexpr size_t BytesThatRenew = 4096; // a server that trickles holds nobody for ever
constexpr int TooManyRequests = 429, FirstServerError = 500, RangeNotSatisfiable = 416;

// Newer libcurls take spaces for an error unless they are allowed, too.
constexpr unsigned AsPasted = CURLU_URLENCODE | CURLU_ALLOW_SPACE;

using UrlHandle = std::unique_ptr<CURLU, void (*)(CURLU*)>;
// The result is empty when the text can't be read as a URL, and Part makes an empty string of
// that.
UrlHandle ParseCurlUrl(const std::string& text) {
  UrlHandle handle(curl_url(), curl_url_cleanup);
  if (handle && curl_url_set(handle.get(), CURLUPART_URL, text.c_str(), AsPasted)) handle.reset();
  return handle;
}

std::string Part(CURLU* handle, CURLUPart part, unsigned flags = 0) {
  char* text = nullptr;
  if (!handle || curl_url_get(handle, part, &text, flags)) return "";
  const std::unique_ptr<char, void (*)(void*)> owner(text, curl_free);
  return text;
}

uint16_t PortOf(const sockaddr& address) { // it is at the same place for IPv4 and IPv6
  return ntohs(reinterpret_cast<const sockaddr_in&>(address).sin_port);
}

// Another attempt would end in the same way.
bool IsFinal(CURLcode code) {
  switch (code) {
    case CURLE_UNSUPPORTED_PROTOCOL:
    case CURLE_URL_MALFORMAT:
    case CURLE_TOO_MANY_REDIRECTS:
    case CURLE_PEER_FAILED_VERIFICATION:
    case CURLE_SSL_CACERT_BADFILE:
    case CURLE_FILE_COULDNT_READ_FILE:
    // From Append this means a lack of memory, since Finish has dealt with isTooLarge before.
    case CURLE_WRITE_ERROR:
      return true;
    default:
      return false;
  }
}

} // namespace

// What the downloads of a session have in common. libcurl reaches it through `this`, from
// whichever thread a download runs in, so it must stay at its place and outlive the handles that
// use `share`.
struct DownloadSession::State {
  explicit State(const std::string& url) : origin(net::ParseUrl(url).value_or(net::Url())) {
    StartCurl();
    share = curl_share_init();
    if (!share) throw std::bad_alloc();
    curl_share_setopt(share, CURLSHOPT_USERDATA, this);
    curl_share_setopt(
        share, CURLSHOPT_LOCKFUNC, +[](CURL*, curl_lock_data data, curl_lock_access, void* self) {
          static_cast<State*>(self)->locks[data].lock();
        });
    curl_share_setopt(
        share, CURLSHOPT_UNLOCKFUNC,
        +[](CURL*, curl_lock_data data, void* self) { static_cast<State*>(self)->locks[data].unlock(); });
    curl_share_setopt(share, CURLSHOPT_SHARE, CURL_LOCK_DATA_COOKIE);
    curl_share_setopt(share, CURLSHOPT_SHARE, CURL_LOCK_DATA_DNS);
  }
  ~State() { curl_share_cleanup(share); }

  bool IsOrigin(const net::Url& url) const {
    return url.scheme == origin.scheme && url.host == origin.host && url.port == origin.port;
  }

  // The first server that is reached decides. Names may lead elsewhere later.
  void NoteServer(bool isInternal) {
    // Only the first call changes anything: an internal server opens all addresses, a public one
    // closes the internal ones. Until then IsPublic is false, and nothing is turned away.
    Reach undecided = Reach::Undecided;
    reach.compare_exchange_strong(undecided, isInternal ? Reach::All : Reach::Public);
  }

  bool IsPublic() const { return reach == Reach::Public; }

  const net::Url origin;
  enum class Reach { Undecided, All, Public };
  std::atomic<Reach> reach = Reach::Undecided;
  std::atomic<bool> hasFalseEncoding = false; // answers name one that there isn't, such as "utf-8"
  std::mutex locks[CURL_LOCK_DATA_LAST];      // libcurl's, one for each kind of data
  CURLSH* share = nullptr;
};

DownloadSession::DownloadSession(const std::string& url) : state(std::make_unique<State>(url)) {}
DownloadSession::~DownloadSession() = default;

struct Download::Multi {
  CURLM* const handle = curl_multi_init();
  ~Multi() { curl_multi_cleanup(handle); }
};

// One connection's part in a download.
struct Download::Attempt {
  Attempt(CURLM* multi, DownloadSession::State& session, uint64_t start, const size_t& limit)
      : multi(multi), session(session), start(start), limit(limit), easy(curl_easy_init()) {
    if (!easy) throw std::bad_alloc();
  }
  ~Attempt() {
    curl_multi_remove_handle(multi, easy);
    curl_easy_cleanup(easy);
  }
  Attempt(const Attempt&) = delete;
  Attempt& operator=(const Attempt&) = delete;

  // The result must be `size` even if bytes were skipped, or libcurl takes the transfer for
  // failed. With start 1000 and an answer of 200, a first piece of 600 is skipped whole, and a
  // second one loses 400 and adds 200. No exception may pass through libcurl's C code.
  static size_t Append(char* data, size_t, size_t size, void* context) try {
    constexpr long WholeResource = 200;
    constexpr size_t MostAtOnce = 64 << 20; // one read of a compressed text may unpack to gigabytes
    Attempt& self = *static_cast<Attempt*>(context);
    self.lastSign = Clock::now();
    // Some servers ignore ranges, and send bytes again that have been read already.
    if (!std::exchange(self.hasBegun, true) && self.Info<long>(CURLINFO_RESPONSE_CODE) == WholeResource)
      self.toSkip = self.start;
    const size_t skipped = size_t(std::min<uint64_t>(self.toSkip, size));
    self.toSkip -= skipped;
    // The check comes before the append, so `bytes` can go beyond the limit by one piece.
    self.isTooLarge = self.bytes.size() > std::min(MostAtOnce, self.limit);
    if (self.isTooLarge) return CURL_WRITEFUNC_ERROR;
    self.bytes.append(data + skipped, size - skipped);
    return size;
  } catch (const std::bad_alloc&) {
    return CURL_WRITEFUNC_ERROR;
  }

  static curl_socket_t OpenSocket(void* context, curlsocktype, curl_sockaddr* address) try {
    Attempt& self = *static_cast<Attempt*>(context);
    const auto numeric = net::NumericAddress(&address->addr, socklen_t(address->addrlen));
    // The flag tells Finish that this was a refusal, which libcurl reports as a failed connection.
    self.isTurnedAway = self.session.IsPublic() && self.IsServerInternal(numeric.value_or(""), PortOf(address->addr));
    return self.isTurnedAway ? CURL_SOCKET_BAD
                             : socket(address->family, address->socktype | SOCK_CLOEXEC, address->protocol);
  } catch (const std::bad_alloc&) {
    return CURL_SOCKET_BAD;
  }

  static int OnConnected(void* context, char* remote, char*, int port, int) try {
    Attempt& self = *static_cast<Attempt*>(context);
    const bool isInternal = self.IsServerInternal(remote, port);
    // The server is noted before the question is asked, so the first one of a session isn't turned
    // away, whichever kind it is.
    self.session.NoteServer(isInternal);
    self.isTurnedAway = isInternal && self.session.IsPublic(); // a proxy's connection may have been open before
    return self.isTurnedAway ? CURL_PREREQFUNC_ABORT : CURL_PREREQFUNC_OK;
  } catch (const std::bad_alloc&) {
    return CURL_PREREQFUNC_ABORT;
  }

  // A connection to another port than the URL's leads to a proxy. Its own address says nothing about the server, for
  // which it looks up the name, too.
  bool IsServerInternal(const std::string& address, int port) const {
    const net::Url server = net::ParseUrl(Info<char*>(CURLINFO_EFFECTIVE_URL)).value_or(net::Url());
    if (port == server.HttpPort()) return net::IsInternal(address);
    // A colon means IPv6, and nothing but digits and dots IPv4; the rest are names. Where a name
    // leads is up to the proxy, so just "localhost" counts as internal.
    const bool isName =
        server.host.find(':') == server.host.npos && server.host.find_first_not_of("0123456789.") != server.host.npos;
    return isName ? server.host == "localhost" : net::IsInternal(server.host);
  }

  template <class Value>
  Value Info(CURLINFO name) const {
    Value value{};
    curl_easy_getinfo(easy, name, &value);
    return value;
  }
  // libcurl leaves this time at 0 until the connection, with its TLS handshake, is ready for the
  // request.
  bool IsConnected() const { return Info<curl_off_t>(CURLINFO_PRETRANSFER_TIME_T) > 0; }
  bool IsCompressed() const {
    constexpr std::string_view Encodings[] = {"gzip", "x-gzip", "deflate", "br", "zstd"};
    curl_header* found = nullptr;
    // The -1 asks for the last answer, the one behind all redirects.
    return curl_easy_header(easy, "Content-Encoding", 0, CURLH_HEADER, /*request=*/-1, &found) == CURLHE_OK &&
           std::ranges::any_of(Encodings, [&](auto name) { return net::EqualsIgnoringCase(found->value, name); });
  }

  CURLM* const multi;
  DownloadSession::State& session;
  const uint64_t start; // in the resource
  // This refers to the download's own limit, which ReadRest may lower while the attempt is
  // running.
  const size_t& limit;
  CURL* const easy;
  Clock::time_point lastSign = Clock::now();
  bool hasBegun = false, isTurnedAway = false, isTooLarge = false;
  uint64_t toSkip = 0;
  std::string bytes;
};

Download::Download(std::shared_ptr<DownloadSession> owner, std::function<bool()> isCanceled)
    : session(std::move(owner)), isCanceled(std::move(isCanceled)), multi(std::make_unique<Multi>()) {
  if (!multi->handle) throw std::bad_alloc();
}

// Attempts take themselves out of the multi handle, so they must go before it does.
Download::~Download() { attempts.clear(); }

// Nothing of an earlier request may remain. The empty lastStart lets the first attempt start at
// once, and lets it use a connection that is still open.
void Download::Begin(DownloadRequest wanted) {
  attempts.clear();
  request = std::move(wanted);
  end = End::None;
  status = 0;
  error.clear();
  url = request.url;
  buffer.clear();
  taken = 0;
  position = request.start;
  size = -1;
  limit = SIZE_MAX;
  lastStart = {};
  waited = {};
  arrived = 0;
}

// A result of 0 for a non-empty `out` means that the download is over, whether well or not. Bytes
// that came before the end are still handed out.
size_t Download::Read(std::span<uint8_t> out) {
  while (taken == buffer.size() && end == End::None) Work();
  const size_t count = std::min(out.size(), buffer.size() - taken);
  std::copy_n(buffer.data() + taken, count, out.data());
  taken += count;
  return count;
}

std::optional<std::string> Download::ReadAll(DownloadRequest wanted, size_t most) {
  Begin(std::move(wanted));
  return ReadRest("", most);
}

std::optional<std::string> Download::ReadRest(std::string all, size_t most) {
  limit = most;
  uint8_t part[16 << 10];
  for (size_t count; all.size() <= limit && (count = Read(part));)
    all.append(reinterpret_cast<const char*>(part), count);
  // Exactly `limit` bytes are fine. The loop above goes on at that size, so one byte more is
  // noticed.
  if (all.size() > limit) Stop(End::TooLarge);
  return end == End::Complete ? std::optional(std::move(all)) : std::nullopt;
}

// This destroys the attempts, so a caller that holds a reference to one must not use it
// afterwards.
void Download::Stop(End reason) {
  end = reason;
  attempts.clear();
}

void Download::Work() {
  if (platform::MustLeaveLibraries() || isCanceled()) return Stop(End::Canceled);
  if (waited > (position == request.start ? request.patience : request.pausePatience)) {
    error = "nothing has come for too long";
    return Stop(End::TimedOut);
  }
  if (PrepareAttempt()) StartAttempt();
  int running = 0;
  curl_multi_perform(multi->handle, &running);
  const auto hasBytes = [](const auto& attempt) { return !attempt->bytes.empty(); };
  if (const auto first = std::ranges::find_if(attempts, hasBytes); first != attempts.end()) {
    // Whichever attempt is first, its next bytes belong at `position`: that moves only in
    // TakeBytes, after the others have been dropped.
    std::swap(*first, attempts.front());
    attempts.resize(1);
    TakeBytes(*attempts[0]);
  }
  while (const CURLMsg* message = curl_multi_info_read(multi->handle, &running)) {
    const auto done =
        std::ranges::find_if(attempts, [&](const auto& attempt) { return attempt->easy == message->easy_handle; });
    // The bytes had to be taken first, since Finish may drop the attempt and its last bytes with
    // it. An attempt that has been dropped in the meantime isn't found, and its message is passed
    // over.
    if (message->msg == CURLMSG_DONE && done != attempts.end()) Finish(**done, message->data.result);
  }
  if (taken != buffer.size() || end != End::None) return;
  const Clock::time_point begun = Clock::now();
  curl_multi_poll(multi->handle, nullptr, 0, PollMilliseconds, nullptr);
  // Only the time spent waiting here counts, so a caller that reads slowly uses up no patience.
  waited += Clock::now() - begun;
}

bool Download::IsLive() const { return request.mayBeEndless && size < 0; } // as far as is known

bool Download::PrepareAttempt() {
  const Clock::time_point now = Clock::now();
  if (attempts.empty()) return now - lastStart > RetryPause;
  const Attempt& latest = *attempts.back();
  // If no connection succeeds, an attempt starts about every second, the fourth after 3 s. At 4 s
  // the oldest unconnected one makes room for the next; if all four are connected, none is added.
  if (now - latest.lastSign < (latest.IsConnected() ? AnswerPatience : ConnectPatience)) return false;
  if (IsLive() && latest.IsConnected()) return false; // Many such servers are slow to begin, and take a viewer once.
  // One that waits for its answer may have a slow server.
  const auto oldest = std::ranges::find_if(attempts, [](const auto& attempt) { return !attempt->IsConnected(); });
  if (attempts.size() == MostAttempts && oldest != attempts.end()) attempts.erase(oldest);
  return attempts.size() < MostAttempts;
}

void Download::StartAttempt() {
  static char radioAnswer[] = "ICY 200 OK"; // of the servers that were made for internet radio
  // libcurl keeps the pointer to this list and doesn't copy it, so the list must outlast the
  // handle.
  static curl_slist radioAnswers = {radioAnswer, nullptr};
  const bool isLocal = request.mayBeLocal && request.url.starts_with("file:");
  auto attempt = std::make_unique<Attempt>(multi->handle, *session->state, position, limit);
  CURL* const easy = attempt->easy;
  const auto set = [easy](CURLoption option, auto value) { curl_easy_setopt(easy, option, value); };
  set(CURLOPT_NOSIGNAL, 1L);
  set(CURLOPT_QUICK_EXIT, 1L); // a name lookup is left behind
  set(CURLOPT_SHARE, session->state->share);
  set(CURLOPT_COOKIEFILE, ""); // keeps the server's cookies, in memory
  set(CURLOPT_PROTOCOLS_STR, isLocal ? "file" : "http,https");
  set(CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
  set(CURLOPT_FOLLOWLOCATION, 1L);
  set(CURLOPT_MAXREDIRS, 10L);
  set(CURLOPT_FAILONERROR, 1L);
  set(CURLOPT_USERAGENT, "Orva");
  set(CURLOPT_HTTP200ALIASES, &radioAnswers);
  set(CURLOPT_HTTP_VERSION, long(CURL_HTTP_VERSION_1_1)); // with 2, all attempts would share a connection
  set(CURLOPT_FRESH_CONNECT, attempts.empty() && lastStart == Clock::time_point() ? 0L : 1L);
  // libcurl looks for the server behind the first '@', which passwords may have, too.
  const net::Url address = net::ParseUrl(request.url).value_or(net::Url());
  set(CURLOPT_URL, Part(ParseCurlUrl(address.WithoutLogin()).get(), CURLUPART_URL).c_str());
  set(CURLOPT_OPENSOCKETFUNCTION, Attempt::OpenSocket);
  set(CURLOPT_OPENSOCKETDATA, attempt.get());
  set(CURLOPT_PREREQFUNCTION, Attempt::OnConnected);
  set(CURLOPT_PREREQDATA, attempt.get());
  set(CURLOPT_WRITEFUNCTION, Attempt::Append);
  set(CURLOPT_WRITEDATA, attempt.get());
  // What is stored compressed comes so whatever is asked for.
  if (!session->state->hasFalseEncoding) set(CURLOPT_ACCEPT_ENCODING, request.isText ? "" : "identity");
  ChooseAuthorities(easy);
  // With start 100, length 50 and position 120, the range is 120-149. Without a length this value
  // may wrap, but then it isn't used. A text is requested whole again, and Append skips what has
  // been read.
  const uint64_t last = request.start + request.length - 1;
  if (!request.isText && (position || request.length)) // a part of compressed data can't be unpacked
    set(CURLOPT_RANGE, (std::to_string(position) + "-" + (request.length ? std::to_string(last) : "")).c_str());
  // A login in the request's own URL comes first. That of the session's URL is set only for the
  // same scheme, host and port.
  const bool hasLogin = !address.user.empty() || !session->state->IsOrigin(address);
  if (const net::Url& account = hasLogin ? address : session->state->origin; !account.user.empty()) {
    set(CURLOPT_HTTPAUTH, long(CURLAUTH_BASIC | CURLAUTH_DIGEST));
    set(CURLOPT_USERNAME, account.user.c_str());
    set(CURLOPT_PASSWORD, account.password.c_str());
  }
  curl_multi_add_handle(multi->handle, easy);
  lastStart = attempt->lastSign;
  attempts.push_back(std::move(attempt));
}

void Download::TakeBytes(Attempt& attempt) {
  buffer.clear();
  taken = 0;
  buffer.swap(attempt.bytes);
  const bool isFirst = position == request.start;
  if (isFirst) {
    url = attempt.Info<char*>(CURLINFO_EFFECTIVE_URL);
    const curl_off_t length = attempt.Info<curl_off_t>(CURLINFO_CONTENT_LENGTH_DOWNLOAD_T);
    const bool isPart = attempt.Info<long>(CURLINFO_RESPONSE_CODE) != 200;
    request.isText |= attempt.IsCompressed();
    // With start 1000, a 206 of 500 bytes and a 200 of 1500 both give a size of 1500. For
    // compressed answers the length is that of the packed bytes, so the size stays unknown.
    size = length < 0 || request.isText ? -1 : length + (isPart ? int64_t(attempt.start) : 0);
  }
  position += buffer.size();
  arrived += buffer.size();
  if (isFirst || arrived >= BytesThatRenew) {
    waited = {};
    arrived = 0;
  }
  const uint64_t count = position - request.start;
  if (!request.length || count < request.length) return;
  // A server that ignores the end of the range sends more, and the surplus is cut off.
  buffer.resize(buffer.size() - size_t(count - request.length));
  Stop(End::Complete);
}

void Download::Finish(Attempt& attempt, int code) {
  if (attempt.isTooLarge) return Stop(End::TooLarge);
  if (code == CURLE_OK) return Stop(End::Complete);
  // libcurl can't unpack an encoding that it doesn't know. The first time this happens in a
  // session, the download begins anew without asking for encodings, and libcurl then passes the
  // bytes on as they are.
  if (code == CURLE_BAD_CONTENT_ENCODING && position == request.start &&
      !session->state->hasFalseEncoding.exchange(true)) {
    attempts.clear();
    lastStart = {};
    return;
  }
  if (code == CURLE_HTTP_RETURNED_ERROR) {
    const int answer = int(attempt.Info<long>(CURLINFO_RESPONSE_CODE));
    // When bytes have come before, this means that `position` is the end of the resource.
    if (answer == RangeNotSatisfiable && position > request.start) return Stop(End::Complete);
    const bool isBusy = answer == TooManyRequests || answer >= FirstServerError;
    // A busy server may still answer one of the other attempts, so its refusal counts only when no
    // other is left.
    if (!isBusy || attempts.size() == 1) {
      status = answer;
      error = "status " + std::to_string(answer);
      return Stop(End::Refused);
    }
  }
  const bool isTurnedAway =
      attempt.isTurnedAway && (code == CURLE_COULDNT_CONNECT || code == CURLE_ABORTED_BY_CALLBACK);
  error = isTurnedAway ? "a public server leads to an internal address" : curl_easy_strerror(CURLcode(code));
  // `attempt` is gone after this line, so what is needed of it has been read before.
  std::erase_if(attempts, [&](const auto& each) { return each.get() == &attempt; });
  // Once bytes have come, a broken download is tried again until the patience ends, while a live
  // one can't be taken up where it broke.
  const bool isUnderWay = position > request.start && !IsLive();
  if (isTurnedAway || IsFinal(CURLcode(code)) || (attempts.empty() && !request.isPersistent && !isUnderWay))
    Stop(End::Failed);
}

std::string ResolveUrl(const std::string& base, const std::string& reference) {
  namespace fs = std::filesystem;
  const UrlHandle handle = ParseCurlUrl(base);
  if (!handle) return "";
  const bool hasScheme = reference.find("://") != reference.npos || reference.starts_with("file:");
  // The reference is a path from the folder of the base: /a/b/list.m3u and c.ts give /a/b/c.ts. An
  // absolute path replaces the folder.
  if (base.starts_with("file:") && !hasScheme)
    return LocalUrl(fs::path(Part(handle.get(), CURLUPART_PATH, CURLU_URLDECODE)).parent_path() / reference);
  if (reference.starts_with("file:") && !reference.starts_with("file://")) return LocalUrl(reference.substr(5));
  if (curl_url_set(handle.get(), CURLUPART_URL, reference.c_str(), AsPasted)) return "";
  return Part(handle.get(), CURLUPART_URL);
}

// The path need not exist. Characters with a meaning in URLs are escaped, so "b c#1" becomes
// "b%20c%231". A failure gives an empty string.
std::string LocalUrl(const std::string& path) {
  std::error_code failure;
  const std::string full = std::filesystem::absolute(path, failure);
  const UrlHandle handle(curl_url(), curl_url_cleanup);
  if (failure || !handle || curl_url_set(handle.get(), CURLUPART_SCHEME, "file", 0) ||
      curl_url_set(handle.get(), CURLUPART_PATH, full.c_str(), CURLU_URLENCODE))
    return "";
  return Part(handle.get(), CURLUPART_URL);
}

} // namespace orva::http_client
