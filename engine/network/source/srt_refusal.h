#pragma once

#include "engine/network/source/input.h"

namespace orva::source {

// libavformat does not tell why an SRT listener has refused it, so this calls once more through libsrt itself, if the
// attempt that took so long has been refused. Returns a network_status, after a log line, or 0 for a reason that may
// pass. Blocks for a few seconds for each address of the host, at most.
int32_t AskForSrtRefusal(const InputRequest& request, Clock::duration attempt);

} // namespace orva::source
