// This input is fed by a WebRTC or SIP call. It waits for a call without limit, and its connection ends with the call.
// Session n is program n, with video as stream 2n and audio as stream 2n + 1.
#pragma once

#include "engine/network/source/input.h"

namespace orva::source {

std::unique_ptr<NetworkInput> MakeCallInput(const InputRequest& request);

} // namespace orva::source
