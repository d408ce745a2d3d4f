// The RTMP server has a session at rtmp://host:port/<application>/<name>, and as HTTP-FLV under the same path.
#pragma once

#include "engine/network/sender.h"

namespace orva::network {

std::unique_ptr<Sender> CreateRtmpServer(const SenderContext& context);
std::unique_ptr<Sender> CreateRtmpPublisher(const SenderContext& context);
// Returns the given port, or the one where libavformat looks for a server without.
uint16_t RtmpPort(const net::Url& url);

// The names of a stream, as RTMP's commands have them. What a URL has escaped stays so.
struct RtmpNames {
  std::string application, stream;
};
RtmpNames RtmpNamesIn(const net::Url& url);

} // namespace orva::network
