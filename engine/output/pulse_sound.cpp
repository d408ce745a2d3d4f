// The sound devices of PulseAudio, for the desktops that have it in place of PipeWire.
#include "engine/codecs/audio_format.h"
#include "engine/output/sound_server.h"
#include "platform/loaded_library.h"

#include <algorithm>
#include <cerrno>
#include <optional>
#include <span>
#include <utility>

#include <pulse/pulseaudio.h>

namespace orva::sound {
namespace {

struct Pulse : platform::LoadedFunctions {
  Pulse() : LoadedFunctions("libpulse.so.0") {}

#define ORVA_PULSE_ENTRY(name) decltype(::pa_##name)* const name = Find<decltype(::pa_##name)>("pa_" #name)
  ORVA_PULSE_ENTRY(mainloop_new);
  ORVA_PULSE_ENTRY(mainloop_free);
  ORVA_PULSE_ENTRY(mainloop_get_api);
  ORVA_PULSE_ENTRY(mainloop_prepare);
  ORVA_PULSE_ENTRY(mainloop_poll);
  ORVA_PULSE_ENTRY(mainloop_dispatch);
  ORVA_PULSE_ENTRY(context_new);
  ORVA_PULSE_ENTRY(context_unref);
  ORVA_PULSE_ENTRY(context_connect);
  ORVA_PULSE_ENTRY(context_disconnect);
  ORVA_PULSE_ENTRY(context_get_state);
  ORVA_PULSE_ENTRY(context_errno);
  ORVA_PULSE_ENTRY(context_get_sink_info_list);
  ORVA_PULSE_ENTRY(context_get_source_info_list);
  ORVA_PULSE_ENTRY(context_get_source_info_by_name);
  ORVA_PULSE_ENTRY(context_get_server_info);
  ORVA_PULSE_ENTRY(context_set_subscribe_callback);
  ORVA_PULSE_ENTRY(context_subscribe);
  ORVA_PULSE_ENTRY(context_move_source_output_by_name);
  ORVA_PULSE_ENTRY(channel_map_init_extend);
  ORVA_PULSE_ENTRY(operation_get_state);
  ORVA_PULSE_ENTRY(operation_cancel);
  ORVA_PULSE_ENTRY(operation_unref);
  ORVA_PULSE_ENTRY(proplist_gets);
  ORVA_PULSE_ENTRY(stream_new);
  ORVA_PULSE_ENTRY(stream_unref);
  ORVA_PULSE_ENTRY(stream_disconnect);
  ORVA_PULSE_ENTRY(stream_connect_record);
  ORVA_PULSE_ENTRY(stream_connect_playback);
  ORVA_PULSE_ENTRY(stream_get_state);
  ORVA_PULSE_ENTRY(stream_get_index);
  ORVA_PULSE_ENTRY(stream_get_latency);
  ORVA_PULSE_ENTRY(stream_set_read_callback);
  ORVA_PULSE_ENTRY(stream_set_write_callback);
  ORVA_PULSE_ENTRY(stream_peek);
  ORVA_PULSE_ENTRY(stream_drop);
  ORVA_PULSE_ENTRY(stream_begin_write);
  ORVA_PULSE_ENTRY(stream_write);
  ORVA_PULSE_ENTRY(strerror);
#undef ORVA_PULSE_ENTRY
};

class Connection { // one thread's
 public:
  explicit Connection(const Pulse& pulse) : pa(pulse) {}
  Connection(const Connection&) = delete;
  ~Connection() {
    if (context) {
      pa.context_disconnect(context);
      pa.context_unref(context);
    }
    if (loop) pa.mainloop_free(loop);
  }

  bool Connect() {
    loop = pa.mainloop_new();
    context = loop ? pa.context_new(pa.mainloop_get_api(loop), program_invocation_short_name) : nullptr;
    if (!context || pa.context_connect(context, nullptr, PA_CONTEXT_NOAUTOSPAWN, nullptr) < 0) return false;
    return ProcessWhile([this] { return IsGood() && pa.context_get_state(context) != PA_CONTEXT_READY; }) && IsGood();
  }
  bool IsGood() const { return PA_CONTEXT_IS_GOOD(pa.context_get_state(context)); }
  std::string Failure() const { return pa.strerror(pa.context_errno(context)); }

  void Process() {
    if (pa.mainloop_prepare(loop, ServerStream::WaitMilliseconds * 1000) >= 0 && pa.mainloop_poll(loop) >= 0)
      pa.mainloop_dispatch(loop);
  }
  template <class Condition>
  bool ProcessWhile(Condition isWaiting) { // false: there was no answer in time
    Stall stall(platform::Patience);
    while (isWaiting() && !stall.IsLost(false)) Process();
    return !isWaiting();
  }
  void Finish(pa_operation* operation) {
    if (!operation) return;
    ProcessWhile([&] { return IsGood() && pa.operation_get_state(operation) == PA_OPERATION_RUNNING; });
    pa.operation_cancel(operation); // one without an answer must not call back later
    pa.operation_unref(operation);
  }

  const Pulse& pa;
  pa_context* context = nullptr;

 private:
  pa_mainloop* loop = nullptr;
};

template <class Info>
void Add(pa_context*, const Info* info, int, void* devices) {
  if (!info) return;
  const char* const card = platform::LoadOnce<Pulse>()->proplist_gets(info->proplist, "alsa.card");
  static_cast<std::vector<Device>*>(devices)->push_back({info->name, info->description, card ? card : ""});
}

std::vector<Device> List(Direction direction) {
  const Pulse* const pulse = platform::LoadOnce<Pulse>();
  if (!pulse) return {};
  std::vector<Device> devices; // outlives the connection, which may still call back
  Connection server(*pulse);
  if (!server.Connect()) return {};
  server.Finish(direction == Direction::Capture
                    ? pulse->context_get_source_info_list(server.context, Add<pa_source_info>, &devices)
                    : pulse->context_get_sink_info_list(server.context, Add<pa_sink_info>, &devices));
  return devices;
}

struct SharedStream { // what the callbacks need
  const Pulse& pa;
  ServerStream& audio;
};

void OnCaptured(pa_stream* stream, size_t, void* shared) {
  const auto& [pa, audio] = *static_cast<SharedStream*>(shared);
  const void* pcm = nullptr;
  size_t bytes = 0;
  while (pa.stream_peek(stream, &pcm, &bytes) >= 0 && bytes) {
    audio.Put(pcm, bytes); // null: a hole
    pa.stream_drop(stream);
  }
}

void OnWanted(pa_stream* stream, size_t wanted, void* shared) {
  const auto& [pa, audio] = *static_cast<SharedStream*>(shared);
  pa_usec_t delay = 0;
  int isNegative = 0;
  if (pa.stream_get_latency(stream, &delay, &isNegative) >= 0) audio.NoteDelay(isNegative ? 0 : double(delay) / 1e6);
  while (wanted >= audio.format.FrameBytes()) {
    void* pcm = nullptr;
    size_t bytes = wanted;
    if (pa.stream_begin_write(stream, &pcm, &bytes) < 0 || !pcm) return;
    bytes = std::min(bytes, wanted) / audio.format.FrameBytes() * audio.format.FrameBytes();
    audio.Take(pcm, bytes);
    if (!bytes || pa.stream_write(stream, pcm, bytes, nullptr, 0, PA_SEEK_RELATIVE) < 0) return;
    wanted -= bytes;
  }
}

// `own` are those of a device to record from.
pa_channel_map SpeakersOf(const Pulse& pa, const PcmFormat& format, const pa_channel_map& own) {
  constexpr unsigned All = 11;
  pa_channel_map map = {uint8_t(format.channels), {PA_CHANNEL_POSITION_MONO}}, all;
  pa.channel_map_init_extend(&all, All, PA_CHANNEL_MAP_WAVEEX);
  for (uint32_t channel = 0; channel < format.channels && format.channels > 1; ++channel)
    map.map[channel] = all.map[SampleFormat::Of(format).SpeakerOf(channel)];
  if (AreMicrophones(std::span(map.map, map.channels), std::span(own.map, own.channels)))
    std::copy_n(own.map, map.channels, map.map);
  return map;
}

pa_channel_map SpeakersOfSource(Connection& server, const std::string& source) {
  pa_channel_map speakers = {};
  const auto note = [](pa_context*, const pa_source_info* info, int, void* to) {
    if (info) *static_cast<pa_channel_map*>(to) = info->channel_map;
  };
  server.Finish(server.pa.context_get_source_info_by_name(server.context, source.c_str(), note, &speakers));
  return speakers;
}

// PulseAudio would leave a stream at the output that was the default when it began.
class DefaultOutput {
 public:
  explicit DefaultOutput(Connection& server) : server(server) {
    server.pa.context_set_subscribe_callback(
        server.context,
        [](pa_context*, pa_subscription_event_type_t, uint32_t, void* self) {
          static_cast<DefaultOutput*>(self)->mayHaveChanged = true;
        },
        this);
    server.Finish(server.pa.context_subscribe(server.context, PA_SUBSCRIPTION_MASK_SERVER, nullptr, nullptr));
  }
  DefaultOutput(const DefaultOutput&) = delete;
  ~DefaultOutput() { server.pa.context_set_subscribe_callback(server.context, nullptr, nullptr); }

  std::string Monitor() {
    const auto note = [](pa_context*, const pa_server_info* info, void* to) {
      if (info && info->default_sink_name) *static_cast<std::string*>(to) = info->default_sink_name;
    };
    std::string name;
    server.Finish(server.pa.context_get_server_info(server.context, note, &name));
    return name + std::string(MonitorEnding);
  }
  void MoveAlong(pa_stream* stream) {
    if (!std::exchange(mayHaveChanged, false)) return;
    server.Finish(server.pa.context_move_source_output_by_name(server.context, server.pa.stream_get_index(stream),
                                                               Monitor().c_str(), nullptr, nullptr));
  }

 private:
  Connection& server;
  bool mayHaveChanged = false;
};

std::string Carry(ServerStream& audio) {
  constexpr pa_sample_format_t Layouts[] = {PA_SAMPLE_U8, PA_SAMPLE_S16LE, PA_SAMPLE_S24LE, PA_SAMPLE_S32LE};
  constexpr uint32_t BlocksPerSecond = 50, Automatic = uint32_t(-1);
  const Pulse* const pulse = platform::LoadOnce<Pulse>();
  if (!pulse) return "libpulse is not installed";
  const Pulse& pa = *pulse;
  SharedStream shared = {pa, audio};
  Connection server(pa);
  if (!server.Connect()) return "PulseAudio doesn't answer";
  const pa_sample_spec format = {Layouts[audio.format.SampleBytes() - 1], audio.format.sampleRate,
                                 uint8_t(audio.format.channels)};
  std::optional<DefaultOutput> followed;
  if (audio.device == DefaultMonitor) followed.emplace(server);
  const std::string device = followed ? followed->Monitor() : audio.device;
  const bool captures = audio.direction == Direction::Capture;
  const pa_channel_map speakers =
      SpeakersOf(pa, audio.format, captures ? SpeakersOfSource(server, device) : pa_channel_map());
  pa_stream* const stream = pa.stream_new(server.context, "Orva", &format, &speakers);
  if (!stream) return server.Failure();
  const uint32_t blockBytes = audio.format.sampleRate / BlocksPerSecond * audio.format.FrameBytes();
  // A stream whose device goes would be moved to another one.
  const auto flags = pa_stream_flags_t(PA_STREAM_ADJUST_LATENCY | (followed ? PA_STREAM_NOFLAGS : PA_STREAM_DONT_MOVE) |
                                       PA_STREAM_INTERPOLATE_TIMING | PA_STREAM_AUTO_TIMING_UPDATE);
  int result;
  if (captures) {
    const pa_buffer_attr buffer = {Automatic, Automatic, Automatic, Automatic, blockBytes};
    pa.stream_set_read_callback(stream, OnCaptured, &shared);
    result = pa.stream_connect_record(stream, device.c_str(), &buffer, flags);
  } else {
    const pa_buffer_attr buffer = {Automatic, 2 * blockBytes, 0, Automatic, Automatic};
    pa.stream_set_write_callback(stream, OnWanted, &shared);
    result = pa.stream_connect_playback(stream, device.c_str(), &buffer, flags, nullptr, nullptr);
  }
  const auto state = [&] { return pa.stream_get_state(stream); };
  while (result >= 0 && audio.IsWanted() && server.IsGood() && PA_STREAM_IS_GOOD(state())) {
    server.Process();
    if (state() != PA_STREAM_READY) continue;
    audio.NoteAccepted();
    if (followed) followed->MoveAlong(stream);
  }
  const std::string failure = server.Failure();
  pa.stream_disconnect(stream);
  pa.stream_unref(stream);
  return failure;
}

} // namespace

const SoundServer pulseAudio = {"pulse", List, Carry};

} // namespace orva::sound
