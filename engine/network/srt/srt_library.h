#pragma once

namespace orva::network {

// Call this before libsrt is used, directly or through libavformat: it writes to standard error unless it has a
// handler.
void PrepareSrt();

// Hold an SrtCall from before a call to a listener until after its end. When the last user of libsrt calls srt_cleanup,
// all sockets are freed at once, even one that libsrt's threads still use for a call. So calls count as a user of their
// own, which ends a second after the last of them. It must not last longer, because as long as libsrt has a user, the
// port of a closed listener stays taken for some seconds.
class SrtCall {
 public:
  SrtCall();
  ~SrtCall();
  SrtCall(const SrtCall&) = delete;
  SrtCall& operator=(const SrtCall&) = delete;
};

} // namespace orva::network
