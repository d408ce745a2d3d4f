// These exports set a session's name, delays and source, and take its snapshots.
#include "broadcast/server/server.h"
#include "core/api/snapshot_family.h"
#include "include/orva/broadcast_server.h"

using namespace orva;
using namespace orva::broadcast;

// The session copies the name, so the host may free its string after the call. A null name clears
// the stored one. A name that is too long is refused before anything changes, the delays included.
// The engine gets the name when the session is next started.
uint32_t ORVA_SET_SESSION_BROADCAST_SERVER_PROPERTY(void* server, uint32_t session, const char* name,
                                                    uint32_t videoDelayMs, uint32_t audioDelayMs) {
  return Export(SessionOf(server, session), [&](CAVShareBroadcaster& found) {
    return found.SetSessionProperty({name, videoDelayMs, audioDelayMs});
  });
}

uint32_t ORVA_GET_SESSION_BROADCAST_SERVER_PROPERTY(void* server, uint32_t session, const char** name,
                                                    uint32_t* videoDelayMs, uint32_t* audioDelayMs) {
  // All three results are required, and one null pointer refuses the call before anything is
  // written.
  if (!AreSet(name, videoDelayMs, audioDelayMs)) return status::InvalidArgument;
  return Export(SessionOf(server, session), [&](CAVShareBroadcaster& found) {
    // The values are read together under the session's lock, so they belong to the same state. The
    // name is null if none is set, and otherwise points into the session's buffer, so the host
    // must copy it before it sets another.
    const CAVShareBroadcaster::SessionProperty property = found.GetSessionProperty();
    *name = property.name;
    *videoDelayMs = property.videoDelayMs;
    *audioDelayMs = property.audioDelayMs;
  });
}

// This takes the same path as the extended export, with a crop of four zeros and
// ORVA_SCALE_STRETCH.
uint32_t ORVA_SET_SESSION_BROADCAST_SERVER_SOURCE(void* server, uint32_t session, void* device, uint32_t stage) {
  return ORVA_SET_SESSION_BROADCAST_SERVER_SOURCE_EX(server, session, device, 0, 0, 0, 0, ORVA_SCALE_STRETCH, stage);
}

uint32_t ORVA_SET_SESSION_BROADCAST_SERVER_SOURCE_EX(void* server, uint32_t session, void* device, uint32_t cropX,
                                                     uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight,
                                                     uint32_t scaleMode, uint32_t stage) {
  // The locator has a name because it is used twice: Export runs the function on its session, and
  // Attach gets its object.
  const Locator<CAVShareBroadcaster> target = SessionOf(server, session);
  return Export(target, [&](CAVShareBroadcaster& found) {
    WriteLog("CAVShareBroadcastManager::SetSessionSource( %d, %08X, %08X, %08X )", session, device, scaleMode, stage);
    return found.deviceInput.Attach(target.object, device, {cropX, cropY, cropWidth, cropHeight}, scaleMode, stage);
  });
}

// __func__ hands the name of this export to the shared snapshot code, so the call must stay
// directly in it. A helper in between would pass on its own name.
uint32_t ORVA_SNAPSHOT_BROADCAST_SERVER_BMP(void* server, uint32_t session, const char* fileName, uint32_t oneAFrame,
                                            uint32_t milliseconds) {
  return snapshot::Bmp(__func__, SessionOf(server, session), fileName, {oneAFrame, milliseconds});
}

// Eight uint32_t arguments stand in a row, so the compiler can't notice a swap. The inner braces
// below group the crop with the output size, apart from the timing.
uint32_t ORVA_SNAPSHOT_BROADCAST_SERVER_BMP_EX(void* server, uint32_t session, const char* fileName, uint32_t cropX,
                                               uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight,
                                               uint32_t outputWidth, uint32_t outputHeight, uint32_t oneAFrame,
                                               uint32_t milliseconds) {
  return snapshot::Bmp(__func__, SessionOf(server, session), fileName,
                       {{cropX, cropY, cropWidth, cropHeight}, outputWidth, outputHeight}, {oneAFrame, milliseconds});
}

// The quality goes on as the host gave it, without a check here.
uint32_t ORVA_SNAPSHOT_BROADCAST_SERVER_JPG(void* server, uint32_t session, const char* fileName, uint32_t quality,
                                            uint32_t oneAFrame, uint32_t milliseconds) {
  return snapshot::Jpg(__func__, SessionOf(server, session), fileName, quality, {oneAFrame, milliseconds});
}

uint32_t ORVA_SNAPSHOT_BROADCAST_SERVER_JPG_EX(void* server, uint32_t session, const char* fileName, uint32_t cropX,
                                               uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight,
                                               uint32_t outputWidth, uint32_t outputHeight, uint32_t quality,
                                               uint32_t oneAFrame, uint32_t milliseconds) {
  // The quality follows the output size here, as in the parameter list.
  return snapshot::Jpg(__func__, SessionOf(server, session), fileName,
                       {{cropX, cropY, cropWidth, cropHeight}, outputWidth, outputHeight}, quality,
                       {oneAFrame, milliseconds});
}
