#include "companions/log.h"
#include "companions/net/tcp_relay.h"
#include "companions/redact.h"
#include "engine/network/publisher.h"
#include "engine/network/rtmp/flv_packager.h"
#include "engine/network/rtmp/rtmp.h"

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
    net::Url application = settings.url;
    application.port = port;
    application.path = RtmpApplication(application);
    application.query.clear();
    LibavOptions options = SecureOptions();
    options["tcp_nodelay"] = "1";
    options["send_buffer_size"] = std::to_string(net::TcpRelay::BufferBytes);
    options["rtmp_tcurl"] = application.WithoutLogin();
    options["verifyhost"] = application.host;
    net::Url local = settings.url;
    local.host = "127.0.0.1";
    local.port = relay.Port();
    std::string text = local.WithoutLogin();
    if (settings.HasLogin())
      text.insert(text.find("//") + 2, settings.account.user + ":" + settings.account.password + "@");
    uplink = CreateLibavUplink(settings, text, options);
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

// Two parts are the application, or one if the name of the stream is the second. A name may have slashes behind a
// colon.
std::string RtmpApplication(const net::Url& url) {
  const std::string target = url.Target();
  const size_t first = target.find('/', 1);
  if (first == target.npos) return target;
  const size_t second = target.find('/', first + 1);
  return target.substr(0, second == target.npos || target.find(':', first) < second ? first : second);
}

std::unique_ptr<Sender> CreateRtmpPublisher(const SenderContext& context) {
  // libavformat decodes no escapes there, and would take a part of such a login for the server's name.
  const net::Account& account = context.settings.account;
  if (account.user.find_first_of(":/?#& ") != std::string::npos ||
      account.password.find_first_of("/?# ") != std::string::npos) {
    CompanionLog("[NETWORK] RTMP publisher: a login can't hold blanks, '/', '?' or '#', nor a user ':' or '&'");
    return nullptr;
  }
  return CreatePublisher(context, {CreateFlvPackager(context.sessions[0]), [](const UplinkSettings& settings) {
                                     return std::make_unique<RtmpUplink>(settings);
                                   }});
}

} // namespace orva::network
