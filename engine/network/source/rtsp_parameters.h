// These read and set the named properties of an RTSP stream, by GET_PARAMETER and SET_PARAMETER. libavformat offers
// neither, so each request makes a connection of its own. Both block for a few seconds at most, and log why they fail.
#pragma once

#include "engine/network/source/input.h"

namespace orva::source {

std::optional<std::string> GetRtspParameter(const InputRequest& source, std::string_view name);
bool SetRtspParameter(const InputRequest& source, std::string_view name, std::string_view value);

} // namespace orva::source
