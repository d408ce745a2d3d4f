/*
 * Finds out why an SRT server refuses a stream, by calling it again on a socket of its own.
 * AskForSrtRefusal resolves the host and gives each address a fresh Caller, which sets the login
 * options, connects and waits for libsrt's reason. The first reason that is in the table is logged
 * and returned as a status, and 0 means that none was found.
 */
#include "companions/engine/network/source/srt_refusal.h"

#include "companions/log.h"
#include "companions/net/resolve.h"
#include "companions/net/url.h"

#include <algorithm>
#include <thread>

#include <netdb.h>
#include <srt/access_control.h>
#include <srt/srt.h>

namespace orva::source {
namespace {

struct RefusalRow {
  int reason;
  int32_t status;
  const char* text;
};
constexpr RefusalRow refusals[] = {{SRT_REJ_BADSECRET, network_status::Unauthorized, "THE PASSPHRASE IS WRONG"},
                                   {SRT_REJ_UNSECURE, network_status::Unauthorized, "ONLY ONE SIDE HAS A PASSPHRASE"},
                                   {SRT_REJX_UNAUTHORIZED, network_status::Unauthorized, "THE LOGIN IS REFUSED"},
                                   {SRT_REJX_FORBIDDEN, network_status::Forbidden, "THE STREAM IS FORBIDDEN"},
                                   {SRT_REJX_NOTFOUND, network_status::NotFound, "NO SUCH STREAM"}};

constexpr std::chrono::seconds ConnectLimit{3}; // libsrt's

class Caller {
 public:
  Caller() {
    srt_startup();
    socket = srt_create_socket();
    // Without blocking, srt_connect returns at once, and Call can watch for the request's end
    // while it waits.
    constexpr bool Blocks = false;
    srt_setsockflag(socket, SRTO_RCVSYN, &Blocks, sizeof Blocks);
  }
  ~Caller() {
    srt_close(socket);
    srt_cleanup();
  }
  Caller(const Caller&) = delete;
  Caller& operator=(const Caller&) = delete;

  // As in libavformat, the URL's value goes before the given one, and has '+' for a blank.
  bool Set(SRT_SOCKOPT option, const net::Url& url, std::string_view name, std::string value = "") {
    if (const auto written = net::QueryValue(url.query, name)) std::ranges::replace(value = *written, '+', ' ');
    return value.empty() || srt_setsockflag(socket, option, value.data(), int(value.size())) == 0;
  }

  // Returns the reason of the refusal, if there is one.
  int Call(const std::string& address, uint16_t port, const std::function<bool()>& isClosed) {
    addrinfo *found = nullptr, hints{};
    hints.ai_socktype = SOCK_DGRAM;
    if (getaddrinfo(address.c_str(), std::to_string(port).c_str(), &hints, &found)) return SRT_REJ_UNKNOWN;
    srt_connect(socket, found->ai_addr, int(found->ai_addrlen));
    freeaddrinfo(found);
    const auto deadline = Clock::now() + ConnectLimit;
    // The wait ends when the connection is made or broken, a reason is known, the time is up or
    // the request is closed. Without a reason the result is SRT_REJ_UNKNOWN, which isn't in the
    // table.
    while (srt_getsockstate(socket) == SRTS_CONNECTING && srt_getrejectreason(socket) == SRT_REJ_UNKNOWN &&
           Clock::now() < deadline && !isClosed())
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    return srt_getrejectreason(socket);
  }

 private:
  SRTSOCKET socket;
};

} // namespace

int32_t AskForSrtRefusal(const InputRequest& request, Clock::duration attempt) {
  const std::optional<net::Url> url = net::ParseUrl(request.url);
  // A URL without a mode counts as a caller. The other modes have no server to ask.
  if (!url || request.isClosed() || net::QueryValue(url->query, "mode").value_or("caller") != "caller") return 0;
  const std::vector<std::string> addresses = net::ResolveAddresses(url->host);
  // An attempt that took the full limit for each address met only silence: with two addresses,
  // that is 6 seconds or more. Without any address this returns as well.
  if (attempt >= int(addresses.size()) * ConnectLimit) return 0; // none of them has answered
  for (const std::string& address : addresses) {
    Caller caller;
    if (request.isClosed() || !caller.Set(SRTO_PASSPHRASE, *url, "passphrase", request.srt.passphrase) ||
        !caller.Set(SRTO_STREAMID, *url, "streamid"))
      return 0;
    const int reason = caller.Call(address, url->port, request.isClosed);
    const auto row = std::ranges::find(refusals, reason, &RefusalRow::reason);
    // Another address may still give a reason that the table knows.
    if (row == std::end(refusals)) continue;
    CompanionLog("NetworkSource( SRT ) FAIL!! %s", row->text);
    return row->status;
  }
  return 0;
}

} // namespace orva::source
