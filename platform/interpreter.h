// A host may be a program in Python or Node. That frees the functions which it has made for callbacks while it ends,
// before the process exits, and other threads go on until then.
#pragma once

namespace orva::platform {

// Returns whether the interpreter that has made this function has ended.
bool HasLostInterpreter(const void* function);

// An interpreter that has made this function will call `wait` while it ends, before it frees any. Then
// HasLostInterpreter is true already, and `wait` returns when no thread is about to call one any more. For that the
// first call is needed where the host hands over a function: it is on the one thread that runs a program in Node. The
// second comes before each call, on the same thread. It may wait for Python's lock, as the call itself does.
void FollowInterpreterOfHost(const void* function, void (*wait)());
void FollowInterpreterOfCall(const void* function);

// Python and Ruby end by the signal of Ctrl-C once more, so that no exit handler runs. Where one of them is the
// program, and not a part of it, `work` is its last step however it ends. Call this as the library is loaded.
void RunAtEndOfProgram(void (*work)());

} // namespace orva::platform
