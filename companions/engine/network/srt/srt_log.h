#pragma once

namespace orva::network {

// Call this before libsrt is used, directly or through libavformat: it writes to standard error unless it has a
// handler.
void PrepareSrt();

} // namespace orva::network
