/*
 * Receives the pictures of one PipeWire node and hands the newest to a callback. Connect sets up
 * the connection, the registry and the stream; after that, everything happens inside Process,
 * which runs the loop and thereby the callbacks on the caller's thread, so the state needs no
 * lock. An agreed format is answered with the wanted buffers and metadata, and later buffers are
 * read according to that format. Errors, state changes and the removal of the source all lead to
 * End, whose result Process returns.
 */
#include "engine/capture/wayland/video_stream.h"

#include "companions/log.h"
#include "engine/output/pipewire_library.h"

#include <cerrno>
#include <cstring>
#include <optional>

#include <spa/param/video/format-utils.h>
#include <unistd.h>

namespace orva::wayland {
namespace {

// ---- Formats

struct Layout {
  spa_video_format spaFormat;
  AVPixelFormat pixelFormat;
};
// The fourth byte means nothing, as a screen is opaque.
constexpr Layout layouts[] = {{SPA_VIDEO_FORMAT_BGRx, AV_PIX_FMT_BGR0},
                              {SPA_VIDEO_FORMAT_BGRA, AV_PIX_FMT_BGR0},
                              {SPA_VIDEO_FORMAT_RGBx, AV_PIX_FMT_RGB0},
                              {SPA_VIDEO_FORMAT_RGBA, AV_PIX_FMT_RGB0}};

// Builds the parameter objects one after another in its own memory. The returned pointers lead
// into that memory, so they are good only as long as this object lives, and it must not be copied,
// as the builder would still point into the old one.
class Parameters {
 public:
  // A rate of 0/1 has to be among those offered: it stands for frames that come with damage only.
  const spa_pod* Formats() {
    const spa_rectangle usualSize = {1920, 1080}, leastSize = {1, 1}, mostSize = {16384, 16384};
    const spa_fraction anyRate = {0, 1}, usualRate = {60, 1}, leastRate = {1, 1}, mostRate = {60, 1}, noRate = {0, 1},
                       fastest = {1000, 1};
    return Finish(
        [&](spa_pod_builder* b) {
          // The first value of a choice is the preferred one, and the alternatives follow. That is
          // why the first layout stands there twice, and the count is 5 for four formats.
          spa_pod_builder_add(b, SPA_FORMAT_mediaType, SPA_POD_Id(SPA_MEDIA_TYPE_video), SPA_FORMAT_mediaSubtype,
                              SPA_POD_Id(SPA_MEDIA_SUBTYPE_raw), SPA_FORMAT_VIDEO_format,
                              SPA_POD_CHOICE_ENUM_Id(5, layouts[0].spaFormat, layouts[0].spaFormat,
                                                     layouts[1].spaFormat, layouts[2].spaFormat, layouts[3].spaFormat),
                              SPA_FORMAT_VIDEO_size, SPA_POD_CHOICE_RANGE_Rectangle(&usualSize, &leastSize, &mostSize),
                              SPA_FORMAT_VIDEO_framerate, SPA_POD_CHOICE_RANGE_Fraction(&anyRate, &noRate, &fastest),
                              SPA_FORMAT_VIDEO_maxFramerate,
                              SPA_POD_CHOICE_RANGE_Fraction(&usualRate, &leastRate, &mostRate), 0);
        },
        SPA_TYPE_OBJECT_Format, SPA_PARAM_EnumFormat);
  }
  // Memory that can be read as it is, also where the compositor draws with a GPU.
  const spa_pod* Buffers() {
    // One bit for each kind of memory that is accepted: 1 << 1 | 1 << 2 is 6. DMA-BUFs are not
    // among them.
    constexpr int Types = 1 << SPA_DATA_MemPtr | 1 << SPA_DATA_MemFd;
    return Finish(
        [](spa_pod_builder* b) {
          spa_pod_builder_add(b, SPA_PARAM_BUFFERS_dataType, SPA_POD_CHOICE_FLAGS_Int(Types), 0);
        },
        SPA_TYPE_OBJECT_ParamBuffers, SPA_PARAM_Buffers);
  }
  const spa_pod* Meta(spa_meta_type type, size_t bytes) {
    return Finish(
        [&](spa_pod_builder* b) {
          spa_pod_builder_add(b, SPA_PARAM_META_type, SPA_POD_Id(type), SPA_PARAM_META_size, SPA_POD_Int(int(bytes)),
                              0);
        },
        SPA_TYPE_OBJECT_ParamMeta, SPA_PARAM_Meta);
  }

 private:
  template <class Add>
  const spa_pod* Finish(Add add, uint32_t type, uint32_t id) {
    spa_pod_frame frame;
    spa_pod_builder_push_object(&builder, &frame, type, id);
    add(&builder);
    return static_cast<const spa_pod*>(spa_pod_builder_pop(&builder, &frame));
  }

  uint8_t memory[2048];
  spa_pod_builder builder = SPA_POD_BUILDER_INIT(memory, sizeof memory);
};

// ---- The stream

class Stream : public VideoStream {
 public:
  Stream(const PipeWire& pipeWire, Receive receive) : pw(pipeWire), receive(std::move(receive)), server(pipeWire) {}

  ~Stream() override {
    // The stream belongs to the connection in `server`, so it has to go first; members are
    // destroyed only after this body.
    if (stream) pw.stream_destroy(stream);
  }

  bool Connect(int connection, uint32_t node) {
    if (!server.context) {
      // Connect owns the descriptor from the start, so it also closes it where PipeWire never gets
      // it.
      close(connection);
      return false;
    }
    server.core = pw.context_connect_fd(server.context, connection, nullptr, 0); // closes it in any case
    if (!server.core) return false;
    // PipeWire keeps pointers to the event tables and hooks, so they are members and not locals.
    // Events whose entry is null are skipped.
    coreEvents.version = PW_VERSION_CORE_EVENTS;
    coreEvents.error = OnError;
    pw_core_add_listener(server.core, &coreListener, &coreEvents, this);
    // OnRemoval compares with this id, so it is set before the registry can report anything.
    source = node;
    registryEvents.version = PW_VERSION_REGISTRY_EVENTS;
    registryEvents.global_remove = OnRemoval;
    server.registry = pw_core_get_registry(server.core, PW_VERSION_REGISTRY, 0);
    if (server.registry) pw_registry_add_listener(server.registry, &registryListener, &registryEvents, this);

    streamEvents.version = PW_VERSION_STREAM_EVENTS;
    streamEvents.state_changed = OnState;
    streamEvents.param_changed = OnParameter;
    streamEvents.process = OnPictures;
    stream = pw.stream_new(server.core, "orva-screen",
                           pw.properties_new(PW_KEY_MEDIA_TYPE, "Video", PW_KEY_MEDIA_CATEGORY, "Capture",
                                             PW_KEY_MEDIA_ROLE, "Screen", nullptr));
    if (!stream) return false;
    pw.stream_add_listener(stream, &streamListener, &streamEvents, this);
    Parameters parameters;
    const spa_pod* formats[] = {parameters.Formats()};
    // MAP_BUFFERS makes shared memory readable through `data`, which Describe relies on.
    // DONT_RECONNECT keeps the stream from being linked to some other source when its own goes.
    const auto flags =
        pw_stream_flags(PW_STREAM_FLAG_AUTOCONNECT | PW_STREAM_FLAG_MAP_BUFFERS | PW_STREAM_FLAG_DONT_RECONNECT);
    return pw.stream_connect(stream, PW_DIRECTION_INPUT, node, flags, formats, std::size(formats)) >= 0;
  }

  int File() const override { return pw_loop_get_fd(server.loop); }
  // Handles what is pending without waiting, until an iteration finds nothing more. The caller
  // waits on File in between.
  State Process() override {
    while (pw_loop_iterate(server.loop, 0) > 0) continue;
    return state;
  }

 private:
  static Stream& Of(void* stream) { return *static_cast<Stream*>(stream); }

  static void OnError(void* self, uint32_t id, int, int error, const char* text) {
    // Errors of single objects come here as well; only one of the core ends the stream. -EPIPE
    // means that the connection itself is broken.
    if (id != PW_ID_CORE) return;
    const bool isLost = error == -EPIPE;
    CompanionLog("Capture( Desktop ) %s: %s (%d)", isLost ? "PIPEWIRE HAS GONE" : "THE PICTURES HAVE ENDED",
                 text ? text : "", error);
    Of(self).End(isLost);
  }

  static void OnState(void* self, pw_stream_state, pw_stream_state now, const char* error) {
    State& state = Of(self).state;
    if (error) CompanionLog("Capture( Desktop ) PIPEWIRE: %s", error);
    // Only a starting stream moves to Streaming, so a late event cannot revive one that has ended.
    // A pause afterwards changes nothing.
    if (now == PW_STREAM_STATE_STREAMING && state == State::Starting) state = State::Streaming;
    if (now == PW_STREAM_STATE_ERROR || now == PW_STREAM_STATE_UNCONNECTED) Of(self).End(false);
  }

  // From version 0.5 on, WirePlumber leaves the stream idle when its source goes.
  static void OnRemoval(void* self, uint32_t id) {
    // The registry reports the removal of other objects, too.
    if (id == Of(self).source) Of(self).End(false);
  }

  void End(bool isLost) {
    // Lost is final, while Ended may still become Lost. If a broken connection is followed by the
    // state UNCONNECTED, the result therefore stays Lost.
    if (state != State::Lost) state = isLost ? State::Lost : State::Ended;
  }

  static void OnParameter(void* self, uint32_t id, const spa_pod* parameter) {
    // A null parameter only withdraws the format, and the last one is then kept.
    if (id == SPA_PARAM_Format && parameter) Of(self).TakeFormat(*parameter);
  }

  void TakeFormat(const spa_pod& parameter) {
    // Fields that the new format leaves out must not keep values of the former one.
    format = {};
    if (spa_format_video_raw_parse(&parameter, &format) < 0) return;
    Parameters parameters;
    const spa_pod* wanted[] = {parameters.Buffers(), parameters.Meta(SPA_META_Header, sizeof(spa_meta_header)),
                               parameters.Meta(SPA_META_VideoTransform, sizeof(spa_meta_videotransform))};
    pw.stream_update_params(stream, wanted, std::size(wanted));
  }

  static void OnPictures(void* self) { Of(self).TakeNewest(); }

  // Empties the queue and keeps only the last buffer with a picture. Say A and C have one and B
  // has none: A is swapped into `newest`, which leaves `next` null; B goes straight back; C is
  // swapped in, and A, now in `next`, goes back. Each buffer has to be returned, or PipeWire runs
  // out of them.
  void TakeNewest() {
    pw_buffer* newest = nullptr;
    while (pw_buffer* next = pw.stream_dequeue_buffer(stream)) {
      if (Describe(*next->buffer)) std::swap(newest, next);
      if (next) pw.stream_queue_buffer(stream, next);
    }
    if (!newest) return;
    try {
      // The picture points into the buffer, which is returned right afterwards, so the receiver
      // has to copy what it wants to keep.
      receive(*Describe(*newest->buffer));
    } catch (const std::bad_alloc&) { // must not pass through PipeWire: the former picture stays
    }
    pw.stream_queue_buffer(stream, newest);
  }

  // Buffers that only move the pointer have no picture.
  std::optional<Picture> Describe(const spa_buffer& buffer) const {
    // Until a format is agreed, `format` is all zeros and matches no layout, so no buffer counts
    // as a picture.
    const auto* layout = std::ranges::find(layouts, format.format, &Layout::spaFormat);
    const auto [width, height] = format.size;
    if (!buffer.n_datas || layout == std::end(layouts) || !width || !height) return std::nullopt;
    const spa_data& data = buffer.datas[0];
    const spa_chunk& chunk = *data.chunk;
    const auto* header = static_cast<const spa_meta_header*>(
        spa_buffer_find_meta_data(&buffer, SPA_META_Header, sizeof(spa_meta_header)));
    if (!data.data || !chunk.size || chunk.flags & SPA_CHUNK_FLAG_CORRUPTED ||
        (header && header->flags & SPA_META_HEADER_FLAG_CORRUPTED))
      return std::nullopt;
    // A stride that is not positive is taken as rows without padding: 1920 pixels give 7680 bytes.
    const size_t stride = chunk.stride > 0 ? size_t(chunk.stride) : size_t(width) * 4;
    // The last row needs only its pixels, not its padding. For 1920x1080 with a stride of 8192 and
    // no offset, 8192 * 1079 + 7680 = 8846848 bytes must fit into the buffer.
    if (stride < size_t(width) * 4 || chunk.offset + stride * (height - 1) + size_t(width) * 4 > data.maxsize)
      return std::nullopt;

    Picture picture = {.view = {.format = layout->pixelFormat, .width = width, .height = height}};
    picture.view.planes[0] = static_cast<uint8_t*>(data.data) + chunk.offset;
    picture.view.strides[0] = int(stride);
    const auto* transform = static_cast<const spa_meta_videotransform*>(
        spa_buffer_find_meta_data(&buffer, SPA_META_VideoTransform, sizeof(spa_meta_videotransform)));
    // The values run from 0 to 7: the lower two bits count quarter turns, and the bit of 4 means
    // flipped. Flipped270 is 7, so it gives three turns and a flip. A greater value is ignored,
    // and the picture is taken as upright.
    if (transform && transform->transform <= SPA_META_TRANSFORMATION_Flipped270) {
      picture.quarterTurns = transform->transform & 3;
      picture.isFlipped = transform->transform & 4;
    }
    return picture;
  }

  const PipeWire& pw;
  const Receive receive;
  pw_stream* stream = nullptr;
  pw_core_events coreEvents = {};
  pw_stream_events streamEvents = {};
  pw_registry_events registryEvents = {};
  spa_hook coreListener = {}, streamListener = {}, registryListener = {};
  uint32_t source = PW_ID_ANY;
  spa_video_info_raw format = {};
  State state = State::Starting;
  // Declared last and so destroyed first, while the hooks and event tables that the connection
  // refers to still exist.
  PipeWireConnection server;
};

} // namespace

// Takes over the descriptor in all cases: it is closed here if the library is missing, and
// otherwise by Connect or PipeWire. The Stream is made on the heap before it connects, since the
// listeners keep its address.
std::unique_ptr<VideoStream> VideoStream::Open(int connection, uint32_t node, Receive receive) {
  const PipeWire* const pipeWire = platform::LoadOnce<PipeWire>();
  if (!pipeWire) {
    close(connection);
    CompanionLog("Capture( Desktop ) FAIL!! libpipewire-0.3 IS NOT INSTALLED");
    return nullptr;
  }
  auto stream = std::make_unique<Stream>(*pipeWire, std::move(receive));
  if (stream->Connect(connection, node)) return stream;
  CompanionLog("Capture( Desktop ) FAIL!! PIPEWIRE: %s", std::strerror(errno));
  return nullptr;
}

} // namespace orva::wayland
