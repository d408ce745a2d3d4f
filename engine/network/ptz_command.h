// A client passes a PTZ command to its source as a property: the name is the command's number, and the value is
// "pan.tilt.zoom" in millionths.
#pragma once

#include "companions/net/encoding.h"
#include "engine/api/network_sender.h"

namespace orva::network {

struct PtzCommand {
  uint32_t number = 0;
  int64_t millionths[3] = {}; // of pan, tilt and zoom

  // Returns nothing for any other property.
  static std::optional<PtzCommand> FromProperty(std::string_view name, std::string_view value) {
    const auto number = net::ParseNumber<int64_t>(name);
    const std::vector<std::string_view> parts = net::Split(value, '.');
    if (!number || parts.size() != 3) return std::nullopt;
    PtzCommand command = {uint32_t(*number)};
    for (size_t axis = 0; axis < 3; ++axis) {
      const auto part = net::ParseNumber<int64_t>(parts[axis]);
      if (!part) return std::nullopt;
      command.millionths[axis] = *part;
    }
    return command;
  }

  bool PassTo(const NetworkServerCallbacks& host, uint32_t session) const {
    const auto axis = [this](size_t index) { return double(millionths[index]) / 1e6; };
    return host.ptz && host.ptz(session, number, axis(0), axis(1), axis(2), host.context);
  }
};

} // namespace orva::network
