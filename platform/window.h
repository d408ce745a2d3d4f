// Windows of the host: their message procedures. A procedure that is put in place of a window's own sees every message
// first and hands on what it doesn't keep. Any window number but 0 has a first procedure that does nothing.
//
// Messages of a real X11 window (its change of size) come on a thread of this layer, all others on the thread that
// sends them. No lock is held while a procedure runs. Safe from any thread.
#pragma once

#include <cstdint>

namespace orva::platform {

using WindowHandle = uintptr_t;
using WindowProcedure = intptr_t (*)(WindowHandle window, uint32_t message, uintptr_t a, intptr_t b);

namespace window_message {
inline constexpr uint32_t Size = 0x5;       // b = height << 16 | width
inline constexpr uint32_t Power = 0x218;    // a = event, b = address of its record
inline constexpr uint32_t Session = 0x2B1;  // a = event 1..9, b = session number
} // namespace window_message

// The previous procedure, to be called with every message and to be restored; null for window 0 or procedure null.
WindowProcedure ReplaceWindowProcedure(WindowHandle window, WindowProcedure procedure);
intptr_t CallWindowProcedure(WindowProcedure previous, WindowHandle window, uint32_t message, uintptr_t a, intptr_t b);
// Puts the previous one back; false when `procedure` is not in the window (any more).
bool RestoreWindowProcedure(WindowHandle window, WindowProcedure procedure, WindowProcedure previous);

// Hands a message to the window's procedure and returns its answer.
intptr_t SendWindowMessage(WindowHandle window, uint32_t message, uintptr_t a, intptr_t b);

} // namespace orva::platform
