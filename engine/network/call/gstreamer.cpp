#include "engine/network/call/gstreamer.h"

#include "companions/log.h"
#include "companions/redact.h"
#include "platform/exit_order.h"
#include "platform/headroom.h"

#include <csignal>
#include <mutex>

#include <gio/gio.h>
#include <openssl/crypto.h>

namespace orva::call {
namespace {

// GIO ignores SIGPIPE for the whole process when its socket class is first used, although it sends with MSG_NOSIGNAL.
void StartSockets() {
  struct sigaction ofHost {};
  sigaction(SIGPIPE, nullptr, &ofHost);
  g_type_class_ref(G_TYPE_SOCKET);
  sigaction(SIGPIPE, &ofHost, nullptr);
}

// GStreamer and libnice would write their warnings to standard error.
void RouteWarningsToLog() {
  const auto write = [](const char* domain, GLogLevelFlags, const char* message, gpointer) {
    const CallbackFence fence;
    CompanionLog("[CALL] %s: %s", domain, RedactUrls(message).c_str());
  };
  constexpr auto Levels = GLogLevelFlags(G_LOG_LEVEL_CRITICAL | G_LOG_LEVEL_WARNING | G_LOG_LEVEL_MESSAGE);
  for (const char* domain :
       {"GStreamer", "GStreamer-Base", "GStreamer-RTP", "GStreamer-SDP", "GStreamer-WebRTC", "libnice"})
    g_log_set_handler(domain, Levels, write, nullptr);
}

bool Initialize() {
  if (gst_is_initialized()) return true; // the host has done it, and its settings stay
  RouteWarningsToLog();
  gst_segtrap_set_enabled(false); // it would handle SIGSEGV while a plugin loads
  GError* error = nullptr;
  if (gst_init_check(nullptr, nullptr, &error)) return true;
  CompanionLog("[CALL] GStreamer does not start: %s", error ? OwnedError(error)->message : "no reason given");
  return false;
}

// OpenSSL encrypts the calls. It must not free its data while the process exits, because a thread may still be making
// a call then. Where the host has used it before, it does so all the same, but after the exit work.
bool Start() {
  const CallbackFence fence;
  StartSockets();
  OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);
  if (!Initialize()) return false;
  platform::ExitBeforeUsedLibraries();
  return true;
}

} // namespace

void RequireRoomForCall() {
  constexpr size_t Threads = 40, Descriptors = 100;
  platform::RequireRoomFor(Threads, Descriptors);
}

bool StartGStreamer(std::initializer_list<const char*> neededElements) {
  static const bool isStarted = Start();
  if (!isStarted) return false;
  for (const char* name : neededElements) {
    if (Ref<GstElementFactory>(gst_element_factory_find(name))) continue;
    CompanionLog("[CALL] the GStreamer element %s is not installed", name);
    return false;
  }
  return true;
}

void PassFence() {
#ifdef __SANITIZE_THREAD__
  static std::mutex& fence = *new std::mutex; // GLib's threads outlive static objects
  const std::lock_guard guard(fence);
#endif
}

void LogCallbackFailure(const std::exception& error) { CompanionLog("[CALL] a handler failed: %s", error.what()); }

gulong AddProbe(GstPad* pad, GstPadProbeType type, std::function<PadProbe> handler) {
  using Handler = Closure<PadProbe>;
  return gst_pad_add_probe(pad, type, Handler::Call, Handler::New(std::move(handler)), Handler::Delete);
}

} // namespace orva::call
