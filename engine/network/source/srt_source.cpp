/*
 * Reads one SRT connection as a stream of bytes. The first Read connects, by calling the host or
 * by waiting for a caller, as the URL's mode says. Later reads hand out what is left of the last
 * datagram, and receive another once that is used up. Waits for data or for a caller are cut into
 * 100 ms, so that an interrupt is noticed. A refusal found while connecting stays in `refusal` for
 * the owner to ask.
 */
#include "engine/network/source/srt_source.h"

#include "companions/log.h"
#include "companions/net/resolve.h"
#include "platform/exit_order.h"

extern "C" {
#include <libavutil/error.h>
}

#include <algorithm>

#include <srt/access_control.h>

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

constexpr int PollMs = 100; // how soon an interrupt counts

} // namespace

int SrtSource::Read(std::span<uint8_t> out, const Interrupt& isInterruptedByReader) {
  const Interrupt isInterrupted = [&] { return platform::MustLeaveLibraries() || isInterruptedByReader(); };
  if (!socket && !Connect(isInterrupted)) return isInterrupted() ? AVERROR_EXIT : AVERROR(ECONNREFUSED);
  while (rest.empty()) {
    if (isInterrupted()) return AVERROR_EXIT;
    // A timeout goes round the loop to look at the interrupt again, and other errors count as the
    // end of the stream. An empty message leaves `rest` empty, so Read doesn't return 0 for it.
    const int size = srt_recvmsg(*socket, reinterpret_cast<char*>(datagram.data()), int(datagram.size()));
    if (size >= 0)
      rest = std::span(datagram).first(size_t(size));
    else if (const int error = srt_getlasterror(nullptr); error != SRT_ETIMEOUT && error != SRT_EASYNCRCV)
      return AVERROR_EOF;
  }
  // A 1316-byte datagram read into 1000 bytes takes two calls, of 1000 and 316. `rest` points into
  // `datagram`, which is not overwritten before `rest` is empty.
  const size_t count = std::min(out.size(), rest.size());
  std::copy_n(rest.begin(), count, out.begin());
  rest = rest.subspan(count);
  return int(count);
}

bool SrtSource::Connect(const Interrupt& isInterrupted) {
  const std::optional<net::Url> url = net::ParseUrl(request.url);
  if (!url) return false;
  const std::string mode(net::QueryValue(url->query, "mode").value_or("caller"));
  if (mode == "rendezvous") {
    CompanionLog("NetworkSource( SRT ) FAIL!! RENDEZVOUS IS NOT SUPPORTED");
    refusal = network_status::NotSupported;
    return false;
  }
  if (mode == "listener" ? Accept(*url, isInterrupted) : Call(*url, isInterrupted))
    return socket->Set(SRTO_RCVSYN, true) && socket->Set(SRTO_RCVTIMEO, PollMs);
  // Call leaves its last failed socket behind, and Read takes an existing socket for a connected
  // one.
  socket.reset();
  return false;
}

bool SrtSource::Call(const net::Url& url, const Interrupt& isInterrupted) {
  for (const std::string& address : net::ResolveAddresses(url.host)) {
    socket.emplace();
    if (!Configure(*socket, url)) return false;
    if (socket->Call(address, url.port, isInterrupted)) return true;
    // The reason has to be read before the next round's emplace destroys this socket.
    const auto row = std::ranges::find(refusals, srt_getrejectreason(*socket), &RefusalRow::reason);
    if (row == std::end(refusals)) continue;
    CompanionLog("NetworkSource( SRT ) FAIL!! %s", row->text);
    refusal = row->status;
    return false;
  }
  return false;
}

bool SrtSource::Accept(const net::Url& url, const Interrupt& isInterrupted) {
  network::SrtSocket listener;
  if (!Configure(listener, url) || !listener.Listen(url.host, url.port, /*callers=*/1)) return false;
  // srt_accept_bond serves even a single listener here because it takes a timeout, which
  // srt_accept doesn't.
  const SRTSOCKET listeners[] = {listener};
  SRTSOCKET caller = SRT_INVALID_SOCK;
  while (caller == SRT_INVALID_SOCK && !isInterrupted()) caller = srt_accept_bond(listeners, 1, PollMs);
  if (caller == SRT_INVALID_SOCK) return false;
  socket.emplace(caller);
  return true;
}

bool SrtSource::Configure(network::SrtSocket& wanted, const net::Url& url) const {
  constexpr uint32_t LeastOverhead = 5, MostOverhead = 100;
  const SrtSettings& srt = request.srt;
  // Settings that are zero or empty are not set here. An overhead of 3 becomes 5, and 200 becomes
  // 100.
  return (!latencyMs || wanted.Set(SRTO_LATENCY, int(latencyMs))) &&
         (!srt.overhead || wanted.Set(SRTO_OHEADBW, int(std::clamp(srt.overhead, LeastOverhead, MostOverhead)))) &&
         (srt.passphrase.empty() || wanted.Set(SRTO_PASSPHRASE, std::string_view(srt.passphrase))) &&
         wanted.SetFrom(url.query);
}

} // namespace orva::source
