/*
 * Disables cancellation of the calling thread, then restores the state it found, so that delays
 * nest.
 */
#include "platform/cancellation.h"

#include <pthread.h>

namespace orva::platform {

CancellationDelay::CancellationDelay() { pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &stateBefore); }
CancellationDelay::~CancellationDelay() { pthread_setcancelstate(stateBefore, nullptr); }

} // namespace orva::platform
