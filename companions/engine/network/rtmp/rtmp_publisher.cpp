#include "companions/engine/network/publisher.h"
#include "companions/engine/network/rtmp/flv_packager.h"
#include "companions/engine/network/rtmp/rtmp.h"

namespace orva::network {
namespace {

// libavformat's RTMP protocol takes an FLV file, and the login from the URL.
std::unique_ptr<Uplink> CreateRtmpUplink(const UplinkSettings& settings) {
  std::string url = settings.url.WithoutLogin();
  if (settings.HasLogin())
    url.insert(url.find("//") + 2, settings.account.user + ":" + settings.account.password + "@");
  LibavOptions options = SecureOptions();
  options["tcp_nodelay"] = "1";
  return CreateLibavUplink(settings, url, options);
}

} // namespace

std::unique_ptr<Sender> CreateRtmpPublisher(const SenderContext& context) {
  return CreatePublisher(context, {CreateFlvPackager(context.sessions[0]), CreateRtmpUplink});
}

} // namespace orva::network
