// These send a transport stream over SRT in live mode.
#pragma once

#include "engine/network/sender.h"

namespace orva::network {

std::unique_ptr<Sender> CreateSrtListener(const SenderContext& context);
// The URL's query may hold libavformat's options, such as "streamid".
std::unique_ptr<Sender> CreateSrtCaller(const SenderContext& context);

} // namespace orva::network
