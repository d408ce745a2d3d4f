// These exports control the camera behind a client's stream, over serial ports or by the sender's properties.
#include "broadcast/client/share_receiver.h"
#include "core/api/export.h"
#include "include/orva/broadcast_client.h"

#include <cmath>
#include <cstring>

using namespace orva;
using namespace orva::client;

namespace {

// ORVA_GET_BROADCAST_CLIENT_CUSTOM_PROPERTY takes no buffer size, so the host can only go by the
// constant in the public header. This stops the build if that constant and MostPropertyBytes ever
// part.
static_assert(ORVA_CLIENT_PROPERTY_BYTES == MostPropertyBytes);

// A client has one camera, whatever the index.
Locator<CameraControl> CameraOf(void* client, uint32_t index) {
  // The limit is inclusive, so 17 numbers are accepted and 17 itself is the first one refused. The
  // message below spells the range out as text and has to change together with this constant.
  constexpr uint32_t HighestIndex = 16;
  return ClientOf(client).Child(
      index,
      [](CAVShareReceiver& receiver, uint32_t number) { return number <= HighestIndex ? &receiver.camera : nullptr; },
      "index is %u, not 0..16");
}

// The product is clamped before the cast, because converting a double outside the range of int32_t
// is undefined. 0.5 gives "500000", -1.25 gives "-1250000", and 3000 would be 3000000000, so it
// gives "2147483647". NaN passes through a clamp unchanged, so callers must rule it out first.
std::string Millionths(double value) {
  return std::to_string(int32_t(std::clamp<double>(value * 1e6, INT32_MIN, INT32_MAX)));
}

} // namespace

uint32_t ORVA_GET_BROADCAST_CLIENT_VISCA_CONNECTION(void* client, uint32_t index, uint8_t* address, char* port,
                                                    uint32_t* baudRate) {
  return Export(CameraOf(client, index), [&](CameraControl& camera) {
    // The settings are copied once, so that the address, port and baud rate handed out belong to
    // the same connection.
    const ViscaSettings settings = camera.Visca();
    Put(address, settings.address);
    // The copy includes the closing zero: "COM3" takes 5 bytes. The setter keeps names shorter
    // than ORVA_CLIENT_PORT_BYTES, so a host's buffer of that size holds any name set there.
    if (port) std::memcpy(port, settings.port.c_str(), settings.port.size() + 1);
    Put(baudRate, settings.baudRate);
  });
}

uint32_t ORVA_SET_BROADCAST_CLIENT_VISCA_CONNECTION(void* client, uint32_t index, uint8_t address, const char* port,
                                                    uint32_t baudRate) {
  return Export(CameraOf(client, index), [&](CameraControl& camera) {
    // The length must stay strictly below the limit to leave room for the closing zero when the
    // getter copies the name out. A null port skips the check, since strlen can't take it, and is
    // stored as the text TextOrEmpty makes of it.
    if (port && !IsBelow("the length of the port's name", std::strlen(port), ORVA_CLIENT_PORT_BYTES))
      return status::InvalidArgument;
    camera.Set(ViscaSettings{address, TextOrEmpty(port), baudRate});
    return status::Success;
  });
}

uint32_t ORVA_GET_BROADCAST_CLIENT_PELCO_CONNECTION(void* client, uint32_t index, uint8_t* address, int32_t* port,
                                                    uint32_t* baudRate, uint32_t* dataBits, uint32_t* parity,
                                                    uint32_t* stopBits, uint32_t* flowControl, uint32_t* reserved) {
  return Export(CameraOf(client, index), [&](CameraControl& camera) {
    const PelcoSettings settings = camera.Pelco();
    Put(address, settings.address);
    Put(port, settings.port);
    Put(baudRate, settings.line.baudRate);
    Put(dataBits, settings.line.dataBits);
    // The enums go out as their plain numbers, the reverse of the casts in the setter, so a host
    // can pass what it reads here straight back.
    Put(parity, uint32_t(settings.line.parity));
    Put(stopBits, uint32_t(settings.line.stopBits));
    Put(flowControl, uint32_t(settings.line.flowControl));
    Put(reserved, settings.reserved);
  });
}

uint32_t ORVA_SET_BROADCAST_CLIENT_PELCO_CONNECTION(void* client, uint32_t index, uint8_t address, int32_t port,
                                                    uint32_t baudRate, uint32_t dataBits, uint32_t parity,
                                                    uint32_t stopBits, uint32_t flowControl, uint32_t reserved) {
  // The casts keep the host's numbers as they are, so the enumerators of serial must keep the
  // numbering that hosts use.
  const serial::LineSettings line = {baudRate, dataBits, serial::Parity(parity), serial::StopBits(stopBits),
                                     serial::FlowControl(flowControl)};
  return Export(CameraOf(client, index), [&](CameraControl& camera) {
    // All the settings are replaced together. A host that wants to change one of them reads the
    // others with the getter and passes them again.
    camera.Set(PelcoSettings{address, port, line, reserved});
  });
}

uint32_t ORVA_SET_BROADCAST_CLIENT_VISCA_COMMAND(void* client, [[maybe_unused]] uint32_t reserved,
                                                 const uint8_t* command, uint32_t length) {
  // A null command is refused even if the length is 0.
  if (!AreSet(command)) return status::InvalidArgument;
  // The client is looked up directly and not through CameraOf, so the limit of 16 doesn't apply to
  // the reserved number.
  return Export(ClientOf(client), [&](CAVShareReceiver& receiver) {
    return receiver.camera.SendVisca({command, length});
  });
}

uint32_t ORVA_SET_BROADCAST_CLIENT_PELCO_COMMAND(void* client, [[maybe_unused]] uint32_t reserved,
                                                 const uint8_t* command, uint32_t length) {
  if (!AreSet(command)) return status::InvalidArgument;
  return Export(ClientOf(client), [&](CAVShareReceiver& receiver) {
    return receiver.camera.SendPelco({command, length});
  });
}

uint32_t ORVA_SET_BROADCAST_CLIENT_PTZ_COMMAND(void* client, [[maybe_unused]] uint32_t reserved, uint32_t command,
                                               double pan, double tilt, double zoom) {
  // NaN has to be stopped here, before Millionths casts it to an integer. Infinity may pass,
  // because the clamp turns it into the nearest limit of int32_t.
  if (std::isnan(pan) || std::isnan(tilt) || std::isnan(zoom))
    return Fail(status::InvalidArgument, "pan %f, tilt %f, zoom %f: not a number", pan, tilt, zoom);
  return Export(ClientOf(client), [&](CAVShareReceiver& receiver) {
    // The dots separate three whole numbers and aren't decimal points: pan 0.5, tilt -0.25 and
    // zoom 1 give "500000.-250000.1000000".
    const std::string value = Millionths(pan) + "." + Millionths(tilt) + "." + Millionths(zoom);
    // The command's number, read as signed, serves as the property's name: 3 becomes "3" and
    // 0xFFFFFFFF becomes "-1". Both temporary texts live until SetProperty returns.
    return receiver.SetProperty(std::to_string(int32_t(command)).c_str(), value.c_str());
  });
}

uint32_t ORVA_GET_BROADCAST_CLIENT_CUSTOM_PROPERTY(void* client, const char* name, char* value) {
  // GetProperty gets no size for the value, so the host must provide ORVA_CLIENT_PROPERTY_BYTES
  // bytes.
  if (!AreSet(name, value)) return status::InvalidArgument;
  return Export(ClientOf(client), [&](CAVShareReceiver& receiver) { return receiver.GetProperty(name, value); });
}

uint32_t ORVA_SET_BROADCAST_CLIENT_CUSTOM_PROPERTY(void* client, const char* name, const char* value) {
  if (!AreSet(name, value)) return status::InvalidArgument;
  return Export(ClientOf(client), [&](CAVShareReceiver& receiver) { return receiver.SetProperty(name, value); });
}
