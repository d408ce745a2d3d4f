/*
 * Puts a device on the network and gives the host the functions that set it up. The host creates a
 * device, fills its model through the setters and then starts a service, which copies the model
 * once for its address, UUID and announcement; a later change of adapter does not move it.
 * Requests are answered by the live device on the service's own event loop, where a timer also
 * ends moves whose time-out has passed. The service holds the device by reference, so the device
 * must outlive it.
 */
#include "companions/onvif/server.h"

#include "companions/log.h"
#include "companions/net/adapters.h"
#include "companions/net/http_server.h"
#include "companions/onvif/discovery/announcer.h"
#include "companions/onvif/server/device.h"

#include <atomic>
#include <fstream>

namespace orva::onvif {
namespace {

// The UUID is the same whenever this machine serves this device at this place, so that recorders know their camera
// again.
std::string StableUuid(const Model& model, uint16_t port) {
  // If the file cannot be read, this stays empty and the other parts decide alone. The line breaks
  // keep the parts apart, so that "ab" and "c" do not give the same text as "a" and "bc".
  std::string machine;
  std::ifstream("/etc/machine-id") >> machine;
  return UuidOf(machine + "\n" + net::HostName() + "\n" + model.identity.serialNumber + "\n" + model.adapter + "\n" +
                std::to_string(port));
}

template <class Item>
bool Load(Numbered<Item>& items, uint32_t capacity, uint32_t wanted, Item item) {
  // With a capacity of 8 and number 1 taken, a wanted 1 or 8 does not count as free, and
  // LowestFreeNumber chooses instead. If it finds none, nothing is stored and the caller gets
  // false.
  const bool isFree = wanted < capacity && !items.contains(wanted);
  const std::optional<uint32_t> number = isFree ? wanted : LowestFreeNumber(items, capacity);
  if (number) items[*number] = std::move(item);
  return number.has_value();
}

} // namespace

// A service has a thread of its own, because the host's callbacks run on it.
class Service {
 public:
  explicit Service(Device& device) : device(device) {}

  ~Service() {
    // Set before the calls below, so that Serve drops a request that arrives meanwhile and no new
    // move starts.
    isStopping = true;
    loop.Call([] {}); // a request in progress has then queued its response, which goes out before the next call runs
    loop.Call([&] {
      http.reset();
      announcer.reset();
      moveTimer.reset();
      // Nobody else would end a move whose time-out is still to come.
      device.StopOverdueMoves(Device::Clock::time_point::max());
    });
  }

  bool Open(const Announcement& announcement) {
    // The three parts are made in one call on the loop, so the timer exists before a request is
    // served there, and the device is announced only once its HTTP server is open.
    loop.Call([&] {
      http = net::HttpServer::Open(loop, announcement.service, [this](const auto& exchange) { Serve(exchange); },
                                   {.maxBodyBytes = 64 << 10});
      if (!http) return;
      moveTimer.emplace(loop);
      announcer.emplace(loop, announcement);
    });
    return http != nullptr;
  }

 private:
  void Serve(const net::HttpExchange& exchange) {
    if (isStopping) return;
    exchange.Respond(device.Answer(exchange.Request()));
    WatchMoves();
  }

  void WatchMoves() {
    // The wait is rounded up: with 1.2 ms left, a timer of 1 ms would fire before the deadline and
    // find nothing to stop.
    if (const auto next = device.StopOverdueMoves(Device::Clock::now()))
      moveTimer->Start(std::chrono::ceil<net::Milliseconds>(*next - Device::Clock::now()), [this] { WatchMoves(); });
  }

  Device& device;
  std::atomic<bool> isStopping = false;
  // Declared before the members that use it, and so destroyed after them.
  net::EventLoop loop{"orva-onvif"};
  std::unique_ptr<net::HttpServer> http;
  std::optional<net::Timer> moveTimer;
  std::optional<Announcer> announcer;
};

std::shared_ptr<Device> OZONVIF_CREATE_SERVER(Identity identity, RequestHandler& handler) {
  return std::make_shared<Device>(std::move(identity), handler);
}

void OZONVIF_MODIFY_USER(Device& device, Account account) {
  device.WithModel([&](Model& model) { model.account = std::move(account); });
}

void OZONVIF_SET_ADAPTER(Device& device, std::string adapter) {
  device.WithModel([&](Model& model) { model.adapter = std::move(adapter); });
}

void OZONVIF_ADD_VIDEO_SOURCE(Device& device, uint32_t number, VideoSource source) {
  device.WithModel([&](Model& model) { model.videoSources[number] = source; });
}

void OZONVIF_ADD_AUDIO_SOURCE(Device& device, uint32_t number, AudioSource source) {
  device.WithModel([&](Model& model) { model.audioSources[number] = source; });
}

void OZONVIF_ADD_VIDEO_ENCODER(Device& device, uint32_t number, VideoSettings settings, VideoOptions options) {
  device.WithModel([&](Model& model) { model.videoEncoders[number] = {settings, std::move(options)}; });
}

void OZONVIF_ADD_AUDIO_ENCODER(Device& device, uint32_t number, AudioSettings settings, AudioOptions options) {
  device.WithModel([&](Model& model) { model.audioEncoders[number] = {settings, std::move(options)}; });
}

void OZONVIF_ADD_AUDIO_DECODER(Device& device, uint32_t number, AudioOptions options) {
  device.WithModel([&](Model& model) { model.audioDecoders[number] = std::move(options); });
}

void OZONVIF_ADD_PTZ_NODE(Device& device, uint32_t number, PtzLimits limits) {
  // Adding a number again replaces its limits but keeps its presets and tours, which are in
  // ptzStates.
  device.WithModel([&](Model& model) { model.ptzNodes[number] = limits; });
}

void OZONVIF_ADD_PROFILES(Device& device, uint32_t number, ServedProfile profile) {
  // A ptzNode named in the profile must be in ptzNodes by the time a PTZ request comes, because
  // PtzCall looks it up with at().
  device.WithModel([&](Model& model) { model.profiles[number] = std::move(profile); });
}

bool OZONVIF_LOAD_PTZ_PRESET(Device& device, uint32_t node, uint32_t number, std::string name) {
  return device.WithModel(
      [&](Model& model) { return Load(model.ptzStates[node].presets, MostPresets, number, std::move(name)); });
}

bool OZONVIF_LOAD_PTZ_TOUR(Device& device, uint32_t node, uint32_t number, Tour tour) {
  return device.WithModel(
      [&](Model& model) { return Load(model.ptzStates[node].tours, MostTours, number, std::move(tour)); });
}

std::shared_ptr<Service> OZONVIF_START_SERVER(Device& device, uint16_t port) {
  const Model model = device.WithModel([](const Model& model) { return model; });
  const std::optional<std::string> address = net::AdapterAddress(model.adapter);
  if (!address) {
    CompanionLog("[ONVIF] there is no adapter %s", model.adapter.c_str());
    return nullptr;
  }
  auto service = std::make_shared<Service>(device);
  if (!service->Open({StableUuid(model, port), model.Scopes(), {*address, port}})) return nullptr;
  if (!model.account) CompanionLog("[ONVIF] the server on port %u admits the default account", port);
  return service;
}

} // namespace orva::onvif
