#include "companions/log.h"
#include "companions/net/adapters.h"
#include "companions/net/udp.h"
#include "companions/onvif/discovery/messages.h"

#include <algorithm>

namespace orva::onvif {
namespace {

// Some cameras answer only one of these.
constexpr const char* askedTypes[] = {"tdn:NetworkVideoTransmitter", "tds:Device", ""};

// Datagrams get lost, so the probes go out in each of the first few steps.
constexpr net::Milliseconds Step{250};
constexpr int ProbingSteps = 3, AllSteps = 12;
constexpr size_t MostDevices = 4096, LongestText = 4096;

} // namespace

class Scan {
 public:
  explicit Scan(ScanHandler onDone) : onDone(std::move(onDone)) {
    for (const char* type : askedTypes) probes.push_back(MakeProbe(type));
  }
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
  // The probes go to loopback only where there is nothing else: a server on this machine would answer there with a
  // useless address.
  bool Probe() {
    const auto send = [&](bool isLoopback) {
      return std::ranges::count_if(net::ListAdapters(), [&](const net::Adapter& adapter) {
        return adapter.canMulticast && adapter.isLoopback == isLoopback &&
               socket->SetMulticastRoute(adapter.address, /*timeToLive=*/1) &&
               std::ranges::count_if(probes, [&](const std::string& probe) {
                 return socket->Send({DiscoveryGroup, DiscoveryPort}, probe);
               });
      });
    };
    return send(/*isLoopback=*/false) || send(/*isLoopback=*/true);
  }

  // Each answers several probes. Some make a new ID every time, or say their name only once.
  void Collect(std::string_view datagram, const net::Endpoint& sender) {
    for (FoundDevice& device : ReadProbeMatches(datagram, sender.address)) {
      const auto known = std::ranges::find_if(devices, [&](const FoundDevice& other) {
        const bool isNameAlike = other.name == device.name || other.name.empty() || device.name.empty();
        return other.id == device.id || (other.serviceUrl == device.serviceUrl && isNameAlike);
      });
      if (device.id.size() + device.serviceUrl.size() + device.name.size() >= LongestText) continue;
      if (known != devices.end()) {
        if (known->name.empty()) known->name = device.name;
      } else if (devices.size() < MostDevices) {
        devices.push_back(std::move(device));
      }
    }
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

  std::vector<std::string> probes;
  const ScanHandler onDone;
  std::vector<FoundDevice> devices;
  int steps = 0;
  net::EventLoop loop{"orva-onvif-scan"};
  std::unique_ptr<net::UdpSocket> socket;
  std::optional<net::Timer> timer;
};

std::shared_ptr<Scan> EKONVIF_START_EMULATOR(ScanHandler onDone) {
  auto scan = std::make_shared<Scan>(std::move(onDone));
  if (scan->Start()) return scan;
  CompanionLog("[ONVIF] no adapter takes a multicast probe");
  return nullptr;
}

} // namespace orva::onvif
