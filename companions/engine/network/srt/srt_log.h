#pragma once

namespace orva::network {

// Call this before libsrt is used, directly or through libavformat: it writes to standard error unless it has a
// handler.
void PrepareSrt();
// The same for whoever calls a listener. When the last user of libsrt ends, that frees all sockets at once, also one
// whose call its own threads are still working on. So from the first call on it has a user until the exit, and frees
// each socket a second after its end.
void PrepareSrtCalls();

} // namespace orva::network
