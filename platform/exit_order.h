// Libraries free their global data while the process exits, each in its turn: the one that was used first comes last.
// What still runs in our threads would then use freed data. So the exit work ends it before that.
#pragma once

namespace orva::platform {

// Sets what ends the threads and finishes the files. It may run more than once.
void SetExitWork(void (*work)());
// Call this right after the first use of a library that frees its data at the exit. The exit work then comes first.
void ExitBeforeUsedLibraries();
// Some libraries then wait for their threads, for ever in the child of a fork, which doesn't have these threads. Such a
// child flushes its streams and ends here, without what was registered for its exit before this call.
void EndChildBeforeUsedLibraries();

// The exit work can't end a thread that waits for a callback, or for a machine that is too busy. After this, such a
// thread calls no library that frees its data at the exit: whoever calls one in a loop asks MustLeaveLibraries.
void LeaveLibraries(); // waits for those who are in such a call
bool MustLeaveLibraries();

} // namespace orva::platform
