// What the operating system knows about a thread of ours. Each call is about the calling thread.
#pragma once

namespace orva::platform {

// The name shows in debuggers and process lists; 15 characters are kept. A write of this thread to a peer that has gone
// then fails instead of ending the host with a signal.
void NameThread(const char* name);
bool IsNamedThread(); // by NameThread: it is ours, not the host's
// For work that may fall behind when the machine is short of time, so that capture and encoding don't.
void LowerThreadPriority();

} // namespace orva::platform
