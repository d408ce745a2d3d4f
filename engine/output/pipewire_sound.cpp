// The sound devices of PipeWire. Each is a node of its graph, and its name there stays when it is plugged in again.
#include "engine/codecs/audio_format.h"
#include "engine/output/pipewire_library.h"
#include "engine/output/sound_server.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <list>
#include <utility>

#include <spa/param/audio/format-utils.h>
#include <spa/param/audio/type-info.h>
#include <spa/utils/keys.h>

namespace orva::sound {
namespace {

using Speakers = std::vector<uint32_t>;

struct Node {
  uint32_t id;
  std::string serial, name, description;
  bool isSink, isSource;
  pw_proxy* proxy = nullptr; // tells the rest, a moment later
  spa_hook listener = {};
  std::string card = {};
  Speakers speakers = {}; // what each channel is for
};

std::string Read(const spa_dict& properties, std::initializer_list<const char*> keys) {
  for (const char* const key : keys)
    if (const char* const value = spa_dict_lookup(&properties, key)) return value;
  return {};
}

// Reads a list such as "[ FL FR ]" or "AUX0,AUX1".
Speakers ReadSpeakers(const std::string& list) {
  constexpr char Letters[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789";
  Speakers speakers;
  for (size_t start = 0, end = 0; (start = list.find_first_of(Letters, end)) != std::string::npos;) {
    end = std::min(list.find_first_not_of(Letters, start), list.size());
    const std::string ending = ":" + list.substr(start, end - start);
    for (const spa_type_info* known = spa_type_audio_channel; known->name; ++known)
      if (std::string_view(known->name).ends_with(ending)) speakers.push_back(known->type);
  }
  return speakers;
}

// A connection of one thread's, which knows the nodes and follows them.
class Graph {
 public:
  explicit Graph(const PipeWire& pipeWire) : pw(pipeWire), server(pipeWire) {}
  Graph(const Graph&) = delete;
  ~Graph() {
    while (!nodes.empty()) Remove(nodes.front().id);
  }

  // Returns once all nodes are known. False: there is no server, or it doesn't answer.
  bool Connect() {
    server.core = server.context ? pw.context_connect(server.context, nullptr, 0) : nullptr;
    server.registry = server.core ? pw_core_get_registry(server.core, PW_VERSION_REGISTRY, 0) : nullptr;
    if (!server.registry) return false;
    coreEvents.version = PW_VERSION_CORE_EVENTS;
    coreEvents.done = [](void* self, uint32_t, int) { static_cast<Graph*>(self)->NoteAnswer(); };
    coreEvents.error = [](void* self, uint32_t id, int, int, const char* text) {
      if (id == PW_ID_CORE) static_cast<Graph*>(self)->failure = text ? text : "PipeWire has gone";
    };
    pw_core_add_listener(server.core, &coreListener, &coreEvents, this);
    registryEvents.version = PW_VERSION_REGISTRY_EVENTS;
    registryEvents.global = OnGlobal;
    registryEvents.global_remove = [](void* self, uint32_t id) { static_cast<Graph*>(self)->Remove(id); };
    pw_registry_add_listener(server.registry, &registryListener, &registryEvents, this);
    pw_core_sync(server.core, PW_ID_CORE, 0);
    Stall stall(platform::Patience);
    while (!isComplete && failure.empty() && !stall.IsLost(false)) Process();
    return isComplete && failure.empty();
  }
  void Process() { pw_loop_iterate(server.loop, ServerStream::WaitMilliseconds); }

  const Node* Find(const std::string& name) const {
    const auto found = std::ranges::find(nodes, name, &Node::name);
    return found == nodes.end() ? nullptr : &*found;
  }

  pw_stream* NewStream(pw_properties* properties) { return pw.stream_new(server.core, "Orva", properties); }

  const PipeWire& pw;
  std::list<Node> nodes;
  std::string failure;

 private:
  // The first answer follows the list of all nodes, and the second what each has told of itself.
  void NoteAnswer() {
    isComplete = std::exchange(isListed, true);
    if (!isComplete) pw_core_sync(server.core, PW_ID_CORE, 0);
  }

  static void OnGlobal(void* self, uint32_t id, uint32_t, const char* type, uint32_t, const spa_dict* properties) {
    if (!properties || std::strcmp(type, PW_TYPE_INTERFACE_Node)) return;
    const std::string kind = Read(*properties, {PW_KEY_MEDIA_CLASS});
    const bool isDuplex = kind == "Audio/Duplex", isSink = isDuplex || kind == "Audio/Sink",
               isSource = isDuplex || kind == "Audio/Source" || kind == "Audio/Source/Virtual";
    if (isSink || isSource)
      static_cast<Graph*>(self)->Add(
          {id, Read(*properties, {PW_KEY_OBJECT_SERIAL}), Read(*properties, {PW_KEY_NODE_NAME}),
           Read(*properties, {PW_KEY_NODE_DESCRIPTION, PW_KEY_NODE_NICK, PW_KEY_NODE_NAME}), isSink, isSource});
  }

  void Add(Node found) {
    Node& node = nodes.emplace_back(std::move(found));
    node.proxy =
        static_cast<pw_proxy*>(pw_registry_bind(server.registry, node.id, PW_TYPE_INTERFACE_Node, PW_VERSION_NODE, 0));
    if (node.proxy) pw_node_add_listener(reinterpret_cast<pw_node*>(node.proxy), &node.listener, &nodeEvents, &node);
  }
  void Remove(uint32_t id) {
    const auto gone = std::ranges::find(nodes, id, &Node::id);
    if (gone == nodes.end()) return;
    if (gone->proxy) pw.proxy_destroy(gone->proxy);
    nodes.erase(gone);
  }
  static void OnInfo(void* self, const pw_node_info* info) {
    if (!info->props) return;
    Node& node = *static_cast<Node*>(self);
    node.card = Read(*info->props, {SPA_KEY_API_ALSA_PCM_CARD, "alsa.card"});
    node.speakers = ReadSpeakers(Read(*info->props, {SPA_KEY_AUDIO_POSITION}));
  }

  static constexpr pw_node_events nodeEvents = {.version = PW_VERSION_NODE_EVENTS, .info = OnInfo, .param = nullptr};
  pw_core_events coreEvents = {};
  pw_registry_events registryEvents = {};
  spa_hook coreListener = {}, registryListener = {};
  bool isListed = false, isComplete = false;
  PipeWireConnection server;
};

std::vector<Device> List(Direction direction) {
  const PipeWire* const pipeWire = platform::LoadOnce<PipeWire>();
  if (!pipeWire) return {};
  Graph graph(*pipeWire);
  if (!graph.Connect()) return {};
  std::vector<Device> devices;
  for (const Node& node : graph.nodes)
    if (direction == Direction::Capture ? node.isSource : node.isSink)
      devices.push_back({node.name, node.description, node.card});
  for (const Node& node : graph.nodes)
    if (direction == Direction::Capture && node.isSink)
      devices.push_back({node.name + std::string(MonitorEnding), "Monitor of " + node.description, {}});
  return devices;
}

// The server mixes what a device has to the speakers that are wanted. `own` are those of a device to record from.
spa_audio_info_raw Describe(const PcmFormat& format, const Speakers& own) {
  constexpr std::array Known = {SPA_AUDIO_CHANNEL_FL,  SPA_AUDIO_CHANNEL_FR,  SPA_AUDIO_CHANNEL_FC,
                                SPA_AUDIO_CHANNEL_LFE, SPA_AUDIO_CHANNEL_RL,  SPA_AUDIO_CHANNEL_RR,
                                SPA_AUDIO_CHANNEL_FLC, SPA_AUDIO_CHANNEL_FRC, SPA_AUDIO_CHANNEL_RC,
                                SPA_AUDIO_CHANNEL_SL,  SPA_AUDIO_CHANNEL_SR};
  constexpr std::array Layouts = {SPA_AUDIO_FORMAT_U8, SPA_AUDIO_FORMAT_S16_LE, SPA_AUDIO_FORMAT_S24_LE,
                                  SPA_AUDIO_FORMAT_S32_LE};
  spa_audio_info_raw info = {};
  info.format = Layouts[format.SampleBytes() - 1];
  info.rate = format.sampleRate;
  info.channels = format.channels;
  for (uint32_t channel = 0; channel < format.channels; ++channel)
    info.position[channel] = Known[SampleFormat::Of(format).SpeakerOf(channel)];
  if (format.channels == 1) info.position[0] = SPA_AUDIO_CHANNEL_MONO;
  if (AreMicrophones(std::span(info.position, format.channels), own))
    std::copy_n(own.begin(), format.channels, info.position);
  return info;
}

class NodeStream {
 public:
  NodeStream(Graph& graph, ServerStream& audio) : graph(graph), audio(audio) {}
  NodeStream(const NodeStream&) = delete;
  ~NodeStream() {
    if (stream) graph.pw.stream_destroy(stream);
  }

  bool ConnectTo(const Node& node, bool isMonitor) {
    return Connect(graph.pw.properties_new(PW_KEY_MEDIA_TYPE, "Audio", PW_KEY_MEDIA_CATEGORY,
                                           audio.direction == Direction::Capture ? "Capture" : "Playback",
                                           PW_KEY_STREAM_CAPTURE_SINK, isMonitor ? "true" : "false",
                                           PW_KEY_TARGET_OBJECT, node.serial.c_str(), nullptr),
                   PW_STREAM_FLAG_DONT_RECONNECT, audio.direction == Direction::Capture ? node.speakers : Speakers());
  }
  // The desktop gives a stream without a target the default output, and moves it to the next one.
  bool FollowDefaultOutput() {
    return Connect(graph.pw.properties_new(PW_KEY_MEDIA_TYPE, "Audio", PW_KEY_MEDIA_CATEGORY, "Capture",
                                           PW_KEY_STREAM_CAPTURE_SINK, "true", nullptr));
  }
  bool BecomeMicrophone(const std::string& name) {
    return Connect(graph.pw.properties_new(PW_KEY_MEDIA_CLASS, "Audio/Source", PW_KEY_NODE_NAME, name.c_str(),
                                           PW_KEY_NODE_DESCRIPTION, name.c_str(), PW_KEY_NODE_VIRTUAL, "true",
                                           nullptr));
  }
  bool IsPaused() const { return graph.pw.stream_get_state(stream, nullptr) == PW_STREAM_STATE_PAUSED; }

 private:
  // A stream whose device goes would be moved to another one, unless a flag forbids it.
  bool Connect(pw_properties* properties, pw_stream_flags more = PW_STREAM_FLAG_NONE, const Speakers& own = {}) {
    const bool captures = audio.direction == Direction::Capture;
    stream = graph.NewStream(properties);
    if (!stream) return false;
    events.version = PW_VERSION_STREAM_EVENTS;
    events.state_changed = OnState;
    events.process = captures ? OnCaptured : OnWanted;
    graph.pw.stream_add_listener(stream, &listener, &events, this);
    uint8_t memory[1024];
    spa_pod_builder builder = SPA_POD_BUILDER_INIT(memory, sizeof memory);
    spa_audio_info_raw info = Describe(audio.format, own);
    const spa_pod* formats[] = {spa_format_audio_raw_build(&builder, SPA_PARAM_EnumFormat, &info)};
    const auto flags = pw_stream_flags(PW_STREAM_FLAG_AUTOCONNECT | PW_STREAM_FLAG_MAP_BUFFERS | more);
    return graph.pw.stream_connect(stream, captures ? PW_DIRECTION_INPUT : PW_DIRECTION_OUTPUT, PW_ID_ANY, flags,
                                   formats, std::size(formats)) >= 0;
  }

  static void OnState(void* self, pw_stream_state, pw_stream_state now, const char* error) {
    const NodeStream& stream = *static_cast<NodeStream*>(self);
    if (now >= PW_STREAM_STATE_PAUSED) stream.audio.NoteAccepted(); // a headset may need seconds to begin
    if (now == PW_STREAM_STATE_ERROR || now == PW_STREAM_STATE_UNCONNECTED)
      stream.graph.failure = error ? error : "the device has gone";
  }

  static void OnCaptured(void* self) {
    const NodeStream& stream = *static_cast<NodeStream*>(self);
    while (pw_buffer* const buffer = stream.graph.pw.stream_dequeue_buffer(stream.stream)) {
      const spa_data& data = buffer->buffer->datas[0];
      const uint32_t start = std::min(data.chunk->offset, data.maxsize);
      if (data.data)
        stream.audio.Put(static_cast<uint8_t*>(data.data) + start, std::min(data.chunk->size, data.maxsize - start));
      stream.graph.pw.stream_queue_buffer(stream.stream, buffer);
    }
  }

  static void OnWanted(void* self) {
    const NodeStream& stream = *static_cast<NodeStream*>(self);
    pw_time now = {};
    if (stream.graph.pw.stream_get_time_n(stream.stream, &now, sizeof now) >= 0 && now.rate.denom)
      stream.audio.NoteDelay(double(now.delay) * now.rate.num / now.rate.denom);
    pw_buffer* const buffer = stream.graph.pw.stream_dequeue_buffer(stream.stream);
    if (!buffer) return;
    const spa_data& data = buffer->buffer->datas[0];
    const uint32_t frameBytes = stream.audio.format.FrameBytes();
    const uint64_t room = data.data ? data.maxsize / frameBytes : 0;
    const uint32_t frames = uint32_t(buffer->requested ? std::min(buffer->requested, room) : room);
    if (frames) stream.audio.Take(data.data, size_t(frames) * frameBytes);
    *data.chunk = {.offset = 0, .size = frames * frameBytes, .stride = int32_t(frameBytes), .flags = 0};
    stream.graph.pw.stream_queue_buffer(stream.stream, buffer);
  }

  Graph& graph;
  ServerStream& audio;
  pw_stream* stream = nullptr;
  pw_stream_events events = {};
  spa_hook listener = {};
};

std::string Carry(ServerStream& audio) {
  const PipeWire* const pipeWire = platform::LoadOnce<PipeWire>();
  if (!pipeWire) return "libpipewire-0.3 is not installed";
  Graph graph(*pipeWire);
  if (!graph.Connect()) return "PipeWire doesn't answer";
  NodeStream stream(graph, audio);
  if (audio.device == DefaultMonitor) {
    if (!stream.FollowDefaultOutput()) return std::strerror(errno);
    while (audio.IsWanted() && graph.failure.empty()) graph.Process();
    return graph.failure;
  }
  const bool isMonitor = IsMonitor(audio.device);
  const std::string name = audio.device.substr(0, audio.device.size() - (isMonitor ? MonitorEnding.size() : 0));
  const Node* const node = graph.Find(name);
  if (!node) return "the device is not there";
  if (!stream.ConnectTo(*node, isMonitor)) return std::strerror(errno);
  while (audio.IsWanted() && graph.failure.empty() && graph.Find(name)) graph.Process();
  return graph.failure.empty() ? "the device has gone" : graph.failure;
}

std::string CarryToMicrophone(ServerStream& audio) {
  const PipeWire* const pipeWire = platform::LoadOnce<PipeWire>();
  if (!pipeWire) return "libpipewire-0.3 is not installed";
  Graph graph(*pipeWire);
  if (!graph.Connect()) return "PipeWire doesn't answer";
  NodeStream stream(graph, audio);
  if (!stream.BecomeMicrophone(audio.device)) return std::strerror(errno);
  while (audio.IsWanted() && graph.failure.empty()) {
    graph.Process();
    if (!stream.IsPaused()) continue;
    audio.NoteAccepted();
    audio.Discard(); // nobody records
    audio.NoteDelay(0);
  }
  return graph.failure;
}

} // namespace

const SoundServer pipeWire = {"pipewire", List, Carry};
const SoundServer microphones = {"microphone", [](Direction) { return std::vector<Device>(); }, CarryToMicrophone};

} // namespace orva::sound
