// libnice and sofia-sip both export `stun_message_length`, with different arguments. We link sofia-sip, and GStreamer
// loads libnice later, so libnice's own calls would reach the wrong one, and no ICE check would ever succeed. This
// library comes before both in the search order, and passes the calls back. sofia-sip never calls its own.
//
// Linking libnice first would do too, but it brings libsoup 3, which aborts every host that uses libsoup 2.
#include "companions/log.h"

#include <cstdint>

#include <dlfcn.h>

extern "C" [[gnu::visibility("default")]] uint16_t stun_message_length(const void* message) {
  static const auto ofLibnice = [] {
    void* const library = dlopen("libnice.so.10", RTLD_LAZY);
    void* const found = library ? dlsym(library, "stun_message_length") : nullptr;
    if (!found) orva::CompanionLog("[WEBRTC] no call will connect: libnice.so.10 is not there, or has changed");
    return reinterpret_cast<uint16_t (*)(const void*)>(found);
  }();
  return ofLibnice ? ofLibnice(message) : 0;
}
