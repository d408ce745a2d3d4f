/*
 * Runs one HTTP request at a time on a libcurl easy handle that is kept from request to request.
 * Send picks who judges the server's certificate, libcurl or the caller's function, and Transfer
 * then sets the handle up afresh, drives it in a loop and turns the result into a Response. Errors
 * come back as an Outcome with a text. Libcurl reaches back into this code through two callbacks,
 * one that collects the body and one that checks the certificate, and both work on objects on
 * Transfer's stack.
 */
#include "companions/http_client/http_client.h"

#include "companions/http_client/curl_start.h"
#include "companions/net/certificates.h"

#include <new>
#include <utility>

#include <curl/curl.h>
#include <gnutls/gnutls.h>

namespace orva::http_client {
namespace {

using Clock = std::chrono::steady_clock;

// The longest wait between two looks at shouldContinue, so Request's promise of 50 ms depends on
// it.
constexpr int PollMilliseconds = 50;

using HeaderList = std::unique_ptr<curl_slist, void (*)(curl_slist*)>;

// Returns null if a header could smuggle in another.
HeaderList MakeHeaderList(const std::vector<std::string>& headers) {
  // Many small servers never answer "Expect: 100-continue".
  HeaderList list(curl_slist_append(nullptr, "Expect:"), curl_slist_free_all);
  // Appending to a list that has an entry returns the same head, so the owner needs no update;
  // null means that memory ran out. After a reset the remaining headers are skipped.
  for (const std::string& header : headers)
    if (list && (header.find_first_of("\r\n") != header.npos || !curl_slist_append(list.get(), header.c_str())))
      list.reset();
  return list;
}

struct ResponseBody {
  std::string bytes;
  size_t limit = 0;

  static size_t Append(char* data, size_t, size_t size, void* context) try {
    ResponseBody& body = *static_cast<ResponseBody*>(context);
    // A body of exactly `limit` bytes still passes. The error code ends the transfer with
    // CURLE_WRITE_ERROR, which Finish reports as too large.
    if (body.bytes.size() + size > body.limit) return CURL_WRITEFUNC_ERROR;
    body.bytes.append(data, size);
    return size;
  } catch (const std::bad_alloc&) {
    return CURL_WRITEFUNC_ERROR;
  }
};

// The reset drops the options of the last request but keeps open connections. Libcurl copies
// neither the header list nor the request's body, so both must outlive the transfer, as must the
// ResponseBody.
void Prepare(CURL* easy, const Request& request, curl_slist* headers, ResponseBody& body) {
  curl_easy_reset(easy);
  curl_easy_setopt(easy, CURLOPT_NOSIGNAL, 1L);
  curl_easy_setopt(easy, CURLOPT_PROTOCOLS_STR, "http,https");
  curl_easy_setopt(easy, CURLOPT_URL, request.url.c_str());
  curl_easy_setopt(easy, CURLOPT_HTTPHEADER, headers);
  curl_easy_setopt(easy, CURLOPT_TIMEOUT_MS, long(request.totalLimit.count()));
  curl_easy_setopt(easy, CURLOPT_WRITEFUNCTION, ResponseBody::Append);
  curl_easy_setopt(easy, CURLOPT_WRITEDATA, &body);
  // An empty name turns off even a proxy that the environment names; leaving the option unset
  // would not.
  if (!request.mayUseProxy) curl_easy_setopt(easy, CURLOPT_PROXY, "");
  ChooseAuthorities(easy);
  if (request.method != "GET") {
    curl_easy_setopt(easy, CURLOPT_CUSTOMREQUEST, request.method.c_str());
    // The body is a view that may hold zero bytes and need not end with one, so libcurl must be
    // told its size.
    curl_easy_setopt(easy, CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(request.body.size()));
    curl_easy_setopt(easy, CURLOPT_POSTFIELDS, request.body.empty() ? "" : request.body.data());
  }
  if (request.digestLogin) {
    // Without CURLAUTH_ONLY the first attempt has an empty body, which a server that wants no login would refuse.
    curl_easy_setopt(easy, CURLOPT_HTTPAUTH, long(CURLAUTH_DIGEST | CURLAUTH_ONLY));
    curl_easy_setopt(easy, CURLOPT_USERNAME, request.digestLogin->user.c_str());
    curl_easy_setopt(easy, CURLOPT_PASSWORD, request.digestLogin->password.c_str());
  }
}

struct CertificateCheck {
  CURL* const easy;
  const Request& request;
  // Tells a refusal from other failures: the aborted transfer's own code would become
  // Outcome::Failed, and Send would not try the other check.
  bool hasRefused = false;

  // libcurl calls this when a connection is ready to take the request, be it new or kept from the last one.
  static int Run(void* context, char*, char*, int, int) try {
    CertificateCheck& check = *static_cast<CertificateCheck*>(context);
    const std::string fingerprint = check.PeerFingerprint();
    check.hasRefused = fingerprint.empty() || !check.request.trustsCertificate(fingerprint);
    return check.hasRefused ? CURL_PREREQFUNC_ABORT : CURL_PREREQFUNC_OK;
  } catch (const std::exception&) {
    // No exception may pass through libcurl's C code. If the caller's function throws, hasRefused
    // stays false, so the request ends as Failed and is not repeated.
    return CURL_PREREQFUNC_ABORT;
  }

  std::string PeerFingerprint() const {
    const curl_tlssessioninfo* session = nullptr;
    curl_easy_getinfo(easy, CURLINFO_TLS_SSL_PTR, &session);
    if (!session || session->backend != CURLSSLBACKEND_GNUTLS || !session->internals) return "";
    unsigned count = 0;
    // The first entry of the chain is the server's own certificate. The session owns the memory,
    // so the fingerprint is made at once.
    const auto* chain = gnutls_certificate_get_peers(static_cast<gnutls_session_t>(session->internals), &count);
    return chain && count ? net::FingerprintOf({reinterpret_cast<const char*>(chain->data), chain->size}) : "";
  }
};

// The options belong together: with libcurl's checks off, Run alone decides whether the server
// gets the request.
void AskAboutCertificate(CertificateCheck& check) {
  curl_easy_setopt(check.easy, CURLOPT_SSL_VERIFYPEER, 0L);
  curl_easy_setopt(check.easy, CURLOPT_SSL_VERIFYHOST, 0L);
  curl_easy_setopt(check.easy, CURLOPT_PREREQFUNCTION, CertificateCheck::Run);
  curl_easy_setopt(check.easy, CURLOPT_PREREQDATA, &check);
}

// A peer that has taken the connection may still answer other requests.
Outcome OutcomeOfSilence(CURL* easy) {
  // This time stays 0 until the connection, with its TLS handshake, is ready for the request.
  curl_off_t connectedAfter = 0;
  curl_easy_getinfo(easy, CURLINFO_PRETRANSFER_TIME_T, &connectedAfter);
  return connectedAfter ? Outcome::TimedOut : Outcome::NotConnected;
}

uint64_t BytesMoved(CURL* easy, CURLINFO direction) {
  curl_off_t bytes = 0;
  curl_easy_getinfo(easy, direction, &bytes);
  return uint64_t(bytes);
}

Response Failure(Outcome outcome, std::string error) {
  Response response;
  response.outcome = outcome;
  response.error = std::move(error);
  return response;
}

Outcome OutcomeOf(CURLcode error) {
  switch (error) {
    case CURLE_OPERATION_TIMEDOUT:
      return Outcome::TimedOut;
    case CURLE_COULDNT_RESOLVE_HOST:
    case CURLE_COULDNT_CONNECT:
    case CURLE_SSL_CONNECT_ERROR:
      return Outcome::NotConnected;
    case CURLE_PEER_FAILED_VERIFICATION:
    case CURLE_SSL_CACERT_BADFILE: // no authority vouches for it then
      return Outcome::NotTrusted;
    default:
      return Outcome::Failed;
  }
}

// Any HTTP status counts as answered, so a 404 or 500 arrives here as a normal response with its
// body.
Response Finish(CURL* easy, CURLcode result, ResponseBody& body) {
  if (result == CURLE_WRITE_ERROR) return Failure(Outcome::Failed, "the response is too large");
  if (result != CURLE_OK) return Failure(OutcomeOf(result), curl_easy_strerror(result));
  Response response;
  response.outcome = Outcome::Answered;
  long status = 0;
  curl_easy_getinfo(easy, CURLINFO_RESPONSE_CODE, &status);
  response.status = int(status);
  // The -1 selects the last response of the transfer, so the headers of a 401 that came before a
  // Digest login are left out.
  for (curl_header* header = nullptr; (header = curl_easy_nextheader(easy, CURLH_HEADER, -1, header));)
    response.headers.push_back({header->name, header->value});
  response.body = std::move(body.bytes);
  return response;
}

} // namespace

// This is never undone, since the host may use libcurl too.
void StartCurl() { [[maybe_unused]] static const CURLcode result = curl_global_init(CURL_GLOBAL_DEFAULT); }

void ChooseAuthorities(CURL* easy) {
  const char* const authorities = net::AuthoritiesFile();
  if (!authorities) return;
  curl_easy_setopt(easy, CURLOPT_CAINFO, authorities);
  curl_easy_setopt(easy, CURLOPT_CAPATH, nullptr); // The system's would count, too.
}

// This uses the multi interface, although there is one transfer at a time: curl_easy_perform notices a cancel a second
// late.
struct HttpClient::Handles {
  // Open connections are kept in the multi handle, so it has to live as long as the client. Being
  // declared first, it is destroyed after the easy handle.
  const std::unique_ptr<CURLM, CURLMcode (*)(CURLM*)> multi{curl_multi_init(), curl_multi_cleanup};
  const std::unique_ptr<CURL, void (*)(CURL*)> easy{curl_easy_init(), curl_easy_cleanup};
};

HttpClient::HttpClient() {
  StartCurl();
  handles = std::make_unique<Handles>();
  if (!handles->multi || !handles->easy) throw std::bad_alloc();
}

// Stands here because the unique_ptr can delete Handles only where that type is complete.
HttpClient::~HttpClient() = default;

// libcurl's own check can't be asked to make an exception, so a server that fails it is connected to again without.
Response HttpClient::Send(const Request& request) {
  if (!request.trustsCertificate) return Transfer(request, false);
  Response response = Transfer(request, asksAboutCertificates);
  if (response.outcome != Outcome::NotTrusted) return response;
  // For example, a self-signed server first fails libcurl's check; the flag turns true and the
  // second transfer asks the caller. The next Send starts with the caller at once. If both checks
  // refuse, the second refusal is returned.
  asksAboutCertificates = !asksAboutCertificates;
  return Transfer(request, asksAboutCertificates);
}

Response HttpClient::Transfer(const Request& request, bool asksAboutCertificate) {
  CURLM* const multi = handles->multi.get();
  CURL* const easy = handles->easy.get();
  const HeaderList headers = MakeHeaderList(request.headers);
  if (!headers) return Failure(Outcome::Failed, "a header is not valid");
  ResponseBody body{{}, request.largestResponse};
  Prepare(easy, request, headers.get(), body);
  CertificateCheck check{easy, request};
  if (asksAboutCertificate) AskAboutCertificate(check);
  curl_multi_add_handle(multi, easy);
  const auto remove = [multi](CURL* added) { curl_multi_remove_handle(multi, added); };
  // Declared last, so that every way out, also an exception from shouldContinue, detaches the
  // handle before the headers, body and check it points to are destroyed.
  const std::unique_ptr<CURL, decltype(remove)> transfer(easy, remove);

  uint64_t moved = 0;
  for (Clock::time_point lastMovement = Clock::now();; curl_multi_poll(multi, nullptr, 0, PollMilliseconds, nullptr)) {
    int count = 0;
    if (const CURLMcode code = curl_multi_perform(multi, &count))
      return Failure(Outcome::Failed, curl_multi_strerror(code));
    // Looked at before cancel and stall, so a transfer that has just finished still delivers its
    // result.
    if (const CURLMsg* done = curl_multi_info_read(multi, &count))
      return check.hasRefused ? Failure(Outcome::NotTrusted, "the server's certificate is not trusted")
                              : Finish(easy, done->data.result, body);
    const uint64_t sent = BytesMoved(easy, CURLINFO_SIZE_UPLOAD_T);
    if (request.shouldContinue && !request.shouldContinue(sent)) return Failure(Outcome::Canceled, "canceled");
    const uint64_t total = sent + BytesMoved(easy, CURLINFO_SIZE_DOWNLOAD_T);
    // The clock restarts only when the total has changed: 0 to 1000 bytes renews it, 1000 to 1000
    // lets it run on towards stallLimit.
    if (std::exchange(moved, total) != total) lastMovement = Clock::now();
    if (Clock::now() - lastMovement > request.stallLimit)
      return Failure(OutcomeOfSilence(easy), "the peer has stalled");
  }
}

} // namespace orva::http_client
