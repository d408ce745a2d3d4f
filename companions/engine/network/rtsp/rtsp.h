// RTSP 1.0. A session is served as rtsp://host:port/<name>, its media as .../trackID=<number>.
#pragma once

#include "companions/engine/network/sender.h"

namespace orva::network {

std::unique_ptr<Sender> CreateRtspServer(const SenderContext& context);
// One medium, a transport stream, in plain datagrams; or in RTP for players that know nothing else.
std::unique_ptr<Sender> CreateRawUdpRtspServer(const SenderContext& context);
// ANNOUNCE and RECORD, with RTP inside the connection.
std::unique_ptr<Sender> CreateRtspPublisher(const SenderContext& context);

} // namespace orva::network
