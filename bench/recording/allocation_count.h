// Counts what the calling thread allocates between a feeding call and the moment its frame reaches libavcodec.
#pragma once

#include <cstdint>

namespace orva::bench {

void BeginCountingAllocations(); // until this thread hands a frame to an encoder, or until the call below
uint64_t EndCountingAllocations();

} // namespace orva::bench
