#include "companions/engine/network/publisher.h"
#include "companions/engine/network/rtmp/flv_packager.h"
#include "companions/engine/network/rtmp/rtmp.h"
#include "companions/log.h"
#include "companions/net/tcp_relay.h"
#include "companions/redact.h"

namespace orva::network {
namespace {

constexpr uint16_t DefaultPort = 1935, DefaultSecurePort = 443;

// libavformat's RTMP protocol takes an FLV file, and the login from the URL.
class RtmpUplink : public Uplink {
 public:
  explicit RtmpUplink(const UplinkSettings& settings) : settings(settings), url(settings.url) {
    options["tcp_nodelay"] = "1";
  }

  bool Connect() override {
    if (!settings.adapter.empty() && !RouteThroughAdapter()) return false;
    std::string text = url.WithoutLogin();
    if (settings.HasLogin())
      text.insert(text.find("//") + 2, settings.account.user + ":" + settings.account.password + "@");
    uplink = CreateLibavUplink(settings, text, options);
    return uplink->Connect();
  }

  bool Write(const Chunk& chunk) override { return uplink->Write(chunk); }

 private:
  // libavformat can't bind its socket. The server, and the check of its certificate, still get its real name.
  bool RouteThroughAdapter() {
    net::Url application = url;
    application.path.resize(std::min(url.path.rfind('/'), url.path.size()));
    application.query.clear();
    options["rtmp_tcurl"] = application.WithoutLogin();
    options["verifyhost"] = url.host;
    relay.emplace(url.host,
                  url.port                ? url.port
                  : url.scheme == "rtmps" ? DefaultSecurePort
                                          : DefaultPort,
                  settings.adapter, settings.timeout);
    if (!relay->Port()) {
      CompanionLog("[NETWORK] can't publish to %s through the adapter", url.host.c_str());
      return false;
    }
    url.host = "127.0.0.1";
    url.port = relay->Port();
    return true;
  }

  const UplinkSettings& settings;
  net::Url url;
  const KnownSecret streamKey{url.path.substr(url.path.rfind('/') + 1)};
  LibavOptions options = SecureOptions();
  std::optional<net::TcpRelay> relay;
  std::unique_ptr<Uplink> uplink;
};

} // namespace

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
