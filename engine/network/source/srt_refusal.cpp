/*
 * Calls the host again, one address after another, and turns libsrt's reject reason into a network
 * status with the help of a table. A reason outside the table leads to the next address, and the
 * result is 0 when none is left or when a call succeeds.
 */
#include "engine/network/source/srt_refusal.h"

#include "companions/log.h"
#include "companions/net/resolve.h"
#include "engine/network/srt/srt_socket.h"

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

constexpr std::chrono::seconds ConnectLimit{3}; // libsrt's

} // namespace

int32_t AskForSrtRefusal(const InputRequest& request, Clock::duration attempt) {
  const std::optional<net::Url> url = net::ParseUrl(request.url);
  if (!url || request.isClosed() || net::QueryValue(url->query, "mode").value_or("caller") != "caller") return 0;
  const std::vector<std::string> addresses = net::ResolveAddresses(url->host);
  // With two addresses the limit is 6 s, and an attempt that took as long is not repeated. A host
  // that resolves to no address makes the limit 0, so it returns here as well.
  if (attempt >= int(addresses.size()) * ConnectLimit) return 0; // none of them has answered
  for (const std::string& address : addresses) {
    const network::SrtCall call;
    network::SrtSocket caller;
    const std::string& passphrase = request.srt.passphrase;
    if (request.isClosed() || !(passphrase.empty() || caller.Set(SRTO_PASSPHRASE, std::string_view(passphrase))) ||
        !caller.SetFrom(url->query) || caller.Call(address, url->port, request.isClosed))
      return 0;
    // The reason must be read before the socket goes out of scope at the end of the round.
    const int reason = srt_getrejectreason(caller);
    const auto row = std::ranges::find(refusals, reason, &RefusalRow::reason);
    if (row == std::end(refusals)) continue;
    CompanionLog("NetworkSource( SRT ) FAIL!! %s", row->text);
    return row->status;
  }
  return 0;
}

} // namespace orva::source
