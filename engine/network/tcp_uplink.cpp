#include "engine/network/tcp_uplink.h"

#include "companions/log.h"

namespace orva::network {

TcpUplink::TcpUplink(const UplinkSettings& settings, uint16_t defaultPort)
    : settings(settings),
      port(settings.url.port ? settings.url.port : defaultPort),
      socket(settings.timeout, settings.isAborted) {
  socket.ShareLostPeer(settings.lostPeer);
}

bool TcpUplink::Connect() {
  return socket.Connect(settings.url.host, port, settings.adapter) || Fail(socket.ErrorText());
}

bool TcpUplink::Idle() {
  std::string ignored;
  return socket.ReceiveAvailable(ignored) || Fail(socket.ErrorText());
}

// The log line leaves out the path, which is the stream key of many services.
bool TcpUplink::Fail(const std::string& reason) const {
  CompanionLog("[NETWORK] can't publish to %s, port %u: %s", settings.url.host.c_str(), port, reason.c_str());
  return false;
}

} // namespace orva::network
