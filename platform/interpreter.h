// A host may be a program in Python. That frees the functions which it has made for callbacks while it ends, before the
// process exits, and other threads go on until then.
#pragma once

namespace orva::platform {

// Returns whether an interpreter has made this function, and has ended.
bool HasLostInterpreter(const void* function);

// An interpreter that has made this function will call `wait` while it ends, before it frees any. Then
// HasLostInterpreter is true already, and `wait` returns when no thread is about to call one any more. Use this before
// each call, on the same thread: the first one waits for the interpreter's lock, as the call itself does.
void WaitAtInterpreterEnd(const void* function, void (*wait)());

} // namespace orva::platform
