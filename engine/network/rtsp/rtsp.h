// The RTSP 1.0 servers have a session at rtsp://host:port/<name>, and its media at .../trackID=<number>.
#pragma once

#include "engine/network/sender.h"

namespace orva::network {

std::unique_ptr<Sender> CreateRtspServer(const SenderContext& context);
// This server sends one medium, a transport stream, in plain datagrams; or in RTP for players that know nothing else.
std::unique_ptr<Sender> CreateRawUdpRtspServer(const SenderContext& context);
// The publisher uses ANNOUNCE and RECORD, with RTP inside the connection.
std::unique_ptr<Sender> CreateRtspPublisher(const SenderContext& context);

} // namespace orva::network
