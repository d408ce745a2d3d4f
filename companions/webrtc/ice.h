// Sets up webrtcbin's ICE agent, and has it look for another path when one has died.
#pragma once

#include "companions/webrtc/sdp.h"
#include "companions/webrtc/webrtc.h"
#include "engine/network/call/gstreamer.h"

namespace orva::webrtc {

// Call this before the first description. A server that can't be understood is left out, with a log line.
void ConfigureIce(GstElement* webrtcbin, const IceServers& servers);

// The agent keeps to its first path, although that may have lost its cable and the peer may have moved on to WLAN. This
// has it test all paths anew, which the peer takes for more of the usual tests. The media stay on their path until
// another is found.
void SeekPath(GstElement* webrtcbin, const Description& local, const Description& remote);

} // namespace orva::webrtc
