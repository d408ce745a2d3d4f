// Sets up webrtcbin's ICE agent.
#pragma once

#include "companions/webrtc/webrtc.h"
#include "engine/network/call/gstreamer.h"

namespace orva::webrtc {

// Call this before the first description. A server that can't be understood is left out, with a log line.
void ConfigureIce(GstElement* webrtcbin, const IceServers& servers);

} // namespace orva::webrtc
