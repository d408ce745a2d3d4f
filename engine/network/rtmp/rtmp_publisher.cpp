#include "companions/log.h"
#include "companions/net/encoding.h"
#include "companions/net/tcp_relay.h"
#include "companions/redact.h"
#include "engine/network/publisher.h"
#include "engine/network/rtmp/flv_packager.h"
#include "engine/network/rtmp/rtmp.h"
#include "engine/network/rtmp/rtmp_login.h"

#include <algorithm>

namespace orva::network {
namespace {

// libavformat's RTMP protocol takes an FLV file, and the login from the URL. It connects to a relay of ours, which
// connects to the server. The server's name stays the real one, also for the check of its certificate. What has gone
// into the relay can't be dropped any more.
class RtmpUplink : public Uplink {
 public:
  explicit RtmpUplink(const UplinkSettings& settings)
      : settings(settings),
        port(RtmpPort(settings.url)),
        relay(settings.url.host, port, settings.adapter, settings.timeout, settings.lostPeer) {}

  bool Connect() override {
    if (!relay.Port()) {
      CompanionLog("[NETWORK] can't publish to %s: there is no local port", settings.url.host.c_str());
      return false;
    }
    net::Url stream = settings.url;
    stream.port = port;
    std::tie(stream.user, stream.password) = std::tie(settings.account.user, settings.account.password);
    LibavOptions options = RtmpOptions(stream, settings.isAborted);
    options["send_buffer_size"] = std::to_string(net::TcpRelay::BufferBytes);
    options["verifyhost"] = stream.host;
    stream.path = "/" + options["rtmp_app"];
    stream.query.clear();
    options["rtmp_tcurl"] = stream.WithoutLogin();
    stream.host = "127.0.0.1";
    stream.port = relay.Port();
    uplink = CreateLibavUplink(settings, RtmpUrl(stream), options);
    return uplink->Connect();
  }

  bool Write(const Chunk& chunk) override { return uplink->Write(chunk); }

 private:
  const UplinkSettings& settings;
  const uint16_t port;
  const KnownSecret streamKey{settings.url.path.substr(settings.url.path.rfind('/') + 1)};
  net::TcpRelay relay;
  std::unique_ptr<Uplink> uplink; // ends first
};

} // namespace

uint16_t RtmpPort(const net::Url& url) {
  if (url.port) return url.port;
  return url.scheme == "rtmp" ? 1935 : url.scheme == "rtmpt" ? 80 : 443;
}

// Some players take options behind the name, as in "live/cam live=1 timeout=5". A name may have blanks, too.
std::string_view WithoutOptions(std::string_view target) {
  constexpr std::string_view Options[] = {"app",     "buffer",    "conn",    "flashVer",  "jtv",    "live",
                                          "pageUrl", "playpath",  "pubUser", "pubPasswd", "socks",  "start",
                                          "stop",    "subscribe", "swfAge",  "swfUrl",    "swfVfy", "tcUrl",
                                          "timeout", "token",     "weeb"};
  for (size_t blank = target.find(' '); blank != target.npos; blank = target.find(' ', blank + 1)) {
    const std::string_view rest = target.substr(blank + 1), name = rest.substr(0, rest.find('='));
    const auto isName = [&](std::string_view option) { return net::EqualsIgnoringCase(option, name); };
    if (name.size() < rest.size() && std::ranges::any_of(Options, isName)) return net::Trim(target.substr(0, blank));
  }
  return target;
}

// Two parts of the path are the application, or one if the name of the stream is the second. A name may have slashes
// behind a colon, or in a token. Some servers want their token with the application, in front of the name.
RtmpNames RtmpNamesIn(const net::Url& url) {
  const std::string whole = url.Target().substr(1), target(WithoutOptions(whole));
  const size_t pathEnd = std::min(target.find('?'), target.size());
  size_t slash = target.find('/');
  if (slash >= pathEnd) {
    slash = target.rfind('/');
  } else if (const size_t next = target.find('/', slash + 1); next < pathEnd && target.find(':', slash) > next) {
    slash = next;
  }
  std::string name = slash == target.npos ? "" : target.substr(slash + 1);
  // Servers of files know these so.
  if (name.ends_with(".flv")) name.resize(name.size() - 4);
  if ((name.ends_with(".mp4") || name.ends_with(".f4v")) && name.find(':') == name.npos) name = "mp4:" + name;
  return {target.substr(0, slash), name};
}

std::unique_ptr<Sender> CreateRtmpPublisher(const SenderContext& context) {
  if (context.settings.account.user.find_first_of(":/?#& ") != std::string::npos) {
    CompanionLog("[NETWORK] RTMP publisher: a user's name can't hold blanks, ':', '/', '?', '#' or '&'");
    return nullptr;
  }
  return CreatePublisher(context, {CreateFlvPackager(context.sessions[0]), [](const UplinkSettings& settings) {
                                     return std::make_unique<RtmpUplink>(settings);
                                   }});
}

} // namespace orva::network
