// These exports create, start, stop and destroy a client.
#include "broadcast/client/share_receiver.h"
#include "core/api/export.h"
#include "engine/network/ndi/discovery.h"
#include "include/orva/broadcast_client.h"
#include "include/orva/ndi.h"

#include <cstring>

using namespace orva;
using namespace orva::client;

namespace {

// `log` gets the handle, and writes the export's line.
template <class Log>
Status CreateClient(uint32_t number, const char* url, void** handle, ClientSetup setup, const char* adapter, Log log) {
  // The work is done inside Export because copying the texts and constructing the receiver can
  // throw, and an exception must not reach the host.
  return Export([&] {
    // Valid numbers run from 0 to ORVA_CLIENT_COUNT - 1. After a refusal here the host's handle
    // keeps its old value, since it is written only once the receiver exists.
    if (!IsBelow("the client number", number, ORVA_CLIENT_COUNT) || !AreSet(url, handle))
      return status::InvalidArgument;
    // The setup was taken by value, so it can be completed here and then moved into the receiver.
    // Nothing may read it after that move; the log callbacks use the export's own parameters
    // instead.
    setup.number = number;
    setup.url = TidyUrl(url);
    setup.adapter = TextOrEmpty(adapter);
    *handle = Handles<CAVShareReceiver>().Add(std::make_shared<CAVShareReceiver>(std::move(setup)));
    // The line is written last because it shows the handle, which doesn't exist earlier. A refused
    // call therefore leaves no line from this callback.
    log(*handle);
    return status::Success;
  });
}

// Both kinds of NDI client come through here and differ in the scheme of the url. The export's
// name is a parameter because __func__ would name this helper, or the lambda, if it were used
// further down.
Status CreateNdiClient(const char* exportName, const char* scheme, uint32_t number, const char* name, const char* group,
                       void** client, uint32_t flag, uint32_t decoderType, const ViewWindow& window) {
  // This outer Export covers the building of the url, which allocates before CreateClient enters
  // its own.
  return Export([&] {
    const std::string url = name ? std::string(scheme) + "://" + name + "." + TextOrEmpty(group) : "";
    const ClientSetup setup = {.decoderType = decoderType, .window = window, .takesSecondSession = flag != 0};
    // A missing name is passed on as a null url, so that CreateClient refuses it with its usual
    // check. The empty text made above would not be null and would get past that check.
    return CreateClient(number, name ? url.c_str() : nullptr, client, setup, nullptr, [&](void* handle) {
      WriteLog("%s( %d, %s, %08X, %d, %08X, %08X, %d, %d )", exportName, number, url, handle, flag, decoderType,
               window.handle, window.stretch, window.displayMode);
    });
  });
}

RtspTransport TransportOf(uint32_t number) {
  // The known numbers are cast directly, so RtspTransport must keep the order of the public
  // constants up to ORVA_RTSP_MULTICAST. Any larger number falls back to UdpThenTcp instead of
  // failing the start.
  return number <= ORVA_RTSP_MULTICAST ? RtspTransport(number) : RtspTransport::UdpThenTcp;
}

} // namespace

uint32_t ORVA_CREATE_BROADCAST_CLIENT(uint32_t number, const char* url, void** client, uint32_t decoderType,
                                      uintptr_t window, uint32_t stretch, uint32_t aspectRatio) {
  // The window's three values are matched by position, and the host's aspect ratio lands in the
  // field called displayMode. Members not named here keep their defaults; the url, number and
  // adapter are filled in by CreateClient.
  const ClientSetup setup = {.decoderType = decoderType, .window = {window, stretch, aspectRatio}};
  // Capturing by reference is enough, because CreateClient calls this before it returns. The name
  // is written out since __func__ inside a lambda would give "operator()".
  return CreateClient(number, url, client, setup, nullptr, [&](void* handle) {
    WriteLog("ORVA_CREATE_BROADCAST_CLIENT( %d, %08X, %08X, %08X, %d, %d )", number, handle, decoderType, window,
             stretch, aspectRatio);
  });
}

uint32_t ORVA_CREATE_BROADCAST_CLIENT_EX(uint32_t number, const char* url, void** client, uint32_t decoderType,
                                         const char* adapter, uintptr_t window, uint32_t stretch,
                                         uint32_t aspectRatio) {
  const ClientSetup setup = {.decoderType = decoderType, .window = {window, stretch, aspectRatio}};
  // The adapter goes to CreateClient as a separate argument and not in the setup, so that its text
  // is copied under the protection of Export.
  return CreateClient(number, url, client, setup, adapter, [&](void* handle) {
    WriteLog("ORVA_CREATE_BROADCAST_CLIENT_EX( %d, %08X, %08X, %s, %08X, %d, %d )", number, handle, decoderType,
             adapter, window, stretch, aspectRatio);
  });
}

uint32_t ORVA_CREATE_BROADCAST_SRT_CLIENT(uint32_t number, const char* url, void** client, uint32_t latency,
                                          uint32_t overhead, uint32_t decoderType, uintptr_t window, uint32_t stretch,
                                          uint32_t aspectRatio) {
  // The latency and overhead are handed on unchecked by this function and whatever the scheme of
  // the url is. Designated initializers have to follow the order in which ClientSetup declares its
  // members.
  const ClientSetup setup = {.decoderType = decoderType,
                             .window = {window, stretch, aspectRatio},
                             .srtLatency = latency,
                             .srtOverhead = overhead};
  return CreateClient(number, url, client, setup, nullptr, [&](void* handle) {
    WriteLog("ORVA_CREATE_BROADCAST_SRT_CLIENT( %d, %08X, L: %d, B: %d, %08X, %08X, %d, %d )", number, handle, latency,
             overhead, decoderType, window, stretch, aspectRatio);
  });
}

uint32_t ORVA_CREATE_3D_BROADCAST_CLIENT(uint32_t number, const char* url, void** client, uint32_t decoderType,
                                         uintptr_t window, uint32_t stretch, uint32_t aspectRatio,
                                         uintptr_t secondWindow, uint32_t secondStretch, uint32_t secondAspectRatio) {
  // Each eye's window has its own handle, stretch and aspect ratio. The flag marks the client as
  // stereo independently of the second window's values.
  const ClientSetup setup = {.decoderType = decoderType,
                             .window = {window, stretch, aspectRatio},
                             .secondWindow = {secondWindow, secondStretch, secondAspectRatio},
                             .isStereo = true};
  return CreateClient(number, url, client, setup, nullptr, [&](void* handle) {
    WriteLog("ORVA_CREATE_3D_BROADCAST_CLIENT( %d, %08X, %08X, %08X, %d, %d, %08X, %d, %d )", number, handle,
             decoderType, window, stretch, aspectRatio, secondWindow, secondStretch, secondAspectRatio);
  });
}

uint32_t ORVA_CREATE_3D_BROADCAST_CLIENT_EX(uint32_t number, const char* url, void** client, uint32_t decoderType,
                                            const char* adapter, uintptr_t window, uint32_t stretch,
                                            uint32_t aspectRatio, uintptr_t secondWindow, uint32_t secondStretch,
                                            uint32_t secondAspectRatio) {
  // This setup must stay the same as in ORVA_CREATE_3D_BROADCAST_CLIENT; the two exports differ
  // only in the adapter.
  const ClientSetup setup = {.decoderType = decoderType,
                             .window = {window, stretch, aspectRatio},
                             .secondWindow = {secondWindow, secondStretch, secondAspectRatio},
                             .isStereo = true};
  return CreateClient(number, url, client, setup, adapter, [&](void* handle) {
    WriteLog("ORVA_CREATE_3D_BROADCAST_CLIENT_EX( %d, %08X, %08X, %s, %08X, %d, %d, %08X, %d, %d )", number, handle,
             decoderType, adapter, window, stretch, aspectRatio, secondWindow, secondStretch, secondAspectRatio);
  });
}

uint32_t ORVA_CREATE_BROADCAST_NDI_CLIENT(uint32_t number, const char* name, const char* group, void** client,
                                          uint32_t reserved, uint32_t decoderType, uintptr_t window, uint32_t stretch,
                                          uint32_t aspectRatio) {
  return CreateNdiClient(__func__, "ndi", number, name, group, client, reserved, decoderType,
                         {window, stretch, aspectRatio});
}

uint32_t ORVA_CREATE_BROADCAST_NDI_HX_CLIENT(uint32_t number, const char* name, const char* group, void** client,
                                             uint32_t takesSecondSession, uint32_t decoderType, uintptr_t window,
                                             uint32_t stretch, uint32_t aspectRatio) {
  return CreateNdiClient(__func__, "ndi-hx", number, name, group, client, takesSecondSession, decoderType,
                         {window, stretch, aspectRatio});
}

uint32_t ORVA_BROADCAST_NDI_CLIENT_ENUMERATION(const char** name, const char** group, uint32_t index) {
  // The comparison is strict so that the longest name still leaves a byte for the closing zero.
  // The unbounded strcpy calls below rely on it.
  static_assert(ndi::MaxNameBytes < ORVA_NDI_NAME_BYTES);
  // The host gets pointers into these arrays, so it has nothing to free, but the next successful
  // call overwrites both texts. It should copy them if it needs them longer.
  static char texts[2][ORVA_NDI_NAME_BYTES];
  static std::mutex lock; // It guards `texts`.
  if (!AreSet(name, group)) return status::InvalidArgument;
  *name = *group = nullptr;
  // Both pointers were cleared just before, so a host that passes an index without an offer gets
  // null texts along with the failure.
  return Export([&] {
    // The offer is fetched into a local copy before the lock is taken, so the lock is held only
    // while the texts are copied.
    const std::optional<ndi::Offer> offer = ndi::TyEnumNdiName(index);
    if (!offer) return status::Failed;
    const std::lock_guard guard(lock);
    *name = std::strcpy(texts[0], offer->name.c_str());
    *group = std::strcpy(texts[1], offer->group.c_str());
    return status::Success;
  });
}

uint32_t ORVA_DESTROY_BROADCAST_CLIENT(void* client) {
  // Withdraw is an argument, so it has run before LoggedExport begins and calls Destroy. The other
  // calls on a client look it up with ClientOf instead.
  return LoggedExport(__func__, Withdraw<CAVShareReceiver>(client), &CAVShareReceiver::Destroy);
}

uint32_t ORVA_START_BROADCAST_CLIENT(void* client, uint32_t transport, uint32_t reconnectMilliseconds, uint32_t delay) {
  return Export(ClientOf(client), [&](CAVShareReceiver& receiver) {
    WriteLog("ORVA_START_BROADCAST_CLIENT( C:%08X, P:%08X, RT:%d, XD:%d )", client, transport, reconnectMilliseconds,
             delay);
    // The single delay is used for both video and audio, so it shifts them equally: 200 delays
    // each by 200. The connection's other members keep their defaults.
    return receiver.StartBroadcast({.connection = {.transport = TransportOf(transport)},
                                    .reconnectMilliseconds = reconnectMilliseconds,
                                    .videoDelay = delay,
                                    .audioDelay = delay});
  });
}

uint32_t ORVA_START_BROADCAST_CLIENT_EX(void* client, uint32_t transport, uint32_t reconnectMilliseconds,
                                        uint32_t videoDelay, uint32_t audioDelay, uint32_t lowLatency,
                                        uint32_t analysisMilliseconds, uint32_t probeBytes, const char* passphrase) {
  // The passphrase is deliberately absent from the values logged here.
  return Export(ClientOf(client), [&](CAVShareReceiver& receiver) {
    WriteLog("ORVA_START_BROADCAST_CLIENT( C:%08X, P:%08X, RT:%d, VD:%d, AD:%d, UL:%d, AD:%d, PD:%d )", client,
             transport, reconnectMilliseconds, videoDelay, audioDelay, lowLatency, analysisMilliseconds, probeBytes);
    // The connection's members are matched by position. The last two are both plain numbers, so
    // swapping them would still compile.
    return receiver.StartBroadcast(
        {.connection = {TransportOf(transport), lowLatency != 0, analysisMilliseconds, probeBytes},
         .reconnectMilliseconds = reconnectMilliseconds,
         .videoDelay = videoDelay,
         .audioDelay = audioDelay,
         .passphrase = TextOrEmpty(passphrase)});
  });
}

uint32_t ORVA_STOP_BROADCAST_CLIENT(void* client) {
  return LoggedExport(__func__, ClientOf(client), &CAVShareReceiver::StopBroadcast);
}
