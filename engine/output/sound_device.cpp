#include "engine/output/sound_device.h"

#include "companions/log.h"
#include "engine/output/alsa.h"
#include "engine/output/sound_server.h"

#include <algorithm>
#include <cstring>
#include <mutex>

namespace orva::sound {
namespace {

// A desktop may have PipeWire for its screen alone, and then it has no sound devices there.
constexpr const SoundServer* servers[] = {&pipeWire, &pulseAudio, &microphones};

// Two headsets of one model have the same name, and are told apart by their ids.
std::string NameWithId(const Device& device) { return device.name + " (" + device.id + ")"; }

void MakeNamesUnique(std::vector<Device>& devices) {
  std::vector<std::string> names;
  for (const Device& device : devices) names.push_back(device.name);
  for (Device& device : devices)
    if (std::ranges::count(names, device.name) > 1) device.name = NameWithId(device);
}

std::vector<Device> DevicesOf(const SoundServer& server, Direction direction) {
  std::vector<Device> devices = server.list(direction);
  const auto monitor = std::ranges::find_if(devices, IsMonitor, &Device::id);
  if (monitor != devices.end())
    devices.insert(monitor, {std::string(DefaultMonitor), "Monitor of the default output", {}});
  return devices;
}

struct ServerDevice {
  const SoundServer* server = nullptr; // null: ALSA has it
  std::string id;                      // as the server knows it
};

ServerDevice Resolve(const std::string& id) {
  for (const SoundServer* const server : servers)
    if (id.starts_with(std::string(server->name) + "/")) return {server, id.substr(std::strlen(server->name) + 1)};
  return {};
}

std::shared_ptr<ServerStream> StartStream(const ServerDevice& device, Direction direction, const PcmFormat& format,
                                          std::string& failure) {
  auto stream = std::make_shared<ServerStream>(*device.server, direction, device.id, format);
  failure = stream->Start();
  if (failure.empty()) return stream;
  stream->End();
  return nullptr;
}

constexpr std::chrono::milliseconds LongestServerPause{3000}; // PulseAudio wakes an idle speaker after up to two

class ServerInput : public Input {
 public:
  explicit ServerInput(std::shared_ptr<ServerStream> stream) : stream(std::move(stream)) {}
  ~ServerInput() override { stream->End(); }
  bool IsOpen() const override { return !hasFailed; }
  PcmFormat Format() const override { return stream->format; }

  std::span<const int32_t> Read() override {
    stream->Read(pcm);
    samples.resize(pcm.size() / sizeof(int32_t));
    std::copy_n(pcm.data(), samples.size() * sizeof(int32_t), reinterpret_cast<uint8_t*>(samples.data()));
    std::optional<std::string> failure = stream->Failure();
    if (stall.IsLost(!samples.empty()) && !failure) failure = "IT DELIVERS NOTHING";
    if (failure) CompanionLog("Capture( %s ) HAS GONE: %s", stream->device.c_str(), failure->c_str());
    hasFailed = failure.has_value();
    return samples;
  }

 private:
  const std::shared_ptr<ServerStream> stream;
  bool hasFailed = false;
  Stall stall = LongestServerPause;
  std::vector<uint8_t> pcm;
  std::vector<int32_t> samples;
};

class ServerOutput : public Output {
 public:
  explicit ServerOutput(std::shared_ptr<ServerStream> stream) : stream(std::move(stream)) {}
  ~ServerOutput() override { stream->End(); }
  bool IsOpen() const override { return !hasFailed; }

  size_t Write(const uint8_t* pcm, size_t bytes) override {
    const size_t taken = stream->Write(pcm, bytes);
    hasFailed = stall.IsLost(taken > 0) || stream->Failure();
    return taken;
  }
  std::optional<size_t> HeldSamples() override {
    const std::optional<size_t> bytes = stream->HeldBytes();
    return bytes ? std::optional(*bytes / stream->format.FrameBytes()) : std::nullopt;
  }
  std::optional<double> Delay() override { return stream->Delay(); }
  void PlayWhatIsThere() override { stream->Flow(); }
  void Discard() override { stream->Discard(); }

 private:
  const std::shared_ptr<ServerStream> stream;
  bool hasFailed = false;
  Stall stall = LongestServerPause;
};

} // namespace

std::vector<Device> ListDevices(Direction direction) {
  for (const SoundServer* const server : servers) {
    std::vector<Device> devices = DevicesOf(*server, direction);
    if (devices.empty()) continue;
    for (Device& device : devices) device.id = std::string(server->name) + "/" + device.id;
    MakeNamesUnique(devices);
    return devices;
  }
  return alsa::ListDevices(direction);
}

std::optional<std::string> FindInput(std::string_view name) {
  // A camera's microphone goes by the camera's name, which has the model once more behind a colon.
  const std::string_view model = name.substr(0, name.find(": "));
  std::optional<std::string> partMatch;
  std::vector<Device> devices = ListDevices(Direction::Capture);
  // ALSA's own names open what no server has, or what a host has known by them for long.
  std::ranges::move(alsa::ListDevices(Direction::Capture), std::back_inserter(devices));
  for (const Device& device : devices) {
    if (device.name == name || device.id == name || NameWithId(device) == name) return device.id;
    if (!partMatch && !IsMonitor(device.id) && device.name.find(model) != std::string::npos) partMatch = device.id;
  }
  return partMatch;
}

bool IsShared(const std::string& id) { return Resolve(id).server; }

bool IsPresent(const std::string& id) {
  const ServerDevice device = Resolve(id);
  return device.server ? std::ranges::count(DevicesOf(*device.server, Direction::Capture), device.id, &Device::id) > 0
                       : alsa::IsPresent(id);
}

// ---- Outputs by their numbers

namespace {

struct ListedOutputs {
  std::mutex lock; // guards the devices
  std::vector<Device> devices;
};
ListedOutputs& LastListed() {
  static ListedOutputs& listed = *new ListedOutputs;
  return listed;
}

} // namespace

std::vector<Device> ListOutputs(bool anew) {
  if (!anew) {
    const std::lock_guard guard(LastListed().lock);
    if (!LastListed().devices.empty()) return LastListed().devices;
  }
  std::vector<Device> devices = ListDevices(Direction::Playback);
  const std::lock_guard guard(LastListed().lock);
  return LastListed().devices = std::move(devices);
}

std::string OutputId(uint32_t number) {
  for (const bool anew : {false, true})
    if (const std::vector<Device> devices = ListOutputs(anew); number && number <= devices.size())
      return devices[number - 1].id;
  return {};
}

// ---- Opening

std::unique_ptr<Input> OpenInput(const std::string& id, const PcmFormat& wanted, std::string& failure) {
  const ServerDevice device = Resolve(id);
  if (!device.server) {
    auto card = std::make_unique<alsa::Capture>();
    failure = card->Open(id, wanted);
    return failure.empty() ? std::move(card) : nullptr;
  }
  const PcmFormat wide = {wanted.channels, 32, wanted.sampleRate};
  const auto stream = StartStream(device, Direction::Capture, wide, failure);
  return stream ? std::make_unique<ServerInput>(stream) : nullptr;
}

std::unique_ptr<Output> OpenOutput(const std::string& id, const PcmFormat& format, std::string& failure) {
  const ServerDevice device = Resolve(id);
  if (!device.server) {
    auto card = std::make_unique<alsa::Playback>();
    failure = card->Open(id, format);
    return failure.empty() ? std::move(card) : nullptr;
  }
  const auto stream = StartStream(device, Direction::Playback, format, failure);
  return stream ? std::make_unique<ServerOutput>(stream) : nullptr;
}

} // namespace orva::sound
