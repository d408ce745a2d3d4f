#pragma once

#include "engine/network/source/input.h"

namespace orva::source {

// This input plays a stream of an RTSP server, over UDP, TCP, TLS, HTTP or multicast.
std::unique_ptr<NetworkInput> MakeRtspInput(const InputRequest& request);

} // namespace orva::source
