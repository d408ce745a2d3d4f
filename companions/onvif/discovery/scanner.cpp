#include "companions/log.h"
#include "companions/net/adapters.h"
#include "companions/net/udp.h"
#include "companions/onvif/discovery/messages.h"
#include "companions/onvif/security.h"

#include <algorithm>

namespace orva::onvif {
namespace {

// Datagrams get lost, so the probe goes out in each of the first few steps.
constexpr net::Milliseconds Step{250};
constexpr int ProbingSteps = 3, AllSteps = 12;
constexpr size_t MostDevices = 4096, LongestText = 4096;

} // namespace

class Scan {
 public:
  Scan(const std::string& types, ScanHandler onDone)
      : probe(MakeProbe(RandomUuid(), types)), onDone(std::move(onDone)) {}
  ~Scan() {
    loop.Call([&] { Close(); });
  }

  bool Start() {
    bool isStarted = false;
    loop.Call([&] {
      socket = net::UdpSocket::Open(loop, {});
      isStarted = socket && Probe();
      if (!isStarted) return;
      socket->Receive([this](std::string_view datagram, const net::Endpoint& sender) { Collect(datagram, sender); });
      timer.emplace(loop).Repeat(Step, [this] { Advance(); });
    });
    return isStarted;
  }

 private:
  // The probe goes to loopback only where there is nothing else: a server on this machine would answer there with a
  // useless address.
  bool Probe() {
    const auto send = [&](bool isLoopback) {
      return std::ranges::count_if(net::ListAdapters(), [&](const net::Adapter& adapter) {
        return adapter.canMulticast && adapter.isLoopback == isLoopback &&
               socket->SetMulticastRoute(adapter.address, /*timeToLive=*/1) &&
               socket->Send({DiscoveryGroup, DiscoveryPort}, probe);
      });
    };
    return send(/*isLoopback=*/false) || send(/*isLoopback=*/true);
  }

  void Collect(std::string_view datagram, const net::Endpoint& sender) {
    for (FoundDevice& device : ReadProbeMatches(datagram, sender.address))
      if (devices.size() < MostDevices &&
          device.id.size() + device.serviceUrl.size() + device.name.size() < LongestText &&
          !std::ranges::count(devices, device.id, &FoundDevice::id))
        devices.push_back(std::move(device));
  }

  void Advance() {
    if (++steps < ProbingSteps) Probe();
    if (steps < AllSteps) return;
    Close();
    onDone(std::move(devices));
  }

  void Close() {
    timer.reset();
    socket.reset();
  }

  const std::string probe;
  const ScanHandler onDone;
  std::vector<FoundDevice> devices;
  int steps = 0;
  net::EventLoop loop{"orva-onvif-scan"};
  std::unique_ptr<net::UdpSocket> socket;
  std::optional<net::Timer> timer;
};

std::shared_ptr<Scan> EKONVIF_START_EMULATOR(const std::string& types, ScanHandler onDone) {
  auto scan = std::make_shared<Scan>(types, std::move(onDone));
  if (scan->Start()) return scan;
  CompanionLog("[ONVIF] no adapter takes a multicast probe");
  return nullptr;
}

} // namespace orva::onvif
