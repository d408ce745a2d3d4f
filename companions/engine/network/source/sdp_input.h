#pragma once

#include "companions/engine/network/source/input.h"

namespace orva::source {

bool IsSdpUrl(std::string_view url);
// This input receives the RTP session that a file describes.
std::unique_ptr<NetworkInput> MakeSdpInput(const InputRequest& request);

} // namespace orva::source
