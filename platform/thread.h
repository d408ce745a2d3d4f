// Changes and reads what the operating system knows about a thread of ours. Unless said otherwise, a call is about the
// calling thread.
#pragma once

namespace orva::platform {

// The name shows in debuggers and process lists; 15 characters are kept. A write of this thread to a peer that has
// gone, or beyond the limit of file sizes, then fails instead of ending the host with a signal.
void NameThread(const char* name);
bool IsNamedThread(); // NameThread has named it: it is ours, not the host's
// Returns whether this process is a copy that fork has made, so that the threads that serve the library's objects are
// in the original.
bool AreThreadsInOtherProcess();
void NoteThreadStart(); // the starter calls it if the exit may come before the new thread has named itself
// Call this for work that may fall behind when the machine is short of time, so that capture and encoding don't.
void LowerThreadPriority();

} // namespace orva::platform
