// These are session descriptions (RFC 8866) of what the RTP packagers send.
#pragma once

#include "engine/network/stream.h"

namespace orva::network {

// Returns the lines before the media. They name no address, not even a multicast group: players would take nothing
// else.
std::string DescribeSession(const std::string& origin);
// Describes a medium without its control line. The parameter sets are in it once a key frame has shown them; players
// that ask earlier find them in the stream.
std::string DescribeTrack(const Track& track);

} // namespace orva::network
