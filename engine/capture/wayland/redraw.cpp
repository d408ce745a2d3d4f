/*
 * Opens a connection of its own to the compositor, binds the globals it announces and lays a
 * one-pixel surface over each output, which gives each screen something to draw. The registry
 * listener gathers the globals during the first roundtrip. Redraw then makes the buffer and the
 * surfaces, and the configure events of the next roundtrip attach the pixel. Each protocol object
 * goes into one list that lives as long as the Desktop; when that goes, so does the connection,
 * and the pixels with it.
 */
#include "engine/capture/wayland/redraw.h"

#include "platform/free_with.h"

#include <cstdlib>
#include <memory>
#include <string_view>
#include <vector>

#include <sys/mman.h>
#include <unistd.h>
#include <wayland-client.h>

namespace orva::wayland {
namespace {

// ---- The part of wlr-layer-shell that is needed. libwayland has no description of it.

enum LayerShellRequest { GetLayerSurface };
// These are opcodes, which libwayland uses as indexes into surfaceRequests: AckConfigure is 6 and
// means the seventh entry there. The order has to match that table, so GetPopup keeps its place
// although nothing sends it.
enum LayerSurfaceRequest { SetSize, SetAnchor, SetExclusiveZone, SetMargin, SetKeyboard, GetPopup, AckConfigure };
constexpr uint32_t Overlay = 3, TopLeft = 1 | 4;

// libwayland looks up one entry for each argument of a message. The longest signature that uses
// this table is "iiii", so four nulls are enough.
const wl_interface* noTypes[4] = {};
const wl_message surfaceRequests[] = {{"set_size", "uu", noTypes},
                                      {"set_anchor", "u", noTypes},
                                      {"set_exclusive_zone", "i", noTypes},
                                      {"set_margin", "iiii", noTypes},
                                      {"set_keyboard_interactivity", "u", noTypes},
                                      {"get_popup", "o", noTypes},
                                      {"ack_configure", "u", noTypes}};
const wl_message surfaceEvents[] = {{"configure", "uuu", noTypes}, {"closed", "", noTypes}};
const wl_interface layerSurface = {
    "zwlr_layer_surface_v1", 1, std::size(surfaceRequests), surfaceRequests, std::size(surfaceEvents), surfaceEvents};

// One entry for each argument of "no?ous": the new object, the surface, the output, the layer and
// the name. The question mark only allows a null output and takes no entry.
const wl_interface* shellTypes[] = {&layerSurface, &wl_surface_interface, &wl_output_interface, nullptr, nullptr};
const wl_message shellRequests[] = {{"get_layer_surface", "no?ous", shellTypes}};
const wl_interface layerShell = {"zwlr_layer_shell_v1", 1, std::size(shellRequests), shellRequests, 0, nullptr};

// ---- The desktop

class Desktop {
 public:
  void Redraw() {
    if (!display) return;
    wl_registry* const registry = Keep(wl_display_get_registry(display.get()));
    wl_registry_add_listener(registry, &registryListener, this);
    // When the roundtrip returns, OnGlobal has run for the globals that exist now. A compositor
    // without wlr-layer-shell leaves `shell` null, and nothing is shown.
    if (wl_display_roundtrip(display.get()) < 0 || !compositor || !memory || !shell) return;
    wl_buffer* const pixel = CreatePixel();
    for (wl_output* output : outputs) Show(pixel, output);
    wl_display_roundtrip(display.get()); // each surface is told its size, and answers with the pixel
    wl_display_roundtrip(display.get()); // which is there now
  }

 private:
  struct Shown {
    wl_surface* surface;
    wl_buffer* pixel;
  };

  static void OnGlobal(void* self, wl_registry* registry, uint32_t name, const char* interface, uint32_t) {
    Desktop& desktop = *static_cast<Desktop*>(self);
    // Binds only a global of the wanted interface, and at version 1, as the tables above describe
    // no later one.
    const auto bind = [&](auto*& object, const wl_interface& wanted) {
      if (std::string_view(interface) != wanted.name) return false;
      object = static_cast<std::remove_reference_t<decltype(object)>>(
          desktop.Keep(wl_registry_bind(registry, name, &wanted, 1)));
      return true;
    };
    wl_output* output = nullptr;
    if (bind(output, wl_output_interface)) desktop.outputs.push_back(output);
    bind(desktop.compositor, wl_compositor_interface);
    bind(desktop.memory, wl_shm_interface);
    bind(desktop.shell, layerShell);
  }
  static void OnGone(void*, wl_registry*, uint32_t) {}
  static constexpr wl_registry_listener registryListener = {OnGlobal, OnGone};

  // On the client's side each Wayland object is a wl_proxy, hence the cast. wl_proxy_destroy frees
  // it here without a request to the compositor, which drops its own part when the connection
  // closes.
  template <class Object>
  Object* Keep(Object* object) {
    objects.emplace_back(reinterpret_cast<wl_proxy*>(object));
    return object;
  }

  wl_buffer* CreatePixel() {
    constexpr int Bytes = 4;
    const int file = memfd_create("orva-pixel", MFD_CLOEXEC);
    if (ftruncate(file, Bytes)) return nullptr; // without a pixel nothing is shown
    wl_shm_pool* const pool = Keep(wl_shm_create_pool(memory, file, Bytes));
    // libwayland has duplicated the descriptor for sending. The new memory is all zeros, which in
    // ARGB is a transparent pixel.
    close(file);
    return Keep(wl_shm_pool_create_buffer(pool, 0, 1, 1, Bytes, WL_SHM_FORMAT_ARGB8888));
  }

  void Show(wl_buffer* pixel, wl_output* output) {
    wl_surface* const surface = Keep(wl_compositor_create_surface(compositor));
    wl_region* const nowhere = Keep(wl_compositor_create_region(compositor));
    // An empty input region lets clicks pass through to what lies below.
    wl_surface_set_input_region(surface, nowhere);
    wl_proxy* const layer = Keep(
        wl_proxy_marshal_flags(shell, GetLayerSurface, &layerSurface, 1, 0, nullptr, surface, output, Overlay, "orva"));
    // The listener keeps this address, so each Shown is allocated by itself and stays put when the
    // vector grows.
    shown.push_back(std::make_unique<Shown>(Shown{surface, pixel}));
    wl_proxy_add_listener(layer, reinterpret_cast<void (**)()>(const_cast<void**>(surfaceListener)),
                          shown.back().get());
    wl_proxy_marshal_flags(layer, SetSize, nullptr, 1, 0, 1, 1);
    wl_proxy_marshal_flags(layer, SetAnchor, nullptr, 1, 0, TopLeft);
    // The first commit must have no buffer: it asks for the configure event, and only after that
    // may a buffer be attached.
    wl_surface_commit(surface);
  }

  static void OnConfigure(void* shown, wl_proxy* layer, uint32_t serial, uint32_t, uint32_t) {
    const auto [surface, pixel] = *static_cast<Shown*>(shown);
    wl_proxy_marshal_flags(layer, AckConfigure, nullptr, 1, 0, serial);
    wl_surface_attach(surface, pixel, 0, 0);
    wl_surface_damage(surface, 0, 0, 1, 1);
    wl_surface_commit(surface);
  }
  static void OnClosed(void*, wl_proxy*) {}
  static inline void* const surfaceListener[] = {reinterpret_cast<void*>(OnConfigure),
                                                 reinterpret_cast<void*>(OnClosed)};

  // Declared first and so destroyed last, as the proxies in `objects` need the connection when
  // they are destroyed.
  const std::unique_ptr<wl_display, FreeWith<wl_display_disconnect>> display{wl_display_connect(nullptr)};
  wl_compositor* compositor = nullptr;
  wl_shm* memory = nullptr;
  wl_proxy* shell = nullptr;
  std::vector<wl_output*> outputs;
  std::vector<std::unique_ptr<Shown>> shown;
  std::vector<std::unique_ptr<wl_proxy, FreeWith<wl_proxy_destroy>>> objects; // of this side
};

} // namespace

void RedrawScreens() {
  if (std::getenv("WAYLAND_SOCKET")) return; // a connection that the host alone may take
  Desktop().Redraw();
}

} // namespace orva::wayland
