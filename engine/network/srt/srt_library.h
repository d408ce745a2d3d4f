#pragma once

namespace orva::network {

// Call this before libsrt is used, directly or through libavformat: it writes to standard error unless it has a
// handler.
void PrepareSrt();

// Whoever calls a listener has one of these from before the call until after its end. When the last user of libsrt
// ends, that frees all sockets at once, also one whose call its own threads are still working on. So calls are a user
// of their own, which ends a second after the last of them. It must not stay for longer: while there is a user, the
// port of a closed listener remains taken for some seconds.
class SrtCall {
 public:
  SrtCall();
  ~SrtCall();
  SrtCall(const SrtCall&) = delete;
  SrtCall& operator=(const SrtCall&) = delete;
};

} // namespace orva::network
