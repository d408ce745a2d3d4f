#include "companions/onvif/discovery/announcer.h"

#include <algorithm>
#include <atomic>
#include <utility>

namespace orva::onvif {
namespace {

// Hosts run for weeks, and often start before DHCP has answered.
constexpr std::chrono::seconds AdapterCheckPeriod{10};

// The number must grow from one start to the next, or listeners take the new Hello for an old message.
uint32_t NextInstance() {
  static std::atomic<uint32_t> starts = 0;
  return uint32_t(std::chrono::floor<std::chrono::seconds>(UtcNow()).time_since_epoch().count()) + starts++;
}

} // namespace

Announcer::Announcer(net::EventLoop& loop, Announcement device)
    : device(std::move(device)), loop(loop), adapterCheck(loop), sequence{.instance = NextInstance()} {
  FollowAdapters();
  if (socket) adapterCheck.Repeat(AdapterCheckPeriod, [this] { FollowAdapters(); });
}

Announcer::~Announcer() {
  if (!socket) return;
  for (const net::Adapter& adapter : adapters) Multicast(adapter, MakeBye);
}

// The groups of an adapter that was unplugged are gone, though the socket counts them on. So it is replaced.
void Announcer::FollowAdapters() {
  std::vector<net::Adapter> known = std::exchange(adapters, net::ListAdapters());
  const std::string& only = device.service.address;
  std::erase_if(adapters, [&](const net::Adapter& each) { return !only.empty() && each.address != only; });
  if (socket && adapters == known) return;
  auto next = net::UdpSocket::Open(loop, {"", DiscoveryPort}, {.sharesPort = true});
  if (!next) return adapters.swap(known); // until the next check
  socket = std::move(next);
  socket->Receive([this](std::string_view datagram, const net::Endpoint& sender) { Answer(datagram, sender); });
  for (const net::Adapter& adapter : adapters) {
    socket->JoinGroup(DiscoveryGroup, adapter.address); // fails harmlessly for an adapter's second address
    if (!std::ranges::count(known, adapter)) Multicast(adapter, MakeHello);
  }
}

// A sender on none of our subnets could not use the answer without a route, and its address may well be forged.
void Announcer::Answer(std::string_view datagram, const net::Endpoint& sender) {
  const auto adapter =
      std::ranges::find_if(adapters, [&](const net::Adapter& each) { return each.IsOnLink(sender.address); });
  if (adapter == adapters.end()) return;
  ++sequence.message;
  if (const auto answer = AnswerProbe(datagram, At(*adapter), sequence)) socket->Send(sender, *answer);
}

void Announcer::Multicast(const net::Adapter& adapter, std::string (*make)(const Announcement&, Sequence)) {
  if (!adapter.canMulticast || !socket->SetMulticastRoute(adapter.address, /*timeToLive=*/1)) return;
  ++sequence.message;
  socket->Send({DiscoveryGroup, DiscoveryPort}, make(At(adapter), sequence));
}

Announcement Announcer::At(const net::Adapter& adapter) const {
  return {device.uuid, device.scopes, {adapter.address, device.service.port}};
}

} // namespace orva::onvif
