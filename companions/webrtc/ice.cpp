#include "companions/webrtc/ice.h"

#include "companions/ascii.h"
#include "companions/log.h"
#include "companions/net/adapters.h"
#include "companions/net/encoding.h"
#include "companions/net/endpoint.h"
#include "companions/net/url.h"
#include "companions/webrtc/properties.h"
#include "platform/loaded_library.h"

#include <atomic>
#include <cerrno>
#include <cstring>

#include <ifaddrs.h>

namespace orva::webrtc {
namespace {

// Turns "host", "turn:host:port?transport=tcp" and the like into the URL that webrtcbin reads. The result is empty when
// the server is malformed.
std::string ServerUrl(const std::string& given, std::string scheme, const std::string& login = "") {
  constexpr uint16_t DefaultPort = 3478;
  const std::string tidy = LowerCase(net::Trim(given));
  std::string_view server = tidy;
  if (server.starts_with(scheme + "s:")) scheme += 's';
  if (server.starts_with(scheme + ":")) server.remove_prefix(scheme.size() + 1);
  if (server.starts_with("//")) server.remove_prefix(2);
  const std::optional<net::Url> url = net::ParseUrl(scheme + "://" + std::string(server));
  // The agent has no TLS, and would send the login in the clear.
  if (!url || url->host.empty() || scheme.ends_with('s')) return "";
  const uint16_t port = url->port ? url->port : DefaultPort;
  return scheme + "://" + login + net::Endpoint{url->host, port}.Text() + (url->query.empty() ? "" : "?" + url->query);
}

void SetStunServer(GstElement* webrtcbin, const std::string& server) {
  const std::string url = ServerUrl(server, "stun");
  if (url.empty()) return CompanionLog("[WEBRTC] the STUN server is malformed or wants TLS, and is not used");
  g_object_set(webrtcbin, "stun-server", url.c_str(), nullptr);
}

void SetTurnServer(GstElement* webrtcbin, const IceServers& servers) {
  const std::string login = net::PercentEncode(servers.turnUser) + ":" + net::PercentEncode(servers.turnPassword) + "@";
  const std::string url = ServerUrl(servers.turn, "turn", login);
  gboolean isAdded = false;
  if (!url.empty() && !servers.turnUser.empty() && !servers.turnPassword.empty())
    g_signal_emit_by_name(webrtcbin, "add-turn-server", url.c_str(), &isAdded);
  if (!isAdded) CompanionLog("[WEBRTC] the TURN server is malformed, wants TLS or lacks its login, and is not used");
}

// Where the agent can't do this, it takes any address for one of adapter 2, and often finds no way to the peer.
void CheckListOfAdapters() {
  ifaddrs* list = nullptr;
  if (getifaddrs(&list) == 0) return freeifaddrs(list);
  CompanionLog(
      "[WEBRTC] calls may fail, because the adapters can't be listed (%s). systemd's RestrictAddressFamilies "
      "has to allow AF_NETLINK",
      std::strerror(errno));
}

call::Ref<GObject> AgentOf(GObject* ice) { return call::Ref<GObject>(GetProperty<GObject*>(ice, "agent")); }

// webrtcbin takes nothing from the network while its agent tests paths, not even during a call. So it is only told of
// the first connection.
void HideLaterTests(GObject* agent) {
  constexpr guint Connected = 3, Ready = 4;
  const auto hasConnected = std::make_shared<std::atomic<bool>>();
  call::OnSignal<void(GObject*, guint, guint, guint)>(
      agent, "component-state-changed", [hasConnected](GObject* self, guint, guint, guint state) {
        if (state == Connected || state == Ready)
          *hasConnected = true;
        else if (*hasConnected)
          g_signal_stop_emission_by_name(self, "component-state-changed");
      });
}

// These are functions of libnice, which GStreamer has loaded. stun_symbol.cpp says why we don't link it.
struct Libnice : platform::LoadedFunctions {
  Libnice() : LoadedFunctions("libnice.so.10") {}

  using GetCandidates = GSList*(GObject* agent, guint stream, guint component);
  using SetCandidates = int(GObject* agent, guint stream, guint component, const GSList* candidates);
  using SetCredentials = gboolean(GObject* agent, guint stream, const char* user, const char* password);
  using Restart = gboolean(GObject* agent, guint stream);

  Restart* const restart = Find<Restart>("nice_agent_restart_stream");
  SetCredentials* const setLocalCredentials = Find<SetCredentials>("nice_agent_set_local_credentials");
  SetCredentials* const setRemoteCredentials = Find<SetCredentials>("nice_agent_set_remote_credentials");
  GetCandidates* const getRemoteCandidates = Find<GetCandidates>("nice_agent_get_remote_candidates");
  SetCandidates* const setRemoteCandidates = Find<SetCandidates>("nice_agent_set_remote_candidates");
  const GDestroyNotify freeCandidate = Find<void(gpointer)>("nice_candidate_free");
};

} // namespace

void SeekPath(GstElement* webrtcbin, const Description& local, const Description& remote) {
  constexpr guint Stream = 1, Component = 1; // there are no others in a bundle
  const auto* const libnice = platform::LoadOnce<Libnice>();
  if (!libnice) return;
  const call::CallbackFence fence;
  const auto ice = call::Ref<GObject>(GetProperty<GObject*>(webrtcbin, "ice-agent"));
  const auto agent = AgentOf(ice.get());
  GSList* const candidates = libnice->getRemoteCandidates(agent.get(), Stream, Component);
  libnice->restart(agent.get(), Stream);
  libnice->setLocalCredentials(agent.get(), Stream, local.iceUser.c_str(), local.icePassword.c_str());
  libnice->setRemoteCredentials(agent.get(), Stream, remote.iceUser.c_str(), remote.icePassword.c_str());
  libnice->setRemoteCandidates(agent.get(), Stream, Component, candidates);
  g_slist_free_full(candidates, libnice->freeCandidate);
}

void ConfigureIce(GstElement* webrtcbin, const IceServers& servers) {
  const auto ice = call::Ref<GObject>(GetProperty<GObject*>(webrtcbin, "ice-agent"));
  const auto agent = AgentOf(ice.get());
  HideLaterTests(agent.get());
  // With UPnP the agent would search the network for routers, and have them open ports.
  g_object_set(agent.get(), "upnp", false, "ice-tcp", false, nullptr);
  CheckListOfAdapters();
  // By itself the agent passes over loopback, and would find no way even to a peer on the same machine.
  if (std::ranges::all_of(net::ListAdapters(), &net::Adapter::isLoopback)) {
    gboolean isAdded = false;
    g_signal_emit_by_name(ice.get(), "add-local-ip-address", "127.0.0.1", &isAdded);
  }
  if (!servers.stun.empty()) SetStunServer(webrtcbin, servers.stun);
  if (!servers.turn.empty()) SetTurnServer(webrtcbin, servers);
}

} // namespace orva::webrtc
