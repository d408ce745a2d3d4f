// A start that lacks threads or descriptors fails with its encoder, its file or its port.
#pragma once

#include "core/api/status.h"

namespace orva {

// Returns status::NoMemory in place of such a failure when the process is at its limit.
Status BlameLimits(Status failure);

} // namespace orva
