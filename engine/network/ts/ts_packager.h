// These packagers make an MPEG transport stream of packets, with its tables before every start point.
#pragma once

#include "engine/network/rtp/rtp_packager.h"
#include "engine/transport_packet.h"

namespace orva::network {

inline constexpr size_t TsDatagramBytes = 7 * TransportPacketBytes; // at most: no frame's end waits for the next frame

// Returns null, with a log line, when the tracks are refused.
std::unique_ptr<Packager> CreateTsPackager(const Session& session, const TransportStreamPids& pids);
// Does the same in RTP (RFC 2250), as one medium.
std::unique_ptr<RtpPackager> CreateTsRtpPackager(const Session& session, const TransportStreamPids& pids);

} // namespace orva::network
