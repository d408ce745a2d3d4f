// HLS has a sliding playlist and its segments for each session, in a directory that some web server serves.
#pragma once

#include "engine/network/sender.h"

namespace orva::network {

std::unique_ptr<Sender> CreateHlsWriter(const SenderContext& context);

} // namespace orva::network
