// These are session descriptions (RFC 8866) of what the RTP packagers send.
#pragma once

#include "engine/network/stream.h"

namespace orva::network {

// Returns the lines before the media. `group` is a multicast address with its time to live ("239.1.1.1/16"), or empty.
std::string DescribeSession(const std::string& origin, const std::string& group);
// Describes a medium without its control line. The parameter sets are in it once a key frame has shown them; players
// that ask earlier find them in the stream.
std::string DescribeTrack(const Track& track, uint16_t port);

} // namespace orva::network
